// A service that any thread uses until it is stopped, at the latest when the process exits. A forked child
// goes on with a copy.
#pragma once

#include <pthread.h>

#include <memory>
#include <mutex>
#include <utility>

#include "platform/library_call.h"
#include "platform/shared_wait.h"

namespace platform {

template <class Service>
class ProcessService {
public:
    static void start(std::shared_ptr<Service> service) {
        [[maybe_unused]] static const int once =
            (stopBeforeExit(), pthread_atfork(nullptr, nullptr, stopBeforeExit));
        exchange(std::move(service));
    }
    static void stop() { exchange(nullptr); }  // the last user destroys it

    static std::shared_ptr<Service> get() {  // null unless it runs
        std::lock_guard lock(slot().mutex);
        return slot().service;
    }

private:
    static void stopBeforeExit() { runBeforeExit(stopAtExit); }
    static void stopAtExit() {
        SharedWait::untilExit();
        stop();
    }

    struct Slot {
        std::mutex mutex;
        std::shared_ptr<Service> service;
    };

    static Slot& slot() {
        static auto& slot = *new Slot;  // threads may ask while the process exits
        return slot;
    }
    static std::shared_ptr<Service> exchange(std::shared_ptr<Service> service) {
        std::lock_guard lock(slot().mutex);
        return std::exchange(slot().service, std::move(service));
    }
};

}  // namespace platform
