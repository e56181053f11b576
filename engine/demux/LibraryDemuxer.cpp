#include "engine/demux/LibraryDemuxer.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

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

constexpr int kIoBufferSize = 32 * 1024;
constexpr size_t kMaxOpeningBytes = 4 << 20;
constexpr uint32_t kVvcStreamType = 0x33;         // in MPEG-TS
// What the library puts before the address of an encrypted segment.
constexpr std::string_view kEncryptedUrl = "crypto+", kEncryptedPath = "crypto:";

// Other demuxers would let a server's answer open further addresses.
constexpr char kFormats[] = "hls,mpegts,mov,aac,mp3,webvtt,srt,ass";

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

// What is already in memory.
class TextSource final : public ByteSource {
public:
    TextSource(std::string text, std::string url) : mText(std::move(text)), mUrl(std::move(url)) {}

    int64_t size() const override { return static_cast<int64_t>(mText.size()); }
    std::string url() const override { return mUrl; }

private:
    int64_t readSome(std::span<uint8_t> out) override {
        const size_t count = mText.copy(reinterpret_cast<char*>(out.data()), out.size(), mNext);
        mNext += count;
        return static_cast<int64_t>(count);
    }
    int32_t seekTo(int64_t position) override {
        mNext = std::clamp<int64_t>(position, 0, size());
        return 0;
    }

    const std::string mText, mUrl;
    size_t mNext = 0;
};

}  // namespace

// A source as the library reads it.
class LibraryDemuxer::Io {
public:
    Io(LibraryDemuxer& demuxer, ByteSource& source, std::unique_ptr<ByteSource> owned = nullptr)
        : mDemuxer(demuxer), mSource(source), mOwned(std::move(owned)) {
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
        const int count = static_cast<int>(mSource.read(out));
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
    AVIOContext* mContext;
};

LibraryDemuxer::LibraryDemuxer(std::unique_ptr<ByteSource> source, const InputContext& context)
    : mContext(context), mSource(std::move(source)) {}

LibraryDemuxer::~LibraryDemuxer() { closeInput(); }

int32_t LibraryDemuxer::open() {
    if (isPlaylist(*mSource)) {
        if (const int32_t result =
                takePlaylist(*mSource, mSource->url().size(), PlaylistGuard::Role::kFirst, &mPlaylist))
            return result;
    }
    if (const int32_t result = openTracks()) return result;
    measure();
    return 0;
}

int32_t LibraryDemuxer::openTracks() {
    mIsOpening = true;
    const bool isVvcInSegments = !mPlaylist.empty() && mVvcFraming;
    if (const int32_t result = openInput(isVvcInSegments)) return result;
    if (claimVvcStreams() && !mPlaylist.empty() && !isVvcInSegments) {
        // The segments' own demuxer is out of reach, and would cut the pictures up as MP3.
        closeInput();
        if (const int32_t result = openInput(true)) return result;
        claimVvcStreams();
    }
    // Probing delays the first picture. It is needed only for a file's duration and for missing headers.
    const bool lacksDuration = mPlaylist.empty() && mSource->isSeekable() && mInput->duration <= 0;
    if (lacksDuration || mInput->nb_streams == 0) avformat_find_stream_info(mInput, nullptr);
    if (mInput->nb_streams == 0) return mSourceFailure != 0 ? mSourceFailure : error::kInvalidData;

    chooseTracks();
    mIsOpening = false;
    mOpeningBytes = {};
    return 0;
}

int32_t LibraryDemuxer::openInput(bool withoutParsers) {
    mInput = avformat_alloc_context();
    if (!mInput) return AVERROR(ENOMEM);
    if (mPlaylist.empty()) {
        mInput->pb = mIos.emplace_back(*this, *mSource).context();
    } else {
        std::unique_ptr<ByteSource> playlist = playlistSource(mPlaylist);
        mInput->pb = mIos.emplace_back(*this, *playlist, std::move(playlist)).context();
    }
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
        mPlaylist.empty() ? nullptr : ffmpeg::FFRegisterCache::instance().findDemuxer("hls");
    const int result = avformat_open_input(&mInput, mSource->url().c_str(), format, &options);
    av_dict_free(&options);
    if (mRefusal != 0) return mRefusal;
    if (result >= 0) return 0;
    return mSourceFailure != 0 ? mSourceFailure : error::kInvalidData;
}

void LibraryDemuxer::closeInput() {
    avformat_close_input(&mInput);
    mIos.clear();
}

// 0, or why the library is not to see it.
int32_t LibraryDemuxer::takePlaylist(ByteSource& source, size_t addressSize, PlaylistGuard::Role role,
                                     std::string* text) {
    const int32_t result = readPlaylist(source, text);
    if (result != 0 && result != error::kInvalidData) return result;
    const auto verdict =
        result == 0 ? mPlaylistGuard.judge(*text, addressSize, role) : PlaylistGuard::Verdict::kTooMuch;
    if (verdict == PlaylistGuard::Verdict::kTooMuch) mRefusal = error::kInvalidData;
    return verdict == PlaylistGuard::Verdict::kAccept ? 0 : error::kInvalidData;
}

std::unique_ptr<ByteSource> LibraryDemuxer::playlistSource(const std::string& text) {
    if (!mPlaylistFromMs) return std::make_unique<TextSource>(text, mSource->url());
    PlaylistRest rest = playlistFrom(text, *mPlaylistFromMs);
    mPlaylistBeginMs = std::min(mPlaylistBeginMs, rest.beginMs);
    return std::make_unique<TextSource>(std::move(rest.text), mSource->url());
}

int LibraryDemuxer::openNested(AVIOContext** out, const std::string& name, const AVDictionary* options) {
    if (mRefusal != 0) return mRefusal;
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
    // Of a segment that is a byte range. The library asks for the segment's key with it too.
    const int64_t offset = numberIn(options, "offset");
    const bool hasOffset = offset > 0 && (!source->isSeekable() || offset < source->size());
    if (hasOffset && (mSourceFailure = source->seek(offset))) return mSourceFailure;
    if (isPlaylist(*source)) {
        std::string text;
        const auto role = mIsOpening ? PlaylistGuard::Role::kNested : PlaylistGuard::Role::kReload;
        if ((mSourceFailure = takePlaylist(*source, name.size(), role, &text))) return mSourceFailure;
        source = playlistSource(text);
    }
    *out = mIos.emplace_back(*this, *source, std::move(source)).context();
    return 0;
}

void LibraryDemuxer::closeNested(AVIOContext* context) {
    mIos.remove_if([context](const Io& io) { return io.context() == context; });
}

// FFmpeg before 7 doesn't know how containers mark H.266. True when MPEG-TS carries it.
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

int64_t LibraryDemuxer::toMs(int64_t time, AVRational base) {
    return std::clamp(av_rescale_q(time, base, {1, 1000}), -kMaxTimeMs, kMaxTimeMs);
}

int32_t LibraryDemuxer::read(AVPacket* packet) {
    if (mReadAhead.empty()) return readNext(packet);
    av_packet_move_ref(packet, mReadAhead.front().get());
    mReadAhead.pop_front();
    return kPacket;
}

int32_t LibraryDemuxer::readNext(AVPacket* packet) {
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
        stamp(packet, static_cast<int32_t>(track - mStreams.begin()));
        std::optional<int64_t>& beginMs = mBeginMs[packet->stream_index];
        if (beginMs && packet->dts + packet->duration < *beginMs) continue;
        beginMs.reset();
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
    if (kind == AVSource::kVideo && mVvcFraming)
        packet->flags = mVvcFraming->isRandomAccess(bytesOf(*packet)) ? AV_PKT_FLAG_KEY : 0;

    if (packet->dts == AV_NOPTS_VALUE) packet->dts = packet->pts;
    if (packet->pts == AV_NOPTS_VALUE) packet->pts = packet->dts;
    if (packet->dts == AV_NOPTS_VALUE) {
        packet->pts = packet->dts = mNextDts[kind];
    } else {
        if (!mStartMs) mStartMs = toMs(packet->dts, base) - mPlaylistBeginMs;
        packet->pts = toMs(packet->pts, base) - *mStartMs;
        packet->dts = toMs(packet->dts, base) - *mStartMs;
    }
    mNextDts[kind] = std::min(packet->dts + packet->duration, kMaxTimeMs);
}

// Only MP4 tells where its samples and key frames are.
bool LibraryDemuxer::isIndexed() const { return strstr(mInput->iformat->name, "mp4") != nullptr; }

AVStream& LibraryDemuxer::streamOf(int32_t kind) const { return *mInput->streams[mStreams[kind]]; }

}  // namespace com::zq::qxm::player
