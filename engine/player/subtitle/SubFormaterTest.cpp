/*
 * Checks the order and content of the callbacks that the subtitle source makes while it loads
 * tracks from a test server and follows a clock set by the test. A test calls start, moves the
 * clock with goTo and takes one reported event at a time with next. The callbacks come on the
 * source's thread and reach the test through a list under a mutex. The last test looks at nothing
 * but the result of open.
 */
#include "engine/player/subtitle/SubFormater.h"

#include <gtest/gtest.h>

#include <condition_variable>

#include "runtime/engine/TestPlayer.h"
#include "tests/support/LiveOrigin.h"

namespace com::zq::qxm::player {
namespace {

// Stands in for the base player: its position is what the test says.
class Position final : public AVStreamResponder {
public:
    Position() { createOutputPad(AVSource::kVideo, pad_index::kBasePlayerToSubtitles); }
    int32_t respondGetIntValue(const Pad&, uint32_t key, int32_t defaultValue) override {
        return keyId(key) == key::kPosition ? ms.load() : defaultValue;
    }
    // Atomic, since the test sets it while the source may read it from its own thread.
    std::atomic<int32_t> ms{0};
};

class Subtitles : public testing::Test, public AVSubtitleCallback {
protected:
    Subtitles() {
        // Between 2000 and 5000 ms no cue runs, so a clock in that gap has nothing to show.
        mOrigin.addFile("en.srt",
                        "1\n00:00:01,000 --> 00:00:02,000\nHello\n\n2\n00:00:05,000 --> 00:00:06,000\nBye\n");
        mOrigin.addFile("de.vtt", "WEBVTT\n\n00:00:04.000 --> 00:00:07.000\nHallo\n");
        // With two bases, the callback part need not lie at the fixture's own address, so the cast
        // picks it.
        mPanel->setPtrValue(key::kSubtitleCallback, static_cast<AVSubtitleCallback*>(this));
    }
    // Members declared last are destroyed first, so the event list would go before mSource.
    // Closing here comes while the list still exists.
    void TearDown() override { mSource->close(); }

    std::string track(int subId, const std::string& name) const {
        return R"({"sub_id":)" + std::to_string(subId) + R"(,"format":"text","url":")" +
               mOrigin.url("/file/" + name) + "\"}";
    }
    int setText(uint32_t key, const std::string& text) {
        return mSource->setFloatValue(key, text.data(), text.size());
    }
    void start(const std::string& tracks) {
        setText(key::kSubtitlePath, R"({"list":[)" + tracks + "]}");
        mSource->setIntValue(key::kSubtitleEnabled, 1);
        // A failed ASSERT leaves this helper, not the test that called it.
        ASSERT_EQ(mSource->open(), 0);
        ASSERT_EQ(mSource->start(), 0);
    }
    void goTo(int32_t ms) {
        // The time is stored before the wake-up, so that the woken source finds the new one.
        mPosition->ms = ms;
        mSource->wakeUp();
    }
    std::string next() {
        std::unique_lock lock(mMutex);
        mChanged.wait(lock, [this] { return mEvents.size() > mTaken; });
        return mEvents[mTaken++];
    }

    test::LiveOrigin mOrigin;
    const Strong<TestPlayer> mPlayer = makeStrong<TestPlayer>();
    const plinthkit::RefPtr<AVInteractionPanel> mPanel = plinthkit::makeRef<AVInteractionPanel>();
    const Strong<Position> mPosition = makeStrong<Position>();
    const Strong<SubFormater> mSource =
        makeNode<SubFormater>(mPosition, NodeContext{.owner = mPlayer.get(), .panel = mPanel});

private:
    void record(const std::string& event) {
        std::lock_guard lock(mMutex);
        mEvents.push_back(event);
        mChanged.notify_all();
    }
    void onRender(int32_t, const Subtitle& subtitle) override { record(subtitle.text); }
    void onSwitchCompleted(int32_t code, int32_t subId) override {
        record((code < 0 ? "stays with " : "switched to ") + std::to_string(subId));
    }
    void onLoadFinished(int32_t code, int64_t firstPtsMs) override {
        record(code < 0 ? "failed" : "begins at " + std::to_string(firstPtsMs));
    }
    void onLoadEnd(int32_t) override {}

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<std::string> mEvents;
    size_t mTaken = 0;
};

TEST_F(Subtitles, FollowTheClockAndTheChosenTrack) {
    start(track(1, "en.srt") + "," + track(2, "missing.srt"));
    EXPECT_EQ(next(), "begins at 1000");
    EXPECT_EQ(next(), "");
    // By cueAt, "Hello" is over at 2000, since 1000 + 1000 > 2000 is false. The next cue begins at
    // 5000, hence the empty text; 5500 lies inside that cue.
    for (const auto& [ms, text] : {std::pair{1000, "Hello"}, {2000, ""}, {5500, "Bye"}}) {
        goTo(ms);
        EXPECT_EQ(next(), text);
    }

    // Track 2 can't be loaded, so the report names the track that stays.
    mSource->setIntValue(key::kSubtitleId, 2);
    EXPECT_EQ(next(), "stays with 1");
    // An added track is switched to without a kSubtitleId. The clock still stands at 5500, within
    // its cue from 4000 to 7000.
    setText(key::kAdditionalSubtitle, track(3, "de.vtt"));
    EXPECT_EQ(next(), "switched to 3");
    EXPECT_EQ(next(), "Hallo");
    mSource->setIntValue(key::kSubtitleId, 1);
    EXPECT_EQ(next(), "switched to 1");
    EXPECT_EQ(next(), "Bye");
    // One request for each file: the return to track 1 uses the cues already read.
    EXPECT_EQ(mOrigin.requests().size(), 3u);
}

TEST_F(Subtitles, ReportAFirstTrackThatDoesNotLoad) {
    start(track(1, "missing.srt"));
    EXPECT_EQ(next(), "failed");
}

TEST_F(Subtitles, StopWhileTheServerIsSilent) {
    // About 2147 seconds, so that stop and not the timeout has to end the wait.
    mPanel->setIntValue(option::kNetworkTimeoutMicroseconds, INT32_MAX);
    mOrigin.setAnswer("/", {.staysOpen = true});
    start(track(1, "en.srt"));
    ASSERT_TRUE(mOrigin.awaitRequests(1));
    mSource->stop();
}

TEST_F(Subtitles, NeedOneValidTrack) {
    // A list needs one valid entry: the bare 7 is passed over and 7.0 counts as a whole number.
    // The 100000 brackets must give an error and not exhaust the stack.
    const std::pair<std::string, int32_t> cases[] = {
        {R"({"list":[7, {"sub_id":7.0,"url":"a","format":"b"}]})", 0},
        {R"({"list":[{"sub_id":"7","url":"a","format":"b"}]})", -1},
        {R"({"list":[{"sub_id":1e99,"url":"a","format":"b"}]})", -1},
        {R"({"list":[{"sub_id":7,"url":"","format":"b"}, {"sub_id":7,"url":"a"}]})", -1},
        {R"([{"list":[]}])", -1},
        {std::string(100000, '['), -1},
    };
    for (const auto& [list, result] : cases) {
        setText(key::kSubtitlePath, list);
        EXPECT_EQ(mSource->open(), result) << list.substr(0, 80);
    }
}

}  // namespace
}  // namespace com::zq::qxm::player
