#include "engine/demux/FlvDemuxer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "engine/demux/LibraryObjects.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

namespace {

constexpr size_t kFileHeaderSize = 9, kTagHeaderSize = 11, kBackPointerSize = 4;
constexpr size_t kMaxConfigurationSize = 1 << 20;
constexpr size_t kMaxEntryPointBytes = 4 << 20;
constexpr int64_t kMaxDamagedBytes = 32 << 20;
constexpr int64_t kPictureGapMs = 2000;
constexpr int64_t kLongestGapMs = 600'000;
constexpr int kMaxSkippedTags = 500;  // in a row: a stream that brings nothing to play must end

enum HeaderFlag : uint32_t { kHasVideo = 1, kHasAudio = 4 };
enum TagType : uint32_t { kAudioTag = 8, kVideoTag = 9, kAmf3ScriptTag = 15, kScriptTag = 18 };
enum FrameType : uint32_t { kKeyFrame = 1, kCommandFrame = 5 };
enum PacketType : uint32_t { kConfiguration = 0, kFrames = 1, kFramesWithoutOffset = 3 };
enum VideoCodec : uint32_t { kAvc = 7, kHevc = 12 };
constexpr uint32_t kExtendedHeader = 0x80;

enum SoundFormat : uint32_t {
    kPcm = 0,
    kAdpcm = 1,
    kMp3 = 2,
    kPcmLittleEndian = 3,
    kNellymoserAt16k = 4,
    kNellymoserAt8k = 5,
    kNellymoser = 6,
    kALaw = 7,
    kMuLaw = 8,
    kAac = 10,
    kSpeex = 11,
    kMp3At8k = 14,
};

struct TagHeader {
    static TagHeader parse(Bytes bytes) {
        ByteReader reader(bytes);
        TagHeader tag = {.type = reader.u8(), .size = reader.u24()};
        const uint32_t lowTime = reader.u24();
        tag.timestamp = reader.u8() << 24 | lowTime;
        tag.streamId = reader.u24();
        return tag;
    }
    bool isValid() const {
        const bool isKnown =
            type == kAudioTag || type == kVideoTag || type == kScriptTag || type == kAmf3ScriptTag;
        return isKnown && streamId <= UINT8_MAX;
    }

    uint32_t type = 0, size = 0, timestamp = 0, streamId = 0;
};

int32_t videoCodecOf(uint32_t id) {
    return id == kAvc ? CodecId::kH264 : id == kHevc ? CodecId::kHevc : CodecId::kUnknown;
}

int32_t videoCodecOf(std::string_view fourCc) {
    if (fourCc == "avc1") return CodecId::kH264;
    if (fourCc == "hvc1") return CodecId::kHevc;
    return fourCc == "vvc1" ? CodecId::kVvc : CodecId::kUnknown;
}

// Whether a record holds any. Some senders repeat the configuration without its content.
bool hasParameterSets(int32_t codecId, Bytes configuration) {
    const std::optional<NalFraming> framing = NalFraming::parse(codecId, configuration);
    return framing && !framing->parameterSets().empty();
}

// All that the first byte of an audio tag tells.
TrackFormat audioFormatOf(uint32_t flags) {
    constexpr int32_t kRates[] = {5512, 11025, 22050, 44100};
    const bool is16Bit = flags & 2;
    TrackFormat format;
    format.sampleRate = kRates[flags >> 2 & 3];
    format.channels = flags & 1 ? 2 : 1;
    switch (flags >> 4) {
        case kPcm:
        case kPcmLittleEndian:
            format.codecId = toEngineCodecId(is16Bit ? AV_CODEC_ID_PCM_S16LE : AV_CODEC_ID_PCM_U8);
            break;
        case kAdpcm:
            format.codecId = toEngineCodecId(AV_CODEC_ID_ADPCM_SWF);
            break;
        case kNellymoserAt16k:
        case kNellymoserAt8k:
            format.sampleRate = flags >> 4 == kNellymoserAt16k ? 16000 : 8000;
            format.channels = 1;
            [[fallthrough]];
        case kNellymoser:
            format.codecId = toEngineCodecId(AV_CODEC_ID_NELLYMOSER);
            break;
        case kSpeex:
            format.codecId = toEngineCodecId(AV_CODEC_ID_SPEEX);
            format.sampleRate = 16000;
            format.channels = 1;
            break;
        case kALaw:
        case kMuLaw:
            format.codecId =
                toEngineCodecId(flags >> 4 == kALaw ? AV_CODEC_ID_PCM_ALAW : AV_CODEC_ID_PCM_MULAW);
            format.sampleRate = 8000;
            break;
        case kMp3:
        case kMp3At8k:
            format.codecId = toEngineCodecId(AV_CODEC_ID_MP3);
            break;
        case kAac:
            format.codecId = CodecId::kAac;
            break;
    }
    return format;
}

// The tag has no name for most rates of MP3, so the frame's own header counts (ISO/IEC 11172-3, 13818-3).
// False when there is none.
bool readMp3Header(Bytes frame, TrackFormat* format) {
    constexpr int32_t kRates[] = {44100, 48000, 32000};
    constexpr uint32_t kSync = 0x7FF, kMono = 3;
    enum Version : uint32_t { kMpeg25 = 0, kReserved = 1, kMpeg2 = 2 };
    const uint32_t header = ByteReader(frame).u32();
    const uint32_t version = header >> 19 & 3, layer = header >> 17 & 3, rate = header >> 10 & 3;
    if (header >> 21 != kSync || version == kReserved || layer == 0 || rate >= std::size(kRates))
        return false;
    format->sampleRate = kRates[rate] / (version == kMpeg25 ? 4 : version == kMpeg2 ? 2 : 1);
    format->channels = (header >> 6 & 3) == kMono ? 1 : 2;
    return true;
}

// Of AAC in ADTS frames (ISO/IEC 13818-7). False when there is none.
bool readAdtsHeader(Bytes frame, TrackFormat* format) {
    constexpr int32_t kRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                  22050, 16000, 12000, 11025, 8000,  7350};
    constexpr uint32_t kSync = 0xFFF0, kSyncMask = 0xFFF6;  // with the layer, which is 0
    const uint32_t header = ByteReader(frame).u32();
    const uint32_t rate = header >> 10 & 0xF, channels = header >> 6 & 7;
    if ((header >> 16 & kSyncMask) != kSync || rate >= std::size(kRates)) return false;
    format->sampleRate = kRates[rate];
    if (channels > 0) format->channels = static_cast<int32_t>(channels == 7 ? 8 : channels);
    return true;
}

// False when a frame lacks the header that its codec has.
bool readFrameHeader(Bytes frame, TrackFormat* format) {
    if (format->codecId == CodecId::kAac) return readAdtsHeader(frame, format);
    if (format->codecId == toEngineCodecId(AV_CODEC_ID_MP3)) return readMp3Header(frame, format);
    return true;
}

size_t bytesOf(std::span<const std::optional<TrackFormat>> formats) {
    size_t bytes = 0;
    for (const auto& format : formats) bytes += format ? sizeof(*format) + format->extradata.size() : 0;
    return bytes;
}

// Leaves the packet what the reader hasn't read. False when that is nothing.
bool keepRest(AVPacket* packet, const ByteReader& reader) {
    const int size = static_cast<int>(reader.rest().size());
    packet->data += packet->size - size;
    packet->size = size;
    return size > 0;
}

}  // namespace

PacketMemory::~PacketMemory() { giveUpPools(); }

void PacketMemory::giveUpPools() {
    for (AVBufferPool*& pool : mPools) av_buffer_pool_uninit(&pool);
}

bool PacketMemory::allocate(AVPacket* packet, uint32_t size) {
    // A pool keeps whatever has been in use at once, such as a cache that was full of packets of that size.
    constexpr size_t kRenewAfterBytes = 64 << 20;
    mBytesSinceNew += size;
    if (mBytesSinceNew > kRenewAfterBytes) {
        giveUpPools();
        mBytesSinceNew = 0;
    }
    const unsigned bits = std::bit_width(size + AV_INPUT_BUFFER_PADDING_SIZE - 1);
    if (!mPools[bits]) mPools[bits] = av_buffer_pool_init(size_t{1} << bits, nullptr);
    packet->buf = mPools[bits] ? av_buffer_pool_get(mPools[bits]) : nullptr;
    if (!packet->buf) return false;
    packet->data = packet->buf->data;
    packet->size = static_cast<int>(size);
    memset(packet->data + size, 0, AV_INPUT_BUFFER_PADDING_SIZE);
    return true;
}

int32_t FlvDemuxer::open() {
    uint8_t header[kFileHeaderSize];
    const int64_t count = mSource->readFully(header);
    if (count < 0) return static_cast<int32_t>(count);
    ByteReader reader(Bytes(header, count));
    reader.take(4);  // "FLV" and the version
    const uint32_t flags = reader.u8();
    const uint32_t headerSize = reader.u32();

    uint8_t rest[256];
    if (headerSize < kFileHeaderSize || headerSize - kFileHeaderSize + kBackPointerSize > sizeof(rest))
        return error::kInvalidData;
    const int64_t skipped = mSource->readFully({rest, headerSize - kFileHeaderSize + kBackPointerSize});
    if (skipped < 0) return static_cast<int32_t>(skipped);

    // Over RTMP the media library makes this header up before it knows the tracks.
    const bool isUntold = (flags & (kHasVideo | kHasAudio)) == 0 || schemeOf(mSource->url()) == Scheme::kRtmp;
    mExpects[AVSource::kVideo] = isUntold || flags & kHasVideo;
    mExpects[AVSource::kAudio] = isUntold || flags & kHasAudio;
    mKnown.end = mSource->position();
    return 0;
}

int32_t FlvDemuxer::read(AVPacket* packet) {
    for (int skipped = 0; skipped < kMaxSkippedTags; ++skipped) {
        uint32_t type = 0;
        const bool goesOn = mSource->position() <= mKnown.end;
        int32_t result = readTag(packet, &type);
        if (goesOn && result >= 0) mKnown.end = std::max(mKnown.end, mSource->position());
        if (result == kPacket) {
            result = type == kVideoTag    ? parseVideo(packet)
                     : type == kAudioTag  ? parseAudio(packet)
                     : type == kScriptTag ? parseScript(bytesOf(*packet))
                                          : kSkipped;
        }
        if (result == kPacket) {
            // A file's times count from its start, as its duration does.
            if (!mStartMs) mStartMs = isSeekable() ? packet->dts : 0;
            packet->pts -= *mStartMs;
            packet->dts -= *mStartMs;
            noteEntryPoint(*packet);
            return kPacket;
        }
        av_packet_unref(packet);
        if (result != kSkipped) return result;
    }
    return error::kDamagedStream;
}

// The packet gets the tag's whole body.
int32_t FlvDemuxer::readTag(AVPacket* packet, uint32_t* type) {
    const int64_t position = mSource->position();
    uint8_t header[kTagHeaderSize];
    int64_t count = mSource->peek(header);
    if (count <= 0) return count == 0 ? kEnd : static_cast<int32_t>(count);
    if (count < std::ssize(header)) return error::kReceiveFailed;
    const TagHeader tag = TagHeader::parse(header);
    // Checked before the body is awaited: bytes that are no header would ask for megabytes.
    const int64_t lastMs = mLastTimeMs.value_or(0);
    if (!tag.isValid())
        return mSource->isSeekable() ? passDamage(lastMs, kLongestGapMs) : error::kDamagedStream;
    if (mSource->isSeekable() && tag.size > mSource->size() - position - kTagHeaderSize) {
        // Either the size is damaged, and more follows, or the file has been cut.
        const int32_t result = passDamage(lastMs, kLongestGapMs);
        return result == kEnd ? error::kReceiveFailed : result;
    }
    mSource->readFully(header);

    *type = tag.type;
    if (!mMemory.allocate(packet, tag.size)) return AVERROR(ENOMEM);
    count = mSource->readFully({packet->data, tag.size});
    if (count != tag.size) return count < 0 ? static_cast<int32_t>(count) : error::kReceiveFailed;
    // Servers disagree on what the back pointer counts, and some leave the last one out.
    uint8_t backPointer[kBackPointerSize];
    if (count = mSource->readFully(backPointer); count < 0) return static_cast<int32_t>(count);

    packet->pos = position;
    if (tag.type == kAudioTag || tag.type == kVideoTag) packet->pts = packet->dts = unwrap(tag.timestamp);
    return kPacket;
}

// Nobody opens a file again, so it goes on at the next bytes that look like a tag of about that time.
int32_t FlvDemuxer::passDamage(int64_t nearMs, int64_t withinMs) {
    const auto isNext = [&](Bytes bytes) {
        const TagHeader tag = TagHeader::parse(bytes);
        const auto stepMs = static_cast<int32_t>(tag.timestamp - static_cast<uint32_t>(nearMs));
        const size_t end = kTagHeaderSize + tag.size + kBackPointerSize;
        return tag.isValid() && tag.type != kScriptTag && std::abs(int64_t{stepMs}) < withinMs &&
               (bytes.size() < end + kTagHeaderSize || TagHeader::parse(bytes.subspan(end)).isValid());
    };
    std::vector<uint8_t> bytes(64 << 10);
    const int64_t begin = mSource->position();
    for (size_t first = 1;; first = 0) {
        if (mSource->position() - begin > kMaxDamagedBytes) return error::kDamagedStream;
        const int64_t count = mSource->peek(bytes);
        if (count < 0) return static_cast<int32_t>(count);
        const Bytes known = Bytes(bytes).first(count);
        size_t at = first;
        while (at + kTagHeaderSize <= known.size() && !isNext(known.subspan(at))) ++at;
        const bool isFound = at + kTagHeaderSize <= known.size();
        const bool isAtEnd = known.size() < bytes.size();
        mSource->readFully(std::span(bytes).first(isFound || !isAtEnd ? at : known.size()));
        if (isFound || isAtEnd) return isFound ? kSkipped : kEnd;
    }
}

// Time goes on when the 32 bits of a time stamp are used up, after 50 days, and may stray below 0.
int64_t FlvDemuxer::unwrap(uint32_t timestamp) {
    int64_t timeMs = timestamp;
    // A seek in a file may have passed over the place where they begin anew.
    if (timestamp != 0 && timeMs < mStartMs.value_or(0) - INT32_MAX) timeMs += 1LL << 32;
    if (mLastTimeMs) {
        // Configuration tags often carry 0 whatever the time is, so nearness alone must not decide.
        constexpr int32_t kNearMs = 60'000;
        const auto step = static_cast<int32_t>(timestamp - static_cast<uint32_t>(*mLastTimeMs));
        if (step > -kNearMs && step < kNearMs) timeMs = *mLastTimeMs + step;
    }
    if (timestamp != 0) mLastTimeMs = timeMs;
    return timeMs;
}

int32_t FlvDemuxer::parseVideo(AVPacket* packet) {
    ByteReader reader(bytesOf(*packet));
    const uint32_t flags = reader.u8();
    const uint32_t frameType = flags >> 4 & 7;
    const bool isExtended = flags & kExtendedHeader;
    const int32_t codecId = isExtended ? videoCodecOf(asText(reader.take(4))) : videoCodecOf(flags & 0xF);
    const uint32_t packetType = isExtended ? flags & 0xF : reader.u8();
    if (!isExtended || packetType == kFrames) packet->pts += reader.s24();
    if (!reader.ok() || frameType == kCommandFrame) return kSkipped;

    const std::optional<TrackFormat>& format = mFormats[AVSource::kVideo];
    // The decoder reports an unknown codec; in a stream that plays it is one damaged tag.
    if (codecId == CodecId::kUnknown) return format ? kSkipped : setVideoFormat(codecId, {});
    if (packetType == kConfiguration)
        return reader.rest().empty() ? kSkipped : setVideoFormat(codecId, reader.rest());
    const bool hasFrames = packetType == kFrames || (isExtended && packetType == kFramesWithoutOffset);
    if (!hasFrames || !keepRest(packet, reader)) return kSkipped;
    const bool isNew = !format || format->codecId != codecId;
    const bool isUnconfigured = isNew || format->extradata.empty() || beginsWithStartCode(format->extradata);
    if (isUnconfigured) giveStartCodes({packet->data, bytesOf(*packet).size()});
    const NalFraming startCodes = *NalFraming::parse(codecId, {});
    const NalFraming& framing = isUnconfigured || !mFraming ? startCodes : *mFraming;
    const bool isKeyFrame = frameType == kKeyFrame || framing.isRandomAccess(bytesOf(*packet));
    mKeyFrames += isKeyFrame;
    if (isUnconfigured) {
        if (isKeyFrame && !takeParameterSets(codecId, bytesOf(*packet), isNew)) return kSkipped;
        // The configuration may follow the first key frame. After that the decoder reports that there is
        // none.
        if (!format) return mKeyFrames > 1 ? setVideoFormat(CodecId::kUnknown, {}) : kSkipped;
    }
    if (format->codecId != codecId) return kSkipped;
    packet->stream_index = AVSource::kVideo;
    if (isKeyFrame) packet->flags |= AV_PKT_FLAG_KEY;
    return kPacket;
}

// Without a configuration tag a key frame brings the parameter sets, or tags of their own do before it. False
// when that is all that the packet holds.
bool FlvDemuxer::takeParameterSets(int32_t codecId, Bytes packet, bool isNewTrack) {
    const NalFraming framing = *NalFraming::parse(codecId, {});
    const std::vector<uint8_t> own = framing.parameterSetsIn(packet);
    const bool isPicture = own.empty() || framing.hasPicture(packet);
    if (mParameterSets.size() + own.size() > kMaxConfigurationSize) mParameterSets.clear();
    if (isNewTrack || !isPicture) mParameterSets.insert(mParameterSets.end(), own.begin(), own.end());
    if (isPicture && !mParameterSets.empty()) setVideoFormat(codecId, std::exchange(mParameterSets, {}));
    return isPicture;
}

int32_t FlvDemuxer::parseAudio(AVPacket* packet) {
    ByteReader reader(bytesOf(*packet));
    const uint32_t flags = reader.u8();
    const TrackFormat told = audioFormatOf(flags);
    const std::optional<TrackFormat>& format = mFormats[AVSource::kAudio];
    const bool isConfiguration = told.codecId == CodecId::kAac && reader.u8() == kConfiguration;
    if (reader.rest().empty()) return kSkipped;
    if (told.codecId == CodecId::kUnknown) return format ? kSkipped : setFormat(AVSource::kAudio, told);
    if (isConfiguration) return configureAudio(told, reader.rest());

    const bool isRepeated = std::exchange(mSoundFlags, flags) == flags;
    if (format && format->codecId != told.codecId && !isRepeated) return kSkipped;  // a single one is damaged
    if (!learnAudioFormat(told, *packet, reader.rest()) || !keepRest(packet, reader)) return kSkipped;
    packet->stream_index = AVSource::kAudio;
    packet->flags |= AV_PKT_FLAG_KEY;
    return kPacket;
}

int32_t FlvDemuxer::configureAudio(TrackFormat format, Bytes configuration) {
    const uint32_t kindOfAac = configuration.front() >> 3;
    if (kindOfAac == 0 || configuration.size() > kMaxConfigurationSize) return kSkipped;
    format.extradata.assign(configuration.begin(), configuration.end());
    return setFormat(AVSource::kAudio, std::move(format));
}

// From a frame, where no configuration has told more. False when it can't be decoded yet.
bool FlvDemuxer::learnAudioFormat(TrackFormat told, const AVPacket& sound, Bytes frame) {
    const std::optional<TrackFormat>& format = mFormats[AVSource::kAudio];
    const bool isSameCodec = format && format->codecId == told.codecId;
    if (isSameCodec && !format->extradata.empty()) return true;
    if (!readFrameHeader(frame, &told)) {
        if (isSameCodec) return true;
        if (told.codecId == CodecId::kAac && !isUnconfigured(sound)) return false;
    }
    setFormat(AVSource::kAudio, std::move(told));
    return true;
}

// Whether the AAC comes without a configuration. Where a stream is joined in between, it may yet come with
// the next key frame.
bool FlvDemuxer::isUnconfigured(const AVPacket& sound) {
    constexpr int64_t kWaitMs = 3000;
    if (!mFirstBareSoundMs) mFirstBareSoundMs = sound.dts;
    return mKeyFrames > 0 || !mExpects[AVSource::kVideo] || sound.dts >= *mFirstBareSoundMs + kWaitMs;
}

int32_t FlvDemuxer::parseScript(Bytes tag) {
    if (tag.size() > kMaxConfigurationSize) return kSkipped;
    if (std::optional<FlvMetaData> metaData = FlvMetaData::parse(tag)) {
        mAnnounced = std::move(*metaData);
        mMetaData = mAnnounced.json;
        // A live stream may pass on the duration of the file that feeds it.
        if (mSource->isSeekable()) mDurationMs = std::max(mDurationMs, mAnnounced.durationMs);
    }
    return kSkipped;
}

int32_t FlvDemuxer::setVideoFormat(int32_t codecId, Bytes configuration) {
    if (configuration.size() > kMaxConfigurationSize) return kSkipped;
    const std::optional<TrackFormat>& old = mFormats[AVSource::kVideo];
    const bool isSameCodec = old && old->codecId == codecId;
    if (isSameCodec && std::ranges::equal(old->extradata, configuration)) return kSkipped;
    if (isSameCodec && !hasParameterSets(codecId, configuration)) return kSkipped;
    return setFormat(AVSource::kVideo, {.codecId = codecId,
                                        .extradata{configuration.begin(), configuration.end()},
                                        .width = mAnnounced.width,
                                        .height = mAnnounced.height,
                                        .frameRate = mAnnounced.frameRate});
}

int32_t FlvDemuxer::setFormat(int32_t kind, TrackFormat format) {
    if (mFormats[kind] == format) return kSkipped;
    mExpects[kind] = true;  // whatever the header says
    applyFormat(kind, std::move(format));
    return kFormat;
}

void FlvDemuxer::applyFormat(int32_t kind, TrackFormat format) {
    if (kind == AVSource::kVideo) mFraming = NalFraming::parse(format.codecId, format.extradata);
    mFormats[kind] = std::move(format);
}

void FlvDemuxer::noteEntryPoint(const AVPacket& packet) {
    std::vector<EntryPoint>& entries = mKnown.entryPoints;
    const bool isNew = packet.pos < mKnown.end && (entries.empty() || packet.pos > entries.back().position);
    if (!isSeekable() || !isNew) return;
    const bool isPicture = packet.stream_index == AVSource::kVideo,
               isKeyFrame = packet.flags & AV_PKT_FLAG_KEY;
    // The sound leads where there are no pictures.
    if (!isPicture && mKnown.lastPictureMs && packet.dts <= *mKnown.lastPictureMs + kPictureGapMs) return;
    if (isPicture) {
        mKnown.lastPictureMs = packet.dts;
        // They had only paused: this one needs those from before the pause.
        const auto isTooLate = [&](const EntryPoint& entry) {
            return !entry.isPicture &&
                   (!isKeyFrame || packet.dts < entry.timeMs + mKnown.entryPointDistanceMs);
        };
        while (!entries.empty() && isTooLate(entries.back())) entries.pop_back();
    }
    const EntryPoint* last = entries.empty() ? nullptr : &entries.back();
    if (!isKeyFrame || (last && packet.dts < last->timeMs + mKnown.entryPointDistanceMs)) return;
    const bool isSameFormat = last && *last->formats == mFormats;
    entries.push_back({packet.pos, packet.dts, isPicture,
                       isSameFormat ? last->formats : std::make_shared<const Formats>(mFormats)});
    mKnown.entryPointBytes += sizeof(EntryPoint) + (isSameFormat ? 0 : bytesOf(mFormats));
    while (mKnown.entryPointBytes > kMaxEntryPointBytes) thinEntryPoints();
}

// A "file" may have no end, and another configuration at each key frame.
void FlvDemuxer::thinEntryPoints() {
    std::vector<EntryPoint> kept;
    mKnown.entryPointBytes = 0;
    for (size_t i = 0; i < mKnown.entryPoints.size(); i += 2) {
        EntryPoint& entry = mKnown.entryPoints[i];
        const bool isSameFormat = !kept.empty() && kept.back().formats == entry.formats;
        mKnown.entryPointBytes += sizeof(EntryPoint) + (isSameFormat ? 0 : bytesOf(*entry.formats));
        kept.push_back(std::move(entry));
    }
    mKnown.entryPoints = std::move(kept);
    mKnown.entryPointDistanceMs *= 2;
}

int32_t FlvDemuxer::seek(int64_t timeMs) {
    if (timeMs >= mDurationMs) return mSource->seek(mSource->size());
    constexpr int64_t kFarMs = 10'000;
    mSeekDeadline = Clock::now() + kLongestSeek;
    const std::vector<EntryPoint>& entries = mKnown.entryPoints;
    if (entries.empty()) {
        if (const int32_t result = mSource->seek(mKnown.end)) return result;
        if (const int32_t result = readUpTo(0)) return result;
    }
    if (entries.empty()) return mSource->seek(mSource->size());
    const int64_t beyondMs = timeMs - entries.back().timeMs;
    if (beyondMs > kFarMs && mSource->takesRanges()) return jump(timeMs);
    if (beyondMs > 0) {
        const bool isAtEnd = mSource->position() == mKnown.end;
        const int32_t entered = isAtEnd ? mSource->seek(mKnown.end) : enter(entries.back());
        if (entered != 0) return entered;
        if (const int32_t result = readUpTo(timeMs)) return result;
    }
    auto entry = std::ranges::upper_bound(entries, timeMs, {}, &EntryPoint::timeMs);
    if (entry != entries.begin()) --entry;
    return enter(*entry);
}

// Until the entry points reach that far. 0, also at the end, or the error.
int32_t FlvDemuxer::readUpTo(int64_t timeMs) {
    const PacketPtr packet = makePacket();
    while (mKnown.entryPoints.empty() || mKnown.entryPoints.back().timeMs < timeMs) {
        const int32_t result = read(packet.get());
        av_packet_unref(packet.get());
        if (result < 0) return result;
        if (result == kEnd || Clock::now() > mSeekDeadline) break;
    }
    return 0;
}

void FlvDemuxer::restoreState(const EntryPoint& entry) {
    for (int32_t kind = 0; kind < kMediaKinds; ++kind)
        if (const auto& format = (*entry.formats)[kind]) applyFormat(kind, *format);
    mLastTimeMs = entry.timeMs + mStartMs.value_or(0);
}

int32_t FlvDemuxer::enter(const EntryPoint& entry) {
    restoreState(entry);
    return mSource->seek(entry.position);
}

// To a time far beyond what is known, without reading all that lies between.
int32_t FlvDemuxer::jump(int64_t timeMs) {
    const Stretch known = mKnown;
    const EntryPoint& last = known.entryPoints.back();
    const Place begin = {last.position, last.timeMs};
    restoreState(last);
    int32_t result = 0;
    std::optional<EntryPoint> found;
    for (int64_t leadMs = 3000; result == 0 && !found; leadMs *= 4) {
        const Place place = placeBefore(timeMs - leadMs, begin);
        result = mSource->seek(place.position);
        mLastTimeMs = place.timeMs + mStartMs.value_or(0);
        mKnown = {.end = place.position};
        if (result == 0) result = readUpTo(timeMs);
        for (const EntryPoint& entry : mKnown.entryPoints)
            if (entry.timeMs <= timeMs) found = entry;
        if (place.position == begin.position && !found) found = last;
    }
    mKnown = known;
    return result != 0 ? result : enter(*found);
}

// The last place that was found up to that time, or little before it.
FlvDemuxer::Place FlvDemuxer::placeBefore(int64_t timeMs, Place low) {
    constexpr int kMaxTries = 20;
    constexpr int64_t kNearMs = 3000, kNearBytes = 256 * 1024;
    Place high = {mSource->size(), mDurationMs};
    for (int tries = 1; tries <= kMaxTries; ++tries) {
        if (timeMs - low.timeMs <= kNearMs || high.position - low.position <= kNearBytes) break;
        if (!mSource->takesRanges() || Clock::now() > mSeekDeadline) break;
        // In proportion, and at times in the middle, since the bitrate may vary.
        const bool isInMiddle = tries % 3 == 0 || high.timeMs <= timeMs;
        const double part = isInMiddle ? 0.5 : double(timeMs - low.timeMs) / double(high.timeMs - low.timeMs);
        const int64_t position = low.position + std::llround(part * double(high.position - low.position));
        const std::optional<Place> place = placeBehind(position);
        if (place && place->timeMs <= timeMs)
            low = *place;
        else
            high = {position, place ? place->timeMs : high.timeMs};
    }
    return low;
}

// The first tag from there on that tells a time.
std::optional<FlvDemuxer::Place> FlvDemuxer::placeBehind(int64_t position) {
    const int64_t startMs = mStartMs.value_or(0);
    if (mSource->seek(position) != 0) return {};
    if (passDamage(startMs + mDurationMs / 2, mDurationMs / 2 + kLongestGapMs) != kSkipped) return {};
    const PacketPtr packet = makePacket();
    for (uint32_t type = 0; readTag(packet.get(), &type) == kPacket; av_packet_unref(packet.get())) {
        const bool hasTime = (type == kAudioTag || type == kVideoTag) && packet->dts != 0;
        if (hasTime) return Place{packet->pos, packet->dts - startMs};
    }
    return {};
}

}  // namespace com::zq::qxm::player
