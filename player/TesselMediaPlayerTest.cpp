// The media player with the real engine, its stop manager and its frame observer.
#include "player/TesselMediaPlayer.h"

#include <gmock/gmock.h>

#include <future>

#include "api/include/OrvaneFrames.h"
#include "api/include/OrvaneObserver.h"
#include "module/config/TesselOptionKeys.h"
#include "player/TesselMediaPlayerStopManager.h"
#include "player/TesselVideoRender.h"
#include "runtime/engine/numbers/Notice.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TestConfig.h"

namespace tesselplayer::module {
namespace {

namespace notice = com::zq::qxm::notice;
using namespace orvane;
using std::to_string;
using testing::ElementsAre;

// The fixture is both the listener of the media player and the owner of the stop manager. Each
// callback becomes one word in a list, which the tests wait on or compare as a whole.
class MediaPlayer : public testing::Test,
                    protected TestConfig,
                    TesselMediaPlayer::Callback,
                    TesselMediaPlayer::StopCallback {
protected:
    MediaPlayer() {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        replacePlayer();
    }

    ~MediaPlayer() override {
        // The order matters: the stop runs on the player's thread, the wait off it because
        // releases arrive there, and the handler closes last. A limit of 0 means no limit, so a
        // release that could not get through would hang the test here.
        onPlayerThread([&] { stop(); });
        EXPECT_TRUE(mStopManager->waitAllMediaPlayerStopedWithTimeoutMs(0));
        onPlayerThread([&] { handler->close(); });
    }

    void replacePlayer() {
        // The successor copies from the old player before the assignment lets go of it. On the
        // first call mPlayer is null and there is nothing to copy.
        mPlayer = std::make_shared<TesselMediaPlayer>(mPlayer.get());
        mPlayer->addCallback(mBinder);
        mPlayer->setStopCallback(mStopManager);
        config.getVideoRender()->updatePlayer(mPlayer);
    }

    void play(const std::string& path) {
        onPlayerThread([&] {
            config.getVideoRender()->prepareWindow();
            mPlayer->setDataSource(mOrigin.url(path), {{"X-A", "1"}});
            EXPECT_EQ(mPlayer->start(handler, &options), 0);
            EXPECT_EQ(mPlayer->start(handler, &options), -1);
        });
    }

    // A test may have stopped the player already. The destructor then calls this again, and the
    // answer that there is nothing to stop is ignored.
    void stop() {
        mPlayer->stop();
        config.getVideoRender()->onStop(true);
    }

    // Waits without a limit and leaves the word in the list, so a word heard earlier ends the wait
    // at once.
    void await(const std::string& word) {
        std::unique_lock lock(mMutex);
        mChanged.wait(lock, [&] { return std::ranges::count(mHeard, word) > 0; });
    }

    std::vector<std::string> take() {
        std::lock_guard lock(mMutex);
        // Emptying the list makes the next comparison see only what was heard since.
        return std::exchange(mHeard, {});
    }

    void note(const std::string& word) {
        std::lock_guard lock(mMutex);
        mHeard.push_back(word);
        mChanged.notify_all();
    }

    void onPrepared(TesselMediaPlayer*) override { note("prepared"); }
    void onCompleted(TesselMediaPlayer*) override { note("completed"); }
    void onAudioInterrupted(TesselMediaPlayer*, int32_t type, int32_t action) override {
        note("voice " + to_string(type) + " " + to_string(action));
    }
    void onVideoSizeChanged(TesselMediaPlayer*, int32_t width, int32_t height) override {
        note(to_string(width) + "x" + to_string(height));
    }
    void onInfo(TesselMediaPlayer*, int32_t what, int64_t) override { note("info " + to_string(what)); }
    void onExternInfo(TesselMediaPlayer*, int32_t, int64_t, const std::string& info) override {
        note("text " + info);
    }
    void onError(TesselMediaPlayer*, int64_t code, int64_t) override { note("error " + to_string(code)); }
    void onMediaPlayerRelease(TesselMediaPlayer*) override { note("released"); }

    test::LiveOrigin mOrigin;
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<std::string> mHeard;
    // The base is private, so the cast has to happen here inside the class; make_shared could not
    // convert the pointer itself. The same goes for the stop manager below.
    const TesselMediaPlayer::CallbackList::Binder mBinder =
        std::make_shared<base::TesselCallbackBinder<TesselMediaPlayer::Callback>>(
            static_cast<TesselMediaPlayer::Callback*>(this));
    const std::shared_ptr<TesselMediaPlayerStopManager> mStopManager =
        std::make_shared<TesselMediaPlayerStopManager>(0, static_cast<StopCallback*>(this));
    std::shared_ptr<TesselMediaPlayer> mPlayer;
};

TEST_F(MediaPlayer, PlaysAndOutlivesItsStopUntilTheEngineIsGone) {
    EXPECT_EQ(mPlayer->stop(), TesselMediaPlayer::kNothingToStop);
    EXPECT_EQ(mPlayer->start(handler, &options), -1);  // no address
    EXPECT_TRUE(mPlayer->setIntOption(MEDIA_PLAYER_OPTION_DROP_FRAME_RATE, 1));
    EXPECT_FALSE(mPlayer->setIntOption(MEDIA_PLAYER_OPTION_HURRY_TYPE, 1));
    // Before a start there is no query to read, so the default comes back. A byte count is never
    // -7, which makes the default easy to tell from a real answer.
    EXPECT_EQ(mPlayer->getLongOption(MEDIA_PLAYER_OPTION_MEDIA_DOWNLOAD_BYTES, -7), -7);
    mPlayer->setVolume(0.25f);

    play("/live/h264_aac.flv?a=b c");
    await("prepared");
    await("info 7");
    EXPECT_TRUE(mPlayer->isPlaying());
    EXPECT_GT(mPlayer->getLongOption(MEDIA_PLAYER_OPTION_MEDIA_DOWNLOAD_BYTES, -7), 0);
    // Only the space is escaped, to %20; the question mark and the equals sign keep their meaning.
    EXPECT_EQ(mOrigin.requests().at(0).target, "/live/h264_aac.flv?a=b%20c");
    EXPECT_EQ(mOrigin.requests().at(0).headers["x-a"], "1");

    // A weak pointer watches the first player without keeping it alive.
    const std::weak_ptr<TesselMediaPlayer> first = mPlayer;
    onPlayerThread([&] {
        stop();
        replacePlayer();
        // mPlayer already points to the successor, so the first one lives on through the stop
        // manager's list.
        EXPECT_FALSE(first.expired());
    });
    await("released");
    // The word is noted before the manager drops the player from its list. Checking on the
    // player's thread puts this after the whole release call.
    onPlayerThread([&] { EXPECT_TRUE(first.expired()); });
    EXPECT_EQ(mPlayer->getVolume(), 0.25f);
}

TEST_F(MediaPlayer, TurnsNotificationsIntoCallbacksUntilItIsStopped) {
    mOrigin.setAnswer("/", {.staysOpen = true});
    play("/silent");
    onPlayerThread([&] {
        const auto notify = [&](int32_t what, int64_t code = 0) { mPlayer->onNotify(what, code, "t"); };
        // Drops what the real start has reported so far. The block occupies the player's thread,
        // so the engine's own notifications can't mix with those made here.
        take();
        notify(notice::kPrepared);
        notify(notice::kPrepared);
        // The height sits in the upper 16 bits and the width in the lower: 720 * 65536 + 1280 is
        // heard as 1280x720.
        notify(notice::kVideoSizeChanged, 720 << 16 | 1280);
        // Packed the same way, with the action above the type, so this is type 1 and action 2.
        notify(notice::kVoiceEvent, 2 << 16 | 1);
        notify(notice::kSei);
        notify(notice::kSeekComplete);
        notify(notice::kCompletedWithError, -5);
        notify(notice::kCompletedWithError, -5);
        // Eight notifications give six words: the second prepared and the finished seek are
        // silent, and the two failed ends together give one error and one completion.
        EXPECT_THAT(take(),
                    ElementsAre("prepared", "1280x720", "voice 1 2", "text t", "error -5", "completed"));

        stop();
        for (const int32_t what :
             {notice::kVideoRenderStart, notice::kBufferingStart, notice::kError, notice::kPlayerStopped})
            notify(what);
        // Of the four notifications after the stop, only kPlayerStopped gets through.
        EXPECT_THAT(take(), ElementsAre("info 79"));
        EXPECT_TRUE(mPlayer->isIdle());
    });
}

TEST_F(MediaPlayer, AWaitForARunningEngineEndsAndCutsItOff) {
    play("/live/h264_aac.flv");
    // Nothing has stopped the engine, so one millisecond runs out. The time-out takes the manager
    // away from the player, which then expects no release.
    EXPECT_FALSE(mStopManager->waitAllMediaPlayerStopedWithTimeoutMs(1));
    EXPECT_FALSE(mPlayer->expectsRelease());
    // Without the manager the release would go unheard, and the unlimited wait in the destructor
    // would never end.
    mPlayer->setStopCallback(mStopManager);
}

TEST_F(MediaPlayer, StopsWhileTheFrameObserverWaitsForThePlayersThread) {
    struct Observer : OrvaneObserver {
        void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame& frame) override { onFrame(frame); }
        std::function<void(const OrvaneVideoFrame&)> onFrame;
    };
    const auto observer = std::make_shared<Observer>();
    std::atomic<int32_t> frames = 0;
    observer->onFrame = [&](const OrvaneVideoFrame& frame) {
        EXPECT_EQ(frame.width, 640);
        EXPECT_EQ(frame.bufferLength, uint64_t(frame.stride) * frame.height);
        // At four bytes a pixel this is the alpha of the first pixel in the last row, so it also
        // shows that the picture is filled down to the end.
        EXPECT_EQ(frame.buffer[frame.stride * (frame.height - 1) + 3], 255);
        // The frame's thread stands still here until the stop has run on the player's thread. A
        // stop that waited for the frame's thread would deadlock.
        if (++frames == 3) onPlayerThread([&] { stop(); });
    };
    TesselVideoRender& render = *config.getVideoRender();
    render.enableVideoFrameObserver(observer, true, OrvanePixelFormatI420, OrvaneVideoBufferTypeByteArray);
    // With I420 no window gets ready; the next call replaces the format with one that works.
    EXPECT_FALSE(render.prepareWindow());
    render.enableVideoFrameObserver(observer, true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);

    play("/live/h264_aac.flv");
    // The observer's lambda refers to the local counter, so the engine has to be gone before the
    // test returns.
    await("released");
    EXPECT_EQ(frames, 3);
}

}  // namespace
}  // namespace tesselplayer::module
