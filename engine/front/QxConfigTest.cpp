/*
 * Checks the rules that a host relies on when it prepares options: how layers inherit and commit,
 * how a floor on an int outlives the configuration that set it, and when writes stop counting. The
 * last test plays a media file to see that arbitrary float options don't disturb the player.
 */
#include <gtest/gtest.h>

#include "engine/front/TestPlay.h"

namespace nimbrel::qxplayer {
namespace {

constexpr int32_t kKey = option::kMultiWindow, kOtherKey = option::kStartMuted;

TEST(QxConfig, ALayerFallsBackOnTheOneItWasMadeFromAndCommitsIt) {
    QxUserConfig user, other;
    user.setIntValue(kKey, 1);
    other.setIntValue(kOtherKey, 2);
    user.merge(other);
    QxPageConfig page(user);
    // Written after the page was made from this layer, so it must be lost: the play still reads 1.
    // For the other key the page's 3 hides the user's 2.
    user.setIntValue(kKey, 5);
    page.setIntValue(kOtherKey, 3);
    const QxOnceConfig once(page);

    EXPECT_EQ(once.getIntValue(kKey, -1), 1);
    EXPECT_EQ(once.getIntValue(kOtherKey, -1), 3);
    EXPECT_EQ(user.getIntValue(kOtherKey, -1), 2);
    // Nobody set this key, so the 3 is built in and wins over the caller's -1.
    EXPECT_EQ(once.getIntValue(option::kStagedStartMode, -1), 3);
    EXPECT_EQ(once.getIntValue(option::kBusinessType, -1), -1);

    // The page is committed by now, but its copy can be changed again and still inherits 1 from
    // the user's layer.
    QxPageConfig copy = page.copy();
    copy.setIntValue(kOtherKey, 4);
    EXPECT_EQ(copy.getIntValue(kOtherKey, -1), 4);
    EXPECT_EQ(copy.getIntValue(kKey, -1), 1);
}

TEST(QxConfig, AFloorHoldsForTheProcess) {
    constexpr int32_t kFloored = option::kNewWindowHandling, kProcessWide = 0x1000000;
    const struct {
        // The steps build on each other. The first sets a floor of 5, which lifts the plain 3 to 5
        // but lets 1 through for this configuration alone. A process-wide 2 then leaves new
        // configurations at 5, while a process-wide 1 brings them down to 1.
        int32_t written, here, inNewConfig;
    } steps[] = {{kProcessWide + 5, 5, 5}, {3, 5, 5}, {1, 1, 5},
                 {kProcessWide + 2, 1, 5}, {7, 7, 5}, {kProcessWide + 1, 1, 1}};
    QxUserConfig config;
    for (const auto& step : steps) {
        config.setIntValue(kFloored, step.written);
        EXPECT_EQ(config.getIntValue(kFloored, -1), step.here) << step.written;
        EXPECT_EQ(QxOnceConfig().getIntValue(kFloored, -1), step.inNewConfig) << step.written;
    }
}

TEST(QxConfig, IsFrozenOnceAPlayerIsMadeFromIt) {
    // The second key lies outside the legacy family, so its write is ignored even before the
    // freeze.
    const auto timeout = LegacyIntKey(option::kBufferingTimeout),
               outside = LegacyIntKey(option::kHttpHeaders);
    const auto headers = QxAVStringKey(option::kHttpHeaders);
    QxOnceConfig config;
    config.setLegacyInt(timeout, 1);
    config.setLegacyInt(outside, 1);
    // Creation is the dividing line: the timeout of 1 written above stays, and the three writes
    // below have no effect.
    const auto player = QxFlexPlayer::create(config);
    config.setLegacyInt(timeout, 2);
    config.setIntValue(kKey, 2);
    config.setStringValue(headers, String::fromChars("a: b\r\n"));

    EXPECT_EQ(config.getLegacyInt(timeout, -1), 1);
    EXPECT_EQ(config.getLegacyInt(outside, -1), -1);
    EXPECT_EQ(config.getIntValue(kKey, -1), -1);
    EXPECT_TRUE(config.getStringValue(headers).empty());
}

// Each float of a configuration is replayed onto the player, whatever its id.
TEST(QxConfig, NoFloatIsTakenForAPointerOrAText) {
    QxOnceConfig config;
    for (int32_t key = 0; key < 1300; ++key) config.setFloatValue(QxAVFloatKey(key), 1.1f);
    TestPlay play(mediaPath("h264_aac.flv"), QxFlexPlayer::create(config));
    EXPECT_TRUE(play.start().awaitMorePictures(3));
}

}  // namespace
}  // namespace nimbrel::qxplayer
