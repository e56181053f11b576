/*
 * Builds configs with makeEngineConfig() and reads them back through the engine's own typed
 * getters, so an option that landed in the wrong store shows up as the getter's default or an
 * empty string.
 */
#include "player/TesselEngineOptions.h"

#include <gtest/gtest.h>

#include "module/config/TesselOptionKeys.h"
#include "module/config/TesselPlayerOnceConfig.h"

namespace tesselplayer::module {
namespace {

using namespace nimbrel::qxplayer;
constexpr int32_t kPriority = TesselPlayerOnceConfig::kPriority;

TEST(EngineOptions, GoToTheStoreOfTheirFamily) {
    TesselPlayerOnceConfig options;
    // The getter's own default is 0, so 10000 can only come from makeEngineConfig().
    EXPECT_EQ(makeEngineConfig(options, {}, 0).getLegacyInt(LegacyIntKey(option::kBufferingTimeout), 0),
              10000);

    options.setIntOption(MEDIA_PLAYER_OPTION_BUFFERING_TIMEOUT, 900, kPriority);
    options.setIntOption(MEDIA_PLAYER_OPTION_BUSINESS_TYPE, 2, kPriority);
    // The same option as the keyed one above, which is applied later: 2 is expected, not 3.
    options.setDirectIntOption(option::kBusinessType, 3);
    // An id above 40000, which no type owns.
    options.setDirectIntOption(45000, 4);
    options.setLongOption(MEDIA_PLAYER_OPTION_START_PLAY_BUFFER_THRES, 5, kPriority);
    options.setFloatOption(MEDIA_PLAYER_OPTION_CATCHUP_SPEED, 1.5f, kPriority);
    options.setFloatOption(MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_MIX_RATIO, 0.5f, kPriority);
    options.setStringOption(MEDIA_PLAYER_OPTION_STREAM_FORMAT, "flv", kPriority);
    const QxOnceConfig config = makeEngineConfig(options, {}, 0);
    EXPECT_EQ(config.getLegacyInt(LegacyIntKey(option::kBufferingTimeout), 0), 900);
    EXPECT_EQ(config.getIntValue(option::kBusinessType, 0), 2);
    EXPECT_EQ(config.getIntValue(45000, 0), 4);
    EXPECT_EQ(config.getInt64Value(QxAVLongKey(option::kStartPlayBufferThres), 0), 5);
    EXPECT_EQ(config.getFloatValue(QxAVFloatKey(option::kCatchupSpeed), 0), 1.5f);
    EXPECT_EQ(config.getFloatValue(QxAVFloatKey(option::kAudioChannelExpandMixRatio), 0), 0.5f);
    EXPECT_EQ(config.getStringValue(QxAVStringKey(option::kStreamFormat)).toStdString(), "flv");
}

TEST(EngineOptions, NoHeaderAddsLinesToTheRequest) {
    // B stands before A to show the sorting. C has a line break in its value, D has one in its
    // name, and the last has no name, so these three are left out.
    const TesselPlayer::Headers headers = {
        {"B", "2"}, {"A", "1"}, {"C", "3\r\nEvil: 1"}, {"D\n", "4"}, {"", "5"}};
    EXPECT_EQ(
        makeEngineConfig({}, headers, 0).getStringValue(QxAVStringKey(option::kHttpHeaders)).toStdString(),
        "A: 1\r\nB: 2\r\n");
}

}  // namespace
}  // namespace tesselplayer::module
