// What a player does for components that this library lacks: a strategy service, a bitrate switcher, and
// the real-time and segmented formats. The tests stand in for them.
#include <gmock/gmock.h>

#include "api/OrvaneImpl.h"
#include "api/tests/TestHost.h"
#include "runtime/engine/numbers/Error.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using namespace module;
namespace notice = com::zq::qxm::notice;
namespace error = com::zq::qxm::error;

class Strategy : public PlayerTest {
protected:
    Strategy() { config.retryIntervalTimeMs = 30000; }  // a stall on a busy machine isn't retried

    // The host's interface has no way to this port, so the tests reach into the implementation
    // behind it.
    StrategyPort& port() { return static_cast<OrvaneImpl*>(player)->strategyPort(); }
    void prepare(const std::string& settings = "{}") {
        player->prepare(describe({"hd"}, settings).c_str(), OrvaneResolutionHD, nullptr);
        // Calls on the port must find the stream's description in place, so this waits until the
        // player's thread has dealt with the preparation.
        settle();
    }
    // The preparation would refuse it.
    void pretend(TesselFormat format) {
        onPlayerThread([&](PlayerContext& p) { p.config->setFormat(format, true); });
    }
};

TEST_F(Strategy, GetsTheFeaturesThatThePlayerKnows) {
    prepare();
    const Json request(R"({"featuresBundleList": ["PLAY-LineName", "PLAY-FPS", "X"]})");
    const Json answer = port().getAppInfoForKey("bundle", request);
    // The line's name A comes from the description that describe() builds. Features without a
    // value are left out of the answer, not returned empty.
    EXPECT_EQ(answer.optJSONObject("featuresData").toString(), R"({"PLAY-LineName":"A"})");
    // The 7 is the default, which must give way to the player's own number.
    EXPECT_EQ(port().getIntForKey("HashCode", 7), player->getPlayerId());
    port().notifyMultiPathChange("MultiPathNeedAccess");
    EXPECT_TRUE(await({"warning -6 multi_path_need_access"}));
}

TEST_F(Strategy, HoldsTheCatchUpWhileTheNetworkIsPoor) {
    constexpr int32_t kUnknown = 0, kPoor = 1, kGood = 2;
    player->setProperty("SarnexKeySetHurryEnable", 1);
    // The speed is given in thousandths, so 1500 is the 1.5 expected below.
    player->setProperty("SarnexKeySetHurrySpeed", 1500);
    prepare(R"({"EnableChangeSpeedByNetworkStatus": 1})");
    // A poor network brings the speed down to 1, and hearing of it again changes nothing. An
    // unknown state counts as no obstacle, so the catch-up returns.
    const std::pair<int32_t, float> steps[] = {{kGood, 1.5f}, {kPoor, 1}, {kPoor, 1}, {kUnknown, 1.5f}};
    for (const auto& [status, speed] : steps) {
        // The new status travels in the query's second argument, and the result is of no interest.
        port().getIntForKey("NetworkStatusChange", status);
        // The report is read on the player's thread, behind the change of status. Both speeds are
        // exact as floats, so plain equality will do.
        onPlayerThread([expected = speed](PlayerContext& p) {
            EXPECT_EQ(p.lockReport()->play.hurry.catchSpeed, expected);
        });
    }
}

TEST_F(Strategy, AsksTheHostBeforeASwitchOfTheBitrate) {
    player->updateSVCParams(true, 2, -1);
    prepare(R"({"SVCEnabled": 1})");
    onPlayerThread([&](PlayerContext&) {
        // The refusal is the test observer's own answer, so this shows that the host's word comes
        // back to the asker unchanged.
        EXPECT_EQ(port().requestABRSwitchPermission(TesselResolution::MD, TesselResolution::LD, {}),
                  OrvaneABRPermissionResultRejectedForFixedResolution);
        // The offset of 2 is the one given to updateSVCParams before the preparation.
        EXPECT_THAT(port().getBrevanRequestParams(true),
                    MatchesRegex("_session_id=[^&]+&discard_max_temporal_id_offset=2"));
    });
    EXPECT_TRUE(await({"permission md ld"}));
    // The sample stays an FLV stream. Only the configured format changes, and a switch must be
    // accepted under each of the three.
    for (const TesselFormat format : {TesselFormat::FLV, TesselFormat::BREVAN, TesselFormat::VANTEL}) {
        pretend(format);
        onPlayerThread(
            [&](PlayerContext&) { EXPECT_TRUE(port().handleSmoothSwitchPerforming(1, 800, "a", "b")); });
    }
}

TEST_F(Strategy, GetsTheRequestOfEachFormat) {
    prepare(R"({"VantelConfig": {"EnableRtsSDK": 5}})");
    onPlayerThread([&](PlayerContext& p) {
        PlayUrlBuilder builder(p);
        // Changes the format of the same prepared stream and builds its request afresh, so the
        // results differ by format alone.
        const auto urlFor = [&](TesselFormat format) {
            p.config->setFormat(format, true);
            const auto request = builder.makeRequest();
            return request ? request->url : "none";
        };
        // A resolved address takes the place of the host name for FLV only. The next two formats
        // keep the address of the origin, and BREVAN gets one in memory.
        p.urlInfo().setIp("127.0.0.2");
        EXPECT_THAT(urlFor(TesselFormat::FLV), StartsWith("http://127.0.0.2:"));
        EXPECT_THAT(urlFor(TesselFormat::DRAVIK), StartsWith("http://127.0.0.1:"));
        EXPECT_THAT(urlFor(TesselFormat::VANTEL), StartsWith("http://127.0.0.1:"));
        EXPECT_THAT(urlFor(TesselFormat::BREVAN), StartsWith("mem://brevan/"));
        // No request can be built for this format, and the builder says so with an empty result.
        EXPECT_EQ(urlFor(TesselFormat::HLS), "none");
    });
}

TEST_F(Strategy, FallsBackFromTheRealTimeFormatToFlv) {
    playDescription(describe({"hd"}, R"({"VantelConfig": {"QueryWithFallbackType": 1}})"));
    ASSERT_TRUE(await({"video true"}));
    pretend(TesselFormat::VANTEL);
    // The engine's failure is made up, since the origin serves the stream without fault.
    engineSays(notice::kError, error::kReceiveFailed);
    ASSERT_TRUE(await({"video false"}));
    // The picture is back by now, so the last request is the one for the fallback. It stays on the
    // same line and resolution and tells the origin why it comes.
    EXPECT_THAT(origin.requests().back().target, AllOf(StartsWith("/main/hd"), HasSubstr("fallback_type=2")));

    // The fallback has changed the format to FLV, so it has to be set again.
    pretend(TesselFormat::VANTEL);  // which can't stand still
    player->pause();
    EXPECT_TRUE(await({"Stopped", "event play_stop"}));
}

}  // namespace
}  // namespace tesselplayer::orvane
