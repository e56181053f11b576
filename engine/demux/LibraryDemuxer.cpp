#include "engine/demux/LibraryDemuxer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/demux/FFErrorMap.h"
#include "engine/demux/MediaLibrary.h"
#include "engine/demux/Mp4Source.h"
#include "engine/demux/SoundSource.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/display.h>
}

namespace com::zq::qxm::player {

namespace {

// Twice the least, so that what was read last is still there when the library goes back a few bytes.
constexpr int kIoBufferSize = 64 * 1024;
constexpr size_t kMaxOpeningBytes = 4 << 20;
constexpr uint32_t kVvcStreamType = 0x33;  // in MPEG-TS

// Other demuxers would let a server's answer open further addresses. Those for subtitles read all that comes.
constexpr char kMediaFormats[] = "mpegts,aac,mp3", kSubtitleFormats[] = "webvtt,srt,ass";
constexpr int64_t kMaxSubtitleBytes = 4 << 20, kMaxSilentBytes = 32 << 20;
constexpr int kMaxStreams = 64;
constexpr unsigned kMaxIndexBytes = 16 << 20;
constexpr std::chrono::seconds kLongestIndexing{3};

bool isVvcInMp4(const AVStream& stream) {
    const uint32_t tag = stream.codecpar->codec_tag;
    return tag == MKTAG('v', 'v', 'c', '1') || tag == MKTAG('v', 'v', 'i', '1');
}

// FFmpeg before 7 passes over the "vvcC" box, so it is taken from the bytes that the library has read.
Bytes findVvcRecord(Bytes file) {
    constexpr size_t kFieldSize = 4;
    const size_t name = asText(file).find("vvcC", kFieldSize);
    if (name == std::string_view::npos) return {};
    ByteReader box(file.subspan(name - kFieldSize));
    const size_t size = box.u32();
    box.take(kFieldSize);
    return box.take(size - 2 * kFieldSize);
}

// Probing would decode the pictures of all tracks, however large they are.
std::string listDecodersForProbing() {
    std::string names;
    void* place = nullptr;
    while (const AVCodec* codec = av_codec_iterate(&place))
        if (codec->type != AVMEDIA_TYPE_VIDEO) (names += codec->name) += ',';
    return names;
}

int32_t mediaKindOf(const AVStream& stream) {
    switch (stream.codecpar->codec_type) {
        case AVMEDIA_TYPE_VIDEO:
            return stream.disposition & AV_DISPOSITION_ATTACHED_PIC ? -1 : AVSource::kVideo;
        case AVMEDIA_TYPE_AUDIO:
            return AVSource::kAudio;
        case AVMEDIA_TYPE_SUBTITLE:
            return AVSource::kSubtitle;
        default:
            return -1;
    }
}

}  // namespace

// A source as the library reads it.
class LibraryDemuxer::Io {
public:
    explicit Io(LibraryDemuxer& demuxer) : mDemuxer(demuxer), mSource(*demuxer.mSource) {
        auto* buffer = static_cast<uint8_t*>(av_malloc(kIoBufferSize));
        mContext = avio_alloc_context(
            buffer, kIoBufferSize, 0, this,
            [](void* self, uint8_t* out, int size) {
                return static_cast<Io*>(self)->read({out, size_t(size)});
            },
            nullptr,
            [](void* self, int64_t offset, int whence) {
                return static_cast<Io*>(self)->seek(offset, whence);
            });
        mContext->seekable = mSource.isSeekable() ? AVIO_SEEKABLE_NORMAL : 0;
        mContext->pos = mSource.position();
    }
    ~Io() {
        av_free(mContext->buffer);
        avio_context_free(&mContext);
    }
    Io(const Io&) = delete;
    Io& operator=(const Io&) = delete;

    AVIOContext* context() const { return mContext; }

private:
    int read(std::span<uint8_t> out) {
        if (std::exchange(mDemuxer.mIsAstray, false))
            if (const int32_t result = mSource.seek(mContext->pos)) return mDemuxer.mSourceFailure = result;
        // MPEG-TS may tell of thousands of programs in a few KB, and the library compares each with all
        // others.
        constexpr size_t kLookEveryBytes = 4096;
        constexpr unsigned kMaxPrograms = 128;
        const bool mayRead = mDemuxer.mBytesLeft > 0 && mDemuxer.mInput->nb_programs <= kMaxPrograms &&
                             Clock::now() <= mDemuxer.mSeekDeadline;
        out = out.first(std::min(out.size(), kLookEveryBytes));
        // What the library makes of a few bytes may take it longer than the bytes.
        const int count = mDemuxer.mContext.interrupter.isSet() ? AVERROR_EXIT
                          : mayRead                             ? static_cast<int>(mSource.read(out))
                                                                : int{error::kDamagedStream};
        mDemuxer.mBytesLeft -= std::max(count, 0);
        if (count != 0) mDemuxer.mSourceFailure = std::min(count, 0);
        std::vector<uint8_t>& kept = mDemuxer.mOpeningBytes;
        if (count > 0 && mDemuxer.mIsOpening && kept.size() < kMaxOpeningBytes)
            kept.insert(kept.end(), out.begin(), out.begin() + count);
        return count == 0 ? AVERROR_EOF : count;
    }

    int64_t seek(int64_t offset, int whence) {
        if (!mSource.isSeekable()) return AVERROR(ENOSYS);
        if (whence == AVSEEK_SIZE) return mSource.size();
        if (whence != SEEK_SET || offset < 0) return AVERROR(EINVAL);
        // Among damaged packets of MPEG-TS the library goes to and fro, and each time costs a request.
        constexpr int64_t kReturnCost = 1 << 20;
        if (offset < mSource.position()) mDemuxer.mBytesLeft -= kReturnCost;
        // In an MP4 file without an index it looks up every fragment.
        if (Clock::now() > mDemuxer.mIndexDeadline) mDemuxer.mBytesLeft = 0;
        const int32_t result = mSource.seek(offset);
        return result < 0 ? result : offset;
    }

    LibraryDemuxer& mDemuxer;
    ByteSource& mSource;
    AVIOContext* mContext;
};

LibraryDemuxer::LibraryDemuxer(std::unique_ptr<ByteSource> source, const InputContext& context)
    : mContext(context),
      mSource(std::move(source)),
      mIsFromServer(schemeOf(mSource->url()) == Scheme::kHttp) {}

LibraryDemuxer::~LibraryDemuxer() { avformat_close_input(&mInput); }

int32_t LibraryDemuxer::open() {
    allowReading();
    if (const int32_t result = openInput()) return result;
    claimVvcStreams();
    // Probing delays the first picture. It is needed only for a file's duration, for missing headers, and for
    // sound without a container, whose times count from frame to frame.
    const bool lacksDuration = mSource->isSeekable() && mInput->duration <= 0;
    if (lacksDuration || lacksTimes() || mInput->nb_streams == 0) avformat_find_stream_info(mInput, nullptr);
    chooseTracks();
    if (std::ranges::count(mExpects, true) == 0)
        return mSourceFailure != 0 ? mSourceFailure : error::kInvalidData;

    mIsOpening = false;
    mOpeningBytes = {};
    measure();
    return 0;
}

void LibraryDemuxer::allowReading() {
    mBytesLeft = !mIsFromServer ? INT64_MAX : mContext.wantsSubtitles ? kMaxSubtitleBytes : kMaxSilentBytes;
}

int32_t LibraryDemuxer::openInput() {
    const bool isMp4 = Mp4Source::isIn(*mSource);
    if (isMp4 && mIsFromServer) mSource = std::make_unique<Mp4Source>(std::move(mSource));
    if (SoundSource::isIn(*mSource)) mSource = std::make_unique<SoundSource>(std::move(mSource));
    if (isMp4 && mIsFromServer) mIndexDeadline = Clock::now() + kLongestIndexing;
    const int32_t result = openInput(isMp4, 0);
    mIndexDeadline = Clock::time_point::max();
    if (!isMp4 || mBytesLeft > 0) return result;

    // Without its index a film in fragments still plays from the beginning.
    avformat_close_input(&mInput);
    mOpeningBytes.clear();
    mSourceFailure = 0;
    allowReading();
    const int32_t failure = mSource->seek(0);
    return failure != 0 ? failure : openInput(isMp4, AVFMT_FLAG_IGNIDX);
}

int32_t LibraryDemuxer::openInput(bool isMp4, int flags) {
    mInput = avformat_alloc_context();
    if (!mInput) return AVERROR(ENOMEM);
    mIo = std::make_unique<Io>(*this);
    mInput->pb = mIo->context();
    mInput->flags |= flags;
    // Of sound without a container the library keeps each frame's place. It would thin them out after 17 min.
    if (mSource->isSeekable()) mInput->max_index_size = kMaxIndexBytes;
    mInput->interrupt_callback = mContext.libraryInterrupt();
    mInput->io_open = [](AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**) {
        return AVERROR(EPERM);
    };

    AVDictionary* options = nullptr;
    const char* others = mContext.wantsSubtitles ? kSubtitleFormats : kMediaFormats;
    av_dict_set(&options, "format_whitelist", isMp4 ? "mov" : others, 0);
    av_dict_set(&options, "codec_whitelist", listDecodersForProbing().c_str(), 0);
    av_dict_set_int(&options, "max_streams", kMaxStreams, 0);
    av_dict_set(&options, "fpsprobesize", "0", 0);
    av_dict_set(&options, "analyzeduration", "500000", 0);
    const AVInputFormat* format = isMp4 ? ffmpeg::FFRegisterCache::instance().findDemuxer("mov") : nullptr;
    const int result = avformat_open_input(&mInput, mSource->url().c_str(), format, &options);
    av_dict_free(&options);
    if (result >= 0) return 0;
    return mSourceFailure != 0 ? mSourceFailure : error::kInvalidData;
}

// FFmpeg before 7 doesn't know how containers mark H.266.
void LibraryDemuxer::claimVvcStreams() {
    for (AVStream* stream : std::span(mInput->streams, mInput->nb_streams)) {
        if (stream->codecpar->codec_tag != kVvcStreamType && !isVvcInMp4(*stream)) continue;
        mMarksEveryPicture |= !isVvcInMp4(*stream);
        stream->codecpar->codec_type = AVMEDIA_TYPE_VIDEO;
        stream->codecpar->codec_id = AV_CODEC_ID_VVC;
    }
}

// The first of each kind.
void LibraryDemuxer::chooseTracks() {
    for (AVStream* stream : std::span(mInput->streams, mInput->nb_streams)) {
        stream->discard = AVDISCARD_ALL;
        const int32_t kind = mediaKindOf(*stream);
        if (kind >= 0 && mStreams[kind] < 0) mStreams[kind] = stream->index;
    }
    if (mStreams[AVSource::kVideo] >= 0 || mStreams[AVSource::kAudio] >= 0)
        mStreams[AVSource::kSubtitle] = -1;
    for (int32_t kind = 0; kind < kMediaKinds; ++kind) {
        if (mStreams[kind] < 0) continue;
        AVStream& stream = *mInput->streams[mStreams[kind]];
        stream.discard = AVDISCARD_DEFAULT;
        mExpects[kind] = true;
        mFormats[kind] = formatOf(stream);
        if (kind == AVSource::kVideo)
            mFraming = NalFraming::parse(mFormats[kind]->codecId, mFormats[kind]->extradata);
    }
}

TrackFormat LibraryDemuxer::formatOf(AVStream& stream) const {
    const AVCodecParameters& codec = *stream.codecpar;
    const Bytes extradata =
        isVvcInMp4(stream) ? findVvcRecord(mOpeningBytes) : Bytes(codec.extradata, codec.extradata_size);
    const int32_t* matrix = displayMatrixOf(stream);
    const double angle = matrix ? av_display_rotation_get(matrix) : 0;
    return {.codecId = toEngineCodecId(codec.codec_id),
            .extradata{extradata.begin(), extradata.end()},
            .width = codec.width,
            .height = codec.height,
            .rotation = std::isfinite(angle) ? (360 - static_cast<int32_t>(std::lround(angle))) % 360 : 0,
            .frameRate = stream.avg_frame_rate.den > 0 ? av_q2d(stream.avg_frame_rate) : 0,
            .sampleRate = codec.sample_rate,
            .channels = codec.ch_layout.nb_channels,
            .bitsPerSample = codec.bits_per_coded_sample,
            .blockAlign = codec.block_align};
}

int64_t LibraryDemuxer::toMs(int64_t time, AVRational base) {
    return std::clamp(av_rescale_q(time, base, {1, 1000}), -kMaxTimeMs, kMaxTimeMs);
}

int32_t LibraryDemuxer::readNext(AVPacket* packet) {
    allowReading();
    for (;; av_packet_unref(packet)) {
        if (mContext.interrupter.isSet()) return AVERROR_EXIT;
        if (!mInput) return mSourceFailure != 0 ? mSourceFailure : error::kInvalidData;
        const int result = mIsAtEnd ? AVERROR_EOF : av_read_frame(mInput, packet);
        if (result < 0 && mSourceFailure != 0) return mSourceFailure;
        if (result == AVERROR_EOF) return isCutShort() ? int32_t{error::kReceiveFailed} : kEnd;
        if (result == AVERROR(EAGAIN)) continue;
        if (result < 0) return result == AVERROR_INVALIDDATA ? error::kDamagedStream : mapFFErrorCode(result);

        const auto track = std::ranges::find(mStreams, packet->stream_index);
        if (track == mStreams.end() || packet->size == 0) continue;
        // A BoxSource fills up a segment that was cut short with zeros.
        const auto isZero = [](uint8_t byte) { return byte == 0; };
        if (!mSource->isSeekable() && std::ranges::all_of(bytesOf(*packet), isZero)) continue;
        stamp(packet, static_cast<int32_t>(track - mStreams.begin()));
        return kPacket;
    }
}

void LibraryDemuxer::stamp(AVPacket* packet, int32_t kind) {
    const AVRational base = mInput->streams[packet->stream_index]->time_base;
    // In files with decoding times only, an edit list hides the wrong pictures.
    if (mInput->streams[packet->stream_index]->codecpar->codec_id == AV_CODEC_ID_VVC &&
        packet->pts == packet->dts)
        packet->flags &= ~AV_PKT_FLAG_DISCARD;
    packet->stream_index = kind;
    packet->duration = toMs(packet->duration, base);
    if (kind == AVSource::kVideo && mFraming) {
        if (mMarksEveryPicture) packet->flags = 0;
        if (mFraming->isRandomAccess(bytesOf(*packet))) packet->flags |= AV_PKT_FLAG_KEY;
    }

    if (packet->dts == AV_NOPTS_VALUE) packet->dts = packet->pts;
    if (packet->pts == AV_NOPTS_VALUE) packet->pts = packet->dts;
    if (packet->dts == AV_NOPTS_VALUE) {
        packet->pts = packet->dts = mNextDts[kind];
    } else {
        if (!mStartMs) mStartMs = toMs(packet->dts, base);
        packet->pts = toMs(packet->pts, base) - *mStartMs;
        packet->dts = toMs(packet->dts, base) - *mStartMs;
    }
    mNextDts[kind] = std::min(packet->dts + packet->duration, kMaxTimeMs);
    // Where the times of a stream begin anew, the library takes its fragments for a repetition.
    if (!mSource->isSeekable() && packet->pts >= 0) packet->flags &= ~AV_PKT_FLAG_DISCARD;
}

// Only MP4 tells where its samples and key frames are.
bool LibraryDemuxer::isIndexed() const { return strstr(mInput->iformat->name, "mp4") != nullptr; }

// Sound without a container.
bool LibraryDemuxer::lacksTimes() const { return mInput->iformat->flags & AVFMT_GENERIC_INDEX; }

AVStream& LibraryDemuxer::streamOf(int32_t kind) const { return *mInput->streams[mStreams[kind]]; }

}  // namespace com::zq::qxm::player
