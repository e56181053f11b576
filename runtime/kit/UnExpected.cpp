/*
 * Posts delayed checks to the daemon, each of which looks once at a thread or at a serial counter
 * and calls the empty reportStack() when the work is late.
 */
#include "runtime/kit/UnExpected.h"

#include <algorithm>

#include "runtime/kit/MsgLoop.h"

namespace com::zq::plinthkit {

void SerialWaitEvent::advance(int serial) {
    ScopedLock lock(mMutex);
    // The larger number wins, so calls that arrive out of order can't take it back: 5 and then 3
    // leaves 5.
    mSerial = std::max(mSerial, serial);
}

bool SerialWaitEvent::isReached(int serial) {
    ScopedLock lock(mMutex);
    return mSerial >= serial;
}

void UnExpected::reportIfTimeout(const RefPtr<Thread>& thread, TimeDelta after) {
    if (!thread) return;
    const auto check = [thread] {
        if (!thread->tryJoin(TimeDelta::zero())) reportStack("SubThreadHangs", thread);
    };
    Daemon::instance().postTask(check, after);
}

void UnExpected::reportIfTimeout(const RefPtr<SerialWaitEvent>& event, int serial, TimeDelta after) {
    // Taken before posting, because inside the check the current thread would be the daemon's.
    const auto thread = Thread::current();
    if (!event || !thread) return;
    const auto check = [thread, event, serial] {
        if (!event->isReached(serial)) reportStack("EventTimeout", thread);
    };
    Daemon::instance().postTask(check, after);
}

void UnExpected::reportStack(const char*, const RefPtr<Thread>&) {}
void UnExpected::notReachHere(const char*, BackTraceType) {}
void UnExpected::reportCustomData(const char*, const char*, const std::pair<StringView, StringView>*, int) {}

}  // namespace com::zq::plinthkit

void plinthkit_unexpected_reach() {}
