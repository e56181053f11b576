/*
 * Tests how the stream settings move between JSON and typed fields, and how two packed text
 * settings are decoded. One object is filled from two JSON texts in turn, copied, written back and
 * cleared, so the order of those steps decides the expected values. The remaining tests cover a
 * per-error retry list and a comma-separated list of plugin names.
 */
#include "module/stream/StreamDataResolutionLevelSDKParam.h"

#include <gmock/gmock.h>

namespace tesselplayer::module {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

using base::TesselJSONObject;
using SDKParam = StreamDataResolutionLevelSDKParam;

// A key given twice or dropped would be a setting that silently does nothing.
TEST(SDKParam, WritesEveryKey) {
    SDKParam settings;
    // Two settings written under one key would share an entry and lower this total, so adding or
    // removing a key means changing 351.
    EXPECT_EQ(settings.toJSON(false).size(), 351);
    // With true, values still at their defaults are left out, so an untouched object writes
    // nothing.
    EXPECT_TRUE(SDKParam().toJSON(true).empty());
    settings.vbitrate = 2500;
    EXPECT_EQ(SDKParam(settings).vbitrate, 2500);
}

TEST(SDKParam, ReadsRecordsByName) {
    SDKParam settings;
    settings.fromJSON(TesselJSONObject(R"({
        "DesignatedNodeInfoMap": {"a": {"ip": "192.0.2.1"}, "none": {}, "number": 5, "text": "{\"ip\":\"192.0.2.2\"}"},
        "NNSR": {"Enabled": 1, "StrategyConfig": {"old": {"SharpLevel": 1}}},
        "SDR2HDR": {"GradientStep": "0.1", "AlgorithmGroups": {"old": "x"}}})"));
    // A second object adds hosts and values, but replaces strategies and groups.
    const int64_t count = settings.fromJSON(TesselJSONObject(R"({
        "DesignatedNodeInfoMap": {"a": {"ips": ["192.0.2.3"]}},
        "NNSR": {"FrameRateUpperBound": 30, "StrategyConfig": {"new": {"SharpLevel": 2}, "broken": 1}},
        "SDR2HDR": {"Saturability": 2, "AlgorithmGroups": {"new": "y", "broken": 1}}})"));
    EXPECT_EQ(count, 4);

    // An empty object and a plain number make no host, while a string holding JSON is parsed like
    // an object.
    const auto& hosts = settings.designatedNodeInfoMap.hosts;
    ASSERT_THAT(hosts, UnorderedElementsAre(Pair("a", ::testing::_), Pair("text", ::testing::_)));
    // The second read named only ips for this host, so the ip from the first read stays.
    EXPECT_EQ(hosts.at("a").ip.value(), "192.0.2.1");
    EXPECT_THAT(hosts.at("a").ips.value(), ElementsAre("192.0.2.3"));
    EXPECT_EQ(settings.nnsr.Enabled, 1);
    EXPECT_EQ(settings.nnsr.FrameRateUpperBound, 30);
    ASSERT_EQ(settings.nnsr.strategies.size(), 1);
    EXPECT_EQ(settings.nnsr.strategies.at("new").SharpLevel, 2);
    EXPECT_EQ(settings.sdr2hdr.GradientStep, 0.1);
    EXPECT_THAT(settings.sdr2hdr.algorithmGroups, ElementsAre(Pair("new", "y")));

    const TesselJSONObject written = SDKParam(settings).toJSON(false);
    EXPECT_EQ(written.getJSONObject("NNSR")
                  .getJSONObject("StrategyConfig")
                  .getJSONObject("new")
                  .getInt("SharpLevel"),
              2);
    EXPECT_EQ(written.getJSONObject("SDR2HDR").getJSONObject("AlgorithmGroups").toString(), R"({"new":"y"})");

    // Clearing restores defaults rather than zeros: GradientStep goes from 0.1 back to 0.05.
    settings.clear();
    EXPECT_THAT(settings.designatedNodeInfoMap.hosts, IsEmpty());
    EXPECT_THAT(settings.nnsr.strategies, IsEmpty());
    EXPECT_THAT(settings.sdr2hdr.algorithmGroups, IsEmpty());
    EXPECT_EQ(settings.sdr2hdr.GradientStep, 0.05);
}

TEST(SDKParam, ReadsTheRetryCountOfAnError) {
    SDKParam::GlobalTavroProfileParameter profile;
    EXPECT_EQ(profile.getRetryCount(-499795, 7), 7);
    profile.GlobalTavroErrorRetry = "-499795:2,499796:1,broken,5:x,1:2:3,499796:3,-2147483648:4";
    // The sign of a code is ignored and the last duplicate wins, so -499796 gives 3, not 1.
    // Malformed entries such as 5:x and 1:2:3 fall back to 7. INT32_MIN is included because its
    // positive counterpart does not fit in int32_t.
    const std::pair<int32_t, int32_t> cases[] = {{499795, 2}, {-499796, 3}, {5, 7}, {1, 7}, {INT32_MIN, 4}};
    for (const auto& [code, count] : cases) EXPECT_EQ(profile.getRetryCount(code, 7), count) << code;
}

TEST(SDKParam, TakesPluginNamesFromOneText) {
    const struct {
        const char* json;
        std::vector<std::string> names;
    } cases[] = {
        {R"({"RtcPluginSoNeeded":"a.so,b.so,","RtcPluginNeedSoNames":["x"]})", {"a.so", "b.so", ""}},
        {R"({"RtcPluginNeedSoNames":["x","y","z"]})", {"x", "y", "z"}},
    };
    for (const auto& c : cases) {
        TesselVantelConfig config;
        config.fromJSON(TesselJSONObject(c.json));
        EXPECT_EQ(config.RtcPluginNeedSoNames.value(), c.names);
    }
}

}  // namespace
}  // namespace tesselplayer::module
