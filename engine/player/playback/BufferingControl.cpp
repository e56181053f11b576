#include "engine/player/playback/BufferingControl.h"

#include "engine/player/AVBasePlayer.h"
#include "engine/player/AVLoadControl.h"
#include "engine/player/AVPlayerHolder.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_base_player";

constexpr int64_t kDefaultTargetMs = 1000;
constexpr int32_t kReasonDetected = 1;
constexpr int32_t kAudioDry = 1, kVideoDry = 2;
constexpr int32_t kSilentDirectBufferingOn = 4;

// Read for each buffering: the host may change them while it plays.
AVStreamBufferingMotion::Settings readSettings(const AVNode& node) {
    const int64_t targetMs = positiveOr(node.panelInt(option::kBufferingEndMs), kDefaultTargetMs);
    const int64_t longestMs = positiveOr(node.panelInt(option::kMaxBufferingDataOfMilliseconds), targetMs);
    return {.targetMs = std::min(targetMs, longestMs),
            .ignoreVideo = node.panelInt(option::kBufferingEndIgnoreVideo) != 0,
            .timeoutMs = node.panelInt(option::kBufferingTimeout)};
}

}  // namespace

BufferingControl::BufferingControl(AVBasePlayer& node)
    : mNode(node), mRebuffering(node.configInt(option::kDirectBufferingIsFirst) == 1) {}

void BufferingControl::prepareBuffering(Cause cause, int32_t dryStream, int64_t nowMs) {
    if (isBuffering()) return;
    AV_LOG(2, &mNode, cause == Cause::kStartOfPlayback ? "goto buffering directly" : "start auto pause");
    mMotion.emplace(readSettings(mNode), nowMs);
    mCause = cause;
    tellUpstream(pack::kBufferingStart);
    mNode.setBuffering(true);
    if (cause == Cause::kRanDry) {
        AV_LOG(2, &mNode, "------->send preBuffering event");
        mNode.post(MessageKind::kPreBuffering, notice::kPreBuffering,
                   dryStream == AVSource::kAudio ? kAudioDry : kVideoDry);
    } else {
        mRebuffering = false;
    }
    if (cause != Cause::kRanDry || mNode.panelInt(option::kReportBufferingAtOnce) != 0) {
        notifyBufferUpdateState(true);
    }
}

std::optional<int64_t> BufferingControl::checkBufferingEnd(const PipelineLevels& levels, int64_t nowMs) {
    if (mNode.isPaused()) mMotion->restartTimeout(nowMs);
    const int64_t elapsedMs = mMotion->elapsedMs(nowMs);
    const MotionResult result = mMotion->check(levels, requestLoadControlResult(), nowMs);
    if (result != MotionResult::kGo) {
        if (elapsedMs >= mNode.panelInt(option::kBufferingStartIdlTime)) notifyBufferUpdateState(true);
        if (result == MotionResult::kTimedOut) processBufferingTimeoutFailure();
        return std::nullopt;
    }
    AV_LOG(2, &mNode, "[hurry_time_debug] buffering end");
    mMotion.reset();
    mRebuffering = true;
    mBufferingTimeoutReported = false;
    mNode.panel().setIntValue(key::kBufferingPercent, 0);
    tellUpstream(pack::kBufferingState);
    mNode.setBuffering(false);
    if (mStartNotified && mNode.configInt(option::kRecordBufferingEndTime) != 0) {
        mNode.mUpstreamPad->setInt64Value(key::kBufferingEndTime, av_gettime_wallclock_ms());
    }
    return elapsedMs;
}

std::optional<bool> BufferingControl::requestLoadControlResult() {
    const auto loadControl = mNode.panel().traits().get<AVLoadControl>();
    if (!loadControl) return std::nullopt;
    const float speed = positiveOr(floatValue(mNode.panel(), key::kSpeed, 0), 1.f);
    return loadControl->shouldStartPlayback(mNode.mInputerPad->getInt64Value(key::kCachedMs, 0), speed,
                                            mRebuffering);
}

void BufferingControl::notifyBufferUpdateState(bool start) {
    if (std::exchange(mStartNotified, start) == start) return;
    const bool direct = mCause == Cause::kStartOfPlayback;
    AV_LOG(2, &mNode, "------->send buffering %s event, mEnterBufferingDirectly:%d", start ? "start" : "end",
           direct);
    if (AVPlayerHolder* holder = mNode.panel().holder(); holder && !direct) {
        holder->sendEvent(start ? AVPlayerHolder::kBufferingStart : AVPlayerHolder::kBufferingEnd,
                          kReasonDetected, mRebuffering);
    }
    if (direct && mNode.configInt(option::kSilentDirectBuffering) == kSilentDirectBufferingOn) return;
    mNode.post(start ? MessageKind::kBufferingStart : MessageKind::kBufferingEnd,
               start ? notice::kBufferingStart : notice::kBufferingEnd);
}

void BufferingControl::tellUpstream(int32_t code) {
    AVCtlPack0 pack(code);
    for (const auto& pad : {mNode.mInputerPad, mNode.mVideoInputPad, mNode.mAudioInputPad}) {
        pad->writeLinked(&pack);
    }
}

void BufferingControl::processBufferingTimeoutFailure() {
    if (std::exchange(mBufferingTimeoutReported, true)) return;
    const auto queues = [this](int32_t stream) {
        AVValue& decoder = *mNode.inputPad(stream);
        return "[ie:" + std::to_string(decoder.getIntValue(key::kFull, -1)) + ",qc[i:" +
               std::to_string(mNode.mInputerPad->getIntValue(streamKey(key::kQueuedCount, stream), -1)) +
               ",d:" + std::to_string(decoder.getIntValue(key::kQueuedCount, -1)) +
               ",p:" + std::to_string(mNode.lane(stream).queuedFrames()) + "]]";
    };
    const std::string text = "buffering [pse:" + std::to_string(mNode.getState()) +
                             ",pps:" + std::to_string(mNode.isPaused()) +
                             ",ise:" + std::to_string(mNode.mInputerPad->getIntValue(key::kNodeState, -1)) +
                             "],a" + queues(AVSource::kAudio) + ",v" + queues(AVSource::kVideo);
    AV_LOG(3, &mNode, "%s", text.c_str());
    av_log_to_callback(mNode.logCallback(), 2, 0, "%s", text.c_str());
    mNode.post(MessageKind::kError, error::kBufferingTimeout, failure::kStop);
}

}  // namespace com::zq::qxm::player
