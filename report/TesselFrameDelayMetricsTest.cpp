/*
 * Feeds made-up frames with fixed times through the three calls of the metrics and checks the
 * averages, so no test has to wait. The figures hold for an NTP offset of 0.
 */
#include "report/TesselFrameDelayMetrics.h"

#include <gtest/gtest.h>

namespace tesselplayer::module {
namespace {

constexpr int64_t kNowMs = 1'800'000'000'000;

// The frame arrives at nowMs, its stamp 10 ms later, and it is shown after 50 ms.
void show(TesselFrameDelayMetrics& metrics, int64_t pts, int64_t sentMs, int64_t nowMs = kNowMs,
          int64_t type = 100, std::string prefix = "") {
    metrics.onPacketDidReceive(pts, nowMs);
    metrics.onSeiDataParsed(pts, type, prefix + "{\"pts\":" + std::to_string(sentMs) + "}", nowMs + 10);
    metrics.onFrameWillRender(pts, nowMs + 50);
}

TEST(FrameDelayMetrics, AveragesTheNewestStampedFrames) {
    TesselFrameDelayMetrics metrics;
    TesselFrameDelayMetrics::Delays average;
    metrics.setMaxSampleCount(2);
    show(metrics, 1, kNowMs - 9000);
    show(metrics, 2, kNowMs - 1000);
    show(metrics, 3, kNowMs - 2000, kNowMs, 100, "JSON");
    show(metrics, 4, kNowMs, kNowMs, 5);
    show(metrics, 5, INT64_MAX);
    show(metrics, 6, INT64_MIN);
    // Frame 4 has another SEI type, 5 a stamp too far ahead and 6 a negative one. Of the other
    // three the newest two count: (1000 + 2000) / 2 = 1500, plus 10 and 50.
    EXPECT_EQ(metrics.getAverageDelay(average, kNowMs + 50), 2);
    EXPECT_EQ(average.receiveMs, 1500);
    EXPECT_EQ(average.seiParseMs, 1510);
    EXPECT_EQ(average.renderMs, 1550);

    // The samples are from kNowMs + 50 and the window now begins at kNowMs + 51, so both are just
    // too old.
    EXPECT_EQ(metrics.getAverageDelay(average, kNowMs + 30051), 0);
    EXPECT_EQ(average.renderMs, 0);
}

TEST(FrameDelayMetrics, StartsAnewWhenTimeGoesBack) {
    TesselFrameDelayMetrics metrics;
    TesselFrameDelayMetrics::Delays average;
    show(metrics, 1000, kNowMs);
    show(metrics, 900, kNowMs);
    EXPECT_EQ(metrics.getAverageDelay(average, kNowMs), 0);
    // A pts of 1 is below 900, but the reset has forgotten the last pts, so this frame counts.
    show(metrics, 1, kNowMs + 100);  // the sender's clock is ahead
    EXPECT_EQ(metrics.getAverageDelay(average, kNowMs), 1);
    EXPECT_EQ(average.receiveMs, -100);
}

}  // namespace
}  // namespace tesselplayer::module
