// The voice of a host that plays the sound itself: it gets each frame at the time at which it is due.
#pragma once

#include "engine/audio/voice/AVDummyVoice.h"
#include "engine/player/PlayerTraits.h"

namespace com::zq::qxm::player {

class AVHostVoice final : public AVDummyVoice {
public:
    AVHostVoice(AVValue* outlet, plinthkit::RefPtr<AudioVoiceInterface> host)
        : AVDummyVoice(outlet, Pacing::kAlways), mHost(std::move(host)) {}

    int32_t open() override;
    int32_t close() override;
    int32_t start() override;
    int32_t stop() override;

private:
    int32_t writeFrame(AVBuffer& frame) override;
    void onSerialChanged() override;

    const plinthkit::RefPtr<AudioVoiceInterface> mHost;
    std::atomic<bool> mHostIsOpen{false}, mHostIsPaused{false};
};

}  // namespace com::zq::qxm::player
