#include "platform/thread.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <utility>

namespace platform {

uint32_t currentThreadId() {
    thread_local const auto id = static_cast<uint32_t>(gettid());
    return id;
}

void setCurrentThreadName(const std::string& name) {
    constexpr size_t kLongestName = 15;  // the system refuses longer ones
    if (!name.empty()) pthread_setname_np(pthread_self(), name.substr(0, kLongestName).c_str());
}

void leaveSignalsToHost() {
    sigset_t signals;
    sigfillset(&signals);
    // Those that a thread brings on itself go to the host's handler, such as one for crashes.
    for (const int own : {SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP}) sigdelset(&signals, own);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

int startDetachedThread(int64_t stackSize, void* (*function)(void*), void* argument) {
    constexpr int64_t kSmallestStack = 1 << 20;
    pthread_attr_t attributes;
    if (const int error = pthread_attr_init(&attributes)) return error;
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    if (stackSize > 0) pthread_attr_setstacksize(&attributes, std::max(stackSize, kSmallestStack));
    pthread_t thread;
    const int error = pthread_create(&thread, &attributes, function, argument);
    pthread_attr_destroy(&attributes);
    return error;
}

bool startDetachedThread(std::function<void()> work) {
    auto owned = std::make_unique<std::function<void()>>(std::move(work));
    const auto run = [](void* work) -> void* {
        (*std::unique_ptr<std::function<void()>>(static_cast<std::function<void()>*>(work)))();
        return nullptr;
    };
    if (startDetachedThread(0, run, owned.get()) != 0) return false;
    static_cast<void>(owned.release());
    return true;
}

}  // namespace platform
