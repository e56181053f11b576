// What is played: every sample, from disk and over HTTP, into windows and the sound device.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <list>
#include <set>

#include "engine/front/TestPlay.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TestDisplay.h"

namespace nimbrel::qxplayer {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What the live and audio traits report, from the pipeline's threads.
struct Observed {
    // Guards the fields below. The tests read them without it only once the player, and with it
    // the traits, is gone.
    std::mutex mutex;
    int packets[2] = {}, keyFrames = 0;
    // -1 stands for no sound yet. Pictures shown before the first sound add no lead, as there is
    // nothing to measure them against.
    int64_t lastAudioPts = -1;
    std::vector<int64_t> videoLeadsMs;  // of each picture over the sound
    std::vector<std::string> texts;
    AudioFormatRecord format;
    int64_t samples = 0;
    int releases = 0;

    // Copies the member out under the lock, so a test can sort or erase in its copy while the
    // pipeline goes on appending to the original.
    template <class Result>
    Result read(Result Observed::*member) {
        std::lock_guard lock(mutex);
        return this->*member;
    }
};

// One class for three kinds of trait: the type picks the function table, and the entries end up in
// with, which edits the Observed under its lock. The Observed must outlive the player, since the
// destructor still counts itself there, so the tests declare it before their TestPlay.
class ObservingTrait final : public QxNativeTrait {
public:
    static void install(const TestPlay& play, TraitType type, Observed& observed) {
        // The tables have unrelated types, so the address travels as a void pointer and the type
        // has to tell which table it is. Whatever is neither live nor voice gets the proxy's
        // table.
        const void* table = type == kLiveTrait    ? static_cast<const void*>(&kLive)
                            : type == kVoiceTrait ? static_cast<const void*>(&kVoice)
                                                  : &kProxy;
        QxTraitObject trait(type, new ObservingTrait(type, table, observed));
        play->setTraitObject(type, trait);
    }

private:
    ObservingTrait(TraitType type, const void* table, Observed& observed)
        : QxNativeTrait(type, 1, table), mObserved(observed) {}
    ~ObservingTrait() override {
        // Lets a test check, once the player is gone, that its traits were released, and no more
        // than once each.
        with(this, [](Observed& o) { ++o.releases; });
    }

    // The edit runs with the lock held, so it must not call read or with on the same Observed: the
    // mutex isn't recursive. The constant 0 lets open and write hand the result straight back to
    // their table.
    static int32_t with(QxNativeTrait* self, const std::function<void(Observed&)>& edit) {
        Observed& observed = static_cast<ObservingTrait*>(self)->mObserved;
        std::lock_guard lock(observed.mutex);
        edit(observed);
        return 0;
    }
    static int32_t open(QxNativeTrait* self, const AudioFormatRecord* format) {
        return with(self, [&](Observed& o) { o.format = *format; });
    }
    // Adds up over all frames, so a total above 0 proves that sound went through this trait.
    static int32_t write(QxNativeTrait* self, AudioFrameRecord* frame) {
        return with(self, [&](Observed& o) { o.samples += frame->samples; });
    }

    static const LiveFunctions kLive;
    static const VoiceFunctions kVoice;
    static const AudioProxyFunctions kProxy;
    Observed& mObserved;
};

// The entries go by position, so a nullptr keeps the place of a hook that isn't observed.
const LiveFunctions ObservingTrait::kLive = {
    nullptr,
    [](QxNativeTrait* self, int32_t stream, int64_t, int64_t, const String& json) {
        with(self, [&](Observed& o) {
            ++o.packets[stream];
            // Adds 1 only where the text matches to the letter. A space or another field in the
            // JSON would make the packet count as no key frame.
            o.keyFrames += json.toStdString() == R"({"keyframe":true})";
        });
    },
    [](QxNativeTrait* self, int32_t stream, int64_t, int64_t pts, const String&) {
        with(self, [&](Observed& o) {
            // The order of the calls decides: a picture is measured against the last sound
            // reported before it. Sound at 1000 followed by a picture at 960 gives a lead of -40,
            // a picture that is behind.
            if (stream == 1) o.lastAudioPts = pts;
            if (stream == 0 && o.lastAudioPts >= 0) o.videoLeadsMs.push_back(pts - o.lastAudioPts);
        });
    },
    nullptr,
    [](QxNativeTrait* self, int64_t, int64_t, const String& text) {
        with(self, [&](Observed& o) { o.texts.push_back(text.toStdString()); });
    },
};
const VoiceFunctions ObservingTrait::kVoice = {open, write, nullptr, nullptr, nullptr, nullptr, nullptr};
// The proxy's entries return nothing, so the lambdas call open and write and drop the result.
const AudioProxyFunctions ObservingTrait::kProxy = {
    [](QxNativeTrait* self, const AudioFormatRecord* format) { open(self, format); },
    [](QxNativeTrait* self, AudioFrameRecord* frame) { write(self, frame); },
    nullptr,
};

// An empty recording gives 0 just as silence does, so a test for silence must first see to it that
// time has passed. The absolute value is taken as an int, so -32768 gives 32768 and doesn't
// overflow.
int peakOf(const std::vector<int16_t>& samples) {
    int peak = 0;
    for (const int16_t sample : samples) peak = std::max(peak, std::abs(sample));
    return peak;
}

// What a sample must yield: the exact number of pictures, the number of size notices, and whether
// picture times never fall. The defaults fit an ordinary file with pictures of one size.
struct Sample {
    const char* name;
    size_t pictures;
    size_t sizes = 1;
    bool timeRises = true;
};
// GoogleTest finds this by its argument's type, and names the sample in a failure instead of
// dumping the bytes of the struct.
void PrintTo(const Sample& sample, std::ostream* out) { *out << sample.name; }

class EverySample : public testing::TestWithParam<Sample> {};

// Plays the sample from disk and through the test server, and compares the hashes of the pictures,
// so a difference shows even where the counts agree.
TEST_P(EverySample, PlaysToItsEndFromDiskAndOverHttp) {
    const Sample& sample = GetParam();
    test::LiveOrigin origin;
    // The counts below are exact, and at threefold speed a late picture must not be dropped to
    // catch up.
    const TestOptions everyPicture = {{option::kSetFramesDrop, 0},
                                      {option::kEnableOptimizeLivePtsRollback, 1}};
    TestPlay fromDisk(mediaPath(sample.name), everyPicture);
    TestPlay overHttp(origin.url(std::string("/file/") + sample.name), liveOptions(everyPicture));
    // Both are started before either is awaited, so they play side by side and the test takes
    // about as long as one of them.
    for (TestPlay* play : {&fromDisk, &overHttp}) {
        (*play)->setSpeed(3);
        play->start();
    }

    std::vector<size_t> hashes[2];
    for (TestPlay* play : {&fromDisk, &overHttp}) {
        ASSERT_TRUE(play->await(notice::kPlayCompleted));
        const TestPlay::Record record = play->record();
        EXPECT_THAT(record.codes(notice::kError), IsEmpty());
        EXPECT_EQ(record.count(notice::kAudioRenderStart), 1u);
        // The comparison turns into 0 or 1: a sample with pictures must announce its first one
        // exactly once, a sample of sound alone not at all.
        EXPECT_EQ(record.count(notice::kVideoRenderStart), sample.pictures > 0);
        EXPECT_EQ(record.count(notice::kVideoSizeChanged), sample.sizes);
        EXPECT_EQ(record.pictures.size(), sample.pictures);
        // Equal neighbouring times still count as sorted. Where timeRises is false the order must
        // really be broken, so a player that smoothed the jump away would fail.
        EXPECT_EQ(std::ranges::is_sorted(record.pictures, {}, &TestPlay::Picture::ptsMs), sample.timeRises);
        // The comparison serves as the index: 0 for the disk, 1 for HTTP.
        for (const auto& picture : record.pictures) hashes[play == &overHttp].push_back(picture.hash);
    }
    EXPECT_EQ(hashes[0], hashes[1]);
}

// The numbers describe the media files, so an entry has to change along with its file. Samples
// without pictures need 0 sizes as well, because the default is 1.
const Sample kSamples[] = {
    {"audio_only.flv", 0, 0},
    {"audio_starts_late.flv", 200},
    {"encoder_change.m3u8", 250},
    {"h264_aac.flv", 250},
    {"h264_aac_fragmented.mp4", 250},
    {"h264_sei_json.flv", 200},
    {"hevc_aac.ts", 250},
    {"hevc_aac_codec_id_12.flv", 250},
    {"hevc_aac_extended_header.flv", 250},
    {"hevc_aac_fragmented.mp4", 250},
    {"hls_fmp4/index.m3u8", 250},
    {"hls_ts/index.m3u8", 250},
    {"resolution_change.flv", 275, 2},
    {"sound_adpcm.flv", 0, 0},
    {"sound_mp3_24_khz.flv", 0, 0},
    {"sound_nellymoser.flv", 0, 0},
    {"sound_speex.flv", 0, 0},
    {"timestamps_jump_back.flv", 200, 1, false},
    {"vvc_aac.mp4", 250},
    {"vvc_aac.ts", 250},
    {"vvc_aac_extended_header.flv", 250},
};
INSTANTIATE_TEST_SUITE_P(Playback, EverySample, testing::ValuesIn(kSamples));

TEST(Playback, TellsTheShapeOfSamplesThatAreNotSquare) {
    TestPlay play(mediaPath("../../engine/decode/testdata/vvc_anamorphic.flv"));
    ASSERT_TRUE(play.start().await(notice::kPlayCompleted));
    // Two numbers are packed into one code, the first in the low 16 bits: 4 + (3 << 16) is 196612
    // for 4:3, and 7 + (5 << 16) is 327687 for 7:5. Both changes must be told, in this order.
    EXPECT_THAT(play.record().codes(notice::kSarChanged), testing::ElementsAre(4 + (3 << 16), 7 + (5 << 16)));
}

TEST(Playback, ALiveStreamIsSeenInTheWindowAndHeard) {
    test::TestWindow window(640, 360);
    SoundFile sound;
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
    // The screenshot is taken when the wait begins, so a still picture left over from earlier
    // doesn't pass: something has to change after the call.
    const auto moves = [&] {
        return window.waitFor([last = window.screenshot()](const auto& shot) { return shot != last; });
    };
    const QxWindowClient client = QxWindowFactory::fromWin32Window(window.handle(), 640, 360);
    // Takes the player away from the window that TestPlay brought along, which is why its record
    // stays without pictures below.
    client.bindPlayer(play.player());
    play.start();

    ASSERT_TRUE(window.waitForPicture());
    EXPECT_TRUE(moves());
    EXPECT_TRUE(eventually([&] { return peakOf(sound.samples()) > 1000; }));
    EXPECT_THAT(play.record().pictures, IsEmpty()) << "the window that was bound before";
    // A live stream has no end to measure, so its duration is told as 0.
    EXPECT_EQ(play->getDuration(), 0);

    // The host may do to its window what it likes, and have a client for each size.
    window.resize(320, 240);
    EXPECT_TRUE(window.waitForPicture());
    const QxWindowClient smaller = QxWindowFactory::fromWin32Window(window.handle(), 320, 240);
    // The second round binds the 640 by 360 client again while the window measures 320 by 240, so
    // a client must draw even when its size no longer fits.
    for (const QxWindowClient& bound : {smaller, client}) {
        bound.bindPlayer(play.player());
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(moves());  // one may have been on its way
    }
    window.destroy();
    // The player is still bound to a window that is gone. Its clock has to run on for more than
    // 300 ms, and binding another window must bring the pictures back.
    const int64_t positionMs = play->getCurrentPosition();
    EXPECT_TRUE(eventually([&] { return play->getCurrentPosition() > positionMs + 300; }));
    play.window().bindPlayer(play.player());
    EXPECT_TRUE(play.awaitMorePictures(3));
}

TEST(Playback, FailsWhereTheWindowNeverComes) {
    test::TestWindow window(160, 90);
    // Gone before it is bound, so the player never gets a window it can draw in. That is an error,
    // unlike the loss of a window in mid-play, which the test above expects the player to survive.
    window.destroy();
    TestPlay play(mediaPath("h264_aac.flv"));
    QxWindowFactory::fromWin32Window(window.handle(), 160, 90).bindPlayer(play.player());
    ASSERT_TRUE(play.start().await(notice::kError));
    EXPECT_THAT(play.record().codes(notice::kError), ElementsAre(error::kOpenDeviceFailed));
    EXPECT_THAT(play.record().codes(notice::kVideoRenderStart), testing::SizeIs(1)) << "it has had its time";
}

TEST(Playback, AWindowShowsOnlyThePlayerThatWasBoundLast) {
    test::LiveOrigin origin;
    TestPlay first(origin.url("/live/h264_aac.flv"), liveOptions());
    TestPlay second(origin.url("/live/audio_only.flv"), liveOptions());
    // The count is taken right after the window is lost, so not even a picture that was on its way
    // may come later. The clock must move on by more than 300 ms too, as a player that stands
    // still would also draw nothing.
    const auto drawsNoMore = [&] {
        const size_t pictures = first.record().pictures.size();
        const int64_t positionMs = first->getCurrentPosition();
        return eventually([&] { return first->getCurrentPosition() > positionMs + 300; }) &&
               first.record().pictures.size() == pictures;
    };
    // Destroying comes last because the loop binds the same window again at the start of each
    // round. The second player is never started: being bound is enough to take the window over.
    const std::function<void()> waysToLoseIt[] = {
        [&] { first.window().bindPlayer(second.player()); },
        [&] { first.window().unbindPlayer(); },
        [&] { QxWindowFactory::destroy(first.window()); },
    };
    first.start();
    for (const auto& lose : waysToLoseIt) {
        first.window().bindPlayer(first.player());
        // Shows that the new binding works before it is taken away. Without this, a window lost in
        // the round before would pass the next check for nothing.
        ASSERT_TRUE(first.awaitMorePictures(3));
        lose();
        EXPECT_TRUE(drawsNoMore());
    }
    EXPECT_FALSE(first.window().isValid());
}

TEST(Playback, AnAppendedWindowShowsThePicturesToo) {
    TestPlay play(mediaPath("h264_aac.flv"), {{option::kMultiWindow, 1}});
    // Is never started and has nothing to play. It only lends its window, whose pictures it
    // records.
    TestPlay owner("");
    ASSERT_TRUE(play.start().awaitMorePictures(1));
    owner.window().bindPlayer(play.player(), BindMode::kAppend);
    EXPECT_TRUE(owner.awaitMorePictures(3));
    // Appending must add a window and not replace the first one, so that one has to go on
    // receiving pictures.
    EXPECT_TRUE(play.awaitMorePictures(3));
    QxWindowFactory::destroy(owner.window());
}

// Of all pictures after the first ones.
void expectPicturesInStep(Observed& observed, size_t after = 0) {
    // The sound is reported when it is queued for the device, a little ahead of the ear.
    std::vector<int64_t> leadsMs = observed.read(&Observed::videoLeadsMs);
    // Leaves at least 11 leads for the median. A failure here returns from this function only, and
    // the calling test goes on.
    ASSERT_GT(leadsMs.size(), after + 10);
    leadsMs.erase(leadsMs.begin(), leadsMs.begin() + static_cast<int64_t>(after));
    std::ranges::sort(leadsMs);
    // The median ignores a few strays: of -120, -80 and 500 it takes -80, which passes. Pictures
    // may trail the reported sound by almost 700 ms, but lead it by less than 40.
    EXPECT_THAT(leadsMs[leadsMs.size() / 2], testing::AllOf(testing::Gt(-700), testing::Lt(40)));
}

TEST(Playback, PicturesKeepStepWithTheSound) {
    Observed observed;
    TestPlay play(mediaPath("h264_aac.flv"), liveOptions());
    ObservingTrait::install(play, kLiveTrait, observed);
    ASSERT_TRUE(play.start().awaitMorePictures(50));
    expectPicturesInStep(observed);
}

TEST(Playback, ATrackJoinsWheneverItBegins) {
    // Bits of the flags in an FLV header, where 1 announces video and 4 announces audio. A header
    // with one of them keeps quiet about the other track, though its tags still come.
    constexpr int kPicturesOnly = 1, kSoundOnly = 4;
    const struct {
        const char* name;
        const char* sample;
        test::LiveOrigin::Habits habits;
    } cases[] = {
        {"pictures that are not announced", "h264_aac.flv", {.headerFlags = kSoundOnly}},
        {"sound that is not announced", "h264_aac.flv", {.headerFlags = kPicturesOnly}},
        {"late pictures", "h264_aac.flv", {.picturesAfterMs = 3000}},
        {"late pictures, not announced", "vvc_aac_extended_header.flv", {kSoundOnly, 0, 2000}},
        {"late sound", "hevc_aac_codec_id_12.flv", {.soundAfterMs = 3000}},
        {"late sound, not announced", "h264_aac.flv", {kPicturesOnly, 2000}},
        {"joined between two key frames", "h264_aac.flv", {.beginsAnywhere = true}},
    };
    test::LiveOrigin origin({.joinAfterMs = 500});
    // The player is declared after the Observed and so destroyed before it, as its traits write
    // there up to their release.
    struct Play {
        Observed observed;
        std::unique_ptr<TestPlay> play;
    };
    // The traits hold references into these entries. A list never moves them as it grows, and the
    // mutex inside couldn't be moved anyway.
    std::list<Play> plays;
    for (const auto& c : cases) {
        // Numbers the paths from /0/live/ to /6/live/, so one server can keep different habits for
        // each case.
        const std::string path = '/' + std::to_string(plays.size()) + "/live/";
        origin.setHabits(path, c.habits);
        Play& play = plays.emplace_back();
        play.play = std::make_unique<TestPlay>(origin.url(path + c.sample), liveOptions());
        ObservingTrait::install(*play.play, kLiveTrait, play.observed);
        play.play->start();
    }
    // The plays have been running together since the loop above. They are judged in the order they
    // were started, and as each is popped when done, the front one belongs to this case.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Play& play = plays.front();
        ASSERT_TRUE(play.play->await(notice::kAudioRenderStart) &&
                    play.play->await(notice::kVideoRenderStart));
        // Leads from before both tracks were running don't count, nor do the 25 after that, while
        // the late track settles in. Of the 75 pictures awaited, about 50 are left to judge.
        const size_t before = play.observed.read(&Observed::videoLeadsMs).size();
        ASSERT_TRUE(play.play->awaitMorePictures(75));
        expectPicturesInStep(play.observed, before + 25);
        EXPECT_EQ(play.play->record().count(notice::kVideoSizeChanged), 1u);
        // The count is for all cases together, so a single reconnect by any player makes it too
        // high.
        EXPECT_EQ(origin.requests().size(), std::size(cases)) << "each on its first connection";
        plays.pop_front();
    }
}

TEST(Playback, VolumeScalesTheSamples) {
    SoundFile sound;
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/audio_only.flv"), liveOptions());
    // The beeps' peaks differ from one to the next; their loud samples on the whole don't.
    const auto levelOfNextBeeps = [&] {
        // Samples of both channels are counted: a second is 88200 of them, and a beep of 80 ms is
        // 7056.
        constexpr size_t kSecond = 44100 * 2, kBeep = kSecond * 80 / 1000;
        // Skips what is recorded already and a quarter of a second more, so that sound queued
        // before a change of volume isn't measured.
        const size_t from = sound.samples().size() + kSecond / 4;
        std::vector<int> loud;
        eventually([&] {
            const std::vector<int16_t> samples = sound.samples();
            // Every attempt scans again from the same place, so what the last one found must go
            // first.
            loud.clear();
            for (size_t i = from; i < samples.size(); ++i) {
                if (std::abs(samples[i]) > 500) loud.push_back(std::abs(samples[i]));
            }
            // Asks for more than 10584 loud samples, which is more than one beep can give, so the
            // level rests on at least two.
            return loud.size() > kBeep * 3 / 2;
        });
        std::ranges::sort(loud);
        // Takes the value three quarters of the way up, which is steadier than the peak. If
        // nothing loud came in time, at throws and the test fails instead of reading past the end.
        return loud.at(loud.size() * 3 / 4);
    };
    ASSERT_TRUE(play.start().await(notice::kAudioRenderStart));
    const int full = levelOfNextBeeps();
    play->setVolume(0.5f);
    ASSERT_TRUE(play.await(notice::kVolumeChanged));
    // With a full level of 8000 this accepts 3000 to 5000.
    EXPECT_NEAR(levelOfNextBeeps(), full / 2, full / 8);
}

TEST(Playback, AMutedStartIsSilentFromTheFirstSample) {
    SoundFile sound;
    TestPlay play(mediaPath("audio_only.flv"), {{option::kStartMuted, 1}});
    play.start();
    // Lets more than a second of playing time go by, so that the silence isn't merely a lack of
    // samples.
    ASSERT_TRUE(eventually([&] { return play->getCurrentPosition() > 1200; }));
    EXPECT_EQ(peakOf(sound.samples()), 0);
    // The fallback of -1 tells a missing answer apart from 0, which means not muted.
    EXPECT_EQ(play->getQuery().getDynamicInt(IntDynamicKey(option::kGlobalMuteState), -1), 1);
    play->setMute(false);
    EXPECT_EQ(play->getQuery().getDynamicInt(IntDynamicKey(option::kGlobalMuteState), -1), 0);
    EXPECT_TRUE(eventually([&] { return peakOf(sound.samples()) > 1000; }));
}

TEST(Playback, GoesOnWithoutASoundDevice) {
    // SDL's disk driver writes the sound to the file named here. The folder doesn't exist, so
    // opening the device fails.
    setenv("SDL_DISKAUDIOFILE", "/no/such/folder/sound.raw", 1);
    TestPlay play(mediaPath("h264_aac.flv"));
    EXPECT_TRUE(play.start().awaitMorePictures(20));
    EXPECT_THAT(play.record().codes(notice::kError), IsEmpty());

    // The same failure, but this host has asked for it to be an error instead of playing on
    // without sound.
    TestPlay strict(mediaPath("h264_aac.flv"), {{option::kFailWithoutAudioDevice, 1}});
    ASSERT_TRUE(strict.start().await(notice::kError));
    EXPECT_THAT(strict.record().codes(notice::kError), ElementsAre(error::kOpenDeviceFailed));

    // Also when the sound is to wait for its device, and has filled the cache.
    for (const int32_t retries : {1, 0}) {
        SCOPED_TRACE(retries);
        test::LiveOrigin origin;
        TestPlay insisting(origin.url("/live/h264_aac.flv"),
                           liveOptions({{option::kLiveStreamMaxCacheSeconds, 1},
                                        {option::kBoundedVoiceRetry, 1},
                                        {option::kMaxVoiceRetryCount, retries}}));
        EXPECT_TRUE(insisting.start().awaitMorePictures(100));
    }
}

TEST(Playback, TraitsSeePacketsTextsAndSound) {
    // Declared outside the block, so they outlive the player. When the block ends the traits have
    // to be released, and the fields can then be read without the lock.
    Observed live, proxy, voice;
    {
        TestPlay play(mediaPath("h264_sei_json.flv"), liveOptions({{option::kDecodeExternInfo, 1}}));
        ObservingTrait::install(play, kLiveTrait, live);
        ObservingTrait::install(play, kVoiceTrait, voice);
        ASSERT_TRUE(play.start().await(notice::kSei));
        ObservingTrait::install(play, kAudioProxyTrait, proxy);  // while it plays
        ASSERT_TRUE(eventually(
            [&] { return proxy.read(&Observed::samples) > 0 && voice.read(&Observed::samples) > 0; }));

        const TestPlay::Record record = play.record();
        // The notice has been awaited above, so the search finds one and its result can be used
        // without a check.
        const auto sei = std::ranges::find(record.notices, int32_t{notice::kSei}, &TestPlay::Notice::what);
        EXPECT_THAT(live.read(&Observed::texts), testing::Contains(sei->info));
    }
    // There must be more packets than key frames, which shows that the mark isn't put on every
    // packet.
    EXPECT_GT(live.packets[0], live.keyFrames);
    EXPECT_GT(live.keyFrames, 0);
    EXPECT_GT(live.packets[1], 0);
    for (const Observed* audio : {&proxy, &voice}) {
        EXPECT_EQ(audio->format.sampleRate, 44100);
        EXPECT_EQ(audio->format.channels, 2);
    }
    // One release for each of the three traits. A leaked one would leave the sum at 2.
    EXPECT_EQ(live.releases + proxy.releases + voice.releases, 3);
}

TEST(Playback, RadioModeLeavesThePicturesOutAndBringsThemBack) {
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
    // Set before the start, so not even a first picture may slip through.
    play->setRadioMode(true);
    ASSERT_TRUE(play.start().await(notice::kAudioRenderStart));
    const int64_t positionMs = play->getCurrentPosition();
    ASSERT_TRUE(eventually([&] { return play->getCurrentPosition() > positionMs + 500; }));
    EXPECT_THAT(play.record().pictures, IsEmpty());
    play->setRadioMode(false);
    EXPECT_TRUE(play.awaitMorePictures(10));
}

// Where the encoder refreshes the picture piece by piece. The server sends all at once, so that nobody waits.
TEST(Playback, RadioModeBringsThePicturesBackAlsoWhereNoKeyFrameComes) {
    test::FlvFile file = test::FlvFile::parse(test::readFile(mediaPath("hevc_aac_codec_id_12.flv")));
    std::erase_if(file.tags, [](const test::FlvTag& tag) { return tag.isKeyFrame(); });
    // A copy, because the loop appends to file.tags, and growing a vector while walking through it
    // would invalidate the iterators.
    const std::vector<test::FlvTag> round = file.tags;
    for (test::FlvTag tag : round) {
        // Puts the second round behind the first: a tag at 40 ms comes again at 10040. The
        // configuration isn't repeated, as the first round has already given it.
        tag.timeMs += 10'000;
        if (!tag.isConfiguration()) file.tags.push_back(tag);
    }
    test::LiveOrigin origin;
    origin.addFile("refreshed.flv", file.bytes());
    TestPlay play(origin.url("/file/refreshed.flv"));
    play->setRadioMode(true);
    play.start();
    ASSERT_TRUE(eventually([&] { return play->getCurrentPosition() > 500; }));
    play->setRadioMode(false);
    EXPECT_TRUE(eventually([&] {
        // Stays at the fallback of 0 until a first picture has been decoded, which must happen
        // here without a key frame.
        return play->getQuery().getDynamicInt64(Int64DynamicKey(option::kDecodeFirstVideoFrameTime), 0) > 0;
    }));
}

// The pictures that nobody wants are left out at the pace of the sound, which may come behind them.
TEST(Playback, RadioModeNeverSilencesTheSound) {
    using test::FlvTag;
    using Edit = std::function<bool(FlvTag&, int64_t)>;
    constexpr int64_t kTroubleEndsMs = 3000;
    // Builds an edit that drops the sound from fromMs up to, but not including, the end of the
    // trouble. With 1000, a tag at 999 ms stays, those from 1000 to 2999 go, and 3000 is heard
    // again.
    const auto isMuted = [](int64_t fromMs) -> Edit {
        return [=](FlvTag& tag, int64_t ms) {
            return tag.type != FlvTag::kAudio || ms < fromMs || ms >= kTroubleEndsMs;
        };
    };
    const std::pair<const char*, Edit> cases[] = {
        {"a microphone that is muted at first", isMuted(0)},
        {"one that is muted later", isMuted(1000)},
        {"pictures whose time is another",
         [](FlvTag& tag, int64_t) {
             // One hour ahead of the sound, so the two clocks never meet.
             if (tag.type == FlvTag::kVideo) tag.timeMs += 3'600'000;
             return true;
         }},
    };
    for (const auto& [name, edit] : cases) {
        SCOPED_TRACE(name);
        // Both are declared before the server, whose edit writes to them, and so outlive it. The
        // sending time is atomic because the test reads it while the server is running.
        std::optional<int64_t> firstMs;
        std::atomic<int64_t> goodSoundSentTime = 0;
        test::LiveOrigin origin;
        origin.setEdit([&](FlvTag& tag) {
            // Configuration passes untouched and doesn't set the start of the clock. Times count
            // from the first real tag, since a live stream needn't begin at 0.
            if (tag.isConfiguration()) return true;
            if (!firstMs) firstMs = tag.timeMs;
            const int64_t ms = tag.timeMs - *firstMs;
            // Noted once, at the first sound later than 4000 ms. If the last rendering is later
            // than this moment, the player was still being heard after the trouble.
            if (tag.type == FlvTag::kAudio && ms > kTroubleEndsMs + 1000 && goodSoundSentTime == 0)
                goodSoundSentTime = av_gettime_wallclock_ms();
            return edit(tag, ms);
        });
        TestPlay play(origin.url("/live/h264_aac.flv"),
                      liveOptions({{option::kLiveStreamMaxCacheSeconds, 1}}));
        play->setRadioMode(true);
        play.start();
        EXPECT_TRUE(eventually([&] {
            const auto lastHeard = Int64DynamicKey(option::kLastAudioRenderTime);
            return goodSoundSentTime > 0 &&
                   play->getQuery().getDynamicInt64(lastHeard, 0) > goodSoundSentTime;
        }));
        // Sound that comes back only to stall again and again isn't good enough, so the number of
        // buffering notices is limited too.
        EXPECT_LT(play.record().count(notice::kPreBuffering), 20u);
    }
}

TEST(Playback, EightPlayersPlayAtOnce) {
    std::vector<std::unique_ptr<test::TestWindow>> windows;
    for (int i = 0; i < 8; ++i) windows.push_back(std::make_unique<test::TestWindow>(160, 90));
    test::LiveOrigin origin;
    std::vector<std::unique_ptr<TestPlay>> plays;
    std::set<int32_t> ids;
    for (const auto& window : windows) {
        // Alternates the two codecs: players 0, 2, 4 and 6 get H.264, the others HEVC.
        const char* path = plays.size() % 2 ? "/live/hevc_aac_codec_id_12.flv" : "/live/h264_aac.flv";
        TestPlay& play = *plays.emplace_back(std::make_unique<TestPlay>(origin.url(path), liveOptions()));
        QxWindowFactory::fromWin32Window(window->handle(), 160, 90).bindPlayer(play.player());
        ids.insert(play.start()->getPlayerId());
    }
    // A set drops duplicates, so the sizes agree only if all eight ids differ.
    EXPECT_EQ(ids.size(), plays.size());
    for (const auto& window : windows) EXPECT_TRUE(window->waitForPicture());
    for (const auto& play : plays) {
        EXPECT_TRUE(play->await(notice::kAudioRenderStart));
        EXPECT_TRUE(eventually([&] { return (*play)->getCurrentPosition() > 500; }));
    }
}

}  // namespace
}  // namespace nimbrel::qxplayer
