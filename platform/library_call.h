// Lets the process end at any moment, also while threads of ours are inside other libraries or the host.
#pragma once

#include <cxxabi.h>
#include <pthread.h>

#include <atomic>
#include <bit>
#include <cstdint>
#include <functional>

#include "platform/mutex.h"

namespace platform {

// Libraries for TLS, windows and graphics free what all their callers share when the process exits, whoever
// is still inside them, and a host loses its static objects. So calls of either are made while one of these
// lives. At exit the threads that are inside get a moment to leave, and nobody enters any more. Any number
// may live on a thread.
class LibraryCall {
public:
    // A call that waits for others needs a function that makes it return early. It runs on the thread that
    // exits.
    explicit LibraryCall(std::function<void()> interrupt = nullptr);
    ~LibraryCall();
    LibraryCall(const LibraryCall&) = delete;
    LibraryCall& operator=(const LibraryCall&) = delete;

    // False while the process ends: then call nothing, and leave what belongs to the library as it is.
    explicit operator bool() const { return mIsAllowed; }

    static bool isThreadInside();  // whether this thread is in such a call

    struct Exit;

private:
    bool enter() const;

    const std::function<void()> mInterrupt;
    const pthread_t mThread;
    const bool mIsAllowed;
};

// For what still has to leave through those libraries: the functions run at exit before they are closed, the
// last one first. A forked child has to say it anew.
void runBeforeExit(void (*function)());

// Exit handlers run from the last to the first, and ours has to be ahead of those of the libraries. So the
// host's threads call the first before they start anything of ours; if the main one ends the process, we are
// even ahead of a library that is only just starting. The second follows whatever may bring handlers.
void prepareExit();
void precedeExitHandlers();

[[noreturn]] void sleepForEver();

// The one way to the host's functions. While the process ends it calls nothing, and answers 0 or null. Not
// for farewells (destructors, onReleased, a trait's close), since a host may wait for them in a static
// destructor. A thread that ends inside has no exception object, which a sanitizer takes for a null
// reference.
template <class Function>
__attribute__((no_sanitize("undefined"))) auto callHost(const Function& function) try {
    using Result = decltype(function());
    const LibraryCall call;
    if (!call) return Result();
    // A function may have made static objects of its own, mostly in its first call, and would lose them
    // before our handler runs. Each handler stays for good, so they get fewer and fewer.
    static constinit std::atomic<uint64_t> calls = 0;
    struct AtReturn {
        ~AtReturn() {
            if (std::has_single_bit(++calls)) precedeExitHandlers();
        }
    };
    const AtReturn atReturn;
    return function();
} catch (const abi::__forced_unwind&) {
    // The function has ended its thread, as Python does with each that calls it while the program ends. No
    // destructor below here could stand that, and some of them log. So the thread stays for good, but for one
    // that hands over a picture: others may wait for the lock of its window.
    if (holdsLock()) throw;
    sleepForEver();
}

// Lives until the host has had its farewell from what it has released. That may need the host's static
// objects, so the exit waits for it, but not for long.
class HostRelease {
public:
    HostRelease();
    ~HostRelease();
    HostRelease(const HostRelease&) = delete;
    HostRelease& operator=(const HostRelease&) = delete;

    void endHere();  // the farewell comes on this thread, which may well exit in it

private:
    friend struct LibraryCall::Exit;
    pthread_t mThread{};
};

}  // namespace platform
