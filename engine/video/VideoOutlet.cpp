/*
 * Takes pictures from the input, waits until each is due, shows it in the player's windows and
 * reports how that went. process() runs on the node's thread and sends each picture through
 * play(), which leaves the timing to waitUntilDue() and the controller, presents, then brings
 * rate, stalls, sync and loop end up to date. Other buffers mark gaps or bring a new format. Calls
 * from other threads leave buffers or flags behind and use wakeUp() to end the wait in idle().
 * mRun belongs to the node's thread and starts afresh with each process().
 */
#include "engine/video/VideoOutlet.h"

#include "engine/player/TextValues.h"
#include "engine/video/RenderTargets.h"
#include "runtime/engine/AVHandler.h"
#include "runtime/engine/AVList.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "video_outlet";

constexpr int64_t kWindowPollMs = 100;  // while no picture comes
constexpr int64_t kLongestWindowWaitMs = 3000;
constexpr int64_t kFpsPeriodMs = 1000;
constexpr int64_t kOffsetPeriodMs = 500;
constexpr size_t kMaxOffsetsBytes = 256;

AVFrame& pictureOf(AVBuffer& frame) { return *static_cast<AVFrame*>(frame.data()); }

// Of the picture's samples: width + (height << 16), without common factors.
int32_t sampleShapeOf(const AVFrame& picture) {
    int width = 1, height = 1;
    const AVRational shape = picture.sample_aspect_ratio;
    // Both numbers stay within 15 bits, so the height fits above the width in a positive int32_t.
    // A shape of 40:30 becomes 4:3 and gives 4 + 3 * 65536 = 196612; an unknown one counts as 1:1.
    if (shape.num > 0 && shape.den > 0) av_reduce(&width, &height, shape.num, shape.den, INT16_MAX);
    return width + (height << 16);
}

}  // namespace

VideoOutlet::VideoOutlet(const NodeContext& context) : AVOutlet(node::kVideoOutlet, "VOutle", context) {}

int32_t VideoOutlet::write(AVBuffer* buffer) {
    // Cleared before the buffer is handed on. Afterwards the node's thread could already have
    // shown a picture, and its mark would be wiped out.
    if (packCode(*buffer) == pack::kSeek) mFirstPictureShown = false;
    const int32_t result = AVOutlet::write(buffer);
    wakeUp();
    return result;
}

int VideoOutlet::setIntValue(uint32_t key, int32_t /*value*/) {
    switch (keyId(key)) {
        case key::kWindowChanged:
            // Only a flag: the targets live in process(), so the node's thread opens them itself,
            // in its loop or in idle().
            mDeviceChanged = true;
            wakeUp();
            return 0;
        // The value isn't kept here. waitUntilDue() asks for it by getIntValue(), and has to be
        // woken to do so.
        case key::kRadioMode:
            wakeUp();
            return 0;
        case key::kHostFrameSink:
            return post(MessageKind::kHostSinkRefused);
        default:
            return -1;
    }
}

int32_t VideoOutlet::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        // For kFull and kEmpty, 0 means yes and -1 no, unlike the keys below, which give 1 for
        // true.
        case key::kFull:
            return mHoldsPicture ? 0 : -1;
        case key::kEmpty:
            return mHoldsPicture ? -1 : 0;
        case key::kFirstPictureShown:
            return mFirstPictureShown;
        case key::kDroppedPictures:
            return mDroppedPictures;
        case key::kTooFarOutOfSync:
            return mTooFarOutOfSync;
        case key::kHardwareDecoding:
            return 0;
        default:
            return AVOutlet::getIntValue(key, defaultValue);
    }
}

int64_t VideoOutlet::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kVideoDeviceOpenTime:
            return mDeviceOpenTimeMs;
        case key::kVideoDeviceOpenedTime:
            return mDeviceOpenedTimeMs;
        case key::kWindowWaitStartTime:
            return mDeviceOpenTimeMs;
        case key::kWindowWaitEndTime:
            return mWindowFoundTimeMs;
        case key::kFirstPictureTime:
            // The time is negative until a picture has been shown, which callers see as 0.
            return std::max<int64_t>(mFirstRenderTimeMs, 0);
        case key::kVideoPts:
        case key::kCurrentVideoPts:
            return mPts;
        case option::kVideoSyncMarkTime:
            return mSyncStalls.currentMark();
        case option::kVideoRenderMarkTime:
            return mRenderStalls.currentMark();
        default:
            return AVOutlet::getInt64Value(key, defaultValue);
    }
}

int VideoOutlet::getFloatValue(uint32_t key, void* out, size_t size) {
    if (keyId(key) != key::kRenderFps && keyId(key) != key::kContainerFps) {
        return AVOutlet::getFloatValue(key, out, size);
    }
    if (!out || size != sizeof(float)) return -1;
    *static_cast<float*>(out) = keyId(key) == key::kRenderFps ? mRenderFps : mContainerFps;
    return 0;
}

void* VideoOutlet::getPtrValue(uint32_t key) {
    if (keyId(key) != key::kAVPtsDiffList) return AVOutlet::getPtrValue(key);
    // The node's thread adds to the text in noteOffset().
    std::lock_guard lock(mOffsetsMutex);
    return lendText(mOffsets);
}

RenderController::Settings VideoOutlet::pacingSettings() const {
    int64_t lateMs = configInt(option::kDropFrameThreshold);
    // Without a threshold of its own the limit is the larger of the other option and
    // kLatePictureMs, so it never falls below the latter. The settings are read once per
    // process(); a later change waits for the next start.
    if (lateMs <= 0)
        lateMs = std::max<int64_t>(configInt(option::kFramesDropChangeDiffTimes), kLatePictureMs);
    return {.lateMs = lateMs,
            .maxDropsInARow = panelInt(option::kSetFramesDrop),
            .ignoreSound = panelInt(option::kNoAvSync) != 0,
            .unrelatedMs = panelInt(option::kAlwaysDoAvSync) != 0 ? 0 : panelInt(option::kAvNoSyncThreshold)};
}

int VideoOutlet::process() {
    mRun = {};
    mRun.lastShownMs = av_gettime_ms();
    mFirstPictureShown = false;
    mDeviceState = kDeviceClosed;
    mSyncStalls.init(panelInt(option::kStallMetricsVideoSyncStallThreshold));
    mRenderStalls.init(panelInt(option::kStallMetricsVideoRenderStallThreshold));
    // Without a shared clock the outlet keeps time by one of its own, which lasts as long as this
    // call.
    const auto playerClock = mSyncClock ? mSyncClock : plinthkit::makeRef<AVClock>();
    RenderController controller(*playerClock, *mClock, pacingSettings());
    RenderTargets targets(*this, mHandler ? mHandler->id() : 0);
    openDevice(targets);

    while (isRunning()) {
        if (mDeviceChanged) openDevice(targets);
        AVBuffer* buffer = nullptr;
        // Never blocks here: when nothing can be read, idle() waits instead, so that changed
        // windows and redraws are still seen to. onBufferEvent() ends that wait early.
        if (mVideoInputPad->readOrWait(&buffer, this, readKey(kVideo, utils::kNoWait)) != 0) {
            idle(targets, kWindowPollMs);
        } else if (buffer->kind() == AVBuffer::kVideoFrame) {
            mHoldsPicture = true;
            play(*buffer, controller, targets);
            mHoldsPicture = false;
            buffer->release();
        } else {
            const int32_t code = packCode(*buffer);
            if (code == pack::kRadioMode) mRun.isGapExcused = true;  // pictures are wanted again
            // The next picture then has no predecessor to measure its step from, so a jump in the
            // stream's time isn't taken for the distance between two pictures.
            if (code == pack::kFlush) mRun.lastPts.reset();
            if (code == pack::kRadioMode || code == pack::kFlush) controller.noteGap();
            checkBuffer(buffer);
            takeFormat();
        }
    }
    // The sound may go on for long, and the window keeps its last picture.
    while (getState() == kEnded) idle(targets, kWindowPollMs);
    return 0;
}

void VideoOutlet::openDevice(RenderTargets& targets) {
    // Cleared before the update: a change that comes in meanwhile sets it again and is handled in
    // the next round.
    mDeviceChanged = false;
    if (mDeviceOpenTimeMs == 0) mDeviceOpenTimeMs = av_gettime_wallclock_ms();
    if (mWindowFoundTimeMs == 0 && refValue<AVWindow>(*this, key::kWindowOrSet))
        mWindowFoundTimeMs = av_gettime_wallclock_ms();
    if (!targets.update()) return openDeviceFail();
    // The exchange makes this a report of the change only; an update of windows that are already
    // open stays silent.
    if (mDeviceState.exchange(kDeviceOpen) != kDeviceOpen) notifyDeviceOpened();
}

void VideoOutlet::idle(RenderTargets& targets, int64_t limitMs) {
    waitForWake(limitMs);
    if (mDeviceChanged) openDevice(targets);
    // While pictures come often enough, each one repaints the window anyway. Only after 100 ms
    // without one is a redraw looked for, and after more than a second the rate falls to 0.
    if (av_gettime_ms() - mRun.lastShownMs < kWindowPollMs) return;
    targets.redrawIfNeeded();
    if (av_gettime_ms() - mRun.lastShownMs > kFpsPeriodMs) mRenderFps = 0;
}

void VideoOutlet::takeFormat() {
    // The average rate comes second and so wins when both are valid: 30000/1001 gives about 29.97.
    // If neither is, the former value stays.
    for (const uint32_t key : {key::kFrameRate, key::kAverageFrameRate}) {
        int32_t rate[2] = {};
        if (mParameter) mParameter->getFloatValue(key, rate, sizeof rate);
        if (rate[0] > 0 && rate[1] > 0) mContainerFps = static_cast<float>(av_q2d({rate[0], rate[1]}));
    }
}

void VideoOutlet::play(AVBuffer& frame, RenderController& controller, RenderTargets& targets) {
    const int32_t serial = frame.getIntValue(key::kSerial, mSerial);
    const int64_t pts = frame.getInt64Value(key::kPts, 0);
    // A serial behind the node's own belongs to what was played before; such pictures, and those
    // without a size, leave no trace in mRun.
    if (serial < mSerial || pictureOf(frame).width <= 0 || pictureOf(frame).height <= 0) return;
    if (std::exchange(mRun.serial, serial) != serial) {
        controller.restart();
        mRun.lastPts.reset();
        mRun.loopEndReported = false;
        mRun.isGapExcused = true;
    }

    // Time in the stream since the picture before: 40 for a pts of 1040 after 1000. With no
    // picture before, value_or(pts) makes it 0.
    const int64_t stepMs = pts - std::exchange(mRun.lastPts, pts).value_or(pts);
    // Asked before waitUntilDue(), in which the controller decides on this picture and its state
    // may change.
    const bool isFirst = !controller.hasStarted();
    if (!waitUntilDue(frame, controller, targets)) return targets.discard();
    countStall(mSyncStalls, option::kStallMetricsEnableSyncStall, notice::kVideoSyncStallMetric,
               mRun.isGapExcused);

    const int64_t dueMs = av_gettime_ms();
    reportSize(frame);
    deliverTimedPacks(&frame);
    deliverFrameToHost(&frame);
    targets.present(pictureOf(frame));
    checkWindows(targets);
    // The cost covers all that lies between the due time and the picture on screen, also the
    // delivery to the host.
    controller.setCost(av_gettime_ms() - dueMs);
    reportShown(pts, stepMs);
    reportSync(controller, pts);
    if (isFirst && mSeekPending.exchange(false)) seekComplete();
    checkLoopEnd(pts);
}

// False when the picture is not to be shown.
bool VideoOutlet::waitUntilDue(AVBuffer& frame, RenderController& controller, RenderTargets& targets) {
    const int64_t pts = frame.getInt64Value(key::kPts, 0);
    // Settled once for each picture, not in each turn of the loop. The first one after a restart
    // is shown whatever share the host wants.
    const bool isKept =
        !controller.hasStarted() || controller.keeps(shareToShow(controller.framesPerSecond()));
    // A stop, a newer serial or radio mode ends the wait. The picture is then neither shown nor
    // counted as dropped.
    while (isRunning() && *mRun.serial >= mSerial && getIntValue(key::kRadioMode, 0) == 0) {
        // A pause holds pictures back only once the controller has started, so the first one still
        // appears in a paused player.
        if (mPauseRequested && controller.hasStarted()) {
            idle(targets, kWindowPollMs);
            continue;
        }
        controller.setReceived(mVideoInputPad->getIntValue(key::kTimesAgree, 0) != 0,
                               mVideoInputPad->getInt64Value(key::kNewestVideoPts, pts));
        const RenderController::Decision decision = controller.decide(pts, successor(), av_gettime_ms());
        if (decision.action != RenderController::Decision::kWait) {
            const bool shows = isKept && decision.action == RenderController::Decision::kShow;
            if (!shows) ++mDroppedPictures;
            if (!shows || decision.lateMs > 0) logPicture(pts, shows, decision.lateMs);
            return shows;
        }
        // Preparing takes part of the wait: of 30 ms, 8 spent in prepare() leave 22 for idle(). A
        // wake-up may end that early, so the controller is asked anew rather than the picture
        // shown. One that is due at once gets to present() without passing here.
        const int64_t dueMs = av_gettime_ms() + decision.waitMs;
        if (isKept) targets.prepare(pictureOf(frame));
        idle(targets, std::max<int64_t>(dueMs - av_gettime_ms(), 0));
    }
    return false;
}

RenderController::Successor VideoOutlet::successor() {
    // kEmpty is read as in getIntValue() above: 0 means empty, anything else that a decoded
    // picture is waiting. Where the input gives no answer, the defaults lead to kNone.
    if (mVideoInputPad->getIntValue(key::kEmpty, 0) != 0) return RenderController::kDecoded;
    return mVideoInputPad->getIntValue(option::kVideoCacheIsEmpty, 1) != 0 ? RenderController::kNone
                                                                           : RenderController::kReceived;
}

// One that is late, or is left out: also where the host wants fewer pictures.
void VideoOutlet::logPicture(int64_t pts, bool isShown, int64_t lateMs) {
    if (const auto untold = mRun.logQuota.take(av_gettime_ms()))
        AV_LOGW(this, "picture %s, pts:%ld, late:%ld, untold before it:%d", isShown ? "shown" : "left out",
                pts, lateMs, *untold);
}

double VideoOutlet::shareToShow(double framesPerSecond) const {
    if (framesPerSecond <= 0) return 1;
    double share = 1;
    if (panelInt(option::kDropFrameByUser) != 0) {
        share = std::max(1 - panelInt(option::kDropFrameRate) / 100.0,
                         panelInt(option::kDropFrameMinFps) / framesPerSecond);
    }
    // Times are whole milliseconds, so the measured rate wavers a little around the true one.
    const int32_t maxFps = panelInt(option::kSetMaxFps);
    return maxFps > 0 && framesPerSecond > maxFps + 1 ? std::min(share, maxFps / framesPerSecond) : share;
}

// A host may make its window late, but one that gives a wrong id shall hear of it.
void VideoOutlet::checkWindows(const RenderTargets& targets) {
    std::optional<int64_t>& sinceMs = mRun.windowLackedSinceMs;
    if (!targets.lackWindow()) return sinceMs.reset();
    const int64_t nowMs = av_gettime_ms();
    if (!sinceMs) sinceMs = nowMs;
    if (nowMs - *sinceMs < kLongestWindowWaitMs) return;
    AV_LOGE(this, "the window doesn't exist");
    // The time starts over, so a window that stays away is reported again after another 3 seconds.
    sinceMs.reset();
    openDeviceFail();
}

void VideoOutlet::reportSize(AVBuffer& frame) {
    // 1920x1080 gives 1920 + 1080 * 65536 = 70780800. mRun.size starts at 0, so each start reports
    // the size once; the sample shape outlives a start and is posted only when it differs from
    // what the host knows.
    const int32_t size = pictureOf(frame).width + (pictureOf(frame).height << 16);
    if (std::exchange(mRun.size, size) != size)
        post(MessageKind::kVideoSizeChange, notice::kVideoSizeChanged, size);
    const int32_t shape = sampleShapeOf(pictureOf(frame));
    if (std::exchange(mSampleShape, shape) != shape)
        post(MessageKind::kStreamChanged, notice::kSarChanged, shape);
}

void VideoOutlet::reportShown(int64_t pts, int64_t stepMs) {
    const int64_t nowMs = watchedMs(), wallMs = av_gettime_wallclock_ms();
    const int64_t gapMs = nowMs - std::exchange(mRun.lastWatchedMs, nowMs);
    const int64_t shownMs = av_gettime_ms();
    // What passed by the plain clock but not by watchedMs(): if 5000 ms went by and 40 of them
    // were watched, 4960 were paused.
    const int64_t pausedMs = shownMs - std::exchange(mRun.lastShownMs, shownMs) - gapMs;
    // A first picture shown during a pause excuses the gap after it. This must come before
    // mFirstPictureShown is set below.
    const bool isGapExcused = std::exchange(mRun.isGapExcused, mPauseRequested && !mFirstPictureShown);
    mPts = pts;
    mMetrics->setInt64Value(option::kLastVideoRenderTime, wallMs);
    if (mFirstRenderTimeMs < 0) {
        mFirstRenderTimeMs = wallMs;
        AV_LOGI(this, "first picture, pts:%ld", pts);
        post(MessageKind::kRenderStart);
        post(MessageKind::kRenderLiveStart);
    }
    mFirstPictureShown = true;

    // A gap in the stream's own time is none.
    const int64_t toleratedMs = std::max<int64_t>(mRenderStallThresholdMs, 2 * stepMs);
    if (mEnableRenderStall && !isGapExcused && gapMs > toleratedMs &&
        !isSilencedBy(option::kEnableIgnoreBackgroundRenderstall)) {
        notifyRenderStall(gapMs);
    }
    countStall(mRenderStalls, option::kStallMetricsEnableRenderStall, notice::kVideoRenderStallMetric,
               isGapExcused);

    ++mRun.countedPictures;
    // The first rate comes early: hosts ask for it a second after the first picture.
    const int64_t periodMs = mRenderFps > 0 ? kFpsPeriodMs : kFpsPeriodMs / 2;
    // After an excused gap or a long pause the count starts over without a new rate, as the time
    // in between would pull it down. Otherwise 13 pictures in 520 ms give 25 per second.
    const bool countsAnew = isGapExcused || pausedMs > kFpsPeriodMs;
    if (!countsAnew && nowMs - mRun.countedSinceMs < periodMs) return;
    if (!countsAnew)
        mRenderFps = mRun.countedPictures * 1000.f / static_cast<float>(nowMs - mRun.countedSinceMs);
    mRun.countedSinceMs = nowMs;
    mRun.countedPictures = 0;
}

void VideoOutlet::countStall(StallCounter& counter, uint32_t enableKey, int32_t notice, bool isGapExcused) {
    if (panelInt(enableKey) != 1) return;
    // Restarted after an excused gap too, so that the next stall is measured from this picture on.
    counter.restart(watchedMs());
    if (!isGapExcused) counter.report(*this, notice);
}

void VideoOutlet::reportSync(const RenderController& controller, int64_t pts) {
    const std::optional<int64_t> offsetMs = controller.offsetToSoundMs();
    if (!offsetMs || isSilencedBy(option::kEnableIgnoreBackgroundAvnosync)) return;
    // Two limits are at work: this one only sets the value that hosts can ask for, the next one
    // decides on the notices, which are sent on a change and not for each picture.
    mTooFarOutOfSync = std::abs(*offsetMs) > panelInt(option::kAvNoSyncThreshold);
    const bool outOfSync = std::abs(*offsetMs) > panelInt(option::kAvnosyncReportThres);
    if (outOfSync) noteOffset(*offsetMs, !mRun.outOfSync);
    if (std::exchange(mRun.outOfSync, outOfSync) == outOfSync) return;
    notify(outOfSync ? notice::kAVOutSyncStart : notice::kAVOutSyncEnd, static_cast<int32_t>(pts));
}

void VideoOutlet::noteOffset(int64_t offsetMs, bool isFirst) {
    if (!isFirst && mRun.lastShownMs - mRun.offsetNotedMs < kOffsetPeriodMs) return;
    mRun.offsetNotedMs = mRun.lastShownMs;
    std::lock_guard lock(mOffsetsMutex);
    if (isFirst) mOffsets.clear();
    // Checked before adding, so the last entry may carry the text a little beyond the limit. Each
    // spell out of sync starts a new list, such as "120,135,150", with entries at least 500 ms
    // apart.
    if (mOffsets.size() >= kMaxOffsetsBytes) return;
    if (!isFirst) mOffsets += ',';
    mOffsets += std::to_string(offsetMs);
}

void VideoOutlet::checkLoopEnd(int64_t pts) {
    const int32_t endMs = panelInt(option::kLoopEndTime);
    // The exchange runs only once the end is reached, so the notice goes out once until play()
    // meets a new serial. An end of 0 turns it off.
    if (endMs > 0 && pts >= endMs && !std::exchange(mRun.loopEndReported, true)) notifyLoopEnd();
}

bool VideoOutlet::isSilencedBy(uint32_t backgroundKey) {
    return panelInt(backgroundKey) != 0 && getIntValue(option::kBackgroundStatus, 0) != 0;
}

}  // namespace com::zq::qxm::player
