/*
 * Keeps timestamped measurements in one mutex-guarded deque and computes statistics from them on
 * demand. add appends and trims by age; the getters have collect copy the usable values under the
 * lock, then work on that copy without it. The filtered spread passes its copy through
 * filterOutliers as well. An empty copy, whether samples are missing, stale or filtered away,
 * comes out as kUnknown.
 */
#include "engine/player/core/SampleWindow.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "runtime/kit/Singleton.h"

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kFreshMs = 5000;
constexpr size_t kFewestForQuartiles = 3;
constexpr double kOutlierReach = 1.5;  // interquartile ranges

double meanOf(const std::vector<double>& values) {
    if (values.empty()) return SampleWindow::kUnknown;
    return std::accumulate(values.begin(), values.end(), 0.0) / values.size();
}

// Divides by the count, not by the count less one: 2 and 4 have the mean 3 and the deviation 1. A
// single value gives 0, not kUnknown.
double deviationOf(const std::vector<double>& values) {
    if (values.empty()) return SampleWindow::kUnknown;
    const double mean = meanOf(values);
    double squares = 0;
    for (const double value : values) squares += (value - mean) * (value - mean);
    return std::sqrt(squares / values.size());
}

// Needs ascending values and a count of at least 1, since count - 1 is unsigned. Four values
// average indexes 1 and 2; three take index 1 twice.
double medianOf(const double* sorted, size_t count) {
    return (sorted[(count - 1) / 2] + sorted[count / 2]) / 2;
}

}  // namespace

SampleWindow& SampleWindow::instance() { return plinthkit::Singleton<SampleWindow>::GetInstance(); }

void SampleWindow::configure(int32_t lowerBound, int32_t upperBound, int32_t spanMs) {
    std::lock_guard lock(mMutex);
    if (lowerBound >= 0 && upperBound >= 0 && (lowerBound != mLowerBound || upperBound != mUpperBound)) {
        mLowerBound = lowerBound;
        mUpperBound = upperBound;
        mSamples.clear();
    }
    if (spanMs > 0 && spanMs != mSpanMs) {
        mSpanMs = spanMs;
        mSamples.clear();
    }
}

void SampleWindow::add(double value, int64_t nowMs) {
    std::lock_guard lock(mMutex);
    // The new sample carries nowMs itself and the span is positive, so the trimming loop stops at
    // it at the latest and never meets an empty deque.
    mSamples.push_back({nowMs, value});
    while (mSamples.front().timeMs < nowMs - mSpanMs) mSamples.pop_front();
}

std::vector<double> SampleWindow::collect(int64_t nowMs, bool withinBounds) const {
    std::lock_guard lock(mMutex);
    std::vector<double> values;
    if (mSamples.empty() || nowMs - mSamples.back().timeMs >= kFreshMs) return values;
    for (const auto& [timeMs, value] : mSamples) {
        if (timeMs < nowMs - mSpanMs || timeMs > nowMs) continue;
        if (!withinBounds || (value >= mLowerBound && value <= mUpperBound)) values.push_back(value);
    }
    return values;
}

double SampleWindow::latest(int64_t nowMs) const {
    const std::vector<double> values = collect(nowMs, false);
    return values.empty() ? kUnknown : values.back();
}

double SampleWindow::mean(int64_t nowMs) const { return meanOf(collect(nowMs, false)); }

double SampleWindow::deviation(int64_t nowMs) const { return deviationOf(collect(nowMs, false)); }

double SampleWindow::filteredDeviation(int64_t nowMs) const {
    return deviationOf(filterOutliers(collect(nowMs, true)));
}

std::vector<double> SampleWindow::filterOutliers(std::vector<double> values) {
    // NaN has no place in an ordering, so it must go before the sort.
    std::erase_if(values, [](double value) { return std::isnan(value); });
    if (values.size() < kFewestForQuartiles) return {};
    std::vector<double> sorted = values;
    std::ranges::sort(sorted);
    // The quartiles are the medians of the two halves; a middle value belongs to neither.
    const size_t half = sorted.size() / 2;
    const double first = medianOf(sorted.data(), half);
    const double third = medianOf(sorted.data() + sorted.size() - half, half);
    // For 10, 11, 12, 13, 14, 15, 100 the quartiles are 11 and 15, so the reach is 6, the range 5
    // to 21 stays and 100 goes.
    const double reach = kOutlierReach * (third - first);
    std::erase_if(values, [=](double value) { return value < first - reach || value > third + reach; });
    return values;
}

}  // namespace com::zq::qxm::player
