/*
 * Holds back the stages of a pipeline until each is both asked for and possible. Host calls become
 * requests and the player's reports become signals, and both meet in one Blocker per stage, whose
 * step then runs. Resuming and pausing pass through no gate.
 */
#include "engine/player/PipelineLoader.h"

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

namespace {
constexpr char kLogFile[] = "pipeline_loader_impl";
}

// The flag is one of this gate's own two. With the request first, signal() finds both set, clears
// mReady and runs the step; a second request() alone then does nothing, but a second signal() runs
// it again.
void PipelineLoader::Blocker::raise(bool& flag) {
    {
        std::lock_guard lock(mMutex);
        flag = true;
        if (!mRequested || !mReady) return;
        mReady = false;
    }
    // Outside the lock, so that the step may call back into this gate.
    mStep();
}

void PipelineLoader::Blocker::reset() {
    // Doesn't stop a step that has already left the lock.
    std::lock_guard lock(mMutex);
    mRequested = mReady = false;
}

PipelineLoader::PipelineLoader(Steps steps)
    : mFormaterGate(std::move(steps.startFormater)),
      mDecoderGate(std::move(steps.startDecoders)),
      mVideoOutletGate(std::move(steps.startVideoOutlet)),
      mAudioOutletGate(std::move(steps.startAudioOutlet)),
      mPlayGate(std::move(steps.play)),
      mResume(std::move(steps.resume)),
      mPause(std::move(steps.pause)) {}

int PipelineLoader::load(const StartFlags& flags) {
    AV_TRACE_ENTRY("enableStartFormaterBlocker:%d, enableStartDecoderBlocker:%d, enableStartOutletBlocker:%d",
                   flags.enableStartFormaterBlocker, flags.enableStartDecoderBlocker,
                   flags.enableStartOutletBlocker);
    if (flags.enableStartFormaterBlocker) return 0;
    mFormaterGate.request();
    // The formater stays requested. A later load() without flags asks for the rest.
    if (flags.enableStartDecoderBlocker) return 0;
    mDecoderGate.request();
    if (flags.enableStartOutletBlocker) return 0;
    mVideoOutletGate.request();
    mAudioOutletGate.request();
    return 0;
}

int PipelineLoader::play() {
    AV_TRACE_ENTRY(nullptr);
    mPlayGate.request();
    return 0;
}

int PipelineLoader::resume() {
    AV_TRACE_ENTRY(nullptr);
    mResume();
    return 0;
}

int PipelineLoader::pause() {
    AV_TRACE_ENTRY(nullptr);
    mPause();
    return 0;
}

void PipelineLoader::reset() {
    AV_TRACE_ENTRY(nullptr);
    // Each gate is locked in turn, so a report that arrives meanwhile may survive in a gate
    // already cleared.
    for (Blocker* gate : {&mFormaterGate, &mDecoderGate, &mVideoOutletGate, &mAudioOutletGate, &mPlayGate}) {
        gate->reset();
    }
}

void PipelineLoader::onPlayerOpen() {
    AV_TRACE_ENTRY(nullptr);
    mFormaterGate.signal();
}

void PipelineLoader::onFormaterPrepared() {
    AV_TRACE_ENTRY(nullptr);
    mDecoderGate.signal();
}

void PipelineLoader::onDecoderPrepared(int32_t stream) {
    AV_TRACE_ENTRY(nullptr);
    // Each outlet waits for its own decoder only; other streams open no gate.
    if (stream == AVSource::kVideo) mVideoOutletGate.signal();
    if (stream == AVSource::kAudio) mAudioOutletGate.signal();
}

void PipelineLoader::onPlayerPrepared() {
    AV_TRACE_ENTRY(nullptr);
    mPlayGate.signal();
}

}  // namespace com::zq::qxm::player
