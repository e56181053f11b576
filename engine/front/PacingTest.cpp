// When frames are played and which are left out, seen through the facade.
#include <SDL_audio.h>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "engine/front/TestPlay.h"
#include "engine/player/AVLoadControl.h"
#include "platform/gl_canvas.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TestDisplay.h"

// A device is as late as its buffer is long.
static int soundBufferMs = 0;  // 0: as the player wants it

// The dynamic linker looks in the test program before it looks in SDL's library, so a call made by
// name ends here and not in SDL. That lets a test lengthen the device's buffer without an option
// in the player. The signature must stay that of SDL's header, from which the definition also
// takes its C linkage.
SDL_AudioDeviceID SDL_OpenAudioDevice(const char* name, int isCapture, const SDL_AudioSpec* desired,
                                      SDL_AudioSpec* obtained, int allowedChanges) {
    // RTLD_NEXT searches the libraries behind the program itself. An ordinary lookup would find
    // this very function, and the call below would recurse without end. The static keeps the
    // result, so the search happens once.
    static const auto open =
        reinterpret_cast<decltype(&SDL_OpenAudioDevice)>(dlsym(RTLD_NEXT, "SDL_OpenAudioDevice"));
    // The caller's wish is const and stays as it was; the change goes into a copy. The caller
    // learns the true size from what SDL writes to obtained.
    SDL_AudioSpec spec = *desired;
    // SDL counts the buffer in sample frames: 1100 ms at 48000 Hz make 52800. The field has 16
    // bits, so at that rate a length from 1366 ms on would wrap round to a short buffer.
    if (soundBufferMs > 0) spec.samples = static_cast<uint16_t>(spec.freq * soundBufferMs / 1000);
    return open(name, isCapture, &spec, obtained, allowedChanges);
}

namespace nimbrel::qxplayer {
namespace {

using test::FlvTag;
using Record = TestPlay::Record;

// The distance between two pictures of the sample, which has 25 a second. Tolerances and lengths
// below are multiples of it.
constexpr int64_t kFrameMs = 40;

// The usual sample without some of its tags.
std::string sampleWithout(const std::function<bool(const FlvTag&)>& isLeftOut) {
    auto file = test::FlvFile::parse(test::readFile(mediaPath("h264_aac.flv")));
    // Configuration tags stay whatever the predicate says, as the decoders can't begin without
    // them. A file without any sound therefore still carries the configuration of its sound.
    std::erase_if(file.tags, [&](const FlvTag& tag) { return !tag.isConfiguration() && isLeftOut(tag); });
    return file.bytes();
}

// The sample's key frames alone, and further apart.
std::string slowPictures(int64_t distanceMs) {
    auto file = test::FlvFile::parse(test::readFile(mediaPath("h264_aac.flv")));
    // Unlike sampleWithout, this drops the configuration of the sound too, so the file has a video
    // track alone.
    std::erase_if(file.tags, [](const FlvTag& tag) {
        return tag.type != FlvTag::kVideo || !(tag.isConfiguration() || tag.isKeyFrame());
    });
    int64_t timeMs = 0;
    for (FlvTag& tag : file.tags) {
        tag.timeMs = timeMs;
        // The time moves on after a key frame and not after a configuration, so a configuration
        // shares the time of the key frame that follows it. With a distance of 2500 the key frames
        // lie at 0, 2500, 5000 and so on.
        if (tag.isKeyFrame()) timeMs += distanceMs;
    }
    return file.bytes();
}

// Lets a live stream get that far ahead of the player.
bool fallBehind(TestPlay& play, int64_t ms) {
    // The lag is measured by the sound that waits in the cache: while the player stands and the
    // origin goes on sending, that length grows with real time.
    const auto cached = [&] {
        return play->getQuery().getDynamicInt64(Int64DynamicKey(option::kAudioBufferLength), 0);
    };
    play->pause();
    // Read anew for each call, because the cache is seldom empty. With 400 ms in it and a wish for
    // 1800, the wait lasts until it holds 2200.
    const int64_t before = cached();
    const bool isBehind = eventually([&] { return cached() >= before + ms; });
    // The player goes on even if the wait has failed, so a caller that tries again finds it
    // playing.
    play->play();
    return isBehind;
}

// Answers for how long the player stood at least.
int64_t pauseFor(
    TestPlay& play, int64_t ms, const std::function<void()>& meanwhile = [] {}) {
    play->pause();
    // The clock starts when the player has really stopped, and it is read for the last time before
    // play() is called. The result can thus be shorter than the true pause but not longer, and
    // callers may subtract it or use it as a limit.
    EXPECT_TRUE(eventually([&] { return !play->isPlaying(); }));
    const int64_t beginMs = av_gettime_ms();
    // Runs inside the measured time, so whatever it changes takes effect while the player stands.
    meanwhile();
    EXPECT_TRUE(eventually([&] { return av_gettime_ms() - beginMs >= ms; }));
    const int64_t pausedMs = av_gettime_ms() - beginMs;
    play->play();
    return pausedMs;
}

// Looks for two neighbours in the order of showing whose times are at least that far apart. At 40
// ms a picture, 80 finds a single missing one and 500 a run of at least twelve. A step back in
// time gives a negative distance and doesn't count.
bool hasLeftOut(const Record& record, int64_t ms) {
    return std::ranges::adjacent_find(record.pictures, [&](const auto& a, const auto& b) {
               return b.ptsMs - a.ptsMs >= ms;
           }) != record.pictures.end();
}

// A few pictures, then SEI texts that belong to none.
std::string textsWithoutPictures(int count, int bytes) {
    auto file = test::FlvFile::parse(test::readFile(mediaPath("h264_aac.flv")));
    // Leaves what lies at 0 to 120 ms, which is four pictures. The configuration searched for next
    // has to be in this part.
    std::erase_if(file.tags, [](const FlvTag& tag) { return tag.timeMs > 3 * kFrameMs; });
    FlvTag configuration = *std::ranges::find_if(
        file.tags, [](const FlvTag& tag) { return tag.type == FlvTag::kVideo && tag.isConfiguration(); });
    // One picture's distance behind the last that was kept. The texts follow from 200 ms on, so
    // the times go on without a gap.
    configuration.timeMs = 4 * kFrameMs;
    configuration.body += '\0';  // a new one: no picture before the next key frame
    file.tags.push_back(configuration);

    // The length stands before the text as one 0xFF for each full 255 and then the remainder. For
    // 65536 that is 257 times 0xFF and a 1. The brace and bytes - 1 letters give exactly the
    // length announced.
    const std::string unit = std::string("\x06\x64") + std::string(bytes / 0xFF, '\xFF') +
                             static_cast<char>(bytes % 0xFF) + '{' + std::string(bytes - 1, 'x') + "\x80";
    // The length is passed along because a string made from the bare literal would end at its
    // first zero byte.
    std::string body("\x27\x01\0\0\0", 5);
    // Writes the size of the unit in four bytes, the highest first. A text of 65536 bytes makes a
    // unit of 65797, written as 0, 1, 1, 5.
    for (int shift = 24; shift >= 0; shift -= 8) body += static_cast<char>(unit.size() >> shift);
    for (int i = 0; i < count; ++i)
        file.tags.push_back({FlvTag::kVideo, configuration.timeMs + (i + 1) * kFrameMs, body + unit});
    return file.bytes();
}

// Silence, in packets that all have the same time.
std::string soundWithoutTime(int count) {
    auto file = test::FlvFile::parse(test::readFile(mediaPath("h264_aac.flv")));
    // Keeps nothing but the configuration of the sound, which has to come before the packets.
    std::erase_if(file.tags,
                  [](const FlvTag& tag) { return tag.type != FlvTag::kAudio || !tag.isConfiguration(); });
    // resize() leaves the configuration in front and fills up with copies of one packet, so count
    // includes the configuration. All copies have the time 0. The explicit 11 is needed as the
    // packet contains zero bytes.
    file.tags.resize(count, {FlvTag::kAudio, 0, std::string("\xAF\1\x21\0\x49\x90\2\x19\0\x23\x80", 11)});
    return file.bytes();
}

// Makes a condition for TestPlay::await. It looks at the picture shown last, so after a seek
// backwards it no longer holds until play has come that far again. The limit is captured by value,
// since the condition outlives this call.
auto reachesPts(int64_t ms) {
    return
        [ms](const Record& record) { return !record.pictures.empty() && record.pictures.back().ptsMs >= ms; };
}

// For settings that need a float or a 64-bit key. The ordinary options are filled in first, so
// what the caller sets here comes last, and all of it is in place before the player exists.
RefPtr<QxFlexPlayer> makePlayer(const TestOptions& options, const std::function<void(QxOnceConfig&)>& more) {
    QxOnceConfig config = makeConfig(options);
    more(config);
    return QxFlexPlayer::create(config);
}

// With kHurryType 0 the player answers a lag by playing faster; the tests below use 1, where it
// leaves frames out. The second round has a device that alone holds 1100 of the 1500 ms allowed,
// and the speed must still return to normal.
TEST(CatchUp, PlaysFasterUntilTheLagIsGone) {
    for (const int bufferMs : {0, 1100}) {
        SCOPED_TRACE(bufferMs);
        // Has to be set before the player opens its device, as the value is looked at in that
        // moment and not again.
        soundBufferMs = bufferMs;
        test::LiveOrigin origin;
        const TestOptions options = liveOptions(
            {{option::kHurryType, 0}, {option::kHurryMillisecond, 1500}, {option::kHurryInterval, 100}});
        TestPlay play(origin.url("/live/h264_aac.flv"), makePlayer(options, [](QxOnceConfig& config) {
                          config.setFloatValue(QxAVFloatKey(option::kCatchupSpeed), 2);
                      }));
        ASSERT_TRUE(play.start().awaitMorePictures(5));
        // 1800 ms more in the cache is beyond the threshold of 1500, whatever was there before.
        ASSERT_TRUE(fallBehind(play, 1800));
        ASSERT_TRUE(play.await(notice::kSpeedChanged, 2));
        const std::vector<int64_t> speeds = play.record().codes(notice::kSpeedChanged);
        // The notice carries the speed times 1000, so the 2 set above arrives as 2000, and 1000 is
        // the normal speed.
        EXPECT_EQ(speeds[0], 2000);
        EXPECT_EQ(speeds[1], 1000);
        EXPECT_EQ(play.record().count(notice::kFramesSkipped), 0u);
    }
}

// The sound and the pictures begin an hour into their time. That leaves room to take the hour from
// one track later without getting negative times.
TEST(CatchUp, PlaysSlowerWhileItIsShortOfDataAndKnowsIt) {
    constexpr int64_t kHourMs = 3'600'000;
    test::LiveOrigin origin({.firstTimestampMs = kHourMs});
    const TestOptions options = liveOptions({{option::kHurryType, 0},
                                             {option::kSlowPlayMillisecond, 20000},
                                             {option::kHurryInterval, 100},
                                             {option::kEnableOptimizeLivePtsRollback, 0}});
    TestPlay play(origin.url("/live/h264_aac.flv"), options);
    ASSERT_TRUE(play.start().await(notice::kSpeedChanged));
    EXPECT_TRUE(play.awaitMorePictures(5));
    // Compares the whole list after five more pictures: the slower speed is told once and not
    // again while the shortage lasts.
    EXPECT_EQ(play.record().codes(notice::kSpeedChanged), std::vector<int64_t>{800});
    origin.setEdit([](FlvTag& tag) {
        // From here on the pictures' times lie an hour before those of the sound. The test expects
        // the player to give up the slow speed then and return to 1000.
        if (tag.type == FlvTag::kVideo) tag.timeMs -= kHourMs;
        return true;
    });
    ASSERT_TRUE(play.await(notice::kSpeedChanged, 2));
    EXPECT_EQ(play.record().codes(notice::kSpeedChanged).back(), 1000);
}

TEST(CatchUp, SkipsBothStreamsAndPlaysOn) {
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions({{option::kHurryType, 1},
                                                                 {option::kHurryMillisecond, 800},
                                                                 {option::kHurryStartMs, 1500},
                                                                 {option::kHurryInterval, 100},
                                                                 {option::kMaxDropFrameCost, 60000}}));
    ASSERT_TRUE(play.start().awaitMorePictures(5));
    // Adds more than both the 800 ms of the threshold and the 1500 ms of kHurryStartMs.
    ASSERT_TRUE(fallBehind(play, 1800));
    ASSERT_TRUE(play.await(notice::kFramesSkipped));
    // The notice tells of the skip, but a gap shows in the record only when a picture from behind
    // it has been shown, so that is a wait of its own.
    ASSERT_TRUE(play.await([](const Record& record) { return hasLeftOut(record, 500); }));
    ASSERT_TRUE(play.awaitMorePictures(15));
    // Had the pictures skipped alone, the position would have stayed behind them. Less than 100
    // ms, or two and a half pictures, means that the clock has come along.
    EXPECT_TRUE(eventually(
        [&] { return std::abs(play->getCurrentPosition() - play.record().pictures.back().ptsMs) < 100; }));
    EXPECT_EQ(play.record().count(notice::kSpeedChanged), 0u);
}

TEST(CatchUp, OneSkipIsEnough) {
    const std::pair<int, int> cases[] = {
        {300, 1500},  // a silence on a late device would cost what the skip has gained
        {0, 300},     // less than any device needs
    };
    for (const auto& [bufferMs, thresholdMs] : cases) {
        SCOPED_TRACE(bufferMs);
        soundBufferMs = bufferMs;
        test::LiveOrigin origin;
        TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions({{option::kHurryType, 1},
                                                                     {option::kHurryMillisecond, thresholdMs},
                                                                     {option::kHurryInterval, 100}}));
        ASSERT_TRUE(play.start().awaitMorePictures(5));
        // A busy machine may make a silence of its own.
        EXPECT_TRUE(eventually([&] {
            // Counted anew in each attempt, because a failed one may have left further skips in
            // the record.
            const size_t skips = play.record().count(notice::kFramesSkipped);
            // The order matters: fall behind, see one skip, then play 75 pictures, about three
            // seconds, in which a second skip would show. Only after that is the count compared.
            return fallBehind(play, 2500) && play.await(notice::kFramesSkipped, skips + 1) &&
                   play.awaitMorePictures(75) && play.record().count(notice::kFramesSkipped) == skips + 1;
        }));
    }
}

TEST(CatchUp, SkipsWhatABufferingHasCostBeforeItReportsTheEnd) {
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"),
                  liveOptions({{option::kEnableSkipOnBufferingEnd, 2}, {option::kBufferingStartIdlTime, 0}}));
    ASSERT_TRUE(play.start().awaitMorePictures(5));
    // A pace of 0 stops the data, so the cache runs dry; 1 below is the speed of real time again.
    origin.setPace(0);
    ASSERT_TRUE(play.await(notice::kBufferingStart));
    origin.setPace(1);
    ASSERT_TRUE(play.await(notice::kBufferingEnd));
    const auto order = play.record().order({notice::kFramesSkipped, notice::kBufferingEnd});
    // The host must hear of the skip first, so that at the end of the buffering the player is
    // already where it will go on.
    EXPECT_EQ(order.front(), notice::kFramesSkipped);
    EXPECT_TRUE(play.awaitMorePictures(10));
}

TEST(Buffering, PicturesAloneBufferTooAndTheWaitIsAStall) {
    test::LiveOrigin origin;
    // The configuration of the sound stays in this file, and the sound is closed by an option as
    // well. The pictures alone then have to notice that data is missing.
    origin.addFile("silent.flv", sampleWithout([](const FlvTag& tag) { return tag.type == FlvTag::kAudio; }));
    TestPlay play(origin.url("/live/silent.flv"),
                  liveOptions({{option::kForceCloseAudio, 1}, {option::kVideoRenderStallThreshold, 300}}));
    ASSERT_TRUE(play.start().awaitMorePictures(5));
    origin.setPace(0);
    ASSERT_TRUE(play.await(notice::kBufferingStart));
    origin.setPace(1);
    EXPECT_TRUE(play.await(notice::kBufferingEnd));
    EXPECT_TRUE(play.await(notice::kVideoRenderStall));
    EXPECT_TRUE(play.awaitMorePictures(5));
}

TEST(Buffering, ASinglePictureIsEnoughWhereTheyComeSeldom) {
    constexpr int64_t kDistanceMs = 2500;
    test::LiveOrigin origin;
    origin.addFile("slow.flv", slowPictures(kDistanceMs));
    TestPlay play(origin.url("/live/slow.flv"), liveOptions({{option::kBufferingTimeout, 9000}}));
    // Reaching 7500 takes the fourth key frame, so three long distances have been played through.
    ASSERT_TRUE(play.start().await(reachesPts(3 * kDistanceMs)));
    // One buffering may happen at the start. If the player wanted a second picture before it went
    // on, it would buffer again at the long distances between them.
    EXPECT_LE(play.record().count(notice::kBufferingStart), 1u);
}

TEST(Buffering, TheStallMetricsNameEachStageThatHasWaited) {
    TestOptions options = {{option::kStallMetricsEnableBufferControlStall, 1},
                           {option::kStallMetricsEnableRenderStall, 1},
                           {option::kStallMetricsEnableEffectProcessStall, 1}};
    for (const int32_t threshold : {option::kStallMetricsAudioBufferControlStallThreshold,
                                    option::kStallMetricsVideoBufferControlStallThreshold,
                                    option::kStallMetricsAudioEffectProcessStallThreshold,
                                    option::kStallMetricsAudioRenderStallThreshold}) {
        // The same 250 ms for all four stages, so that one interruption of the data is long enough
        // for each of them.
        options[threshold] = 250;
    }
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions(options));
    ASSERT_TRUE(play.start().awaitMorePictures(5));
    // Three of the four metrics concern the sound, so it has to be running before the pause, not
    // just the pictures.
    ASSERT_TRUE(play.await(notice::kAudioRenderStart));
    const int32_t stalls[] = {notice::kAudioBufferStallMetric, notice::kVideoBufferStallMetric,
                              notice::kAudioEffectStallMetric, notice::kAudioRenderStallMetric};
    const int64_t pausedMs = pauseFor(play, 1500);
    ASSERT_TRUE(play.awaitMorePictures(10));
    for (const int32_t stall : stalls)
        EXPECT_THAT(play.record().codes(stall), testing::Each(testing::Lt(pausedMs))) << stall;

    origin.setPace(0);
    ASSERT_TRUE(play.await(notice::kBufferingStart));
    origin.setPace(1);
    // Now the data really is missing, and each stage must report it with at least its threshold.
    for (const int32_t stall : stalls) {
        ASSERT_TRUE(play.await(stall)) << stall;
        EXPECT_GE(play.record().codes(stall).front(), 250);
    }
}

TEST(Buffering, ASeekMayBeginOne) {
    TestPlay play(mediaPath("h264_aac.flv"), {{option::kBufferOnSeek, 1}, {option::kDesiredRenderType, 8}});
    ASSERT_TRUE(play.start().awaitMorePictures(1));
    play->seek(6000);
    EXPECT_TRUE(play.await(notice::kBufferingStart));
    EXPECT_TRUE(play.await(notice::kBufferingEnd));
    // Five pictures beyond the target of the seek: play has gone on after the buffering and not
    // merely shown the picture at 6000.
    EXPECT_TRUE(play.await(reachesPts(6200)));
}

TEST(Buffering, ItsEndDoesNotEndTheHostsPause) {
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
    ASSERT_TRUE(play.start().awaitMorePictures(5));
    origin.setPace(0);
    // More starts than ends means that a buffering is going on right now. The start notice alone
    // could belong to one that is already over.
    ASSERT_TRUE(play.await([](const Record& record) {
        return record.count(notice::kBufferingStart) > record.count(notice::kBufferingEnd);
    }));
    play->pause();
    ASSERT_TRUE(eventually([&] { return !play->isPlaying(); }));
    // Taken after the player stands, so the end awaited below is one that falls into the pause.
    const size_t ends = play.record().count(notice::kBufferingEnd);
    origin.setPace(1);
    ASSERT_TRUE(play.await(notice::kBufferingEnd, ends + 1));
    const int64_t position = play->getCurrentPosition();
    const int64_t sent = origin.bodyBytesSent();
    // Another 10000 bytes show that time has passed and data flows. Compared at once, the position
    // would be the same even if the player had begun to run.
    ASSERT_TRUE(eventually([&] { return origin.bodyBytesSent() > sent + 10000; }));
    EXPECT_EQ(play->getCurrentPosition(), position);
    play->play();
    EXPECT_TRUE(play.awaitMorePictures(5));
}

TEST(Buffering, IsAStallForAsLongAsTheHostHasWaited) {
    constexpr int64_t kLeastMs = 800;
    // The data comes back either during the pause or after it, so the buffering ends once while
    // the host's pause holds and once when the player is meant to play.
    for (const bool endsInPause : {true, false}) {
        SCOPED_TRACE(endsInPause);
        test::LiveOrigin origin({.joinAfterMs = 1500});
        TestPlay play(origin.url("/live/h264_aac.flv"),
                      liveOptions({{option::kBufferingStartIdlTime, kLeastMs}}));
        ASSERT_TRUE(play.start().await(notice::kAudioRenderStart));
        const int64_t beginMs = av_gettime_ms();
        ASSERT_TRUE(play.awaitMorePictures(2));
        origin.setPace(0);
        ASSERT_TRUE(play.await(notice::kBufferingStart));
        // The pause is twice the least length of a stall. If it were counted in, the stall would
        // become too long for the limit below.
        const int64_t pausedMs = pauseFor(play, 2 * kLeastMs, [&] { origin.setPace(endsInPause ? 1 : 0); });
        origin.setPace(1);
        ASSERT_TRUE(play.awaitMorePictures(10));
        // The most the host can have waited: with 5000 ms since the beginning and 1600 of them
        // paused, no stall may exceed 3400. As pausedMs is rather too small, this limit errs on
        // the generous side.
        const int64_t waitedMs = av_gettime_ms() - beginMs - pausedMs;
        for (const int32_t stall : {notice::kVideoRenderStall, notice::kAudioRenderStall}) {
            const std::vector<int64_t> lengths = play.record().codes(stall);
            // The buffering is reported after 800 ms without data, so at least one stall must be
            // that long; shorter ones may stand beside it.
            EXPECT_THAT(lengths, testing::Contains(testing::Ge(kLeastMs)));
            EXPECT_THAT(lengths, testing::Each(testing::Le(waitedMs)));
        }
    }
}

TEST(Buffering, AHostMayBeginWithOneAndDecideWhenItEnds) {
    // Stands in for a host that is asked whether there is enough to play. It notes the length it
    // was told, and its answer is no until the test flips the flag. Both members are atomic
    // because the test uses them while the player may be asking.
    struct LoadControl final : com::zq::qxm::player::AVLoadControl {
        bool shouldStartPlayback(int64_t cachedMs, float, bool) override {
            lastCachedMs = cachedMs;
            return mayStart;
        }
        std::atomic<int64_t> lastCachedMs = 0;
        std::atomic<bool> mayStart = false;
    };
    test::LiveOrigin origin({.joinAfterMs = 900});
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions({{option::kEnterBufferingDirectly, 1},
                                                                 {option::kPositionUpdateInterval, 100}}));
    const auto control = makeRef<LoadControl>();
    QxTraitObject trait(LoadControl::kType, control);
    // Set before start(), so that the first decision is already the host's.
    play->setTraitObject(LoadControl::kType, trait);
    ASSERT_TRUE(play.start().await(notice::kBufferingStart));
    // The cache keeps growing while the answer is no, which shows that the player goes on loading
    // and asking.
    ASSERT_TRUE(eventually([&] { return control->lastCachedMs > 1200; }));
    EXPECT_LE(play.record().pictures.size(), 1u);
    // With an interval of 100 ms, positions would have been told by now if play had begun. A first
    // picture may be shown, but time must not run.
    EXPECT_EQ(play.record().count(notice::kPosition), 0u);
    control->mayStart = true;
    EXPECT_TRUE(play.await(notice::kBufferingEnd));
    EXPECT_TRUE(play.await(notice::kPosition, 3));
    EXPECT_TRUE(play.awaitMorePictures(5));
}

// Played at once, the sound behind the gap would take the clock along and rush the pictures.
TEST(Pacing, SoundThatGoesOnAfterAGapWaitsForItsPictures) {
    test::LiveOrigin origin;
    origin.addFile("gap.flv", sampleWithout([](const FlvTag& tag) {
                       // No sound between 300 and 2000 ms, while the pictures go on without a
                       // break.
                       return tag.type == FlvTag::kAudio && tag.timeMs > 300 && tag.timeMs < 2000;
                   }));
    TestPlay play(origin.url("/file/gap.flv"),
                  {{option::kSetFramesDrop, 0}, {option::kDesiredRenderType, 8}});
    ASSERT_TRUE(play.start().await(notice::kAudioRenderStart));
    // 1800 lies inside the gap, where no sound can carry the clock.
    ASSERT_TRUE(eventually([&] { return play->getCurrentPosition() >= 1800; }));
    // The position runs on by itself, so on a busy machine the pictures may be behind; but they have had
    // their time.
    const auto firstPictureTime =
        play->getQuery().getDynamicInt64(Int64DynamicKey(option::kRendFirstFrameTime), 0);
    // Playing up to 1800 takes about that long in real time; 400 ms are allowed for inaccuracy.
    // Had the sound behind the gap been played at once, the position would have been here after
    // little more than 300 ms. The time of the first picture is by the wall clock, so this reading
    // is too.
    EXPECT_GE(av_gettime_wallclock_ms() - firstPictureTime, 1400);
    ASSERT_TRUE(play.await(reachesPts(2200)));
    // Two pictures' distance already means one is missing, so this asks for all of them.
    EXPECT_FALSE(hasLeftOut(play.record(), 2 * kFrameMs));
}

TEST(Pacing, HearsTheSoundWhateverOneTracksTimesAre) {
    const std::pair<const char*, test::LiveOrigin::Edit> cases[] = {
        {"every other sound is ahead",
         [isAhead = false](FlvTag& tag) mutable {
             // exchange() returns the old flag and turns it over: the first sound keeps its time,
             // the second is 900 ms ahead, the third keeps it again.
             if (tag.type == FlvTag::kAudio && std::exchange(isAhead, !isAhead)) tag.timeMs += 900;
             return true;
         }},
        {"the pictures have no time",
         [](FlvTag& tag) {
             if (tag.type == FlvTag::kVideo) tag.timeMs = 0;
             return true;
         }},
    };
    for (const auto& [name, edit] : cases) {
        SCOPED_TRACE(name);
        test::LiveOrigin origin;
        origin.setEdit(edit);
        TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
        play.start();
        EXPECT_TRUE(eventually([&] { return play->getCurrentPosition() >= 4000; }));
        // The loop binds by reference, so the address tells which case this is. In the second one
        // the times of the sound are untouched, and it must play nearly without stalls. In the
        // first, stalls are not judged.
        const bool isSoundWhole = &edit == &cases[1].second;
        EXPECT_TRUE(!isSoundWhole || play.record().count(notice::kAudioRenderStall) < 5);
    }
}

TEST(Pacing, TextsFillTheQueuesAsPicturesDo) {
    constexpr int kTexts = 60, kTextBytes = 64 << 10;
    test::LiveOrigin origin;
    origin.addFile("texts.flv", textsWithoutPictures(kTexts, kTextBytes));
    const TestOptions options = liveOptions({{option::kDecodeExternInfo, 1}});
    {
        TestPlay paused(origin.url("/file/texts.flv"), options);
        paused.start();
        paused->pause();
        EXPECT_TRUE(eventually([&] {
            // Half of the 60 texts at 40 ms each are 1200 ms. The texts have to count in the
            // length of the video cache although no picture belongs to them.
            return paused->getQuery().getDynamicInt64(Int64DynamicKey(option::kVideoBufferLength), 0) >=
                   kTexts / 2 * kFrameMs;
        }));
    }
    // Without a picture to wait for, they still come no faster than a host can take them.
    constexpr int64_t kFastestMs = 1500;
    const int64_t startMs = av_gettime_ms();
    TestPlay play(origin.url("/file/texts.flv"), options);
    EXPECT_TRUE(play.start().await(notice::kSei, kTexts));
    // By their times the texts are spread over more than two seconds. Given out as fast as they
    // are read, all 60 would arrive well before 1500 ms.
    EXPECT_GE(av_gettime_ms() - startMs, kFastestMs);
}

TEST(Pacing, ATextOfMegabytesIsLeftOut) {
    test::LiveOrigin origin;
    for (const auto& [bytes, expected] : {std::pair{1 << 20, 1u}, {2 << 20, 0u}}) {
        origin.addFile("texts.flv", textsWithoutPictures(1, bytes));
        TestPlay play(origin.url("/file/texts.flv"), liveOptions({{option::kDecodeExternInfo, 1}}));
        // Waits for the end of play, since the absence of a text can be judged only when none can
        // come any more.
        ASSERT_TRUE(play.start().await(notice::kPlayCompleted));
        EXPECT_EQ(play.record().count(notice::kSei), expected);
    }
}

TEST(Pacing, SoundWithoutTimeFillsTheCacheToo) {
    // By their times these packets last 0 ms together, so a cache limited by time alone would take
    // in all of them. That the queue holds fewer than half shows another measure at work.
    constexpr int kPackets = 400'000;
    test::LiveOrigin origin;
    origin.addFile("still.flv", soundWithoutTime(kPackets));
    TestPlay play(origin.url("/file/still.flv"), liveOptions());
    play.start();
    // The position must advance although the times stand still, so it has to follow the sound that
    // is played.
    ASSERT_TRUE(eventually([&] { return play->getCurrentPosition() >= 4000; }));
    EXPECT_LT(play->getQuery().getDynamicInt64(Int64DynamicKey(option::kFormaterAudioQueueSize), 0),
              kPackets / 2);
}

// Read ahead, its pictures fill the cache as late ones do.
TEST(Pacing, PlaysTheWholeOfARecordingWhoseTimesJumpAndWhoseSoundIsOver) {
    constexpr int64_t kJumpMs = 2000, kLengthMs = 10000 - kJumpMs;
    for (const int64_t soundMs : {0, 500}) {
        auto file = test::FlvFile::parse(sampleWithout(
            [&](const FlvTag& tag) { return tag.type == FlvTag::kAudio && tag.timeMs >= soundMs; }));
        // The times run up to 2000, fall back to 0 and run on to about 8000. hasLeftOut ignores
        // the step back, so it finds just pictures that were really passed over.
        for (FlvTag& tag : file.tags)
            if (tag.timeMs >= kJumpMs) tag.timeMs -= kJumpMs;
        test::LiveOrigin origin;
        origin.addFile("jumps.flv", file.bytes());
        TestPlay play(origin.url("/file/jumps.flv"), liveOptions({{option::kMaxCacheSeconds, 7}}));
        ASSERT_TRUE(play.start().await(notice::kPlayCompleted));
        EXPECT_FALSE(hasLeftOut(play.record(), 1000));
        // The last second of the shortened time must be reached; an end at the jump, near 2000,
        // would fail here.
        EXPECT_GT(play.record().pictures.back().ptsMs, kLengthMs - 1000);
    }
}

// A slide show, or a camera that sends little.
TEST(Pacing, TakesPicturesThatLastLongForNoStall) {
    test::LiveOrigin origin;
    origin.addFile("keys.flv", sampleWithout([](const FlvTag& tag) {
                       // The sound stays whole, so the clock runs on while a single picture stands
                       // for a long time.
                       return tag.type == FlvTag::kVideo && !tag.isKeyFrame();
                   }));
    // A busy machine may be late with one, which would then be left out.
    TestPlay play(origin.url("/live/keys.flv"), liveOptions({{option::kSetFramesDrop, 0}}));
    ASSERT_TRUE(play.start().awaitMorePictures(6));
    EXPECT_EQ(play.record().count(notice::kVideoRenderStall), 0u);
}

// The share is counted in the pictures' own time. One second of it holds 25, so a limit of 10
// leaves 10, even at triple speed. Leaving out 80 percent leaves 5, and leaving out 100 percent is
// held back by the least rate of 15.
TEST(Pacing, ShowsOnlyTheShareOfPicturesThatTheHostAllows) {
    const std::pair<TestOptions, int> cases[] = {
        {{{option::kSetMaxFps, 25}}, 25},
        {{{option::kSetMaxFps, 10}}, 10},
        {{{option::kDropFrameByUser, 1}, {option::kDropFrameRate, 80}}, 5},
        {{{option::kDropFrameByUser, 1}, {option::kDropFrameRate, 100}, {option::kDropFrameMinFps, 15}}, 15},
    };
    for (auto [options, perSecond] : cases) {
        // The binding is a copy, so the table stays as it is. Dropping late pictures is turned
        // off, as those would be missing from the count too.
        options[option::kSetFramesDrop] = 0;
        TestPlay play(mediaPath("h264_aac.flv"), liveOptions(options));
        play->setSpeed(3);
        ASSERT_TRUE(play.start().await(reachesPts(1500)));
        const auto inOneSecond = [](const auto& picture) {
            return picture.ptsMs >= 500 && picture.ptsMs < 1500;
        };
        EXPECT_NEAR(std::ranges::count_if(play.record().pictures, inOneSecond), perSecond, 1);
    }
}

TEST(Pacing, LeavesOutWhatThePlayBeforeHasShown) {
    // Stamps of 32 bits begin again at 0 after this many milliseconds, so the last case names the
    // same place, 3000, one round later.
    constexpr int64_t kStampsBeginAnew = 1LL << 32;
    // The file begins at 0, which is 3000 behind the last stamp. A window of 10000 covers that,
    // and play begins near 3000. A window of 1000 doesn't, and nothing is left out.
    const std::tuple<int64_t, int64_t, bool> cases[] = {
        {3000, 10000, true}, {3000, 1000, false}, {kStampsBeginAnew + 3000, 10000, true}};
    for (const auto& [lastDts, windowMs, leavesOut] : cases) {
        TestPlay play(mediaPath("h264_aac.flv"), makePlayer(liveOptions(), [&](QxOnceConfig& config) {
                          config.setInt64Value(QxAVLongKey(option::kFrameDroppingTerminatedDts), lastDts);
                          config.setInt64Value(QxAVLongKey(option::kFrameDroppingDtsMaxDiff), windowMs);
                      }));
        ASSERT_TRUE(play.start().awaitMorePictures(1));
        EXPECT_NEAR(play.record().pictures[0].ptsMs, leavesOut ? 3000 : 0, 4 * kFrameMs);
        ASSERT_TRUE(play.await(notice::kAudioRenderStart));
        EXPECT_NEAR(play->getQuery().getDynamicInt64(Int64DynamicKey(option::kDropAudioPts), -1),
                    leavesOut ? 3000 : 0, 4 * kFrameMs);
    }
}

TEST(Pacing, ListsTheOffsetsOfPicturesThatAreOutOfStep) {
    TestPlay play(mediaPath("h264_aac.flv"), liveOptions({{option::kAvnosyncReportThres, -1}}));  // all are
    ASSERT_TRUE(play.start().await(notice::kAVOutSyncStart));
    const auto list = [&] {
        return play->getQuery().getDynamicString(StringDynamicKey(option::kAvptsDiffList)).toStdString();
    };
    // The comma shows that at least two offsets are listed, so the pattern below also checks how
    // they are separated.
    ASSERT_TRUE(eventually([&] { return list().find(',') != std::string::npos; }));
    EXPECT_THAT(list(), testing::MatchesRegex("-?[0-9]+(,-?[0-9]+)+"));
}

TEST(Pacing, ASeekBringsBackAStreamThatHasEnded) {
    for (const uint8_t shortStream : {FlvTag::kVideo, FlvTag::kAudio}) {
        test::LiveOrigin origin;
        origin.addFile("uneven.flv", sampleWithout([&](const FlvTag& tag) {
                           return tag.type == shortStream && tag.timeMs > 400;
                       }));
        TestPlay play(origin.url("/file/uneven.flv"), {{option::kDesiredRenderType, 8}});
        play.start();
        // Far behind the 400 ms at which the short stream ends, so that one is over while the
        // other still plays.
        ASSERT_TRUE(eventually([&] { return play->getCurrentPosition() > 1200; }));
        play->seek(0);
        EXPECT_TRUE(play.await([](const Record& record) {
            // The first picture again, and some after it.
            const auto& pictures = record.pictures;
            // The first picture that is earlier than the one before it, which is where the seek
            // took effect. Without a seek back this is the end, and the distance is 0.
            const auto again = std::ranges::is_sorted_until(pictures, {}, &TestPlay::Picture::ptsMs);
            return pictures.end() - again >= 3;
        }));
    }
}

TEST(Pacing, APauseIsNoStallThoughAPictureIsJustBeingShown) {
    constexpr int64_t kPauseMs = 1500;
    struct Host {
        static void onPicture(void* self, const QxVideoFrame&) {
            auto& host = *static_cast<Host*>(self);
            // Acts on the fifth picture alone; those after the pause pass through.
            if (++host.pictures != 5) return;
            host.player->pause();
            // Stays in the callback until the player has stopped, so the pause takes hold while
            // the picture is still being delivered. The player must therefore be able to pause
            // without waiting for this call to return.
            eventually([&] { return !host.player->isPlaying(); });
        }
        RefPtr<QxFlexPlayer> player;
        std::atomic<int> pictures = 0;
    } host;
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"),
                  liveOptions({{option::kVideoRenderStallThreshold, kPauseMs}}));
    // Has to be set before the first picture comes, as the callback uses it. The host is declared
    // before play and so outlives it.
    host.player = play.player();
    QxWindowFactory::fromVideoFrameCallback(&host, Host::onPicture).bindPlayer(play.player());
    play.start();
    const auto cached = [&] {
        return play->getQuery().getDynamicInt64(Int64DynamicKey(option::kAudioBufferLength), 0);
    };
    // While the player stands, the live stream fills the cache; more than 3000 ms shows that it
    // has been held up beyond the stall's threshold.
    ASSERT_TRUE(eventually([&] { return host.pictures == 5 && cached() > 2 * kPauseMs; }));
    play->play();
    // A stall may be told only when pictures come again, so some have to follow before the count
    // is looked at.
    ASSERT_TRUE(eventually([&] { return host.pictures > 10; }));
    EXPECT_EQ(play.record().count(notice::kVideoRenderStall), 0u);
}

TEST(Pacing, TellsNoRateOfPicturesBeforeItHasCountedThem) {
    constexpr int64_t kFirstRateMs = 500;
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
    const auto rate = [&] { return play->getQuery().getDynamicFloat(FloatDynamicKey::VideoOutputFpsDF, 0); };
    // Returns nothing because ASSERT_TRUE needs a void function; a failure leaves the lambda, not
    // the test.
    const auto expectFirst = [&](float expected) {
        const int64_t beginMs = av_gettime_ms();
        ASSERT_TRUE(play.awaitMorePictures(3));
        // Three pictures take about 120 ms, well before a first rate at 500. On a slow machine
        // that time may already be over, and then any rate is accepted.
        EXPECT_TRUE(rate() == expected || av_gettime_ms() - beginMs >= kFirstRateMs) << rate();
        EXPECT_TRUE(eventually([&] { return rate() > 0; }));
    };
    play.start();
    expectFirst(-1);
    ASSERT_TRUE(play.awaitMorePictures(20));  // of the 25 of the next rate
    // The pause has to discard the count that was begun. Otherwise the 20 pictures would soon make
    // up a rate that also spans the pause.
    pauseFor(play, 1200);
    expectFirst(0);
}

TEST(Pacing, APausedPictureComesBackWhenItsWindowChanges) {
    test::TestWindow window(320, 180);
    TestPlay play(mediaPath("h264_aac.flv"), liveOptions());
    ASSERT_TRUE(play.start().awaitMorePictures(1));
    play->pause();
    ASSERT_TRUE(eventually([&] { return !play->isPlaying(); }));

    // The window is bound while the player stands, so the picture must be drawn again without a
    // new one being played.
    QxWindowFactory::fromWin32Window(window.handle(), 320, 180).bindPlayer(play.player());
    EXPECT_TRUE(window.waitForPicture());
    window.erase();
    EXPECT_TRUE(window.waitForPicture());
    window.resize(480, 270);
    EXPECT_TRUE(window.waitFor([](const test::Screenshot& shot) {
        // The pixel is the lower right corner of the new size. Both sizes have the same
        // proportions, so the picture must be scaled up to cover it and leaves no border.
        return !shot.at(479, 269).isNear(test::TestWindow::kBackground, 0);
    }));

    // The window goes while the player is still bound to it. Play must run on and report no error.
    window.destroy();
    const int64_t position = play->getCurrentPosition();
    play->play();
    EXPECT_TRUE(eventually([&] { return play->getCurrentPosition() > position + 300; }));
    EXPECT_EQ(play.record().count(notice::kError), 0u);
}

TEST(Pacing, TheLastPictureOutlivesTheMinimisingOfItsWindow) {
    setenv("ORVANE_CANVAS", "gl", 1);
    test::TestWindow window(320, 180);
    // Kept outside the block below, so the connection to the window lasts longer than the player.
    const QxWindowClient client = QxWindowFactory::fromWin32Window(window.handle(), 320, 180);
    ASSERT_TRUE(eventually(platform::GlCanvas::isReady));  // until then the processor draws
    {
        TestPlay play(mediaPath("h264_aac.flv"), liveOptions());
        client.bindPlayer(play.player());
        play.start();
        ASSERT_TRUE(window.waitForPicture());
    }
    // Taken when the player is gone, so no new picture can come between the two shots, and what
    // the window shows must last without a player.
    const test::Screenshot last = window.screenshot();
    window.minimise();
    EXPECT_TRUE(window.screenshot() == last);
}

}  // namespace
}  // namespace nimbrel::qxplayer
