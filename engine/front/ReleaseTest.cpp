// A player always ends, and leaves nothing behind.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "engine/front/TestPlay.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/StuckResolver.h"
#include "tests/support/TemporaryFolder.h"

namespace nimbrel::qxplayer {
namespace {

using namespace notice;

// The threads of a player carry its id in their names.
int countThreadsOf(int32_t playerId) {
    // A thread can end while the folder is being read. Its file then doesn't open, the name stays
    // empty and it isn't counted.
    int count = 0;
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string name;
        std::getline(std::ifstream(task.path() / "comm"), name);
        // The dash keeps ids apart: for player 2 the suffix is "-L2", which a name ending in
        // "-L12" doesn't have.
        count += name.ends_with("-L" + std::to_string(playerId));
    }
    return count;
}

TEST(Release, EndsThePlayAndLeavesTheMetrics) {
    TestPlay play(mediaPath("h264_aac.flv"), liveOptions());
    ASSERT_TRUE(play.start().await(kAudioRenderStart));
    // Shows that the count finds this player's threads at all; otherwise the zero at the end of
    // the test would prove nothing.
    EXPECT_GE(countThreadsOf(play->getPlayerId()), 5);
    for (const int number : {SIGINT, SIGTERM}) {
        struct sigaction action;
        sigaction(number, nullptr, &action);
        EXPECT_EQ(action.sa_handler, SIG_DFL) << "the host's signals are its own";
    }
    play->release();
    // A second release must change nothing: the stop is still reported once, and the destructor of
    // TestPlay, which releases a third time, still expects a single onReleased.
    play->release();
    ASSERT_TRUE(play.awaitReleased());

    const TestPlay::Record record = play.record();
    EXPECT_EQ(record.count(kPlayerStopped), 1u);
    EXPECT_EQ(record.lastQuery->getIntMetric(IntMetricKey(option::kDuration), 0), 10080);
    // The metric above outlives the pipeline, but a dynamic value does not, so the query hands
    // back the fallback. It is negative to tell it from a real position.
    EXPECT_EQ(record.lastQuery->getDynamicInt64(Int64DynamicKey(option::kIsCurrentPosition), -7), -7);
    EXPECT_EQ(play->seek(0), -1);
    EXPECT_FALSE(play->isPlaying());
    // Polled, because onReleased may arrive a little before the last thread has gone.
    EXPECT_TRUE(eventually([&] { return countThreadsOf(play->getPlayerId()) == 0; }));
}

// Each case brings a fresh player into one state, and the release then has to end it from there.
// The origin is shared, so a case must leave no client behind for the next.
TEST(Release, EndsAPlayerWhateverItWaitsFor) {
    test::LiveOrigin origin;
    origin.setAnswer("/silent", {.staysOpen = true});
    const struct {
        const char* name;
        const char* path;
        std::function<void(TestPlay&)> reach;
    } cases[] = {
        {"new", "/live/h264_aac.flv", [](TestPlay&) {}},
        {"opening", "/live/h264_aac.flv", [](TestPlay& play) { play.start(); }},
        {"no answer", "/silent.flv",
         [&](TestPlay& play) {
             // Earlier cases have left their requests in the list. Taken before the start, the
             // count makes the wait end with this play's own request: after 4 old ones it waits
             // for the fifth.
             const size_t requests = origin.requests().size();
             play.start();
             origin.awaitRequests(requests + 1);
         }},
        {"prepared", "/live/h264_aac.flv",
         [](TestPlay& play) {
             play->prepare();
             play.await(kPrepared);
         }},
        {"paused", "/live/h264_aac.flv",
         [](TestPlay& play) {
             play.start().await(kAudioRenderStart);
             play->pause();
             play.await(kPaused);
         }},
        {"buffering", "/live/h264_aac.flv",
         [&](TestPlay& play) {
             play.start().await(kAudioRenderStart);
             origin.silenceClients();
             play.await(kBufferingStart);
         }},
        {"seeking", "/file/hevc_aac_fragmented.mp4",
         [](TestPlay& play) {
             play.start().await(kVideoRenderStart);
             play->seek(5000);
             play.await(kSeekStart);
         }},
        {"failed", "/file/missing.flv", [](TestPlay& play) { play.start().await(kError); }},
    };
    // No limit of the player's own is to end the wait.
    const TestOptions patient = liveOptions(
        {{option::kNetworkTimeoutMicroseconds, INT32_MAX}, {option::kBufferingTimeout, INT32_MAX}});
    // With both timeouts at INT32_MAX, a release that waited for the network would run into the
    // limit of awaitReleased and fail.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestPlay play(origin.url(c.path), patient);
        c.reach(play);
        play->release();
        ASSERT_TRUE(play.awaitReleased());
        EXPECT_TRUE(origin.awaitNoClients());
        EXPECT_TRUE(eventually([&] { return countThreadsOf(play->getPlayerId()) == 0; }));
    }
}

// The parse timeout is at its maximum, so that a release which waits for the lookup can't be
// rescued by it.
TEST(Release, DoesNotWaitForANameServer) {
    for (const char* scheme : {"http://", "rtmp://"}) {
        SCOPED_TRACE(scheme);
        const test::StuckResolver resolver;
        TestPlay play(scheme + resolver.name() + "/live/stream",
                      liveOptions({{option::kQxmpDnsParseTimeout, INT32_MAX}}));
        play.start();
        // The lookup has to be under way before the release, or the test could pass without ever
        // having been stuck.
        ASSERT_TRUE(resolver.awaitLookup());
        play->release();
        EXPECT_TRUE(play.awaitReleased());
    }
}

TEST(Release, DoesNotWaitForTheWriterOfAPipe) {
    const test::TemporaryFolder folder;
    const std::string path = folder.path() / "pipe";
    ASSERT_EQ(mkfifo(path.c_str(), S_IRUSR | S_IWUSR), 0);
    TestPlay play(path, liveOptions());
    play.start();
    int writer = -1;  // refused until there is a reader
    // Opening a pipe for writing without blocking fails as long as nobody reads it, so success
    // also tells that the player has opened its end.
    ASSERT_TRUE(eventually([&] { return (writer = open(path.c_str(), O_WRONLY | O_NONBLOCK)) >= 0; }));
    // Back to blocking: a film larger than the pipe's buffer would otherwise be written only in
    // part. Now write returns once the player has taken all but what the buffer holds.
    fcntl(writer, F_SETFL, 0);
    const std::string film = test::readFile(mediaPath("h264_aac.flv"));
    EXPECT_EQ(write(writer, film.data(), film.size()), std::ssize(film));
    EXPECT_TRUE(play.await(kVideoRenderStart));
    // The writer is still open here, so the player sees no end of file and waits for more data.
    // Closing it earlier would end that wait and with it the point of the test.
    play->release();
    EXPECT_TRUE(play.awaitReleased());
    close(writer);
}

TEST(Release, DoesNotWaitForASoundServerThatHangs) {
    const test::TemporaryFolder folder;
    // The address starts out zeroed and the copy leaves its last byte alone, so the path stays
    // terminated even if it is cut.
    sockaddr_un address{AF_UNIX, {}};
    (folder.path() / "sound").string().copy(address.sun_path, sizeof(address.sun_path) - 1);
    const int server = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    // The kernel completes connections into the backlog without an accept, so the client gets
    // through and then waits for a reply.
    ASSERT_EQ(listen(server, SOMAXCONN), 0);  // and never answers
    setenv("SDL_AUDIODRIVER", "pulseaudio", 1);
    setenv("PULSE_SERVER", ("unix:" + std::string(address.sun_path)).c_str(), 1);

    TestPlay play(mediaPath("h264_aac.flv"), liveOptions());
    play.start();
    pollfd connection{server, POLLIN, 0};
    // The listening socket turns readable when a connection is pending, which shows that the
    // player has reached the sound server before it is released.
    ASSERT_EQ(poll(&connection, 1, -1), 1);
    play->release();
    EXPECT_TRUE(play.awaitReleased());
    close(server);
    // The environment belongs to the whole process, so later tests need the driver back that
    // TestPlay.cpp has chosen.
    setenv("SDL_AUDIODRIVER", "disk", 1);
}

// The hook runs inside onNotify, so the release comes from the thread that delivers the
// notification. A release that waited there for that same thread would never return.
TEST(Release, MayComeFromInsideAnyNotification) {
    test::LiveOrigin origin;
    const TestOptions options =
        liveOptions({{option::kDecodeExternInfo, 1}, {option::kPositionUpdateInterval, 200}});
    for (const int32_t moment : {kPlayerOpened, kPrepared, kVideoSizeChanged, kDeviceOpened, kPlayerStarted,
                                 kVideoRenderStart, kAudioRenderStart, kSei, kPosition}) {
        SCOPED_TRACE(moment);
        TestPlay play(origin.url("/file/h264_sei_json.flv"), options,
                      [moment](QxFlexPlayer& player, int32_t what) {
                          if (what == moment) player.release();
                      });
        // Waits for the release alone. If the chosen notification never came, nothing would
        // release the player and this would time out.
        ASSERT_TRUE(play.start().awaitReleased());
    }
}

TEST(Release, MayRaceWithEveryOtherCall) {
    test::LiveOrigin origin;
    // Odd rounds play the live stream and even ones the file, since seeking and pausing may take
    // other paths in each.
    for (int round = 0; round < 24; ++round) {
        TestPlay play(origin.url(round % 2 ? "/live/h264_aac.flv" : "/file/hevc_aac.ts"), liveOptions());
        // Fetched before the release and used beyond it, so the query must cope with a pipeline
        // that vanishes under it.
        const QxAVQuery query = play->getQuery();
        // Both threads are declared after the play and so are stopped and joined before it is
        // destroyed. Until then they keep calling, also after the release.
        std::jthread commands([&](std::stop_token token) {
            for (int i = 0; !token.stop_requested(); ++i) {
                i % 3 ? play->play() : play->pause();
                // Every sixteenth step seeks, first to 1500 ms at step 15. The remainder keeps
                // targets below 8000, so step 95 gives 9500 and seeks to 1500 again.
                if (i % 16 == 15) play->seek(i * 100 % 8000);
                play->setMute(i % 2);
                play->setVolume(i % 10 / 10.0f);
                // Cycles through the speeds 1, 1.5 and 2.
                play->setSpeed(1 + i % 3 / 2.0f);
                play->setRadioMode(i % 7 == 6);
                i % 5 ? play.window().bindPlayer(play.player()) : play.window().unbindPlayer();
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
            }
        });
        std::jthread queries([&](std::stop_token token) {
            // Walks 200 neighbouring ids from each starting point, whether or not they name an
            // option, and pauses briefly once per walk.
            for (int i = 0; !token.stop_requested(); i = (i + 1) % 200) {
                query.getDynamicInt(IntDynamicKey(option::kAudioTrackEnableOption + i), 0);
                query.getDynamicInt(IntDynamicKey(option::kAudioDecoderDbValue + i), 0);
                query.getDynamicFloat(FloatDynamicKey(option::kGetContainerFps - i), 0);
                query.getDynamicInt64(Int64DynamicKey(option::kIsCurrentPosition + i), 0);
                query.getDynamicString(StringDynamicKey(option::kRedirectUrl + i));
                if (i == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
        // The delay grows with the square of the round, from 0 over 12.5 ms in round 5 to 264.5 ms
        // in round 23. Early rounds thus hit the opening closely and later ones reach further into
        // the play.
        std::this_thread::sleep_for(std::chrono::microseconds(round * round * 500));
        play->release();
        ASSERT_TRUE(play.awaitReleased());
    }
}

TEST(Release, IsNeverReportedOnTheCallersThread) {
    struct Listener final : NotifyListener {
        void onNotify(RefPtr<QxFlexPlayer>&, int32_t, int64_t, String&) override {}
        void onReleased(RefPtr<QxFlexPlayer>&, QxAVQuery&) override {
            // The listener is made on the test's thread, which also calls release, so its stored
            // id is the caller's.
            EXPECT_NE(std::this_thread::get_id(), caller);
            ++releases;
        }
        const std::thread::id caller = std::this_thread::get_id();
        std::atomic<int> releases = 0;
    };
    // The loop of a player that has nothing to close often ends before the call returns.
    constexpr int kRounds = 200;
    // All players share this listener and may report from different threads, hence the atomic
    // counter.
    const auto listener = makeRef<Listener>();
    for (int round = 0; round < kRounds; ++round) {
        QxOnceConfig config;
        const RefPtr<QxFlexPlayer> player = QxFlexPlayer::create(config);
        player->setListener(listener);
        player->release();
    }
    EXPECT_TRUE(eventually([&] { return listener->releases == kRounds; }));
}

TEST(Release, DroppingTheFacadeEndsThePlayerToo) {
    struct UserData final : QxUserData {
        explicit UserData(std::atomic<bool>& flag) : isReleased(flag) {}
        ~UserData() override { isReleased = true; }
        std::atomic<bool>& isReleased;
    };
    // Declared before the player, because the user data writes to it when it is deleted.
    std::atomic<bool> isReleased = false;
    test::LiveOrigin origin;
    QxOnceConfig config = makeConfig(liveOptions());
    // No TestPlay here: it would hold a reference of its own and call release itself. The player
    // takes the user data over, and its default releaseObj deletes it, which sets the flag.
    RefPtr<QxFlexPlayer> player = QxFlexPlayer::create(config, new UserData(isReleased));
    player->setDataSource(String::fromStd(origin.url("/live/h264_aac.flv")));
    player->play();
    ASSERT_TRUE(eventually([&] { return player->isPlaying(); }));
    // Drops the test's reference without a release. The flag and the closed connection show that
    // the player has still come to its end.
    player.reset();
    EXPECT_TRUE(eventually([&] { return isReleased.load(); }));
    EXPECT_TRUE(origin.awaitNoClients());
}

}  // namespace
}  // namespace nimbrel::qxplayer
