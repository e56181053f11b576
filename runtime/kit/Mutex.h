// Locks and the condition variable that waits with them.
#pragma once

#include <condition_variable>
#include <mutex>
#include <shared_mutex>

#include "platform/export.h"
#include "runtime/kit/Time.h"

namespace com::zq::plinthkit {

class WaitEvent;

// The owning thread may lock it again, and unlocks it as many times.
class Mutex {
public:
    void lock() { mMutex.lock(); }
    bool tryLock() { return mMutex.try_lock(); }
    void unlock() { mMutex.unlock(); }

private:
    friend class CondVar;
    std::recursive_mutex mMutex;
};

// Every wait expects the mutex to be locked once by the caller, and may also end without a signal.
class ORVANE_EXPORT CondVar {
public:
    void signal() { mCondition.notify_one(); }
    void signalAll() { mCondition.notify_all(); }

    void wait(Mutex& mutex);
    // True when the time ran out. Counts whole milliseconds; a negative one returns at once.
    bool waitTimeout(Mutex& mutex, const TimeDelta& timeout);
    // The same, but zero or less waits without limit.
    bool waitOrTimeout(Mutex& mutex, const TimeDelta& timeout);
    // The same to the nanosecond.
    bool waitUntil(Mutex& mutex, TimePoint<Clock::Steady> deadline);

private:
    std::condition_variable mCondition;
};

// Readers may nest: a waiting writer doesn't hold up new ones.
class SharedMutex {
public:
    void lock() { mMutex.lock(); }
    bool tryLock() { return mMutex.try_lock(); }
    void unlock() { mMutex.unlock(); }

    void lockShared() { mMutex.lock_shared(); }
    bool tryLockShared() { return mMutex.try_lock_shared(); }
    void unlockShared() { mMutex.unlock_shared(); }

private:
    std::shared_mutex mMutex;
};

// Locks only when asked to.
class ScopedABLock {
public:
    ScopedABLock(Mutex& mutex, bool lockIt) : mMutex(lockIt ? &mutex : nullptr) {
        if (mMutex) mMutex->lock();
    }
    ~ScopedABLock() { drop(); }
    ScopedABLock(const ScopedABLock&) = delete;
    ScopedABLock& operator=(const ScopedABLock&) = delete;

    // Unlocks before the end of the scope.
    void drop() {
        if (mMutex) mMutex->unlock();
        mMutex = nullptr;
    }

private:
    Mutex* mMutex;
};

class ORVANE_EXPORT ScopedLock : public ScopedABLock {
public:
    explicit ScopedLock(Mutex& mutex) : ScopedABLock(mutex, true) {}
    explicit ScopedLock(WaitEvent& event);  // keeps the event's state still
};

}  // namespace com::zq::plinthkit
