/*
 * Runs decoded audio through effects and the host's processor and converts it to 16-bit sound in a
 * layout the device can play. A frame passes a first converter to planar float if any processing
 * needs it, then the processing in place, then a second converter that also applies the tempo.
 * Before the input format or the conversion changes, both converters are drained, so that no sound
 * is lost. The formats of both sides are shared with the getters and written under a mutex, and a
 * parameter goes out ahead of the first frame in a new output format.
 */
#include "engine/audio/AudioGraph.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "runtime/engine/StreamParameter.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_graph";

// SDL knows a layout by its number of channels. It refuses other numbers, and would play another layout's
// channels from the wrong places.
uint64_t deviceLayoutFor(uint64_t layout) {
    constexpr uint64_t kLayouts[] = {AV_CH_LAYOUT_MONO, AV_CH_LAYOUT_STEREO, AV_CH_LAYOUT_QUAD,
                                     AV_CH_LAYOUT_5POINT1_BACK, AV_CH_LAYOUT_7POINT1};
    // A 5.1 layout with side speakers isn't in the list and becomes the one with back speakers, as
    // does any other unlisted layout with three or more channels. Unlisted layouts with fewer
    // become stereo.
    if (std::ranges::find(kLayouts, layout) != std::end(kLayouts)) return layout;
    return std::popcount(layout) > kStereoChannels ? AV_CH_LAYOUT_5POINT1_BACK : AV_CH_LAYOUT_STEREO;
}

// The rate stays: where the device has another one, the voice's sound system converts it.
AudioFormat outputFor(const AudioFormat& in) {
    // Without a known layout the channel count is kept and only the sample format changes.
    // Otherwise the count follows the chosen layout, so three channels can become six.
    const uint64_t known = in.withKnownLayout().layout;
    if (!known) return in.as(AV_SAMPLE_FMT_S16);
    const uint64_t layout = deviceLayoutFor(known);
    return {AV_SAMPLE_FMT_S16, in.sampleRate, std::popcount(layout), layout};
}

}  // namespace

AudioGraph::AudioGraph(const NodeContext& context)
    : AVGraph(node::kAudioGraph, "AGrap2", context),
      mPreprocessFilter(*this, mMaxQueued),
      mFilter(*this, mMaxQueued),
      mEffects(*this),
      mHostProcessor(*mPanel),
      mSyncMonitor(*this, "after audio graph,", notice::kOutOfSyncAtGraph, notice::kInSyncAtGraph) {}

int32_t AudioGraph::open() {
    // Switching the option on isn't enough: without a threshold the counter stays off.
    if (panelInt(option::kStallMetricsEnableEffectProcessStall) == 1) {
        mEffectStallCounter.init(
            panelInt(option::kStallMetricsAudioEffectProcessStallThreshold, StallCounter::kOff));
    }
    return AVGraph::open();
}

int32_t AudioGraph::start() {
    // A second start must not reset the count of samples that have gone out. A panel without a
    // speed gives 0, which setSpeed ignores, so the earlier speed stays.
    if (isRunning()) return 0;
    setSpeed(floatValue(*mPanel, key::kSpeed, 0));
    mOutSamples = 0;
    return AVGraph::start();
}

void AudioGraph::interrupt() {
    mPreprocessFilter.stop();
    mFilter.stop();
    AVGraph::interrupt();
}

void AudioGraph::stopModule() {
    mPreprocessFilter.clear();
    mFilter.clear();
    // Forgetting the conversion makes the next frame build the converters again. Otherwise an
    // unchanged format would compare equal in settingFilters and skip the build.
    mConversion.reset();
    {
        std::lock_guard lock(mFormatMutex);
        mOutput = {};  // an outlet that starts again has forgotten the format
    }
    AVGraph::stopModule();
}

int32_t AudioGraph::read(AVBuffer** out, uint32_t key) {
    const int32_t result = AVGraph::read(out, key);
    if (result == 0 && mSyncMonitor.isEnabled() && (*out)->kind() == AVBuffer::kAudioFrame) {
        // The frame read now is heard only after the latency, so with 120 ms a frame of 5000 ms
        // means that 4880 ms is being heard. Only that time can be compared with the picture.
        // Without a positive latency there is no check.
        const int32_t latencyMs = mDownstreamPad->getIntValue(key::kAudioLatency, -1);
        if (latencyMs > 0) {
            mSyncMonitor.check(getInt64Value(key::kVideoPts, -1),
                               (*out)->getInt64Value(key::kPts, -1) - latencyMs);
        }
    }
    return result;
}

int32_t AudioGraph::write(AVBuffer* buffer) {
    // Speed and effect type take effect at once instead of waiting in the queue. The buffer isn't
    // released on these paths, which checkBuffer relies on when it passes a speed here and
    // releases it itself.
    switch (packCode(*buffer)) {
        case pack::kSpeed:
            setSpeed(floatValue(*buffer, key::kSpeed, 0));
            return 0;
        case pack::kCalituneType:
            return mEffects.setIntValue(option::kCalituneType, buffer->getIntValue(option::kCalituneType, 0));
        default:
            return AVGraph::write(buffer);
    }
}

void AudioGraph::setSpeed(float speed) {
    // Zero, negative, infinite and NaN speeds are ignored, so the stored speed stays a positive
    // number for the tempo and the queue length.
    if (speed > 0 && std::isfinite(speed)) mSpeed = speed;
}

void AudioGraph::checkBuffer(AVBuffer* buffer) {
    switch (packCode(*buffer)) {
        case pack::kParameter:
            checkParameterBuffer(*buffer);
            break;
        case pack::kSpeed:
            write(buffer);
            break;
        case pack::kAudioEffectParameters:
            mEffects.checkAudioEffectParamBuffer(*buffer);
            break;
        case pack::kEnd:
            // The tail held in the converters has to go out before the end mark. The base then
            // takes over the buffer, as it does for unknown packs; the cases that break are
            // released below.
            drainFilters();
            [[fallthrough]];
        default:
            return AVGraph::checkBuffer(buffer);
    }
    buffer->release();
}

void AudioGraph::checkParameterBuffer(AVBuffer& parameter) {
    // Stored first, because setInput hands the duration on to the effects and the host's
    // processor.
    mStreamDurationMs = parameter.getInt64Value(key::kDurationMs, 0);
    const AudioFormat format = AudioFormat::of(parameter);
    if (format.bytesPerSecond() <= 0) return;  // the first frame will tell
    const int32_t frameSamples = parameter.getIntValue(key::kSamplesPerFrame, 0);
    setInput(format, frameSamples);
    // Announces the expected output before any frame exists. If the first frame comes out in that
    // format, updateOutParameter finds nothing new and sends no second parameter.
    if (panelInt(option::kOpenVoiceInPrepare)) updateOutParameter(outputFor(format), frameSamples);
}

void AudioGraph::setInput(const AudioFormat& format, int32_t frameSamples) {
    if (format == mInput.format) return;
    // What the converters still hold belongs to the old format, so it has to pass the old effects
    // before these are rebuilt.
    drainFilters();
    {
        std::lock_guard lock(mFormatMutex);
        mInput = {format, frameSamples};
    }
    mEffects.rebuild(format, mStreamDurationMs);
    mHostProcessor.setFormat(format, mStreamDurationMs);
}

bool AudioGraph::dataProcessing(AVBuffer* frame) {
    // Frames are what counts: a stream can change its layout without a new parameter.
    setInput(AudioFormat::of(*frame), frame->getIntValue(key::kSamplesPerFrame, 0));
    // Both calls come before the conversion is chosen, because whether the processor is open and
    // whether there are effects decides if float samples are needed.
    mHostProcessor.update();
    mEffects.prepareFor(*frame);
    const bool built =
        settingFilters({mInput.format, mHostProcessor.isOpen() || !mEffects.isEmpty(), mSpeed});
    // Only a failed build leaves the frame to be released here. Once preprocess has it, the frame
    // is gone whatever the result.
    if (!built) frame->release();
    if (!built || !preprocess(frame)) {
        notifyOutFail(error::kAudioFilterFailed);
        return false;
    }
    updateAndNotifyStall();
    return true;
}

bool AudioGraph::settingFilters(const Conversion& wanted) {
    if (mConversion == wanted) return true;
    drainFilters();  // what a tempo filter holds back would be missed as a click
    // Assigned only after the drain, since processFrame still reads the old conversion for the
    // drained frames. Stereo 16-bit input with an effect goes to planar float and back; without
    // processing, the middle format is the input format itself.
    mConversion = wanted;
    const AudioFormat middle = wanted.needsFloat ? wanted.in.as(AV_SAMPLE_FMT_FLTP) : wanted.in;
    const AudioFormat out = outputFor(wanted.in);
    // The tempo isn't part of this flag, so isNodeRemovalSupported checks the speed separately.
    mChangesFrames = wanted.needsFloat || wanted.in != out;
    AV_LOGI(this,
            "mSpeed:%f,channels:%d,sampleRate:%d,format:%d,outChannels:%d,outSampleRate:%d,outformat:%d",
            wanted.tempo, middle.channels, middle.sampleRate, middle.sampleFormat, out.channels,
            out.sampleRate, out.sampleFormat);
    return mPreprocessFilter.build(wanted.in, middle, 1) && mFilter.build(middle, out, wanted.tempo);
}

// The order matters: the rest of the first converter runs through the effects into the second one,
// which can be drained only after that.
void AudioGraph::drainFilters() {
    if (mPreprocessFilter.get()) {
        mPreprocessFilter.get()->drain();
        takePreprocessed();
    }
    if (mFilter.get()) {
        mFilter.get()->drain();
        takeFiltered();
    }
}

bool AudioGraph::preprocess(AVBuffer* frame) {
    // A null converter means that its step isn't needed and the frame goes on as it is.
    if (!mPreprocessFilter.get()) return processFrame(frame);
    return writeInto(*mPreprocessFilter.get(), frame) && takePreprocessed();
}

// One frame written can give none, one or several here. An interrupt ends the loop and still
// counts as success.
bool AudioGraph::takePreprocessed() {
    for (AVBuffer* frame = nullptr; isRunning() && readFrom(*mPreprocessFilter.get(), &frame);) {
        if (!processFrame(frame)) return false;
    }
    return true;
}

bool AudioGraph::processFrame(AVBuffer* frame) {
    // The decoder may still refer to the samples.
    if (AVFrame* samples = audioFrameOf(*frame);
        mConversion->needsFloat && samples && av_frame_make_writable(samples) == 0) {
        mEffects.runBeforeHost(*frame);
        mHostProcessor.process(*frame);
        mEffects.runAfterHost(*frame);
    }
    if (!mFilter.get()) {
        pushOutFrame(frame);
        return true;
    }
    if (!writeInto(*mFilter.get(), frame)) return false;
    takeFiltered();
    return true;
}

bool AudioGraph::writeInto(ffmpeg::FFSampleBase& converter, AVBuffer* frame) {
    const int32_t result = converter.write(frame);
    // Released after a failed write too, so callers must not touch the frame afterwards.
    frame->release();
    if (result != 0) AV_LOGI(this, "filter buffer is eof");
    return result == 0;
}

// The reader gives buffers back, so the graph must not wait for one inside its read.
bool AudioGraph::readFrom(ffmpeg::FFSampleBase& converter, AVBuffer** frame) {
    return converter.read(frame, runsInReads() ? utils::kNoWait : 0) == 0;
}

void AudioGraph::takeFiltered() {
    for (AVBuffer* frame = nullptr; isRunning() && readFrom(*mFilter.get(), &frame);) {
        mFilterWaitMs += mFilter.get()->bufferWaitMs();
        pushOutFrame(frame);
    }
}

void AudioGraph::pushOutFrame(AVBuffer* frame) {
    const int32_t samples = frame->getIntValue(key::kSamplesPerFrame, 0);
    // The parameter has to be queued before the frame it describes, and the format is taken from
    // the frame itself.
    updateOutParameter(AudioFormat::of(*frame), samples);
    mOutSamples += samples;
    pushOutBuffer(frame);
}

void AudioGraph::updateOutParameter(const AudioFormat& format, int32_t frameSamples) {
    // Only a new format counts; a different number of samples in a frame sends nothing.
    if (format == mOutput.format) return;
    {
        // The output must be stored before the parameter is filled, because getIntValue reads it
        // back through output(). That locks the same mutex, so the lock has to end with this
        // block.
        std::lock_guard lock(mFormatMutex);
        mOutput = {format, frameSamples};
    }
    auto* parameter = new AudioParameter;
    for (const uint32_t key : {key::kSampleFormat, key::kSampleRate, key::kChannels, key::kSamplesPerFrame}) {
        parameter->setIntValue(key, getIntValue(key, 0));
    }
    parameter->setInt64Value(key::kDurationMs, mStreamDurationMs);
    pushOutBuffer(parameter);
}

void AudioGraph::updateAndNotifyStall() {
    if (mEffectStallCounter.threshold() == StallCounter::kOff) return;
    mEffectStallCounter.restart(watchedMs());
    if (mEffectStallCounter.report(*this, notice::kAudioEffectStallMetric)) {
        AV_LOGI(this, "stall metrics, audio effect process stall, time %ld, threshold: %d",
                mEffectStallCounter.gap(), mEffectStallCounter.threshold());
    }
}

// In slow motion a frame lasts longer, and what is queued can't be played faster any more.
int32_t AudioGraph::maxQueued() const {
    // With a limit of 10, half speed allows 5 frames and double speed still 10. At a speed of 0.05
    // the product is cut to 0, and the lower bound keeps room for one.
    return std::max(static_cast<int32_t>(static_cast<float>(mMaxQueued) * std::min(mSpeed.load(), 1.f)), 1);
}

bool AudioGraph::isNodeRemovalSupported() {
    const AudioFormat in = input().format, out = output().format;
    const float speed = mSpeed;
    AV_LOGI(this,
            "build ppl: in-sampleRate: %d, out-sampleRate: %d, in-Format: %d, out-Format: %d, "
            "in-Channels: %d, out-Channels: %d, speed: %f",
            in.sampleRate, out.sampleRate, in.sampleFormat, out.sampleFormat, in.channels, out.channels,
            speed);
    // The node can go only if it changes nothing: same format on both sides, no conversion between
    // them and normal speed.
    return in == out && !mChangesFrames && speed == 1;
}

// Returns a copy made under the lock, so the format and the frame length belong together.
AudioGraph::Side AudioGraph::input() {
    std::lock_guard lock(mFormatMutex);
    return mInput;
}

AudioGraph::Side AudioGraph::output() {
    std::lock_guard lock(mFormatMutex);
    return mOutput;
}

int AudioGraph::setIntValue(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        case key::kRebindAudioProcessor:
            mHostProcessor.requestRebind(value != 0);
            return 0;
        case key::kUnbindNativeProcessor:
            mHostProcessor.requestNativeUnbind(value != 0);
            return 0;
        default:
            // The effects are asked first; a result other than 0 passes the key on to the base.
            return mEffects.setIntValue(key, value) == 0 ? 0 : AVGraph::setIntValue(key, value);
    }
}

int AudioGraph::setFloatValue(uint32_t key, const void* data, size_t size) {
    return mEffects.setFloatValue(key, data, size);
}

int32_t AudioGraph::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        case key::kSampleFormat:
            return output().format.sampleFormat;
        case key::kSampleRate:
            return output().format.sampleRate;
        case key::kChannels:
            return output().format.channels;
        case key::kSamplesPerFrame:
            return output().frameSamples;
        case key::kInputSampleRate:
            return input().format.sampleRate;
        case key::kInputFrameSamples:
            return input().frameSamples;
        case key::kFramesInFilter:
            return 0;  // none is kept for its time: the converters count samples
        // The graph has no stage that these are about.
        case option::kAudioGraphMetric1:
        case option::kAudioGraphMetric2:
        case option::kAudioGraphMetric3:
            return 0;
        case key::kAudioGraphUnanswered:
            return defaultValue;
        case key::kAudioGraphOutputMs: {
            const int32_t rate = input().format.sampleRate;
            // The input rate fits the output samples, because outputFor never changes the rate:
            // 96000 samples at 48000 Hz are 2000 ms. Before a format is known the answer is -1.
            return rate > 0 ? static_cast<int32_t>(mOutSamples * 1000 / rate) : -1;
        }
        case option::kEnableCalibratePts:
        case option::kEnableDynamicMix:
        case option::kAudioWaterMarkAppId:
            return configInt(keyId(key));
    }
    // The optional tells an answer of 0 from no answer, and only the latter goes to the base.
    const std::optional<int32_t> answer = mEffects.answerInt(key);
    return answer ? *answer : AVGraph::getIntValue(key, defaultValue);
}

int64_t AudioGraph::getInt64Value(uint32_t key, int64_t defaultValue) {
    if (keyId(key) == option::kLastAudioEffectMark) return mEffectStallCounter.currentMark();
    return AVGraph::getInt64Value(key, defaultValue);
}

int AudioGraph::getFloatValue(uint32_t key, void* out, size_t size) {
    if (keyId(key) != key::kFrameRate) return AVGraph::getFloatValue(key, out, size);
    const Side side = output();
    // The rate is given as a fraction of two integers and not as a float: 44100 and 1024 mean
    // about 43 frames a second. The caller's space must fit the pair exactly, and a zero in either
    // part counts as unknown.
    const int32_t rate[] = {side.format.sampleRate, side.frameSamples};
    if (!out || size != sizeof rate || rate[0] == 0 || rate[1] == 0) return -1;
    memcpy(out, rate, size);
    return 0;
}

int AudioGraph::getStringValue(uint32_t key, Strong<RefStr>* out) {
    if (keyId(key) == option::kAudioWaterMarkContent) {
        *out = makeStrong<RefStr>(getStrConfigValue(key).c_str());
        return 0;
    }
    return mEffects.getStringValue(key, out) == 0 ? 0 : AVGraph::getStringValue(key, out);
}

}  // namespace com::zq::qxm::player
