// Reference counting of the engine's objects: BaseRef carries the count, Strong owns one reference.
//
// Unlike the base kit's objects these start at 0: the first holder makes it 1, and the last one deletes the
// object. Until somebody holds it, a temporary Strong on it deletes it, so constructors and destructors must
// make none on `this`.
#pragma once

#include <atomic>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace com::zq::qxm {

class BaseRef {
public:
    BaseRef() = default;
    BaseRef(const BaseRef&) = delete;
    BaseRef& operator=(const BaseRef&) = delete;
    virtual ~BaseRef() = default;

    // Both return the new count.
    int32_t incRef() const { return mCount.fetch_add(1, std::memory_order_relaxed) + 1; }
    int32_t decRef(bool deleteAtZero = true) const {
        // Release: what this holder wrote; acquire: the last holder sees it all before it deletes.
        const int32_t left = mCount.fetch_sub(1, std::memory_order_acq_rel) - 1;
        assert(left >= 0);  // else somebody has released it twice
        if (left == 0 && deleteAtZero) delete this;
        return left;
    }

    // A snapshot, except that a sole holder may rely on 1.
    int32_t refCount() const { return mCount.load(std::memory_order_acquire); }

private:
    mutable std::atomic<int32_t> mCount{0};
};

// T derives from BaseRef, also through a virtual base.
template <class T>
class Strong {
public:
    Strong() = default;
    Strong(std::nullptr_t) {}
    explicit Strong(T* object) : mObject(object) {
        if (mObject) mObject->incRef();
    }
    Strong(const Strong& other) : Strong(other.mObject) {}
    Strong(Strong&& other) noexcept : mObject(other.detach()) {}

    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    Strong(const Strong<U>& other) : Strong(other.get()) {}
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    Strong(Strong<U>&& other) noexcept : mObject(other.detach()) {}

    ~Strong() { reset(); }

    // All forms release the old object last: in `p = p->next` it may own `other`.
    void assign(const Strong& other) { Strong(other).swap(*this); }
    void moveFrom(Strong& other) {
        if (this != &other) Strong(std::move(other)).swap(*this);
    }
    Strong& operator=(const Strong& other) {
        assign(other);
        return *this;
    }
    Strong& operator=(Strong&& other) noexcept {
        moveFrom(other);
        return *this;
    }

    // Takes over a reference that the caller holds.
    static Strong adopt(T* object) {
        Strong holder;
        holder.mObject = object;
        return holder;
    }
    // Gives the reference to the caller.
    [[nodiscard]] T* detach() { return std::exchange(mObject, nullptr); }

    // A destructor that runs in here already finds the holder empty.
    void reset() {
        if (T* old = detach()) old->decRef();
    }
    void swap(Strong& other) noexcept { std::swap(mObject, other.mObject); }

    T* get() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject != nullptr; }

    friend bool operator==(const Strong& a, const Strong& b) { return a.mObject == b.mObject; }
    friend bool operator==(const Strong& a, const T* b) { return a.mObject == b; }

private:
    T* mObject = nullptr;
};

template <class T, class... Args>
Strong<T> makeStrong(Args&&... args) {
    return Strong<T>(new T(std::forward<Args>(args)...));
}

}  // namespace com::zq::qxm
