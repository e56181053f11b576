/*
 * Checks the audio filters, the sample converters with their pool, and the two level meters on
 * generated sound. Frames of constant value make the expected gains and levels computable by hand,
 * while tones are used where length, pitch and smoothness count. Most filters work in place, so a
 * test writes a frame and then looks at the samples of that same frame.
 */
#include <gmock/gmock.h>

#include "engine/audio/AVRmsCalculator.h"
#include "engine/audio/LevelRing.h"
#include "engine/audio/TestSound.h"
#include "engine/audio/filter/AudioChannelFilters.h"
#include "engine/audio/filter/AudioGainFilters.h"
#include "engine/audio/filter/FFSampleConvert.h"
#include "engine/audio/filter/FFSampleFilter.h"
#include "runtime/engine/TestPlayer.h"

namespace com::zq::qxm::test {
namespace {

using namespace ffmpeg;
using namespace player;
using testing::ElementsAre;
using testing::FloatNear;

// Reads one sample of each channel. A frame that isn't planar float gives an empty list, so the
// matchers fail instead of reading a wrong format. The index isn't checked and must lie within the
// frame.
std::vector<float> samplesAt(const Frame& frame, int32_t index) {
    const FloatPlanes planes(frame.get());
    std::vector<float> values;
    for (int32_t channel = 0; channel < planes.channels; ++channel) values.push_back(planes[channel][index]);
    return values;
}

auto near(float left, float right) { return ElementsAre(FloatNear(left, 0.001f), FloatNear(right, 0.001f)); }

// Takes frames until the converter has no more to give at the moment. Held-back samples appear
// only after a further write or a drain.
std::vector<Frame> readAll(FFSampleBase& converter) {
    std::vector<Frame> frames;
    for (AVBuffer* frame = nullptr; converter.read(&frame, 0) == 0;) frames.emplace_back(frame);
    return frames;
}

// 200 percent doubles 0.25 to 0.5, while -0.7 would become -1.4 and is clipped to -1. Interleaved
// 16-bit input is refused with -1.
TEST(SoftGain, ScalesAndClips) {
    TestPlayer graph;
    AVAudioSoftGain gain(&graph);
    graph.ints[option::kAudioSoftGain] = 200;
    const Frame frame = constantFrame(kAacStereo, {0.25, -0.7});
    EXPECT_EQ(gain.write(frame.get()), 0);
    EXPECT_THAT(samplesAt(frame, 0), near(0.5, -1));
    EXPECT_EQ(gain.write(constantFrame(kPcmStereo, {0.25}).get()), -1);
}

TEST(SoftGain, ReachesANewGainWithoutAClick) {
    TestPlayer graph;
    AVAudioSoftGain gain(&graph);
    double level = 0.25;
    // The -1 entry stands for no change of level. Each later frame has to start at the level where
    // the one before ended and reach its own by the last sample: with 200 percent it runs from
    // 0.25 to 0.5, and the next one from 0.5 back to 0.25.
    for (const auto& [percent, nextLevel] : {std::pair{-1, 0.25}, {200, 0.5}, {100, 0.25}, {0, 0.0}}) {
        SCOPED_TRACE(percent);
        graph.ints[option::kAudioSoftGain] = percent;
        const Frame frame = constantFrame(kAacStereo, {0.25});
        gain.write(frame.get());
        EXPECT_THAT(samplesAt(frame, 0), near(level, level));
        EXPECT_THAT(samplesAt(frame, kFrameSamples - 1), near(nextLevel, nextLevel));
        level = nextLevel;
    }
}

TEST(SoftGain, RampsAllChannelsAlikeIntoTheLimiter) {
    TestPlayer graph;
    AVAudioSoftGainOptimize gain(&graph);
    graph.ints[option::kAudioSoftGainLevel] = 100;
    // The frame holds 44100 samples, long enough to see the gain climb from about 2.5 to about 25
    // times the input of 0.01. At such a gain 0.5 would go far past full scale, so the next frame
    // shows the limiter holding both signs at 0.95.
    const Frame frame = constantFrame(kAacStereo, {0.01, 0.01}, 44100);
    gain.write(frame.get());
    EXPECT_THAT(samplesAt(frame, 0), near(0.0254f, 0.0254f));
    EXPECT_THAT(samplesAt(frame, 44099), near(0.2482f, 0.2482f));
    const Frame loud = constantFrame(kAacStereo, {0.5, -0.5});
    gain.write(loud.get());
    EXPECT_THAT(samplesAt(loud, 0), near(0.95f, -0.95f));
}

// The weak channel is raised from 0.3 to the other's 0.4. The silent one gets the other channel
// times the mix ratio, 0.4 * 0.75 = 0.3. The first sample is already changed, so the measuring of
// a frame has to come before its output.
TEST(ChannelExpand, LiftsAWeakChannelAndFillsASilentOne) {
    const struct {
        double left, right;
        float seconds, expectedLeft, expectedRight;
    } cases[] = {
        {0.4, 0.3, 0.01f, 0.4f, 0.4f},
        {0.0, 0.4, 0.01f, 0.3f, 0.4f},
        {0.4, 0.4, 0.01f, 0.4f, 0.4f},
        {0.4, 0.0, 0, 0.4f, 0},  // nothing measured
    };
    for (const auto& c : cases) {
        AVAudioChannelExpand expand(nullptr,
                                    {.mixRatio = 0.75f, .analyse = true, .analysisSeconds = c.seconds});
        const Frame frame = constantFrame(kAacStereo, {c.left, c.right});
        expand.write(frame.get());
        EXPECT_THAT(samplesAt(frame, 0), near(c.expectedLeft, c.expectedRight));
    }
}

TEST(MonoConverter, FadesOutInOneModeAndInInTheOther) {
    AudioMonoEffectConverter converter;
    const auto next = [&] {
        Frame frame = constantFrame(kAacStereo, {0.6, 0.4});
        converter.update(true);
        converter.mixDown(*frame);
        converter.restoreStereo(*frame);
        return frame;
    };
    // The declarators are evaluated from left to right, so these are three consecutive frames of
    // one converter: the stereo sound fades to zero, the mono sound starts from zero, then it
    // stays level. The steady value is 0.7 for 0.6 and 0.4, above their mean of 0.5.
    const Frame out = next(), in = next(), steady = next();
    EXPECT_THAT(samplesAt(out, 0), near(0.6f, 0.4f));
    EXPECT_THAT(samplesAt(out, kFrameSamples - 1), near(0, 0));
    EXPECT_THAT(samplesAt(in, 0), near(0, 0));
    EXPECT_THAT(samplesAt(steady, 0), near(0.7f, 0.7f));
}

TEST(DynamicMix, FoldsTheBackgroundIn) {
    const Frame frame = constantFrame({AV_SAMPLE_FMT_FLTP, 48000, 4}, {0.5, 0.25, 0.5, 1});
    dynamicMix(*frame, 100, 50);
    EXPECT_THAT(samplesAt(frame, 5), ElementsAre(0.75f, 0.75f, 0, 0));
}

// Fifty frames of 480 samples at 48000 Hz are half a second, or 22050 samples at 44100 Hz. That
// makes 21 merged frames of 1024 and a shorter rest of about 546, which only the drain in round 50
// brings out. Each frame's time must match the length of the sound collected before it, within a
// millisecond.
TEST(SampleConverters, ResampleAndMergeWithoutLosingSoundOrTime) {
    const Strong<FFSampleBase> converters[] = {makeStrong<FFSampleFilter>(nullptr, 8),
                                               makeStrong<FFSampleConvert>(nullptr, 8)};
    for (const auto& converter : converters) {
        ASSERT_EQ(converter->setup({AV_SAMPLE_FMT_FLTP, 48000, 1}, kPcmStereo, 1), 0);
        converter->setIntValue(key::kMergeFrames, 1);
        converter->setIntValue(key::kMergeSamples, 1024);
        converter->start();
        Tone tone{.format = {AV_SAMPLE_FMT_FLTP, 48000, 1}, .frameSamples = 480};
        Sound sound{.sampleRate = 44100, .samples = {}};
        for (int i = 0; i <= 50; ++i) {
            i < 50 ? void(converter->write(tone.next().get())) : converter->drain();
            for (const Frame& frame : readAll(*converter)) {
                EXPECT_TRUE(i == 50 || frame->getIntValue(key::kSamplesPerFrame, 0) == 1024);
                EXPECT_NEAR(frame->getInt64Value(key::kPts, -1), sound.seconds() * 1000, 1);
                sound.append(*frame);
            }
        }
        EXPECT_NEAR(sound.seconds(), 0.5, 0.001);
        EXPECT_NEAR(sound.hertz(), kToneHz, 5);
        EXPECT_LT(sound.roughness(), 1.1);
    }
}

// At tempo 2 this converter simply makes half as many samples, 2205 out of 4410, so the tone
// sounds at twice its frequency.
TEST(SampleConvert, ATempoChangesThePitchToo) {
    const auto converter = makeStrong<FFSampleConvert>(nullptr, 8);
    ASSERT_EQ(converter->setup(kAacStereo, kPcmStereo, 2), 0);
    converter->write(Tone{.frameSamples = 4410}.next().get());
    Sound sound;
    sound.append(*readAll(*converter).at(0));
    EXPECT_EQ(sound.samples.size(), 2205u);
    EXPECT_NEAR(sound.hertz(), 2 * kToneHz, 25);
}

TEST(SampleFilterPool, HandsAConverterOutAgainOnlyWhenAllOfItIsBack) {
    FFSampleFilterPool pool;
    Strong<FFSampleConvert> converter = pool.acquire(nullptr, 8, 44100, 44100);
    const FFSampleConvert* first = converter.get();
    converter->setup(kAacStereo, kPcmStereo, 1);
    converter->write(Tone().next().get());
    // The lent frames keep the converter out of the pool even after its release, until they are
    // cleared. The later request differs in its second argument and still gets the first
    // converter, whereas one for 48000 Hz doesn't.
    std::vector<Frame> lent = readAll(*converter);
    converter->release();
    converter.reset();
    EXPECT_NE(pool.acquire(nullptr, 8, 44100, 44100), first);
    lent.clear();
    EXPECT_NE(pool.acquire(nullptr, 8, 48000, 48000), first);
    converter = pool.acquire(nullptr, 4, 44100, 44100);
    ASSERT_EQ(converter, first);

    // The stereo layout must not survive the change to mono.
    const AudioFormat mono{AV_SAMPLE_FMT_FLTP, 44100, 1};
    ASSERT_EQ(converter->setup(mono, mono.as(AV_SAMPLE_FMT_S16), 1), 0);
    EXPECT_EQ(converter->write(Tone{.format = mono}.next().get()), 0);
    EXPECT_EQ(readAll(*converter).at(0)->getIntValue(key::kDataSize, 0), kFrameSamples * 2);
}

// A full-scale frame alone among ten slots has a tenth of the power, which is -10 dB, and 0.11 is
// 20 * log10(0.11), about -19. Values beyond full scale stay at 0.
TEST(LevelRing, MeasuresTheLastTenFrames) {
    const struct {
        AudioFormat format;
        double value;
        int frames;
        int32_t db;
    } cases[] = {
        {kPcmStereo, 0.5, 0, 0},     {kPcmStereo, 0, 10, -91}, {kPcmStereo, -1, 10, 0},
        {kAacStereo, 0.11, 25, -19}, {kAacStereo, 7, 10, 0},   {kPcmStereo, -1, 1, -10},
    };
    for (const auto& c : cases) {
        LevelRing ring;
        for (int i = 0; i < c.frames; ++i) ring.record(*constantFrame(c.format, {c.value}, 1000));
        // The comparison serves as the tolerance: 1 dB for the single frame, exact for the others.
        EXPECT_NEAR(ring.computeLevelDb(), c.db, c.frames == 1) << c.value;
    }
    LevelRing ring;
    ring.record(*constantFrame(kPcmStereo, {0}, 8000));
    ring.record(*constantFrame(kPcmStereo, {-1}, 10));  // is not read past its end
    EXPECT_EQ(ring.computeLevelDb(), -39);
}

// 5000 ms is not yet more than a period, so nothing is ready before 5001. The next period starts
// there and closes at 10002. Taking the last value gives only the newest one, 200, while the list
// still has both.
TEST(RmsCalculator, GivesOneValueForEachPeriod) {
    AVRmsCalculator meter;
    for (const int64_t nowMs : {0, 5000}) meter.calculate(*constantFrame(kAacStereo, {0.5}), nowMs);
    EXPECT_EQ(meter.takeLastRmsDb(), -1);
    meter.calculate(*constantFrame(kPcmStereo, {0.5}), 5001);
    meter.calculate(*constantFrame(kPcmStereo, {0}), 10002);
    EXPECT_EQ(meter.takeLastRmsDb(), 200);
    EXPECT_EQ(meter.takeLastRmsDb(), -1);
    EXPECT_EQ(meter.getRmsListJson(), "[6,200]\n");
    EXPECT_EQ(meter.getRmsListJson(), "[]\n");
}

}  // namespace
}  // namespace com::zq::qxm::test
