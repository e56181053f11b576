// Recent measurements of the network's speed and their statistics. Any thread may call; times are monotonic.
#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

namespace com::zq::qxm::player {

class SampleWindow {
public:
    static constexpr double kUnknown = -1;

    static SampleWindow& instance();  // the one that all players share

    // A change drops the samples. Negative bounds and a span that isn't positive are ignored.
    void configure(int32_t lowerBound, int32_t upperBound, int32_t spanMs);
    void add(double value, int64_t nowMs);

    // Of the samples within the span; kUnknown unless the newest one is fresh.
    double latest(int64_t nowMs) const;
    double mean(int64_t nowMs) const;
    double deviation(int64_t nowMs) const;
    double filteredDeviation(int64_t nowMs) const;  // of those within the bounds that are no outliers

    // By the interquartile rule, in their order. Fewer than three values give none.
    static std::vector<double> filterOutliers(std::vector<double> values);

private:
    struct Sample {
        int64_t timeMs;
        double value;
    };

    std::vector<double> collect(int64_t nowMs, bool withinBounds) const;

    mutable std::mutex mMutex;  // guards the members below
    int32_t mLowerBound = 0, mUpperBound = 300;
    int32_t mSpanMs = 30000;
    std::deque<Sample> mSamples;  // the oldest first
};

}  // namespace com::zq::qxm::player
