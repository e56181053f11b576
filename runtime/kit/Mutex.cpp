#include "runtime/kit/Mutex.h"

#include <pthread.h>

#include <algorithm>
#include <cassert>

#include "platform/lock_check.h"
#include "runtime/kit/WaitEvent.h"

namespace com::zq::plinthkit {

// std::condition_variable waits with a std::mutex only, and std::condition_variable_any allocates one of its
// own, so these waits join the two native handles.
void CondVar::wait(Mutex& mutex) {
    assert(platform::isHeld(mutex.mMutex));
    pthread_cond_wait(mCondition.native_handle(), mutex.mMutex.native_handle());
}

bool CondVar::waitUntil(Mutex& mutex, TimePoint<Clock::Steady> deadline) {
    assert(platform::isHeld(mutex.mMutex));
    const int64_t ns = std::max<int64_t>((deadline - TimePoint<Clock::Steady>()).toNanoseconds(), 0);
    const timespec end{static_cast<time_t>(ns / 1'000'000'000), static_cast<long>(ns % 1'000'000'000)};
    return pthread_cond_clockwait(mCondition.native_handle(), mutex.mMutex.native_handle(), CLOCK_MONOTONIC,
                                  &end) != 0;
}

bool CondVar::waitTimeout(Mutex& mutex, const TimeDelta& timeout) {
    const int64_t ms = timeout.toNanoseconds() / 1'000'000;
    return ms < 0 || waitUntil(mutex, deadlineAfter(TimeDelta::fromMilliseconds(ms)));
}

bool CondVar::waitOrTimeout(Mutex& mutex, const TimeDelta& timeout) {
    if (timeout > TimeDelta::zero()) return waitTimeout(mutex, timeout);
    wait(mutex);
    return false;
}

ScopedLock::ScopedLock(WaitEvent& event) : ScopedLock(event.mMutex) {}

}  // namespace com::zq::plinthkit
