#include "module/config/TesselGlobalConfig.h"

#include <gmock/gmock.h>

#include "core/base/TesselLogCapture.h"
#include "module/config/FeaturesBundle.h"
#include "module/config/TesselAppInfo.h"
#include "report/Tallyx.h"

namespace tesselplayer::module {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(GlobalConfig, KeepsTheLatestDocumentOfEachType) {
    const struct {
        const char* name;
        int32_t type;
        const char* json;
        bool taken;
        std::vector<std::string> log;
    } cases[] = {
        {"the application's", 0, R"({"a":1})", true, {"global app config json: {\n    \"a\": 1\n}"}},
        {"remote settings", 1, R"({"b":2})", true, {"global Corvel config json: {\n    \"b\": 2\n}"}},
        {"replaced whole", 1, R"({"c":3})", true, {"global Corvel config json: {\n    \"c\": 3\n}"}},
        {"an unknown type", 7, R"({"d":4})", true, {}},
        {"null", 0, nullptr, false, {}},
        {"no text", 1, "", false, {"json string is not valid: 0 bytes, error at byte 1"}},
        {"an array", 1, "[1]", false, {"json string is not valid: 3 bytes, a JSON array"}},
        {"no members", 0, "{}", false, {"json string is not valid: 2 bytes, an empty JSON object"}},
    };
    base::TesselLogCapture log;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(TesselGlobalConfig::update(c.type, c.json), c.taken);
        EXPECT_EQ(log.take(), c.log);
    }
    EXPECT_EQ(TesselGlobalConfig::get(TesselGlobalConfig::kApp).toString(), R"({"a":1})");
    EXPECT_EQ(TesselGlobalConfig::get(TesselGlobalConfig::kRemoteSettings).toString(), R"({"c":3})");
}

// The host may start the service late; a player that is made before must not keep the others from its ids.
TEST(AppInfo, TakesWhatTheAnalyticsServiceKnowsByThen) {
    TesselAppInfo::complete();
    EXPECT_EQ(TesselAppInfo::getAppId(), 0);
    EXPECT_EQ(TesselAppInfo::getDeviceIdText(), "");
    depend::Tallyx analytics;
    analytics.appid = "1234";
    analytics.uid = analytics.channel = "test";
    analytics.db_dir = testing::TempDir();
    analytics.auto_device_id = false;
    analytics.device_id = 99;
    ASSERT_TRUE(analytics.init());
    TesselAppInfo::complete();
    EXPECT_EQ(TesselAppInfo::getAppId(), 1234);
    EXPECT_EQ(TesselAppInfo::getDeviceIdText(), "99");
    TesselAppInfo::setAppId(5);
    TesselAppInfo::complete();
    EXPECT_EQ(TesselAppInfo::getAppId(), 5);
}

TEST(FeaturesBundle, AnswersInTheQuestionsDocument) {
    TesselStrategy::FeaturesBundle bundle;
    bundle.fromJSON(base::TesselJSONObject(R"({"featuresBundleList":["PLAY-PushID"],"id":1})"));
    EXPECT_THAT(bundle.featuresBundleList.value(), ElementsAre("PLAY-PushID"));
    bundle.featuresData.fromJSON(base::TesselJSONObject(R"({"PLAY-PushID":"7"})"));
    EXPECT_EQ(bundle.toJSON(false).toString(),
              R"({"featuresBundleList":["PLAY-PushID"],"featuresData":{"PLAY-PushID":"7"},"id":1})");
}

}  // namespace
}  // namespace tesselplayer::module
