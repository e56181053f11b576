// What the host's calls do to a stream that plays.
#include <gmock/gmock.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <latch>

#include "api/OrvaneImpl.h"
#include "api/tests/TestHost.h"
#include "core/base/TesselCppLooperPools.h"
#include "core/base/TesselLogCapture.h"
#include "engine/front/TestPlay.h"
#include "module/config/TestSettingBundle.h"
#include "runtime/engine/numbers/Notice.h"
#include "runtime/kit/Logger.h"
#include "tests/support/TestDisplay.h"

static std::atomic<int> heapTrims = 0;

// Stands in for the C library's, which keeps all threads of the host from its heap while it works.
int malloc_trim(size_t) noexcept { return ++heapTrims; }

namespace tesselplayer::orvane {
namespace {

using namespace testing;
namespace notice = com::zq::qxm::notice;
using nimbrel::qxplayer::eventually;
using Play = PlayerTest;

TEST_F(Play, PausesStopsAndStartsAgain) {
    player->setPlayUrl(origin.url("/live/h264_aac.flv").c_str());
    player->play();
    ASSERT_TRUE(await(
        {"Idle", "Initialized", "Preparing", "Prepared", "Playing", "video true", "picture", "picture"}));
    EXPECT_THAT(journal->lines("size"), ElementsAre("size 640 360"));
    EXPECT_TRUE(player->isRenderStarted());

    player->play();
    player->pause();
    player->play();
    ASSERT_TRUE(await({"Paused", "Playing", "picture"}));
    EXPECT_THAT(journal->lines("audio"), ElementsAre("audio true"));
    ASSERT_EQ(origin.requests().size(), 1u);
    EXPECT_THAT(origin.requests()[0].target, HasSubstr("_session_id="));

    player->stop();
    player->stop();
    player->pause();
    ASSERT_TRUE(origin.awaitNoClients());
    settle();
    EXPECT_EQ(player->getPlayerStatus(), OrvaneStatusStopped);
    player->play();
    ASSERT_TRUE(await({"Stopped", "Initialized", "Preparing", "Playing", "video true"}));
    EXPECT_EQ(journal->count("Stopped"), 1u);

    Orvane::release(player);
    EXPECT_TRUE(await({"Stopped", "event play_stop", "deleted"}));
    EXPECT_EQ(heapTrims, 0);
}

TEST_F(Play, TellsOfATrackWhenItBegins) {
    constexpr int kPicturesOnly = 1, kSoundOnly = 4;
    const std::pair<test::LiveOrigin::Habits, Lines> cases[] = {
        {{.headerFlags = kSoundOnly, .picturesAfterMs = 5000},
         {"audio true", "Playing", "size 640 360", "video true", "picture"}},
        {{.headerFlags = kPicturesOnly, .soundAfterMs = 2000},
         {"Playing", "video true", "picture", "audio true"}},
    };
    for (const auto& [habits, notices] : cases) {
        origin.setHabits("/", habits);
        playSample();
        EXPECT_TRUE(await(notices));
        player->stop();
    }
    EXPECT_THAT(journal->lines("error"), IsEmpty());
    EXPECT_EQ(origin.requests().size(), std::size(cases));
}

TEST_F(Play, AsksTheOtherLineWhenAServerAnswersAndBringsNothingToPlay) {
    const std::string header = test::FlvFile{{{test::FlvTag::kAudio, 0, ""}}}.header();
    origin.setAnswer("/main",
                     {.raw = "HTTP/1.1 200 OK\r\n\r\n" + header, .repeated = test::FlvTag{}.bytes()});
    player->setProperty("SarnexKeySetBufferingTimeoutMs", 2000);
    playDescription(describe({"hd"}));
    EXPECT_TRUE(await({"error", "line", "video true"}));
    EXPECT_THAT(requestedPaths(), ElementsAre("/main/hd", "/backup/hd"));
}

TEST_F(Play, DrawsIntoTheHostsWindow) {
    release();
    test::TestWindow window(320, 180, test::TestWindow::kHeldBack);
    player = Orvane::create();
    player->setObserver(newObserver(journal));
    player->setSurface(window.handle());
    playSample();
    EXPECT_TRUE(await({"video true"}));
    window.send();
    EXPECT_TRUE(window.waitForPicture());
    release();
}

TEST_F(Play, LetsGoOfAWindowThatItWasGivenTwice) {
    release();
    test::TestWindow window(320, 180);
    player = Orvane::create();
    player->setObserver(newObserver(journal));
    player->setProperty("SarnexKeyEnableAudioRenderMetaInfoCallback", 1);
    player->setSurface(window.handle());
    playSample(R"({"EnableFrameNotifyOpt": 0})");
    ASSERT_TRUE(window.waitForPicture());

    player->setSurface(window.handle());  // as hosts do when its size has changed
    player->setSurface(nullptr);
    const auto playsOn = [&] {
        const size_t blocks = journal->count("due sound");
        return eventually([&] { return journal->count("due sound") > blocks + 25; });
    };
    ASSERT_TRUE(playsOn());  // the display has caught up
    window.erase();
    ASSERT_TRUE(playsOn());
    EXPECT_TRUE(window.screenshot().isUniform());

    player->pause();
    ASSERT_TRUE(await({"Paused"}));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // long enough to have been elsewhere
    player->play();
    ASSERT_TRUE(playsOn());
    EXPECT_FALSE(window.hasChildren());

    player->setSurface(window.handle());
    EXPECT_TRUE(window.waitForPicture());
    release();
}

TEST_F(Play, GivesItsPicturesToTheWindowOrToTheObserverWheneverTheHostWants) {
    release();
    test::TestWindow window(320, 180);
    player = Orvane::create();
    player->setObserver(newObserver(journal));
    const auto takeFrames = [this](bool enable) {
        player->enableVideoFrameObserver(enable, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
        settle();
    };
    const auto framesCome = [this] {
        return eventually([this, before = journal->pictures.load()] { return journal->pictures > before; });
    };
    const auto reconnect = [this] {
        origin.dropClients();
        return await({"Preparing", "video false"});
    };
    takeFrames(true);
    playSample();
    ASSERT_TRUE(framesCome());
    takeFrames(false);
    ASSERT_TRUE(reconnect());
    takeFrames(true);
    ASSERT_TRUE(framesCome());

    player->setSurface(window.handle());
    ASSERT_TRUE(reconnect());
    takeFrames(false);
    ASSERT_TRUE(window.waitForPicture());
    takeFrames(true);
    EXPECT_TRUE(framesCome());
    release();
}

TEST_F(Play, IsInSightWhileTheHostHasTurnedToNoOtherPlayerInItsWindow) {
    release();
    config.retryIntervalTimeMs = 60000;  // a stall is to end by itself
    const auto playIn = [this](const test::TestWindow& window, const test::LiveOrigin& from,
                               std::shared_ptr<Journal> journal) {
        OrvaneStream stream(from.url("/live/h264_aac.flv").c_str());
        stream.setExtraParams(R"({"EnableFrameNotifyOpt": 0})");
        Orvane* const made = Orvane::create();
        made->setObserver(newObserver(std::move(journal)));
        made->setConfig(config);
        made->setProperty("SarnexKeyEnableVideoRenderMetaInfoCallback", 1);
        made->setSurface(window.handle());
        made->setPlayStreamData(OrvaneStreamData(&stream, 1, nullptr, 0));
        made->play();
        return made;
    };
    Orvane *first = nullptr, *second = nullptr;
    std::shared_ptr<Journal> firsts, seconds;
    std::optional<test::LiveOrigin> secondOrigin;
    std::optional<test::TestWindow> window;
    const auto pause = [](Orvane* player, Journal& journal) {
        player->pause();
        ASSERT_TRUE(journal.await({"Paused"}));
    };
    const auto stop = [](Orvane* player, Journal& journal) {
        player->stop();
        ASSERT_TRUE(journal.await({"event play_stop"}));  // its engine is gone
    };
    // What happens before the second player's first picture, and then. One is left that plays.
    const struct {
        const char* name;
        std::function<void()> before, then;
    } cases[] = {
        {"goes on after a pause, and the other one has stopped", [&] { pause(first, *firsts); },
         [&] {
             stop(second, *seconds);
             first->play();
         }},
        {"goes on after a pause", [&] { pause(first, *firsts); },
         [&] {
             first->play();
             ASSERT_TRUE(firsts->await({"Playing", "due picture"}));
             pause(second, *seconds);
         }},
        {"is wanted again after sound only", [&] { first->enableVideoRender(false); },
         [&] {
             first->enableVideoRender(true);
             ASSERT_TRUE(firsts->await({"due picture"}));
             pause(second, *seconds);
         }},
        {"plays on when the other one has stopped", [] {}, [&] { stop(second, *seconds); }},
        {"plays on when the other one has sound only", [] {}, [&] { second->enableVideoRender(false); }},
        {"plays on when the other one is given its window with sound only", [] {},
         [&] {
             second->enableVideoRender(false);
             std::swap(player, second);
             settle();
             std::swap(player, second);
             second->setSurface(nullptr);
             second->setSurface(window->handle());
         }},
        {"plays on when the other one has given up", [] {},
         [&] {
             OrvaneConfiguration impatient = config;
             impatient.retryMaxCount = 0;
             second->setConfig(impatient);
             secondOrigin->dropClients();
             ASSERT_TRUE(seconds->await({line::kGivenUp}));
         }},
        {"plays on while the other one is only made ready", [] {},
         [&] {
             stop(second, *seconds);
             second->play();
             second->pause();
             ASSERT_TRUE(seconds->await({"Paused", "video true"}));
         }},
        {"is the second, and the first has gone on after a stall",
         [&] {
             origin.setPace(0);
             ASSERT_TRUE(firsts->await({"stall start"}));
         },
         [&] {
             origin.setPace(1);
             ASSERT_TRUE(firsts->await({"stall end", "due picture"}));
             stop(first, *firsts);
         }},
        {"is the second, and the first has been opened again", [] {},
         [&] {
             origin.dropClients();
             ASSERT_TRUE(firsts->await({"video true", "Preparing", "due picture"}));
             pause(first, *firsts);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        window.emplace(320, 180);
        secondOrigin.emplace(test::OriginOptions{.joinAfterMs = 1500});
        first = playIn(*window, origin, firsts = std::make_shared<Journal>());
        ASSERT_TRUE(window->waitForPicture());
        c.before();
        second = playIn(*window, *secondOrigin, seconds = std::make_shared<Journal>());
        ASSERT_TRUE(seconds->await({"video true"}));
        c.then();
        for (int i = 0; i < 3; ++i) {  // a paused one may have had a picture on its way
            ASSERT_TRUE(
                window->waitFor([last = window->screenshot()](const auto& shot) { return shot != last; }));
        }
        Orvane::release(first);
        Orvane::release(second);
        EXPECT_TRUE(firsts->await({"deleted"}));
        EXPECT_TRUE(seconds->await({"deleted"}));
    }
}

TEST_F(Play, KeepsTheObserverButNotTheWindowUntilARequestOfTheHostsHasReturned) {
    struct SlowClient final : OrvaneNetworkClient {
        SlowClient(std::shared_ptr<Journal> journal, std::latch& answer)
            : journal(std::move(journal)), answer(answer) {}
        ~SlowClient() override { journal->add(nullptr, "client deleted"); }
        void doRequest(const char*, const char*, Callback* callback, void* userData) override {
            answer.wait();
            callback->onNetworkClientError(-1, "", userData);
        }
        void doPost(const char*, const char*, const char*, Callback*, void*) override {}
        const std::shared_ptr<Journal> journal;
        std::latch& answer;
    };
    release();
    test::TestWindow window(320, 180);
    player = Orvane::create();
    player->setObserver(newObserver(journal));
    player->setSurface(window.handle());
    std::latch answer(1);
    player->setNetworkClient(new SlowClient(journal, answer));
    for (const char* end : {"client deleted", "deleted"}) {
        journal->on(end, [released = player](Orvane*) {
            released->stop();
            released->setSurface(nullptr);
        });
    }
    playSample(R"({"UseRedirected": 1})");
    EXPECT_TRUE(window.waitForPicture());
    Orvane::release(player);
    EXPECT_TRUE(window.waitFor([&](const test::Screenshot& shot) {
        window.paint({0, 128, 0});
        return shot.isUniform();
    }));
    answer.count_down();
    EXPECT_TRUE(await({"client deleted", "deleted"}));
}

TEST_F(Play, TellsANoticeThatItsConfigurationComesTooLate) {
    std::vector<bool> answers;
    for (const char* notice : {"Initialized", "video true", "Error"})
        journal->on(notice, [&](Orvane* p) { answers.push_back(p->setConfig(config)); });
    playSample();
    ASSERT_TRUE(await({"video true"}));
    origin.endClients();
    ASSERT_TRUE(await({"Error"}));
    release();
    EXPECT_THAT(answers, ElementsAre(true, false, true));
}

TEST_F(Play, RefusesWhatIsNoStream) {
    player->play();
    player->setPlayStreamData(OrvaneStreamData());
    for (const char* text : {"{not JSON", R"({"data": {}})", R"({"data": {}})"})
        player->setStreamDataInfo(text, false);
    EXPECT_THAT(journal->lines(),
                ElementsAre("Idle", "error -101 streamData is invalid", "error -2 mainStreamList is empty",
                            "error -2 streamData is invalid", "error -2 streamData is invalid",
                            "error -2 streamData is invalid"));

    playDescription(R"({"data": {"hd": {"main": {"hls": "http://127.0.0.1:1/a.m3u8"}}}})");
    player->stop();
    EXPECT_TRUE(await({"Preparing", "error -100 process failed", "Error", "Stopped"}));
}

TEST_F(Play, SendsWhatTheHostAddsAndLogsNoSecret) {
    base::TesselLogCapture log;
    const std::string filler(2000, 'x');
    player->setUrlHostIP(R"({"cdn.test": ["127.0.0.1"]})");
    player->setStreamDataInfo(R"({"common": {"secret_key": "secret1")", true);
    player->addExtraHttpRequestHeadersByUser(R"({"Cookie": "secret1")");
    player->addExtraHttpRequestHeadersByUser(R"({"X-A": "secret1", "X-B": "2\r\nX-C: 3"})");
    player->setProperty("SarnexKeySetQuery", "k=v");
    player->setProperty("SarnexKeySetFastOpenDuration", 1000);
    const std::string server = "http://user:secret2@cdn.test:" + std::to_string(origin.port());
    player->setPlayUrl((server + "/live/h264_aac.flv?t_id=7&only_audio=1&q=\"&long=" + filler).c_str());
    player->play();
    ASSERT_TRUE(await({"Playing"}));

    auto request = origin.requests().at(0);
    EXPECT_THAT(request.target,
                AllOf(HasSubstr("k=v"), HasSubstr("abr_pts=1000"), HasSubstr(filler),
                      HasSubstr("_session_id=7."), Not(HasSubstr("t_id")), Not(HasSubstr("only_audio"))));
    EXPECT_THAT(request.headers["host"], StartsWith("cdn.test"));
    EXPECT_EQ(request.headers["x-a"], "secret1");
    EXPECT_FALSE(request.headers.contains("x-c"));
    EXPECT_THAT(text("SarnexKeyGetStreamLog"), HasSubstr("cdn.test"));
    player->setPullControlMessageInfo(
        R"({"command": "pull_restart", "params": {"stream_data": "{secret1"}})");
    release();
    EXPECT_THAT(log.take(), Each(Not(ContainsRegex("secret[12]"))));
}

TEST_F(Play, LongTextsOfTheEngineReachTheLogWhole) {
    base::TesselLogCapture log;
    std::string text, logged;
    for (int i = 0; i < 3333; ++i) text += "\u20AC";
    plinthkit_logm(4, "tag", "file", "function", 1, text.c_str());
    for (const std::string& line : log.take())
        if (line.starts_with("\u20AC")) logged += line;
    EXPECT_EQ(logged, text);
}

TEST_F(Play, KeepsWhatItCantReadOutOfLogsAndReports) {
    base::TesselLogCapture log(base::TesselLog::LogLevel::Verbose);
    const Json line = Json(describe({"hd"}, "{}", {"main"}));
    const char* const texts[] = {
        R"({"Authorization": "Bearer S3CRET",})",
        R"({"common": {"secret_key": "S3CRET"})",
        R"({"SDR2HDR": {"AccessKey": "S3CRET"}}})",
        R"({{"secret_key": "S3CRET"}})",
        R"({"Cookie": "S3CRET)",
        R"(["Cookie: S3CRET"}])",
        R"("{\"AccessKey\": \"S3CRET\"}")",
        R"({"common": {"secret_key": "S3CRET", "header": "Cookie: S3CRET"}})",  // readable, and as secret
    };
    const char* const properties[] = {
        "SarnexKeySetRealtimeIP",     "SarnexKeySetPrePlayInfo",     "SarnexKeySetLowLatencyPlayback",
        "SarnexKeySetCrossTalkInfo",  "SarnexKeySetMetricsFromBrix", "SarnexKeySetDropFrameConfig",
        "SarnexKeySetStereoPlayback", "SarnexKeySetAudioQxAPEffect", "SarnexKeySetAudioEffectConfig",
    };
    for (const std::string text : texts) {
        player->addExtraHttpRequestHeadersByUser(text.c_str());
        player->setUrlHostIP(text.c_str());
        for (const char* key : properties) player->setProperty(key, text.c_str());
        OrvaneStream stream("http://127.0.0.1:1/a.flv");
        stream.setExtraParams(text.c_str());
        player->setPlayStreamData(OrvaneStreamData(&stream, 1, nullptr, 0));
        player->setStreamDataInfo(text.c_str(), true);
        player->setPullControlMessageInfo(text.c_str());
        Orvane::updateGlobalConfig(OrvaneGlobalConfigTypeSettings, text.c_str());
        Orvane::setHttpDNSHostIP(text.c_str());

        Json description = line;
        const Json settings = Json().put("sdk_params", text);
        description.merge(Json().put("common", Json().put("common_sdk_params", text)), true);
        description.merge(Json().put("data", Json().put("hd", Json().put("main", settings))), true);
        player->prepare(description.toString().c_str(), OrvaneResolutionHD, text.c_str());
        player->setPullControlMessageInfo(
            Json().put("command", "pull_restart").put("params", text).toString().c_str());
    }
    player->play();
    ASSERT_TRUE(await({"Playing"}));
    stopAndReport();
    EXPECT_THAT(journal->events("play_stop"), Not(IsEmpty()));
    for (const Json& event : journal->events()) EXPECT_THAT(event.toString(), Not(HasSubstr("S3CRET")));
    release();
    EXPECT_THAT(log.take(), Each(Not(HasSubstr("S3CRET"))));
}

TEST_F(Play, GoesStraightToWhereTheServerWouldRedirectIt) {
    struct Dispatcher : OrvaneNetworkClient {
        explicit Dispatcher(std::string answer) : answer(std::move(answer)) {}
        void doRequest(const char*, const char*, Callback* callback, void* userData) override {
            callback->onNetworkClientSuccess(200, "", answer.c_str(), userData);
        }
        void doPost(const char*, const char*, const char*, Callback*, void*) override { ADD_FAILURE(); }
        const std::string answer;
    };
    OrvaneStream stream("http://cdn.test/live/h264_aac.flv");
    stream.setExtraParams(R"({"UseRedirected": 1})");
    const Json node = Json().put("ip", "127.0.0.1").put("port", origin.port()).put("new_args", "k=v");
    player->setNetworkClient(new Dispatcher(Json().put(stream.url, node).toString()));
    player->setPlayStreamData(OrvaneStreamData(&stream, 1, nullptr, 0));
    player->play();
    ASSERT_TRUE(await({"Playing"}));
    EXPECT_THAT(origin.requests().at(0).target, HasSubstr("k=v"));
}

TEST_F(Play, SendsNothingToAServerWhoseCertificateIsUnknown) {
    const test::LiveOrigin secure({.tls = true});
    config.retryMaxCount = 0;
    player->setConfig(config);
    player->setPlayUrl(secure.url("/live/h264_aac.flv").c_str());
    player->play();
    ASSERT_TRUE(await({"error -103"}));
    EXPECT_THAT(secure.requests(), IsEmpty());
}

TEST_F(Play, ShiftsTimeWithThePlaylist) {
    Json description(describe({"hd"}));
    const Json line = Json().put("dravik", origin.url("/file/hls_ts/index.m3u8?TimeShiftFormat=behind"));
    description.merge(Json().put("data", Json().put("hd", Json().put("main", line))), true);
    player->setSwitchTimeShift(120);
    playDescription(description.toString());
    ASSERT_TRUE(await({"video true"}));
    EXPECT_THAT(origin.requests().at(0).target, AllOf(HasSubstr("index.m3u8"), HasSubstr("behind=120")));
    EXPECT_EQ(text("SarnexKeyGetStreamFormat"), "dravik");

    player->stop();
    player->setSwitchTimeShift(0);
    player->play();
    ASSERT_TRUE(await({"video true"}));
    EXPECT_EQ(text("SarnexKeyGetStreamFormat"), "flv");
}

TEST_F(Play, EndsATimeShiftWhileOnlySoundPlays) {
    Json description(describe({"hd", "ao"}));
    const Json line = Json().put("dravik", origin.url("/file/hls_ts/index.m3u8"));
    description.merge(Json().put("data", Json().put("hd", Json().put("main", line))), true);
    player->setSwitchTimeShift(120);
    playDescription(description.toString());
    ASSERT_TRUE(await({"video true"}));
    player->switchResolution(OrvaneResolutionAO, OrvaneResolutionSwitchMethodReplay);
    player->setSwitchTimeShift(0);
    player->switchResolution(OrvaneResolutionHD, OrvaneResolutionSwitchMethodReplay);
    ASSERT_TRUE(await({"switch hd 0"}));
    EXPECT_EQ(text("SarnexKeyGetStreamFormat"), "flv");
}

// Each of its segments has all pictures before their sound.
TEST_F(Play, BeginsATimeShiftInStep) {
    const std::string whole = test::readFile(TEST_MEDIA_DIR "/hls_fmp4/index.m3u8");
    origin.addFile("hls_fmp4/live.m3u8", whole.substr(0, whole.find("#EXT-X-ENDLIST")));
    const Json line = Json().put("dravik", origin.url("/file/hls_fmp4/live.m3u8"));
    player->setProperty("SarnexKeyEnableVideoRenderMetaInfoCallback", 1);
    player->setProperty("SarnexKeyEnableAudioRenderMetaInfoCallback", 1);
    player->setSwitchTimeShift(120);
    for (const int cacheSeconds : {30, 1}) {  // the second is shorter than a segment
        SCOPED_TRACE(cacheSeconds);
        const size_t pictures = journal->count("due picture"), sounds = journal->count("due sound");
        const Json settings = Json().put("EnableFrameNotifyOpt", 0).put("MaxCacheSeconds", cacheSeconds);
        Json description(describe({"hd"}, settings.toString()));
        description.merge(Json().put("data", Json().put("hd", Json().put("main", line))), true);
        playDescription(description.toString());
        ASSERT_TRUE(await({"due picture", "due sound"}));
        const auto ptsOf = [&](const std::string& what, size_t index) {
            return std::stoll(journal->lines(what)[index].substr(what.size()));
        };
        EXPECT_NEAR(ptsOf("due sound", sounds), ptsOf("due picture", pictures), 500);
        player->stop();
        settle();
    }
}

TEST_F(Play, SwitchesTheResolution) {
    const auto replay = OrvaneResolutionSwitchMethodReplay;
    player->prepare(describe({"origin", "hd", "sd"}).c_str(), OrvaneResolutionOrigin, nullptr);
    settle();
    EXPECT_EQ(player->switchResolution(OrvaneResolutionHD, replay), 0);
    settle();
    EXPECT_EQ(player->getPlayerStatus(), OrvaneStatusInitialized);
    player->play();
    ASSERT_TRUE(await({"video true", "switch hd 0"}));

    EXPECT_EQ(player->switchResolution(OrvaneResolutionHD, replay), -2);
    EXPECT_EQ(player->switchResolution(OrvaneResolutionLD, replay), -4);
    EXPECT_EQ(player->switchResolution(OrvaneResolutionSD, OrvaneResolutionSwitchMethodSmooth), -5);
    EXPECT_EQ(player->switchResolution(OrvaneResolutionSD, replay), 0);
    EXPECT_TRUE(await({"switch hd -2", "switch ld -2", "switch sd -2", "Stopped", "Initialized", "Preparing",
                       "video false", "switch sd 0"}));
    EXPECT_EQ(text("SarnexKeyGetCurPlayResolution", "default"), "sd");
    EXPECT_THAT(requestedPaths(), ElementsAre("/main/hd", "/main/sd"));

    onPlayerThread([&](PlayerContext&) {  // where no switch begins between the calls
        EXPECT_EQ(player->switchResolution(OrvaneResolutionHD, replay), 0);
        EXPECT_EQ(player->switchResolution(OrvaneResolutionSD, replay), -2);
    });
    EXPECT_TRUE(await({"switch sd -2", "switch sd 0"}));
    EXPECT_EQ(text("SarnexKeyGetCurPlayResolution", "default"), "sd");
}

TEST_F(Play, KeepsASwitchForTheEndOfThePause) {
    playDescription(describe({"hd", "sd", "ld"}, R"({"FixPauseSwitchResolution": 1})"));
    ASSERT_TRUE(await({"Playing"}));
    player->pause();
    for (const auto to : {OrvaneResolutionLD, OrvaneResolutionSD})
        player->switchResolution(to, OrvaneResolutionSwitchMethodReplay);
    settle();
    EXPECT_EQ(player->getPlayerStatus(), OrvaneStatusPaused);
    player->play();
    EXPECT_TRUE(await({"Paused", "Playing", "switch sd 0"}));
    EXPECT_THAT(requestedPaths(), ElementsAre("/main/hd", "/main/sd"));
    onPlayerThread([](PlayerContext& p) {
        EXPECT_EQ(p.mediaPlayer->getIntOption(module::MEDIA_PLAYER_OPTION_GLOBAL_MUTE_STATE, -1), 0);
    });

    player->pause();
    for (const auto to : {OrvaneResolutionLD, OrvaneResolutionSD})  // and back
        player->switchResolution(to, OrvaneResolutionSwitchMethodReplay);
    player->play();
    EXPECT_TRUE(await({"Paused", "Playing"}));
    EXPECT_THAT(requestedPaths(), ElementsAre("/main/hd", "/main/sd"));
}

TEST_F(Play, StaysPausedThroughItsFirstFrameAndNewStreamData) {
    playSample();
    player->pause();
    player->prepare(describe({"hd"}).c_str(), OrvaneResolutionHD, nullptr);
    engineSays(notice::kPrepared);
    EXPECT_EQ(player->getPlayerStatus(), OrvaneStatusPaused);
    player->play();
    EXPECT_TRUE(await({"Paused", "Playing"}));
    EXPECT_THAT(requestedPaths(), ElementsAre(""));
}

TEST_F(Play, ObeysCallsFromInsideNoticesInTheirOrder) {
    const std::string other = describe({"hd"});
    journal->on("video true", [&, isFirst = std::make_shared<bool>(true)](Orvane* p) {
        if (!std::exchange(*isFirst, false)) return;
        p->stop();
        p->prepare(other.c_str(), OrvaneResolutionHD, nullptr);
    });
    journal->on("Stopped", [](Orvane* p) { p->play(); });
    playSample();
    EXPECT_TRUE(await({"video true", "Stopped", "Playing", "video true"}));
    player->destroy();
    ASSERT_TRUE(await({"Stopped"}));
    settle();
    EXPECT_EQ(player->getPlayerStatus(), OrvaneStatusStopped);
    EXPECT_THAT(requestedPaths(), ElementsAre("", "/main/hd"));
}

TEST_F(Play, CarriesOutWhatNoticesOfPlayersInARingAskOfEachOther) {
    constexpr int kPlayers = 3;
    // Well-formed, but it can't be followed: only a check of the message answers that.
    constexpr char kOrder[] = R"({"command": "pull_restart", "params": {"mode": "cdn_switch"}})";
    Orvane* players[kPlayers];
    std::latch allAreInANotice(kPlayers);
    std::atomic<int> answers = 0;
    const auto ring = std::make_shared<Journal>();
    ring->on("Initialized", [&](Orvane* p) {
        allAreInANotice.arrive_and_wait();
        Orvane* next = players[(std::ranges::find(players, p) - players + 1) % kPlayers];
        answers += next->setPullControlMessageInfo(kOrder);
        next->setStreamDataInfo(describe({"hd"}).c_str(), false);
    });
    for (Orvane*& p : players) {
        p = Orvane::create();
        p->setObserver(newObserver(ring));
        p->setStreamDataInfo(describe({"hd"}).c_str(), false);
    }
    for (Orvane* p : players) p->play();
    EXPECT_TRUE(ring->await({"video true", "video true", "video true"}));
    EXPECT_EQ(answers, kPlayers);
    for (Orvane*& p : players) Orvane::release(p);
    EXPECT_TRUE(ring->await({"deleted", "deleted", "deleted"}));
}

TEST_F(Play, IsReleasedWhileAnotherPlayerIsHeldUp) {
    const auto heldUp = std::make_shared<Journal>();
    std::latch isHeldUp(1), goOn(1);
    heldUp->on("Idle", [&](Orvane*) {
        isHeldUp.count_down();
        goOn.wait();
    });
    Orvane* other = Orvane::create();
    other->setObserver(newObserver(heldUp));
    isHeldUp.wait();
    Orvane::release(other);
    Orvane::release(player);
    EXPECT_TRUE(await({"deleted"}));
    goOn.count_down();
    EXPECT_TRUE(heldUp->await({"deleted"}));
}

TEST_F(Play, AnswersAThreadThatANoticeWaitsFor) {
    journal->on("Playing", [this](Orvane* p) {
        std::thread([&] {
            p->setSurface(nullptr);
            EXPECT_FALSE(p->setPullControlMessageInfo("{}"));
            EXPECT_EQ(p->getIntProperty("SarnexKeyGetSourceType", -1), 0);
            EXPECT_THAT(text("SarnexKeyGetDebugInfoItems"), StartsWith("{"));
        }).join();
    });
    playSample();
    EXPECT_TRUE(await({"Playing"}));
}

TEST_F(Play, ReportsStatisticsAndMutedSound) {
    config.enableStatisticsCallback = true;
    config.statisticsCallbackInterval = 1;
    Orvane::setGlobalMute(true);
    player->setMute(false);
    player->startMuteIssueMonitoring(2);
    playSample();
    ASSERT_TRUE(await({"Playing"}));
    engineSays(notice::kPlayCompleted);  // both outlive a retry
    EXPECT_TRUE(await({"video false", "statistics h264 640 360 " + origin.url("/live/"), "muted"}));
    EXPECT_TRUE(player->isMute());
    Orvane::setGlobalMute(false);
}

TEST_F(Play, HasItsOwnMuteSetWhereItIsOpenedUnderTheGlobalOne) {
    const auto isSilent = [this] {
        int32_t state = -1;
        onPlayerThread([&](PlayerContext& p) {
            state = p.mediaPlayer->getIntOption(module::MEDIA_PLAYER_OPTION_GLOBAL_MUTE_STATE, -1);
        });
        return state == 1;
    };
    config.retryIntervalTimeMs = 30000;  // a stall on a busy machine isn't retried
    playSample();
    ASSERT_TRUE(await({"Playing"}));
    Orvane::setGlobalMute(true);
    player->pause();
    player->play();
    ASSERT_TRUE(await({"Paused", "Playing"}));
    EXPECT_TRUE(eventually([&] { return !isSilent(); })) << "it was opened before";

    player->stop();
    player->play();
    ASSERT_TRUE(await({"Stopped", "Playing"}));
    Orvane::setGlobalMute(false);
    engineSays(notice::kPlayCompleted);
    ASSERT_TRUE(await({"video false"}));
    EXPECT_TRUE(isSilent() && player->isMute());
    player->setMute(false);
    EXPECT_FALSE(isSilent() || player->isMute());
}

TEST_F(Play, TakesSoundAloneForAFirstFrame) {
    config.enableStatisticsCallback = true;
    config.statisticsCallbackInterval = 1;
    player->enableAudioFrameObserver(true, false, OrvaneAudioBufferTypeByteArray);
    playSample("{}", "audio_only.flv");
    EXPECT_TRUE(await({"audio true", "Playing", "statistics"}));
    EXPECT_THAT(journal->lines("video"), IsEmpty());
    EXPECT_THAT(journal->lines("device"), ElementsAre("device 44100 2 1"));
    EXPECT_THAT(journal->lines("sound"), ElementsAre("sound 16 false 1024 4096"));
}

TEST_F(Play, TakesSoundForAFirstFrameWhileThePictureStaysAway) {
    test::FlvFile file = test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/h264_aac.flv"));
    std::erase_if(file.tags, [](const test::FlvTag& tag) {
        return tag.type == test::FlvTag::kVideo && !tag.isConfiguration() && tag.timeMs < 6000;
    });
    for (const bool isHidden : {false, true}) {  // else the sender's camera is off
        const std::string name = isHidden ? "hidden.flv" : "camera_off.flv";
        origin.addFile(name, file.bytes());
        playSample("{}", name);
        ASSERT_TRUE(await({"audio true"}));
        player->enableVideoRender(!isHidden);
        ASSERT_TRUE(await({"Playing"}));
        EXPECT_EQ(journal->count("video"), isHidden) << "of the play before";
        player->enableVideoRender(true);
        ASSERT_TRUE(await({"video true"}));
        player->stop();
    }
}

TEST_F(Play, ReportsTheCroppedSize) {
    player->setVideoCropArea({0, 0, 0.5f, 0.5f}, OrvaneCropTypeVideo);
    playSample();
    ASSERT_TRUE(await({"size 320 180"}));
    player->setVideoCropArea({0, 0, 0.5f, 1}, OrvaneCropTypeComposer);
    EXPECT_TRUE(await({"size 160 180"}));
    EXPECT_EQ(player->getIntProperty("prefix.SarnexKeyGetVideoWidth", 0), 640);
}

TEST_F(Play, HandsPicturesOnlyToTheObserverThatIsSet) {
    const auto awaitPictures = [this] {
        const auto lastShownMs = [this] {
            int64_t timeMs = 0;
            onPlayerThread([&](PlayerContext& p) {
                timeMs = p.mediaPlayer->getLongOption(module::MEDIA_PLAYER_OPTION_LAST_VIDEO_RENDER_TIME, 0);
            });
            return timeMs;
        };
        const int64_t beganMs = lastShownMs();
        return eventually([&] { return lastShownMs() > beganMs + 500; });
    };
    playSample();
    ASSERT_TRUE(await({"picture"}));
    player->setObserver(nullptr);
    settle();
    const int before = journal->pictures;
    ASSERT_TRUE(awaitPictures());
    EXPECT_LE(journal->pictures, before + 1);  // one was in hand

    // Also after a connection that nobody has watched.
    origin.dropClients();
    ASSERT_TRUE(origin.awaitRequests(2));
    const auto second = std::make_shared<Journal>();
    player->setObserver(newObserver(second));
    ASSERT_TRUE(await({"deleted"}));
    EXPECT_TRUE(second->await({"picture", "picture"}));
    player->setObserver(newObserver(journal));
    EXPECT_TRUE(second->await({"deleted"}));
    EXPECT_TRUE(await({"picture"}));
}

TEST_F(Play, OwnsEachObserverOnce) {
    settle();
    release();
    // Without the pool, and with the components made on the player's thread.
    Orvane::setGlobalSettingsBundle(new module::TestSettingBundle(
        {{"live_enable_player_async_init", "1"}, {"live_enable_use_cpp_looper_pools", "0"}}));
    player = Orvane::create();
    EXPECT_EQ(player->getIntProperty("SarnexKeyGetOrvaneId", 0), player->getPlayerId());
    OrvaneObserver* observer = newObserver(journal);
    for (OrvaneObserver* next : {observer, observer, static_cast<OrvaneObserver*>(nullptr), observer})
        player->setObserver(next);
    settle();
    EXPECT_THAT(journal->lines(), ElementsAre("Idle", "deleted", "Idle", "Idle", "Idle"));

    player->setObserver(newObserver(journal));  // is deleted, whether the call still runs or not
    Orvane::release(player);
    EXPECT_TRUE(await({"deleted", "deleted"}));
    Orvane::setGlobalSettingsBundle(nullptr);
}

TEST_F(Play, WorksInAForkedChildOfAProcessThatHasPlayed) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "it allows such a child no threads";
#endif
    playSample();
    ASSERT_TRUE(await({"picture"}));
    release();
    // Keeps the player's thread for the next one.
    ASSERT_TRUE(eventually([] { return base::TesselCppLooperPools::getInstance().size() > 0; }));
    const pid_t child = fork();
    if (child == 0) {
        alarm(60);
        player = Orvane::create();
        player->setObserver(newObserver(journal));
        playSample();
        _exit(await({"video true"}) ? 0 : 1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST_F(Play, LetsTheProcessEndWhileItPlays) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(
        {
            playSample();
            std::exit(await({"picture", "picture"}) ? 0 : 1);
        },
        ExitedWithCode(0), "");
}

TEST(StreamPath, NamesApplicationIdAndSuffix) {
    const std::pair<std::string, const char*> cases[] = {
        {"http://h/live/stream-123_sd.flv?a=b", "live 123 sd"},
        {"https://h:1/a/b/stream-x/stream-7.flv", "a 7 "},
        {"http://h/live/abc.flv", "  "},
        {"http://h/stream-1.flv", "  "},
        {"http://h/a/" + std::string(100000, 's') + "stream-1_", "a 1 "},
    };
    for (const auto& [url, expected] : cases) {
        const StreamPath path = StreamPath::of(url);
        EXPECT_EQ(path.app + ' ' + path.id + ' ' + path.suffix, expected);
    }
}

}  // namespace
}  // namespace tesselplayer::orvane
