/*
 * Turns decoded sound into queued buffers and settles what the shared decoder leaves open for
 * audio: the queue's length and how many failures to bear. onFrame() receives each frame from the
 * codecer, announces its format if that has changed, moves the samples into a buffer of its own
 * and hands it to pushFrame(). Beside this, write() arms two time stamps at a seek, which the
 * first packet and the first frame behind it fill in.
 */
#include "engine/decode/AudioDecoder.h"

namespace com::zq::qxm::player {

namespace {

constexpr int32_t kQueuedFrames = 9, kMaxQueuedFrames = 1000;
constexpr int32_t kMaxFailures = 50;  // about a second: a segment that was cut short spoils a few

// Zero means that a time is awaited. Once stamped, the value stays until a seek sets it back to 0;
// a negative one is never stamped, and getInt64Value() shows it as 0.
void stampIfAwaited(std::atomic<int64_t>& time) {
    if (time == 0) time = av_gettime_wallclock_ms();
}

}  // namespace

AudioDecoder::AudioDecoder(const NodeContext& context)
    : AVDecoder({.nodeId = node::kAudioDecoder,
                 .threadName = "ADecod2",
                 .openError = error::kAudioDecoderOpenFailed,
                 .decodeError = error::kAudioDecodeFailed,
                 .kindKey = key::kAudioDecoderKind,
                 .firstDecodedKey = key::kFirstAudioDecodedTime,
                 .queuedMsKey = key::kDecodedAudioMs,
                 .lastDecodeKey = option::kLastAudioDecodeTime,
                 .stall = {option::kEnableDecoderStall, option::kDecoderStallThreshold,
                           MessageKind::kDecoderStall, notice::kDecoderAudioStall},
                 .stallMetric = {option::kStallMetricsEnableDecodeStall,
                                 option::kStallMetricsAudioDecodeStallThreshold, MessageKind::kNotify,
                                 notice::kDecodeAudioStallMetric}},
                context) {}

int32_t AudioDecoder::maxQueuedFrames() const {
    const int32_t configured = configInt(option::kAudioDecoderMaxCacheSize);
    // Zero or less selects the default: 0 gives 9, 40 gives 40, and 5000 is cut to 1000.
    return configured > 0 ? std::min(configured, kMaxQueuedFrames) : kQueuedFrames;
}

void AudioDecoder::onRunBegun() {
    // start() emptied the queue, along with any parameter in it, so the first frame of the run
    // must count as a new format and be announced again.
    mFormat = {};
    mFailureTimes.clear();
}

void AudioDecoder::onPacket(const AVPacket& /*packet*/) { stampIfAwaited(mSeekFirstPacketTime); }

// Without the option, failures in a row count, and the 50th is refused. With it, failures within a
// sliding time window count, and good frames in between don't clear them. Given 1000 ms and a
// count of 3, failures at 0, 400 and 800 ms are tolerated and a fourth at 900 is not; had it come
// at 1500, the first two would have dropped out and left a count of 2.
bool AudioDecoder::toleratesFailure(int32_t failuresInARow) {
    if (configInt(option::kEnableTolerantAudioDecodeError) <= 0) return failuresInARow < kMaxFailures;
    const int64_t nowMs = av_gettime_ms();
    const int64_t sinceMs = nowMs - configInt(option::kTolerantAudioDecodeErrorTime);
    while (!mFailureTimes.empty() && mFailureTimes.front() < sinceMs) mFailureTimes.pop_front();
    mFailureTimes.push_back(nowMs);
    const auto count = static_cast<int32_t>(mFailureTimes.size());
    if (count > configInt(option::kTolerantAudioDecodeErrorCount)) return false;
    notify(notice::kAudioDecodeErrors, count);
    return true;
}

void AudioDecoder::onFrame(AVFrame* frame) {
    AVChannelLayout& layout = frame->ch_layout;
    // Some streams tell only the number of channels. The usual layout for that number is filled
    // in, so 2 channels become stereo with mask 3, and the frame carries it along when it is moved
    // below.
    if (layout.order == AV_CHANNEL_ORDER_UNSPEC) av_channel_layout_default(&layout, layout.nb_channels);
    const SoundFormat format = {
        frame->format, frame->sample_rate, layout.nb_channels,
        layout.order == AV_CHANNEL_ORDER_NATIVE ? static_cast<int32_t>(layout.u.mask) : 0};
    // The parameter has to enter the queue ahead of the frame, so that the reader learns the
    // format before it meets the first samples in it.
    if (format != mFormat) announce(format, *frame);
    mProfile = codecer().profile();
    stampIfAwaited(mSeekFirstFrameTime);

    // Worked out before the move, which resets the frame and with it the layout referred to here.
    // The size covers all channels, planar or not: 1024 samples of 2 channels at 2 bytes make
    // 4096.
    const int32_t size = frame->nb_samples * layout.nb_channels *
                         av_get_bytes_per_sample(static_cast<AVSampleFormat>(frame->format));
    ffmpeg::FFAudioBuffer* buffer = mFrames->take(AVBuffer::kAudioFrame);
    av_frame_move_ref(static_cast<AVFrame*>(buffer->data()), frame);
    buffer->setSize(size);
    buffer->setIntValue(key::kDataSize, size);
    // Measured before pushFrame(), because from then on the buffer may belong to the reader or be
    // released.
    if (panel().intField(option::kAudioRmsMonitorEnable) > 0) mLevel.calculate(*buffer, av_gettime_ms());
    pushFrame(buffer);
}

void AudioDecoder::announce(const SoundFormat& format, const AVFrame& frame) {
    mFormat = format;
    AVBuffer* parameter = newParameter();
    parameter->setIntValue(key::kSampleFormat, format.sampleFormat);
    parameter->setIntValue(key::kSampleRate, format.sampleRate);
    parameter->setIntValue(key::kChannels, format.channels);
    parameter->setIntValue(key::kChannelLayout, format.layout);
    // Taken from the frame that brought the new format. A later change in the frame's length alone
    // isn't announced, as SoundFormat doesn't hold it.
    parameter->setIntValue(key::kSamplesPerFrame, frame.nb_samples);
    parameter->setIntValue(key::kProfile, codecer().profile());
    parameter->setIntValue(key::kHardwareDecoding, 0);
    parameter->setInt64Value(key::kFrameDurationMs, frame.*kFrameDuration);
    parameter->setInt64Value(key::kDurationMs, mMetrics->getIntValue(option::kDuration, 0));
    push(parameter);

    // A container's header often tells another rate than the codec finds.
    mUpstreamPad->setIntValue(key::kSampleRate, format.sampleRate);
    mUpstreamPad->setIntValue(key::kChannels, format.channels);
}

int32_t AudioDecoder::write(AVBuffer* buffer) {
    // Reset before the seek is passed on, so that the stamps are already waiting when the first
    // packet from the new position arrives.
    if (packCode(*buffer) == pack::kSeek) mSeekFirstPacketTime = mSeekFirstFrameTime = 0;
    return AVDecoder::write(buffer);
}

int32_t AudioDecoder::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        case key::kAudioProfile:
            return mProfile;
        case key::kAudioDecoderRms:
            return mLevel.takeLastRmsDb();
        default:
            return AVDecoder::getIntValue(key, defaultValue);
    }
}

int64_t AudioDecoder::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kSeekFirstAudioPacketTime:
            return std::max<int64_t>(mSeekFirstPacketTime, 0);
        case key::kSeekFirstAudioFrameTime:
            return std::max<int64_t>(mSeekFirstFrameTime, 0);
        default:
            return AVDecoder::getInt64Value(key, defaultValue);
    }
}

// With the monitor switched off the list is not built: out is left as it was, and the answer is
// still 0.
int AudioDecoder::getStringValue(uint32_t key, Strong<RefStr>* out) {
    if (keyId(key) != key::kAudioDecoderRmsList) return AVDecoder::getStringValue(key, out);
    if (panel().intField(option::kAudioRmsMonitorEnable) > 0)
        *out = makeStrong<RefStr>(mLevel.getRmsListJson());
    return 0;
}

}  // namespace com::zq::qxm::player
