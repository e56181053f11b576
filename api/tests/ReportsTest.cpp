// Whether the quality events say what happened in a real play.
#include <gmock/gmock.h>

#include <cerrno>
#include <numeric>
#include <thread>

#include "api/PlayerContext.h"
#include "api/tests/TestHost.h"
#include "core/base/TesselTime.h"
#include "engine/front/TestPlay.h"
#include "module/config/TestSettingBundle.h"
#include "platform/private_file.h"
#include "report/Tallyx.h"
#include "runtime/engine/numbers/Notice.h"
#include "tests/support/TemporaryFolder.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using namespace std::string_literals;
using base::TesselTime;
using nimbrel::qxplayer::eventually;

// The code that both play_error and session_stop carry when a server answers a connection with
// 404.
constexpr int32_t kNotFound = -499896;

// Each test plays from a local server, waits for lines of the journal, stops, and then compares
// the numbers in the events with each other or with what the test itself did. TearDown adds one
// check on the durations of every event, whatever the test was about.
class Reports : public PlayerTest {
protected:
    Reports() { config.retryIntervalTimeMs = 30000; }  // a stall on a busy machine isn't retried

    // A duration that was taken from a time that never came is about fifty years long.
    void TearDown() override {
        const int64_t runMs = TesselTime::currentTimeMs() - startTime;
        // The part in brackets must begin the key or follow an underscore, so "stall_time" and
        // "total_play_time" match but "display_time" doesn't. The last three words match anywhere
        // in a key.
        const auto isDuration = ContainsRegex("(^|_)(play|stall|wait|gap)_time|duration|cost|elapse");
        for (const Json& event : journal->events())
            for (const std::string& key : event.keys())
                if (Matches(isDuration)(key) && event.isInteger(key) &&
                    !Matches(AnyOf("start_play_time", "sdk_dns_resolver_cost",
                                   "start_play_buffer_wait_time"))(key)) {
                    // The run began before the first play, so nothing measured in it can be
                    // longer. -1 is let through as well, but a lower number would mean an end
                    // before its start.
                    EXPECT_THAT(event.getLong(key), AllOf(Ge(-1), Le(runMs)))
                        << key << " of " << event.getString("event_key");
                }
    }

    // Gives an empty Json if there was no such event, since back() must not be called on an empty
    // vector.
    Json last(const std::string& key) const {
        const std::vector<Json> events = journal->events(key);
        return events.empty() ? Json() : events.back();
    }
    std::vector<int64_t> numbers(const std::string& key, const char* field) const {
        std::vector<int64_t> values;
        for (const Json& event : journal->events(key)) values.push_back(event.getLong(field));
        return values;
    }
    // Server, redirect and socket error of each event. Sessions end in any order.
    Lines connections(const std::string& key) const {
        Lines lines;
        for (const Json& event : journal->events(key))
            lines.push_back(event.getString("cdn_ip") + ", " + event.getString("redirect_ip") + ", " +
                            std::to_string(event.getInt("socket_err_type")) + ", " +
                            std::to_string(event.getInt("socket_err_code")));
        return lines;
    }
    int64_t sum(const std::string& key, const char* field) const {
        const std::vector<int64_t> values = numbers(key, field);
        // Without a start value the sum begins at a 64-bit zero, so no events give 0 and large
        // sums aren't cut to an int.
        return std::reduce(values.begin(), values.end());
    }

    // Taken before the body of the test runs, which makes it a lower limit for the times in the
    // events as well as the begin of the run.
    const int64_t startTime = TesselTime::currentTimeMs();
};

TEST_F(Reports, TellTheWayToTheFirstFrameAndHowPlayingWent) {
    playSample(R"({"PlayingIntervalMs": 2000, "StallMetrics": {"EnableDemuxStall": 1}})");
    // Two playing events are awaited because the checks below read the second one.
    ASSERT_TRUE(await({"event start_play", "event session_start", "event first_frame",
                       "event session_first_frame", "event playing", "event playing"}));
    const Json end = stopAndReport();

    const Json first = last("first_frame");
    // Holds the step before the current one. With steps at 100, 105 and 103, the second passes as
    // 100 <= 105 and the third fails as 105 > 103. Steps in the same millisecond pass.
    int64_t time = startTime;
    for (const char* step :
         {"start", "sdk_dns_analysis_end", "player_open_input_start", "player_dns_analysis_end",
          "tcp_connect_end", "tcp_first_package_end", "first_video_package_end",
          "first_video_frame_decode_end", "first_video_frame_send_outlet_time",
          "first_frame_from_player_core", "first_frame_render_end"})
        EXPECT_LE(std::exchange(time, first.getLong(step)), first.getLong(step)) << step;
    // After the loop, time is first_frame_render_end, so the cost has to be exactly the way from
    // the first step to the last.
    EXPECT_EQ(first.getLong("total_cost"), time - first.getLong("start"));
    EXPECT_EQ(first.getString("cdn_ip"), "127.0.0.1");
    EXPECT_EQ(first.getString("codec_type"), "h264");

    // The index in the event counts from 1, so the second event says 2.
    const Json playing = journal->events("playing").at(1);
    EXPECT_EQ(playing.getInt("index"), 2);
    // The interval is 2000 ms. The 10 ms below it leave room for rounding and timers.
    EXPECT_GE(playing.getLong("play_time"), 1990);
    EXPECT_GT(playing.getDouble("render_fps"), 0);
    EXPECT_GT(playing.getLong("video_rate"), 0);
    EXPECT_GT(playing.getLong("download_speed"), 0);
    for (const char* measured : {"start_buffer_cost", "audio_demux_stack_empty", "video_demux_stack_empty"})
        EXPECT_GE(playing.getLong(measured), 0) << measured;
    EXPECT_EQ(last("playing").getInt("is_last"), 1);

    // The stop sends one more playing event for the interval that was cut short. Only with that
    // one do the parts add up to the whole, as in 2000 + 2000 + 350 = 4350, with no gap and no
    // overlap.
    EXPECT_EQ(end.getLong("play_time"), sum("playing", "play_time"));
    EXPECT_EQ(end.getLong("total_download_size"), sum("playing", "download_size_delta"));
    // More is loaded than played, as some data is still buffered at the stop. Bytes that the
    // server has sent may not have arrived yet, so its count is only an upper limit.
    EXPECT_THAT(end.getLong("total_download_size"),
                AllOf(Gt(end.getLong("play_size")), Le(origin.bodyBytesSent())));
    EXPECT_EQ(end.getString("call_api_name"), "stop");
    EXPECT_EQ(end.getInt("is_stream_received"), 1);
    EXPECT_EQ(end.getInt("render_fail_type"), 0);
    EXPECT_TRUE(end.has("stop_player_cost"));
    // The session's id goes out with the request, so a request at the server can be matched to its
    // report.
    EXPECT_THAT(origin.requests().at(0).target,
                HasSubstr("_session_id=" + end.getString("live_stream_session_id")));
}

TEST_F(Reports, TellTheDecoderConfigurationOfTheVideo) {
    const std::string record = "0101600000009000000000003ff000fcfdf8f800000f";  // its first bytes
    playSample("{}", "hevc_aac_codec_id_12.flv");
    ASSERT_TRUE(await({"event recved_spspps", "event first_frame"}));
    EXPECT_THAT(last("recved_spspps").getString("spspps"), StartsWith(record));
    EXPECT_EQ(stopAndReport().getInt("svc_temporal_layers"), 1);

    // With this setting the record is looked for in the list that first_frame carries, and the
    // test doesn't wait for an event of its own.
    playSample(R"({"mEnableReduceReport": 1})", "hevc_aac_codec_id_12.flv");
    ASSERT_TRUE(await({"event first_frame"}));
    EXPECT_THAT(last("first_frame").getString("receive_sps_pps_list"), HasSubstr("spspps:" + record));
}

TEST_F(Reports, CountEachStallWithItsLength) {
    constexpr int kLongerMs = 200;
    playSample();
    ASSERT_TRUE(await({"event first_frame"}));
    for (int i = 0; i < 3; ++i) {
        // Only the flow of data stops and the connection stays, so the buffer runs dry without a
        // reconnect. That is why a recover_reason of 1 is expected below, while a dropped
        // connection gives 2.
        origin.setPace(0);
        ASSERT_TRUE(await({"stall start"}));
        // The sleep starts after the stall was told and ends before data flows again, so it lies
        // wholly within the stall.
        std::this_thread::sleep_for(std::chrono::milliseconds(kLongerMs));
        origin.setPace(1);
        ASSERT_TRUE(await({"event stall"}));
    }
    const Json end = stopAndReport();
    // A slow machine may stall more often than the three times that were forced, so the count is
    // compared with what the host was told and not with 3.
    EXPECT_EQ(end.getLong("stall_count"), std::ssize(journal->lines("stall start")));
    // The difference of the sums is the sum of the lengths: stalls from 1000 to 1500 and from 3000
    // to 3400 give 4900 - 4000 = 900.
    EXPECT_EQ(end.getLong("stall_time"), sum("stall", "stall_end") - sum("stall", "stall_start"));
    EXPECT_GE(end.getLong("stall_time"), kLongerMs);
    EXPECT_THAT(numbers("stall", "recover_reason"), AllOf(SizeIs(Ge(3)), Contains(1)));
    // The warning comes once for the play, not again with each further stall.
    EXPECT_THAT(journal->lines("warning"), ElementsAre("warning -2 to_much_stall"));
}

TEST_F(Reports, TheHostMayReadWhatTheNextOneWouldSay) {
    playSample(
        R"({"NetworkAdapt": {"Enabled": 1, "HurryMillisecond": 1500, "HurrySpeed": 1.2, "SlowMillisecond": 1}})");
    ASSERT_TRUE(await({"event first_frame"}));
    const auto look = [this] { return Json(text("SarnexKeyGetDebugInfoItems")); };
    // Sound may not be buffered yet when the first picture is shown, so this asks again until it
    // is.
    EXPECT_TRUE(eventually([&] { return look().getLong("audio_buffer_time") > 0; }));
    const Json now = look();
    EXPECT_EQ(now.getInt("enable_hurry"), 1);
    EXPECT_EQ(now.getInt("hurry_time"), 1500);
    EXPECT_EQ(now.getInt("slow_play_time"), 1);
    EXPECT_EQ(now.getString("dns_ip"), "none");
}

TEST_F(Reports, TellOfEachAttemptThatTheServerRefused) {
    config.retryIntervalTimeMs = 200;
    // Two retries after the first attempt make three sessions, which is why session_start is
    // expected three times below: once with the reason of a first attempt and twice with that of a
    // retry.
    config.retryMaxCount = 2;
    origin.setAnswer("/", {.status = 404});
    playSample();
    ASSERT_TRUE(await({"event play_error", "event retry", "event first_frame_failed", "error -103"}));
    const Json end = stopAndReport();
    const size_t attempts = origin.requests().size();
    EXPECT_THAT(numbers("play_error", "code"), AllOf(SizeIs(attempts), Each(kNotFound)));
    EXPECT_THAT(numbers("session_stop", "code"), AllOf(SizeIs(attempts), Each(kNotFound)));
    EXPECT_THAT(numbers("session_first_frame", "is_stream_received"), AllOf(SizeIs(attempts), Each(0)));
    EXPECT_THAT(numbers("session_start", "reason"), ElementsAre(-200000, -200004, -200004));
    EXPECT_EQ(end.getInt("code"), kNotFound);
    // No attempt got through, so nothing counts as recovered.
    EXPECT_EQ(end.getLong("error_recover_count"), 0);
    EXPECT_EQ(end.getInt("render_fail_type"), 3);
    EXPECT_EQ(end.getLong("play_time"), 0);
}

TEST_F(Reports, AStallEndsWhereItIsGivenUp) {
    config.stallRetryTimeout = 500;
    playSample();
    ASSERT_TRUE(await({"event first_frame"}));
    origin.setPace(0);
    // Giving up closes the stall: its event comes before the error, and the host hears of the end
    // after it.
    ASSERT_TRUE(await({"stall start", "event stall", "error -103", "stall end"}));
    origin.setPace(1);
    ASSERT_TRUE(await({"Playing"}));
    // The time between giving up and playing again belongs to no stall. If it did, the total would
    // be longer than the events together.
    EXPECT_EQ(stopAndReport().getLong("stall_time"), sum("stall", "stall_end") - sum("stall", "stall_start"));
    EXPECT_EQ(journal->lines("stall start").size(), journal->events("stall").size());
}

TEST_F(Reports, CountNoTimeInWhichNobodyWaited) {
    constexpr int kIdleMs = 1000;
    test::LiveOrigin server({.joinAfterMs = 200});  // so that less is played than nobody waits
    // The idle time begins with a pause by the host or with the player giving up, and ends with
    // another play or with the stop. The larger number of retries keeps the player trying until
    // the host has paused it.
    const struct {
        const char* name;
        int32_t retries;
        const char* idleBegins;
        bool playsAgain;
    } cases[] = {
        {"paused in an outage", 5, "Paused", true},
        {"paused in an outage, then stopped", 5, "Paused", false},
        {"given up", 1, "error -103", true},
        {"given up, then stopped", 1, "error -103", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        config.retryMaxCount = c.retries;
        player->setConfig(config);
        player->setPlayUrl(server.url("/live/h264_aac.flv").c_str());
        player->play();
        ASSERT_TRUE(await({"event first_frame", "audio"}));
        // The refusal has to be in place before the clients are dropped, or the player could
        // reconnect at once and there would be no outage.
        server.setAnswer("/", {.status = 404});
        server.dropClients();
        ASSERT_TRUE(await({"error -201"}));
        if (c.retries > 1) player->pause();
        ASSERT_TRUE(await({c.idleBegins}));
        std::this_thread::sleep_for(std::chrono::milliseconds(kIdleMs));
        server.clearAnswers();
        if (c.playsAgain) {
            player->play();
            ASSERT_TRUE(await({"video false"}));
        }
        // Say 300 ms were played, 100 ms waited and 1000 ms idle. play_time is then 1400 and the
        // limit 400, so a stall that took in the idle time would say 1100 and fail. A key that the
        // event lacks counts as 0.
        const Json end = stopAndReport();
        for (const char* key : {"video_render_stall_time", "audio_render_stall_time", "stall_time",
                                "first_stall_duration", "error_recover_time", "no_frame_time"})
            EXPECT_LE(end.optLong(key, 0), end.getLong("play_time") - kIdleMs) << key;
    }
}

TEST_F(Reports, ATrackThatHadPausedWasNotMissingUntilTheNextConnection) {
    constexpr int kPausedMs = 4000;
    const struct {
        const char* name;
        std::function<void()> pause;
    } cases[] = {
        {"the host wants no pictures", [this] { player->enableVideoRender(false); }},
        {"the microphone is off", [this] { origin.setMissingTrack(test::FlvTag::kAudio); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        playSample();
        ASSERT_TRUE(await({"event first_frame", "audio"}));
        c.pause();
        std::this_thread::sleep_for(std::chrono::milliseconds(kPausedMs));
        // Both tracks must be back before the drop, so that the new connection brings sound and
        // pictures alike and the two outages can be compared.
        origin.setMissingTrack(0);
        origin.dropClients();
        ASSERT_TRUE(await({"stall start", "stall end"}));
        const Json end = stopAndReport();
        // Had the pause been counted, the two times would be about 4000 ms apart. Half of that
        // tells this from the small difference that two tracks have anyway.
        EXPECT_NEAR(end.getLong("video_render_stall_time"), end.getLong("audio_render_stall_time"),
                    kPausedMs / 2);
        // The next case uses the same player and needs its pictures.
        player->enableVideoRender(true);
    }
}

TEST_F(Reports, ARestOfTheSoundMakesAnOutageNoShorterForThePicture) {
    // In the first case the last picture came 200 ms before the stall, so it is missing since
    // then, at 1000, though sound went on to 5000. In the second it came 7000 ms before, which was
    // a pause, so the count begins with the stall at 8000 and not with the last sound at 9000.
    const struct {
        const char* name;
        int64_t lastPictureMs, lastSoundMs, stallMs, missingSinceMs;
    } cases[] = {
        {"played when both had run dry", 1000, 5000, 1200, 1000},
        {"the pictures had paused long before", 1000, 9000, 8000, 8000},
    };
    // The times are set by hand on the player's own thread, so the result depends on no clock and
    // no stream.
    onPlayerThread([&](PlayerContext& player) {
        for (const auto& c : cases) {
            player.play.lastVideoRenderTimeMs = c.lastPictureMs;
            player.play.lastAudioRenderTimeMs = c.lastSoundMs;
            // The whole stall is replaced, so nothing is left of the case before. What lockReport
            // returns ends with this statement, before missingSinceMs is called.
            player.lockReport()->play.stall = {.isOpen = true, .start = c.stallMs};
            EXPECT_EQ(player.missingSinceMs(true), c.missingSinceMs) << c.name;
        }
    });
}

TEST_F(Reports, SoundIsBackBeforeThePictureThatANewConnectionWaitsFor) {
    constexpr int kAloneMs = 1500;
    playSample();
    ASSERT_TRUE(await({"event first_frame", "audio"}));
    // The configuration of the video still passes, but no picture does. The new connection can
    // therefore play its sound while the stall stays open for the picture.
    origin.setEdit(
        [](const test::FlvTag& tag) { return tag.type != test::FlvTag::kVideo || tag.isConfiguration(); });
    origin.dropClients();
    ASSERT_TRUE(await({"stall start", "audio"}));
    std::this_thread::sleep_for(std::chrono::milliseconds(kAloneMs));
    origin.setEdit([](const test::FlvTag&) { return true; });
    ASSERT_TRUE(await({"stall end"}));
    const Json end = stopAndReport();
    // Sound was back at least 1500 ms before the picture. Half of that is asked for, as the two
    // tracks needn't have stopped at the same moment.
    EXPECT_LT(end.getLong("audio_render_stall_time"), end.getLong("video_render_stall_time") - kAloneMs / 2);
}

TEST_F(Reports, TheFirstPictureCameAfterTheTimeThatTheHostWaited) {
    constexpr int kIdleMs = 500;
    // Without a retry the first refusal already ends in the error, and the idle time can begin.
    config.retryMaxCount = 0;
    config.enableStatisticsCallback = true;
    config.statisticsCallbackInterval = 1;
    origin.setAnswer("/", {.status = 404});
    playSample();
    ASSERT_TRUE(await({"error -103"}));
    std::this_thread::sleep_for(std::chrono::milliseconds(kIdleMs));
    origin.clearAnswers();
    player->play();
    ASSERT_TRUE(await({"event first_frame", "statistics"}));
    const Json first = last("first_frame");
    // With a start at 0, an error at 50, a new play at 550 and the picture at 750, this is 750 - 0
    // - 500 = 250. A cost that included the idle time would be 750.
    const int64_t waitedMs = first.getLong("first_frame_render_end") - first.getLong("start") - kIdleMs;
    EXPECT_LE(first.getLong("total_cost"), waitedMs);
    // The number that is checked stands after the last space of the line.
    const std::string statistics = journal->lines("statistics").back();
    EXPECT_THAT(std::stoll(statistics.substr(statistics.rfind(' '))), AllOf(Gt(0), Le(waitedMs)));
}

TEST_F(Reports, AGapThatTheEngineTellsOfLeavesOutWhatWasGivenUp) {
    constexpr int kIdleMs = 500;
    config.stallRetryTimeout = 200;
    // Kept far longer than stallRetryTimeout, so that the stall and not a silent network makes the
    // player give up.
    config.networkTimeoutMs = 60000;
    playSample();
    ASSERT_TRUE(await({"event first_frame"}));
    const int64_t begin = TesselTime::currentTimeMs();
    origin.setPace(0);
    ASSERT_TRUE(await({"stall start", "error -103"}));
    std::this_thread::sleep_for(std::chrono::milliseconds(kIdleMs));
    // Measured from before the data stopped until after the idle time, so it surely covers both.
    const int64_t gapMs = TesselTime::currentTimeMs() - begin;
    // The notice is handed in as if the engine had sent it, with a gap that knows nothing of the
    // giving up. The player has to take the idle part out.
    engineSays(com::zq::qxm::notice::kVideoRenderStall, gapMs);
    ASSERT_TRUE(await({"event render_stall"}));
    EXPECT_LE(last("render_stall").getLong("stall_time"), gapMs - kIdleMs);
}

TEST_F(Reports, TellNoRateOfPicturesWhereAConnectionHasFailed) {
    config.retryMaxCount = 0;
    playSample(R"({"PlayingIntervalMs": 2000})");
    ASSERT_TRUE(await({"event playing"}));
    origin.dropClients();
    // The first of these events may cover an interval in which pictures were still shown. The
    // second lies wholly after the failure.
    ASSERT_TRUE(await({"error -103", "event playing", "event playing"}));
    EXPECT_EQ(last("playing").getDouble("render_fps"), 0);
}

TEST_F(Reports, KeepWhatTheHostSaidBeforeItPreparedAnotherStream) {
    player->prepare(describe({"hd"}).c_str(), OrvaneResolutionHD, nullptr);
    // Said between the preparation of one stream and the play of another, and the session of the
    // second must still carry the 5.
    player->setUsingCellularNetwork(true, 5, "weak");
    playSample();
    ASSERT_TRUE(await({"event session_first_frame"}));
    stopAndReport();
    // session_stop comes with the end of the engine, so it is read only after the release.
    release();
    EXPECT_EQ(last("session_stop").getInt("switch_cellular_reason"), 5);
}

TEST_F(Reports, ABrokenConnectionIsAStallAndASecondSession) {
    playSample();
    ASSERT_TRUE(await({"event session_first_frame"}));
    origin.dropClients();
    ASSERT_TRUE(await({"event session_start", "event session_first_frame", "stall end"}));
    const Json end = stopAndReport();

    const std::vector<Json> starts = journal->events("session_start");
    ASSERT_EQ(starts.size(), 2u);
    // Each session names the one before it, which lets the sessions of one play be put in order.
    EXPECT_EQ(starts[1].getString("last_session_id"), starts[0].getString("live_stream_session_id"));
    // first_frame comes once, although two sessions had a first picture, and the final event must
    // keep the times of the first connection.
    for (const char* step : {"tcp_connect_end", "first_video_frame_decode_end", "first_frame_render_end"})
        EXPECT_THAT(numbers("first_frame", step), ElementsAre(end.getLong(step))) << step;
    // The drop gives exactly one stall of this kind. Others with another reason may come on a slow
    // machine.
    EXPECT_THAT(numbers("stall", "recover_reason"), Contains(2).Times(1));
    EXPECT_EQ(end.getLong("error_recover_count"), 1);
    EXPECT_EQ(end.getInt("code"), 0);
    EXPECT_EQ(end.getLong("total_download_size"), sum("playing", "download_size_delta"));
    EXPECT_LE(end.getLong("total_download_size"), origin.bodyBytesSent());
    EXPECT_LE(end.getLong("video_render_stall_time"), end.getLong("play_time"));
    EXPECT_LE(end.getLong("video_render_stall_count"), 1 + std::ssize(journal->events("render_stall")));
}

TEST_F(Reports, AnErrorAtTheStartIsOverWithTheFirstFrame) {
    constexpr int kLaterMs = 200;
    config.retryIntervalTimeMs = 200;
    origin.setAnswer("/", {.status = 404});
    playSample();
    ASSERT_TRUE(await({"event retry"}));
    origin.clearAnswers();
    ASSERT_TRUE(await({"video"}));
    std::this_thread::sleep_for(std::chrono::milliseconds(kLaterMs));
    const Json end = stopAndReport();
    EXPECT_EQ(end.getLong("error_recover_count"), 1);
    // The picture was back at least 200 ms before the stop. If the play lasted 900 ms, an error
    // that ended in time can have taken 700 at most.
    EXPECT_LE(end.getLong("error_recover_time"), end.getLong("stop_time") - end.getLong("start") - kLaterMs);
}

TEST_F(Reports, ASessionThatIsLeftForTheOtherLineKeepsItsError) {
    origin.setAnswer("/main", {.status = 404});
    playDescription(describe({"hd"}));
    ASSERT_TRUE(await({"video true"}));
    // The play as a whole went well on the other line, so its code is 0, while the session that
    // was left still says why it failed.
    EXPECT_EQ(stopAndReport().getInt("code"), 0);
    EXPECT_THAT(numbers("session_stop", "code"), ElementsAre(kNotFound, 0));
}

TEST_F(Reports, ASessionNamesTheServerToWhichItWasRedirected) {
    // A second loopback address lets the events tell the two servers apart.
    test::LiveOrigin other({.address = "127.0.0.2", .joinAfterMs = 1500});
    origin.setAnswer("/", {302, other.url("/live/h264_aac.flv")});
    playSample();
    ASSERT_TRUE(await({"event session_first_frame"}));
    // The redirect is taken away before the drop, so the second session stays with the first
    // server and must not inherit the other's address.
    origin.clearAnswers();
    other.dropClients();
    ASSERT_TRUE(await({"event session_start", "event session_first_frame"}));
    release();  // the last engines' events come with their end
    EXPECT_THAT(
        connections("session_stop"),
        UnorderedElementsAre("none, 127.0.0.2, 2, " + std::to_string(ECONNRESET), "127.0.0.1, none, -1, 0"));
    EXPECT_EQ(journal->events("session_start").back().getString("redirect_url"), "");
}

TEST_F(Reports, StayShortWhateverServerAndPublisherSay) {
    const std::string text(20000, 'a');
    // The length of the string as two bytes, the high one first: 20000 is 78 * 256 + 32. It must
    // stay below 65536 to fit.
    const std::string size = {static_cast<char>(text.size() >> 8), static_cast<char>(text.size())};
    test::LiveOrigin other({.address = "127.0.0.2", .joinAfterMs = 1500});
    other.setEdit([&](test::FlvTag& tag) {
        // The metadata is an object with one long string in it. The suffix s keeps the zero bytes,
        // at which a plain C string would end.
        if (tag.type == test::FlvTag::kScript)
            tag.body = "\2\0\xaonMetaData\3\0\5model\2"s + size + text + "\0\0\x9"s;
        return true;
    });
    origin.setAnswer("/", {302, other.url("/live/h264_aac.flv?") + text});
    playSample();
    ASSERT_TRUE(await({"event first_frame"}));
    stopAndReport();
    release();
    // An event shorter than the text can't contain all of it, be it from the redirect or from the
    // metadata.
    for (const Json& event : journal->events()) EXPECT_LT(event.toString().size(), text.size());
}

TEST_F(Reports, ASessionWhoseRedirectLeadsNowhereNamesNoServer) {
    config.retryMaxCount = 0;
    // A host name with an empty label can't be resolved, so no second server is ever reached.
    origin.setAnswer("/", {302, "http://no..name/a.flv"});
    playSample();
    ASSERT_TRUE(await({"event play_error"}));
    release();
    EXPECT_THAT(connections("session_stop"), ElementsAre("none, none, -1, 0"));
}

TEST_F(Reports, ASessionThatFailsNamesItsOwnServerAndError) {
    test::LiveOrigin other({.address = "127.0.0.2"});
    other.setAnswer("/", {.status = 404});
    // One server refuses the connection itself and the other accepts it but answers 404, so only
    // the first session has a socket error to tell.
    origin.setRefusing(true);
    const auto line = [](const test::LiveOrigin& server) { return Json().put("flv", server.url("/a.flv")); };
    const Json lines = Json().put("main", line(origin)).put("backup", line(other));
    playDescription(Json().put("data", Json().put("hd", lines)).toString());
    ASSERT_TRUE(await({"event play_error", "event play_error"}));
    release();  // the last engines' events come with their end
    // Further sessions may follow through retries, so the list has to contain these two but may
    // hold more.
    EXPECT_THAT(connections("session_stop"),
                AllOf(Contains("127.0.0.1, none, 0, " + std::to_string(ECONNREFUSED)),
                      Contains("127.0.0.2, none, -1, 0")));
    EXPECT_EQ(journal->events("play_error").at(0).getString("cdn_ip"), "127.0.0.1");
    EXPECT_EQ(journal->events("play_error").at(1).getString("cdn_ip"), "127.0.0.2");
}

TEST_F(Reports, ReachTheHostsFolderWithoutTheStreamsKey) {
    const test::TemporaryFolder folder;
    const std::string directory = folder.path() / "reports";
    Orvane::setDesktopConfig(OrvaneDesktopConfig(directory.c_str(), "", "app", "1", "u", "c").setAid(7));
    EXPECT_NE(getDeviceId(), 0);
    Json description(describe({"hd"}));
    description.merge(Json(R"({"common": {"secret_key": "K123"}})"), true);
    playDescription(description.toString());
    ASSERT_TRUE(await({"event start_play"}));
    stopAndReport();
    release();
    Orvane::cleanDesktopConfig();

    // Read after the release and the end of the configuration, so that the last events are in it
    // too. There is one line for each event.
    const std::string lines = platform::readSmallFile(directory + "/tallyx/events.jsonl");
    EXPECT_EQ(std::ranges::count(lines, '\n'), std::ssize(journal->events()));
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path())) {
        // Masking out the owner's bits leaves those of the group and of others, and none may be
        // set on a folder or a file.
        EXPECT_EQ(entry.status().permissions() & ~std::filesystem::perms::owner_all,
                  std::filesystem::perms::none)
            << entry.path();
        if (entry.is_regular_file()) {
            EXPECT_THAT(platform::readSmallFile(entry.path()), Not(HasSubstr("K123"))) << entry.path();
        }
    }
}

TEST_F(Reports, HaveAFolderOfTheLibrarysOwnByDefault) {
    const test::TemporaryFolder folder;
    // The default folder is derived from this variable, so it must point to the temporary folder
    // before the configuration is set. Otherwise the test would write to the user's own data.
    setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    Orvane::setDesktopConfig(OrvaneDesktopConfig().setAid(7).setUniqueid("u"));
    Orvane::cleanDesktopConfig();
    unsetenv("XDG_DATA_HOME");
    EXPECT_TRUE(std::filesystem::exists(folder.path() / "com.zq.orvane2" / "orvane" / "tallyx"));
}

TEST_F(Reports, GoToTheServerOfTheRemoteSettings) {
    struct Fetcher : IAppInfoFetcher {
        // The string is a copy on the heap, as the return type is a char* that isn't const.
        char* fetchAppInfo() override { return strdup(R"({"app_id": "7", "app_version": "1", "did": "9"})"); }
        char* fetchInfo(const int32_t&, const std::string&) override { return nullptr; }
    };
    test::LiveOrigin receiver;
    player->setAppInfoFetcher(new Fetcher);
    player->setSettingsBundle(new module::TestSettingBundle(
        {{"plovik_logger_event_report_sdk", "1"}, {"plovik_logger_tickvane_host", receiver.url("/events")}}));
    playSample();
    ASSERT_TRUE(await({"event first_frame"}));
    // The request shows that events really leave for the address in the settings, and don't just
    // reach the journal.
    EXPECT_TRUE(receiver.awaitRequests(1));
    EXPECT_EQ(stopAndReport().getInt("report_sdk_type"), 1);
}

TEST_F(Reports, TheObserverMayAskAndPlayWhileAnotherThreadAsks) {
    // The observer asks the player from within the event's own call. A lock that was still held
    // there could block it for good.
    journal->on("event",
                [](Orvane* p) { std::free(p->getStringProperty("SarnexKeyGetDebugInfoRealTimeStall", "")); });
    // Only the first stop starts another play, or the one at the end would do so again. The flag
    // is behind a shared pointer because a lambda can't change its captured copy, and copies of it
    // must agree.
    journal->on("event play_stop", [isFirst = std::make_shared<bool>(true)](Orvane* p) {
        if (std::exchange(*isFirst, false)) p->play();
    });
    // Its destructor asks it to stop and joins it at the end of the test, before the fixture that
    // it uses is torn down.
    std::jthread asker([&](std::stop_token stopped) {
        for (; !stopped.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            text("SarnexKeyGetDebugInfoItems");
    });
    std::strcpy(config.projectKey, "project");
    player->setSettingsBundle(new module::TestSettingBundle({{"plovik_max_cache_seconds", "20"}}));
    playSample();
    ASSERT_TRUE(await({"event first_frame"}));
    player->stop();
    // This play was started by the observer, not by the test.
    ASSERT_TRUE(await({"event start_play", "event first_frame"}));
    stopAndReport();

    const std::vector<Json> starts = journal->events("start_play");
    ASSERT_EQ(starts.size(), 2u);
    // The value must equal that of the first play and not be "none", as two missing values would
    // be equal as well.
    for (const char* kept : {"project_key", "stream_data", "settings_info"})
        EXPECT_THAT(starts[1].getString(kept), AllOf(starts[0].getString(kept), Ne("none"))) << kept;
    EXPECT_NE(starts[1].getString("live_vv_session_id"), starts[0].getString("live_vv_session_id"));
}

}  // namespace
}  // namespace tesselplayer::orvane
