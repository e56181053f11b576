// Everything about a player's picture: its window, the frames that the host takes, its effects.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "api/include/OrvaneTypes.h"
#include "report/TesselEffectSource.h"

namespace tesselplayer::orvane {
class OrvaneEffectParamsBase;
class OrvaneObserver;
}  // namespace tesselplayer::orvane

namespace tesselplayer::module {

class TesselMediaPlayer;
class TesselPlayerConfig;

// Belongs to the player's thread; the const operations are for any thread. So is setWindow, if the owner
// keeps it apart from the other operations and from the media player's start and stop.
class TesselVideoRender final : public TesselEffectSource {
public:
    explicit TesselVideoRender(TesselPlayerConfig* config);  // the configuration owns it
    ~TesselVideoRender();  // waits for a frame that the observer has in hand
    TesselVideoRender(const TesselVideoRender&) = delete;
    TesselVideoRender& operator=(const TesselVideoRender&) = delete;

    int32_t getInstanceId() const { return mInstanceId; }
    void updatePlayer(std::shared_ptr<TesselMediaPlayer> player);  // the current one, at every change

    // An X11 window id; null means none. Nothing is drawn into the previous one once this returns.
    void setWindow(void* nativeWindow);
    // The observer gets the frames in place of the window, at once and on an engine thread.
    // They come as RGBA32 in a ByteBuffer or ByteArray; other wishes are refused and change nothing.
    void enableVideoFrameObserver(std::shared_ptr<orvane::OrvaneObserver> observer, bool enable,
                                  orvane::OrvanePixelFormat pixelFormat,
                                  orvane::OrvaneVideoBufferType bufferType);
    // The host's window shows the player to which the host has turned last, at this time of
    // TesselTime::nowNs(). 0 tells that it has turned away, as it has where the observer gets the frames.
    void setTurnedTo(int64_t timeNs);
    // Before every start of the media player: gives it the observer's or else the host's window. False when
    // there is neither.
    bool prepareWindow();

    void onPrepared();
    void onPlay();
    void onFirstFrame();
    void onVideoSizeChanged(int32_t width, int32_t height);
    void onStop(bool callByUser);  // no frame sets out for the observer after the host's stop

    // Only the panorama's parameters are kept; the other effects are accepted and do nothing.
    using EffectParams = std::unique_ptr<orvane::OrvaneEffectParamsBase>;
    void initVideoEffect(orvane::OrvaneVideoEffectType type, EffectParams params);
    void updateVideoEffect(orvane::OrvaneVideoEffectType type, EffectParams params);
    void enableVideoEffect(orvane::OrvaneVideoEffectType type, bool enable, const std::string& reason);
    bool isVideoEffectUsed(orvane::OrvaneVideoEffectType type) const;

    void fillEffectNotUseReason(base::TesselJSONObject& event) const override;
    void fillEffectConfigInfo(base::TesselJSONObject& event) const override;
    void fillSuperResolutionSize(base::TesselJSONObject& event) const override;

private:
    struct Windows;  // keeps the engine's headers out of this one

    const int32_t mInstanceId;
    TesselPlayerConfig* const mConfig;
    const std::unique_ptr<Windows> mWindows;
    std::shared_ptr<TesselMediaPlayer> mPlayer;
    std::atomic<int32_t> mVideoWidth = 0;
    std::atomic<int32_t> mVideoHeight = 0;
};

}  // namespace tesselplayer::module
