// A node's sleep that another thread can cut short.
#pragma once

#include <cstdint>

#include "runtime/kit/Mutex.h"

namespace com::zq::qxm::utils {

class AVState;

class AVSleep {
public:
    virtual ~AVSleep() = default;

    // Sleeps at most that long, with -1 until woken. Returns at once when the given node isn't started, so a
    // node that stops changes its state first and wakes the sleeper then.
    virtual void sleep(int64_t durationMs, const AVState* node);
    void sleepUs(int64_t durationUs, const AVState* node);  // without an unlimited form

    // Ends the current sleep, or lets the next sleepLocked() return at once.
    virtual void wakeUp();
    void signalSleeper();  // ends the current sleep only

    // The same for a caller that holds mutex(), which is free during the sleep.
    void sleepLocked(int64_t durationMs);
    plinthkit::Mutex& mutex() { return mMutex; }

private:
    void sleepFor(plinthkit::TimeDelta duration, const AVState* node);
    void waitLocked(plinthkit::TimeDelta duration);

    plinthkit::Mutex mMutex;  // guards the members below
    plinthkit::CondVar mCondition;
    int mSleepers = 0;
    unsigned mWakes = 0;
    bool mWakePending = false;
};

}  // namespace com::zq::qxm::utils
