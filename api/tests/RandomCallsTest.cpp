// Any call, at any time, from any thread and from inside notices, while the server misbehaves.
#include <random>
#include <thread>

#include "api/tests/TestHost.h"
#include "tests/support/TestDisplay.h"

namespace tesselplayer::orvane {
namespace {

using Random = std::minstd_rand;
using Call = std::function<void(Orvane&, Random&)>;

// Draws calls from one table and fires them at players from several threads, from inside notices
// and from inside a frame, while the test origin drops, refuses or garbles its answers. The first
// test runs through the whole table in order within one frame. The second mixes random calls,
// short-lived guest players and server faults, then heals the server and proves that the same
// player still stops, plays and gets deleted.
class RandomCalls : public PlayerTest {
protected:
    static constexpr int kThreads = 3;
    static constexpr int kCallsOfThread = 120;
    static constexpr int kLongestPauseMs = 50;

    static bool toss(Random& random) { return random() % 2 == 0; }
    static void rest(Random& random) {
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % kLongestPauseMs));
    }
    // The table never changes after construction, so the threads share it. Each caller brings its
    // own generator, because one generator must not be drawn from by two threads at once.
    void callAny(Orvane& target, Random& random) const { mCalls[random() % mCalls.size()](target, random); }

    // One of eight entries is picked, and two of them heal, so about every fourth turn gives the
    // players a working server again.
    void misbehave(Random& random) {
        const std::function<void()> faults[] = {
            [&] { origin.dropClients(); },
            [&] { origin.endClients(); },
            [&] { origin.silenceClients(); },
            [&] { origin.sendGarbage(); },
            [&] { origin.setRefusing(toss(random)); },
            [&] {
                // Unlike a dropped connection, this answer stays in force for later requests until
                // heal() clears it.
                origin.setAnswer(toss(random) ? "/main" : "/backup", {.status = toss(random) ? 404 : 500});
            },
            [&] { heal(); },
            [&] { heal(); },
        };
        faults[random() % std::size(faults)]();
    }

    void heal() {
        origin.setRefusing(false);
        origin.clearAnswers();
    }

    // A third player, which lives for a few calls only.
    void comeAndGo(Random& random) const {
        // The guest has its own journal, so its "deleted" can't be mistaken for another player's.
        // It gets 0 to 7 random calls, and its release must complete from whatever state they
        // leave.
        Orvane* guest = Orvane::create();
        const auto notices = std::make_shared<Journal>();
        guest->setObserver(newObserver(notices));
        guest->prepare(mDescription.c_str(), OrvaneResolutionSD, nullptr);
        guest->play();
        for (auto calls = random() % 8; calls > 0; --calls, rest(random)) callAny(*guest, random);
        Orvane::release(guest);
        EXPECT_TRUE(notices->await({"deleted"}));
    }

    const test::TestWindow mWindow{320, 180};
    const std::string mDescription = describe({"origin", "hd", "sd", "ao"});
    // play() is listed three times to outweigh pause() and stop(); otherwise the players would
    // stand still for much of the test.
    const std::vector<Call> mCalls = {
        [](Orvane& p, Random&) { p.play(); },
        [](Orvane& p, Random&) { p.play(); },
        [](Orvane& p, Random&) { p.play(); },
        [](Orvane& p, Random&) { p.pause(); },
        [](Orvane& p, Random&) { p.stop(); },
        [this](Orvane& p, Random& r) { p.setSurface(toss(r) ? mWindow.handle() : nullptr); },
        [](Orvane& p, Random& r) { p.setMute(toss(r)); },
        [](Orvane& p, Random& r) { p.setPlayerVolume(toss(r) ? 0.5f : 2); },
        [](Orvane& p, Random& r) { p.enableVideoRender(toss(r)); },
        [](Orvane& p, Random& r) {
            p.setVideoCropArea({0, 0, 0.5f, 0.5f}, toss(r));
        },
        [](Orvane& p, Random& r) { p.setProperty("SarnexKeySetBackgroundStatus", int32_t{toss(r)}); },
        [](Orvane& p, Random& r) { toss(r) ? p.startMuteIssueMonitoring(1) : p.stopMuteIssueMonitoring(); },
        [](Orvane& p, Random& r) {
            p.enableAudioFrameObserver(toss(r), toss(r), OrvaneAudioBufferTypeByteArray);
        },
        [](Orvane& p, Random& r) {
            p.enableVideoFrameObserver(toss(r), OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
        },
        [](Orvane& p, Random&) {
            p.updateVideoEffect(OrvaneVideoEffectTypePanorama, new OrvaneEffectParamsPanorama);
        },
        [](Orvane& p, Random& r) {
            // This gives 0 to 8, while the description offers only four qualities, so switches to
            // a missing one are tried as well.
            p.switchResolution(static_cast<OrvaneResolution>(r() % 9), OrvaneResolutionSwitchMethodReplay);
        },
        [this](Orvane& p, Random&) { p.setConfig(config); },
        [this](Orvane& p, Random&) {
            p.setPlayUrl(origin.url("/live/hevc_aac_extended_header.flv").c_str());
        },
        [this](Orvane& p, Random&) {
            p.prepare(mDescription.c_str(), OrvaneResolutionHD, R"({"PreIOEnable": 1})");
        },
        [this](Orvane& p, Random& r) { p.setStreamDataInfo(toss(r) ? mDescription.c_str() : "{", toss(r)); },
        [this](Orvane& p, Random&) {
            const Json message =
                Json().put("command", "pull_restart").put("params", Json().put("stream_data", mDescription));
            // The message is kept in a local because the pointer from c_str() is valid only as
            // long as its text lives.
            p.setPullControlMessageInfo(message.toString().c_str());
        },
        [](Orvane& p, Random&) {
            // The answers are thrown away; what counts is that asking works in any state.
            for (const char* key :
                 {"SarnexKeyGetVoiceDB", "SarnexKeyGetSupportTimeShift", "SarnexKeyGetVRVideoFovType"})
                p.getIntProperty(key, 0);
            p.isVideoEffectUsed(OrvaneVideoEffectTypePanorama);
            p.switchToCellularNetwork(0, nullptr);
        },
        [](Orvane& p, Random&) {
            for (const char* key :
                 {"SarnexKeyGetDebugInfoItems", "SarnexKeyGetDebugInfoRoutinePlaying",
                  "SarnexKeyGetDebugInfoRealTimeStall", "SarnexKeyGetDebugInfoRealTimeFirstFrame",
                  "SarnexKeyGetHardwareBufferOptInfo", "SarnexKeyGetStreamBaseInfo"}) {
                // The caller owns the returned text and has to free it. With a null fallback there
                // may be no text, which free() accepts.
                std::free(p.getStringProperty(key, nullptr));
            }
        },
    };
};

TEST_F(RandomCalls, AllWorkFromInsideAFrame) {
    journal->on("picture", [this, isFirst = std::make_shared<std::atomic<bool>>(true)](Orvane*) {
        // The calls below bring new pictures, which would start the whole run again from inside
        // itself. Only the first caller of exchange() gets true. The flag is shared because an
        // atomic can't be copied along with the handler.
        if (!isFirst->exchange(false)) return;
        // From here on the handler sits in a frame of an engine that has already been replaced,
        // the hardest place to call from.
        player->switchResolution(OrvaneResolutionSD, OrvaneResolutionSwitchMethodReplay);
        settle();  // the next engine has taken over this window
        Random random;
        for (const Call& call : mCalls) {
            call(*player, random);
            settle();
        }
        // This line is written only when every call has returned, so a call that blocks makes the
        // wait below fail.
        journal->add(nullptr, "all called");
    });
    playDescription(mDescription);
    EXPECT_TRUE(await({"all called"}));
    release();
}

TEST_F(RandomCalls, LeaveAPlayerThatStillPlays) {
    const auto seed = testing::UnitTest::GetInstance()->random_seed();
    // A failure prints the seed, which repeats the drawn numbers but not the timing of the
    // threads.
    SCOPED_TRACE("--gtest_random_seed=" + std::to_string(seed));
    config.retryIntervalTimeMs = 50;
    config.enableSei = config.enableStatisticsCallback = true;

    // Few enough of the notices lead to a call that calls and notices don't feed each other for ever.
    const auto isWild = std::make_shared<std::atomic<bool>>(true);
    journal->on("", [this, isWild, seed, target = player](Orvane*) {
        // Notices can come on several threads, so each gets its own generator. At one call per
        // eight notices, the chain dies out as long as a call causes fewer than eight on average.
        thread_local Random random(seed);
        if (*isWild && random() % 8 == 0) callAny(*target, random);
    });
    playDescription(mDescription);

    std::vector<std::thread> callers;
    std::atomic<int> running = kThreads;
    for (int i = 1; i <= kThreads; ++i) {
        // Multiplying by the thread count keeps the generators of neighbouring seeds apart: seed 2
        // gives 7, 8 and 9, seed 3 gives 10, 11 and 12.
        callers.emplace_back([&, random = Random(seed * kThreads + i)]() mutable {
            for (int call = 0; call < kCallsOfThread; ++call, rest(random)) callAny(*player, random);
            --running;
        });
    }
    // Guests and faults alternate on this thread until the last caller has counted itself out.
    for (Random random(seed); running > 0; misbehave(random)) comeAndGo(random);
    for (std::thread& caller : callers) caller.join();
    *isWild = false;

    // The order matters: callers are joined and notices make no new calls, so once the server is
    // healed and pending work has settled, nothing can undo the stop.
    heal();
    settle();
    player->stop();
    const auto calm = std::make_shared<Journal>();
    // A fresh journal makes sure that the notices awaited below come from this last play and not
    // from the wild part.
    player->setObserver(newObserver(calm));
    // The random calls may have left frames or rendering switched off, and without them neither
    // "picture" nor "video true" would come.
    player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
    player->enableVideoRender(true);
    settle();
    // After the stop no connection may remain, neither from a replaced engine nor from a guest.
    EXPECT_TRUE(origin.awaitNoClients());
    config.retryIntervalTimeMs = OrvaneConfiguration().retryIntervalTimeMs;
    playSample();
    EXPECT_TRUE(calm->await({"Playing", "video true", "picture"}));
    Orvane::release(player);
    EXPECT_TRUE(calm->await({"Stopped", "deleted"}));
}

}  // namespace
}  // namespace tesselplayer::orvane
