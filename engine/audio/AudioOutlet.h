// The last node of the audio branch: its thread writes frames to a voice, at the pace at which the voice
// takes them, and sets the clock that the rest of the player follows.
//
// AudioOutlet.cpp has what other threads call, AudioOutletThread.cpp the way of a frame.
#pragma once

#include "engine/audio/SyncMonitor.h"
#include "engine/audio/outlet/AudioClockDriver.h"
#include "engine/audio/outlet/AudioDropPolicy.h"
#include "engine/audio/outlet/AudioMeters.h"
#include "engine/audio/outlet/VoiceHolder.h"
#include "engine/player/AVOutlet.h"
#include "engine/player/StallCounter.h"
#include "runtime/engine/StreamBufferList.h"

namespace com::zq::qxm::player {

// Without a sound device the outlet reports that once and plays on in silence, trying again every few
// seconds; with option::kBoundedVoiceRetry it insists on the device instead.
class AudioOutlet final : public AVOutlet {
public:
    explicit AudioOutlet(const NodeContext& context);

    int32_t createPads() override;
    int32_t open() override;
    int32_t stop() override;
    int process() override;

    int32_t write(AVBuffer* buffer) override;                   // control packs
    int32_t dataPushed(const Pad&, AVBuffer* buffer) override;  // takes the buffer, ahead of what it pulls

    void setVolume(float left, float right) { mVoices.setVolume(left, right); }
    float getVolume() const;

    int setIntValue(uint32_t key, int32_t value) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;

private:
    struct StreamFormat {
        AudioFormat samples;
        int32_t frameSamples = 0;
        int64_t durationMs = 0;
    };

    void interrupt() override;
    void writeToVoice(int32_t packCode);
    void writeUpstream(int32_t packCode);
    int32_t askVoice(uint32_t key, int32_t defaultValue);
    StreamFormat format() const;
    bool isCurrent(int32_t serial) const { return isRunning() && serial == mSerial; }

    // The outlet's thread, as all operations below. Those that take a buffer's pointer end its use.
    AVBuffer* getNextFrame();
    void checkBuffer(AVBuffer* buffer) override;
    void checkEnd(AVBuffer* pack);
    void render(AVBuffer* frame);

    void setFormat(AVBuffer& source);
    void keepDeviceOpen();
    void testDevice();
    void onDeviceOpen();
    bool insistOnDevice();
    void closeDevice(bool force = false);

    bool admit(AVBuffer& frame, int32_t serial);
    void waitForSeekPack(int32_t serial);
    void waitForVideo();
    void waitForStartPlaySync();
    void checkLoopEnd(int64_t ptsMs);
    void checkRenderStall(const WrittenFrame& frame);
    void updateAndNotifyStall();
    void announce(AVBuffer& frame, int64_t ptsMs);

    // The voice's last answer.
    int32_t writeFrame(AVBuffer& frame, const WrittenFrame& written, int32_t serial);
    int32_t replaceOldest(AVBuffer& frame, AVVoice& voice);
    void onFrameWritten(const WrittenFrame& written, AVVoice& voice, int32_t serial);
    void onWriteFailed(const WrittenFrame& written);

    void pausing(int32_t serial);
    void playOut(int64_t durationMs);

    VoiceHolder mVoices;
    AudioClockDriver mClockDriver;
    AudioDropPolicy mDropPolicy;
    AudioMeters mMeters;
    SyncMonitor mSyncMonitor;
    StallCounter mRenderStallCounter;
    StreamBufferList mPushedBuffers;
    // The outlet's thread pauses the voice, not the one that asks for the pause.
    const bool mVoiceOperationOpt;

    // From one start to the next stop; the thread's own.
    struct Run {
        int32_t serial = -1;         // of the last frame
        int64_t deviceRetryMs = 0;   // when the device is tried again
        int64_t missingAudioMs = 0;  // of the least that a stream is to last
        bool isPastLoopEnd = false;  // nothing is played until the player's seek
        bool hasWaitedForStart = false;
        bool hasReportedNoDevice = false;
        // When the voice has played what it has got, by watchedMs(); none before the first frame.
        std::optional<int64_t> playedAtMs = {};
    } mRun;

    std::atomic<bool> mReading{false};
    std::atomic<int32_t> mStreamType, mSessionId{-1};
    std::atomic<int32_t> mWriteFailCount{0};
    std::atomic<int64_t> mFirstPts{-1}, mLastPts{-1};
    std::atomic<int64_t> mLastRenderTimeMs{-1};  // wall clock

    mutable std::mutex mFormatMutex;  // held to change mFormat, and by other threads to read it
    StreamFormat mFormat;
};

}  // namespace com::zq::qxm::player
