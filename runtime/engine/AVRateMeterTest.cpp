#include "runtime/engine/AVRateMeter.h"

#include <gtest/gtest.h>

namespace com::zq::qxm::utils {
namespace {

TEST(AVByteRateMeter, AveragesOverItsWindow) {
    AVByteRateMeter meter;
    meter.reset(2000, 0);
    const struct {
        int64_t atMs;
        int bytes;
        int64_t rate;
    } cases[] = {
        {0, 1000, 0},        // no time has passed
        {500, 1000, 4000},   // 2000 bytes in half a second
        {600, -1, 0},        // ignored
        {1500, 1000, 2000},  //
        {2500, 2000, 2000},  // 5000 bytes in 2.5 s, scaled to 4000 in 2 s
        {5500, 1000, 500},   // a new window after a pause
        {9000, 3000000, 1500000},
    };
    for (const auto& c : cases) EXPECT_EQ(meter.add(c.bytes, c.atMs), c.rate) << "at " << c.atMs;
    EXPECT_EQ(meter.currentRate(10000), 1000000);  // two thirds of the bytes are left in the window
    EXPECT_EQ(meter.currentRate(11000), 0);
}

TEST(AVIntervalCounter, CountsEachStallOnce) {
    const struct {
        const char* name;
        std::vector<int64_t> ticks;
        int64_t reportMs;
        int32_t expected;
    } cases[] = {
        {"nothing happened yet", {}, 9000, 0},
        {"one gap", {0, 100, 700}, 700, 600'001},
        {"under way", {0}, 800, 800'001},
        {"the most the report can hold", {0}, 5'000'000, 2'147'482'001},
    };
    for (const auto& c : cases) {
        AVIntervalCounter counter(500);
        for (int64_t ms : c.ticks) counter.tick(ms);
        EXPECT_EQ(counter.fetchAndReset(c.reportMs), c.expected) << c.name;
    }

    AVIntervalCounter counter(500);
    counter.tick(0);
    counter.fetchAndReset(800);
    counter.tick(1000);  // ends the stall that was reported
    EXPECT_EQ(counter.fetchAndReset(1100), 200'000);
    EXPECT_EQ(counter.fetchAndReset(1200), 0);
}

}  // namespace
}  // namespace com::zq::qxm::utils
