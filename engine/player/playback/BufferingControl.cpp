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
constexpr int32_t kNotLinked = -2;
constexpr size_t kLongestStateText = 256;

// Read for each buffering: the host may change them while it plays.
AVStreamBufferingMotion::Settings readSettings(const AVNode& node, int32_t dryStream) {
    const int64_t targetMs = positiveOr(node.panelInt(option::kBufferingEndMs), kDefaultTargetMs);
    const int64_t longestMs = positiveOr(node.panelInt(option::kMaxBufferingDataOfMilliseconds), targetMs);
    return {.targetMs = std::min(targetMs, longestMs),
            .ignoreVideo = node.panelInt(option::kBufferingEndIgnoreVideo) != 0,
            .timeoutMs = node.panelInt(option::kBufferingTimeout),
            .soundRanDry = dryStream == AVSource::kAudio};
}

}  // namespace

BufferingControl::BufferingControl(AVBasePlayer& node)
    : mNode(node), mRebuffering(node.configInt(option::kDirectBufferingIsFirst) == 1) {}

int64_t BufferingControl::targetMs() const { return readSettings(mNode, AVSource::kAudio).targetMs; }

void BufferingControl::prepareBuffering(Cause cause, int32_t dryStream, int64_t nowMs) {
    if (isBuffering()) return;
    AV_LOGI(&mNode, cause == Cause::kStartOfPlayback ? "goto buffering directly" : "start auto pause");
    mMotion.emplace(readSettings(mNode, dryStream), nowMs);
    mCause = cause;
    tellUpstream(pack::kBufferingStart);
    mNode.setBuffering(true);
    if (cause == Cause::kRanDry) {
        logDryPipeline();
        AV_LOGI(&mNode, "------->send preBuffering event");
        mNode.post(MessageKind::kPreBuffering, notice::kPreBuffering,
                   dryStream == AVSource::kAudio ? kAudioDry : kVideoDry);
    } else {
        mRebuffering = false;
    }
    if (cause != Cause::kRanDry || mNode.panelInt(option::kReportBufferingAtOnce) != 0) {
        notifyBufferUpdateState(true);
    }
}

void BufferingControl::logDryPipeline() {
    const auto emptiness = [](const AVStreamPad::Ref& pad) {
        return pad->isLinked() ? pad->getIntValue(key::kEmpty, -1) : kNotLinked;
    };
    AV_LOGI(
        &mNode,
        "check is wait.mPlayState:%d,inputer state:%d,audio stream size:%d,audio mQueue size:%d,out queue "
        "size:%d",
        mNode.isPaused(), mNode.mInputerPad->getIntValue(key::kNodeState, -1),
        emptiness(mNode.mAudioInputPad), mNode.mAudio.queuedFrames(), emptiness(mNode.mAudioOutputPad));
    AV_LOGI(&mNode, "inputer full:%d", mNode.mInputerPad->getIntValue(key::kFull, -1));
}

std::optional<BufferingControl::End> BufferingControl::checkBufferingEnd(const PipelineLevels& levels,
                                                                         int64_t nowMs) {
    if (mNode.isPaused()) mMotion->restartTimeout(nowMs);
    const int64_t elapsedMs = mMotion->elapsedMs(nowMs);
    const MotionResult result = mMotion->check(levels, requestLoadControlResult(), nowMs);
    if (result == MotionResult::kWait || result == MotionResult::kTimedOut) {
        if (elapsedMs >= mNode.panelInt(option::kBufferingStartIdlTime)) notifyBufferUpdateState(true);
        if (result == MotionResult::kTimedOut) processBufferingTimeoutFailure();
        return std::nullopt;
    }
    AV_LOGI(&mNode, "[hurry_time_debug] buffering end");
    mMotion.reset();
    mRebuffering = true;
    mBufferingTimeoutReported = false;
    mNode.panel().setIntValue(key::kBufferingPercent, 0);
    tellUpstream(pack::kBufferingState);
    mNode.setBuffering(false);
    if (mStartNotified && mNode.configInt(option::kRecordBufferingEndTime) != 0) {
        mNode.mUpstreamPad->setInt64Value(key::kBufferingEndTime, av_gettime_wallclock_ms());
    }
    return End{elapsedMs, result == MotionResult::kGo || mCause != Cause::kRanDry};
}

std::optional<bool> BufferingControl::requestLoadControlResult() {
    const auto trait = mNode.panel().traits().get<AVLoadControl>();
    AVLoadControl* loadControl =
        trait ? trait.get() : static_cast<AVLoadControl*>(mNode.panel().getPtrValue(key::kHostObject));
    if (!loadControl) return std::nullopt;

    const float speed = positiveOr(floatValue(mNode.panel(), key::kSpeed, 0), 1.f);
    const int64_t cachedMs = mNode.mInputerPad->getInt64Value(key::kCachedMs, 0);
    const bool starts = loadControl->shouldStartPlayback(cachedMs, speed, mRebuffering);
    if (starts) AV_LOGI(&mNode, "sp: %d, cache: %ld, s: %f, rb: %d", starts, cachedMs, speed, mRebuffering);
    return starts;
}

void BufferingControl::notifyBufferUpdateState(bool start) {
    if (std::exchange(mStartNotified, start) == start) return;
    const bool direct = mCause == Cause::kStartOfPlayback;
    AV_LOGI(&mNode, "------->send buffering %s event, mEnterBufferingDirectly:%d", start ? "start" : "end",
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
    char text[kLongestStateText];
    snprintf(text, sizeof text, "buffering [pse:%d,pps:%d,ise:%d],a%s,v%s", mNode.getState(),
             mNode.isPaused(), mNode.mInputerPad->getIntValue(key::kNodeState, -1),
             describeQueues(AVSource::kAudio).c_str(), describeQueues(AVSource::kVideo).c_str());
    AV_LOGW(&mNode, "%s", text);
    av_log_to_callback(logCallbackOf(mNode), AVOsWrapper::kNote, 0, "%s", text);
    mNode.post(MessageKind::kError, error::kBufferingTimeout, failure::kStop);
}

// Whether the decoder is full, what waits in the formater, in the decoder and here, and the bytes of the
// first two with their limits.
std::string BufferingControl::describeQueues(int32_t stream) {
    const auto ofFormater = [&](uint32_t key) {
        return mNode.mInputerPad->getIntValue(streamKey(key, stream), -1);
    };
    const auto ofDecoder = [&](uint32_t key) {
        const AVStreamPad::Ref& decoder = mNode.inputPad(stream);
        return decoder->isLinked() ? decoder->getIntValue(key, -1) : kNotLinked;
    };
    char text[kLongestStateText];
    // Who searches logs for this line expects no colon there for the sound.
    const char* colon = stream == AVSource::kAudio ? "" : ":";
    snprintf(text, sizeof text, "[ie:%d,qc[i:%d,d:%d,p:%d],sc[i:%d,d:%d,im:%d,dm%s%d]]",
             ofDecoder(key::kFull), ofFormater(key::kQueuedCount), ofDecoder(key::kQueuedCount),
             mNode.lane(stream).queuedFrames(), ofFormater(key::kQueuedBytes), ofDecoder(key::kQueuedBytes),
             ofFormater(key::kMaxQueuedBytes), colon, ofDecoder(key::kMaxQueuedBytes));
    return text;
}

}  // namespace com::zq::qxm::player
