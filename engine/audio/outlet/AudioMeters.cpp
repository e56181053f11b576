/*
 * Runs each played frame through the level meters that are enabled and samples the stream for
 * silence. The outlet's thread calls measure(), which counts frames and hands one per interval to
 * checkSilence(); that logs a silent frame and, if reports were asked for, posts a message.
 */
#include "engine/audio/outlet/AudioMeters.h"

#include <algorithm>

#include "engine/audio/AudioFormat.h"
#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_outlet";

// A positive option::kSetCheckSilenceInterval is the interval and asks for reports; otherwise silence is only
// logged.
constexpr int32_t kNoSilenceCheck = -99;
constexpr int32_t kDefaultSilenceInterval = 200;

// The limit is 327, a hundredth of full scale. Only interleaved 16-bit sound can count as silent;
// an empty frame in that format does.
bool isSilent(const AVFrame& frame) {
    constexpr int kSilenceLimit = INT16_MAX / 100;
    return frame.format == AV_SAMPLE_FMT_S16 &&
           std::ranges::all_of(std::span(reinterpret_cast<const int16_t*>(frame.data[0]), frame.nb_samples),
                               [](int sample) { return std::abs(sample) <= kSilenceLimit; });
}

}  // namespace

AudioMeters::AudioMeters(AVNode& outlet)
    : mOutlet(outlet),
      mRmsEnabled(outlet.panelInt(option::kAudioRmsMonitorEnable) != 0),
      mSilenceOption(outlet.panelInt(option::kSetCheckSilenceInterval, -1)) {}

void AudioMeters::measure(AVBuffer& frame) {
    if (mRmsEnabled) mRms.calculate(frame, av_gettime_ms());
    if (mOutlet.panelInt(option::kStreamVoiceDbEnable) != 0) mLevelRing.record(frame);
    // The fallback also keeps zero and negative options from becoming the divisor. With an option
    // of 50, frames 50, 100 and so on are checked.
    const int32_t interval = mSilenceOption > 0 ? mSilenceOption : kDefaultSilenceInterval;
    if (mSilenceOption != kNoSilenceCheck && ++mFrameCount % interval == 0) checkSilence(frame);
}

void AudioMeters::checkSilence(AVBuffer& buffer) {
    const AVFrame* frame = audioFrameOf(buffer);
    if (!frame || !isSilent(*frame)) return;
    if (mSilenceOption > 0) mOutlet.post(MessageKind::kSilenceDetected);
    AV_ERROR_OF(&mOutlet, "silence audio : %ld", frame->pts);
}

}  // namespace com::zq::qxm::player
