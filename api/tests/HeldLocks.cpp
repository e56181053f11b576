/*
 * Puts its own lock functions in front of the system's and notes, for each thread, which locks
 * this program's code has taken and where. A HostFunction compares the length of that list with
 * what the surrounding host function already knew of, and fails the test if the library has added
 * a lock since. The list belongs to its thread, so reading and changing it needs no lock. With a
 * sanitizer nothing is noted and HostFunction does nothing.
 */
#include "api/tests/HeldLocks.h"

#include <gtest/gtest.h>

#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)

namespace test {

HostFunction::HostFunction(const char*, Kind) : mLocksBefore(0) {}
HostFunction::~HostFunction() = default;

}  // namespace test

#else

#include <cxxabi.h>
#include <dlfcn.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>

// The linker's names for both ends of the program's code.
extern "C" const char __executable_start, etext;

namespace {

// The place is the return address of the lock call, kept so that a failure can name the line that
// took the lock.
struct Lock {
    const void* object;
    const char* takenAt;
};

// Plain members, since threads lock while they begin and end.
struct Thread {
    Lock locks[100];
    size_t count;
    // The first so many entries were there when the innermost host function began, so they don't
    // count against a further one.
    size_t known;  // to the host's function that runs
};
thread_local constinit Thread thread{};

// Those of other libraries aren't ours to mend.
bool isOurs(const void* caller) { return caller >= &__executable_start && caller < &etext; }

// To be called once the lock is really held. A lock taken twice gets two entries, and the
// hundred-and-first entry ends the program.
void hold(const void* lock, const void* caller) {
    if (!isOurs(caller)) return;
    if (thread.count == std::size(thread.locks)) abort();
    thread.locks[thread.count++] = {lock, static_cast<const char*>(caller)};
}

// Searches from the newest entry back, so a lock taken twice loses its later entry. Locks may go
// in any order: with A, B, C held and B let go, last.base() points to C, which moves down one
// place and leaves A, C.
void letGo(const void* lock) {
    const auto end = thread.locks + thread.count;
    const auto last = std::find_if(std::reverse_iterator(end), std::reverse_iterator(thread.locks),
                                   [lock](const Lock& held) { return held.object == lock; });
    // Not in the list, as when code of another library took it.
    if (last.base() == thread.locks) return;
    std::copy(last.base(), end, last.base() - 1);
    --thread.count;
}

}  // namespace

// The next definition after this program's. No static object with a guard: guards are among these functions.
#define NEXT(name)                                                    \
    [] {                                                              \
        static constinit std::atomic<void*> next = nullptr;           \
        if (!next) next = dlsym(RTLD_NEXT, #name);                    \
        auto* function = &name;                                       \
        function = reinterpret_cast<decltype(function)>(next.load()); \
        return function;                                              \
    }()

// Notes the lock only on success, since a failed try holds nothing. The return address has to be
// read here: inside hold() it would point into this file instead of to the code that locks. Only
// the timed variant has the extra parameter.
#define TAKES(name, type, ...)                                                           \
    extern "C" int name(type* lock __VA_OPT__(, const timespec* __VA_ARGS__)) noexcept { \
        const int result = NEXT(name)(lock __VA_OPT__(, __VA_ARGS__));                   \
        if (result == 0) hold(lock, __builtin_return_address(0));                        \
        return result;                                                                   \
    }
#define LETS_GO(name, type)                    \
    extern "C" int name(type* lock) noexcept { \
        letGo(lock);                           \
        return NEXT(name)(lock);               \
    }

TAKES(pthread_mutex_lock, pthread_mutex_t)
TAKES(pthread_mutex_trylock, pthread_mutex_t)
TAKES(pthread_mutex_timedlock, pthread_mutex_t, time)
LETS_GO(pthread_mutex_unlock, pthread_mutex_t)
TAKES(pthread_rwlock_rdlock, pthread_rwlock_t)
TAKES(pthread_rwlock_wrlock, pthread_rwlock_t)
TAKES(pthread_rwlock_tryrdlock, pthread_rwlock_t)
TAKES(pthread_rwlock_trywrlock, pthread_rwlock_t)
LETS_GO(pthread_rwlock_unlock, pthread_rwlock_t)

// While one thread runs such a function, or makes a static object, the others wait.
extern "C" int pthread_once(pthread_once_t* once, void (*function)()) {
    // Noted before the call, because the function runs inside it.
    hold(once, __builtin_return_address(0));
    const int result = NEXT(pthread_once)(once, function);
    letGo(once);
    return result;
}

namespace __cxxabiv1 {
extern "C" int __cxa_guard_acquire(__guard* guard) {
    const int isFirst = NEXT(__cxa_guard_acquire)(guard);
    // Nonzero goes to the one thread that has to make the object; the others find it made and hold
    // nothing.
    if (isFirst) hold(guard, __builtin_return_address(0));
    return isFirst;
}
extern "C" void __cxa_guard_release(__guard* guard) noexcept {
    letGo(guard);
    NEXT(__cxa_guard_release)(guard);
}
}  // namespace __cxxabiv1

namespace test {

// Example: a host function that began with no lock calls the library, which takes one and calls
// another host function. The count is 1 and known is 0, so that one fails. Had it been a
// kFrameNotice, it would pass and make known 1, and a further function inside it would fail only
// from the second lock on.
HostFunction::HostFunction(const char* name, Kind kind) : mLocksBefore(thread.known) {
    const size_t count = thread.count;
    if (kind == kUnlocked && count > mLocksBefore) {
        const char* place = thread.locks[count - 1].takenAt;
        // The distance from the program's start, since the program may be loaded at a different
        // address each time.
        ADD_FAILURE() << "\"" << name << "\" came under " << count - mLocksBefore
                      << " locks, the last one taken at "
                      << reinterpret_cast<const void*>(place - &__executable_start)
                      << " of this program: see addr2line -Cfie";
    }
    thread.known = count;
}

// Puts back what the surrounding function knew, so these objects have to be nested and end on the
// thread that made them.
HostFunction::~HostFunction() { thread.known = mLocksBefore; }

}  // namespace test

#endif
