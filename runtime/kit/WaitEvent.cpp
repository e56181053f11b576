#include "runtime/kit/WaitEvent.h"

namespace com::zq::plinthkit {

// Signals are sent under the mutex: a waiter may destroy the event as soon as it has seen the flag.
void WaitEvent::signal() {
    ScopedLock lock(mMutex);
    mSignaled = true;
    mCondition.signal();
}

void WaitEvent::wait() {
    ScopedLock lock(mMutex);
    while (!mSignaled) mCondition.wait(mMutex);
    if (mResetByWaiter) mSignaled = false;
}

bool WaitEvent::waitTimeout(const TimeDelta& timeout) {
    const auto deadline = deadlineAfter(timeout);
    ScopedLock lock(mMutex);
    while (!mSignaled) {
        // A signal may have arrived between the end of the time and taking the mutex again.
        if (mCondition.waitUntil(mMutex, deadline) && !mSignaled) return true;
    }
    if (mResetByWaiter) mSignaled = false;
    return false;
}

void ManualWaitEvent::signalAll() {
    ScopedLock lock(mMutex);
    mSignaled = true;
    mCondition.signalAll();
}

bool ManualWaitEvent::isSignaled() {
    ScopedLock lock(mMutex);
    return mSignaled;
}

void ManualWaitEvent::reset() {
    ScopedLock lock(mMutex);
    mSignaled = false;
}

}  // namespace com::zq::plinthkit
