#include "engine/demux/LibraryDemuxer.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/demux/DecryptingSource.h"
#include "engine/demux/FFErrorMap.h"
#include "engine/demux/MediaLibrary.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/display.h>
}

namespace com::zq::qxm::player {

namespace {

constexpr AVRational kMilliseconds = {1, 1000};
constexpr int kIoBufferSize = 32 * 1024;
constexpr int64_t kMaxPlaylistBytes = 4 << 20;
constexpr size_t kMaxOpeningBytes = 4 << 20;
constexpr int64_t kMaxTimeMs = int64_t{1} << 50;  // sums of a few times don't overflow
constexpr uint32_t kVvcStreamType = 0x33;         // in MPEG-TS
// What the library puts before the address of an encrypted segment.
constexpr std::string_view kEncryptedUrl = "crypto+", kEncryptedPath = "crypto:";

// Other demuxers would let a server's answer open further addresses.
constexpr char kFormats[] = "hls,mpegts,mov,aac,mp3,webvtt,srt,ass";

bool isPlaylist(ByteSource& source) {
    uint8_t start[7] = {};
    return source.peek(start) > 0 && asText(start) == "#EXTM3U";
}

bool isVvcInMp4(const AVStream& stream) {
    const uint32_t tag = stream.codecpar->codec_tag;
    return tag == MKTAG('v', 'v', 'c', '1') || tag == MKTAG('v', 'v', 'i', '1');
}

// The library passes over the "vvcC" box, so it is taken from the bytes that it has read.
Bytes findVvcRecord(Bytes file) {
    constexpr size_t kFieldSize = 4;
    const size_t name = asText(file).find("vvcC", kFieldSize);
    if (name == std::string_view::npos) return {};
    ByteReader box(file.subspan(name - kFieldSize));
    const size_t size = box.u32();
    box.take(kFieldSize);
    return box.take(size - 2 * kFieldSize);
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

int64_t numberIn(const AVDictionary* dictionary, const char* name) {
    const AVDictionaryEntry* entry = av_dict_get(dictionary, name, nullptr, 0);
    return entry ? strtoll(entry->value, nullptr, 10) : 0;
}

// From hexadecimal digits.
DecryptingSource::Block blockIn(const AVDictionary* dictionary, const char* name) {
    const AVDictionaryEntry* entry = av_dict_get(dictionary, name, nullptr, 0);
    const std::string_view digits = entry ? entry->value : "";
    DecryptingSource::Block block = {};
    for (size_t i = 0; i < std::min(block.size(), digits.size() / 2); ++i)
        std::from_chars(digits.data() + 2 * i, digits.data() + 2 * i + 2, block[i], 16);
    return block;
}

int64_t toMs(int64_t time, AVRational base) {
    return std::clamp(av_rescale_q(time, base, kMilliseconds), -kMaxTimeMs, kMaxTimeMs);
}

}  // namespace

// A source as the library reads it.
class LibraryDemuxer::Io {
public:
    Io(LibraryDemuxer& demuxer, ByteSource& source, std::unique_ptr<ByteSource> owned = nullptr)
        : mDemuxer(demuxer), mSource(source), mOwned(std::move(owned)), mIsPlaylist(isPlaylist(source)) {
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
        mContext->seekable = source.isSeekable() ? AVIO_SEEKABLE_NORMAL : 0;
        mContext->pos = source.position();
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
        const bool isEndless = mIsPlaylist && mSource.position() > kMaxPlaylistBytes;
        const int count = isEndless ? error::kInvalidData : static_cast<int>(mSource.read(out));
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
        const int32_t result = mSource.seek(offset);
        return result < 0 ? result : offset;
    }

    LibraryDemuxer& mDemuxer;
    ByteSource& mSource;
    const std::unique_ptr<ByteSource> mOwned;
    const bool mIsPlaylist;
    AVIOContext* mContext;
};

LibraryDemuxer::LibraryDemuxer(std::unique_ptr<ByteSource> source, const InputContext& context)
    : mContext(context), mSource(std::move(source)) {}

LibraryDemuxer::~LibraryDemuxer() { closeInput(); }

int32_t LibraryDemuxer::open() {
    mIsPlaylist = isPlaylist(*mSource);
    if (const int32_t result = openInput(false)) return result;
    if (claimVvcStreams() && mIsPlaylist) {
        // The segments' own demuxer is out of reach, and would cut the pictures up as MP3.
        closeInput();
        if (const int32_t result = mSource->seek(0)) return result;
        if (const int32_t result = openInput(true)) return result;
        claimVvcStreams();
    }
    // Probing delays the first picture. It is needed only for a file's duration and for missing headers.
    const bool lacksDuration = !mIsPlaylist && mSource->isSeekable() && mInput->duration <= 0;
    if (lacksDuration || mInput->nb_streams == 0) avformat_find_stream_info(mInput, nullptr);

    chooseTracks();
    mIsOpening = false;
    mOpeningBytes = {};
    if (mInput->duration > 0 && (mIsPlaylist || mSource->isSeekable()))
        mDurationMs = std::min<int64_t>(toMs(mInput->duration, AV_TIME_BASE_Q), INT32_MAX);
    if (mDurationMs == 0 || mFormats[AVSource::kSubtitle]) {
        mStartMs = 0;
    } else if (mInput->start_time != AV_NOPTS_VALUE) {
        mStartMs = toMs(mInput->start_time, AV_TIME_BASE_Q);
    }
    return 0;
}

int32_t LibraryDemuxer::openInput(bool withoutParsers) {
    mInput = avformat_alloc_context();
    if (!mInput) return AVERROR(ENOMEM);
    mInput->pb = mIos.emplace_back(*this, *mSource).context();
    mInput->interrupt_callback = mContext.libraryInterrupt();
    mInput->opaque = this;
    mInput->io_open = [](AVFormatContext* input, AVIOContext** out, const char* url, int,
                         AVDictionary** options) {
        return static_cast<LibraryDemuxer*>(input->opaque)
            ->openNested(out, url, options ? *options : nullptr);
    };
    mInput->io_close2 = [](AVFormatContext* input, AVIOContext* context) {
        static_cast<LibraryDemuxer*>(input->opaque)->closeNested(context);
        return 0;
    };

    AVDictionary* options = nullptr;
    av_dict_set(&options, "format_whitelist", kFormats, 0);
    av_dict_set(&options, "fpsprobesize", "0", 0);
    av_dict_set(&options, "analyzeduration", "500000", 0);
    av_dict_set(&options, "http_persistent", "0", 0);  // these two need the library's own HTTP
    av_dict_set(&options, "http_multiple", "0", 0);
    av_dict_set_int(&options, "live_start_index", mContext.liveStartIndex, 0);
    if (schemeOf(mSource->url()) == Scheme::kHttp) av_dict_set(&options, "extension_picky", "0", 0);
    if (withoutParsers) {
        av_dict_set(&options, "seg_format_options", "fflags=+noparse:max_probe_packets=1", 0);
        av_dict_set(&options, "fflags", "+noparse", 0);
    }
    const AVInputFormat* format =
        mIsPlaylist ? ffmpeg::FFRegisterCache::instance().findDemuxer("hls") : nullptr;
    const int result = avformat_open_input(&mInput, mSource->url().c_str(), format, &options);
    av_dict_free(&options);
    if (result >= 0) return 0;
    return mSourceFailure != 0 ? mSourceFailure : error::kInvalidData;
}

void LibraryDemuxer::closeInput() {
    avformat_close_input(&mInput);
    mIos.clear();
}

int LibraryDemuxer::openNested(AVIOContext** out, const std::string& name, const AVDictionary* options) {
    const bool isEncrypted = name.starts_with(kEncryptedUrl) || name.starts_with(kEncryptedPath);
    const std::string url = name.substr(isEncrypted ? kEncryptedUrl.size() : 0);
    const bool mayBeFile = schemeOf(mSource->url()) == Scheme::kFile;
    if (schemeOf(url) != Scheme::kHttp && !(schemeOf(url) == Scheme::kFile && mayBeFile))
        return mSourceFailure = error::kProtocolNotFound;

    std::unique_ptr<ByteSource> source;
    if ((mSourceFailure = ByteSource::open(url, mContext, &source))) return mSourceFailure;
    if (isEncrypted) {
        source = std::make_unique<DecryptingSource>(std::move(source), blockIn(options, "key"),
                                                    blockIn(options, "iv"), numberIn(options, "end_offset"));
    }
    const int64_t offset = numberIn(options, "offset");  // of a segment that is a byte range
    if (offset > 0 && (mSourceFailure = source->seek(offset))) return mSourceFailure;
    *out = mIos.emplace_back(*this, *source, std::move(source)).context();
    return 0;
}

void LibraryDemuxer::closeNested(AVIOContext* context) {
    mIos.remove_if([context](const Io& io) { return io.context() == context; });
}

// This version of the library doesn't know how containers mark H.266. True when MPEG-TS carries it.
bool LibraryDemuxer::claimVvcStreams() {
    bool isInTs = false;
    for (AVStream* stream : std::span(mInput->streams, mInput->nb_streams)) {
        if (stream->codecpar->codec_tag != kVvcStreamType && !isVvcInMp4(*stream)) continue;
        isInTs |= !isVvcInMp4(*stream);
        stream->codecpar->codec_type = AVMEDIA_TYPE_VIDEO;
        stream->codecpar->codec_id = AV_CODEC_ID_VVC;
    }
    if (isInTs) mVvcFraming = NalFraming::parse(CodecId::kVvc, {});
    return isInTs;
}

// The first track of each kind; of the variants of a playlist, the best one.
void LibraryDemuxer::chooseTracks() {
    const auto bitrateOf = [](const AVStream* stream) {
        return numberIn(stream->metadata, "variant_bitrate");
    };
    for (AVStream* stream : std::span(mInput->streams, mInput->nb_streams)) {
        stream->discard = AVDISCARD_ALL;
        const int32_t kind = mediaKindOf(*stream);
        if (kind < 0) continue;
        if (mStreams[kind] < 0 || bitrateOf(stream) > bitrateOf(mInput->streams[mStreams[kind]]))
            mStreams[kind] = stream->index;
    }
    if (mStreams[AVSource::kVideo] >= 0 || mStreams[AVSource::kAudio] >= 0)
        mStreams[AVSource::kSubtitle] = -1;
    for (int32_t kind = 0; kind < kMediaKinds; ++kind) {
        if (mStreams[kind] < 0) continue;
        AVStream& stream = *mInput->streams[mStreams[kind]];
        stream.discard = AVDISCARD_DEFAULT;
        mExpects[kind] = true;
        mFormats[kind] = formatOf(stream);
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

int32_t LibraryDemuxer::read(AVPacket* packet) {
    for (;; av_packet_unref(packet)) {
        if (mContext.interrupter.isSet()) return AVERROR_EXIT;
        const int result = av_read_frame(mInput, packet);
        if (result < 0 && mSourceFailure != 0) return mSourceFailure;
        if (result == AVERROR_EOF) return kEnd;
        if (result == AVERROR(EAGAIN)) continue;
        if (result < 0) return result == AVERROR_INVALIDDATA ? error::kDamagedStream : mapFFErrorCode(result);

        const auto track = std::ranges::find(mStreams, packet->stream_index);
        if (track == mStreams.end() || packet->size == 0) continue;
        stamp(packet, static_cast<int32_t>(track - mStreams.begin()));
        return kPacket;
    }
}

void LibraryDemuxer::stamp(AVPacket* packet, int32_t kind) {
    const AVRational base = mInput->streams[packet->stream_index]->time_base;
    packet->stream_index = kind;
    packet->duration = toMs(packet->duration, base);
    if (kind == AVSource::kVideo && mVvcFraming)
        packet->flags = mVvcFraming->isRandomAccess(bytesOf(*packet)) ? AV_PKT_FLAG_KEY : 0;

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
}

int32_t LibraryDemuxer::seek(int64_t timeMs) {
    const int64_t target =
        av_rescale_q(std::min(timeMs, mDurationMs) + mStartMs.value_or(0), kMilliseconds, AV_TIME_BASE_Q);
    mNextDts.fill(timeMs);
    int result = avformat_seek_file(mInput, -1, INT64_MIN, target, target, 0);
    if (result < 0)
        result = avformat_seek_file(mInput, -1, target, target, INT64_MAX, 0);  // before the first key frame
    return result < 0 ? mapFFErrorCode(result) : 0;
}

}  // namespace com::zq::qxm::player
