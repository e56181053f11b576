// A voice is where the audio outlet's frames end: a sound device, or something that only keeps its time.
#pragma once

#include <atomic>

#include "engine/audio/AudioFormat.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

// The owner is the outlet, from which open() reads format, volume and mute state. Frames come from the
// outlet's thread; packs, settings and queries from any.
class AVVoice : public AVSource {
public:
    // What write() answers for a frame. A frame is taken whole or not at all.
    enum WriteResult : int32_t {
        kFailed = -1,
        kDone = 0,
        kAgain = 4,     // the voice is stopped: write the frame again when it runs
        kTimedOut = 6,  // the device takes nothing: forceWrite() can make room
        kKept = 19,     // the voice owns the frame now
    };
    enum FadeMode : int32_t { kNoFade = 0, kFadeIn = 1 };

    AVVoice(int32_t kind, AVValue* outlet) : AVSource(kind, kVoice, -1, outlet) {}

    int32_t open() override;  // leaves the state as it is
    int32_t start() override;
    // Pause and resume packs stop and start the voice. The caller keeps the buffer unless the answer is
    // kKept.
    int32_t write(AVBuffer* buffer) override;
    // Queues the frame in place of the oldest one.
    virtual int32_t forceWrite(AVBuffer& /*frame*/) { return kFailed; }

    int setIntValue(uint32_t key, int32_t value) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int getFloatValue(uint32_t key, void* out, size_t size) override;

    void setVolume(float left, float right);
    float getVolume() const { return 100; }
    int32_t setIsMute(int32_t mute);  // -1 when nothing changes
    void updateVolumeFadeMode(int32_t mode);

    virtual int32_t getDelay() { return 0; }  // ms of audio that wait in the voice
    // How long it takes until the end of what has been written is heard, in ms; negative when unknown.
    virtual int32_t getLatency() { return getDelay(); }

protected:
    virtual int32_t writeFrame(AVBuffer& frame) = 0;  // while started
    virtual void onSerialChanged() {}

    bool isStarted() const { return getState() == kStarted; }
    float gain() const;  // 0 to 1, with the mute state

    AudioFormat mFormat;
    std::atomic<int32_t> mFrameSampleNB{0};
    std::atomic<int32_t> mSerial{-1};  // frames of other serials aren't played

private:
    void setSerial(int32_t serial);

    std::atomic<int32_t> mMute{0};
    std::atomic<float> mLeftVolume{-1}, mRightVolume{-1};  // negative: never set
};

}  // namespace com::zq::qxm::player
