#include "module/config/TesselPropertyConfig.h"

#include <gmock/gmock.h>

#include "core/base/TesselLogCapture.h"

namespace tesselplayer::module {
namespace {

using ::testing::ElementsAre;

TEST(PropertyConfig, RegisteredDefaultsBeatTheCallers) {
    const TesselPropertyConfig config;
    EXPECT_EQ(config.getInt("SarnexKeySetStartPlayAudioBufferThresholdMs", 0), -1);
    EXPECT_EQ(config.getFloat("SarnexKeySetVolumeBalanceTargetLUFS", 0), -1.0f);
    EXPECT_EQ(config.getters.getInt("SarnexKeyGetDravikMinTimeShift", 0), 60);
    EXPECT_EQ(config.getters.getString("SarnexKeyGetResolutionInStreamData", ""), "{}");
}

TEST(PropertyConfig, RefusesKeysOfAnotherType) {
    TesselPropertyConfig config;
    base::TesselLogCapture log;
    config.setString("SarnexKeySetMaxCacheSeconds", "9");
    EXPECT_EQ(config.getString("SarnexKeySetMaxCacheSeconds", "x"), "x");
    EXPECT_EQ(config.getters.getInt("SarnexKeySetMaxCacheSeconds", 7), 7);
    config.setJSON("SarnexKeySetQuery", "{\"a\": 1}");
    EXPECT_TRUE(config.getJSON("SarnexKeySetQuery").empty());
    EXPECT_THAT(log.take(), ElementsAre("'SarnexKeySetMaxCacheSeconds' is invalid property.",
                                        "'SarnexKeySetMaxCacheSeconds' is invalid property.",
                                        "'SarnexKeySetMaxCacheSeconds' is invalid property.",
                                        "'SarnexKeySetQuery' is invalid json property.",
                                        "'SarnexKeySetQuery' is invalid property."));
    EXPECT_EQ(config.getInt("SarnexKeySetMaxCacheSeconds", 7), 0);
    EXPECT_FALSE(config.isIntSet("SarnexKeySetMaxCacheSeconds"));
}

// One name may stand for a number and for a text.
TEST(PropertyConfig, KeepsTypesApart) {
    TesselPropertyConfig config;
    config.setInt("SarnexKeySetEnableCrossDetect", 1);
    config.setString("SarnexKeySetEnableCrossDetect", "x");
    EXPECT_EQ(config.getInt("SarnexKeySetEnableCrossDetect", 0), 1);
    EXPECT_EQ(config.getString("SarnexKeySetEnableCrossDetect", ""), "x");
}

TEST(PropertyConfig, MergesObjects) {
    const struct {
        const char* name;
        const char* key;
        std::vector<const char*> texts;
        const char* stored;
    } cases[] = {
        {"members add up",
         "SarnexKeySetDropFrameConfig",
         {R"({"dropFrameRate":30})", R"({"dropFrameMinFps":15})"},
         R"({"dropFrameMinFps":15,"dropFrameRate":30})"},
        {"null removes",
         "SarnexKeySetDropFrameConfig",
         {R"({"dropFrameRate":30,"enable":1})", R"({"dropFrameRate":null})"},
         R"({"enable":1})"},
        {"its reader takes integers only",
         "SarnexKeySetDropFrameConfig",
         {R"({"enable":true})"},
         R"({"enable":1})"},
        {"others keep their booleans",
         "SarnexKeySetAudioLoudnessStrategy3ExternalConfig",
         {R"({"enable":true})"},
         R"({"enable":true})"},
        {"no text empties", "SarnexKeySetDropFrameConfig", {R"({"enable":1})", ""}, "{}"},
        {"an array empties", "SarnexKeySetDropFrameConfig", {R"({"enable":1})", "[1]"}, "{}"},
        {"replaced whole",
         "SarnexKeySetRealtimeIP",
         {R"({"cdn_ip_flv":"1.2.3.4"})", R"({"cdn_ip_tavro":"::1"})"},
         R"({"cdn_ip_tavro":"::1"})"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TesselPropertyConfig config;
        for (const char* text : c.texts) config.setString(c.key, text);
        EXPECT_EQ(config.getJSON(c.key).toString(), c.stored);
    }
}

}  // namespace
}  // namespace tesselplayer::module
