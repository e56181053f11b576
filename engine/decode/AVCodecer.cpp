/*
 * Feeds packets to a back end and gives its frames times in milliseconds before the output gets
 * them. Each frame passes a deliver(), which mends its time and, for video, drops what must not be
 * shown. Video keeps what it knows since the last flush in mRun: it waits for a packet to begin
 * at, sends that one through decodeFirst() and the later ones straight to the back end.
 * openCodec() must have succeeded before, since the back end is used without a check.
 */
#include "engine/decode/AVCodecer.h"

#include <cmath>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_codecer";
constexpr int64_t kMaxLeadMs = 1000;  // a picture that lies further back follows a jump of the time stamps
constexpr int64_t kPauseMs = 1000;    // pictures are missing
constexpr int32_t kLongestRefresh = 600;  // pictures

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
    // Otherwise a jump back to the same stamp would pass for a repetition, and the clock would run
    // on from the old place.
    mLastStamp.reset();
}

void FFACodecer::deliver(AVFrame* frame, Output& output) {
    if (frame->nb_samples <= 0 || frame->sample_rate <= 0) return;
    // MPEG-TS stamps a group of frames once.
    if (frame->pts != AV_NOPTS_VALUE && std::exchange(mLastStamp, frame->pts) != frame->pts)
        mNextPts = static_cast<double>(frame->pts);
    frame->pts = frame->pkt_dts = std::llround(mNextPts);
    // 1024 samples at 44100 Hz last 23.22 ms. The sum keeps its fraction and just the result is
    // rounded, so the times go 0, 23, 46, 70 and don't drift.
    mNextPts += 1000.0 * frame->nb_samples / frame->sample_rate;
    frame->*kFrameDuration = std::llround(mNextPts) - frame->pts;
    output.onFrame(frame);
}

bool FFVCodecer::openCodec(AVBuffer& parameter) {
    mParameter.reset(parameter.clone());
    const int32_t codecId = parameter.getIntValue(key::kCodecId, CodecId::kUnknown);
    mFraming = NalFraming::parse(codecId, extradataOf(parameter));
    // These sets have start codes, whatever the packets have, so a framing without a configuration
    // reads them. hasNewFormat() compares the key frames with the result.
    if (mFraming) mFormat = NalFraming::parse(codecId, {})->sequenceSetsIn(mFraming->parameterSets());
    return openBackend();
}

bool FFVCodecer::openBackend() {
    const int32_t codecId = mParameter->getIntValue(key::kCodecId, CodecId::kUnknown);
    std::unique_ptr<CodecBackend> backend;
    // Our own decoders come first, and the library takes what they don't open. If that fails too,
    // the old back end stays.
    if (codecId == CodecId::kVvc) backend = openVvcBackend(*mParameter, *this);
    if (codecId == CodecId::kHevc && getIntValue(option::kHevrixSwForbidden, 0) <= 0)
        backend = openHevcBackend(*mParameter, *this);
    if (!backend) backend = openLibraryBackend(*mParameter);
    if (!backend) return false;
    mBackend = std::move(backend);
    mIsSettled = false;
    return true;
}

// Without a new configuration, as when a server has joined two publishers' streams.
bool FFVCodecer::hasNewFormat(const AVPacket& keyFrame) {
    if (!mFraming) return false;
    const std::vector<uint8_t> format = mFraming->sequenceSetsIn(bytesOf(keyFrame));
    // A key frame without parameter sets changes nothing. The new sets are stored at once, so a
    // change is told once.
    return !format.empty() && std::exchange(mFormat, format) != format;
}

bool FFVCodecer::decode(const AVPacket& packet, Output& output) {
    // The first packet is compared with itself, a gap of 0. After a longer gap than kPauseMs the
    // flag stays up until the next key frame.
    mRun.hasPaused |= packet.dts - mRun.lastDts.value_or(packet.dts) > kPauseMs;
    mRun.lastDts = packet.dts;
    if (packet.flags & AV_PKT_FLAG_KEY) {
        const bool isNew = hasNewFormat(packet);
        // The decoder would mix the pictures that it still holds with the new ones: their order counts wrap.
        if ((std::exchange(mRun.hasPaused, false) || isNew) && mRun.hasBegun) drain(output);
        // A settled back end was chosen for the old format, so the choice starts over.
        if (isNew && mIsSettled && !openBackend()) return false;
    }
    if (packet.flags & AV_PKT_FLAG_DISCARD) mRun.hiddenToPts = std::max(mRun.hiddenToPts, packet.pts);
    if (!mRun.hasBegun && !canBeginAt(packet)) return true;
    mRun.pictureTimes.addPacket(packet.pts, packet.dts, packet.flags & AV_PKT_FLAG_KEY);
    // A key frame that has just drained the decoder comes here too, since that cleared mRun.
    if (!mRun.hasBegun) return decodeFirst(packet, output);
    return mBackend->decode(packet, [&](AVFrame* frame) { deliver(frame, output); });
}

bool FFVCodecer::isCodec(int32_t id) const {
    return mParameter->getIntValue(key::kCodecId, CodecId::kUnknown) == id;
}

bool FFVCodecer::canBeginAt(const AVPacket& packet) {
    if (packet.flags & AV_PKT_FLAG_KEY) return true;
    if (mFraming && mFraming->refreshLength(bytesOf(packet))) return true;
    mRun.awaitedMs += packet.duration;  // the time stamps may jump
    return mRun.awaitedMs > kLongestGroupMs && (isCodec(CodecId::kHevc) || isCodec(CodecId::kH264));
}

bool FFVCodecer::decodeFirst(const AVPacket& packet, Output& output) {
    mRun.hasBegun = true;
    mBackend->showUnfinished(mRun.awaitedMs > kLongestGroupMs);
    if (isCodec(CodecId::kHevc) && mFraming && !mFraming->isRandomAccess(bytesOf(packet))) {
        mIsSettled = false;  // our decoder needs a key frame
        // A refresh of 10 makes deliver() drop 10 pictures; without a mark none is dropped here.
        mRun.unfinished = std::min(mFraming->refreshLength(bytesOf(packet)).value_or(0), kLongestRefresh);
    }
    const CodecBackend::FrameHandler onFrame = [&](AVFrame* frame) {
        const bool isFirst = !mRun.firstPts;
        const int64_t pts = frame->pts;
        deliver(frame, output);
        // Set after deliver(), which would otherwise drop the first picture as its own repetition.
        if (isFirst) mRun.firstPts = pts;
    };
    // It takes a picture, not just a packet without an error, to settle on a back end.
    mIsSettled |= mBackend->decodeFirst(packet, onFrame) && mRun.firstPts;
    if (mIsSettled || kind() != DecoderKind::kOwnHevc) return true;

    AV_LOGW(this, "our H.265 decoder refuses the stream, the media library takes over");
    std::unique_ptr<CodecBackend> other = openLibraryBackend(*mParameter);
    if (!other) return false;
    mBackend = std::move(other);
    mIsSettled = true;
    return mBackend->decodeFirst(packet, onFrame);
}

void FFVCodecer::deliver(AVFrame* frame, Output& output) {
    if (frame->pts == AV_NOPTS_VALUE || frame->pts <= mRun.hiddenToPts) return;
    // The first picture again, or one that it has overtaken.
    if (mRun.firstPts && frame->pts <= *mRun.firstPts && frame->pts >= *mRun.firstPts - kMaxLeadMs) return;
    mRun.firstPts.reset();
    // The checks above need the time that the packet had. Pictures that are hidden below still
    // pass through here, so that PictureTimes sees them too.
    frame->pts = mRun.strayTimes.mend(mRun.pictureTimes.take(frame->pts));
    if (mRun.unfinished > 0) {  // the library hides those of H.264 itself
        --mRun.unfinished;
        return;
    }
    if (frame->pkt_dts == AV_NOPTS_VALUE) frame->pkt_dts = frame->pts;
    output.onFrame(frame);
}

void FFVCodecer::drain(Output& output) {
    mBackend->drain([&](AVFrame* frame) { deliver(frame, output); });
    flush();
}

void FFVCodecer::flush() {
    mBackend->flush();
    mRun = {};
}

}  // namespace com::zq::qxm::player
