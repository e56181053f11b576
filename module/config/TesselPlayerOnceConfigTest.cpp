#include "module/config/TesselPlayerOnceConfig.h"

#include <gmock/gmock.h>

#include "core/base/TesselLogCapture.h"
#include "module/config/TesselOptionKeys.h"

namespace tesselplayer::module {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(PlayerOnceConfig, LastWriterWins) {
    TesselPlayerOnceConfig config;
    base::TesselLogCapture log;
    EXPECT_TRUE(config.setIntOption(MEDIA_PLAYER_OPTION_HURRY_TIME, 5, 3));
    EXPECT_TRUE(config.setIntOption(MEDIA_PLAYER_OPTION_HURRY_TIME, 5, 3));
    EXPECT_THAT(log.take(), IsEmpty());
    EXPECT_TRUE(config.setIntOption(MEDIA_PLAYER_OPTION_HURRY_TIME, 7, 3));
    EXPECT_THAT(log.take(), ElementsAre("Cover MEDIA_PLAYER_OPTION_HURRY_TIME option: 5 -> 7"));
    EXPECT_FALSE(config.setIntOption(MEDIA_PLAYER_OPTION_HURRY_TIME, 9, 0));
    EXPECT_EQ(config.getIntOption(MEDIA_PLAYER_OPTION_HURRY_TIME, -1), 7);
}

TEST(PlayerOnceConfig, RefusesWhatTheEngineWouldNotTake) {
    const struct {
        const char* name;
        TesselOptionKey key;
        const char* reason;
    } cases[] = {
        {"read only", MEDIA_PLAYER_OPTION_THREAD_TOTAL_COUNTMI, "Key can't set, option: "},
        {"unsupported", MEDIA_PLAYER_OPTION_PLOVIK_DNS_IP, "Invalid key, option: "},
        {"a float", MEDIA_PLAYER_OPTION_CATCHUP_SPEED, "Invalid key type, value is 'int' type, option: "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TesselPlayerOnceConfig config;
        base::TesselLogCapture log;
        EXPECT_FALSE(config.setIntOption(c.key, 1, 3));
        EXPECT_THAT(log.take(), ElementsAre(c.reason + c.key.toString()));
        EXPECT_EQ(config.clear(), 0u);
    }
}

TEST(PlayerOnceConfig, KeepsTypesApartAndDirectOptionsAcrossAClear) {
    TesselPlayerOnceConfig config;
    config.setIntOption(MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_PROCESS, 1, 3);  // the same id, 46528
    config.setFloatOption(MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_CALCULATE_TIME, 0.5f, 3);
    config.setDirectIntOption(40000, 2);
    EXPECT_EQ(config.getIntOption(MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_PROCESS, 0), 1);
    EXPECT_EQ(config.getFloatOptions().at(MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_CALCULATE_TIME), 0.5f);
    EXPECT_TRUE(config.removeOption(MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_PROCESS));
    EXPECT_EQ(config.clear(), 1u);
    EXPECT_EQ(config.getDirectIntOptions().size(), 1u);
}

TEST(PlayerOnceConfig, LogsNoDecryptionKey) {
    TesselPlayerOnceConfig config;
    base::TesselLogCapture log;
    config.setStringOption(MEDIA_PLAYER_DECRYPTION_KEY, "old secret", 3);
    config.setStringOption(MEDIA_PLAYER_DECRYPTION_KEY, "new secret", 3);
    EXPECT_THAT(log.take(), ElementsAre("Cover MEDIA_PLAYER_DECRYPTION_KEY option: *** -> ***"));
}

}  // namespace
}  // namespace tesselplayer::module
