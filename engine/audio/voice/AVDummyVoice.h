// A voice that plays nothing, but can take as long over it as a device would.
#pragma once

#include "engine/audio/voice/AVVoice.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSleep.h"

namespace com::zq::qxm::player {

class AVDummyVoice : public AVVoice {
public:
    enum class Pacing { kByOption, kAlways };

    explicit AVDummyVoice(AVValue* outlet, Pacing pacing = Pacing::kByOption)
        : AVVoice(node::kDummyVoice, outlet), mPacing(pacing) {}

    int32_t stop() override;
    int32_t close() override;

    int32_t getLatency() override;  // unknown while it makes up for a delay

    // The writer has been kept from writing, and it wasn't for want of frames: no time is to be lost.
    void excuseDelay() { mIsExcused = true; }
    // The next frame is due then, even if that is past. From the writer's thread.
    void beginAt(int64_t timeNs);

protected:
    // Returns when the frame would have been heard, or when the voice stops.
    int32_t writeFrame(AVBuffer& frame) override;

private:
    const Pacing mPacing;
    utils::AVSleep mSleep;
    std::atomic<bool> mInterrupted{true};
    std::atomic<bool> mIsBehind{false};
    // The writer's own.
    int64_t mDeadlineNs = 0;  // when the last frame ended
    bool mIsExcused = false;
};

}  // namespace com::zq::qxm::player
