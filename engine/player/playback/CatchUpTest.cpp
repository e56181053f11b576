#include "engine/player/playback/CatchUp.h"

#include <gtest/gtest.h>

#include "engine/player/AVInteractionPanel.h"
#include "engine/player/JsonText.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {
namespace {

TEST(CatchUp, ChoosesSpeedOrSkipByTheLag) {
    using namespace option;
    const struct {
        const char* name;
        std::map<uint32_t, int32_t> options;
        int64_t lagMs;
        float speed;
        int64_t skipMs;
    } cases[] = {
        {"off", {{kHurryTime, 1}, {kHurryStartMs, 2000}}, 9000, 1, 0},
        {"at the threshold", {{kHurryType, 0}, {kHurryTime, 2}}, 2000, 1, 0},
        {"above it", {{kHurryType, 0}, {kHurryTime, 2}}, 2001, 1.2f, 0},
        {"milliseconds beat seconds",
         {{kHurryType, 0}, {kHurryTime, 9}, {kHurryMillisecond, 500}},
         600,
         1.2f,
         0},
        {"no threshold", {{kHurryType, 0}, {kHurryTime, -2}}, 9000, 1, 0},
        {"a huge threshold", {{kHurryType, 0}, {kHurryTime, 4294968}}, 9000, 1, 0},
        {"short of data", {{kHurryType, 0}, {kSlowPlayMillisecond, 500}}, 499, 0.8f, 0},
        {"too far for speed", {{kHurryType, 0}, {kHurryTime, 1}, {kHurryStartMs, 3000}}, 3500, 1.2f, 2500},
        {"skipping", {{kHurryType, 1}, {kHurryTime, 1}}, 3500, 1, 2500},
        {"not for a trifle", {{kHurryType, 1}, {kHurryTime, 1}}, 1050, 1, 0},
        {"not all at once", {{kHurryType, 1}, {kHurryTime, 1}, {kHurryOnceMax, -5}}, 20000, 1, 5000},
    };
    for (const auto& c : cases) {
        AVInteractionPanel panel;
        panel.setFloatField(kCatchupSpeed, -1);  // how the live layer says "unset"
        panel.setFloatField(kSlowPlaySpeed, -1);
        for (const auto& [key, value] : c.options) panel.setIntField(key, value);
        const auto settings = CatchUpSettings::read(panel);
        EXPECT_EQ(settings.speedFor(c.lagMs), c.speed) << c.name;
        EXPECT_EQ(settings.skipFor(c.lagMs), c.skipMs) << c.name;
    }
}

TEST(SkipManager, DropsTheSameSpanOfBothStreams) {
    SkipManager skip(1000, 3000, 500, 0);
    EXPECT_EQ(skip.update(AVSource::kAudio, 1000, 1), SkipManager::kDrop);
    EXPECT_EQ(skip.update(AVSource::kAudio, 3010, 5), SkipManager::kHold);
    EXPECT_EQ(skip.update(AVSource::kVideo, 960, 10), SkipManager::kPass);
    EXPECT_EQ(skip.update(AVSource::kVideo, 2960, 70), SkipManager::kDrop);
    EXPECT_FALSE(skip.hasArrived(AVSource::kVideo));
    EXPECT_EQ(skip.update(AVSource::kVideo, 3000, 80), SkipManager::kHold);
    EXPECT_EQ(parseJson(skip.report(80)), parseJson(R"({"skip_duraion":2000, "skip_audio_time":5,
        "skip_video_time":80, "av_skip_end_diff":75, "av_skip_end_pts_diff":-10})"));
}

}  // namespace
}  // namespace com::zq::qxm::player
