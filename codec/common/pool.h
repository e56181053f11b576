// Objects that several threads share by counted references and that are used again when the last one is
// dropped, so that a running stream allocates nothing: pictures and parameter sets.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

template <typename T>
class POOL;
template <typename T>
class POOL_REF;

// The base of a pooled type T. Assigning to a T leaves its references as they are.
template <typename T>
class POOLED {
public:
    POOLED() = default;
    POOLED(const POOLED&) {}
    POOLED& operator=(const POOLED&) { return *this; }

private:
    friend class POOL<T>;
    friend class POOL_REF<T>;

    std::atomic<int> mUseCount = 0;
    std::shared_ptr<POOL<T>> mPool;  // while it is in use
};

// Keeps an object alive; any thread may drop the last reference.
template <typename T>
class POOL_REF {
public:
    POOL_REF() = default;
    explicit POOL_REF(T* object) : mObject(object) {
        if (mObject) mObject->mUseCount.fetch_add(1, std::memory_order_relaxed);
    }
    POOL_REF(const POOL_REF& other) : POOL_REF(other.mObject) {}
    POOL_REF(POOL_REF&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
    POOL_REF& operator=(POOL_REF other) noexcept {
        std::swap(mObject, other.mObject);
        return *this;
    }
    ~POOL_REF() {
        if (!mObject || mObject->mUseCount.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
        const std::shared_ptr<POOL<T>> pool = std::move(mObject->mPool);
        pool->give_back(std::unique_ptr<T>(mObject));
    }

    void reset() { *this = POOL_REF(); }
    T* get() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject != nullptr; }

private:
    T* mObject = nullptr;
};

// Keeps up to ten spare objects. Make it with make_shared: the objects in use keep it alive.
template <typename T>
class POOL : public std::enable_shared_from_this<POOL<T>> {
public:
    // A spare object for which fits(object) holds, as its last user left it, or else what make() returns: a
    // unique_ptr, null when memory is short. Spares that don't fit are freed.
    template <typename Fits, typename Make>
    POOL_REF<T> take(Fits fits, Make make) {
        std::unique_ptr<T> object = pop();
        while (object && !fits(*object)) object = pop();
        if (!object) object = make();
        if (!object) return {};
        object->mPool = this->shared_from_this();
        return POOL_REF<T>(object.release());
    }

    void free_spares() {
        while (pop()) {
        }
    }

private:
    friend class POOL_REF<T>;
    static constexpr size_t kMostSpares = 10;

    std::unique_ptr<T> pop() {
        std::lock_guard lock(mLock);
        return mSpareCount > 0 ? std::move(mSpares[--mSpareCount]) : nullptr;
    }

    void give_back(std::unique_ptr<T> object) {
        std::lock_guard lock(mLock);
        if (mSpareCount < kMostSpares) mSpares[mSpareCount++] = std::move(object);
    }

    std::mutex mLock;
    std::unique_ptr<T> mSpares[kMostSpares];
    size_t mSpareCount = 0;
};
