// For functions that expect a lock to be held: assert(platform::isHeld(mMutex)).
#pragma once

#include <unistd.h>

namespace platform {

// Whether the calling thread holds it. Of the standard library's mutexes the C library notes the owner, also
// when a condition variable takes them back; platform::Mutex keeps it itself.
template <class Mutex>
bool isHeld(const Mutex& mutex) {
    if constexpr (requires { mutex.isHeld(); })
        return mutex.isHeld();
    else
        return const_cast<Mutex&>(mutex).native_handle()->__data.__owner == gettid();
}

}  // namespace platform
