// Lets the system refuse threads. For one source file of a program.
#pragma once

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <limits>

namespace test {

constexpr int kAllThreads = std::numeric_limits<int>::max();
inline std::atomic<int> refusedThreads = 0;  // the next ones

}  // namespace test

// In place of the system's, for every library of the process.
extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t* thread,
                                                             const pthread_attr_t* attributes,
                                                             void* (*function)(void*),
                                                             void* argument) noexcept {
    static const auto create =
        reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    if (test::refusedThreads <= 0 || test::refusedThreads-- <= 0)
        return create(thread, attributes, function, argument);
    *thread = static_cast<pthread_t>(-1);  // undefined, as the system leaves it
    return EAGAIN;
}
