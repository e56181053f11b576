// What can be done to a playing pipeline without the facade having a call for it.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "engine/player/core/QxPlayer.h"
#include "engine/player/subtitle/SubFormater.h"
#include "runtime/engine/AVCtlPack.h"
#include "tests/support/LiveOrigin.h"

namespace com::zq::qxm::player {
namespace {

// Each test drives a real player from the test's own thread while the player works on its loop.
// What the callbacks bring is kept under mMutex, and the tests poll for it. A result that doesn't
// come shows as a test that doesn't end, not as a failed expectation.
class PipelineEdits : public testing::Test, public AVSubtitleCallback {
protected:
    // Its destructor fulfils the promise, which tells the fixture that the last reference to the
    // host is gone and no callback can come any more.
    struct Host final : AVOsWrapper {
        explicit Host(PipelineEdits& owner) : test(owner) {
            notifyCallback = [](AVOsWrapper* self, int32_t what, int32_t code, int32_t, const char*) {
                static_cast<Host*>(self)->test.onNotice(what, code);
            };
        }
        ~Host() override { ended.set_value(); }
        PipelineEdits& test;
        std::promise<void> ended;
    };

    // The local reference goes when the constructor ends. The fixture must not keep one of its
    // own, or the wait in the destructor would never finish.
    PipelineEdits() {
        const auto host = plinthkit::makeRef<Host>(*this);
        mEnded = host->ended.get_future();
        player = QxPlayer::create(host, nullptr, nullptr);
        player->setIntValue(option::kTargetVoiceType, node::kDummyVoice);
    }
    // The order matters: the release lets the loop end, the reset drops the fixture's reference,
    // and only then can the host go. Waiting for that keeps mMutex and mCodes alive for notices
    // that are still under way.
    ~PipelineEdits() override {
        player->release_l(false);
        player.reset();
        mEnded.wait();
    }

    // Returns once the sound has started to render, so a file used here needs an audio track.
    void play(const char* path) {
        player->setDataSource(path);
        player->prepareWithLoader({});
        player->start_l(false);
        await([&] { return player->getIntValue(streamKey(key::kRenderStarted, AVSource::kAudio), 0); });
    }
    // Looks every 5 ms and has no time limit.
    template <class Condition>
    static void await(Condition condition) {
        while (!condition()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // From a position of 1000 it waits for 1401 or more. That much new sound shows that the
    // pipeline still runs after an edit.
    void awaitMoreSound() {
        const int64_t pts = player->getInt64Value(key::kAudioPts, 0);
        await([&] { return player->getInt64Value(key::kAudioPts, 0) > pts + 400; });
    }
    // The default is a value no real output delay would have, so getting it back means that no
    // graph has answered.
    bool hasAudioGraph() { return player->getIntValue(key::kAudioGraphOutputMs, INT32_MIN) != INT32_MIN; }
    void setText(uint32_t key, const std::string& text) {
        player->setFloatValue(key, text.data(), text.size());
    }
    bool hasShown(const std::string& text) {
        std::lock_guard lock(mMutex);
        return mShown == text;
    }

    // Asks contains() first, because operator[] alone would enter a 0 for a notice that never
    // came.
    std::optional<int32_t> codeOf(int32_t notice) {
        std::lock_guard lock(mMutex);
        return mCodes.contains(notice) ? std::optional(mCodes[notice]) : std::nullopt;
    }
    void post(Operation operation, AVBuffer* payload = nullptr) {
        // Operations are handled before the check for stale messages, and notify() exempts an id
        // of -1 from its own, so this works in any life of the player.
        AVMessage message{.lifeId = -1,
                          .what = MessageKind::kLoopBack,
                          .code = static_cast<int32_t>(operation),
                          .payload = payload};
        refValue<AVHandler>(*player, key::kHandler)->postMessage(&message, 0);
    }
    PipelineNodes& nodes() {
        struct Access : AVPlayerWraper {
            using AVPlayerWraper::mNodes;
        };
        // The using-declaration makes the protected member nameable, and the pointer formed from
        // it is one to a member of the base, so it can be applied to a player that is no Access.
        return *player.*&Access::mNodes;
    }

    Strong<QxPlayer> player;
    std::function<void()> onOpened;  // on the loop, before any node but the formater has been made

private:
    void onNotice(int32_t what, int32_t code) {
        // The hook runs before the lock is taken. It may therefore take its time or cause another
        // notice without blocking on mMutex.
        if (what == notice::kPlayerOpened && onOpened) onOpened();
        std::lock_guard lock(mMutex);
        mCodes[what] = code;
    }
    // Only the latest text is kept, so a test must wait for one text before it causes the next.
    void onRender(int32_t, const Subtitle& subtitle) override {
        std::lock_guard lock(mMutex);
        mShown = subtitle.text;
    }
    void onSwitchCompleted(int32_t, int32_t) override {}
    void onLoadFinished(int32_t, int64_t) override {}
    void onLoadEnd(int32_t) override {}

    std::future<void> mEnded;
    std::mutex mMutex;
    std::string mShown;
    std::map<int32_t, int32_t> mCodes;  // the last of each notice
};

TEST_F(PipelineEdits, TheAudioGraphLeavesAndComesBack) {
    play(TEST_DATA_DIR "/tone_16_bit.mov");
    ASSERT_TRUE(hasAudioGraph());
    // The first round takes the graph out and the second, with 0, puts it back. Each waits for the
    // change and then for sound that has gone through the new links.
    for (const bool remove : {true, false}) {
        player->setIntValue(key::kEditAudioGraph, remove);
        await([&] { return hasAudioGraph() != remove; });
        awaitMoreSound();
    }
}

TEST_F(PipelineEdits, TheAudioGraphStaysWhereTheSoundNeedsIt) {
    play(TEST_MEDIA_DIR "/audio_only.flv");
    player->setIntValue(key::kEditAudioGraph, 1);
    // The request is carried out on the loop, so the test lets playing go on for a while before it
    // looks. Looking at once would pass even if the graph were about to go.
    awaitMoreSound();
    EXPECT_TRUE(hasAudioGraph());
}

TEST_F(PipelineEdits, AnEndThatASeekBringsIsNotLostWhileTheLoopIsSlow) {
    // It hears of the seek after the formater and before the outlets, and holds the loop up meanwhile.
    struct SlowNode final : AVNode {
        using AVNode::AVNode;
        int process() override { return 0; }
        int32_t write(AVBuffer* buffer) override {
            if (packCode(*buffer) == pack::kSeek) std::this_thread::sleep_for(std::chrono::seconds(1));
            return 0;
        }
    };
    // Nodes are kept in the order in which they are made. Adding this one on the opening notice
    // therefore places it between the formater and the outlets, and does so on the loop, where
    // adding is allowed.
    onOpened = [&] {
        const NodeContext context{.owner = player.get(), .panel = plinthkit::RefPtr(&player->panel())};
        nodes().add(makeStrong<SlowNode>(node::kReserved, AVSource::kOutlet, "Slow", context));
    };
    play(TEST_MEDIA_DIR "/h264_aac.flv");
    // The target lies far past the end of the file, so the seek itself brings the end.
    player->seek_l(INT32_MAX, 0);
    await([&] { return codeOf(notice::kPlayCompleted); });
}

TEST_F(PipelineEdits, ACommandForThePicturesIsReportedWhenTheirOutletHasTakenIt) {
    constexpr int32_t kPictureOnly = 3;
    play(TEST_MEDIA_DIR "/h264_aac.flv");
    player->setIntValue(key::kHostFrameSink, kPictureOnly);
    // The notice carries the command as its code, so a 3 shows that it answers this command and no
    // other.
    await([&] { return codeOf(notice::kOutletsAcknowledged) == kPictureOnly; });
}

TEST_F(PipelineEdits, ARefusedSwitchOfStreamsLeavesThePlayAlone) {
    play(TEST_MEDIA_DIR "/audio_only.flv");
    // The pack has no fourth value, which reads as 0. As 500000 & 0 is 0 and not -1, the request
    // passes the guard in handleOperations() and does reach the switch.
    post(Operation::kSwitchStream, new AVCtlPack1(pack::kSwitchStream, key::kOperationValue1, 500000));
    awaitMoreSound();
    EXPECT_EQ(codeOf(notice::kError), std::nullopt);
}

TEST_F(PipelineEdits, AResetPlayerPlaysAnotherStream) {
    player->setLooping_l(true);
    play(TEST_MEDIA_DIR "/audio_only.flv");
    post(Operation::kReset);
    await([&] { return player->getState() == QxPlayer::kClosed; });
    player->close_l(false);  // returns when the loop has got past the reset
    // The default of -1 tells a loop flag that was cleared from one that nobody knows.
    EXPECT_EQ(player->getIntValue(key::kLooping, -1), 0);
    play(TEST_MEDIA_DIR "/h264_aac.flv");
    await([&] { return codeOf(notice::kVideoRenderStart); });
}

TEST_F(PipelineEdits, SubtitlesJoinOnceItIsPreparedAndMoreCanBeAdded) {
    test::LiveOrigin origin;
    // Puts the file on the server and returns its entry for the list. The text serves as file name
    // and as caption, so what is shown tells which track it came from.
    const auto track = [&](int id, const std::string& text) {
        origin.addFile(text + ".srt", "1\n00:00:00,100 --> 00:01:00,000\n" + text + "\n");
        return R"({"sub_id":)" + std::to_string(id) + R"(,"format":"text","url":")" +
               origin.url("/file/" + text + ".srt") + "\"}";
    };
    player->setPtrValue(key::kSubtitleCallback, static_cast<AVSubtitleCallback*>(this));
    player->setIntValue(key::kSubtitleEnabled, 1);
    player->setIntValue(key::kSubtitleId, 1);
    setText(key::kSubtitlePath, R"({"list":[)" + track(1, "Hello") + "]}");
    play(TEST_MEDIA_DIR "/audio_only.flv");
    await([&] { return hasShown("Hello"); });

    setText(key::kAdditionalSubtitle, track(2, "Hallo"));
    await([&] { return hasShown("Hallo"); });
}

TEST_F(PipelineEdits, SubtitlesFollowSeeksInAPause) {
    test::LiveOrigin origin;
    origin.addFile("a.srt",
                   "1\n00:00:00,000 --> 00:00:03,000\nEarly\n\n2\n00:00:03,000 --> 00:01:00,000\nLate\n");
    player->setPtrValue(key::kSubtitleCallback, static_cast<AVSubtitleCallback*>(this));
    player->setIntValue(key::kSubtitleEnabled, 1);
    // Early covers 0 to 3 s and Late 3 to 60 s, so 5000 falls into Late and 1000 into Early. From
    // the second seek on, each wait begins with the other text on show, and in a pause only the
    // seek can change it.
    setText(key::kSubtitlePath,
            R"({"list":[{"sub_id":1,"format":"text","url":")" + origin.url("/file/a.srt") + "\"}]}");
    play(TEST_MEDIA_DIR "/audio_only.flv");
    player->pause_l(false);
    for (int round = 0; round < 10; ++round) {
        player->seek_l(5000, 0);
        await([&] { return hasShown("Late"); });
        player->seek_l(1000, 0);
        await([&] { return hasShown("Early"); });
    }
}

}  // namespace
}  // namespace com::zq::qxm::player
