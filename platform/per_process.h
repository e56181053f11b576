// Objects that have threads, or lend them.
#pragma once

#include <pthread.h>

#include <mutex>

namespace platform {

// The one object of its kind, made on first use and never destroyed, since threads may ask while the process
// exits. A forked child makes its own: it has none of the threads, and one of them may have held a lock.
//     Pool& Pool::instance() { return platform::onePerProcess<[] { return new Pool; }>(); }
template <auto kMake>
auto& onePerProcess() {
    struct Slot {
        std::once_flag isMade;
        decltype(kMake()) object = nullptr;
    };
    static Slot* slot = [] {
        pthread_atfork(nullptr, nullptr, [] { slot = new Slot; });
        return new Slot;
    }();
    std::call_once(slot->isMade, [] { slot->object = kMake(); });
    return *slot->object;
}

}  // namespace platform
