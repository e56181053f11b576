// Reads FLV tag by tag, without probing: H.264, H.265 (codec id 12 and the extended header) and H.266.
#pragma once

#include <chrono>

#include "engine/demux/ByteReader.h"
#include "engine/demux/Demuxer.h"
#include "engine/demux/FlvMetaData.h"
#include "engine/demux/NalUnits.h"

struct AVBufferPool;

namespace com::zq::qxm::player {

// Memory for packets, in sizes that double. Packets may outlive it.
class PacketMemory {
public:
    PacketMemory() = default;
    ~PacketMemory();
    PacketMemory(const PacketMemory&) = delete;
    PacketMemory& operator=(const PacketMemory&) = delete;

    bool allocate(AVPacket* packet, uint32_t size);  // a size of at most 24 bits

private:
    void giveUpPools();

    std::array<AVBufferPool*, 26> mPools = {};  // by the logarithm of the size
    size_t mBytesSinceNew = 0;
};

class FlvDemuxer final : public Demuxer {
public:
    explicit FlvDemuxer(std::unique_ptr<ByteSource> source) : mSource(std::move(source)) {}

    int32_t open();
    int32_t read(AVPacket* packet) override;
    int32_t seek(int64_t timeMs) override;
    bool isSeekable() const override { return mSource->isSeekable() && mDurationMs > 0; }
    bool hasLength() const override { return mSource->isSeekable(); }

private:
    using Clock = std::chrono::steady_clock;

    // A place where play can begin. Files bring no index that could be trusted, so it grows while reading.
    struct EntryPoint {
        int64_t position, timeMs;
        bool isPicture;
        std::shared_ptr<const Formats> formats;
    };
    // What has been read without a gap.
    struct Stretch {
        int64_t end = 0;
        std::vector<EntryPoint> entryPoints = {};
        size_t entryPointBytes = 0;  // at most
        int64_t entryPointDistanceMs = 500;
        std::optional<int64_t> lastPictureMs = {};
    };
    struct Place {
        int64_t position, timeMs;  // of a tag
    };

    // Besides a Result or an error, these answer kSkipped.
    static constexpr int32_t kSkipped = 3;
    int32_t readTag(AVPacket* packet, uint32_t* type);
    int32_t passDamage(int64_t nearMs, int64_t withinMs);
    int32_t parseVideo(AVPacket* packet);
    int32_t parseAudio(AVPacket* packet);
    int32_t parseScript(Bytes tag);
    bool takeParameterSets(int32_t codecId, Bytes packet, bool isNewTrack);
    int32_t configureAudio(TrackFormat format, Bytes configuration);
    bool learnAudioFormat(TrackFormat told, const AVPacket& sound, Bytes frame);
    bool isUnconfigured(const AVPacket& sound);
    int32_t setVideoFormat(int32_t codecId, Bytes configuration);
    int32_t setFormat(int32_t kind, TrackFormat format);
    void applyFormat(int32_t kind, TrackFormat format);

    int64_t unwrap(uint32_t timestamp);
    void noteEntryPoint(const AVPacket& packet);
    void thinEntryPoints();
    int32_t readUpTo(int64_t timeMs);
    void restoreState(const EntryPoint& entry);
    int32_t enter(const EntryPoint& entry);
    int32_t jump(int64_t timeMs);
    Place placeBefore(int64_t timeMs, Place low);
    std::optional<Place> placeBehind(int64_t position);

    const std::unique_ptr<ByteSource> mSource;
    PacketMemory mMemory;
    FlvMetaData mAnnounced;
    std::optional<NalFraming> mFraming;        // of the video format
    std::optional<int64_t> mLastTimeMs;        // as the stream has it
    std::optional<int64_t> mStartMs;           // is taken off all times
    std::vector<uint8_t> mParameterSets;       // that wait for their picture
    uint32_t mSoundFlags = 0;                  // of the last tag
    int mKeyFrames = 0;                        // so far
    std::optional<int64_t> mFirstBareSoundMs;  // of AAC without a configuration
    Stretch mKnown;                            // from the file's beginning
    Clock::time_point mSeekDeadline;
};

}  // namespace com::zq::qxm::player
