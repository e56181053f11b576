// Finds the host's functions that run under a lock of the library. A program that links this has its own
// pthread_mutex_lock and the like, which remember what each thread holds. Not in a build with a sanitizer:
// that brings its own.
#pragma once

#include <cstddef>

namespace test {

// Lives during a function of the host.
class HostFunction {
public:
    enum Kind {
        kUnlocked,
        kFrameNotice,  // holds the lock of its window, so that nobody takes the picture away
    };

    explicit HostFunction(const char* name,
                          Kind kind = kUnlocked);  // fails the test if the thread holds a lock
    ~HostFunction();
    HostFunction(const HostFunction&) = delete;
    HostFunction& operator=(const HostFunction&) = delete;

private:
    const size_t mLocksBefore;
};

}  // namespace test
