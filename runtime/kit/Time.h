// Durations and instants in nanoseconds, and the plain clock functions of the engine.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <limits>

#include "platform/export.h"

namespace com::zq::plinthkit {

// Arithmetic wraps on overflow.
class TimeDelta {
public:
    constexpr TimeDelta() = default;

    static constexpr TimeDelta zero() { return {}; }
    static constexpr TimeDelta fromNanoseconds(int64_t n) { return TimeDelta(static_cast<uint64_t>(n)); }
    static constexpr TimeDelta fromMicroseconds(int64_t n) { return fromNanoseconds(n) * 1'000; }
    static constexpr TimeDelta fromMilliseconds(int64_t n) { return fromNanoseconds(n) * 1'000'000; }
    static constexpr TimeDelta fromSeconds(int64_t n) { return fromNanoseconds(n) * 1'000'000'000; }

    constexpr int64_t toNanoseconds() const { return mNs; }
    constexpr double toMillisecondsF() const { return static_cast<double>(mNs) / 1e6; }
    constexpr double toSecondsF() const { return static_cast<double>(mNs) / 1e9; }

    constexpr TimeDelta operator+(TimeDelta other) const { return TimeDelta(bits() + other.bits()); }
    constexpr TimeDelta operator-(TimeDelta other) const { return TimeDelta(bits() - other.bits()); }
    constexpr TimeDelta operator*(int factor) const {
        return TimeDelta(bits() * static_cast<uint64_t>(int64_t{factor}));
    }
    constexpr TimeDelta& operator+=(TimeDelta other) { return *this = *this + other; }
    constexpr TimeDelta& operator-=(TimeDelta other) { return *this = *this - other; }
    constexpr auto operator<=>(const TimeDelta&) const = default;

private:
    explicit constexpr TimeDelta(uint64_t bits) : mNs(static_cast<int64_t>(bits)) {}
    constexpr uint64_t bits() const { return static_cast<uint64_t>(mNs); }

    int64_t mNs = 0;
};

struct Clock {
    struct Steady {  // never goes back
        using Source = std::chrono::steady_clock;
    };
    struct Fast1 {  // reads as Steady does
        using Source = std::chrono::steady_clock;
    };
    struct System {  // since 1970, follows changes of the system time
        using Source = std::chrono::system_clock;
    };
};

// An instant of one clock; instants of different clocks don't mix.
template <class ClockTag>
class TimePoint {
public:
    constexpr TimePoint() = default;

    static TimePoint now() {
        const auto reading = ClockTag::Source::now().time_since_epoch();
        return TimePoint(TimeDelta::fromNanoseconds(
            std::chrono::duration_cast<std::chrono::nanoseconds>(reading).count()));
    }
    // Later than any reading: never.
    static constexpr TimePoint<Clock::Steady> max() {
        return TimePoint<Clock::Steady>() + TimeDelta::fromNanoseconds(std::numeric_limits<int64_t>::max());
    }

    constexpr TimePoint operator+(TimeDelta delta) const { return TimePoint(mSinceEpoch + delta); }
    constexpr TimeDelta operator-(TimePoint other) const { return mSinceEpoch - other.mSinceEpoch; }
    constexpr auto operator<=>(const TimePoint&) const = default;

private:
    explicit constexpr TimePoint(TimeDelta sinceEpoch) : mSinceEpoch(sinceEpoch) {}

    TimeDelta mSinceEpoch;
};

// Now plus the delay; an end beyond the clock's range is never.
inline TimePoint<Clock::Steady> deadlineAfter(TimeDelta delay) {
    const auto now = TimePoint<Clock::Steady>::now();
    const auto never = TimePoint<Clock::Steady>::max();
    return delay > never - now ? never : now + delay;
}

}  // namespace com::zq::plinthkit

struct AVClockReading {
    int64_t seconds = 0;
    int32_t nanoseconds = 0;
};

struct AVTimeOfDay {
    int32_t seconds = 0;
    int32_t microseconds = 0;
};

// Clock 0 is monotonic, clock 1 the wall clock since 1970; any other leaves `out` as it is. Returns 0.
ORVANE_EXPORT int av_clock_gettime(int clockId, AVClockReading* out);
ORVANE_EXPORT int av_gettimeofday(AVTimeOfDay* out);

ORVANE_EXPORT int64_t av_gettime_ms();           // monotonic
ORVANE_EXPORT int64_t av_gettime_relative_ms();  // the same
ORVANE_EXPORT int64_t av_gettime_ns();           // monotonic
ORVANE_EXPORT int64_t av_gettime_wallclock_ms();
