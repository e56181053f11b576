// Brings what the engine hands out on its own threads (SEI, the times of frames, sound) to the player's
// thread, and there to the host and the reports.
#pragma once

#include <cstdint>
#include <string>

#include "api/EngineNotices.h"
#include "api/PlayerContext.h"

namespace tesselplayer::orvane {

// The public operations are for the player's thread. What a stopped engine has left on the way is dropped.
class TraitRelay final : private module::TesselLiveTraitCallback, private module::TesselVoiceTraitCallback {
public:
    TraitRelay(PlayerContext& player, EngineNotices& notices) : mPlayer(player), mNotices(notices) {}

    void openLiveTrait();
    void enableAudioFrameObserver(bool enable, bool enableRendering, OrvaneAudioBufferType bufferType);
    void setNativeAudioProcessor(const TesselNativeAudioProcessor* processor);  // takes the observer's place

private:
    void onSeiImmediately(int32_t size, const char* content) override;
    void onPacketDidReceive(int32_t mediaType, int64_t dts, int64_t pts, const std::string& info) override;
    void onFrameWillRender(int32_t mediaType, int64_t dts, int64_t pts, const std::string& info) override;
    void onSeiDataParsed(int64_t pts, int64_t type, const std::string& content) override;
    void onReceiveBinarySei(const uint8_t* data, int32_t size) override;
    int32_t onAudioOpen(const module::AudioMediaInfo& info) override;
    int32_t onAudioWrite(module::AudioFrameInfo&& frame) override;
    void onAudioClose() override;

    void reportRenderMetaInfo(int32_t mediaType, int64_t pts, const std::string& info);
    void deliverAudio(const module::AudioFrameInfo& frame);
    void changeVoiceTrait(module::TesselTraitType type);
    void postAudio(PlayerThread::Work work);

    PlayerContext& mPlayer;
    EngineNotices& mNotices;
    module::TesselTraitType mVoiceTraitType = module::TesselTraitType::kUnknown;  // none is open
    module::AudioMediaInfo mAudioDeviceFormat;
    OrvaneAudioBufferType mAudioFrameBufferType = OrvaneAudioBufferTypeUnknown;
    const TesselNativeAudioProcessor* mNativeAudioProcessor = nullptr;
};

}  // namespace tesselplayer::orvane
