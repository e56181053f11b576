#include "engine/player/playback/PlaybackLoop.h"

#include <algorithm>
#include <cmath>

#include "engine/player/AVBasePlayer.h"
#include "engine/player/TextValues.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_base_player";

constexpr int32_t kVideo = AVSource::kVideo, kAudio = AVSource::kAudio;
constexpr int32_t kFileSource = 0;  // of key::kDataSourceKind
constexpr int64_t kIdleSleepMs = 200;
constexpr int64_t kCachePollMs = 20;  // the formater's cache grows without a call
constexpr int32_t kOrdinaryDeviceMs = 200;

bool entersBufferingDirectly(AVNode& node) {
    if (node.panelInt(option::kEnterBufferingDirectly) == 0) return false;
    const bool isFile = node.getIntValue(key::kDataSourceKind, -1) == kFileSource;
    if ((isFile && node.panelInt(option::kFileSkipsDirectBuffering) > 0) ||
        node.panelInt(option::kSkipDirectBuffering) > 0) {
        AV_LOGI(
            &node,
            "ignore directly buffering: file play or user set ignore directly buffering(e.g preload size >= "
            "filesize)");
        return false;
    }
    return true;
}

}  // namespace

PlaybackLoop::PlaybackLoop(AVBasePlayer& node)
    : mNode(node),
      mVideo(node.mVideo),
      mAudio(node.mAudio),
      mClock(*node.mClock),
      mBuffering(node),
      mSoundHold(mClock, [this](int64_t forMs) { haltSound(forMs); }),
      mCountStalls(node.panelInt(option::kStallMetricsEnableBufferControlStall) == 1) {
    mStallCounters[kVideo].init(node.panelInt(option::kStallMetricsVideoBufferControlStallThreshold));
    mStallCounters[kAudio].init(node.panelInt(option::kStallMetricsAudioBufferControlStallThreshold));
}

void PlaybackLoop::run() {
    if (!setupBeforePlaying()) return;
    while (mNode.isRunning()) {
        mNowMs = av_gettime_ms();
        mSleepMs = kIdleSleepMs;
        dataFlowPreCheck();
        if (mNode.mHasNewTrack.exchange(false)) connectNewTrack();
        pump(mVideo);
        pump(mAudio);

        if (mPlayInfo.preRender) checkPreRender();
        if (mPlayInfo.skip) checkSkipEnd();
        if (mSoundHold.isHolding()) checkSoundHeld();
        if (mBuffering.isBuffering()) {
            checkBufferingEnd();
        } else if (!mPlayInfo.preRender && !mPlayInfo.skip && !mNode.isPaused()) {
            if (mPlayInfo.gapEndPts) makeUpForGap();
            if (!mSoundHold.isHolding()) checkCatchUp();
            checkBufferingNeeded();
            reportPosition();
        }
        if (mSleepMs > 0) mNode.waitForWake(mSleepMs);
    }
}

bool PlaybackLoop::setupBeforePlaying() {
    const bool hasVideo = connect(mVideo), hasAudio = connect(mAudio);
    if (!hasVideo && !hasAudio) {
        AV_ERROR_OF(&mNode, "no audio and no video inSources");
        mNode.post(MessageKind::kError, error::kStartFailed, failure::kStop);
        return false;
    }
    if (!mVideo.isActive() || (!showsVideo() && mNode.panelInt(option::kRadioModeReadsAudioOnly) != 0)) {
        mNode.panel().setIntValue(key::kAudioOnly, 1);
    }
    mNowMs = mStartMs = av_gettime_ms();
    // The server has had some of its time already.
    AVValue& formater = *mNode.mInputerPad;
    beginPreRender(std::max<int64_t>(
        formater.getInt64Value(key::kTracksKnownTime, 0) - formater.getInt64Value(key::kInputOpenedTime, 0),
        0));
    if (entersBufferingDirectly(mNode)) {
        mBuffering.prepareBuffering(BufferingControl::Cause::kStartOfPlayback, kAudio, mNowMs);
    }
    return true;
}

// A pipeline that has run before may have the nodes of a track that has yet to begin again.
bool PlaybackLoop::connect(StreamLane& lane) {
    const AVStreamPad::Ref& decoder = mNode.inputPad(lane.stream());
    const uint32_t hasTrack = streamKey(key::kHasTrack, lane.stream());
    lane.connect(decoder->isLinked() && mNode.mInputerPad->getIntValue(hasTrack, 1) ? decoder : nullptr);
    return lane.isActive();
}

void PlaybackLoop::connectNewTrack() {
    for (StreamLane* lane : {&mVideo, &mAudio}) {
        if (lane->isConnected() || !connect(*lane)) continue;
        AV_LOGI(&mNode, "stream %d joins", lane->stream());
        if (lane->stream() == kVideo) mNode.panel().setIntValue(key::kAudioOnly, 0);
        if (lane->stream() == kAudio) mPlayInfo.soundIsMissing = true;
    }
}

void PlaybackLoop::beginPreRender(int64_t spentMs) {
    AVValue& panel = mNode.panel();
    mPlayInfo = {};
    mPlayInfo.serial = mNode.mSerial;
    mPlayInfo.preRender.emplace(
        AVStreamPreRenderMotion::Settings{
            .audioThresholdMs = panel.getInt64Value(option::kStartPlayBufferThres, 0),
            .audioWaitMs = panel.getInt64Value(option::kStartPlayBufferWaitTime, 0),
            .timeoutMs = mNode.panelInt(option::kBufferingTimeout)},
        mNowMs - spentMs);
}

void PlaybackLoop::dataFlowPreCheck() {
    if (mPlayInfo.serial == mNode.mSerial) return;
    if (!mBuffering.isBuffering()) mBuffering.notifyEnd();
    mSoundHold.restart();
    beginPreRender();
    AV_LOGI(&mNode, "process serial change: %d", mPlayInfo.serial);
    mVideo.flush();
    mAudio.flush();
    mMayRepeat[kVideo] = mMayRepeat[kAudio] = false;
    mBuffering.forgetEarlierBufferings();
    if (mNode.panelInt(option::kBufferOnSeek) > 0) {
        mBuffering.prepareBuffering(BufferingControl::Cause::kSeek, kAudio, mNowMs);
    }
}

// Moves one buffer. The loop comes round again at once, so neither stream holds up the other.
void PlaybackLoop::pump(StreamLane& lane) {
    AVBuffer* buffer = lane.peek(&mNode);
    if (!buffer) return;
    const int32_t code = packCode(*buffer);
    const int32_t serial = buffer->getIntValue(key::kSerial, mPlayInfo.serial);
    // The formater hears of a seek before this node does.
    if (serial > mPlayInfo.serial) return;

    auto verdict = SkipManager::kPass;
    if (serial < mPlayInfo.serial && code != pack::kParameter) {
        verdict = SkipManager::kDrop;
    } else if (isFrame(*buffer)) {
        verdict = judge(lane, *buffer);
    } else if ((code == pack::kSeiText && lane.isFull()) || (code == pack::kEnd && mNode.isPreRenderOnly())) {
        verdict = SkipManager::kHold;
    }
    if (verdict == SkipManager::kHold) return;

    mSleepMs = 0;
    if (verdict == SkipManager::kDrop) return lane.drop();
    if (code == pack::kRadioMode) mStallCounters[kVideo].restart(mNode.watchedMs());  // no picture was wanted
    if (isFrame(*buffer)) onFramePassed(lane, buffer->getInt64Value(key::kPts, 0));
    if (code == pack::kParameter && lane.stream() == kVideo && mNode.mVideoParameterSentTime == 0) {
        mNode.mVideoParameterSentTime = av_gettime_wallclock_ms();
    }
    lane.pass();
}

SkipManager::Verdict PlaybackLoop::judge(StreamLane& lane, AVBuffer& frame) {
    const bool isVideo = lane.stream() == kVideo;
    const int64_t pts = frame.getInt64Value(key::kPts, 0);
    if (repeatsLastPlayback(lane, frame)) {
        if (isVideo) logLeftOut(pts, "shown before the retry");
        return SkipManager::kDrop;
    }
    if (mPlayInfo.preRender) return isVideo && !lane.lastPts() ? SkipManager::kPass : SkipManager::kHold;
    if (mPlayInfo.skip) {
        const SkipManager::Verdict verdict = mPlayInfo.skip->update(lane.stream(), pts, mNowMs);
        if (verdict != SkipManager::kPass) return verdict;
    }
    if (lane.isFull()) {
        if (!isVideo && isLeftWithSound()) mPlayInfo.soundIsMissing = true;
        return !isVideo && mPlayInfo.soundIsMissing ? SkipManager::kDrop : SkipManager::kHold;
    }
    if (mPlayInfo.skip && !isVideo) return SkipManager::kPass;  // it needn't wait any more
    const SoundHold::Streams streams = streamsBeside(lane);
    const SkipManager::Verdict verdict =
        isVideo ? mSoundHold.judgePicture(pts, streams, mNowMs) : mSoundHold.judgeSound(pts, streams);
    if (isVideo && verdict == SkipManager::kDrop) logLeftOut(pts, "late beside the sound");
    if (verdict == SkipManager::kHold) {
        if (!isVideo) mPlayInfo.soundIsMissing = true;
        const int64_t waitMs = pts - mClock.getTime() - kSoundLeadMs;
        if (waitMs > 0 && !mClock.isPaused()) wakeWithin(waitMs);
    }
    return verdict;
}

// A skip has lines of its own.
void PlaybackLoop::logLeftOut(int64_t pts, const char* reason) {
    if (const auto untold = mLogQuota.take(mNowMs))
        AV_LOGW(&mNode, "picture left out, pts:%ld, %s, untold before it:%d", pts, reason, *untold);
}

SoundHold::Streams PlaybackLoop::streamsBeside(StreamLane& lane) {
    const uint32_t newestKey = lane.stream() == kVideo ? key::kNewestVideoPts : key::kNewestAudioPts;
    const bool ignoresSync = mNode.panelInt(option::kNoAvSync) != 0;
    const int64_t unrelatedMs = mNode.panelInt(option::kAvNoSyncThreshold);
    const PipelineLevels now = levels();
    return {.lastSoundPts = mAudio.isActive() ? mAudio.lastPts() : std::nullopt,
            .lastPicturePts = mVideo.lastPts(),
            .nextPicturePts = showsVideo() ? mVideo.nextPts() : std::nullopt,
            .newestPts = mNode.mInputerPad->getInt64Value(newestKey, 0),
            .newestSoundPts = newestSoundPts(),
            .reachedPts = newestPts(),
            .soundCachedMs = now.audio.cachedMs,
            .picturesCachedMs = now.video.cachedMs - mVideo.queuedMs(),
            // With a full cache of sound the formater reads no further.
            .picturesCanCome = (!isDry(mVideo) || !now.inputIsDone) && !isAbsent(mVideo),
            .inputIsDone = now.inputIsDone,
            .soundDrives = isDrivenBySound() && mClock.isFollowing(kSoundDrivesForMs),
            .unrelatedMs = ignoresSync ? std::nullopt : std::optional(unrelatedMs),
            .mayDropPictures = mNode.panelInt(option::kSetFramesDrop) > 0};
}

void PlaybackLoop::haltSound(int64_t forMs) {
    if (forMs > 0) AV_LOGI(&mNode, "pictures come late, sound stands for %ld ms", forMs);
    mNode.holdSound(forMs > 0);
}

void PlaybackLoop::checkSoundHeld() {
    const int64_t leftMs = mSoundHold.leftMs(newestSoundPts());
    if (!showsVideo() || leftMs == 0) {
        mSoundHold.release();
        mSleepMs = 0;
    } else if (!mClock.isPaused()) {
        wakeWithin(std::lround(static_cast<float>(leftMs) / mClock.speed()));
    }
}

// After a retry the server sends again what the player before this one has shown.
bool PlaybackLoop::repeatsLastPlayback(StreamLane& lane, AVBuffer& frame) {
    bool& mayRepeat = mMayRepeat[lane.stream()];
    if (!mayRepeat) return false;
    const int64_t lastDts = mNode.panel().getInt64Value(option::kFrameDroppingTerminatedDts, -1);
    const int64_t windowMs = mNode.panel().getInt64Value(option::kFrameDroppingDtsMaxDiff, 0);
    int64_t dts = frame.getInt64Value(key::kDts, -1);
    if (dts < 0) dts = frame.getInt64Value(key::kPts, 0);
    // The time stamps of FLV begin anew after 32 bits.
    mayRepeat = lastDts >= 0 && windowMs > 0 && static_cast<uint32_t>(lastDts - dts) <= windowMs;
    if (lane.stream() == kAudio) countRepeatedSound(dts, mayRepeat);
    return mayRepeat;
}

// From the first frame that is dropped to the first that isn't.
void PlaybackLoop::countRepeatedSound(int64_t dts, bool isDropped) {
    if (isDropped && !mFirstRepeat) {
        mFirstRepeat = {dts, mNowMs};
        AV_LOGI(&mNode, "will drop frame till dts: %ld, stream: %d, current dts: %ld",
                mNode.panel().getInt64Value(option::kFrameDroppingTerminatedDts, -1), kAudio, dts);
    }
    if (isDropped || !mFirstRepeat) return;
    mNode.panel().setInt64Value(key::kDroppedStartAudioMs, dts - mFirstRepeat->dts);
    mNode.panel().setInt64Value(key::kDroppedStartAudioCostMs, mNowMs - mFirstRepeat->droppedAtMs);
}

void PlaybackLoop::onFramePassed(StreamLane& lane, int64_t pts) {
    const bool isVideo = lane.stream() == kVideo;
    if (isVideo) noteGap(pts);
    // A seek lands on the key frame before its target, and in a pause no clock tells so.
    if (isVideo && mPlayInfo.preRender && mPlayInfo.serial > 0)
        mNode.mSeekPosition = static_cast<int32_t>(std::clamp<int64_t>(pts, 0, INT32_MAX));
    if (!isVideo) {
        mPlayInfo.soundIsMissing = false;
        // Where sound was left out the silence was right.
        if (lane.lastPts() && pts - *lane.lastPts() > 2 * lane.frameDurationMs()) mPlayInfo.soundGaps = {};
    }
    if (isVideo && mNode.mFirstPictureSentTime == 0) mNode.mFirstPictureSentTime = av_gettime_wallclock_ms();
    if (!mCountStalls) return;
    StallCounter& counter = mStallCounters[lane.stream()];
    counter.restart(mNode.watchedMs());
    mNode.mLastPassedTime[lane.stream()] = counter.currentMark();
    if (lane.lastPts()) {
        counter.report(mNode, isVideo ? notice::kVideoBufferStallMetric : notice::kAudioBufferStallMetric);
    }
}

// By the time of the picture that ends one, those before it have run dry.
void PlaybackLoop::noteGap(int64_t pts) {
    if (mPlayInfo.gapEndPts || !mVideo.lastPts()) return;
    if (msUntilDry(false, *mVideo.lastPts(), mVideo.frameDurationMs(), pts) <= 0)
        mPlayInfo.gapEndPts = pts;
    else if (pts > mClock.getTime())  // else the decoder may have kept it from before the gap
        mPlayInfo.stoodMs = 0;
}

// The clock has stood for pictures that a live source left out. Played again, the gap would put them behind
// by as much. Sound sets the clock by itself.
void PlaybackLoop::makeUpForGap() {
    const int64_t timeMs = mClock.getTime(), endPts = *std::exchange(mPlayInfo.gapEndPts, {});
    const int64_t stoodMs = std::exchange(mPlayInfo.stoodMs, 0);
    if (stoodMs > 0 && endPts > timeMs && mClock.isSet() && !isDrivenBySound())
        mClock.setTime(std::min(endPts, timeMs + stoodMs));
}

void PlaybackLoop::checkPreRender() {
    const bool shown = mNode.mVideoOutputPad->getIntValue(key::kFirstPictureShown, 1) != 0;
    const MotionResult result =
        mPlayInfo.preRender->check(levels(), mVideo.lastPts().has_value(), shown, mNowMs);
    if (result == MotionResult::kTimedOut) return mBuffering.processBufferingTimeoutFailure();
    if (result == MotionResult::kWait) return wakeWithin(kCachePollMs);
    if (mNode.mStartBufferMs < 0) mNode.mStartBufferMs = static_cast<int32_t>(mNowMs - mStartMs);
    if (mNode.isPreRenderOnly()) return;

    mPlayInfo.preRender.reset();
    mPlayInfo.lastCatchUpMs = mNowMs;
    mSleepMs = 0;
    // Sound sets the clock when it is heard, and the pictures wait for that.
    mClock.reset();
    const bool soundStarts =
        mAudio.holdsFrame() && !mSoundHold.isEarly(*mAudio.nextPts(), streamsBeside(mAudio));
    if (!soundStarts && mVideo.lastPts()) mClock.setTime(*mVideo.lastPts());

    const int64_t wallMs = av_gettime_wallclock_ms();
    mNode.mUpstreamPad->setInt64Value(key::kPreRenderEndTime, wallMs);
    if (mNode.mFirstPictureSentTime != 0 && mNode.mWaitAfterFirstPictureMs == 0) {
        mNode.mWaitAfterFirstPictureMs = wallMs - mNode.mFirstPictureSentTime;
    }
}

void PlaybackLoop::checkBufferingNeeded() {
    const bool bySound = isDrivenBySound();
    StreamLane& lead = bySound ? mAudio : mVideo;
    if (mSleepMs == 0 || !lead.isActive() || !isDry(lead) || (!bySound && !showsVideo())) return;
    if (lead.lastPts()) {
        if (!mClock.isSet()) return;
        const int64_t leftMs = msUntilDry(bySound, *lead.lastPts(), lead.frameDurationMs(), mClock.getTime());
        if (leftMs > 0 && !(bySound && isSoundOftenLate()))
            return wakeWithin(std::lround(static_cast<float>(leftMs) / mClock.speed()));
    }
    if (mNode.panelInt(option::kSkipBufferingBeforeFirstFrame) == 1 && showsVideo() && !mVideo.lastPts())
        return;

    if (bySound && isAbsent(mAudio)) {  // the pictures, or in radio mode the time alone, go on without it
        mPlayInfo.soundIsMissing = true;
        if (showsVideo()) mSleepMs = 0;
    } else if (!levels().inputIsDone) {
        mBuffering.prepareBuffering(BufferingControl::Cause::kRanDry, lead.stream(), mNowMs);
        wakeWithin(kCachePollMs);
    }
}

void PlaybackLoop::checkBufferingEnd() {
    const auto end = mBuffering.checkBufferingEnd(levels(), mNowMs);
    if (!end) return wakeWithin(kCachePollMs);
    mPlayInfo.stoodMs += end->lastedMs;
    mSleepMs = 0;
    mPlayInfo.soundIsMissing = isDry(mAudio);
    mPlayInfo.soundGaps = {};
    mPlayInfo.lastCatchUpMs = mNowMs;
    if (!end->playsOn) return;
    const bool skips = mNode.panelInt(option::kEnableSkipOnBufferingEnd) != 0 && !mPlayInfo.preRender;
    if (!skips || !startSkip(end->lastedMs, CatchUpSettings::read(mNode.panel()))) mBuffering.notifyEnd();
}

void PlaybackLoop::checkCatchUp() {
    if (mNode.panelInt(option::kHurryType, CatchUpSettings::kOff) == CatchUpSettings::kOff)
        return changeSpeed(1);
    const CatchUpSettings settings = CatchUpSettings::read(mNode.panel());
    if (mNowMs - mPlayInfo.lastCatchUpMs < settings.intervalMs || !mClock.isSet()) return;
    mPlayInfo.lastCatchUpMs = mNowMs;
    // What has been skipped is no lag, also while the sound from before it still plays.
    const int64_t playedPts = std::max(mClock.getTime(), mPlayInfo.skippedToPts.value_or(INT64_MIN));
    mPlayInfo.skippedToPts.reset();
    const int64_t newest = newestPts();
    if (newest < playedPts - kSoundDrivesForMs) return changeSpeed(1);  // the time stamps have jumped back
    const int64_t lagMs = newest - playedPts - lateDeviceMs();
    const int64_t skipMs = settings.skipFor(lagMs);
    if (skipMs == 0 || !startSkip(skipMs, settings)) changeSpeed(settings.speedFor(lagMs));
}

void PlaybackLoop::changeSpeed(float speed) {
    if (std::exchange(mCatchUpSpeed, speed) == speed) return;
    if (speed > 1) AV_LOGI(&mNode, "[hurry_time_debug] speed play");
    if (speed < 1) AV_LOGI(&mNode, "[slow_time_debug] change speed to slow: %f", speed);
    if (mNode.mPlayer.setFloatValue(key::kCatchUpPlaySpeed, &speed, sizeof speed) != 0) return;
    if (mNode.configInt(option::kNotifySpeedChange) == 0) {  // else the player has reported it
        mNode.post(MessageKind::kSpeedChange, notice::kSpeedChanged, static_cast<int32_t>(speed * 1000));
    }
}

bool PlaybackLoop::startSkip(int64_t lengthMs, const CatchUpSettings& settings) {
    // What has been passed on will be played: the skip begins behind the stream that has come further.
    const std::optional<int64_t> lastPts = std::max(mVideo.lastPts(), mAudio.lastPts());
    const int64_t fromPts = lastPts.value_or(0) + 1;
    const int64_t toPts = std::min(fromPts + lengthMs, newestPts() - settings.keptMs);
    AV_LOGI(&mNode, "[hurry_time_debug] delta_time:%ld hurryDropPtsStart:%ld, hurryDropPtsEnd:%ld", lengthMs,
            fromPts, toPts);
    if (!lastPts || toPts - fromPts < std::clamp<int64_t>(lengthMs, 1, kShortestSkipMs)) {
        AV_LOGI(&mNode, "[hurry_time_debug] drop frame start failed");
        return false;
    }
    mPlayInfo.skip.emplace(fromPts, toPts, settings.longestSkipCostMs, mNowMs);
    mSleepMs = 0;
    return true;
}

void PlaybackLoop::checkSkipEnd() {
    SkipManager& skip = *mPlayInfo.skip;
    // The pictures arrive when what was passed on before the skip has nearly been played. A late device would
    // have run dry by then, and the silence would cost what the skip gains.
    const int64_t lateMs = lateDeviceMs();
    if (lateMs > 0 && mAudio.lastPts() &&
        *mAudio.lastPts() - mClock.getTime() <= lateMs + kOrdinaryDeviceMs + kSoundLeadMs)
        skip.releaseSound();
    const bool videoDone = !showsVideo() || skip.hasArrived(kVideo);
    const bool audioDone = !mAudio.isActive() || mPlayInfo.soundIsMissing || skip.hasArrived(kAudio);
    if (!(videoDone && audioDone) && !skip.isOverdue(mNowMs)) return wakeWithin(kCachePollMs);

    AV_LOGI(&mNode, "[hurry_time_debug] end drop frame, send bufferingEndMsg");
    mPlayInfo.skippedToPts = skip.reachedPts();
    if (!skip.hasArrived(kAudio) && !mClock.isFollowing(kSoundDrivesForMs)) mClock.setTime(skip.reachedPts());
    const std::string report = skip.report(mNowMs);
    mPlayInfo.skip.reset();
    mPlayInfo.lastCatchUpMs = mNowMs;
    mSleepMs = 0;

    mNode.notify(notice::kFramesSkipped, 0, makeTextBuffer(report));
    mBuffering.notifyEnd();
}

void PlaybackLoop::reportPosition() {
    const int32_t intervalMs = mNode.panelInt(option::kPositionUpdateInterval);
    if (intervalMs <= 0) return;
    if (mNowMs - mLastPositionReportMs >= intervalMs) {
        mLastPositionReportMs = mNowMs;
        mNode.notify(notice::kPosition, mNode.getIntValue(key::kPosition, 0));
    }
    wakeWithin(mLastPositionReportMs + intervalMs - mNowMs);
}

PipelineLevels PlaybackLoop::levels() {
    AVValue& formater = *mNode.mInputerPad;
    const auto levelOf = [&](StreamLane& lane, bool active, uint32_t cacheKey) {
        return StreamLevel{active && !isAbsent(lane), lane.holdsFrame(),
                           formater.getInt64Value(cacheKey, 0) + lane.decodedMs(),
                           active && isToFollow(lane)};
    };
    const StreamLevel video = levelOf(mVideo, showsVideo(), key::kCachedVideoMs);
    const StreamLevel audio = levelOf(mAudio, mAudio.isActive(), key::kCachedAudioMs);
    // The end packs can be quicker than the formater's state.
    const bool hasEnded =
        !(showsVideo() || mAudio.isActive()) || formater.getIntValue(key::kNodeState, 0) == AVNode::kEnded;
    return {.video = video,
            .audio = audio,
            .inputIsDone = hasEnded || formater.getIntValue(key::kFull, -1) == 0,
            .inputHasEnded = hasEnded};
}

bool PlaybackLoop::isDry(StreamLane& lane) {
    return lane.isEmpty() &&
           mNode.mInputerPad->getIntValue(streamKey(key::kQueuedCount, lane.stream()), 0) == 0;
}

bool PlaybackLoop::isAbsent(StreamLane& lane) {
    return isDry(lane) && mNode.mInputerPad->getIntValue(streamKey(key::kIsAbsent, lane.stream()), 0) != 0;
}

bool PlaybackLoop::isToFollow(StreamLane& lane) {
    return isDry(lane) && mNode.mInputerPad->getIntValue(streamKey(key::kIsToFollow, lane.stream()), 0) != 0;
}

// Whether the cache is full of sound that no device takes, so that the next pictures can't come.
bool PlaybackLoop::isLeftWithSound() {
    return showsVideo() && isDry(mVideo) && mNode.mInputerPad->getIntValue(key::kFull, -1) == 0 &&
           !mClock.isFollowing(kSoundDrivesForMs);
}

bool PlaybackLoop::isDrivenBySound() {
    return mAudio.isActive() && !((mPlayInfo.soundIsMissing || mSoundHold.isHolding()) && showsVideo());
}

bool PlaybackLoop::isSoundOftenLate() {
    if (!mPlayInfo.soundGaps.add(mNode.mAudioOutletPad->getIntValue(key::kSoundGaps, 0), mNowMs))
        return false;
    // The catch-up would take away again what a buffering gathers.
    const CatchUpSettings settings = CatchUpSettings::read(mNode.panel());
    const int64_t reserveMs = mBuffering.targetMs();
    return settings.speedFor(reserveMs) <= 1 && settings.skipFor(reserveMs) == 0;
}

bool PlaybackLoop::showsVideo() {
    return mVideo.isActive() && (!mAudio.isActive() || mNode.getIntValue(key::kRadioMode, 0) == 0);
}

int64_t PlaybackLoop::newestPts() { return mNode.mInputerPad->getInt64Value(key::kReachedPts, -1); }

int64_t PlaybackLoop::lateDeviceMs() {
    const int32_t delayMs = mNode.mAudioOutletPad->getIntValue(key::kDeviceDelay, 0);
    return std::lround(static_cast<float>(std::max(delayMs - kOrdinaryDeviceMs, 0)) * mClock.speed());
}

int64_t PlaybackLoop::newestSoundPts() { return mNode.mInputerPad->getInt64Value(key::kNewestAudioPts, 0); }

}  // namespace com::zq::qxm::player
