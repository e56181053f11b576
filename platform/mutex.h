// The library's locks, under which the host is never called.
//
// Each thread counts those that it holds. What it has for the host meanwhile, such as a log line, waits until
// the thread lets go of the last one, and then runs there, in order.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

namespace platform {

// For whoever calls the host:
//   if (mustHostWait()) runUnlocked([line] { tell(line); }); else tell(line);
// Also true while this thread runs what has waited, which keeps the order.
bool mustHostWait();
void runUnlocked(std::function<void()> task);

bool holdsLock();  // this thread

namespace detail {

// `lock` is only compared, so it may be gone.
void beginHold(const void* lock);
void endHold(const void* lock);
void runWaiting();              // unless this thread holds another lock
bool isLastBeforeWaiting();     // whether the next unlock runs something
bool isHeld(const void* lock);  // false in a release build, which doesn't remember

}  // namespace detail

// Stands for a lock where others wait for what a function does.
class HostWaits {
public:
    HostWaits() { detail::beginHold(this); }
    ~HostWaits() {
        detail::endHold(this);
        detail::runWaiting();
    }
    HostWaits(const HostWaits&) = delete;
    HostWaits& operator=(const HostWaits&) = delete;
};

template <class Native>
class CountedMutex {
public:
    void lock() {
        mNative.lock();
        detail::beginHold(this);
    }
    bool try_lock() {
        if (!mNative.try_lock()) return false;
        detail::beginHold(this);
        return true;
    }
    void unlock() {
        detail::endHold(this);
        mNative.unlock();  // whoever waited for it may destroy it now
        detail::runWaiting();
    }

#ifndef NDEBUG
    // For functions that expect it: assert(mMutex.isHeld()). Only this thread's holds count.
    bool isHeld() const { return detail::isHeld(this); }
#endif

private:
    friend class Condition;
    Native mNative;
};

using Mutex = CountedMutex<std::mutex>;
using RecursiveMutex = CountedMutex<std::recursive_mutex>;

// What std::condition_variable is for a std::mutex. A thread that goes to sleep first runs what waits for its
// unlock.
class Condition {
public:
    void notify_one() { mNative.notify_one(); }
    void notify_all() { mNative.notify_all(); }

    // As ever, these may also return without a notice.
    void wait(std::unique_lock<Mutex>& lock) {
        sleep(lock, [this](auto& native) {
            mNative.wait(native);
            return std::cv_status::no_timeout;
        });
    }
    template <class Time>
    std::cv_status wait_until(std::unique_lock<Mutex>& lock, const Time& end) {
        return sleep(lock, [&](auto& native) { return mNative.wait_until(native, end); });
    }

    template <class IsDone>
    void wait(std::unique_lock<Mutex>& lock, IsDone isDone) {
        while (!isDone()) wait(lock);
    }
    template <class Time, class IsDone>
    bool wait_until(std::unique_lock<Mutex>& lock, const Time& end, IsDone isDone) {
        while (!isDone())
            if (wait_until(lock, end) == std::cv_status::timeout) return isDone();
        return true;
    }
    template <class Duration, class IsDone>
    bool wait_for(std::unique_lock<Mutex>& lock, const Duration& longest, IsDone isDone) {
        return wait_until(lock, std::chrono::steady_clock::now() + longest, isDone);
    }

private:
    template <class Wait>
    std::cv_status sleep(std::unique_lock<Mutex>& lock, Wait wait) {
        if (detail::isLastBeforeWaiting()) {
            lock.unlock();
            lock.lock();
            return std::cv_status::no_timeout;  // what the caller waits for may have come
        }
        std::unique_lock native(lock.mutex()->mNative, std::adopt_lock);
        const std::cv_status result = wait(native);
        native.release();
        return result;
    }

    std::condition_variable mNative;
};

}  // namespace platform
