#include "engine/demux/FormaterTrack.h"

#include <cstdlib>

#include "engine/demux/LibraryObjects.h"
#include "engine/player/AVClock.h"
#include "runtime/engine/StreamParameter.h"

namespace com::zq::qxm::player {

namespace {

int64_t bitsPerSecond(int64_t bytes, int64_t ms) { return bytes * 8 * 1000 / ms; }

StageStalls stallsOf(int32_t kind) {
    const bool isVideo = kind == AVSource::kVideo;
    return {
        {option::kEnableDemuxerStall, option::kDemuxerStallThreshold, MessageKind::kDemuxerStall,
         isVideo ? notice::kDemuxerVideoStall : notice::kDemuxerAudioStall},
        {option::kStallMetricsEnableDemuxStall,
         isVideo ? option::kStallMetricsVideoDemuxStallThreshold
                 : option::kStallMetricsAudioDemuxStallThreshold,
         MessageKind::kNotify, isVideo ? notice::kDemuxVideoStallMetric : notice::kDemuxAudioStallMetric}};
}

}  // namespace

FormaterTrack::FormaterTrack(int32_t mediaKind) : kind(mediaKind), stalls(stallsOf(mediaKind)) { reset(); }

void FormaterTrack::reset() {
    queue.clear();
    format.reset();
    isDiscarded = isMissing = false;
    codecId = CodecId::kUnknown;
    firstPacketTime = firstPosition = firstPts = newestPts = previousGopBitrate = meanBitrate = 0;
    mTotalBytes = mTotalMs = 0;
    restart();
}

void FormaterTrack::restart() {
    stalls.forgive();
    isAbsent = isToFollow = false;
    keyFrameWaitMs = 0;
    lastDts.reset();
    mStepMs = mGopBytes = mGopMs = 0;
}

void FormaterTrack::announce(const TrackFormat& next) {
    if (format == next) return;
    format = next;
    codecId = next.codecId;
    if (hasReader()) queue.push(next.toParameter(kind));
}

void FormaterTrack::mendPts(AVPacket* packet) const {
    constexpr int64_t kMostReordered = 16;  // pictures
    if (std::abs(packet->pts - packet->dts) > kLongestStepMs + kMostReordered * mStepMs)
        packet->pts = packet->dts;
}

void FormaterTrack::measure(AVPacket* packet) {
    const int64_t stepMs = packet->dts - lastDts.value_or(packet->dts);
    if (stepMs >= 0 && stepMs <= kLongestStepMs) mStepMs = stepMs;
    packet->duration = mStepMs;
    lastDts = packet->dts;

    if (firstPacketTime == 0) {
        firstPacketTime = av_gettime_wallclock_ms();
        firstPosition = packet->pos;
        firstPts = packet->pts;
    }
    newestPts = packet->pts;

    mGopMs += mStepMs;
    if (packet->flags & AV_PKT_FLAG_KEY) {
        if (mGopMs > 0) previousGopBitrate = bitsPerSecond(mGopBytes, mGopMs);
        mGopBytes = mGopMs = 0;
    }
    mGopBytes += packet->size;

    mTotalMs += mStepMs;
    if (mTotalMs > 0) meanBitrate = bitsPerSecond(mTotalBytes, mTotalMs);
    mTotalBytes += packet->size;
}

}  // namespace com::zq::qxm::player
