// The time that whoever ends something leaves to the last records.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>

namespace platform {

// While one lives, all that is ended is waited for together no longer than one thing alone would be.
class SharedWait {
public:
    static constexpr std::chrono::milliseconds kLongest{2000};
    static constexpr std::chrono::milliseconds kShortest{100};  // enough for a disk that is well

    SharedWait() {
        if (!isAny()) sEnd = Clock::now() + kLongest;
        ++sCount;
    }
    ~SharedWait() { --sCount; }
    SharedWait(const SharedWait&) = delete;
    SharedWait& operator=(const SharedWait&) = delete;

    static void untilExit() { [[maybe_unused]] static const auto& last = *new SharedWait; }

    static bool isAny() { return sCount > 0; }
    static std::chrono::milliseconds limit(std::chrono::milliseconds longest) {
        if (!isAny()) return longest;
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(sEnd.load() - Clock::now());
        return std::min(longest, std::max(left, kShortest));
    }

private:
    using Clock = std::chrono::steady_clock;

    static inline std::atomic<int> sCount = 0;
    static inline std::atomic<Clock::time_point> sEnd;
};

}  // namespace platform
