// The voice that plays through a sound device.
#pragma once

#include <list>
#include <mutex>
#include <vector>

#include "engine/audio/voice/AVVoice.h"
#include "engine/audio/voice/SDLAudioManager.h"
#include "platform/mutex.h"

namespace com::zq::qxm::player {

// The writer copies each frame into a block and waits while enough are queued; the device's thread mixes the
// blocks into its buffer and hands them back.
class SDL2Voice final : public AVVoice, private SDLAudioDevice::Source {
public:
    explicit SDL2Voice(AVValue* outlet);
    ~SDL2Voice() override;

    int32_t open() override;
    int32_t close() override;
    int32_t start() override;
    int32_t stop() override;
    int32_t forceWrite(AVBuffer& frame) override;

    int setIntValue(uint32_t key, int32_t value) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;

    int32_t getDelay() override;
    int32_t getLatency() override;  // with what the device holds

private:
    struct Block {
        std::vector<uint8_t> data;  // interleaved
        size_t offset = 0;          // bytes played
        int32_t serial = 0;
        int64_t pts = 0;
    };

    int32_t writeFrame(AVBuffer& frame) override;
    void onSerialChanged() override;

    int32_t stopWithDeviceLock();
    void allocateBlocks();
    int32_t blocksFor(int32_t durationMs) const;
    int32_t getQueueIsEmpty();
    int32_t getDeviceDelay();
    bool isDeviceLost();
    void mixInto(std::span<uint8_t> stream, int64_t heardAtNs) override;
    void onDeviceLost() override;

    bool hasRoom_l() const;
    void fillBlock_l(AVBuffer& frame);
    void recycleOldest_l();
    int64_t durationNs(size_t bytes) const;

    // Set by open().
    SDL_AudioFormat mDeviceFormat = 0;
    size_t mDeviceBufferBytes = 0;
    size_t mRequiredBlocks = 1;

    std::atomic<int32_t> mGaps{0};  // see key::kSoundGaps

    platform::Mutex mDeviceMutex;  // guards mDevice and orders starts and stops; never taken by its thread
    SDLAudioManager::Device mDevice;

    platform::Mutex mMutex;  // guards the members below; never held during a call to the device
    platform::Condition mRoomChanged;
    std::list<Block> mFilledBlocks, mFreeBlocks;
    size_t mBlockNum = 0;
    size_t mQueuedBytes = 0;
    int64_t mDeviceDelayNs = 0;  // see key::kDeviceDelay; an estimate before the first buffer
    int64_t mHeardUntilNs = 0;   // the last buffer; 0 before the first one
    bool mIsDeviceLost = false;
    bool mRanDry = true;  // the last buffer ended in silence
    int mVolume = 0;      // of the last sample, in SDL's steps
};

}  // namespace com::zq::qxm::player
