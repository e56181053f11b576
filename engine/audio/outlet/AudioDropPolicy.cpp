/*
 * Decides frame by frame which sound is left out so that playback catches up with the clock. A
 * phase, opened at the start or by a stop, seek or loop as the settings allow, drops frames in
 * dropsInPhase() until one is kept. Separately, onTimeout() begins an account of missed time,
 * onOpened() and the next onWritten() add to it, and skipsExpired() pays it off in whole frames.
 * The mutex guards only the totals, which report() may read from another thread.
 */
#include "engine/audio/outlet/AudioDropPolicy.h"

#include <utility>

#include "engine/player/JsonText.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_outlet";

// Compares the stream time that is heard once the frame is written with the clock. With pts 1000,
// duration 20 and latency 150 that is 870: in time for a clock of 860, but late with a margin of
// 20, since 870 < 880.
bool isLate(const AudioDropPolicy::Timing& frame, int32_t marginMs = 0) {
    return frame.pts + frame.duration - frame.latency < frame.clock + marginMs;
}

}  // namespace

AudioDropPolicy::Settings AudioDropPolicy::Settings::of(AVNode& outlet) {
    Settings settings;
    settings.enabled = outlet.configInt(option::kEnableAudioDropFrame) != 0;
    settings.adaptive = outlet.configInt(option::kEnableAudioAdaptiveDrop) == 1;
    settings.forced = outlet.configInt(option::kForceAudioDrop) != 0;
    settings.atStart = outlet.configInt(option::kNoAudioDropAtStart) == 0;
    settings.afterSeek = outlet.configInt(option::kEnableAudioDropAfterSeek) != 0;
    settings.afterLoop = outlet.configInt(option::kEnableAudioDropAfterLoop) != 0 && !settings.atStart;
    settings.maxFrames = outlet.configInt(option::kMaxAudioDropFrames, settings.maxFrames);
    settings.maxTimeMs = outlet.configInt(option::kMaxStartupDropTime, settings.maxTimeMs);
    settings.safeMarginMs = outlet.configInt(option::kDropSafeMargin, settings.safeMarginMs);
    settings.maxTimeouts = outlet.panelInt(key::kMaxTimeoutDrops, settings.maxTimeouts);
    settings.maxExpiredSkips = outlet.panelInt(key::kMaxExpiredSkips, settings.maxExpiredSkips);
    return settings;
}

void AudioDropPolicy::onStop() {
    mSkip = {};
    mStandstill.reset();
    mPhase = {.isOpen = true};
}

void AudioDropPolicy::onSeek() {
    mSkip = {};
    mStandstill.reset();
    if (mSettings.afterSeek) mPhase = {.isOpen = true};
}

void AudioDropPolicy::onLoop() {
    if (mSettings.afterLoop) mPhase = {.isOpen = true};
}

// A latency of zero or less leaves the phase open and undecided. Otherwise the first frame that is
// kept closes it and clears its counts.
bool AudioDropPolicy::dropsInPhase(const Timing& frame) {
    if (!mSettings.enabled || !mPhase.isOpen || frame.latency <= 0) return false;
    const bool drops = mSettings.adaptive
                           ? dropsAdaptively(frame)
                           : (isLate(frame) || mSettings.forced) && mPhase.frames < mSettings.maxFrames;
    if (!drops) {
        mPhase = {};
        return false;
    }
    AV_LOGI(this, "drop audio frame, pts:%ld, latency:%ld, mDropFrameNum:%d", frame.pts, frame.latency,
            mPhase.frames);
    ++mPhase.frames;
    mPhase.droppedMs += frame.duration;
    return true;
}

// The limit is tested before the frame is added, so it can be overshot: with 200 ms and frames of
// 23 ms, the ninth is dropped at 184, which makes 207, and the tenth is kept.
bool AudioDropPolicy::dropsAdaptively(const Timing& frame) {
    const bool drops =
        (isLate(frame, mSettings.safeMarginMs) || mSettings.forced) && mPhase.droppedMs < mSettings.maxTimeMs;
    std::lock_guard lock(mMutex);
    if (mTotals.startMs < 0) mTotals.startMs = frame.now;
    mTotals.latencyMs = frame.latency;
    mTotals.elapsedMs = frame.now - mTotals.startMs;
    if (drops) {
        ++mTotals.frames;
        mTotals.droppedMs += frame.duration;
    } else if (mTotals.endMs < 0) {
        mTotals.endMs = frame.now;
    }
    return drops;
}

void AudioDropPolicy::onOpened(int64_t tookMs) {
    if (mStandstill && !mStandstill->isOver) mStandstill->missedMs += tookMs;
}

void AudioDropPolicy::onWritten(int64_t waitedMs) {
    mSkip.timeouts = 0;
    // Only the first write after a standstill adds its wait, because exchange() marks the
    // standstill as over.
    if (!mStandstill || std::exchange(mStandstill->isOver, true)) return;
    mStandstill->missedMs += waitedMs;
}

bool AudioDropPolicy::makesUp(const Timing& frame) {
    if (!mStandstill) return false;
    // Only whole frames that fit are dropped. With 50 ms missed and frames of 20 ms, two go and
    // the third, which would make 60, is kept; if the standstill is over, the remaining 10 ms are
    // forgotten.
    if (mStandstill->madeUpMs + frame.duration <= mStandstill->missedMs) {
        mStandstill->madeUpMs += frame.duration;
        return true;
    }
    if (mStandstill->isOver) mStandstill.reset();
    return false;
}

bool AudioDropPolicy::onTimeout(const Timing& frame, int64_t waitedMs) {
    if (!mStandstill) mStandstill.emplace();
    mStandstill->missedMs += waitedMs;
    mStandstill->madeUpMs += frame.duration;
    // With a maximum of 30, 29 time-outs in a row answer true; the thirtieth answers false and
    // restarts the count.
    if (++mSkip.timeouts >= mSettings.maxTimeouts) {
        mSkip.timeouts = 0;
        return false;
    }
    mSkip.isOn = true;
    ++mDropCount;
    return true;
}

bool AudioDropPolicy::skipsExpired(const Timing& frame) {
    if (makesUp(frame)) {
        ++mDropCount;
        return true;
    }
    if (!mSkip.isOn || !isLate(frame) || mSkip.frames >= mSettings.maxExpiredSkips) {
        // The time-out count survives, because a frame that is kept here has not been written yet;
        // onWritten() ends the run.
        mSkip = {.timeouts = mSkip.timeouts};
        return false;
    }
    AV_LOGI(this,
            "aclock test: skip expired, current buffer pts: %ld, increase pts to: %ld, current time: %ld",
            frame.pts, frame.pts + frame.duration - frame.latency, frame.clock);
    ++mSkip.frames;
    ++mDropCount;
    return true;
}

std::string AudioDropPolicy::report() const {
    if (!mSettings.adaptive) return {};
    std::lock_guard lock(mMutex);
    Json::Value report;
    report["latency"] = mTotals.latencyMs;
    report["align_time"] = mTotals.elapsedMs;
    report["align_end_duration"] = mTotals.endMs < 0 ? 0 : mTotals.endMs - mTotals.startMs;
    report["drop_frame_num"] = mTotals.frames;
    report["drop_time_total"] = mTotals.droppedMs;
    report["config"]["safety_margin"] = mSettings.safeMarginMs;
    report["config"]["max_drop_time"] = mSettings.maxTimeMs;
    return writeJson(report);
}

}  // namespace com::zq::qxm::player
