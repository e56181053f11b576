// The base of the two nodes at the end of the pipeline, which hand frames to a device.
#pragma once

#include <deque>
#include <mutex>

#include "engine/player/AVClock.h"
#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

// The outlet's thread pulls from its main input pad. Control packs are written from other threads and only
// set the flags below.
class AVOutlet : public AVNode {
public:
    // The codes of endofStream beside errors.
    static constexpr int32_t kEndOfPlay = 0x0FFFFFFF, kEndOfLoop = 0x0F000000;
    enum DeviceState : int32_t { kDeviceClosed, kDeviceOpen };

    AVOutlet(int32_t id, const char* threadName, const NodeContext& context);
    ~AVOutlet() override;

    int32_t open() override;   // reads the options and puts mClock into the panel
    int32_t start() override;  // also tells the base player that the outlet is prepared
    int32_t stop() override;
    int32_t close() override;
    int32_t write(AVBuffer* buffer) override;  // pause, resume and seek; each wakes the thread
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;

    int32_t createPads() override;  // the main input pad

protected:
    // The rest belongs to the outlet's thread.

    // Takes what was read and is no frame. Keeps a parameter and a timed text, reports the end of the stream,
    // releases the rest.
    virtual void checkBuffer(AVBuffer* buffer);
    // Set the state to kEnded first: the player asks both outlets for it.
    void endofStream(int32_t code);

    // Sets mClock; the player's clock follows it.
    void setClockTime(int64_t ptsMs);

    void deliverFrameToHost(AVBuffer* frame);
    // Hands over the timed texts that are due with the frame, and all of them when its time has gone back.
    void deliverTimedPacks(AVBuffer* frame);
    void deliverAllTimedPacks();

    void notifyRenderStall(int64_t stallMs);
    void notifyPtsBack(int64_t differenceMs);
    void notifyLoopEnd();
    void notifyDeviceOpened();  // also stamps mDeviceOpenedTimeMs
    void seekComplete();
    void openDeviceFail();

    bool isAudio() const { return getMediaKind() == kAudio; }

    const plinthkit::RefPtr<AVClock> mClock;
    plinthkit::RefPtr<AVClock> mSyncClock;  // the base player's, from open() on; null without one
    AVBuffer* mParameter = nullptr;         // the stream's format; owned

    // Options, read by open().
    std::atomic<bool> mEnableRenderStall{false};  // the host may change these two later
    std::atomic<int32_t> mRenderStallThresholdMs{0};
    int32_t mPtsBackThresholdMs = 0;
    bool mCheckPtsBack = false;  // a live stream
    bool mSyncedSei = false;

    // Any thread.
    std::atomic<bool> mPauseRequested{false};
    std::atomic<bool> mSeekPending{false};  // seekComplete() is owed at the next frame of mSerial
    std::atomic<int32_t> mDeviceState{kDeviceClosed};
    std::atomic<bool> mDeviceChanged{false};
    // Wall clock.
    std::atomic<int64_t> mDeviceOpenTimeMs{0}, mDeviceOpenedTimeMs{0};
    std::atomic<int64_t> mFirstRenderTimeMs{-1};

private:
    void keepParameter(AVBuffer* parameter);
    void keepTimedPack(AVBuffer* pack);
    void deliverTimedPacksUpTo(int64_t ptsMs);
    void computeSeiDelay(AVBuffer& pack);
    void dropStreamState();
    const char* streamName() const { return isAudio() ? "audio" : "video"; }
    uint32_t clockKey() const { return isAudio() ? key::kAudioClock : key::kVideoClock; }

    std::deque<AVBuffer*> mTimedPacks;
    int64_t mTimedPackBytes = 0;
    int64_t mLastDeliveredPts = -1;
    std::atomic<int64_t> mFirstSeiDelay{0}, mCurrentSeiDelay{0};
    std::atomic<int64_t> mSeekRenderedTimeMs{0};
};

}  // namespace com::zq::qxm::player
