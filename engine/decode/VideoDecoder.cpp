#include "engine/decode/VideoDecoder.h"

#include <algorithm>
#include <functional>

#include "engine/player/AVClock.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "video_decoder";

constexpr int32_t kQueuedFrames = 3;
constexpr int64_t kDefaultFrameMs = 40;

// A lost picture takes with it all that refer to it, up to the next key frame, for which the intervals before
// tell nothing. From there on, and at the beginning, a loss tells that the stream can't be decoded.
constexpr int64_t kMostLostMs = 2500;
constexpr int64_t kMostMadeUpMs = 200;  // by one picture: a key frame may be followed by none

constexpr int64_t kSoundPollMs = 100;
constexpr int64_t kSoundOnItsWayMs = 1000;  // from the cache to the ear
// Dropping late pictures behind the decoder makes up for a short hiccup, but not for a long one, nor for a
// decoder that is too slow.
constexpr int64_t kLateMs = 100, kLateForMs = 1000;
constexpr int64_t kTooLateMs = 1000, kTooLateForMs = 200;

// The SEI payload types that carry the sender's data.
constexpr uint32_t kUserData = 5, kSenderInfo = 100, kSenderStatistics = 101;
constexpr size_t kUuidSize = 16;
constexpr int32_t kMaxSeiPerPacket = 32;
constexpr size_t kMaxSeiBytes = 1 << 20;

}  // namespace

VideoDecoder::VideoDecoder(const NodeContext& context)
    : AVDecoder({.nodeId = node::kVideoDecoder,
                 .threadName = "VDecod2",
                 .openError = error::kVideoDecodeFailed,
                 .decodeError = error::kVideoDecodeFailed,
                 .kindKey = key::kVideoDecoderKind,
                 .firstDecodedKey = key::kFirstVideoDecodedTime,
                 .queuedMsKey = key::kDecodedVideoMs,
                 .lastDecodeKey = option::kLastVideoDecodeTime,
                 .stall = {option::kEnableDecoderStall, option::kDecoderStallThreshold,
                           MessageKind::kDecoderStall, notice::kDecoderVideoStall},
                 .stallMetric = {option::kStallMetricsEnableDecodeStall,
                                 option::kStallMetricsVideoDecodeStallThreshold, MessageKind::kNotify,
                                 notice::kDecodeVideoStallMetric}},
                context) {}

int32_t VideoDecoder::maxQueuedFrames() const { return kQueuedFrames; }

void VideoDecoder::onRunBegun() {
    mGap = {.serial = runSerial()};
    std::lock_guard lock(mMutex);
    mFormat = {};
}

void VideoDecoder::onPacket(const AVPacket& packet) {
    mSeiOfPacket = 0;
    mPacketMs = std::max<int64_t>(packet.duration, 1);
    const bool isKeyFrame = packet.flags & AV_PKT_FLAG_KEY;
    if (isKeyFrame && mLoss.ms > 0 && hasDecoded() && !mLoss.isPastKeyFrame) mLoss = {.isPastKeyFrame = true};
}

bool VideoDecoder::toleratesFailure(int32_t /*failuresInARow*/) {
    mLoss.ms += mPacketMs;
    return mLoss.ms < (mLoss.isPastKeyFrame || !hasDecoded() ? kMostLostMs : kLongestGroupMs);
}

bool VideoDecoder::passesOver(const AVPacket& packet) {
    if (mGap.serial != runSerial()) mGap = {.serial = runSerial()};
    if (playsSoundOnly(packet)) {
        mGap.isWanted = true;
        mGap.endPts = packet.pts;
        return true;
    }
    if (!mGap.endPts && isTooLate(packet)) {
        const int64_t nearestPts = mUpstreamPad->getInt64Value(key::kKeyFrameNearClock, packet.pts);
        if (nearestPts > packet.pts) {
            AV_LOGW(this, "too slow: leaves out the pictures from pts:%ld to the key frame at %ld",
                    packet.pts, nearestPts);
            mGap.endPts = nearestPts;
        }
    }
    if (!mGap.endPts) return false;
    const bool timesAgree = mUpstreamPad->getIntValue(key::kTimesAgree, 0) != 0;
    if ((timesAgree && packet.pts < *mGap.endPts) || !codecer().canBeginAt(packet)) return true;
    push(new AVCtlPack1(mGap.isWanted ? pack::kRadioMode : pack::kFlush, key::kSerial, runSerial()));
    mGap = {.serial = runSerial()};
    return false;
}

// Waits until the packet's time has come, or pictures are wanted again. So the cache keeps up with the sound,
// and the pictures can return in step with it.
bool VideoDecoder::playsSoundOnly(const AVPacket& packet) {
    while (isWanted() && getIntValue(key::kRadioMode, 0) != 0) {
        const int64_t earlyMs = aheadOfSoundMs(packet);
        if (earlyMs <= 0) return true;
        waitForWake(std::min(earlyMs, kSoundPollMs));
    }
    return false;
}

// Where the clock doesn't tell, the caches do. The sound may have yet to come, behind the packet.
int64_t VideoDecoder::aheadOfSoundMs(const AVPacket& packet) {
    const auto clock = panel().ref<AVClock>(key::kPlayerClock);
    if (clock && clock->isSet() && mUpstreamPad->getIntValue(key::kTimesAgree, 0) != 0)
        return packet.pts - clock->getTime();
    return mUpstreamPad->getInt64Value(key::kCachedAudioMs, 0) + kSoundOnItsWayMs -
           mUpstreamPad->getInt64Value(key::kCachedVideoMs, 0);
}

bool VideoDecoder::isTooLate(const AVPacket& packet) {
    if (panelInt(option::kSetFramesDrop) <= 0) return false;
    const auto clock = panel().ref<AVClock>(key::kPlayerClock);
    const int64_t nowMs = av_gettime_ms();
    const bool hasSound = clock && clock->isFollowing(kSoundDrivesForMs, nowMs);
    const int64_t lateMs = hasSound ? clock->getTime(nowMs) - packet.pts : 0;
    if (lateMs <= kLateMs || mUpstreamPad->getIntValue(key::kTimesAgree, 0) == 0) {
        mGap.lateSinceMs.reset();
        return false;
    }
    if (!mGap.lateSinceMs) mGap.lateSinceMs = nowMs;
    return nowMs - *mGap.lateSinceMs > (lateMs > kTooLateMs ? kTooLateForMs : kLateForMs);
}

void VideoDecoder::onFrame(AVFrame* frame) {
    const PictureFormat next = {.width = frame->width,
                                .height = frame->height,
                                .pixelFormat = frame->format,
                                .aspectNumerator = frame->sample_aspect_ratio.num,
                                .aspectDenominator = frame->sample_aspect_ratio.den,
                                .space = frame->colorspace,
                                .primaries = frame->color_primaries,
                                .transfer = frame->color_trc,
                                .range = frame->color_range};
    if (next != format()) announce(next);

    const int64_t stepMs = frame->pts - std::exchange(mLastPts, frame->pts);
    frame->*kFrameDuration = stepMs > 0 && stepMs <= kLongestStepMs ? stepMs : kDefaultFrameMs;
    mLoss.ms -= std::min(frame->*kFrameDuration, kMostMadeUpMs);
    const bool isOnlyKeyFrame = mLoss.isPastKeyFrame && ++mLoss.picturesSince == 1;
    if (mLoss.ms <= 0 && !isOnlyKeyFrame) mLoss = {};
    AVBuffer* buffer = mFrames->take(AVBuffer::kVideoFrame);
    av_frame_move_ref(static_cast<AVFrame*>(buffer->data()), frame);
    pushFrame(buffer);
}

void VideoDecoder::announce(const PictureFormat& format) {
    int64_t displayWidth = format.width;
    if (format.aspectNumerator > 0 && format.aspectDenominator > 0)
        displayWidth = std::clamp<int64_t>(displayWidth * format.aspectNumerator / format.aspectDenominator,
                                           1, INT16_MAX);

    const std::pair<uint32_t, int32_t> values[] = {
        {key::kWidth, format.width},
        {key::kHeight, format.height},
        {key::kDisplayWidth, static_cast<int32_t>(displayWidth)},
        {key::kDisplayHeight, format.height},
        {key::kSampleAspectNumerator, format.aspectNumerator},
        {key::kSampleAspectDenominator, format.aspectDenominator},
        {key::kPixelFormat, ffmpeg::toEnginePixelFormat(format.pixelFormat, -1)},
        {key::kColorSpace, format.space},
        {key::kColorPrimaries, format.primaries},
        {key::kColorTransfer, format.transfer},
        {key::kPackedColor, format.packedColor()},
        {key::kHardwareDecoding, 0},
    };
    AVBuffer* parameter = newParameter();
    for (const auto& [id, value] : values) parameter->setIntValue(id, value);
    push(parameter);

    std::lock_guard lock(mMutex);
    mFormat = format;
}

VideoDecoder::PictureFormat VideoDecoder::format() const {
    std::lock_guard lock(mMutex);
    return mFormat;
}

void VideoDecoder::onSei(uint32_t type, Bytes payload, int64_t ptsMs) {
    if (mGap.isWanted) return;
    if (type != kUserData && type != kSenderInfo && type != kSenderStatistics) return;
    if (type == kUserData) payload = payload.subspan(std::min(kUuidSize, payload.size()));
    if (payload.empty() || payload.size() > kMaxSeiBytes || ++mSeiOfPacket > kMaxSeiPerPacket) return;
    const bool isText = asText(payload).starts_with('{') || asText(payload).starts_with("JSON");
    while (isText && payload.back() == 0) payload = payload.first(payload.size() - 1);

    auto sei = std::make_unique<AVBlankBuffer>(pack::kSeiText, key::kPts, ptsMs, key::kSeiType, int64_t{type},
                                               key::kSerial, runSerial());
    sei->assign(payload.data(), static_cast<int32_t>(payload.size()), 1);
    const int64_t bytes = sei->size();
    const auto live = panel().traits().get<AVLiveCallback>();
    if (live && isText) live->onTaggedText(sei.get());
    if (!isText) {
        if (live) live->onRawData(sei.get());
    } else if (live && goesAhead(type)) {
        live->onSeiImmediately(static_cast<const uint8_t*>(sei->data()), static_cast<int32_t>(bytes));
    } else {
        push(sei.release());
    }
    constexpr int64_t kCostOfText = 8;  // it is parsed, several times
    waitForRoom(timeForMoreSei(isText ? kCostOfText * bytes : bytes));
}

// Before the first picture a text may reach the host past the queues, but without its type, which tells those
// apart that aren't for the host.
bool VideoDecoder::goesAhead(uint32_t type) const {
    return type != kSenderStatistics && !hasDecoded() &&
           panel().intField(option::kEnableNotifySeiImmediatelyBeforeFirstframe) > 0;
}

// Pictures are held back until they are due. Messages without pictures would reach the host as fast as the
// server sends them, and wait there in queues that nothing measures.
int64_t VideoDecoder::timeForMoreSei(int64_t bytes) {
    constexpr int64_t kBytesPerMs = 8 << 10, kBurstBytes = 8 << 20, kOverheadBytes = 4 << 10;
    const int64_t nowMs = av_gettime_ms();
    const int64_t paid = (nowMs - std::exchange(mSeiDebtTimeMs, nowMs)) * kBytesPerMs;
    mSeiDebtBytes = std::max<int64_t>(mSeiDebtBytes - paid, 0) + bytes + kOverheadBytes;
    return nowMs + std::max<int64_t>(mSeiDebtBytes - kBurstBytes, 0) / kBytesPerMs;
}

int32_t VideoDecoder::getIntValue(uint32_t key, int32_t defaultValue) {
    const auto color = [&](auto field) {  // only a picture tells it
        const PictureFormat known = format();
        return known.width > 0 ? std::invoke(field, known) : defaultValue;
    };
    switch (keyId(key)) {
        case key::kHardwareDecoding:
            return 0;
        case key::kColorSpace:
            return color(&PictureFormat::space);
        case key::kColorPrimaries:
            return color(&PictureFormat::primaries);
        case key::kColorTransfer:
            return color(&PictureFormat::transfer);
        case key::kPackedColor:
            return color(&PictureFormat::packedColor);
        default:
            return AVDecoder::getIntValue(key, defaultValue);
    }
}

}  // namespace com::zq::qxm::player
