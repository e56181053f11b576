// Checks on threads and events that may hang. They run on the daemon. The reporting hooks record nothing.
#pragma once

#include "runtime/kit/Mutex.h"
#include "runtime/kit/String.h"
#include "runtime/kit/Thread.h"

namespace com::zq::plinthkit {

// A serial number that only grows.
class ORVANE_EXPORT SerialWaitEvent : public BaseRef {
public:
    void advance(int serial);
    bool isReached(int serial);

private:
    Mutex mMutex;
    int mSerial = 0;
};

enum BackTraceType : int {};

struct ORVANE_EXPORT UnExpected {
    // Reports the thread when it still runs after that time.
    static void reportIfTimeout(const RefPtr<Thread>& thread, TimeDelta after);
    // Reports the calling kit thread when the event hasn't reached the serial after that time.
    static void reportIfTimeout(const RefPtr<SerialWaitEvent>& event, int serial, TimeDelta after);

    static void reportStack(const char* what, const RefPtr<Thread>& thread);
    static void notReachHere(const char* where, BackTraceType type);
    static void reportCustomData(const char* key, const char* value,
                                 const std::pair<StringView, StringView>* pairs, int count);
};

}  // namespace com::zq::plinthkit

extern "C" ORVANE_EXPORT void plinthkit_unexpected_reach();
