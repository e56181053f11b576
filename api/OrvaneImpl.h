// The player behind the interface Orvane. It logs each call, brings it to the player's thread, and hands it
// to one of these:
//
//   PlayPreparation    stream data, and the address of the next open (with PlayUrlBuilder)
//   PlayControl        play, pause, stop and reopen
//   StreamSwitcher     other resolutions and the other line
//   Recovery           errors and retries
//   EngineNotices      what the engine reports (with FirstFrame, StallTracker and SeiLoudness)
//   TraitRelay         SEI and sound from the engine's threads
//   PullControl        messages by which a service moves its viewers
//   Monitors           statistics and other timed checks
//
// Each uses only those before it in the list of members below, and all share the PlayerContext.
#pragma once

#include <mutex>

#include "api/EngineNotices.h"
#include "api/Monitors.h"
#include "api/PlayControl.h"
#include "api/PlayPreparation.h"
#include "api/PlayerContext.h"
#include "api/PullControl.h"
#include "api/Recovery.h"
#include "api/StrategyPort.h"
#include "api/StreamSwitcher.h"
#include "api/TraitRelay.h"
#include "api/include/Orvane.h"

namespace tesselplayer::orvane {

class OrvaneImpl final : public Orvane {
public:
    OrvaneImpl();
    ~OrvaneImpl() override;  // not on the player's thread

    // For the library's own components, and for tests.
    StrategyPort& strategyPort() { return mStrategyPort; }
    PlayerContext& context() { return mPlayer; }

    int32_t getPlayerId() override { return mPlayer.id; }
    bool setConfig(const OrvaneConfiguration& config) override;
    void setObserver(OrvaneObserver* observer) override;
    void setRenderFillMode(const OrvaneFillMode& mode) override;
    void setSurface(void* window) override;
    void setPlayUrl(const char* url) override;
    void setPlayStreamData(const OrvaneStreamData& streamData) override;
    bool play() override;
    void pause() override;
    void stop() override;
    void destroy() override;
    bool setPullControlMessageInfo(const char* message) override;
    int32_t switchResolution(const OrvaneResolution& resolution,
                             const OrvaneResolutionSwitchMethod& method) override;
    void prePlaySwitchRes() override;
    bool isRenderStarted() override { return mPlayer.facts.play.renderStarted; }
    void setPlayerVolume(float volume) override;
    void setMute(bool mute) override;
    bool isMute() override {
        return PlayerContext::globalMute || mPlayer.facts.mute || mPlayer.facts.play.mute;
    }
    void setUrlHostIP(const char* json) override;
    void setProperty(const char* key, const char* value) override;
    void setProperty(const char* key, float value) override;
    void setProperty(const char* key, int64_t value) override;
    void setProperty(const char* key, int32_t value) override;
    int32_t getIntProperty(const char* key, int32_t defaultValue) override;
    float getFloatProperty(const char* key, float defaultValue) override;
    char* getStringProperty(const char* key, const char* defaultValue) override;
    int32_t reservedA() override { return -1; }
    void enableVideoFrameObserver(bool enable, const OrvanePixelFormat& pixelFormat,
                                  const OrvaneVideoBufferType& bufferType) override;
    void enableAudioFrameObserver(bool enable, bool enableRendering,
                                  const OrvaneAudioBufferType& bufferType) override;
    void setRenderRotation(const OrvaneRotation& rotation) override;
    void setRenderMirror(const OrvaneMirror& mirror) override;
    void setEnableSuperResolution(bool enable) override;
    void setLiveEnsure(ILiveEnsurerListener* ensurer) override;
    void setSettingsBundle(ILiveSettingBundle* bundle) override;
    void setNetworkClient(OrvaneNetworkClient* client) override;
    OrvaneSupportResolutionSwitchError isSupportResolutionSwitch(
        const OrvaneResolution& resolution, const OrvaneResolutionSwitchMethod& method) override;
    float getPlayerVolume() override { return mPlayer.facts.volume; }
    const char* reservedB() override { return ""; }
    OrvaneVideoStreamInfo reservedC() override { return {}; }
    void setUsingCellularNetwork(bool usingCellular, int32_t reason, const char* detail) override;
    int32_t switchToCellularNetwork(int32_t reason, const char* detail) override;
    int32_t switchToDefaultNetwork(int32_t reason, const char* detail) override;
    int32_t reservedD() override { return 0; }
    void initVideoEffect(const OrvaneVideoEffectType& type, OrvaneEffectParamsBase* params) override;
    void updateVideoEffect(const OrvaneVideoEffectType& type, OrvaneEffectParamsBase* params) override;
    void enableVideoEffect(const OrvaneVideoEffectType& type, bool enable, const char* reason) override;
    bool isVideoEffectUsed(const OrvaneVideoEffectType& type) override;
    void setSRConfig(const void* config) override;
    void setSharpenConfig(const void* config) override;
    void setAesBoostConfig(const void* config) override;
    void setAppInfoFetcher(IAppInfoFetcher* fetcher) override;
    void updateSVCParams(bool enable, int32_t discardMaxTemporalIdOffset, int32_t discardInterval) override;
    void enableVideoRender(bool enableVideo) override;
    void setVideoCropArea(const OrvaneVideoArea& area, int32_t cropType) override;
    OrvaneVideoArea getVideoCropArea() override { return mPlayer.cropAreas.videoArea(); }
    void addExtraSurface(void* window) override;
    void* createExtraPlayerView(const OrvaneVideoArea& area) override;
    void removeExtraSurface(void* window) override;
    void destroyExtraPlayerView(void* view) override;
    void* currentExtraPlayerViews() override;
    int32_t reservedE() override { return 0; }
    OrvaneStatus getPlayerStatus() override { return mPlayer.facts.status; }
    void prepare(const char* streamData, const OrvaneResolution& resolution, const char* settings) override;
    void setStreamDataInfo(const char* streamData, bool async) override;
    void setStartPlayResolution(const OrvaneResolution& resolution) override;
    void setSwitchTimeShift(int32_t shiftSec) override;
    void addExtraHttpRequestHeadersByUser(const char* json) override;
    void* reservedF() override;
    void startMuteIssueMonitoring(int32_t monitoringDuration) override;
    void stopMuteIssueMonitoring() override;
    void reservedG() override {}

private:
    void init();
    void logComponents();
    void afterInit();
    bool waitForInit();  // before a direct call touches the components; false when they go

    // See PlayerThread for the difference.
    void post(PlayerThread::Work call) { mPlayer.thread.post(std::move(call)); }
    void run(PlayerThread::Work call) { mPlayer.thread.run(std::move(call)); }

    PlayerContext mPlayer{this};
    Monitors mMonitors{mPlayer};
    PlayPreparation mPreparation{mPlayer};
    PlayControl mControl{mPlayer, mPreparation, mMonitors};
    StreamSwitcher mSwitcher{mPlayer, mControl};
    Recovery mRecovery{mPlayer, mControl, mSwitcher};
    EngineNotices mNotices{mPlayer, mControl, mSwitcher, mRecovery, mMonitors};
    TraitRelay mTraits{mPlayer, mNotices};
    PullControl mPullControl{mPlayer, mPreparation, mControl, mSwitcher};
    StrategyPort mStrategyPort{mPlayer, mPreparation.url()};
    std::once_flag mInitDone;
};

}  // namespace tesselplayer::orvane
