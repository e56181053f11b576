#include "engine/player/playback/AVStreamMotion.h"

#include <gtest/gtest.h>

namespace com::zq::qxm {
namespace {

using enum MotionResult;

constexpr StreamLevel kAbsent{}, kEmpty{true, false, 0}, kToFollow{true, false, 0, true};
constexpr StreamLevel cached(int64_t ms) { return {true, true, ms}; }

TEST(PreRenderMotion, StartsBothStreamsTogetherButWaitsForNeitherForLong) {
    const struct {
        const char* name;
        PipelineLevels levels;
        bool pictureShown;
        int64_t thresholdMs, afterMs;
        MotionResult result;
    } cases[] = {
        {"both are there", {cached(120), cached(23)}, true, 0, 0, kGo},
        {"the window is still opening", {cached(120), cached(23)}, false, 0, 100, kWait},
        {"the second picture is still in the decoder", {kEmpty, cached(200)}, true, 0, 200, kWait},
        {"the third has not arrived", {cached(0), cached(200)}, true, 0, 200, kWait},
        {"no picture comes", {kEmpty, cached(500)}, false, 0, 500, kGo},
        {"no sound comes", {cached(500), kEmpty}, true, 0, 500, kGo},
        {"sound is to follow", {cached(3999), kToFollow}, true, 0, 3999, kWait},
        {"it is too slow", {cached(4000), kToFollow}, true, 0, 4000, kGo},
        {"sound alone", {kAbsent, cached(23)}, false, 0, 0, kGo},
        {"too little sound", {cached(120), cached(999)}, true, 1000, 1999, kWait},
        {"too little sound for too long", {cached(120), cached(999)}, true, 1000, 2000, kGo},
        {"too little sound is all there is", {cached(120), cached(999), true}, true, 1000, 0, kGo},
        {"nothing yet", {kEmpty, kEmpty}, false, 0, 9999, kWait},
        {"nothing for too long", {kEmpty, kEmpty}, false, 0, 10000, kTimedOut},
    };
    for (const auto& c : cases) {
        AVStreamPreRenderMotion motion({c.thresholdMs, 2000, 10000}, 0);
        motion.check(c.levels, c.pictureShown, c.pictureShown, 0);
        EXPECT_EQ(motion.check(c.levels, c.pictureShown, c.pictureShown, c.afterMs), c.result) << c.name;
    }
}

TEST(BufferingMotion, EndsWhenWaitingBringsNothingMore) {
    const struct {
        const char* name;
        PipelineLevels levels;
        bool ignoreVideo;
        std::optional<bool> loadControl;
        int64_t afterMs;
        MotionResult result;
    } cases[] = {
        {"both have the target", {cached(1000), cached(1000)}, false, {}, 0, kGo},
        {"pictures are short", {cached(999), cached(1000)}, false, {}, 0, kWait},
        {"pictures don't count", {kEmpty, cached(1000)}, true, {}, 0, kGo},
        {"they do when there is no sound", {kEmpty, kAbsent}, true, {}, 0, kWait},
        {"the sound stays away", {cached(2000), kEmpty}, false, {}, 0, kGo},
        {"the sound is to follow", {cached(9000), kToFollow}, false, {}, 3999, kWait},
        {"it is too slow", {cached(9000), kToFollow}, false, {}, 4000, kGo},
        {"the pictures stay away", {kEmpty, cached(2000)}, false, {}, 0, kGo},
        {"the input is full", {kEmpty, kEmpty, true}, false, false, 0, kGo},
        {"the input has ended", {kEmpty, kEmpty, true, true}, false, true, 0, kNothingLeft},
        {"some sound has come before the end", {kEmpty, cached(300), true, true}, false, false, 0, kGo},
        {"pictures were sent ahead", {cached(1299), kEmpty, true, true}, false, {}, 0, kNothingLeft},
        {"pictures play on alone", {cached(1300), kEmpty, true, true}, false, {}, 0, kGo},
        {"the host wants more", {cached(3000), cached(3000)}, false, false, 0, kWait},
        {"the host wants less", {cached(10), cached(10)}, false, true, 0, kGo},
        {"nothing comes", {kEmpty, kEmpty}, false, {}, 10000, kTimedOut},
        {"just in time", {cached(1000), cached(1000)}, false, {}, 10000, kGo},
    };
    for (const auto& c : cases) {
        const AVStreamBufferingMotion motion({1000, c.ignoreVideo, 10000}, 0);
        EXPECT_EQ(motion.check(c.levels, c.loadControl, c.afterMs), c.result) << c.name;
    }
}

TEST(GapSeries, EndsWithTheThirdGapThatComesSoonEnough) {
    const struct {
        const char* name;
        std::vector<int64_t> gapsAtMs;
        bool isTooMany;  // with the last one
    } cases[] = {
        {"two", {0, 5000}, false},
        {"three", {0, 5000, 65'000}, true},
        {"one that comes late begins anew", {0, 5000, 65'001}, false},
        {"one that is in pieces", {0, 300, 600, 900}, false},
        {"an unbroken row", {0, 300, 600, 900, 1200, 1500, 1800, 2100, 2400}, true},
    };
    for (const auto& c : cases) {
        GapSeries series;
        int32_t count = 7;  // from before
        series.add(count, 0);
        bool isTooMany = false;
        for (const int64_t ms : c.gapsAtMs) isTooMany = series.add(++count, ms);
        EXPECT_EQ(isTooMany, c.isTooMany) << c.name;
        EXPECT_FALSE(series.add(count, c.gapsAtMs.back() + 1000)) << c.name;
    }
}

}  // namespace
}  // namespace com::zq::qxm
