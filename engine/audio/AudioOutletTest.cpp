/*
 * Checks the audio outlet by feeding frames and control packs into a pipeline and comparing what
 * comes out. One group of tests lets SDL write the sound to a file, and reads the samples back
 * from it. Another replaces the device by a script that sets latency, answers and opening, and
 * looks at the log of messages, frame times and clock values. The last few feed numbers straight
 * into the timeline, position and drop policy classes. Options and script are mostly set before
 * start(), and settle() or finish() comes before a check, because the outlet works on a thread of
 * its own.
 */
#include <SDL.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <list>
#include <thread>

#include "engine/audio/TestAudioPipeline.h"
#include "engine/audio/voice/AVVoicePool.h"
#include "tests/support/TemporaryFolder.h"

namespace com::zq::qxm::test {
namespace {

using testing::ElementsAre;

// SDL's disk driver as the device.
class AudioOutletOnSdl : public testing::Test {
protected:
    // SDL reads these variables when its audio subsystem starts, so they must be set before a test
    // opens a device. mFile already has its value here, since member initializers run before the
    // constructor's body.
    AudioOutletOnSdl() {
        setenv("SDL_AUDIODRIVER", "disk", 1);
        setenv("SDL_DISKAUDIOFILE", mFile.c_str(), 1);
    }
    // A device may close in the background, and until then SDL keeps its driver.
    ~AudioOutletOnSdl() override {
        while (SDL_WasInit(SDL_INIT_AUDIO)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
        // Tests in one process share the file name, so a file left behind would reach the next
        // test. A test that has made no file is fine, as remove() then just returns false.
        std::filesystem::remove(mFile);
    }

    // Without the silences: a busy machine makes some.
    template <class Steps>
    Sound record(Steps steps) {
        {
            // The inner scope destroys the pipeline before its recording is read.
            TestAudioPipeline pipeline;
            pipeline.script.usesSdl = true;
            pipeline.start();
            // A failed ASSERT inside the steps returns from their lambda only. The rest of
            // record() still runs and ends the pipeline in order.
            steps(pipeline);
            // More silence than the voice holds pushes the last of the sound out.
            for (int i = 0; i < 14; ++i) pipeline.push(constantFrame(pipeline.tone.format, {0}).release());
            pipeline.finish();
        }
        Sound sound{.sampleRate = 44100, .samples = {}};
        sound.append(recordedSamples(), 2);
        // This also strips zeros that belong to the tone itself, so an expected sound must be
        // stripped in the same way before it is compared.
        std::erase(sound.samples, 0);
        return sound;
    }

    // Reads all that has been written so far, also while the device is still writing. The size is
    // taken first, so samples that arrive during the read wait for the next call, and half a
    // sample at the end is cut off. file_size() throws when there is no file, so callers first
    // wait for a sign that the device has opened.
    std::vector<int16_t> recordedSamples() const {
        std::vector<int16_t> values(std::filesystem::file_size(mFile) / sizeof(int16_t));
        std::ifstream(mFile).read(reinterpret_cast<char*>(values.data()), values.size() * sizeof(int16_t));
        return values;
    }

    // Polls for at least a minute, 6000 times 10 ms, and looks before it sleeps, so a condition
    // that already holds costs nothing. It only returns false at the end, and the caller has to
    // assert on it.
    static bool eventually(const std::function<bool()>& condition) {
        for (int i = 0; i < 6000; ++i) {
            if (condition()) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }

    // The process id keeps test runs that go on side by side from writing to the same file.
    const std::string mFile = testing::TempDir() + "sound-" + std::to_string(getpid());
};

// Pauses twenty times while 30 frames play. Pointwise also compares the lengths, so a sample that
// is lost or played twice at a pause makes the test fail.
TEST_F(AudioOutletOnSdl, PlaysEverySampleOnceThroughPauses) {
    const Sound sound = record([](TestAudioPipeline& pipeline) {
        pipeline.play(30);
        ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
        for (int i = 1; i <= 20; ++i) {
            pipeline.tell(AVCtlPack0(pack::kPause));
            // The resume has to wait for the report of the i-th pause. Sent sooner, it could
            // withdraw the pause before the outlet's thread had noticed it.
            ASSERT_TRUE(
                pipeline.events->await([&](auto& log) { return log.count(MessageKind::kPaused) == i; }));
            pipeline.tell(AVCtlPack0(pack::kResume));
        }
    });
    Sound expected;
    // A second tone from the beginning yields the same 30 frames that the pipeline was given, here
    // already in the format of the device.
    Tone tone{.format = kPcmStereo};
    for (int i = 0; i < 30; ++i) expected.append(*tone.next());
    std::erase(expected.samples, 0);
    // The tolerance of 0.0001 is about three steps of a 16-bit sample, 1/32768 each, and leaves
    // room for rounding in the conversion.
    EXPECT_THAT(sound.samples, testing::Pointwise(testing::DoubleNear(0.0001), expected.samples));
}

TEST_F(AudioOutletOnSdl, KeepsToVolumeAndMute) {
    // At full volume the tone peaks at 0.5. Volume 0.5 halves that to 0.25, and mute wins over
    // volume 1. Both -1 and 1.5 lie outside the range and are expected to sound like full volume.
    const struct {
        float volume;
        int32_t mute;
        double peak;
    } cases[] = {{-1, 0, 0.5}, {0.5f, 0, 0.25}, {1.5f, 0, 0.5}, {1, 1, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.volume);
        const Sound sound = record([&](TestAudioPipeline& pipeline) {
            pipeline.outlet->setVolume(c.volume, c.volume);
            pipeline.outlet->setIntValue(key::kMute, c.mute);
            pipeline.play(2);
        });
        // In the muted case record() strips every sample, so the peak of an empty sound has to be
        // 0.
        EXPECT_NEAR(sound.peak(), c.peak, 0.001);
    }
}

// Plays one constant level, so that two neighbouring samples differ only where the volume is
// moving. A click is then a step that is larger than a gradual change would make.
TEST_F(AudioOutletOnSdl, ReachesANewVolumeWithoutAClick) {
    // The level 0.5 is 16384 as a 16-bit sample. A step between neighbours may be up to 16384 / 64
    // = 256 before it counts as a click.
    constexpr int kFull = 16384, kLargestStep = kFull / 64;
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    // Set before the first frame, so that the sound begins at half volume and has nothing to fade
    // from.
    pipeline.outlet->setVolume(0.5f, 0.5f);
    // A frame lasts 23 ms, so this is some 23 s of sound to change the volume in.
    for (int i = 0; i < 1000; ++i) pipeline.push(constantFrame(kAacStereo, {0.5}).release());
    // Looks at the newest sample in the file. When it equals the level, the change has run its
    // course, and the next one can begin from a known volume.
    const auto hears = [&](int level) {
        return eventually([&] {
            const std::vector<int16_t> samples = recordedSamples();
            return !samples.empty() && samples.back() == level;
        });
    };
    // The file must exist before hears() can read it.
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
    ASSERT_TRUE(hears(kFull / 2));
    // Each turn goes from half to full volume, to mute, and back to half, and waits at each stage
    // until the level has arrived.
    constexpr int kTurns = 4;
    for (int i = 0; i < kTurns; ++i) {
        pipeline.outlet->setVolume(1, 1);
        ASSERT_TRUE(hears(kFull));
        pipeline.outlet->setIntValue(key::kMute, 1);
        ASSERT_TRUE(hears(0));
        pipeline.outlet->setVolume(0.5f, 0.5f);
        pipeline.outlet->setIntValue(key::kMute, 0);
        ASSERT_TRUE(hears(kFull / 2));
    }

    // Without the silences: a busy machine makes some, and one may hide a change.
    std::vector<int16_t> samples = recordedSamples();
    std::erase(samples, 0);
    EXPECT_EQ(samples.front(), kFull / 2) << "what begins isn't faded in";
    int clicks = 0;
    for (size_t i = 1; i < samples.size(); ++i)
        clicks += std::abs(samples[i] - samples[i - 1]) > kLargestStep;
    // If the volume jumped, each turn would show two clicks once the zeros are out, from 8192 to
    // 16384 and from 16384 to 8192, which makes 8 in all. One a turn is allowed, because a silence
    // can swallow part of a gradual change.
    EXPECT_LE(clicks, kTurns);
}

// Lets the sound run out twice, first muted and then not. Only the second time may count as a gap.
TEST_F(AudioOutletOnSdl, CountsTheGapsThatAreHeard) {
    constexpr int kFrames = 20;
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    // The default of -1 differs from 0, so a key that nobody answers can't pass for a count of no
    // gaps.
    const auto gaps = [&] { return pipeline.outlet->getIntValue(key::kSoundGaps, -1); };
    pipeline.outlet->setIntValue(key::kMute, 1);
    pipeline.play(kFrames);
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
    // Twenty stereo frames are 2 * 20 * kFrameSamples values. Twice as many in the file means that
    // the device has gone on for as long again after the sound ran out, so the muted gap has
    // surely happened.
    ASSERT_TRUE(eventually([&] { return recordedSamples().size() > 4 * kFrames * kFrameSamples; }));
    EXPECT_EQ(gaps(), 0);
    pipeline.outlet->setIntValue(key::kMute, 0);
    pipeline.play(kFrames);
    // The new frames run out as well, and this time the gap would be heard.
    EXPECT_TRUE(eventually([&] { return gaps() > 0; }));
}

// The player tells only the outlets that it knows, and knows one only once it is made.
TEST_F(AudioOutletOnSdl, AMuteThatOnlyThePanelHasHeardOfHolds) {
    const Sound sound = record([](TestAudioPipeline& pipeline) {
        // Goes to the panel alone, before the first frame. The outlet's own setIntValue isn't
        // called, so the silence must come from what the outlet side looks up by itself.
        pipeline.panel->setIntField(key::kMute, 1);
        pipeline.play(2);
    });
    EXPECT_EQ(sound.peak(), 0);
}

// Starts 20 players, of which 19 have the same format, and expects an SDL voice for each. Then it
// takes away most of them and checks that a remaining one still plays.
TEST_F(AudioOutletOnSdl, MorePlayersThanSdlHasDevicesAllGetOne) {
    constexpr AudioFormat kMono{AV_SAMPLE_FMT_S16, 22050, 1};
    // A list builds the pipelines in place and leaves the others where they are when one is
    // erased.
    std::list<TestAudioPipeline> pipelines(20);
    pipelines.back().tone.format = kMono;  // which it can't share with any of the others
    for (TestAudioPipeline& pipeline : pipelines) {
        pipeline.script.usesSdl = true;
        pipeline.start();
        pipeline.play(1);
        ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
        EXPECT_EQ(pipeline.outlet->getIntValue(key::kOpenedVoiceType, -1), node::kSdl2Voice);
    }

    // A shared device outlasts the player that opened it, and the pause of another.
    pipelines.pop_back();
    // Of the 19 that are left after pop_back() only the last two stay. The first one, which was
    // the first to open a device in the common format, is gone by now.
    pipelines.erase(pipelines.begin(), std::prev(pipelines.end(), 2));
    // One of the two is paused, and the other must still be heard through the device that they
    // share.
    pipelines.front().tell(AVCtlPack0(pack::kPause));
    pipelines.back().play(15);
    pipelines.back().finish();
    EXPECT_EQ(pipelines.back().outlet->getIntValue(key::kAudioWriteFailCount, -1), 0);
    // A few drops are tolerated, since a busy machine may hold the device up.
    EXPECT_LT(pipelines.back().outlet->getIntValue(key::kAudioDropCount, -1), 5);
}

// Opens a device without any player and lets two sources join and leave. Their levels 1 and 10
// give a different sum for each combination, so the file shows who was playing when.
TEST_F(AudioOutletOnSdl, ADeviceMixesTheSourcesThatPlay) {
    struct Constant final : SDLAudioDevice::Source {
        explicit Constant(int16_t level) : level(level) {}
        // Adds to the buffer instead of overwriting it, which is what lets several sources share
        // one block. The samples are 16 bits wide, as in the format that the test opens below.
        void mixInto(std::span<uint8_t> buffer, int64_t) override {
            for (int16_t& sample : std::span(reinterpret_cast<int16_t*>(buffer.data()), buffer.size() / 2))
                sample += level;
            ++calls;
            calls.notify_all();
        }
        void onDeviceLost() override {}
        // Blocks until the count differs from the one just read. A call that came earlier doesn't
        // satisfy it, so it always stands for a new one.
        void awaitCall() { calls.wait(calls); }

        const int16_t level;
        std::atomic<int> calls{0};
    } first(1), second(10);

    SDL_AudioSpec format{};
    format.freq = 44100;
    format.format = AUDIO_S16SYS;
    format.channels = 1;
    format.samples = 8192;  // more than the file keeps back
    const SDLAudioManager::Device device = SDLAudioManager::instance().open(format);
    ASSERT_TRUE(device);
    device->play(first);
    first.awaitCall();
    device->play(second);
    second.awaitCall();
    device->pause(first);
    second.awaitCall();
    // The first call after the pause may belong to a block that was begun before it and still
    // holds both sources. The second belongs to a block begun afterwards, so the level 10 alone is
    // certain to be in the file.
    second.awaitCall();
    // The sources are local objects that the device calls, so both have to be taken off it before
    // the test ends.
    device->pause(second);
    SDLAudioManager::instance().close(device);

    std::vector<int16_t> levels = recordedSamples();
    std::erase(levels, 0);
    // Reduces each run of equal levels to one: 1, 1, 11, 11, 10 becomes 1, 11, 10.
    levels.erase(std::unique(levels.begin(), levels.end()), levels.end());
    EXPECT_THAT(levels, ElementsAre(1, 11, 10));
}

// A block of 64 samples at 48 kHz lasts only 1.3 ms, which keeps opening and closing quick. The
// callback stays null, which makes SDL queue the sound when a device is opened with this directly.
const SDL_AudioSpec kShortBlocks = [] {
    SDL_AudioSpec format{};
    format.freq = 48000;
    format.format = AUDIO_S16SYS;
    format.channels = 1;
    format.samples = 64;
    return format;
}();

// Fifteen threads ask the manager for a device at the same time. Afterwards the host must still be
// able to open one directly from SDL, so the manager can't have used up all of them.
TEST_F(AudioOutletOnSdl, ManyThatOpenAtOnceLeaveTheHostADevice) {
    std::vector<SDLAudioManager::Device> devices(15);  // as many as SDL has
    {
        // The threads are joined at the end of this scope, so every element is written before it
        // is read below. Each thread writes only its own element, and the vector doesn't grow
        // meanwhile.
        std::vector<std::jthread> players;
        for (auto& device : devices)
            players.emplace_back([&device] { device = SDLAudioManager::instance().open(kShortBlocks); });
    }
    const SDL_AudioDeviceID own = SDL_OpenAudioDevice(nullptr, 0, &kShortBlocks, nullptr, 0);
    // SDL's device ids start above 0, and 0 stands for failure.
    EXPECT_GT(own, 0) << SDL_GetError();
    SDL_CloseAudioDevice(own);
    // Each caller must have got a device, shared or not, and closes it once for its one open().
    for (const auto& device : devices) {
        ASSERT_TRUE(device);
        SDLAudioManager::instance().close(device);
    }
}

// Two threads open and close 150 times each, so that the close of one often meets the open of the
// other.
TEST_F(AudioOutletOnSdl, ADeviceThatClosesLeavesOneThatOpensAlone) {
    const auto takeTurns = [] {
        for (int i = 0; i < 150; ++i) {
            const SDLAudioManager::Device device = SDLAudioManager::instance().open(kShortBlocks);
            ASSERT_TRUE(device);
            std::this_thread::yield();
            // As long as this thread holds a device, a close in the other thread must not shut
            // SDL's audio down.
            ASSERT_TRUE(SDL_WasInit(SDL_INIT_AUDIO));
            SDLAudioManager::instance().close(device);
        }
    };
    std::thread other(takeTurns);
    takeTurns();
    // A failed ASSERT only leaves the lambda, so this join is reached in any case. A std::thread
    // that is destroyed unjoined would end the process.
    other.join();
}

// Puts a named pipe where SDL expects its file, so that the test can make writing fail by closing
// the reading end.
TEST_F(AudioOutletOnSdl, ALostDeviceIsOpenedAgain) {
    // Writing to a pipe without a reader raises SIGPIPE, which would kill the test. Ignored, it
    // leaves an ordinary write error.
    signal(SIGPIPE, SIG_IGN);
    ASSERT_EQ(mkfifo(mFile.c_str(), 0600), 0);
    // Opening a pipe for writing waits for a reader, so this end comes first. O_NONBLOCK lets it
    // open although nobody writes yet.
    const int reader = ::open(mFile.c_str(), O_RDONLY | O_NONBLOCK);
    ASSERT_GE(reader, 0);
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    pipeline.play(100);
    EXPECT_TRUE(pipeline.events->awaitMessage(MessageKind::kDeviceOpened));

    // SDL gives a device up when a write to it fails. The next one finds no pipe, and makes a file.
    std::filesystem::remove(mFile);
    ::close(reader);
    // The path was removed before the reader closed. The other way round, the outlet could have
    // opened the old pipe again and waited for a reader that never comes.
    EXPECT_TRUE(pipeline.events->await([](auto& log) { return log.count(MessageKind::kDeviceOpened) >= 2; }));
    EXPECT_GE(pipeline.outlet->getIntValue(key::kAudioWriteFailCount, 0), 1);
}

TEST_F(AudioOutletOnSdl, AMissingSoundCardLeavesStandardErrorToTheHost) {
    // Replaces the fixture's choice for this test. The next fixture's constructor sets the disk
    // driver again.
    setenv("SDL_AUDIODRIVER", "alsa", 1);
    setenv("AUDIODEV", "no such card", 1);
    testing::internal::CaptureStderr();
    {
        // The pipeline ends inside this scope, so whatever it prints while closing is still
        // captured.
        TestAudioPipeline pipeline;
        pipeline.script.usesSdl = true;
        pipeline.start();
        pipeline.play(1);
        EXPECT_EQ(pipeline.finish().count(MessageKind::kOpenDeviceFail), 1);
    }
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::Not(testing::HasSubstr("ALSA lib")));
}

// ALSA's "null", to which systems without a sound card are set.
TEST_F(AudioOutletOnSdl, ADeviceThatTakesAllAtOnceIsKeptToTheTime) {
    // The system's configuration takes the thread sanitizer longer to read than a device may take to open.
    const ::test::TemporaryFolder folder;
    const std::filesystem::path configuration = folder.path() / "asound.conf";
    // The temporary stream is closed at the end of this statement, so the configuration is
    // complete before ALSA reads it.
    std::ofstream(configuration) << "pcm.null { type null }";
    setenv("ALSA_CONFIG_PATH", configuration.c_str(), 1);
    setenv("SDL_AUDIODRIVER", "alsa", 1);
    setenv("AUDIODEV", "null", 1);
    const int64_t startMs = av_gettime_ms();
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    pipeline.play(100);  // 2.3 s
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
    // Pausing again and again must neither reopen the device nor let the sound rush through.
    for (int i = 1; i <= 5; ++i) {
        pipeline.tell(AVCtlPack0(pack::kPause));
        ASSERT_TRUE(pipeline.events->await([&](auto& log) { return log.count(MessageKind::kPaused) == i; }));
        pipeline.tell(AVCtlPack0(pack::kResume));
    }
    pipeline.finish();
    EXPECT_EQ(pipeline.events->log().count(MessageKind::kDeviceOpened), 1);
    // A device that swallowed the sound as fast as it came would be done almost at once. One
    // second is well below the 2.3 s that were played, which leaves room for what the end or the
    // pauses cut short.
    EXPECT_GT(av_gettime_ms() - startMs, 1000);
}

// Frames last 960 / 48000 s = 20 ms, so the fiftieth ends 1000 ms after the first timestamp. Less
// the latency of 100 ms, 3'000'000'901 is heard. The timestamps don't fit into 32 signed bits, so
// a narrower type on the way would show.
TEST(AudioOutlet, TheClockSaysWhatIsHeard) {
    TestAudioPipeline pipeline;
    pipeline.script.latencyMs = 100;
    pipeline.tone = {
        .format = {AV_SAMPLE_FMT_FLTP, 48000, 2}, .frameSamples = 960, .firstPtsMs = 3'000'000'001};
    pipeline.start();
    pipeline.play(50);
    pipeline.finish();
    EXPECT_EQ(pipeline.clock()->anchorPts(), 3'000'000'901);
}

TEST(AudioOutlet, WithAStartCoefficientTheClockIsNeverSetBack) {
    for (const int32_t percent : {0, 1}) {
        TestAudioPipeline pipeline;
        pipeline.set(option::kClockStartCoefficient, percent);
        pipeline.script.latencyMs = 100;
        pipeline.tone.firstPtsMs = 1000;
        pipeline.start();
        pipeline.play(1);
        pipeline.settle();
        // One frame of 23 ms with a latency of 100 ms gives 1000 + 23 - 100 = 923, which lies
        // before the stream's start. With a coefficient the clock begins at 1000 instead and waits
        // for the sound to catch up.
        EXPECT_EQ(pipeline.clock()->anchorPts(), percent > 0 ? 1000 : 923);
        pipeline.play(50);
        pipeline.settle();
        // After 51 frames, 1184 ms of sound, both ways agree: 1000 + 1184 - 100 = 2084. The
        // coefficient is back at 1 by then.
        EXPECT_NEAR(pipeline.clock()->anchorPts(), 2084, 1);
        EXPECT_EQ(pipeline.clock()->startCoefficient(), 1);
    }
}

TEST(AudioOutlet, TellsOnceWhenSoundAndPicturePartAndOnceWhenTheyMeet) {
    TestAudioPipeline pipeline;
    pipeline.set(option::kMonitorAvSync, 1);
    pipeline.script.latencyMs = 50;
    pipeline.tone.firstPtsMs = 1000;
    pipeline.start();
    // Each round plays 70 ms of sound. The picture starts close to it, then leaps about 4 s ahead,
    // stays there, which must not be told again, and comes back to 1200 when 1182 to 1229 is
    // heard.
    for (const int64_t pictureMs : {1000, 5000, 5000, 1200}) {
        pipeline.showPicture(pictureMs);
        pipeline.play(3);
        pipeline.settle();
    }
    std::vector<int32_t> codes;
    for (const AVMessage& message : pipeline.events->log().messages) {
        if (message.what == MessageKind::kSyncTrace) codes.push_back(message.code);
    }
    EXPECT_THAT(codes, ElementsAre(notice::kOutOfSyncAtGraph, notice::kOutOfSyncAtOutlet,
                                   notice::kInSyncAtGraph, notice::kInSyncAtOutlet));
}

TEST(AudioOutlet, AStallIsTheTimeInWhichSoundWasMissing) {
    // The first frame comes at 0 behind 300 ms of sound, so it ends at 323. The next begins at
    // laterMs + stillQueuedMs: at 320 nothing is missing, at 500 the gap of 177 ms is tolerated,
    // and 1323 leaves 1000 ms, whether the queue was empty or stood still.
    const struct {
        const char* name;
        int32_t queuedMs;  // when the first frame comes, which lasts 23 ms
        int64_t laterMs;
        int32_t stillQueuedMs;
        std::vector<int32_t> stalls;
    } cases[] = {
        {"the voice had enough", 300, 320, 0, {}},
        {"it ran dry for a moment", 300, 500, 0, {}},
        {"it ran dry", 300, 1323, 0, {1000}},
        {"it stood with its sound", 300, 1023, 300, {1000}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestAudioPipeline pipeline;
        pipeline.set(option::kEnableRenderStall, 1);
        // A paused clock moves only when the test sets it, so the stalls don't depend on how fast
        // the machine is.
        const auto clock = plinthkit::makeRef<AVClock>();
        clock->pause();
        pipeline.panel->attach(key::kWatchClock, clock);
        pipeline.start();
        for (const auto& [watchedMs, queuedMs] :
             {std::pair{int64_t{0}, c.queuedMs}, {c.laterMs, c.stillQueuedMs}}) {
            clock->setTime(watchedMs);
            pipeline.script.latencyMs = queuedMs;
            pipeline.play(1);
            // The frame has to be through before the next round changes the time and the latency
            // under which it is judged.
            pipeline.settle();
        }
        std::vector<int32_t> stalls;
        for (const AVMessage& message : pipeline.events->log().messages)
            if (message.what == MessageKind::kRenderStall) stalls.push_back(message.parameter);
        EXPECT_EQ(stalls, c.stalls);
    }
}

// The frames begin at 0, 23 and 46 ms. The one at 46 is the first past the end at 30. It is still
// played, since the outlet finds the end only after admitting it, and those behind it are refused
// until the serial changes.
TEST(AudioOutlet, PastTheLoopsEndNothingPlaysUntilTheSeek) {
    TestAudioPipeline pipeline;
    pipeline.set(option::kLoopEndTime, 30);
    pipeline.set(option::kNotifyLoopEnd, 1);
    pipeline.start();
    pipeline.play(10);
    // All ten frames must be judged under the old serial before the seek is sent.
    pipeline.settle();
    pipeline.tone = {.serial = 1};
    pipeline.tell(AVCtlPack1(pack::kSeek, key::kSerial, 1));
    pipeline.play(2);
    pipeline.settle();
    const auto log = pipeline.events->log();
    EXPECT_THAT(log.times, ElementsAre(0, 23, 46, 0, 23));
    EXPECT_EQ(log.count(MessageKind::kLoopEnd), 1);
}

TEST(AudioOutlet, ASeekDropsWhatCameBeforeItEvenInAPause) {
    TestAudioPipeline pipeline;
    pipeline.start();
    pipeline.tell(AVCtlPack0(pack::kPause));
    pipeline.play(20);
    // The new frames are queued ahead of the pack that announces their serial. The outlet must
    // hold them back until that pack comes, and drop the twenty older ones.
    pipeline.tone = {.firstPtsMs = 9000, .serial = 1};
    pipeline.play(2);
    pipeline.tell(AVCtlPack1(pack::kSeek, key::kSerial, 1));
    pipeline.tell(AVCtlPack0(pack::kResume));
    const auto log = pipeline.finish();
    EXPECT_THAT(log.times, ElementsAre(9000, 9023));
    // Two frames follow the seek, but only the first of them completes it.
    EXPECT_EQ(log.count(MessageKind::kRenderSeekComplete), 1);
}

TEST(AudioOutlet, WithoutADeviceItReportsOnceAndKeepsTheTime) {
    TestAudioPipeline pipeline;
    pipeline.script.opens = false;
    pipeline.start();
    const int64_t startMs = av_gettime_ms();
    pipeline.play(10);
    const auto log = pipeline.finish();
    const int64_t tookMs = av_gettime_ms() - startMs;
    EXPECT_GE(tookMs, 230);
    EXPECT_LE(log.openAttempts, 1 + tookMs / 5000);
    EXPECT_EQ(log.count(MessageKind::kOpenDeviceFail), 1);
    EXPECT_EQ(log.count(MessageKind::kAudioRenderStart), 1);
    EXPECT_TRUE(pipeline.clock()->isSet());
}

TEST(AudioOutlet, BoundedRetriesEndInAReport) {
    TestAudioPipeline pipeline;
    pipeline.script.opens = false;
    pipeline.set(option::kBoundedVoiceRetry, 1);
    pipeline.set(option::kMaxVoiceRetryCount, 3);
    pipeline.start();
    pipeline.play(1);
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kOpenDeviceFail));
    // Three retries follow the first attempt, which makes four.
    EXPECT_EQ(pipeline.events->log().openAttempts, 4);
}

// Scripts the voice's first answers and counts the frames played, the voices opened and the frames
// dropped. A frame lost with its device isn't counted as dropped. With a limit of 3, the third
// time-out in a row counts as a failure: two frames are dropped, the third goes with the device,
// and two are played.
TEST(AudioOutlet, CopesWithWhatAVoiceAnswers) {
    constexpr int32_t kFailed = AVVoice::kFailed, kAgain = AVVoice::kAgain, kTimedOut = AVVoice::kTimedOut;
    const struct {
        const char* name;
        std::vector<int32_t> answers;  // to the first writes of five frames
        size_t played, voices;
        int32_t dropped;
    } cases[] = {
        {"repeated", {kAgain, kAgain}, 5, 1, 0},
        {"a lost device is opened again", {kFailed}, 4, 2, 0},
        {"time-outs drop frames", {kTimedOut, kTimedOut}, 3, 1, 2},
        {"too many are a failure", {kTimedOut, kTimedOut, kTimedOut}, 2, 2, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestAudioPipeline pipeline;
        pipeline.script.answer = [&c, next = size_t{0}]() mutable {
            return next < c.answers.size() ? c.answers[next++] : 0;
        };
        pipeline.set(key::kMaxTimeoutDrops, 3);
        // Without skips for lateness, the drops can only come from the time-outs.
        pipeline.set(key::kMaxExpiredSkips, 0);
        pipeline.start();
        pipeline.play(5);
        const auto log = pipeline.finish();
        EXPECT_EQ(log.times.size(), c.played);
        EXPECT_EQ(log.sounds.size(), c.voices);
        EXPECT_EQ(pipeline.outlet->getIntValue(key::kAudioDropCount, -1), c.dropped);
    }
}

// The second write blocks for 500 ms and times out. In the second round the third write fails too,
// and opening again takes another 500 ms. The outlet has to leave out as much sound as the time it
// lost, or everything after would stay late.
TEST(AudioOutlet, SoundIsNotLateForGoodBehindADeviceThatHasStoodStill) {
    constexpr int kFrames = 100, kStandsStillMs = 500, kToleranceMs = 50;
    for (const int reopenings : {0, 1}) {
        SCOPED_TRACE(reopenings);
        TestAudioPipeline pipeline;
        std::vector<int64_t> writtenAtMs;
        pipeline.script.answer = [&] {
            writtenAtMs.push_back(av_gettime_ms());
            if (writtenAtMs.size() == 2) {
                std::this_thread::sleep_for(std::chrono::milliseconds(kStandsStillMs));
                return AVVoice::kTimedOut;
            }
            if (reopenings == 0 || writtenAtMs.size() != 3) return AVVoice::kDone;
            // The first opening is over by now, so only the next one is slow.
            pipeline.script.openingMs = kStandsStillMs;
            return AVVoice::kFailed;
        };
        pipeline.start();
        pipeline.play(kFrames);
        const auto log = pipeline.finish();
        const double leftOutMs =
            (kFrames - log.times.size()) * 1000.0 * kFrameSamples / kAacStereo.sampleRate;
        EXPECT_GE(leftOutMs, (1 + reopenings) * kStandsStillMs - kToleranceMs);
        // It may not leave out more than the time between the write that stalled and the first one
        // after all the trouble.
        EXPECT_LE(leftOutMs, writtenAtMs.at(2 + reopenings) - writtenAtMs.at(1) + kToleranceMs);
    }
}

TEST(AudioOutlet, AHostThatPlaysTheSoundTakesOverFromTheDevice) {
    struct Host : AudioVoiceInterface {
        int32_t audioOpen(const AudioFormatRecord& format) override {
            return format.sampleRate == 44100 ? 0 : -1;
        }
        // Counts what the host was given. The sum that it returns is positive and so must not be
        // taken for an error.
        int32_t audioWrite(AudioFrameRecord& frame) override { return bytes += frame.planeBytes; }
        int32_t audioPause() override { return 0; }
        int32_t audioResume() override { return 0; }
        int32_t audioFlush() override { return 0; }
        int32_t audioClose() override { return ++closes; }
        int32_t audioQuery() override { return 0; }
        int32_t bytes = 0, closes = 0;
    };
    const auto host = plinthkit::makeRef<Host>();
    {
        TestAudioPipeline pipeline;
        pipeline.start();
        pipeline.play(2);
        // Both frames have to be through the device before the host appears, or they would go to
        // the host instead.
        ASSERT_TRUE(pipeline.events->awaitFrames(2));
        pipeline.panel->traits().setTrait(Host::kType, host);
        pipeline.play(3);
        EXPECT_EQ(pipeline.finish().times.size(), 2u);
    }
    // Three frames of 16-bit stereo, 4 bytes for each pair of samples.
    EXPECT_EQ(host->bytes, 3 * kFrameSamples * 4);
    EXPECT_EQ(host->closes, 1);
}

TEST(AudioOutlet, ReportsLevelAndSilence) {
    for (const double amplitude : {0.5, 0.0}) {
        TestAudioPipeline pipeline;
        pipeline.set(option::kStreamVoiceDbEnable, 1);
        pipeline.set(option::kSetCheckSilenceInterval, 5);
        pipeline.tone.amplitude = amplitude;
        pipeline.start();
        EXPECT_EQ(pipeline.outlet->getIntValue(key::kVoiceDb, 1), 0);
        pipeline.play(12);
        // Twelve silent frames with a check every five give two reports, and the last two frames
        // are too few for a third.
        EXPECT_EQ(pipeline.finish().count(MessageKind::kSilenceDetected), amplitude > 0 ? 0 : 2);
        // A sine with a peak of 0.5 has a mean level of 0.354, which is -9 dB. Digital silence
        // reads -91.
        EXPECT_EQ(pipeline.outlet->getIntValue(key::kVoiceDb, 1), amplitude > 0 ? -9 : -91);
    }
}

TEST(AudioOutlet, TheNextPlayerGetsAPooledVoice) {
    TestAudioPipeline first;  // its script and events serve the voice
    first.set(key::kVoicePool, 1);
    first.set(option::kTargetVoiceType, node::kPoolableVoice);
    first.start();
    first.play(1);
    first.finish();
    first.outlet->stop();

    TestAudioPipeline second;
    second.set(key::kVoicePool, 1);
    second.set(option::kTargetVoiceType, node::kPoolableVoice);
    second.start();
    second.play(1);
    EXPECT_EQ(second.finish().openAttempts, 0);
    EXPECT_EQ(second.outlet->getIntValue(key::kVoiceReused, 0), 1);
    // The voice still reports to the pipeline that opened it, so the second player's frame is the
    // second entry in the first one's log.
    EXPECT_EQ(first.events->log().times.size(), 2u);
    second.outlet->stop();
    // The pool outlasts the test, but the voice in it needs the first pipeline, so it is closed
    // while that one still exists.
    AVVoicePool::instance().closeExpired(INT64_MAX);
}

TEST(PlayedTimeline, WalksBackThroughSpeedsAndJumps) {
    // The latency counts back from the end of the frame just written. In the third step, 100 of
    // the 150 ms lie in that frame and 50 in the one before, which ends at 1300 and runs at double
    // speed: 1300 - 50 * 2 = 1200.
    const struct {
        WrittenFrame frame;
        double latencyMs;
        int64_t heardMs;
        float speed;
    } steps[] = {
        {{1000, 100, 1}, 150, 950, 1},   // not yet begun
        {{1100, 100, 2}, 150, 1050, 1},  // the fast frame still waits
        {{9000, 100, 2}, 150, 1200, 2},  // and so does the jump
        {{9200, 100, 1}, 150, 9100, 2}, {{9300, 100, 1}, 0, 9400, 1},
    };
    PlayedTimeline timeline;
    for (const auto& step : steps) {
        const auto heard = timeline.add(step.frame, step.latencyMs);
        EXPECT_EQ(heard.ptsMs, step.heardMs);
        EXPECT_EQ(heard.speed, step.speed);
    }
}

TEST(CalibratedPosition, IgnoresLaterStampsAndNeverRunsAheadOfTheSound) {
    CalibratedPosition position;
    // The first frame fixes the position at 1000 + 20 - 100 = 920. The second adds only its 20 ms,
    // although its stamp leaps to 5000, so 940 is counted, while 5 ms of time make 925. In the end
    // time alone would give 3920, and the count of 960 holds it back.
    position.add({1000, 20, 1}, 100, 0);
    position.add({5000, 20, 1}, 100, 5);
    EXPECT_EQ(position.counted(), 940);
    EXPECT_EQ(position.even(), 925);
    position.add({5020, 20, 1}, 100, 3000);
    EXPECT_EQ(position.even(), 960);
}

// Near the live edge sound comes no faster than time goes on.
TEST(AudioDropPolicy, SoundReturnsAlsoWhereNothingHasGathered) {
    constexpr int64_t kFrameMs = 20, kWaitedMs = 1000, kPauseMs = 350;
    AudioDropPolicy policy({});
    int64_t nowMs = 0;
    ASSERT_TRUE(policy.onTimeout({0, kFrameMs, 100, 0, nowMs}, kWaitedMs));
    // The frame that timed out is the first one left out. The others arrive one every 20 ms, as in
    // a live stream, so none have piled up.
    int leftOut = 1;
    for (nowMs = kWaitedMs + kPauseMs; leftOut < 1000; ++leftOut, nowMs += kFrameMs)
        if (!policy.skipsExpired({0, kFrameMs, 100, 0, nowMs})) break;
    // 1000 ms of waiting are worth 50 frames of 20 ms. The 350 ms of pause don't add to them.
    EXPECT_EQ(leftOut, kWaitedMs / kFrameMs);
}

TEST(AudioDropPolicy, APhaseEndsAtItsLimit) {
    // All ten frames are about 5 s late. With a limit of 70 ms, three frames make 60 and a fourth
    // is still dropped, so the total is 80 ms, which only the adaptive case reports.
    const struct {
        AudioDropPolicy::Settings settings;
        int dropped;  // of ten late frames
    } cases[] = {
        {{}, 0},
        {{.enabled = true, .maxFrames = 2}, 2},
        {{.enabled = true, .atStart = false}, 0},
        {{.enabled = true, .adaptive = true, .maxTimeMs = 70}, 4},
    };
    for (const auto& c : cases) {
        AudioDropPolicy policy(c.settings);
        int dropped = 0;
        for (int i = 0; i < 10; ++i) dropped += policy.dropsInPhase({i * 20, 20, 100, 5000, i});
        EXPECT_EQ(dropped, c.dropped);
        EXPECT_EQ(policy.report().find(R"("drop_time_total":80)") != std::string::npos, c.settings.adaptive);
    }
}

}  // namespace
}  // namespace com::zq::qxm::test
