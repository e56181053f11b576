// The one lock of a logger and its bundles, which also keeps the host from being called under it.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>

#include "platform/mutex.h"

namespace tesselplayer::module {

// Recursive. What is deferred while it is held runs in order when the outermost holder has let go, of this
// lock and any other, on that holder's thread. What is deferred meanwhile, by the running task or by another
// thread, joins the same run.
class TesselLoggerMutex {
public:
    void lock();
    void unlock();
    void defer(std::function<void()> task);  // the lock is held

private:
    void runTasks();

    platform::RecursiveMutex mMutex;  // guards the members below
    int32_t mDepth = 0;
    bool mIsRunningTasks = false;
    std::deque<std::function<void()>> mTasks;
};

// A pointer that holds the lock for as long as it lives. Keep it for a few lines only: other threads wait for
// it, and so do the events.
template <class T>
class TesselLocked {
public:
    TesselLocked(TesselLoggerMutex& mutex, T& value) : mLock(mutex), mValue(&value) {}

    T* operator->() const { return mValue; }
    T& operator*() const { return *mValue; }

private:
    std::unique_lock<TesselLoggerMutex> mLock;
    T* mValue;
};

}  // namespace tesselplayer::module
