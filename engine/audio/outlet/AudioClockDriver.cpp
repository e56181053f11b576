/*
 * Works out, for each frame written to the voice, which stream time is being heard, and decides
 * whether the clock may take it. update() refreshes the latency, then takes the voice's own
 * position or derives one from the latency through the timeline or the calibration, and last asks
 * the start gate. Latency, timeline and calibration carry over from frame to frame until reset()
 * or restart() clears their part.
 */
#include "engine/audio/outlet/AudioClockDriver.h"

#include <algorithm>

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_outlet";

}  // namespace

AudioClockDriver::AudioClockDriver(AVNode& outlet, AVClock& clock)
    : mClock(clock),
      mSettings{.readLatencyOnce = outlet.configInt(option::kReadVoiceLatencyOnce) ||
                                   outlet.configInt(option::kGetAudioLatencyOnce),
                .latencyIntervalMs = outlet.configInt(option::kVoiceLatencyInterval),
                .latencyPercent = outlet.configInt(option::kAudioLatencyRate, -1),
                .latencyPercentUntilPts = outlet.configInt(option::kAudioLatencyRatePtsLimit, -1),
                .maxLatencyMs = outlet.configInt(option::kMaxAudioLatency, -1),
                .reportLatencyBySpeed = outlet.configInt(option::kAudioLatencyBySpeed) > 0,
                .followsVoicePosition = outlet.panelInt(option::kVoiceClockMode) > 0,
                .calibration = outlet.panelInt(option::kCalibrationAudioPts)
                                   ? outlet.panelInt(option::kCalibrationAudioType)
                                   : kOff,
                .startCoefficientPercent = outlet.configInt(option::kClockStartCoefficient)} {}

void AudioClockDriver::reset() {
    // A latency of 0 counts as unread, so the next frame asks the voice again even with
    // readLatencyOnce. restart() keeps the latency.
    mReportedLatencyMs = mLatencyMs = 0;
    mTimeline.clear();
}

void AudioClockDriver::restart() {
    mTimeline.clear();
    mCalibrated.restart();
}

std::optional<AudioClockDriver::Position> AudioClockDriver::update(const WrittenFrame& frame,
                                                                   AVVoice& voice) {
    // After a pause in the stream the frames before it have long been heard.
    const int64_t nowMs = av_gettime_ms();
    // This compares with the latency of the previous frame, so it has to come before the refresh:
    // at 200 ms, a gap of 250 ms since the last write empties the timeline.
    if (nowMs - std::exchange(mWrittenTimeMs, nowMs) > mLatencyMs) mTimeline.clear();
    const int32_t latencyMs = refreshLatency(frame, voice);
    const int32_t ownMs =
        mSettings.followsVoicePosition ? voice.getIntValue(key::kVoicePosition | kKeyLocalOnly, -1) : -1;
    std::optional<Position> heard;
    // The voice's position wins over the latency. A negative latency gives no position, but 0 is a
    // valid one.
    if (ownMs >= 0) {
        heard = {ownMs, frame.speed};
    } else if (latencyMs >= 0) {
        heard = mSettings.calibration == kOff ? mTimeline.add(frame, latencyMs) : calibrate(frame, latencyMs);
    }
    // The gate is asked only when there is a position, so the slow start begins with the first
    // frame that has one.
    return heard && passesStartGate(frame, heard->ptsMs) ? heard : std::nullopt;
}

int32_t AudioClockDriver::refreshLatency(const WrittenFrame& frame, AVVoice& voice) {
    const int64_t nowMs = av_gettime_ms();
    const bool isRecent = nowMs - mLatencyReadTimeMs < mSettings.latencyIntervalMs;
    if (mLatencyMs > 0 && (mSettings.readLatencyOnce || isRecent)) return mLatencyMs;
    mLatencyReadTimeMs = nowMs;

    int64_t latency = voice.getLatency();
    // This is returned without being stored, so an earlier good value stays in mLatencyMs.
    if (latency <= 0) return static_cast<int32_t>(latency);
    if (mSettings.latencyPercent >= 0 &&
        (mSettings.latencyPercentUntilPts < 0 || frame.ptsMs <= mSettings.latencyPercentUntilPts)) {
        latency = latency * mSettings.latencyPercent / 100;
    }
    // The cap comes after the percentage: 200 ms at 80 percent is 160, and a limit of 120 makes it
    // 120. Speed then changes only the reported value, at 1.5 to 180.
    if (mSettings.maxLatencyMs >= 0) latency = std::min<int64_t>(latency, mSettings.maxLatencyMs);
    mLatencyMs = static_cast<int32_t>(latency);
    mReportedLatencyMs =
        static_cast<int32_t>(mLatencyMs * (mSettings.reportLatencyBySpeed ? frame.speed : 1.0));
    return mLatencyMs;
}

std::optional<AudioClockDriver::Position> AudioClockDriver::calibrate(const WrittenFrame& frame,
                                                                      int32_t latencyMs) {
    // The exchange comes first so that the speed is stored even before the calibration has
    // started, and both are checked before add() gets the frame. Outside kEven, only a start or a
    // change of speed yields a position.
    const bool isNew =
        std::exchange(mCalibratedSpeed, frame.speed) != frame.speed || !mCalibrated.isStarted();
    mCalibrated.add(frame, latencyMs, av_gettime_ms());
    if (mSettings.calibration == kEven) return Position{mCalibrated.even(), frame.speed};
    if (isNew) return Position{mCalibrated.counted(), frame.speed};
    return std::nullopt;
}

// With a start coefficient the clock begins at the first frame's time and runs slowly until the sound has
// caught up with it, instead of being set back.
bool AudioClockDriver::passesStartGate(const WrittenFrame& frame, int64_t timeMs) {
    if (mSettings.startCoefficientPercent <= 0) return true;
    if (!std::exchange(mStartCoefficientSet, true)) {
        const float coefficient = static_cast<float>(mSettings.startCoefficientPercent) / 100;
        AV_LOGI(this, "mConfigClockStartUpdateCoefficientNumerator: %d, coefficient: %.2f",
                mSettings.startCoefficientPercent, coefficient);
        mClock.setStartCoefficient(coefficient);
        mClock.setTime(frame.ptsMs);
    }
    // With 50 percent and a first frame at 1000 ms of which 800 is heard, the clock stands at 1000
    // and the position is held back. Once the heard time is past the clock, the coefficient
    // becomes 1 and this test no longer holds anything back.
    if (mClock.isSet() && mClock.getTime() >= timeMs && mClock.startCoefficient() < 1) return false;
    mClock.setStartCoefficient(1);
    return true;
}

}  // namespace com::zq::qxm::player
