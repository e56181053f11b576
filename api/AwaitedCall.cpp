#include "api/AwaitedCall.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <mutex>
#include <ranges>
#include <utility>
#include <vector>

#include "core/base/TesselLogLine.h"
#include "platform/mutex.h"

namespace tesselplayer::orvane {

namespace {

constexpr std::chrono::seconds kLongestWait(2);

// These calls are rare, so one lock serves the process. It also guards the members of each call.
struct Waits {
    platform::Mutex mutex;
    platform::Condition changed;
    std::vector<std::shared_ptr<AwaitedCall>> calls;  // in the order in which their callers began to wait
};

Waits& waits() {
    static auto& instance = *new Waits;  // players may still be called while the process ends
    return instance;
}

}  // namespace

void AwaitedCall::run() {
    std::unique_lock lock(waits().mutex);
    const auto work = std::exchange(mWork, nullptr);
    lock.unlock();
    if (!work) return;
    work();
    end();
}

void AwaitedCall::end() {
    std::lock_guard lock(waits().mutex);
    mIsOver = true;
    waits().changed.notify_all();
}

void AwaitedCall::wait() {
    const auto deadline = std::chrono::steady_clock::now() + kLongestWait;
    std::unique_lock lock(waits().mutex);
    mCaller = base::TesselLooper::currentThreadId();
    waits().calls.push_back(shared_from_this());
    waits().changed.notify_all();
    while (!mIsOver) {
        if (const auto call = findInRing_l(mCaller)) {
            lock.unlock();
            call->run();
            lock.lock();
        } else if (waits().changed.wait_until(lock, deadline) == std::cv_status::timeout) {
            TESSEL_LOGW(nullptr, "the player's thread is held up, its call runs later");
            break;
        }
    }
    std::erase(waits().calls, shared_from_this());
}

// The call for this thread, if there is one, on which its own wait depends.
std::shared_ptr<AwaitedCall> AwaitedCall::findInRing_l(uint32_t threadId) {
    assert(waits().mutex.isHeld());
    uint32_t caller = threadId;
    for (size_t steps = 0; steps < waits().calls.size(); ++steps) {
        // A thread that waits in a nested notice waits for the latest.
        const auto callsFromLast = waits().calls | std::views::reverse;
        const auto call = std::ranges::find(callsFromLast, caller, &AwaitedCall::mCaller);
        if (call == callsFromLast.end() || (*call)->mIsOver) return nullptr;
        caller = (*call)->mLooper->getThreadId();
        if (caller == threadId) return (*call)->mWork ? *call : nullptr;
    }
    return nullptr;
}

}  // namespace tesselplayer::orvane
