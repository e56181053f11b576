#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "module/config/TestSettingBundle.h"
#include "report/logger/TesselFlowAccount.h"
#include "tests/support/TestLoggedPlayer.h"

namespace tesselplayer::module {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::Ge;
using ::testing::IsEmpty;
using ::testing::Le;
using Json = base::TesselJSONObject;
using Logger = TesselLiveLoggerV2;

constexpr int32_t kNotFound = -499896;
constexpr int32_t kStallCode = -100015;
constexpr int64_t kLongerThanAnyTestMs = 600'000;

void pass(int ms) { std::this_thread::sleep_for(std::chrono::milliseconds(ms)); }

// A duration that was taken from a time that never came is about fifty years long.
void expectPlausibleDurations(const TestLoggedPlayer& player) {
    for (const Json& event : player.observer->events)
        for (const std::string& key : event.keys())
            for (const char* word :
                 {"play_time", "stall_time", "duration", "cost", "elapse", "gap_time", "_diff", "hole"})
                if (key.find(word) != std::string::npos && key != "start_play_time" && event.isInteger(key)) {
                    EXPECT_THAT(event.getLong(key), AllOf(Ge(-1), Le(kLongerThanAnyTestMs)))
                        << key << " of " << event.getString("event_key");
                }
}

TEST(Logger, CountsEachByteOnceAcrossErrorsAndEngines) {
    TestLoggedPlayer player;
    const auto download = [&](int64_t bytes) {
        player.engine->numbers[MEDIA_PLAYER_OPTION_MEDIA_DOWNLOAD_BYTES] = bytes;
    };
    player.play();
    download(100);
    player.showFirstFrame();
    download(1000);
    player.logger.reportPlayingLog();
    download(3'000'000'000);
    player.fail(kNotFound);
    player.reopen();
    player.showFirstFrame();
    download(50);
    player.stop();

    EXPECT_THAT(player.numbers("playing", "download_size_delta"), ElementsAre(1000, 2'999'999'000, 50));
    EXPECT_THAT(player.numbers("session_stop", "total_download_size"), ElementsAre(3'000'000'000, 50));
    EXPECT_THAT(player.numbers("play_stop", "total_download_size"), ElementsAre(3'000'000'050));
}

TEST(Logger, RatesTheVideoOfEachEngineByItsOwnPosition) {
    TestLoggedPlayer player;
    const auto playUpTo = [&](int64_t positionMs, int64_t bytes) {
        player.engine->numbers[MEDIA_PLAYER_OPTION_IS_CURRENT_POSITION] = positionMs;
        player.engine->numbers[MEDIA_PLAYER_OPTION_MEDIA_PLAY_BYTES] = bytes;
    };
    player.play();
    playUpTo(500'000, 0);
    player.showFirstFrame();
    playUpTo(502'000, 250'000);
    player.fail(kNotFound);
    player.reopen();
    player.engine->numbers[MEDIA_PLAYER_OPTION_GET_FIRST_VIDEO_PTS] = 9000;  // the clock hasn't started yet
    player.showFirstFrame();
    playUpTo(10'000, 50'000);
    player.stop();
    EXPECT_THAT(player.numbers("playing", "video_rate"), ElementsAre(1000, 400));
}

TEST(Logger, RemembersEarlierPlaysOfItsPlayer) {
    TestLoggedPlayer player;
    player.play();
    player.showFirstFrame();
    player.stop();
    player.play();
    player.stop();
    EXPECT_EQ(player.last("session_start").getString("last_session_id"), "first");
    EXPECT_TRUE(player.last("session_stop").getBool("is_first_play")) << "a frame was shown before";
}

TEST(Logger, AnEngineThatNoLongerAnswersTakesNothingBack) {
    TestLoggedPlayer player;
    player.play();
    player.showFirstFrame();
    for (const int64_t dropped : {3, -1, 5}) {
        player.engine->numbers[MEDIA_PLAYER_OPTION_GET_DROP_COUNT] = dropped;
        player.logger.reportPlayingLog();
    }
    EXPECT_THAT(player.numbers("playing", "video_sync_drop_count"), ElementsAre(3, 0, 2));
}

TEST(Logger, APlaysSummaryTellsTheWayToItsOwnFirstFrame) {
    TestLoggedPlayer player;
    const auto connectAt = [&](int64_t time) {
        player.engine->numbers[MEDIA_PLAYER_OPTION_FIRST_PACKET_TIME] = time;
    };
    for (const int64_t start : {100, 200}) {
        player.play();
        connectAt(start);
        player.fail(kNotFound);
        for (const int64_t later : {1, 2}) {
            player.reopen();
            connectAt(start + later);
            player.showFirstFrame();
            player.fail(kNotFound);
        }
        player.stop();
    }
    EXPECT_THAT(player.numbers("play_stop", "tcp_first_package_end"), ElementsAre(101, 201));
    EXPECT_THAT(player.numbers("session_stop", "tcp_first_package_end"),
                ElementsAre(100, 101, 102, 200, 201, 202));
}

TEST(Logger, CountsWhatWentOverMobileData) {
    TestLoggedPlayer player;
    player.play();
    for (const auto& [network, bytes] : {std::pair{"cellular", 10}, {"wifi", 200}, {"cellular", 3000}}) {
        player.logger.getPropertyBundle()->play.transportType = network;
        player.engine->numbers[MEDIA_PLAYER_OPTION_MEDIA_DOWNLOAD_BYTES] = bytes;
        player.fail(kNotFound);
        player.reopen();
    }
    player.stop();
    EXPECT_THAT(player.numbers("play_stop", "cellular_total_download_size"), ElementsAre(3010));
}

TEST(Logger, SharesThePlayTimeOutByWhereTheViewerWas) {
    constexpr int kStayMs = 20;
    TestLoggedPlayer player;
    player.logger.setRoomState(1);
    player.play();
    player.showFirstFrame();
    pass(kStayMs);
    player.logger.setRoomState(2);
    player.logger.setDisplayModel("display_model_small_window");
    pass(kStayMs);
    player.stop();

    const Json end = player.last("session_stop");
    const int64_t playTime = end.getLong("play_time");
    EXPECT_EQ(end.getLong("initial_play_time") + end.getLong("small_window_play_time"), playTime);
    for (const char* part : {"initial_play_time", "room_play_time_ms"})
        EXPECT_THAT(end.getLong(part), AllOf(Ge(kStayMs), Le(playTime - kStayMs))) << part;
}

TEST(Logger, AddsUpSkipsAndListsSilences) {
    TestLoggedPlayer player;
    player.play();
    player.logger.getPropertyBundle()->play.hurry.type = 1;
    player.showFirstFrame();
    for (const int32_t averageDb : {-70, -80}) {
        player.logger.onSkipDataInfo(R"({"skip_duraion": 700, "skip_audio_time": 650})");
        player.logger.onSilenceStart();
        player.logger.onSilenceEnd(averageDb);
    }
    player.stop();

    const Json end = player.last("play_stop");
    EXPECT_EQ(end.getInt("skip_count"), 2);
    EXPECT_EQ(end.getInt("skip_durtiaon"), 1400);
    EXPECT_EQ(end.getInt("skip_audio_time"), 1300);
    EXPECT_EQ(end.getJSONObject("silent_voice_event").getJSONObject("2").getInt("average_db"), -80);
}

TEST(Logger, FollowsARestartFromTheCommandToItsFirstFrame) {
    TestLoggedPlayer player;
    player.play();
    player.showFirstFrame();
    player.observer->events.clear();
    player.logger.onPullRestartRecmd("restart", "force");
    player.logger.onPullRestart();
    player.logger.onPullRestartFirstFrame(120);
    ASSERT_EQ(player.keys().size(), 3u);
    for (const Json& event : player.observer->events) EXPECT_EQ(event.getString("cmd"), "restart");
    EXPECT_EQ(player.observer->events.back().getLong("stall_time"), 120);
}

TEST(Logger, NamesBothSidesOfABitrateSwitch) {
    TestLoggedPlayer player;
    player.play();
    player.showFirstFrame();
    const Json info(R"({"source_resolution": "hd", "target_resolution": "sd", "target_bitrate": "800"})");
    for (const bool report : {false, true}) player.logger.onBrevanSwitch(info, report);
    EXPECT_EQ(std::ranges::count(player.keys(), "abr_switch"), 1);
    EXPECT_EQ(player.last("abr_switch").getString("abr_switch_info"), "abr_hd_to_sd");
    EXPECT_EQ(player.last("abr_switch").getString("predict_bitrate"), "800");
}

TEST(Logger, ListsTheFirstSessionsAndTheLastOfALongPlay) {
    TestLoggedPlayer player;
    player.play();
    player.logger.getPropertyBundle()->play.reportSessionStopToStop = 1;
    for (int i = 0; i < 14; ++i) {
        player.fail(kNotFound);
        player.reopen();
    }
    player.stop();
    EXPECT_THAT(player.numbers("play_stop", "session_count"), ElementsAre(15));
    EXPECT_THAT(player.numbers("play_stop", "session_real_count"), ElementsAre(11));
}

TEST(Logger, AStallLastsAcrossAReopen) {
    TestLoggedPlayer player(R"({"StallMetrics": {"EnableSessionGapTime": 1}})");
    player.play();
    player.showFirstFrame();
    const int64_t firstFrame = player.last("first_frame").getLong("first_frame_render_end");
    player.logger.onRenderAVSyncOutStart();
    player.logger.onStallStart(1, true);
    pass(20);
    player.logger.onStallStart(kNotFound, true);
    player.fail(kNotFound);
    pass(20);
    player.reopen();
    player.showFirstFrame();
    pass(5);
    player.stop();

    const Json stall = player.last("stall");
    const Json stop = player.last("play_stop");
    EXPECT_EQ(stall.getInt("recover_reason"), Logger::kFirstFrameAfterStall);
    EXPECT_EQ(stop.getLong("stall_count"), 1);
    EXPECT_GE(stop.getLong("stall_time"), 40);
    EXPECT_EQ(stop.getLong("stall_time"), stall.getLong("stall_end") - stall.getLong("stall_start"));
    const auto parts = player.numbers("playing", "stall_time");
    EXPECT_EQ(parts.at(0) + parts.at(1), stop.getLong("stall_time"));
    EXPECT_EQ(stop.getLong("first_frame_render_end"), firstFrame);
    EXPECT_EQ(stop.getInt("code"), 0);
    EXPECT_THAT(player.numbers("session_stop", "code"), ElementsAre(kNotFound, 0));
    EXPECT_THAT(player.numbers("playing", "av_out_sync_duration"), ElementsAre(Ge(20), 0));
    EXPECT_EQ(player.last("session_start").getString("last_session_id"), "first");
    expectPlausibleDurations(player);
}

TEST(Logger, APauseIsNoPartOfAStallOrARecovery) {
    constexpr int kPauseMs = 100;
    const struct {
        const char* name;
        void (*end)(Logger&);
    } cases[] = {
        {"data comes after it", [](Logger& l) { l.onResume(), l.onStallEnd(Logger::kBufferingEnd); }},
        {"data comes meanwhile", [](Logger& l) { l.onStallEnd(Logger::kBufferingEnd), l.onResume(); }},
        {"a picture comes meanwhile",
         [](Logger& l) {
             l.onErrorRecovered();
             l.onStallEnd(Logger::kFirstFrameAfterStall);
         }},
        {"the host stops in it", [](Logger& l) { l.onStallEnd(Logger::kStoppedInStall); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestLoggedPlayer player;
        player.play();
        player.showFirstFrame();
        const int64_t begin = player.now();
        player.logger.getPropertyBundle()->markRetryError(kNotFound);
        player.logger.onStallStart(1, true);
        player.logger.onPause();
        pass(kPauseMs);
        player.logger.reportPlayingLog();
        c.end(player.logger);
        player.stop();

        const Json stop = player.last("play_stop");
        const int64_t waitedMs = player.now() - begin - kPauseMs;
        EXPECT_LE(stop.getLong("stall_time"), waitedMs);
        EXPECT_LE(stop.getLong("error_recover_time"), waitedMs);
        const auto parts = player.numbers("playing", "stall_time");
        EXPECT_EQ(parts.at(0) + parts.at(1), stop.getLong("stall_time"));
        expectPlausibleDurations(player);
    }
}

TEST(Logger, NobodyWaitsInAPauseOrForAPlayerThatHasGivenUp) {
    constexpr int kIdleMs = 100;
    const struct {
        const char* name;
        void (*begin)(Logger&);
    } cases[] = {
        {"paused", [](Logger& l) { l.onPause(); }},
        {"given up", [](Logger& l) { l.onGivenUp(); }},
        {"paused when it was given up", [](Logger& l) { l.onGivenUp(), l.onPause(); }},
        {"given up when it was paused", [](Logger& l) { l.onPause(), l.onGivenUp(); }},
    };
    for (const auto& c : cases) {
        for (const int times : {1, 2, 3}) {  // before the first frame, and twice in the first stall
            SCOPED_TRACE(std::string(c.name) + " " + std::to_string(times));
            TestLoggedPlayer player;
            const int64_t start = player.now();
            player.play(start);
            for (int i = 0; i < times; ++i) {
                if (i > 0) player.logger.onResume();
                if (i == 1) {
                    player.fail(kNotFound);
                    player.reopen();
                    player.showFirstFrame();
                    player.logger.onStallStart(1, true);
                    player.logger.onRenderAVSyncOutStart();
                }
                c.begin(player.logger);
                pass(kIdleMs);
            }
            player.stop();

            const int64_t waitedMs = player.now() - start - times * kIdleMs;
            for (const Json& event : player.observer->events)
                for (const char* key : {"total_cost", "session_succ_elapse", "session_play_time_on_no_frame",
                                        "play_time_on_no_frame", "first_frame_retry_duration",
                                        "first_stall_duration", "stall_time", "av_out_sync_duration"})
                    EXPECT_LE(event.optLong(key, 0), waitedMs)
                        << key << " of " << event.getString("event_key");
            expectPlausibleDurations(player);
        }
    }
}

TEST(Logger, ASessionEndsWithTheStallCodeOnlyWhenItEndsInOne) {
    for (const auto& [end, code] :
         {std::pair{Logger::kBufferingEnd, 0}, {Logger::kStoppedInStall, kStallCode}}) {
        TestLoggedPlayer player;
        player.play();
        player.showFirstFrame();
        for (int i = 0; i < 3; ++i) {
            player.logger.onStallStart(1, true);
            player.logger.onStallEnd(end);
        }
        player.stop();
        EXPECT_THAT(player.numbers("session_stop", "code"), ElementsAre(code));
        EXPECT_THAT(player.numbers("play_stop", "stall_count"), ElementsAre(3));
        EXPECT_THAT(player.observer->complaints, ElementsAre("to_much_stall"));
    }
}

TEST(Logger, AStopBetweenTwoSessionsEndsNoneOfThemAgain) {
    TestLoggedPlayer player;
    player.config.getPropertyConfig()->setInt("SarnexKeySetPreviewStatus", 1);
    player.play();
    player.fail(kNotFound);
    player.logger.onFirstFrameLive();
    player.stop();
    EXPECT_THAT(player.keys(),
                ElementsAre("start_play", "session_start", "play_error", "retry", "session_first_frame",
                            "session_stop", "first_frame_live", "play_stop"));
    EXPECT_EQ(player.last("play_stop").getInt("render_fail_type"), 3);
    EXPECT_EQ(player.last("play_stop").getInt("code"), kNotFound);
    expectPlausibleDurations(player);
}

TEST(Logger, StopEventsWaitForTheirEngine) {
    TestLoggedPlayer player;
    std::vector<std::shared_ptr<TestEngine>> stopping;
    for (int i = 0; i < 2; ++i) {
        player.engine->isWatched = true;
        stopping.push_back(player.engine);
        player.play();
        player.showFirstFrame();
        player.stop();
    }
    player.observer->events.clear();

    const int64_t stopEnd = player.now() + 120;
    player.logger.onMediaPlayerStoped(stopping[1].get(), stopEnd);
    EXPECT_THAT(player.keys(), IsEmpty());
    player.logger.onMediaPlayerRelease(stopping[1].get());
    EXPECT_THAT(player.keys(), ElementsAre("session_stop", "play_stop"));
    for (const Json& event : player.observer->events)
        EXPECT_EQ(event.getLong("stop_player_cost"), stopEnd - event.getLong("stop_time"));

    player.logger.onMediaPlayerStopLeaked();
    EXPECT_EQ(player.keys().size(), 4u);
    EXPECT_FALSE(player.last("play_stop").has("stop_player_cost"));
}

TEST(Logger, SettingsChooseTheStopEvents) {
    const struct {
        const char* sdkParams;
        const char* reportsSessions;
        std::vector<std::string> events;
        const char* present;
        const char* absent;
    } cases[] = {
        {"{}", "1", {"playing", "session_stop", "play_stop"}, "push_client_model", "vvrix_degrade_hevrix"},
        {"{}", "0", {"play_stop"}, "play_time", "session_stop_code"},
        {R"({"EnableMergeStopEvent": 1})",
         "1",
         {"playing", "play_stop"},
         "session_stop_code",
         "session_params"},
        {R"({"EnableReduceReportTallyx": 1})",
         "1",
         {"playing", "session_stop", "play_stop"},
         "hurry_time",
         "push_client_model"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.sdkParams);
        TestLoggedPlayer player(c.sdkParams);
        TestSettingBundle settings{{"plovik_should_report_session_stop", c.reportsSessions}};
        player.config.setSettingsBundle(&settings);
        player.play();
        player.showFirstFrame();
        player.observer->events.clear();
        player.stop();
        EXPECT_EQ(player.keys(), c.events);
        EXPECT_TRUE(player.last("play_stop").has(c.present));
        EXPECT_FALSE(player.last("play_stop").has(c.absent));
    }
}

TEST(Logger, TheNextPlayKeepsWhatTheHostSetAndNothingElse) {
    TestLoggedPlayer player;
    player.logger.getPropertyBundle()->player.projectKey = "project";
    for (const int32_t bitrate : {-1, 2'000'000}) {
        player.play();
        for (int i = 0; i < 2000; ++i) player.logger.getPropertyBundle()->setPlayUrl("url", bitrate);
        player.showFirstFrame();
        player.logger.onStallStart(1, true);
        player.logger.onRetry(0);
        player.stop();
    }
    EXPECT_EQ(player.last("play_stop").getString("project_key"), "project");
    EXPECT_THAT(player.numbers("play_stop", "stall_count"), ElementsAre(1, 1));
    EXPECT_THAT(player.numbers("play_stop", "retry_count"), ElementsAre(1, 1));
    EXPECT_THAT(player.numbers("play_stop", "average_bitrate"), ElementsAre(0, 2000));
    expectPlausibleDurations(player);
}

TEST(Logger, SeriesKeepTheirNewestSamples) {
    TestLoggedPlayer player;
    player.play();
    player.logger.getPropertyBundle()->play.uploadSessionSeries = true;
    for (int fps = 1; fps <= 5000; ++fps) {
        player.engine->numbers[MEDIA_PLAYER_OPTION_GET_VIDEO_OUTPUT_FPS] = fps;
        player.logger.sampleSessionSeries();
    }
    player.stop();
    const auto samples = player.last("play_stop")
                             .getJSONObject("session_time_series")
                             .getJSONArray("render_fps_series")
                             .getJSONArray(0);
    ASSERT_EQ(samples.size(), 4096u);
    EXPECT_EQ(samples.getInt(4095), 5000);
}

TEST(Logger, AStallOfAStageCountsOnceThoughReportsCutIt) {
    constexpr int32_t kVideoRenderNotice = 110;
    TestLoggedPlayer player(R"({"StallMetrics": {"EnableRenderStall": 1}})");
    player.play();
    player.showFirstFrame();
    const int64_t lastFrame = player.now() - 500;
    player.engine->numbers[MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_RENDER_STALL_UPDATE_TIME] = lastFrame;
    player.logger.reportPlayingLog();
    player.logger.onStallMetricsNotify(kVideoRenderNotice, kLongerThanAnyTestMs);
    player.logger.onStallMetricsNotify(kVideoRenderNotice, kLongerThanAnyTestMs);  // another one, seen whole
    player.engine->numbers[MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_RENDER_STALL_UPDATE_TIME] =
        lastFrame + kLongerThanAnyTestMs;
    player.logger.reportPlayingLog();

    const auto times = player.numbers("playing", "video_render_stall_time");
    EXPECT_GE(times.at(0), 500);
    EXPECT_EQ(times.at(0) + times.at(1), 2 * kLongerThanAnyTestMs);
    EXPECT_THAT(player.numbers("playing", "audio_render_stall_time"), Each(-1));
}

TEST(Logger, TakesTheDelayFromTheEncodersClock) {
    TestLoggedPlayer player;
    player.logger.getPropertyBundle()->play.sei.checkSource = 1;
    player.logger.updateSeiSources("trusted");
    const struct {
        const char* source;
        int64_t ageMs;
        int64_t delayMs;
    } messages[] = {
        {"other", 1'000'000, 1'000'000},  // until the configured source shows up
        {"trusted", 3'000'000, 3'000'000},
        {"other", 9'000'000, 3'000'000},
        {"trusted", std::numeric_limits<int64_t>::max(), 3'000'000},  // a time before 1970
    };
    for (const auto& m : messages) {
        player.logger.onUpdateSeiInfo(Json().put("source", m.source).put("ts", player.now() - m.ageMs));
        EXPECT_THAT(player.logger.getSeiDelay() - m.delayMs, AllOf(Ge(0), Le(kLongerThanAnyTestMs)));
    }
    EXPECT_THAT(player.keys(), ElementsAre("link", "link", "link"));
}

TEST(Logger, ReadsTheEncodersOwnDataAlsoWhenItIsSentAsText) {
    TestLoggedPlayer player;
    player.play();
    player.logger.onUpdateSeiInfo(Json().put("app_data", R"({"vendor": "mixer", "channel_id": "7"})"));
    EXPECT_EQ(player.logger.getLogBundle()->seiSource, "mixer");
    EXPECT_EQ(player.logger.getLogBundle()->channelId, "7");
}

TEST(Logger, NoticesWhatTheEncoderSentAndNeverCame) {
    constexpr int64_t kStart = 3'000'000'000;
    TestLoggedPlayer player;
    player.play();
    player.logger.getPropertyBundle()->play.sei.enableCheck = true;
    int64_t dts = kStart;
    const auto receive = [&](int frames, int32_t index, int32_t sentFrames) {
        while (frames-- > 0) player.logger.onPacketDidReceive(0, dts += 40, 0);
        const Json info = Json().put("index", index).put("sent_frames", sentFrames).put("checked_dts", dts);
        player.logger.onUpdateSeiInfo(Json().put("trans_info", info).put("sei_index", index));
    };
    receive(2, 1, 2);
    receive(3, 2, 3);
    EXPECT_TRUE(player.last("stream_abnormal").empty());
    receive(3, 3, 4);
    EXPECT_EQ(player.last("stream_abnormal").getInt("received_frames"), 3);
    receive(3, 5, 3);
    EXPECT_EQ(player.last("stream_abnormal").getInt("last_index"), 3);
    receive(1, std::numeric_limits<int32_t>::min(), 1);
    receive(1, std::numeric_limits<int32_t>::max(), 1);
    player.stop();
    EXPECT_EQ(player.last("play_stop").getInt("received_sei_count"), 6);
    EXPECT_EQ(player.last("play_stop").getInt("expected_sei_count"), 7);
}

TEST(Logger, RelatesItsStallsToTheEncoders) {
    TestLoggedPlayer player;
    const Json sei(R"({"push_qos": {"audio_stall": {"0": [10, 20], "2": [5]}}})");
    player.play(player.now() - 1000);
    player.showFirstFrame();
    player.logger.onUpdateSeiInfo(sei);  // nothing to explain
    player.logger.getPropertyBundle()->play.sei.stallTimeSince = 300;
    player.logger.onUpdateSeiInfo(sei);
    player.logger.onRenderStall(600, 500, true, false);
    player.logger.onUpdateSeiInfo(sei);
    player.stop();
    EXPECT_THAT(player.numbers("push_stall", "audio_stall_time_2"), ElementsAre(300));
    EXPECT_THAT(player.numbers("push_render_stall", "audio_stall_time_0"), ElementsAre(30));
    EXPECT_EQ(player.last("play_stop").getInt("push_audio_stall_time_0"), 60);
}

TEST(Logger, KeepsItsEventsShortAndFewWhateverThePublisherSays) {
    constexpr size_t kLongestEvent = 20'000;
    const std::string text(kLongestEvent, 'x'), open(400, '['), close(400, ']');
    std::string elements = "0";
    for (int i = 0; i < 1000; ++i) elements += ",0";
    const Json nested(R"({"push_qos": {"audio_stall": {"2": [5]}, "push_retry_stall": )" + open + elements +
                      close + "}}");
    TestLoggedPlayer player;
    player.play(player.now() - 1000);
    player.showFirstFrame();
    player.logger.getPropertyBundle()->play.sei.stallTimeSince = 300;
    player.logger.onUpdateSeiInfo(nested);
    for (int i = 0; i < 3000; ++i) {
        const Json appData = Json().put("channel_id", text);
        player.logger.onUpdateSeiInfo(
            Json().put("source", i % 2 == 0 ? std::string("x") : text).put("app_data", appData));
    }
    player.stop();
    EXPECT_EQ(player.numbers("push_stall", "audio_stall_time_2").size(), 1u);
    EXPECT_LT(player.observer->events.size(), 1100u);
    for (const Json& event : player.observer->events) EXPECT_LT(event.toString(4).size(), kLongestEvent);
}

TEST(Logger, StretchesTheProxysPlayTimesToTheSessions) {
    const base::TesselJSONArray segments(
        R"([{"httpio_play_time": 600, "p2pio_play_time": 300, "group_id": 4}, 7])");
    const struct {
        int64_t sessionMs, httpMs, p2pMs, exception;
    } cases[] = {{1000, 666, 334, -1}, {2500, 600, 300, 2}};
    for (const auto& c : cases) {
        const Json info = TesselFlowAccount().calibratePlayTime(segments, c.sessionMs);
        EXPECT_EQ(info.getLong("httpio_play_time"), c.httpMs);
        EXPECT_EQ(info.getLong("p2pio_play_time"), c.p2pMs);
        EXPECT_EQ(info.getLong("exception_code"), c.exception);
        EXPECT_EQ(info.getLong("group_id"), 4);
    }
}

TEST(Logger, CallsTheHostUnlockedAndInOrder) {
    TestLoggedPlayer player;
    player.observer->onEvent = [&](const Json& event) {
        std::async(std::launch::async, [&] { return player.logger.getPlayerInfo(); }).get();
        if (event.getString("event_key") == "first_frame") player.stop();
    };
    player.play();
    player.showFirstFrame();
    EXPECT_THAT(player.keys(), ElementsAre("start_play", "session_start", "first_frame",
                                           "session_first_frame", "playing", "session_stop", "play_stop"));
    int64_t index = player.observer->events[0].getLong("event_index");
    for (const Json& event : player.observer->events) EXPECT_EQ(event.getLong("event_index"), index++);
}

}  // namespace
}  // namespace tesselplayer::module
