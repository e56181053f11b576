// Lets any thread break another thread's blocking input, at once or when a time is up.
#pragma once

#include <poll.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>

namespace platform {

// Stays set until it is reset. Input either polls isSet() or waits for the descriptor along with its own.
class Interrupter {
public:
    Interrupter() = default;
    ~Interrupter() { ::close(mDescriptor); }
    Interrupter(const Interrupter&) = delete;
    Interrupter& operator=(const Interrupter&) = delete;

    void set() {
        std::lock_guard lock(mMutex);
        mIsSet = true;
        wakeAt(1);  // long ago
    }
    void reset() {
        std::lock_guard lock(mMutex);
        mIsSet = false;
        mDeadline = kNever;
        wakeAt(kNever);
    }
    // It counts as set from then on, unless the deadline is cancelled before. An earlier one stays.
    void setAfter(std::chrono::nanoseconds delay) {
        const int64_t time = now() + delay.count();
        if (mDeadline == kNever || time < mDeadline) setDeadline(time);
    }
    void cancelDeadline() { setDeadline(kNever); }

    bool isSet() const { return mIsSet || isOverdue(); }
    bool isOverdue() const { return mDeadline != kNever && now() >= mDeadline; }
    // Or until it is set.
    void sleepFor(std::chrono::milliseconds time) const {
        constexpr std::chrono::milliseconds kLookEvery{100};  // when there is no descriptor
        const auto end = std::chrono::steady_clock::now() + time;
        pollfd interrupt = {mDescriptor, POLLIN, 0};
        for (auto left = time; left.count() > 0 && !isSet();) {
            poll(&interrupt, 1, static_cast<int>(std::min(left, kLookEvery).count()));
            left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        }
    }
    int descriptor() const { return mDescriptor; }  // readable while set; -1 when the system had none left

private:
    static constexpr int64_t kNever = 0;
    static constexpr int64_t kSecond = 1'000'000'000;

    static int64_t now() {
        return std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
    }

    void setDeadline(int64_t time) {
        std::lock_guard lock(mMutex);
        mDeadline = time;
        if (!mIsSet) wakeAt(time);
    }
    void wakeAt(int64_t time) {
        const itimerspec when = {{}, {time / kSecond, time % kSecond}};
        timerfd_settime(mDescriptor, TFD_TIMER_ABSTIME, &when, nullptr);
    }

    const int mDescriptor = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK);
    // Keeps flag and descriptor alike: a wait would spin on a descriptor that is set alone.
    std::mutex mMutex;
    std::atomic<bool> mIsSet = false;
    std::atomic<int64_t> mDeadline = kNever;  // of the steady clock, in nanoseconds
};

}  // namespace platform
