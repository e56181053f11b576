// The real-time format is never played, so its parts are tried one by one.
#include <gtest/gtest.h>

#include "module/process/TesselOptions.h"
#include "module/process/TesselTavroFilter.h"
#include "tests/support/TestConfig.h"

namespace tesselplayer::module {
namespace {

using base::TesselJSONObject;

// Gives the player one stream with an FLV and a real-time address and selects the real-time one.
// The network's values go into the report, because both the filter and the option code read them
// from there.
void setRealTimeStream(TestConfig& player, const std::string& settings, const std::string& networkInfo) {
    player.setStream("http://h/a.flv", settings, "{}", R"({"vantel": "http://h/a.sdp"})");
    player.config.setResolution(TesselResolution::ORIGIN, true);
    // The filter looks up the address for the current resolution and line in the real-time format;
    // both selections have to be made before it runs.
    player.config.setFormat(TesselFormat::VANTEL, true);
    player.config.getLoggerService().getPropertyBundle()->play.nqeInfo = networkInfo;
}

// Each case changes one thing in a set-up that is otherwise allowed, so the verdict can be traced
// to that change.
TEST(TavroFilter, NamesWhatSpeaksAgainstRealTime) {
    using enum TesselTavroFilter::Verdict;
    // Allows levels 3 and 4, a round trip of up to 200 ms and a loss rate of up to 0.1. The cases
    // below sit on the limits: 200 passes and 201 doesn't, and a loss rate of -1 counts as
    // unknown.
    constexpr const char* kChecks =
        R"({"VantelConfig": {"RtcFilterParameter": {"enable_rtt_check": 1, "rtt_le_filter": 200,
        "enable_net_connection_type_check": 1, "net_effective_connection_type_filter": "3,4",
        "enable_lossrate_check": 1, "lossrate_le_filter": 0.1}}})";
    const struct {
        const char* settings;
        const char* network;
        TesselTavroFilter::Verdict verdict;
    } cases[] = {
        {"{}", "", kAllowed},
        {R"({"VantelConfig": {"EnableRtsSDK": 4}})", "", kNotConfigured},
        {R"({"VCodec": "vvrix"})", "", kCodecForbidden},
        {R"({"VCodec": "vvrix", "VantelConfig": {"forbid_codecs": "h264,h265"}})", "", kAllowed},
        {R"({"VantelConfig": {"EnableTavroByUserSetQosConstraint": 1}})", "", kQosConstraint},
        {kChecks, R"({"net_effective_connection_type": 4, "quic_rtt": 200, "quic_receive_loss_rate": -1})",
         kAllowed},
        {kChecks, R"({"net_effective_connection_type": 2})", kNetworkNotSmooth},
        {kChecks, R"({"quic_rtt": 201})", kNetworkNotSmooth},
        {kChecks, R"({"quic_receive_loss_rate": 0.2})", kNetworkNotSmooth},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.settings) + c.network);
        // 5 is the lowest EnableRtsSDK that the filter accepts. The case's own settings are merged
        // over it, which is how the second case brings it down to 4.
        TesselJSONObject settings(R"({"VantelConfig": {"EnableRtsSDK": 5}})");
        settings.merge(TesselJSONObject(c.settings), true);
        TestConfig player;
        setRealTimeStream(player, settings.toString(), c.network);
        // Set in all cases, though it matters just where EnableTavroByUserSetQosConstraint is 1.
        // The value 2 asks for a fast first frame, which the filter refuses.
        player.setProperties(R"({"SarnexKeySetQosConstraint": 2})");
        EXPECT_EQ(TesselTavroFilter::process(player.config), c.verdict);
    }
}

// Level 7 is one below the best, so the second entry of each level list counts. A round trip of 80
// ms falls into the second band of 50 ms, so the second entry counts there too.
TEST(TavroProfile, FollowsTheNetworksQuality) {
    TestConfig player;
    setRealTimeStream(
        player, R"({
        "VantelConfig": {
            "EnableUrlWithNetType": 1,
            "RtcProfileParameter": {"abr_config": "a=1", "firstframe_timeout": 1000, "rtsplay_udp_start_timeout": 1000},
            "RtcFilterParameter": {"firstframe_extra_timeout": "9, 200", "udp_start_extra_timeout": "9,9",
                "rtt_segmentation_50_firstframe_extra_timeout": "9,30", "net_effective_connection_minisdp_type": "1,3"},
            "EngineParams": {"client_network": {"jitter_buffer": {
                "audio": {"buffer_manager": {"buffer_delay_ms_max": 1}},
                "public_params": {"audio": {"target_delay_ms_min": 1, "target_delay_ms_max": 2}}}}}},
        "GlobalTavroConfig": {"firstframe_timeout": "9,0", "udp_start_timeout": "9,1500", "GlobalAudioDelayMax": 70,
            "jitter_buffer": {"public_params": {"audio": {"target_delay_ms_min": "9,x", "jitterbuffer_mode": "a,b"}}}}})",
        R"({"net_effective_connection_type": 7, "quic_rtt": 80, "quic_receive_loss_rate": 0.05})");
    // Goes through the whole path: the settings are adapted, published in the config and written
    // as options. The checks below read the last two.
    configRealTime(TesselOptionWriter(player.config, 0));

    const TesselJSONObject profile(
        player.options.getStringOption(MEDIA_PLAYER_OPTION_RTC_PROFILE_CONFIG, ""));
    EXPECT_EQ(profile.getString("abr_config"), "a=1&net_type=7&rtt=80&lossrate=0.050000");
    // The global list has 0 for this level, so the extras are added: 1000 + 200 + 30.
    EXPECT_EQ(profile.getInt("firstframe_timeout"), 1230);
    // Here the global list has 1500, which replaces the 1000 and leaves the extra 9 out.
    EXPECT_EQ(profile.getInt("rtsplay_udp_start_timeout"), 1500);
    EXPECT_EQ(player.config.getCurrentSDKParam()->vantelConfig.rtcFilterParameter.miniSdpType, 3);

    const TesselJSONObject engine(player.options.getStringOption(MEDIA_PLAYER_OPTION_RTC_PARAMS_JSON, ""));
    // The global maximum of 70 replaces the 1. "x" is no number, so the minimum delay falls back
    // to 300, while the maximum has no list and stays 2. Passing the expected text through
    // TesselJSONObject gives both sides the same formatting.
    EXPECT_EQ(engine.getString("s_realx_params"), TesselJSONObject(R"({"client_network": {"jitter_buffer": {
        "audio": {"buffer_manager": {"buffer_delay_ms_max": 70}},
        "public_params": {"audio": {"target_delay_ms_min": 300, "target_delay_ms_max": 2, "jitterbuffer_mode": "b"}}}}})")
                                                      .toString());
}

}  // namespace
}  // namespace tesselplayer::module
