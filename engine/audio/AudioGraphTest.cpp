/*
 * Plays a generated tone, or frames made by hand, through a whole audio pipeline and judges the
 * graph by what arrives at the device end: length, pitch, peak level, frame times, messages and
 * the calls that a processor received. A test builds its own pipeline and sets its options before
 * start(), because they shape how the nodes open. It then feeds frames and reads the log that
 * finish() returns. Where a test looks at or changes something midway, it waits first with
 * settle() or awaitFrames(), since the frames travel on other threads. The sample filter pooling
 * and the effect library's factory are global and outlive a pipeline.
 */
#include <gmock/gmock.h>

#include "engine/audio/TestAudioPipeline.h"
#include "engine/audio/filter/AudioEffectSonexaFilter.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm::test {
namespace {

using testing::ElementsAre;

// The length must match to a millisecond, far less than the 23.2 ms of one frame at 44100 Hz, so a
// single lost or repeated frame fails here. A test that changes the level passes the peak it
// expects.
void expectTone(const Sound& sound, double seconds, double amplitude = kToneAmplitude) {
    EXPECT_NEAR(sound.seconds(), seconds, 0.001);
    EXPECT_NEAR(sound.hertz(), kToneHz, 10);
    EXPECT_NEAR(sound.peak(), amplitude, 0.01);
    EXPECT_LT(sound.roughness(), 1.15);
}

// Halves what it gets.
struct Proxy : AudioProxyInterface {
    void audioOpen(const AudioFormatRecord& format) override {
        calls.push_back("open " + std::to_string(format.sampleRate) + " " +
                        std::to_string(format.sampleFormat));
    }
    void audioProcess(AudioFrameRecord& frame) override {
        // Planar float has four bytes for each sample of one channel, so 1024 samples make 4096
        // bytes whatever the number of channels. Interleaved stereo would have twice that in its
        // one plane.
        EXPECT_EQ(frame.planeBytes, frame.samples * 4);
        // Only the first plane is halved; in stereo the second channel keeps its level.
        for (float& sample : std::span(reinterpret_cast<float*>(frame.planes[0]), frame.samples)) sample /= 2;
    }
    void audioClose() override { calls.push_back("close"); }

    std::vector<std::string> calls;
};

TEST(AudioGraph, PlaysEveryFormatAtItsPitchAndLevel) {
    const AudioFormat formats[] = {
        kAacStereo,
        kPcmStereo,
        {AV_SAMPLE_FMT_S16P, 48000, 2},
        {AV_SAMPLE_FMT_U8, 22050, 1},
        {AV_SAMPLE_FMT_FLT, 24000, 1},
        {AV_SAMPLE_FMT_FLTP, 48000, 6, AV_CH_LAYOUT_5POINT1},
    };
    enum { kFilters, kConverters, kPooledConverters, kWithoutThread };
    for (const int mode : {kFilters, kConverters, kPooledConverters, kWithoutThread}) {
        // The first three modes are the pooling values 0, 1 and 2. The fourth wraps round to 0, so
        // it repeats the first without a thread for the graph, and the loop leaves the global
        // setting at 0.
        QxGlobalConfig::instance().setIntValue(QxGlobalConfig::kSampleFilterPooling, mode % kWithoutThread);
        for (const AudioFormat& format : formats) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", format " << format.sampleFormat);
            TestAudioPipeline pipeline;
            if (mode == kWithoutThread) pipeline.set(option::kOmitAudioGraphThread, 2);
            pipeline.tone.format = format;
            pipeline.start();
            pipeline.play(20);
            const auto log = pipeline.finish();
            // A new device format would begin another sound, so one sound also shows that the
            // output format stayed the same from the first frame to the last.
            ASSERT_EQ(log.sounds.size(), 1u);
            expectTone(log.sounds[0], pipeline.tone.seconds);
            EXPECT_EQ(log.count(MessageKind::kAudioRenderStart), 1);
        }
    }
}

// Front left and right, centre, subwoofer, back left and right.
TEST(AudioGraph, BringsEachChannelToItsPlaceInALayoutOfTheDevice) {
    // Levels come out in percent of full scale, in the order named above. In 4.0 the fourth
    // channel is a single back centre: it goes to both back speakers at 0.4 * 0.707 = 0.28 each,
    // which keeps its power. Places without a source stay at 0, such as the subwoofer of 5.0,
    // which moves the back pair from fourth and fifth to fifth and sixth. Quad needs no filling up
    // and keeps four channels.
    const struct {
        const char* name;
        uint64_t layout;
        std::vector<double> in;
        std::vector<int32_t> out;
    } cases[] = {
        {"3.0", AV_CH_LAYOUT_SURROUND, {.1, .2, .3}, {10, 20, 30, 0, 0, 0}},
        {"4.0", AV_CH_LAYOUT_4POINT0, {.1, .2, .3, .4}, {10, 20, 30, 0, 28, 28}},
        {"quad", AV_CH_LAYOUT_QUAD, {.1, .2, .3, .4}, {10, 20, 30, 40}},
        {"5.0", AV_CH_LAYOUT_5POINT0_BACK, {.1, .2, .3, .4, .5}, {10, 20, 30, 0, 40, 50}},
        {"5.1 with side speakers", AV_CH_LAYOUT_5POINT1, {.1, .2, .3, .4, .5, .6}, {10, 20, 30, 40, 50, 60}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestAudioPipeline pipeline;
        pipeline.start();
        const AudioFormat format{AV_SAMPLE_FMT_FLTP, 48000, static_cast<int32_t>(c.in.size()), c.layout};
        for (int i = 0; i < 10; ++i) {
            Frame frame = constantFrame(format, c.in);
            // The outlet compares a frame's serial with its own, so a frame pushed by hand must
            // carry the one in force.
            frame->setIntValue(key::kSerial, 0);
            pipeline.push(frame.release());
        }
        EXPECT_EQ(pipeline.finish().lastLevels, c.out);
    }
}

TEST(AudioGraph, FollowsFramesThatChangeTheirFormatUnannounced) {
    TestAudioPipeline pipeline;
    pipeline.start();
    for (const AudioFormat& format : {kAacStereo, AudioFormat{AV_SAMPLE_FMT_FLTP, 48000, 1},
                                      AudioFormat{AV_SAMPLE_FMT_FLTP, 48000, 6, AV_CH_LAYOUT_5POINT1},
                                      AudioFormat{AV_SAMPLE_FMT_FLTP, 48000, 6, AV_CH_LAYOUT_5POINT1_BACK}}) {
        // Only the frames themselves tell of the new format; no parameter pack goes ahead of them.
        pipeline.tone.format = format;
        pipeline.play(10);
    }
    const auto log = pipeline.finish();
    ASSERT_EQ(log.sounds.size(), 3u);  // a layout alone is nothing to the device
    expectTone(log.sounds[0], 10.0 * kFrameSamples / 44100);
    expectTone(log.sounds[1], 10.0 * kFrameSamples / 48000);
    // Both 5.1 layouts have the same rate and number of channels, so their ten frames each join
    // into one sound of twenty.
    expectTone(log.sounds[2], 20.0 * kFrameSamples / 48000);
    EXPECT_EQ(log.count(MessageKind::kError), 0);
}

TEST(AudioGraph, ChangesTheTempoAndKeepsPitchAndTime) {
    // These are values of option::kOmitAudioGraphThread; with 2 the graph works on the thread that
    // reads from it.
    enum { kOwnThread, kReadersThread = 2 };
    for (const auto& [speed, thread] : {std::pair(0.1f, kOwnThread),
                                        {0.1f, kReadersThread},
                                        {0.4f, kOwnThread},
                                        {0.8f, kOwnThread},
                                        {1.2f, kOwnThread},
                                        {3.0f, kOwnThread}}) {
        SCOPED_TRACE(testing::Message() << speed << " on thread " << thread);
        TestAudioPipeline pipeline;
        pipeline.set(option::kOmitAudioGraphThread, thread);
        // A start this late exposes narrow arithmetic: near 2,000,000,000 a float can only step by
        // 128 ms, and the same time counted in samples at 44100 Hz is about 88 billion, too much
        // for 32 bits.
        pipeline.tone.firstPtsMs = 2'000'000'000;
        pipeline.start();
        pipeline.play(10);
        pipeline.pushSpeed(speed);
        pipeline.play(80);
        pipeline.pushSpeed(1);
        pipeline.play(10);
        const auto log = pipeline.finish();
        ASSERT_EQ(log.sounds.size(), 1u);
        const Sound& sound = log.sounds[0];
        // Twenty frames play at tempo 1 and eighty are stretched by 1 / speed. At 0.4 that is 20 +
        // 200 = 220 frames, about 5.1 s. The tolerance grows in the same proportion, to 0.125 s
        // here.
        EXPECT_NEAR(sound.seconds(), (20 + 80 / speed) * kFrameSamples / 44100, 0.05 / speed);
        EXPECT_NEAR(sound.hertz(), kToneHz, 10);
        EXPECT_LT(sound.roughness(), 1.5);
        // Equal neighbours pass, but no frame may be stamped earlier than the one before it.
        EXPECT_TRUE(std::ranges::is_sorted(log.times));
        // Ten frames of 23.2 ms precede it, so its time is the start plus 232 ms: times stay those
        // of the stream, not of the stretched sound.
        EXPECT_NEAR(log.times[10], 2'000'000'232, 1);  // the first one at the new tempo
    }
}

TEST(AudioGraph, AppliesTheGainToEveryFormat) {
    for (const AudioFormat& format : {kAacStereo, kPcmStereo}) {
        TestAudioPipeline pipeline;
        pipeline.set(option::kAudioSoftGainEnable, 1);
        pipeline.set(option::kAudioSoftGain, 150);
        pipeline.tone.format = format;
        pipeline.start();
        pipeline.play(20);
        // The gain is in percent: 0.5 * 150 / 100 = 0.75, still below full scale, so nothing is
        // clipped.
        expectTone(pipeline.finish().sounds.at(0), pipeline.tone.seconds, 0.75);
    }
}

TEST(AudioGraph, TheHostsProcessorComesAndGoesDuringATempoChange) {
    TestAudioPipeline pipeline;
    const auto proxy = plinthkit::makeRef<Proxy>();
    pipeline.tone.format = kPcmStereo;
    pipeline.start();
    pipeline.pushSpeed(1.2f);
    for (const bool present : {false, true, false}) {
        pipeline.panel->traits().setTrait(Proxy::kType, present ? proxy : nullptr);
        // The graph looks for the processor again when it gets this key, so the trait has to be in
        // place before.
        pipeline.graph->setIntValue(key::kRebindAudioProcessor, 1);
        pipeline.play(30);
        pipeline.settle();
        pipeline.events->change([&](auto& log) {
            // Taking the sound out of the log leaves an empty one, so each round measures only its
            // own frames. A loud rest of the first round would spoil the 0.25 of the second, hence
            // the settle() before.
            EXPECT_NEAR(std::exchange(log.sounds.at(0), {}).peak(), present ? 0.25 : 0.5, 0.01);
        });
    }
    // One open and one close for the single round with a processor: the tempo stage beside it
    // causes no further ones. The 8 is AV_SAMPLE_FMT_FLTP, although the stream itself is 16-bit.
    EXPECT_THAT(proxy->calls, ElementsAre("open 44100 8", "close"));
}

TEST(AudioGraph, ANativeProcessorMayComeLateAndIsReleasedOnRequest) {
    // The pipeline gets a plain pointer to this object, so it is declared first and thereby
    // destroyed after the pipeline.
    struct Native final : NativeAudioProcessor {
        void open(int32_t sampleRate, int32_t, int32_t, int32_t) override {
            calls.push_back("open " + std::to_string(sampleRate));
        }
        void process(uint8_t**, int32_t, int64_t ptsMs) override { calls.push_back(std::to_string(ptsMs)); }
        void close() override { calls.push_back("close"); }
        void release(int32_t) override { calls.push_back("release"); }
        void setReleased(bool) override { calls.push_back("released"); }

        std::vector<std::string> calls;
    } native;
    TestAudioPipeline pipeline;
    pipeline.set(option::kEnableSetAudioProcessorAfterPlay, 1);
    pipeline.set(option::kEnableCheckUnbindAudioProcessor, 1);
    pipeline.start();
    pipeline.play(1);
    // The first frame must be through before the processor arrives, or its time of 0 would appear
    // among the calls.
    pipeline.settle();
    pipeline.panel->setPtrValue(key::kNativeAudioProcessor, static_cast<NativeAudioProcessor*>(&native));
    pipeline.play(2);
    pipeline.settle();
    pipeline.graph->setIntValue(key::kUnbindNativeProcessor, 1);
    pipeline.play(2);
    pipeline.settle();
    // The two frames after the late binding start at 23 and 46 ms, multiples of 23.2 cut to whole
    // numbers. The two after the request leave no time here, and the processor is closed before it
    // is released.
    EXPECT_THAT(native.calls, ElementsAre("open 44100", "23", "46", "close", "release", "released"));
}

TEST(AudioGraph, LeavesThePipelineOnlyWhenItChangesNothing) {
    for (const AudioFormat& format : {kAacStereo, kPcmStereo}) {
        TestAudioPipeline pipeline;
        pipeline.tone.format = format;
        pipeline.start();
        pipeline.play(10);
        ASSERT_TRUE(pipeline.events->awaitFrames(10));
        // Removal succeeds with 0 for samples that are already 16-bit interleaved. The other
        // format still needs its conversion, so the graph refuses with -1 and stays.
        EXPECT_EQ(pipeline.graph->removeSelfFromPipeline(), format == kPcmStereo ? 0 : -1);
        pipeline.play(10);
        // The length covers the frames before and after the attempt, so a removal that drops one
        // fails.
        expectTone(pipeline.finish().sounds.at(0), pipeline.tone.seconds);
    }
}

TEST(AudioGraph, RunsTheEffectLibrarysPlugIns) {
    // Both objects are static so that the lambdas can name them without a capture; only then do
    // they convert to the plain function pointers of the library's tables.
    static SonexaPlugin plugin{
        &plugin,
        [](void*, SonexaProcessParam* frame) {
            for (float& sample : std::span(static_cast<float*>(frame->planes[0]), frame->samples))
                sample /= 2;
            return 0;
        },
        [](void*, int32_t, int32_t) { return 7; },
        [](void*, int32_t query) { return query == SonexaPlugin::kDetectionResult ? R"({"a":1})" : "seven"; },
        nullptr};
    static const SonexaFactory factory{nullptr, [](const SonexaPluginParam*, int32_t) { return &plugin; },
                                       [](SonexaPlugin*) {}};
    SonexaFactoryRegistry::sSonexaFactory = &factory;

    TestAudioPipeline pipeline;
    for (const uint32_t option : {option::kEnableSonexaCalitune, option::kEnableSonexaDetection,
                                  option::kSonexaDetectAfterProcessor, option::kCountProcessedAudio}) {
        pipeline.set(option, 1);
    }
    pipeline.set(option::kSonexaDetectionTime, 0);
    pipeline.start();
    pipeline.play(5);
    // The metrics below are read only after finish(), when the five frames have been through the
    // plug-in.
    EXPECT_NEAR(pipeline.finish().sounds.at(0).peak(), 0.25, 0.01);
    const AVMetrics& metrics = pipeline.panel->metrics();
    EXPECT_EQ(metrics.getIntValue(option::kCalituneType, -1), 7);
    EXPECT_STREQ(metrics.getStringValue(option::kCalituneDescription).c_str(), "seven");
    // The plug-in's own answer is nested under a name for the place of the detection, here after
    // the processor.
    EXPECT_STREQ(metrics.getStringValue(option::kSonexaDetectionResult).c_str(),
                 R"({"after_sonexa_process":{"a":1}})");
    // The factory is global, so it is taken away again before another test opens a graph.
    SonexaFactoryRegistry::sSonexaFactory = nullptr;
}

}  // namespace
}  // namespace com::zq::qxm::test
