// Events that threads wait for: AutoWaitEvent lets one waiter through, ManualWaitEvent stays set.
#pragma once

#include "runtime/kit/Mutex.h"

namespace com::zq::plinthkit {

class ORVANE_EXPORT WaitEvent {
public:
    WaitEvent(const WaitEvent&) = delete;
    WaitEvent& operator=(const WaitEvent&) = delete;

    void signal();  // wakes one waiter
    void wait();
    // True when the time ran out.
    bool waitTimeout(const TimeDelta& timeout);

protected:
    explicit WaitEvent(bool resetByWaiter) : mResetByWaiter(resetByWaiter) {}
    ~WaitEvent() = default;

    friend class ScopedLock;
    const bool mResetByWaiter;
    CondVar mCondition;
    Mutex mMutex;
    bool mSignaled = false;
};

class AutoWaitEvent : public WaitEvent {
public:
    AutoWaitEvent() : WaitEvent(true) {}
};

class ORVANE_EXPORT ManualWaitEvent : public WaitEvent {
public:
    ManualWaitEvent() : WaitEvent(false) {}

    void signalAll();
    bool isSignaled();
    void reset();
};

}  // namespace com::zq::plinthkit
