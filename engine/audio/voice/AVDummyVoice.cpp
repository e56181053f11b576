#include "engine/audio/voice/AVDummyVoice.h"

#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

namespace {

// A writer that is later than this had nothing to write; smaller delays are made up for.
constexpr int64_t kGapNs = 100'000'000;

}  // namespace

int32_t AVDummyVoice::stop() {
    const int32_t previous = AVVoice::stop();
    mInterrupted = true;
    mSleep.wakeUp();
    return previous;
}

int32_t AVDummyVoice::close() {
    const int32_t previous = AVVoice::close();
    mSleep.wakeUp();
    return previous;
}

void AVDummyVoice::beginAt(int64_t timeNs) {
    mDeadlineNs = timeNs;
    mInterrupted = false;
    excuseDelay();
}

int32_t AVDummyVoice::writeFrame(AVBuffer& frame) {
    if (mPacing == Pacing::kByOption && getIntValue(option::kDummyVoiceSleep, -1) <= 0) return kDone;

    // Sleeping for each frame's own duration would add up the errors of all sleeps.
    const int64_t nowNs = av_gettime_ns();
    if (mInterrupted.exchange(false) || (nowNs - mDeadlineNs > kGapNs && !mIsExcused)) mDeadlineNs = nowNs;
    mDeadlineNs += frame.getIntValue(key::kSamplesPerFrame, 0) * std::nano::den / mFormat.sampleRate;
    mIsBehind = mDeadlineNs <= nowNs;
    if (mIsBehind) return kDone;
    mIsExcused = false;
    mSleep.sleepUs((mDeadlineNs - nowNs) / 1000, this);
    return kDone;
}

int32_t AVDummyVoice::getLatency() { return mIsBehind ? -1 : 0; }

}  // namespace com::zq::qxm::player
