// Reference counting: BaseRef carries the count, RefPtr owns one reference.
//
// A new object starts with one reference that belongs to its creator. makeRef() hands it to the first
// RefPtr; a RefPtr made from a plain pointer takes a further one.
#pragma once

#include <atomic>
#include <cstddef>
#include <type_traits>
#include <utility>

#include "platform/export.h"

namespace com::zq::plinthkit {

class RawBufferRef;

class ORVANE_EXPORT BaseRef {
public:
    BaseRef() = default;
    // A copy is an object of its own: counts are never copied.
    BaseRef(const BaseRef&) {}
    BaseRef& operator=(const BaseRef&) { return *this; }
    virtual ~BaseRef();

    void incRef() const { mCount.fetch_add(1, std::memory_order_relaxed); }
    void decRef() const { decRefAndFetch(); }

    // Returns the count that is left; at 0 the object is gone.
    int decRefAndFetch() const {
        // Release: what this holder wrote; acquire: the last holder sees it all before it deletes.
        const int left = mCount.fetch_sub(1, std::memory_order_acq_rel) - 1;
        if (left == 0) delete this;
        return left;
    }

    // Takes a reference unless the object is already being destroyed. The caller must know that its memory is
    // still there, as WeakBox does.
    bool tryIncRef() const {
        int count = mCount.load(std::memory_order_relaxed);
        while (count > 0) {
            if (mCount.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) return true;
        }
        return false;
    }

    // A snapshot, except that a sole owner may rely on 1: all that others did to the object is visible then.
    int refCount() const { return mCount.load(std::memory_order_acquire); }

    // RefPtr(new T) would never give the creator's reference back. So our own code can't say it: it says
    // makeRef<T>(), or adopt(::new T) where a constructor is private.
#ifdef ORVANE_OWN_CODE
    static void* operator new(size_t) = delete;
#endif

private:
    mutable std::atomic<int> mCount{1};
};

// T derives from BaseRef, also through a virtual base.
template <class T>
class RefPtr {
public:
    RefPtr() = default;
    RefPtr(std::nullptr_t) {}
    explicit RefPtr(T* object) : mObject(object) {
        if (mObject) mObject->incRef();
    }
    RefPtr(const RefPtr& other) : RefPtr(other.mObject) {}
    RefPtr(RefPtr&& other) noexcept : mObject(other.detach()) {}

    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    RefPtr(const RefPtr<U>& other) : RefPtr(other.get()) {}
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    RefPtr(RefPtr<U>&& other) noexcept : mObject(other.detach()) {}

    ~RefPtr() { reset(); }

    // Both forms release the old object last: in `p = p->next` it may own `other`.
    RefPtr& operator=(const RefPtr& other) {
        if (mObject != other.mObject) RefPtr(other).swap(*this);
        return *this;
    }
    RefPtr& operator=(RefPtr&& other) noexcept {
        RefPtr(std::move(other)).swap(*this);
        return *this;
    }

    // Takes over a reference that the caller holds.
    static RefPtr adopt(T* object) {
        RefPtr holder;
        holder.mObject = object;
        return holder;
    }

    // Gives the reference to the caller.
    [[nodiscard]] T* detach() { return std::exchange(mObject, nullptr); }

    // A destructor that runs in here already finds the handle empty.
    void reset() {
        if (T* old = detach()) old->decRef();
    }
    void swap(RefPtr& other) noexcept { std::swap(mObject, other.mObject); }

    T* get() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject != nullptr; }

    friend bool operator==(const RefPtr& a, const RefPtr& b) { return a.mObject == b.mObject; }
    friend bool operator==(const RefPtr& a, const T* b) { return a.mObject == b; }

private:
    T* mObject = nullptr;
};

template <class T, class... Args>
RefPtr<T> makeRef(Args&&... args) {
    return RefPtr<T>::adopt(::new T(std::forward<Args>(args)...));
}

// Counting by hand, for references that travel through C interfaces. Null is ignored.
struct ORVANE_EXPORT UnSafe {
    static void incRef(const BaseRef* object) {
        if (object) object->incRef();
    }
    static void decRef(const BaseRef* object) {
        if (object) object->decRef();
    }
    static int decRefAndFetch(const BaseRef* object) { return object ? object->decRefAndFetch() : 0; }

    // The buffer behind `ref` with a new reference taken, for RawBufferRef::unrefOpaque to release.
    static void* refBufferOpaque(RawBufferRef& ref);
};

}  // namespace com::zq::plinthkit
