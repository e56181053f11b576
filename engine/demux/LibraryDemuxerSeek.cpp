// When a file's tracks begin and end, and how to go to a time in between.
#include <algorithm>
#include <cstdlib>

#include "engine/demux/FFErrorMap.h"
#include "engine/demux/LibraryDemuxer.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kMeasuredBytes = 512 * 1024;

}  // namespace

// Finds out from when to when the tracks last. The container's own figures leave out how late they begin.
void LibraryDemuxer::measure() {
    const bool isFile = mSource->isSeekable() && !(mInput->flags & AVFMT_FLAG_IGNIDX);
    int64_t startMs = kMaxTimeMs, endMs = -kMaxTimeMs;
    // From the first frames' bitrate.
    const bool isGuessed = lacksTimes() && mInput->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
    bool knowsTracks = isFile && !isGuessed;
    for (int32_t kind = 0; kind < kMediaKinds && knowsTracks; ++kind) {
        if (mStreams[kind] < 0) continue;
        const AVStream& stream = streamOf(kind);
        // Probing overlooks a track that begins late, and gives it the times of the other.
        const AVCodecParameters& codec = *stream.codecpar;
        const bool wasFound = codec.width > 0 || codec.extradata_size > 0 || codec.sample_rate > 0;
        knowsTracks = wasFound && stream.start_time != AV_NOPTS_VALUE && stream.duration > 0;
        const int64_t beginMs = toMs(stream.start_time, stream.time_base);
        startMs = std::min(startMs, beginMs);
        endMs = std::max(endMs, beginMs + toMs(stream.duration, stream.time_base));
    }
    if (knowsTracks && startMs < endMs) {
        mStartMs = startMs;
        mDurationMs = endMs - startMs;
    } else if (mInput->duration > 0 && isFile) {
        if (mInput->start_time != AV_NOPTS_VALUE) mStartMs = toMs(mInput->start_time, AV_TIME_BASE_Q);
        mDurationMs = toMs(mInput->duration, AV_TIME_BASE_Q);
        if (isGuessed)
            mDurationMs = extrapolatedMs();
        else if (!isIndexed())
            mDurationMs = std::max(mDurationMs, lastTimeMs());
    }
    mDurationMs = std::min<int64_t>(mDurationMs, INT32_MAX);
    if (mDurationMs == 0 || mFormats[AVSource::kSubtitle]) mStartMs = 0;
}

// From the beginning: only there does the library know the times, and it keeps all that it makes up.
int64_t LibraryDemuxer::extrapolatedMs() {
    const PacketPtr packet = makePacket();
    int64_t lastMs = 0, position = 0;
    seekToByte(0);
    int32_t result = 0;
    for (; position < kMeasuredBytes && (result = readNext(packet.get())) == kPacket;
         av_packet_unref(packet.get())) {
        lastMs = packet->pts + packet->duration;
        position = packet->pos + packet->size;
    }
    seekToByte(0);
    return result == kEnd || position <= 0 ? lastMs : av_rescale(lastMs, mSource->size(), position);
}

int64_t LibraryDemuxer::lastTimeMs() {
    const PacketPtr packet = makePacket();
    int64_t lastMs = 0;
    seekToByte(std::max<int64_t>(mSource->size() - kMeasuredBytes, 0));
    for (; readNext(packet.get()) == kPacket; av_packet_unref(packet.get()))
        lastMs = std::max(lastMs, packet->pts + packet->duration);
    seekToByte(0);
    return lastMs;
}

// To the library an MP4 file that is cut short simply ends.
bool LibraryDemuxer::isCutShort() {
    if (!mSource->isSeekable() || !isIndexed()) return false;
    int64_t end = 0;  // of the samples that the file has told of
    for (AVStream* stream : std::span(mInput->streams, mInput->nb_streams)) {
        const int count = avformat_index_get_entries_count(stream);
        if (count == 0) continue;
        const AVIndexEntry* last = avformat_index_get_entry(stream, count - 1);
        end = std::max(end, last->pos + last->size);
    }
    if (end == 0 || end > mSource->size()) return end > 0;

    // The cut may lie between the samples: what follows the last one must be whole.
    const int64_t position = mSource->position();
    uint8_t header[8];
    while (end < mSource->size() && mSource->seek(end) == 0 && mSource->readFully(header) >= 0) {
        ByteReader reader{Bytes(header)};
        const int64_t size = reader.u32();
        const std::string_view type = asText(reader.take(4));
        if (end + int64_t{sizeof header} <= mSource->size() && type != "moof" && type != "mdat") break;
        end += std::max<int64_t>(size, sizeof header);
    }
    mSource->seek(position);
    return end > mSource->size();
}

int32_t LibraryDemuxer::seek(int64_t timeMs) {
    mAligner.reset();
    allowReading();
    // The library would keep a failure in mind.
    mSourceFailure = mInput->pb->error = mInput->pb->eof_reached = 0;
    mIsAstray = mSource->isSeekable();
    mNextDts.fill(timeMs);
    mIsAtEnd = timeMs >= mDurationMs;
    if (mIsAtEnd) return 0;

    const auto first = std::ranges::find_if(mStreams, [](int index) { return index >= 0; });
    auto leading = static_cast<int32_t>(first - mStreams.begin());
    // In sound without a container it reads all up to the target, or goes to the last frame that it has got.
    if (lacksTimes()) mSeekDeadline = Clock::now() + kLongestSeek;
    const int32_t sought = seekTrack(leading, timeMs);
    if (Clock::now() > mSeekDeadline) mSourceFailure = mInput->pb->error = 0;
    mSeekDeadline = Clock::time_point::max();
    if (sought != 0) return sought;
    if (leading == AVSource::kVideo) {
        const int64_t position = avio_tell(mInput->pb);
        int32_t result = 0;
        if (mStreams[AVSource::kAudio] >= 0 && !hasPicturesNear(timeMs)) {
            leading = AVSource::kAudio;
            result = seekTrack(leading, timeMs);
        } else if (!isIndexed()) {
            result = stepBackToKeyFrame(position);
        }
        if (result != 0) return result;
    }
    mAligner.align(leading, timeMs);
    return 0;
}

int32_t LibraryDemuxer::seekTrack(int32_t kind, int64_t timeMs) {
    AVStream& stream = streamOf(kind);
    // In sound without a container the library reads on to the target from where it has got to, which may be
    // more than it may at once.
    constexpr int64_t kStepMs = 300'000;
    if (const int count = avformat_index_get_entries_count(&stream); lacksTimes() && count > 0) {
        const AVIndexEntry& last = *avformat_index_get_entry(&stream, count - 1);
        if (timeMs > toMs(last.timestamp, stream.time_base) + kStepMs)
            if (const int32_t result = seekTrack(kind, timeMs - kStepMs)) return result;
    }
    allowReading();
    const int64_t target = av_rescale_q(timeMs + mStartMs.value_or(0), {1, 1000}, stream.time_base);
    int result = avformat_seek_file(mInput, stream.index, INT64_MIN, target, target, 0);
    if (result < 0)  // before the first key frame
        result = avformat_seek_file(mInput, stream.index, target, target, INT64_MAX, 0);
    return result < 0 ? mapFFErrorCode(result) : 0;
}

int32_t LibraryDemuxer::seekToByte(int64_t position) {
    allowReading();
    const int result = avformat_seek_file(mInput, -1, INT64_MIN, position, position, AVSEEK_FLAG_BYTE);
    return result < 0 ? mapFFErrorCode(result) : 0;
}

// False before the first picture and after the last. Moves on in a container without an index.
bool LibraryDemuxer::hasPicturesNear(int64_t timeMs) {
    constexpr int64_t kNearMs = 2000;
    AVStream& stream = streamOf(AVSource::kVideo);
    if (isIndexed()) {
        const int count = avformat_index_get_entries_count(&stream);
        const auto timeOf = [&](int entry) {
            return toMs(avformat_index_get_entry(&stream, entry)->timestamp, stream.time_base) - *mStartMs;
        };
        return count > 0 && timeMs >= timeOf(0) && timeMs <= timeOf(count - 1) + kNearMs / 2;
    }
    const PacketPtr packet = makePacket();
    while (readNext(packet.get()) == kPacket) {
        const int64_t distanceMs = packet->dts - timeMs;
        const bool isPicture = packet->stream_index == AVSource::kVideo;
        av_packet_unref(packet.get());
        if (isPicture && std::abs(distanceMs) <= kNearMs / 2) return true;
        if (isPicture ? distanceMs > 0 : distanceMs > kNearMs) return false;
    }
    return false;
}

// Where there is no index, only reading tells which pictures are key frames.
int32_t LibraryDemuxer::stepBackToKeyFrame(int64_t position) {
    constexpr int64_t kMaxInterleavedBytes = 512 * 1024;  // a picture comes later than the sound around it
    constexpr int64_t kLeastStepBytes = 32 * 1024;
    const PacketPtr packet = makePacket();
    int64_t stepBytes = std::max<int64_t>(mSource->size() / mDurationMs * 1000, kLeastStepBytes);
    for (int64_t end = position, begin = end;; stepBytes *= 2, end = begin) {
        begin = std::max<int64_t>(end - stepBytes, 0);
        if (const int32_t result = seekToByte(begin)) return result;
        int64_t keyPosition = -1;
        for (bool isPast = false; !isPast && readNext(packet.get()) == kPacket;
             av_packet_unref(packet.get())) {
            const bool isPicture = packet->stream_index == AVSource::kVideo;
            isPast = packet->pos > end + (isPicture ? 0 : kMaxInterleavedBytes);
            if (!isPast && isPicture && packet->flags & AV_PKT_FLAG_KEY) keyPosition = packet->pos;
        }
        if (mSourceFailure != 0) return mSourceFailure;
        if (keyPosition >= 0 || begin == 0) return seekToByte(std::max<int64_t>(keyPosition, 0));
    }
}

}  // namespace com::zq::qxm::player
