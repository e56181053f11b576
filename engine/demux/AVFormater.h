// The first node of the pipeline. Its thread opens the player's address and keeps a cache of packets for each
// track, which the decoders read.
#pragma once

#include "engine/demux/BufferRecycler.h"
#include "engine/demux/ByteReader.h"
#include "engine/demux/Demuxer.h"
#include "engine/demux/FormaterTrack.h"
#include "engine/demux/NetworkReporter.h"
#include "engine/demux/StreamInfo.h"
#include "engine/demux/Timeline.h"
#include "engine/demux/TrackPresence.h"
#include "engine/player/AVNode.h"
#include "runtime/engine/FFPktBuffer.h"

namespace com::zq::qxm::player {

// It is prepared when media has come and the announced tracks are known, and reports so again whenever
// another track begins. It never reconnects: a failure before it is prepared goes to the player, a later one
// travels behind the cached packets in each track's end pack. Its state is kEnded from then on, until a seek.
class AVFormater final : public AVNode {
public:
    explicit AVFormater(const NodeContext& context);

    int32_t createPads() override;
    int32_t linkTargetResponder(const Strong<AVStreamResponder>& player) override;

    int32_t start() override;
    int32_t stop() override;
    int process() override;

    int32_t read(AVBuffer** out, uint32_t key) override;
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) override;
    // Refuses a seek in a live stream, and a switch of streams.
    int32_t write(AVBuffer* buffer) override;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int setIntValue(uint32_t key, int32_t value) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;  // a text lasts until the calling thread asks for the next

private:
    struct Seek {
        int64_t timeMs;
        int32_t serial;
    };

    // What the thread needs for one run.
    struct Run {
        std::unique_ptr<Demuxer> demuxer;
        std::optional<Timeline> timeline;
        TrackPresence presence;
        int32_t serial = 0;
        bool dropsCorrupt = false, dropsRollback = false;
        int64_t jumpMs = 0;
        int32_t lastKind = -1;
        bool hasJumped = false, isApart = false;  // the time stamps
        bool awaitsSeek = false;                  // the last one broke off for a newer one
        int32_t reportedConfigurations = 0;
    };

    void interrupt() override;

    InputContext makeInputContext(const std::string& url);
    void limitOpening(std::chrono::milliseconds atLeast);
    void beginReading(Run& run);
    void readUntilStopped(Run& run);
    int32_t readPacket(Run& run);
    void reportConfiguration(Run& run, Bytes configuration);
    bool admit(Run& run, AVPacket* packet);
    void noteJump(Run& run, const FormaterTrack& track, int64_t dts);
    void compareTracks(Run& run, const FormaterTrack& track, int64_t dts);
    bool dropsLateVideo(Run& run);
    bool knowsTracks(const Demuxer& demuxer) const;
    void becomePrepared(Run& run);
    void takeOn(FormaterTrack& track);
    void describe(const FormaterTrack& track);
    void reportPrepared();
    void endStreams(Run& run, int32_t code);
    void seek(Run& run, const Seek& request);
    void beginSeek();
    bool endSeek();
    void fail(int32_t code);

    int32_t requestSeek(AVBuffer& pack);
    void breakSeekOff();
    std::optional<Seek> takeSeek();
    int32_t afterRead(int32_t result, AVBuffer* buffer);

    bool isFull() const;
    bool hasTrack(int32_t kind) const;
    int64_t cachedMs() const;
    int64_t reachedPts() const;
    FormaterTrack& trackOf(uint32_t key) { return keyStream(key) == kAudio ? mAudio : mVideo; }

    const Strong<BufferRecycler<FFPktBuffer>> mPackets = makeStrong<BufferRecycler<FFPktBuffer>>();
    // Set from the first sign of a stop until the next start, and by itself when a server that has answered
    // brings nothing to play.
    platform::Interrupter mInterrupter;
    NetworkReporter mReporter;
    FormaterTrack mVideo{kVideo}, mAudio{kAudio};
    int32_t mNextSegment = 0;  // of a playlist, after the one that is read

    StreamInfo mStreamInfo;
    std::atomic<bool> mIsPrepared = false, mIsSeekable = false;
    std::atomic<bool> mIsRadioMode = false;
    std::atomic<bool> mAwaitsRoom = false;
    std::atomic<bool> mTimesAgree = true;
    std::atomic<int64_t> mMaxCachedMs = 0;

    // Figures for the player. The size and the sound's format are what the nodes below have found.
    std::atomic<int32_t> mDisplayWidth = 0, mDisplayHeight = 0, mSampleRate = 0, mChannels = 0;
    std::atomic<int32_t> mRotation = 0;
    std::atomic<int64_t> mBytesDemuxed = 0, mBytesPlayed = 0;
    std::atomic<int64_t> mOpenBeginTime = 0, mOpenedTime = 0, mTracksKnownTime = 0;
    std::atomic<int64_t> mSeekBegunTime = 0, mSeekDoneTime = 0, mSeekFirstPacketTime = 0;

    std::mutex mMutex;  // guards the members below
    std::optional<Seek> mSeek;
    bool mIsSeeking = false, mIsSeekOutdated = false;
    std::string mMetaData;
};

}  // namespace com::zq::qxm::player
