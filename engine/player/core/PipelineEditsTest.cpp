// Nodes that come and go while a pipeline plays. The facade has no call for these.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "engine/player/SubFormater.h"
#include "engine/player/core/QxPlayer.h"
#include "tests/support/LiveOrigin.h"

namespace com::zq::qxm::player {
namespace {

class PipelineEdits : public testing::Test, public AVSubtitleCallback {
protected:
    struct Host final : AVOsWrapper {
        ~Host() override { ended.set_value(); }
        std::promise<void> ended;
    };

    PipelineEdits() {
        const auto host = plinthkit::makeRef<Host>();
        mEnded = host->ended.get_future();
        player = QxPlayer::create(host, nullptr, nullptr);
        player->setIntValue(option::kTargetVoiceType, node::kDummyVoice);
    }
    ~PipelineEdits() override {
        player->release_l(false);
        player.reset();
        mEnded.wait();
    }

    void play(const char* path) {
        player->setDataSource(path);
        player->prepareWithLoader({});
        player->start_l(false);
        await([&] { return player->getIntValue(streamKey(key::kRenderStarted, AVSource::kAudio), 0); });
    }
    template <class Condition>
    static void await(Condition condition) {
        while (!condition()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    void awaitMoreSound() {
        const int64_t pts = player->getInt64Value(key::kAudioPts, 0);
        await([&] { return player->getInt64Value(key::kAudioPts, 0) > pts + 400; });
    }
    bool hasAudioGraph() { return player->getIntValue(key::kAudioGraphOutputMs, INT32_MIN) != INT32_MIN; }
    void setText(uint32_t key, const std::string& text) {
        player->setFloatValue(key, text.data(), text.size());
    }
    bool hasShown(const std::string& text) {
        std::lock_guard lock(mMutex);
        return mShown == text;
    }

    Strong<QxPlayer> player;

private:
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
};

TEST_F(PipelineEdits, TheAudioGraphLeavesAndComesBack) {
    play(TEST_DATA_DIR "/tone_16_bit.mov");
    ASSERT_TRUE(hasAudioGraph());
    for (const bool remove : {true, false}) {
        player->setIntValue(key::kEditAudioGraph, remove);
        await([&] { return hasAudioGraph() != remove; });
        awaitMoreSound();
    }
}

TEST_F(PipelineEdits, TheAudioGraphStaysWhereTheSoundNeedsIt) {
    play(TEST_MEDIA_DIR "/audio_only.flv");
    player->setIntValue(key::kEditAudioGraph, 1);
    awaitMoreSound();
    EXPECT_TRUE(hasAudioGraph());
}

TEST_F(PipelineEdits, SubtitlesJoinOnceItIsPreparedAndMoreCanBeAdded) {
    test::LiveOrigin origin;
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

}  // namespace
}  // namespace com::zq::qxm::player
