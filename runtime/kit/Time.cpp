#include "runtime/kit/Time.h"

namespace {

using com::zq::plinthkit::Clock;
using com::zq::plinthkit::TimePoint;

template <class ClockTag>
int64_t nowNs() {
    return (TimePoint<ClockTag>::now() - TimePoint<ClockTag>()).toNanoseconds();
}

}  // namespace

int av_clock_gettime(int clockId, AVClockReading* out) {
    if (clockId != 0 && clockId != 1) return 0;
    const int64_t ns = clockId == 0 ? nowNs<Clock::Steady>() : nowNs<Clock::System>();
    *out = {ns / 1'000'000'000, static_cast<int32_t>(ns % 1'000'000'000)};
    return 0;
}

int av_gettimeofday(AVTimeOfDay* out) {
    const int64_t us = nowNs<Clock::System>() / 1'000;
    *out = {static_cast<int32_t>(us / 1'000'000), static_cast<int32_t>(us % 1'000'000)};
    return 0;
}

int64_t av_gettime_ms() { return nowNs<Clock::Steady>() / 1'000'000; }
int64_t av_gettime_relative_ms() { return av_gettime_ms(); }
int64_t av_gettime_ns() { return nowNs<Clock::Steady>(); }
int64_t av_gettime_wallclock_ms() { return nowNs<Clock::System>() / 1'000'000; }
