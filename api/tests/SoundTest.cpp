// What a listener hears of a live stream, through SDL's disk driver.
#include <SDL.h>
#include <gmock/gmock.h>

#include <csignal>

#include "api/OrvaneImpl.h"
#include "api/tests/TestHost.h"
#include "engine/audio/TestSound.h"
#include "engine/front/TestPlay.h"
#include "tests/support/TemporaryFolder.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
namespace sound = com::zq::qxm::test;
using com::zq::qxm::AudioFormat;
using nimbrel::qxplayer::eventually;

constexpr AudioFormat kStereo = sound::kPcmStereo;
constexpr AudioFormat kMono{AV_SAMPLE_FMT_S16, 22050, 1};

// Whole seconds of the tone as PCM tags.
void appendTone(test::FlvFile& file, const AudioFormat& format, int seconds,
                double amplitude = sound::kToneAmplitude, int tagMs = 20) {
    // In FLV this byte holds the codec in its upper half, then two bits for the rate, one for
    // 16-bit samples and one for stereo.
    constexpr char kPcm44kStereo = 0x3F, kPcm22kMono = 0x3A;
    // At 20 ms a frame has 882 samples at 44100 Hz and 441 at 22050 Hz.
    sound::Tone tone{
        .format = format, .frameSamples = format.sampleRate * tagMs / 1000, .amplitude = amplitude};
    for (int i = 0; i < seconds * 1000 / tagMs; ++i) {
        const sound::Frame frame = tone.next();
        std::string body(1, format == kStereo ? kPcm44kStereo : kPcm22kMono);
        body.append(reinterpret_cast<const char*>(audioFrameOf(*frame)->data[0]),
                    tone.frameSamples * format.bytesPerSampleFrame());
        // The time follows from the number of tags already in the file, so a second call goes on
        // where the first ended: after 150 tags of 20 ms the next one is at 3000 ms. This holds
        // only while a file's tags all have the same length.
        file.tags.push_back({test::FlvTag::kAudio, static_cast<int64_t>(file.tags.size()) * tagMs, body});
    }
}

class Sound : public PlayerTest {
protected:
    // The base class has chosen SDL's dummy driver, and this replaces it before a play can open a
    // device. The disk driver writes the samples to the file in place of playing them.
    Sound() {
        setenv("SDL_AUDIODRIVER", "disk", 1);
        setenv("SDL_DISKAUDIOFILE", mRecording.c_str(), 1);
    }
    // Members are destroyed after this body, so the player is gone before the folder that it
    // records into.
    ~Sound() override { release(); }

    void playTone(const std::string& settings = "{}", double amplitude = sound::kToneAmplitude) {
        test::FlvFile file;
        appendTone(file, kStereo, 4, amplitude);
        play(file, settings);
    }
    void play(const test::FlvFile& file, const std::string& settings = "{}") {
        origin.addFile("tone.flv", file.bytes());
        playSample(settings, "tone.flv");
    }

    // Waits until the last fifth of a second is the unbroken tone at that level.
    AssertionResult hear(double peak, const AudioFormat& format = kStereo) {
        sound::Sound last;
        // The recording grows while the player runs, so each try reads it anew and judges only its
        // end. Earlier levels no longer matter.
        const bool isHeard = eventually([&] {
            const std::string bytes = test::readFile(mRecording);
            // A fifth of a second in stereo is 8820 x 2 = 17640 samples. The total is rounded down
            // to whole groups of four bytes, so a half-written stereo pair can't swap the
            // channels: 4003 bytes count as 2000 samples.
            const size_t count = format.sampleRate / 5 * format.channels, total = bytes.size() / 4 * 2;
            if (total < count) return false;
            last = {.sampleRate = format.sampleRate, .samples = {}};
            last.append({reinterpret_cast<const int16_t*>(bytes.data()) + total - count, count},
                        format.channels);
            // Silence has no pitch to compare, and it must be exact: a muted player may not leave
            // even a faint rest.
            if (peak == 0) return last.peak() == 0;
            return std::abs(last.peak() - peak) < 0.01 && std::abs(last.hertz() - sound::kToneHz) < 10;
        });
        return isHeard ? AssertionSuccess()
                       : AssertionFailure() << last.peak() << " at " << last.hertz() << " Hz";
    }
    bool levelBecomes(int32_t db) {
        // The default of 1 is none of the levels that the tests wait for, so a value that isn't
        // there yet can't pass.
        return eventually([&] { return player->getIntProperty("SarnexKeyGetVoiceDB", 1) == db; });
    }

    const test::TemporaryFolder mFolder;
    const std::string mRecording = mFolder.path() / "sound";
};

TEST_F(Sound, FollowsVolumeMuteAndPause) {
    playTone(R"({"StreamVoiceDBEnable": 1})");
    ASSERT_TRUE(hear(0.5));
    // A sine with a peak of 0.5 has a root mean square of 0.354, and 20 x log10(0.354) is about -9
    // dB.
    EXPECT_TRUE(levelBecomes(-9));
    player->setPlayerVolume(0.5);
    EXPECT_TRUE(hear(0.25));
    player->setMute(true);
    EXPECT_TRUE(hear(0));
    // The volume is set while the sound is muted and shows after that. At 1.5 the tone returns at
    // its own 0.5, not at 0.75, so a volume above 1 doesn't amplify.
    player->setPlayerVolume(1.5);
    player->setMute(false);
    EXPECT_TRUE(hear(0.5));
    player->pause();
    EXPECT_TRUE(hear(0));
    player->play();
    EXPECT_TRUE(hear(0.5));
    // Neither mute nor pause may bring a second notice of the first sound.
    EXPECT_THAT(journal->lines("audio"), ElementsAre("audio true"));
}

// A host may quit SDL as soon as the observer is gone.
TEST_F(Sound, TheObserverOutlivesADeviceThatIsSlowToClose) {
    // The disk driver now waits 1.5 seconds for each buffer, and closing the device has to sit out
    // such a wait.
    setenv("SDL_DISKAUDIODELAY", "1500", 1);
    playTone();
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(mRecording); }));
    ASSERT_TRUE(await({"audio true"}));
    release();
    // Checked straight after the observer's end, without waiting: by then the player must have
    // shut SDL's audio down.
    EXPECT_FALSE(SDL_WasInit(SDL_INIT_AUDIO));
    // The environment belongs to the whole process, so the delay would slow down the tests that
    // follow.
    unsetenv("SDL_DISKAUDIODELAY");
}

// As a stop does it, while the engine still plays.
TEST_F(Sound, ForTheObserverAloneNeverOpensADevice) {
    player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteBuffer);
    // With false the sound goes to the observer alone. With true, as in GoesOnWhenAnObserverJoins,
    // the device plays on as well.
    player->enableAudioFrameObserver(true, false, OrvaneAudioBufferTypeByteArray);
    playSample();
    ASSERT_TRUE(await({"device", "sound"}));
    onPlayerThread([](PlayerContext& context) { context.mediaPlayer->closeAllTraits(false); });
    const int before = journal->pictures;
    // More than ten further pictures give a device the time to open wrongly. Without them the
    // missing file would prove little.
    ASSERT_TRUE(eventually([&] { return journal->pictures > before + 10; }));
    EXPECT_FALSE(std::filesystem::exists(mRecording));
}

TEST_F(Sound, SoftGainLiftsAndClips) {
    player->setProperty("SarnexKeySetAudioSoftGainEnable", 1);
    // The gain is in percent: 150 lifts the peak from 0.5 to 0.75, and 400 would lift it to 2,
    // which is cut off at 1.
    player->setProperty("SarnexKeySetAudioSoftGain", 150);
    playTone();
    ASSERT_TRUE(hear(0.75));
    player->setProperty("SarnexKeySetAudioSoftGain", 400);
    EXPECT_TRUE(hear(1));
}

TEST_F(Sound, SoftGainSetWhileOffCountsAtTheNextPlay) {
    player->setProperty("SarnexKeySetAudioSoftGainEnable", 1);
    player->setProperty("SarnexKeySetAudioSoftGain", 0);
    player->setProperty("SarnexKeySetAudioSoftGainEnable", 0);
    // Set while the gain is off, 150 has to replace the earlier 0, or the next play would be
    // silent.
    player->setProperty("SarnexKeySetAudioSoftGain", 150);
    player->setProperty("SarnexKeySetAudioSoftGainEnable", 1);
    playTone();
    EXPECT_TRUE(hear(0.75));
}

TEST_F(Sound, GoesOnWhenAnObserverJoins) {
    playTone();
    ASSERT_TRUE(hear(0.5));
    player->enableAudioFrameObserver(true, true, OrvaneAudioBufferTypeByteArray);
    // The observer gets 32-bit planar samples: 20 ms at 44100 Hz are 882 of them, and 882 x 4
    // bytes make 3528, the length of one channel.
    EXPECT_TRUE(await({"device 44100 2 8", "sound 32 true 882 3528"}));
    player->setPlayerVolume(0.5);
    EXPECT_TRUE(hear(0.25));
}

// Every frame is checked: a starved player reopens its stream, and each reopen counts frames and notices
// anew.
TEST_F(Sound, SilenceIsMeasuredAndReported) {
    playTone(R"({"StreamVoiceDBEnable": 1, "CheckSilenceInterval": 1})", 0);
    // Digital silence has no finite level in decibels, so a fixed lowest value stands for it.
    EXPECT_TRUE(levelBecomes(-91));
    EXPECT_TRUE(eventually([&] {
        bool isCounted = false;
        // The flag can be a plain local, since onPlayerThread returns only after the work is done.
        onPlayerThread([&](PlayerContext& context) {
            isCounted = context.lockReport()->interval.silenceDetectedCount > 0;
        });
        return isCounted;
    }));
}

TEST_F(Sound, SilentStretchesGoIntoTheReport) {
    test::FlvFile file;
    appendTone(file, kStereo, 3, 0);
    appendTone(file, kStereo, 30);
    play(file, R"({"StreamVoiceDBEnable": 1,
                   "LogSilentVoice": {"Enable": 1, "CheckInterval": 20, "SilenceVoiceThreshold": -40}})");
    // The level of the tone shows that the silence is over, so there is a finished stretch to
    // report. The tone then lasts, so there is just one, under the key 1.
    ASSERT_TRUE(levelBecomes(-9));
    ASSERT_TRUE(hear(0.5));
    const Json stretches = stopAndReport().optJSONObject("silent_voice_event");
    ASSERT_THAT(stretches.keys(), ElementsAre("1"));
    EXPECT_LT(stretches.getJSONObject("1").getInt("average_db"), -40);
}

TEST_F(Sound, GoesToANativeProcessorInPlaceOfTheObserver) {
    // The fields are atomic because the processor's callbacks may write them on another thread
    // while the test reads them.
    struct Heard {
        std::atomic<int32_t> sampleRate = 0;
        std::atomic<bool> tone = false;
    } heard;
    TesselNativeAudioProcessor processor{};
    processor.userData = &heard;
    processor.onOpen = [](void* user, int32_t rate, int32_t, int32_t) {
        static_cast<Heard*>(user)->sampleRate = rate;
    };
    processor.onProcess = [](void* user, TesselNativeAudioProcessor::Frame* frame, uint32_t samples,
                             int64_t) {
        // The samples are planar floats, and the second plane is the right channel. Its highest
        // value must reach the tone's peak.
        const std::span right(reinterpret_cast<const float*>(frame->planes[1]), samples);
        if (std::abs(std::ranges::max(right) - sound::kToneAmplitude) < 0.01)
            static_cast<Heard*>(user)->tone = true;
    };
    player->setProperty("SarnexKeySetNativeAudioProcessor", reinterpret_cast<int64_t>(&processor));
    player->enableAudioFrameObserver(true, false, OrvaneAudioBufferTypeByteArray);
    playTone();
    EXPECT_TRUE(hear(0.5));
    EXPECT_TRUE(eventually([&] { return heard.tone.load(); }));
    // The processor and what it writes to live on this stack, so the player must be gone before
    // the test returns. That is also why the checks above don't end the test early.
    release();
    EXPECT_EQ(heard.sampleRate, 44100);
    // The observer was asked for too, but the processor takes its place, so not a single block may
    // reach it.
    EXPECT_EQ(journal->soundBlocks, 0);
}

TEST_F(Sound, SlowPlayStretchesItAtTheSamePitch) {
    test::FlvFile file;
    // Three levels make the middle second recognizable in the recording. At half speed it has to
    // last two seconds.
    appendTone(file, kStereo, 2, 0.1);
    appendTone(file, kStereo, 1, 0.5);
    appendTone(file, kStereo, 30, 0.3);
    // The marks are 500 and 600 seconds, far beyond the 33 that the file holds, so the slow speed
    // lasts for the whole play.
    play(file, R"({"NetworkAdapt": {"Enabled": 1, "HurryMillisecond": 600000, "HurryInterval": 20,
                                    "SlowMillisecond": 500000, "SlowSpeed": 0.5}})");
    ASSERT_TRUE(hear(0.3));

    // Only the loud second has samples above this level, and they are this share of it.
    constexpr double kLevel = 0.4;
    // A sine with a peak of 0.5 is above 0.4 where its absolute value passes 0.8 of the peak,
    // which is 2 x acos(0.8) / pi, or 41 percent of the time.
    const double share = 2 * std::acos(kLevel / 0.5) / std::numbers::pi;
    const std::string bytes = test::readFile(mRecording);
    sound::Sound all;
    all.append({reinterpret_cast<const int16_t*>(bytes.data()), bytes.size() / sizeof(int16_t)},
               kStereo.channels);
    const auto loud =
        std::ranges::count_if(all.samples, [](double sample) { return std::abs(sample) > kLevel; });
    // Two seconds have 88200 samples, about 36100 of them above the level. Dividing by the share
    // and the rate gives the 2 back. Play at normal speed would give 1, well outside the
    // tolerance.
    EXPECT_NEAR(loud / share / kStereo.sampleRate, 2, 0.3);
    stopAndReport();
    EXPECT_THAT(journal->events("playing").at(0).getString("speed_switch_info"), HasSubstr("0.500000:"));
}

TEST_F(Sound, KeepsItsPitchThroughAChangeOfFormat) {
    test::FlvFile file;
    appendTone(file, kStereo, 2);
    appendTone(file, kMono, 30, 0.3);
    play(file);
    // The end of the recording is read as 22050 Hz mono. Sound left at the old rate would show a
    // wrong pitch here.
    EXPECT_TRUE(hear(0.3, kMono));
    EXPECT_THAT(journal->lines("error"), IsEmpty());
}

TEST_F(Sound, AGapIsReportedWhenTheSoundReturns) {
    playTone();
    ASSERT_TRUE(hear(0.5));
    origin.setPace(0);
    ASSERT_TRUE(await({"stall start"}));
    origin.setPace(1);
    EXPECT_TRUE(await({"gap in the sound"}));
    EXPECT_TRUE(hear(0.5));
}

// Where the publisher's clock is slower than the device's, the time comes when every sound is a little late.
TEST_F(Sound, IsBufferedWhereItIsLateThoughItNeverStaysAway) {
    playTone();
    ASSERT_TRUE(hear(0.5));
    // Each second of play brings only 0.8 seconds of sound, so what is buffered shrinks by 0.2
    // seconds until it runs out.
    origin.setPace(0.8);
    EXPECT_TRUE(await({"stall start", "stall end"}));
}

TEST_F(Sound, InLongFramesIsNoRowOfGaps) {
    test::FlvFile file;
    // A tag now holds 17640 samples, 400 ms of sound. The pause between two such arrivals is
    // normal and must not be taken for a gap.
    appendTone(file, kStereo, 4, sound::kToneAmplitude, 400);
    player->enableAudioFrameObserver(true, true, OrvaneAudioBufferTypeByteArray);
    play(file);
    ASSERT_TRUE(eventually([&] { return journal->soundBlocks >= 8; }));
    EXPECT_THAT(journal->lines("gap"), IsEmpty());
}

TEST_F(Sound, WithoutADeviceThePicturesGoOn) {
    setenv("SDL_AUDIODRIVER", "none", 1);
    playSample();
    // The notice of the first sound comes even though no device could be opened, and the lack of
    // one is no error for the host.
    EXPECT_TRUE(await({"audio true", "picture", "picture"}));
    EXPECT_THAT(journal->lines("error"), IsEmpty());
}

TEST_F(Sound, LeavesTheHostItsSignals) {
    playTone();
    ASSERT_TRUE(await({"audio true"}));
    // SDL can install handlers of its own for these two signals when it starts. Calling sigaction
    // without a new action only reads the present one, and a signal that was ignored from the
    // start is fine too.
    for (const int number : {SIGINT, SIGTERM}) {
        struct sigaction action {};
        sigaction(number, nullptr, &action);
        EXPECT_TRUE(action.sa_handler == SIG_DFL || action.sa_handler == SIG_IGN);
    }
}

}  // namespace
}  // namespace tesselplayer::orvane
