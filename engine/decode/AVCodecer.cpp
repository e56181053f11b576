#include "engine/decode/AVCodecer.h"

#include <cmath>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_codecer";
constexpr int64_t kMaxLeadMs = 1000;  // a picture that lies further back follows a jump of the time stamps
constexpr int64_t kPauseMs = 1000;    // pictures are missing

}  // namespace

bool FFACodecer::openCodec(AVBuffer& parameter) {
    mBackend = openLibraryBackend(parameter);
    return mBackend != nullptr;
}

bool FFACodecer::decode(const AVPacket& packet, Output& output) {
    return mBackend->decode(packet, [&](AVFrame* frame) { deliver(frame, output); });
}

void FFACodecer::drain(Output& output) {
    mBackend->drain([&](AVFrame* frame) { deliver(frame, output); });
    flush();
}

void FFACodecer::flush() {
    mBackend->flush();
    mLastStamp.reset();
}

void FFACodecer::deliver(AVFrame* frame, Output& output) {
    if (frame->nb_samples <= 0 || frame->sample_rate <= 0) return;
    // MPEG-TS stamps a group of frames once.
    if (frame->pts != AV_NOPTS_VALUE && std::exchange(mLastStamp, frame->pts) != frame->pts)
        mNextPts = static_cast<double>(frame->pts);
    frame->pts = frame->pkt_dts = std::llround(mNextPts);
    mNextPts += 1000.0 * frame->nb_samples / frame->sample_rate;
    frame->*kFrameDuration = std::llround(mNextPts) - frame->pts;
    output.onFrame(frame);
}

bool FFVCodecer::openCodec(AVBuffer& parameter) {
    const int32_t codecId = parameter.getIntValue(key::kCodecId, CodecId::kUnknown);
    if (codecId == CodecId::kVvc) mBackend = openVvcBackend(parameter, *this);
    if (codecId == CodecId::kHevc && getIntValue(option::kHevrixSwForbidden, 0) <= 0)
        mBackend = openHevcBackend(parameter, *this);
    if (!mBackend) mBackend = openLibraryBackend(parameter);
    mParameter.reset(parameter.clone());
    return mBackend != nullptr;
}

bool FFVCodecer::decode(const AVPacket& packet, Output& output) {
    mHasPaused |= packet.dts - mLastDts.value_or(packet.dts) > kPauseMs;
    mLastDts = packet.dts;
    // The decoder would mix the pictures that it still holds with the new ones: their order counts wrap.
    if (packet.flags & AV_PKT_FLAG_KEY && std::exchange(mHasPaused, false) && mHasBegun) drain(output);
    if (packet.flags & AV_PKT_FLAG_DISCARD) mHiddenToPts = std::max(mHiddenToPts, packet.pts);
    if (mHasBegun) return mBackend->decode(packet, [&](AVFrame* frame) { deliver(frame, output); });
    return !(packet.flags & AV_PKT_FLAG_KEY) || decodeFirst(packet, output);
}

bool FFVCodecer::decodeFirst(const AVPacket& packet, Output& output) {
    mHasBegun = true;
    const CodecBackend::FrameHandler onFrame = [&](AVFrame* frame) {
        const bool isFirst = !mFirstPts;
        const int64_t pts = frame->pts;
        deliver(frame, output);
        if (isFirst) mFirstPts = pts;
    };
    if (mBackend->decodeFirst(packet, onFrame) && mFirstPts) mParameter.reset();
    if (!mParameter || kind() != DecoderKind::kOwnHevc) return true;

    AV_LOGW(this, "our H.265 decoder refuses the stream, the media library takes over");
    std::unique_ptr<CodecBackend> other = openLibraryBackend(*mParameter);
    if (!other) return false;
    mBackend = std::move(other);
    return mBackend->decodeFirst(packet, onFrame);
}

void FFVCodecer::deliver(AVFrame* frame, Output& output) {
    if (frame->pts == AV_NOPTS_VALUE || frame->pts <= mHiddenToPts) return;
    // The first picture again, or one that it has overtaken.
    if (mFirstPts && frame->pts <= *mFirstPts && frame->pts >= *mFirstPts - kMaxLeadMs) return;
    mFirstPts.reset();
    frame->pts = mStrayTimes.mend(frame->pts);
    if (frame->pkt_dts == AV_NOPTS_VALUE) frame->pkt_dts = frame->pts;
    output.onFrame(frame);
}

void FFVCodecer::drain(Output& output) {
    mBackend->drain([&](AVFrame* frame) { deliver(frame, output); });
    flush();
}

void FFVCodecer::flush() {
    mBackend->flush();
    mHasBegun = mHasPaused = false;
    mLastDts.reset();
    mHiddenToPts = INT64_MIN;
    mStrayTimes = {};
    mFirstPts.reset();
}

}  // namespace com::zq::qxm::player
