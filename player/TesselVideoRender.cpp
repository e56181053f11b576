#include "player/TesselVideoRender.h"

#include <utility>

#include "api/common/OrvaneNames.h"
#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "player/TesselMediaPlayer.h"
#include "player/TesselPlayerConfig.h"
#include "player/TesselXRController.h"
#include "player/WinCallbackRender.h"

namespace tesselplayer::module {

using namespace orvane;
using nimbrel::qxplayer::QxWindowClient;

struct TesselVideoRender::Windows {
    void retireFrameWindow() {
        if (auto* render = std::exchange(frames, nullptr)) render->setReceiver(nullptr);
    }

    QxWindowClient host;
    std::shared_ptr<const WinCallbackRender::Receiver> receiver;  // null unless the host wants the frames
    // One for all plays: the observer may still have a picture of the last in hand, and gets one at a time.
    WinCallbackRender frameWindow;
    WinCallbackRender* frames = nullptr;  // that one, while it is in use in place of the host's
};

TesselVideoRender::TesselVideoRender(TesselPlayerConfig* config)
    : mInstanceId(base::nextInstanceId()), mConfig(config), mWindows(std::make_unique<Windows>()) {
    TESSEL_LOGI(mInstanceId, "TesselVideoRender(%p)", static_cast<void*>(this));
}

TesselVideoRender::~TesselVideoRender() = default;

void TesselVideoRender::updatePlayer(std::shared_ptr<TesselMediaPlayer> player) {
    TESSEL_LOGD(mInstanceId, "player: %p", base::logId(player ? player->getInstanceId() : 0));
    mPlayer = std::move(player);
}

void TesselVideoRender::setWindow(void* nativeWindow) {
    TESSEL_LOGI(mInstanceId, "setWindow");
    // The engine asks the window for its size whenever it draws.
    const QxWindowClient window =
        nativeWindow ? nimbrel::qxplayer::QxWindowFactory::fromWin32Window(nativeWindow, 0, 0)
                     : QxWindowClient();
    // The engine would keep the first client of a window, and only that one can end its drawing.
    if (window == mWindows->host) return;
    // The host may be about to destroy the old one, and a stopped engine may still have it.
    std::exchange(mWindows->host, window).unbindPlayer();
    if (mPlayer && !mWindows->frames) mPlayer->setWindow(window);
}

void TesselVideoRender::enableVideoFrameObserver(std::shared_ptr<OrvaneObserver> observer, bool enable,
                                                 OrvanePixelFormat pixelFormat,
                                                 OrvaneVideoBufferType bufferType) {
    TESSEL_LOGI(mInstanceId, "enableVideoFrameObserver, enable %d, pixelFormat %d, bufferType, %d", enable,
                pixelFormat, bufferType);
    if (enable && pixelFormat != OrvanePixelFormatRGBA32) {
        TESSEL_LOGW(mInstanceId, "input pixelFormat mismatch(%s)!, only support OrvanePixelFormatRGBA32",
                    pixelFormatName(pixelFormat));
        return;
    }
    if (enable && bufferType != OrvaneVideoBufferTypeByteBuffer &&
        bufferType != OrvaneVideoBufferTypeByteArray) {
        TESSEL_LOGW(
            mInstanceId,
            "input bufferType mismatch(%s), only support OrvaneVideoBufferTypeByteBuffer and ByteArray",
            videoBufferTypeName(bufferType));
        return;
    }
    mWindows->receiver.reset();
    if (enable && observer)
        mWindows->receiver = std::make_shared<const WinCallbackRender::Receiver>(
            WinCallbackRender::Receiver{std::move(observer), bufferType});
    prepareWindow();
}

void TesselVideoRender::setTurnedTo(int64_t timeNs) {
    mWindows->host.setTurnedTo(mWindows->receiver ? 0 : timeNs);
}

bool TesselVideoRender::prepareWindow() {
    Windows& windows = *mWindows;
    if (!windows.receiver) {
        windows.retireFrameWindow();
    } else {
        windows.frames = &windows.frameWindow;
        windows.frames->setReceiver(windows.receiver);
    }
    const QxWindowClient& window = windows.frames ? windows.frames->getWindowClient() : windows.host;
    if (mPlayer) mPlayer->setWindow(window);
    return window.isValid();
}

void TesselVideoRender::onPrepared() { TESSEL_LOGI(mInstanceId, "onPrepared"); }
void TesselVideoRender::onPlay() { TESSEL_LOGI(mInstanceId, "onPlay"); }
void TesselVideoRender::onFirstFrame() { TESSEL_LOGI(mInstanceId, "onFirstFrame"); }

void TesselVideoRender::onVideoSizeChanged(int32_t width, int32_t height) {
    TESSEL_LOGI(mInstanceId, "width: %d, height: %d", width, height);
    mVideoWidth = width;
    mVideoHeight = height;
}

void TesselVideoRender::onStop(bool callByUser) {
    TESSEL_LOGI(mInstanceId, "onStop, callByUser %d", callByUser);
    if (!callByUser) return;
    mWindows->retireFrameWindow();
    mVideoWidth = mVideoHeight = 0;
}

void TesselVideoRender::initVideoEffect(OrvaneVideoEffectType type, EffectParams params) {
    TESSEL_LOGD(mInstanceId, "type: %s, params: %p", videoEffectTypeName(type),
                static_cast<void*>(params.get()));
}

void TesselVideoRender::updateVideoEffect(OrvaneVideoEffectType type, EffectParams params) {
    TESSEL_LOGD(mInstanceId, "type %s, params %p", videoEffectTypeName(type),
                static_cast<void*>(params.get()));
    const auto* panorama = dynamic_cast<const OrvaneEffectParamsPanorama*>(params.get());
    if (type == OrvaneVideoEffectTypePanorama && panorama)
        mConfig->getXRController()->updateWithExternalParams(*panorama);
}

void TesselVideoRender::enableVideoEffect(OrvaneVideoEffectType type, bool enable,
                                          const std::string& reason) {
    TESSEL_LOGD(mInstanceId, "type: %s, enable: %d, reason: %s", videoEffectTypeName(type), enable,
                reason.c_str());
    if (type != OrvaneVideoEffectTypePanorama) return;
    OrvaneEffectParamsPanorama params;
    params.enablePanoramaFilter = enable;
    mConfig->getXRController()->updateWithExternalParams(params);
}

bool TesselVideoRender::isVideoEffectUsed(OrvaneVideoEffectType type) const {
    const bool isUsed = type == OrvaneVideoEffectTypePanorama && mConfig->getXRController()->isPanoramaUsed();
    TESSEL_LOGD(mInstanceId, "isVideoEffectUsed, type: %s, used: %d", videoEffectTypeName(type), isUsed);
    return isUsed;
}

void TesselVideoRender::fillEffectNotUseReason(base::TesselJSONObject& event) const {
    for (const char* unused : {"sr_used", "sharpen_used", "aes_boost_used"}) event.put(unused, 0);
    for (const char* unknown : {"sr_not_use_reason", "sharpen_not_use_reason", "aes_boost_not_use_reason",
                                "view_width", "view_height"})
        event.put(unknown, -1);
}

void TesselVideoRender::fillEffectConfigInfo(base::TesselJSONObject& event) const {
    fillEffectNotUseReason(event);
    for (const char* unused : {"nnsr_enabled", "sharpen_enabled", "enable_use_sdr2hdr", "sdr2hdr_used"})
        event.put(unused, 0);
    for (const char* unknown :
         {"sr_cfg_type", "sharpen_cfg_type", "aes_boost_cfg_type", "sdr2hdr_not_use_reason"})
        event.put(unknown, -1);
}

void TesselVideoRender::fillSuperResolutionSize(base::TesselJSONObject& event) const {
    event.put("sr_width", mVideoWidth.load()).put("sr_height", mVideoHeight.load());
}

}  // namespace tesselplayer::module
