// A second view of a player for modules outside the pipeline: its options under keys of the holder's own, a
// few facts that the nodes report, and its events. Any thread may call. Nodes find it through the panel.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/player/AVClock.h"
#include "platform/mutex.h"
#include "runtime/engine/AVValue.h"

namespace com::zq::qxm::player {

class AVInteractionPanel;

class IPlayer {
public:
    struct Listener {
        virtual ~Listener() = default;
        // On the thread that sends the event.
        virtual void onEvent(IPlayer* player, int32_t event, int64_t value1, int64_t value2, void* pointer1,
                             void* pointer2) = 0;
    };

    virtual ~IPlayer() = default;
    virtual int32_t getIntValue(int32_t key, int32_t defaultValue) = 0;
    virtual float getFloatValue(int32_t key, float defaultValue) = 0;
    virtual int64_t getInt64Value(int32_t key, int64_t defaultValue) = 0;
    virtual std::string getStringValue(int32_t key) = 0;
    virtual int getValue(int32_t key, void* out, size_t size) = 0;
    virtual int setValue(int32_t key, void* data, size_t size) = 0;
    virtual void* getPtrValue(int32_t key) = 0;
    virtual int setIntValue(int32_t key, int32_t value) = 0;
    virtual int setInt64Value(int32_t key, int64_t value) = 0;
    virtual void setListener(Listener* listener) = 0;  // not owned
};

class AVPlayerHolder final : public IPlayer {
public:
    enum Event : int32_t {
        kPrepare = 1,
        kPlay = 2,
        kPause = 3,
        kSeek = 4,          // the position, or -1
        kSwitchStream = 5,  // bitrate, stream type
        kBufferingStart = 6,
        kBufferingEnd = 7,
        kStop = 8,
        kClose = 9,
        kPrepared = 12,
        kRenderStart = 13,
        kVideoCodec = 14,  // the CodecId
        kSeekRefused = 15,
        kSpeed = 16,  // pointer1: the float that the host asks for
        kDecoderBufferingStart = 17,
        kDecoderBufferingEnd = 18,
        kFirstAVSync = 19,
        kStreamSwitched = 20,
        kRadioMode = 21,
    };
    enum PlaybackState : int32_t {
        kIdle = 0,
        kPreparing = 1,
        kBuffering = 3,
        kPlaying = 4,
        kSeeking = 5,
        kPaused = 6,
        kCompleted = 7,
        kFailed = 8,
        kSwitching = 9,
    };
    // The keys that the holder answers itself; its others stand for options of the player.
    enum Key : int32_t {
        kClockTime = 2,
        kFrameRate = 3,
        kPlaybackState = 4,
        kVideoBitrate = 5,
        kAudioBitrate = 6,
        kMaxVideoCacheSeconds = 7,
        kMaxAudioCacheSeconds = 8,
        kIsFileProtocol = 9,
        kPlayerMetric = 114,
        kIsRadioAudio = 189,
        kUserSpeed = 1001,
        kCachedVideoMs = 2001,
        kCachedAudioMs = 2002,
        kFirstVideoStat = 2003,
        kFirstAudioStat = 2004,
        kSecondVideoStat = 2005,
        kSecondAudioStat = 2006,
        kFormatName = 3001,
        kMediaId = 3002,
        kHostObject = 4001,
        kExtension = 4002,  // an Extension for the whole process; can be set once
    };
    struct Extension {
        virtual ~Extension() = default;
        virtual void* query(int32_t a, int32_t b, void* pointer) = 0;
    };

    // The player owns the panel, which owns the holder.
    AVPlayerHolder(AVValue& player, AVInteractionPanel& panel);
    ~AVPlayerHolder() override;

    int32_t getIntValue(int32_t key, int32_t defaultValue) override;
    float getFloatValue(int32_t key, float defaultValue) override;
    int64_t getInt64Value(int32_t key, int64_t defaultValue) override;
    std::string getStringValue(int32_t key) override;
    int getValue(int32_t key, void* out, size_t size) override;
    int setValue(int32_t key, void* data, size_t size) override;
    void* getPtrValue(int32_t key) override;
    int setIntValue(int32_t key, int32_t value) override;
    int setInt64Value(int32_t key, int64_t value) override;
    void setListener(Listener* listener) override { mListener = listener; }

    // What the player and its nodes report. Streams above 2 are ignored.
    void setMediaId(std::string_view id, bool onlyWhenChanged);  // forgets the facts of the media before
    void setMaxCacheDurationSecs(int32_t stream, int32_t seconds);
    void setVideoFrameRate(float rate);
    void setBitrate(int32_t stream, int32_t bitrate);
    void setSpeed(float speed);
    void setFormat(const char* name);
    void updatePlaybackState(PlaybackState state);
    void setProtocolType(bool isFile);
    void setStreamStats(int32_t stream, int64_t first, int64_t second);
    void setMasterClock(plinthkit::RefPtr<AVClock> clock);
    void sendEvent(Event event, int64_t value1 = 0, int64_t value2 = 0, void* pointer1 = nullptr,
                   void* pointer2 = nullptr);
    static void* callExtension(int32_t a, int32_t b, void* pointer);

private:
    struct StreamFacts {
        int32_t maxCacheSeconds = 0;
        int32_t bitrate = 0;
        int64_t firstStat = 0, secondStat = 0;
    };
    struct MediaFacts {
        plinthkit::RefPtr<AVClock> masterClock;
        std::array<StreamFacts, 3> streams;
        float speed = 1;
        float frameRate = 0;
        PlaybackState state = kIdle;
        bool isFile = false;
    };

    MediaFacts facts() const;
    template <class Edit>
    void editStream(int32_t stream, Edit edit);

    AVValue& mPlayer;
    AVInteractionPanel& mPanel;
    std::atomic<Listener*> mListener{nullptr};

    mutable platform::Mutex mMutex;  // guards the members below
    std::string mMediaId, mFormatName;
    MediaFacts mFacts;
};

}  // namespace com::zq::qxm::player
