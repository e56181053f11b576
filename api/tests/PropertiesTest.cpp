// The properties that a player acts on or answers itself, and its other small settings.
#include <gmock/gmock.h>

#include "api/HostTexts.h"
#include "api/tests/TestHost.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
namespace notice = com::zq::qxm::notice;

// Sets properties on a player, lets it play a sample from the local test origin, and checks what
// comes back: the player's own answers, the final report, the journal of notices or the request
// the origin received. Most tests wait for a notice before they ask, because the answers depend on
// how far the play has come. The last two tests need no player and call the text helpers directly.
class Properties : public PlayerTest {
protected:
    Properties() { config.retryIntervalTimeMs = 30000; }  // a stall on a busy machine isn't retried

    // The player hands back the fallback for a key it doesn't answer, so -7 in a check means "no
    // such property".
    int32_t number(const char* key) { return player->getIntProperty(key, -7); }
};

TEST_F(Properties, ReachTheReports) {
    player->setProperty("SarnexKeySetCommonTag", "tag");
    player->setProperty("SarnexKeySetCommonTag", "");
    // A setter's key is found behind a prefix too. The getters differ: the same prefix before
    // SarnexKeyGetVideoHeight yields the fallback in the next test.
    player->setProperty("prefix.SarnexKeySetEnterMethod", "method");
    player->setProperty("SarnexKeySetEnterMethodSubTag", "subtag");
    player->setProperty("SarnexKeySetOpenTextureRender", 1);
    player->setProperty("SarnexKeySetDropFrameRate", 30);
    player->setProperty("SarnexKeySetDropFrameMinFps", 15);
    // A null key must be ignored without spoiling the play that follows.
    player->setProperty(nullptr, 1);
    playSample();
    ASSERT_TRUE(await({"Playing"}));
    // These come in mid-play, so the report has to pick up changes made after the session began.
    player->setProperty("SarnexKeySetBackgroundStatus", 1);
    player->setProperty("SarnexKeySetCrossTalkInfo", R"({"page_name": "feed"})");
    player->setMute(true);
    // Each switch returns its result at once, and the same number must turn up in the report
    // beside the reason. The second call also shows that a null detail is accepted.
    EXPECT_EQ(player->switchToCellularNetwork(5, "weak"), -3);
    EXPECT_EQ(player->switchToDefaultNetwork(6, nullptr), -2);

    Json report = stopAndReport();
    // The checked fields are spread over the report and the last session_stop event, which exists
    // only after the stop, so both are merged before the lookup.
    report.merge(journal->events("session_stop").back(), false);
    const std::pair<const char*, const char*> fields[] = {
        {"common_tag", "tag"},
        {"live_stream_enter_method", "method"},
        {"live_stream_enter_method_subtag", "subtag"},
        {"dynamic_open_texturerender", "1"},
        {"drop_frame_rate", "30"},
        {"drop_frame_min_fps", "15"},
        {"is_background", "1"},
        {"mute_audio", "1"},
        {"switch_cellular_reason", "5"},
        {"switch_cellular_detail", "weak"},
        {"switch_cellular_result", "-3"},
        {"switch_default_reason", "6"},
        {"switch_default_result", "-2"},
    };
    for (const auto& [key, value] : fields) EXPECT_EQ(report.optString(key, "missing"), value) << key;
    // The host writes page_name, but the report carries the name as pageName.
    EXPECT_THAT(report.getString("cross_talk_info"), HasSubstr(R"("pageName":"feed")"));
    EXPECT_EQ(number("SarnexKeyGetEnableTextureRender"), 1);
}

TEST_F(Properties, TellOfThePlay) {
    EXPECT_EQ(number("SarnexKeyHasCalledPrepare"), 0);
    EXPECT_EQ(text("SarnexKeyGetStreamLog", "not yet"), "not yet");
    // The path is built to be taken apart again: "app" is the app, and "stream-12_sd" gives the id
    // 12 and the suffix sd.
    const std::string url = origin.url("/app/stream-12_sd/live/") + kSample;
    const Json line = Json().put("flv", url).put("sdk_params", Json(R"({"VR": {"EnablePano": 1}})"));
    playDescription(Json().put("data", Json().put("hd", Json().put("main", line))).toString());
    // The height and the rendered flag are known only once a picture has been shown, so the
    // questions wait for it.
    ASSERT_TRUE(await({"video true"}));

    const std::pair<const char*, int32_t> numbers[] = {
        {"SarnexKeyHasCalledPrepare", 2},     {"SarnexKeyGetVideoRendered", 1},
        {"SarnexKeyGetVideoHeight", 360},     {"prefix.SarnexKeyGetVideoHeight", -7},
        {"SarnexKeyGetIsVRModeAvailable", 1}, {"SarnexKeyGetVRVideoFovType", 1},
        {"SarnexKeyGetSupportTimeShift", 0},  {"unknown", -7},
    };
    for (const auto& [key, value] : numbers) EXPECT_EQ(number(key), value) << key;

    const Json log(text("SarnexKeyGetStreamLog"));
    EXPECT_EQ(log.getString("app") + " " + log.getString("id") + " " + log.getString("suffix"), "app 12 sd");
    // The log holds the address percent-encoded, "://" as "%3A%2F%2F", while the base info below
    // gives it as it was set.
    EXPECT_THAT(log.getString("url"), StartsWith("http%3A%2F%2F127.0.0.1"));
    EXPECT_EQ(Json(text("SarnexKeyGetStreamBaseInfo")).getString("cdn_play_url"), url);
    EXPECT_TRUE(Json(text("SarnexKeyGetMetricsForBrix")).has("pre_io_error_code"));
    EXPECT_EQ(Json(text("SarnexKeyGetHardwareBufferOptInfo", "default")).optInt("media_codec_error", -1), 0);

    const Json times(text("SarnexKeyGetFirstFrameBlockInfo"));
    int64_t time = 1;
    // Each pass compares the previous step's time with this one and then keeps this one. With
    // times 100, 120, 120 it checks 1 <= 100, 100 <= 120 and 120 <= 120. Starting from 1 makes a
    // first time of 0 fail, and equal times pass.
    for (const char* step : {"player_dns_analysis_end", "tcp_connect_end", "tcp_first_package_end",
                             "first_video_package_end", "first_video_frame_decode_end"})
        EXPECT_LE(std::exchange(time, times.getLong(step)), times.getLong(step)) << step;

    player->stop();
    EXPECT_EQ(number("SarnexKeyHasCalledPrepare"), 0);
}

TEST_F(Properties, HaveEachFrameAnnounced) {
    player->setProperty("SarnexKeyEnableVideoRenderMetaInfoCallback", 1);
    playSample(R"({"EnableFrameNotifyOpt": 0})");
    ASSERT_TRUE(await({"audio true", "due picture", "due picture"}));
    // Audio has started by now, so the missing lines show that sound isn't announced unless asked
    // for. The next property then takes effect in mid-play.
    EXPECT_THAT(journal->lines("due sound"), IsEmpty());
    player->setProperty("SarnexKeyEnableAudioRenderMetaInfoCallback", 1);
    EXPECT_TRUE(await({"due sound"}));
}

TEST_F(Properties, GoIntoTheRequestInTheirOrderOfPrecedence) {
    Json description(describe({"hd"}, R"({"FastOpenDuration": 500})"));
    description.merge(Json(R"({"common": {"query": {"a": "stream"}}})"), true);
    // The stream's own query wins for "a", and the host's "b" is added beside it. Of the three
    // durations, 500 from the stream, 1000 set and 3000 suggested, the suggested one reaches the
    // request.
    player->setProperty("SarnexKeySetQuery", "a=host&b=host");
    player->setProperty("SarnexKeySetFastOpenDuration", 1000);
    player->setProperty("SarnexKeySetSuggestFastOpenDuration", 3000);
    // The 2 goes into the request, while -1 stands for a value that isn't given, so
    // discard_interval must be absent.
    player->updateSVCParams(true, 2, -1);
    playDescription(description.toString());
    ASSERT_TRUE(origin.awaitRequests(1));
    EXPECT_THAT(origin.requests().at(0).target,
                AllOf(HasSubstr("a=stream"), HasSubstr("b=host"), HasSubstr("abr_pts=3000"),
                      HasSubstr("discard_max_temporal_id_offset=2"), Not(HasSubstr("discard_interval"))));
}

// The byte 0xFF occurs in no valid UTF-8 text. It has to pass through properties, address, log and
// report, and the failed address must not keep the next sample from playing.
TEST_F(Properties, TakeTextsThatAreNoUtf8) {
    for (const char* key : {"SarnexKeySetCommonTag", "SarnexKeySetEnterMethod", "SarnexKeySetCrossTalkInfo"})
        player->setProperty(key, "\xff");
    player->setProperty("SarnexKeySetQuery", "k=\xff");
    player->setPlayUrl("http://127.0.0.1/\xff.flv");
    EXPECT_TRUE(await({"error -2"}));
    playSample();
    EXPECT_TRUE(await({"Playing"}));
    EXPECT_THAT(text("SarnexKeyGetStreamLog"), HasSubstr("k%3D%FF"));
    // Nothing is compared here; building the report from these texts has to succeed.
    stopAndReport();
}

TEST_F(Properties, CountOnlyLongTimesOutOfStep) {
    playSample(R"({"NoSyncReportMinDuration": 500})");
    ASSERT_TRUE(await({"Playing"}));
    // The second start is above 2147483647, so the cast makes it negative, and the player must
    // read it as unsigned again. A time of 500 ms equals the minimum and is left out, while 501 is
    // listed: 1000000 + 501 gives 1000501. Both ends left out, 1000500 and 3000000500, contain
    // "000500".
    for (const uint32_t startPts : {1'000'000u, 3'000'000'000u})
        for (const int lengthMs : {500, 501}) {
            engineSays(notice::kAVOutSyncStart, static_cast<int32_t>(startPts));
            engineSays(notice::kAVOutSyncEnd, static_cast<int32_t>(startPts + lengthMs));
        }
    EXPECT_THAT(stopAndReport().getString("av_out_sync_info"),
                AllOf(HasSubstr("1000501"), HasSubstr("3000000501"), Not(HasSubstr("000500"))));
}

TEST_F(Properties, ListTheFirstTimesOutOfStep) {
    constexpr int kTimes = 100;
    playSample(R"({"NoSyncReportMinDuration": 500})");
    ASSERT_TRUE(await({"Playing"}));
    // Every time lasts 501 ms, just over the minimum, so all of them count. The tenth ends at 10 *
    // 1000 + 501 = 10501, which the list must contain.
    for (int i = 1; i <= kTimes; ++i) {
        engineSays(notice::kAVOutSyncStart, i * 1000);
        engineSays(notice::kAVOutSyncEnd, i * 1000 + 501);
    }
    const Json end = stopAndReport();
    EXPECT_EQ(end.getInt("av_out_sync_count"), kTimes);
    const std::string list = end.getString("av_out_sync_info");
    EXPECT_THAT(list, AllOf(StartsWith("{"), HasSubstr("10501"), EndsWith("}")));
    // The count goes on to 100, but the text stays bounded and still ends with a whole entry.
    EXPECT_LT(list.size(), 4096u);
}

TEST(CrossTalk, IsSummedUp) {
    const std::pair<const char*, const char*> cases[] = {
        {"no JSON", R"({"happened_time":7,"is_cross":0})"},
        {R"({"enginehash": 1, "crosstalk_info_list": [{"islive": true}]})",
         R"({"cross_talk_type":-1,"happened_time":7,"is_cross":1})"},
        {R"({"crosstalk_info_list": [{"islive": true}, {"islive": true}]})",
         R"({"cross_talk_type":0,"happened_time":7,"is_cross":0})"},
        {R"({"crosstalk_info_list": [{"islive": true}, {}]})",
         R"({"cross_talk_type":1,"happened_time":7,"is_cross":0})"},
    };
    // The summaries are compared as exact text, so the order of the keys matters too. The 7 passed
    // in comes back as happened_time, even when the account can't be parsed.
    for (const auto& [account, summary] : cases) EXPECT_EQ(summarizeCrossTalk(account, 7), summary);
}

TEST(HostIpMap, LeavesOutHostsWithoutAddresses) {
    // An empty list, as for "b", and a bare text instead of a list, as for "c", both drop the
    // host.
    EXPECT_THAT(parseHostIpMap(0, R"({"a": ["1", "2"], "b": [], "c": "3", "": ["4"]})"),
                ElementsAre(Pair("a", ElementsAre("1", "2"))));
    EXPECT_THAT(parseHostIpMap(0, "{"), IsEmpty());
}

}  // namespace
}  // namespace tesselplayer::orvane
