#include "platform/mutex.h"

#include <algorithm>
#include <cassert>
#include <iterator>
#include <utility>
#include <vector>

namespace platform {

namespace {

// Plain members: threads lock and log also while their other thread-local objects go.
struct Thread {
    size_t heldLocks = 0;
    bool isRunningTasks = false;
    std::vector<std::function<void()>>* waiting = nullptr;
#ifndef NDEBUG
    const void* locks[100] = {};
#endif
};
thread_local constinit Thread thread;

}  // namespace

bool holdsLock() { return thread.heldLocks > 0; }
bool mustHostWait() { return holdsLock() || thread.isRunningTasks; }

void runUnlocked(std::function<void()> task) {
    if (!thread.waiting) thread.waiting = new std::vector<std::function<void()>>;
    thread.waiting->push_back(std::move(task));
    detail::runWaiting();
}

namespace detail {

void beginHold([[maybe_unused]] const void* lock) {
#ifndef NDEBUG
    assert(thread.heldLocks < std::size(thread.locks));
    thread.locks[thread.heldLocks] = lock;
#endif
    ++thread.heldLocks;
}

void endHold([[maybe_unused]] const void* lock) {
#ifndef NDEBUG
    assert(isHeld(lock));
    const auto end = thread.locks + thread.heldLocks;
    const auto held = std::find(thread.locks, end, lock);
    std::copy(held + 1, end, held);
#endif
    --thread.heldLocks;
}

bool isLastBeforeWaiting() { return thread.waiting && thread.heldLocks == 1 && !thread.isRunningTasks; }

void runWaiting() {
    if (!thread.waiting || mustHostWait()) return;
    thread.isRunningTasks = true;
    for (size_t i = 0; i < thread.waiting->size(); ++i)  // a task may add others
        std::exchange((*thread.waiting)[i], nullptr)();
    delete std::exchange(thread.waiting, nullptr);
    thread.isRunningTasks = false;
}

bool isHeld([[maybe_unused]] const void* lock) {
#ifdef NDEBUG
    return false;
#else
    const auto end = thread.locks + thread.heldLocks;
    return std::find(thread.locks, end, lock) != end;
#endif
}

}  // namespace detail

}  // namespace platform
