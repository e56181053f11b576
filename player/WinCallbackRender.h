// An engine window that draws nothing and hands every frame to the host's observer.
#pragma once

#include <atomic>
#include <memory>

#include "api/include/OrvaneObserver.h"
#include "core/base/TesselSnapshot.h"
#include "engine/front/QxWindowClient.h"

namespace tesselplayer::module {

// Any thread. The frames arrive on the engine's video thread, under the lock of its window.
class WinCallbackRender {
public:
    struct Receiver {
        std::shared_ptr<orvane::OrvaneObserver> observer;
        orvane::OrvaneVideoBufferType bufferType;
    };

    WinCallbackRender();
    // Waits for a frame that the observer has in hand, so hold nothing that the host's calls need.
    ~WinCallbackRender() { nimbrel::qxplayer::QxWindowFactory::destroy(mWindow); }
    WinCallbackRender(const WinCallbackRender&) = delete;
    WinCallbackRender& operator=(const WinCallbackRender&) = delete;

    const nimbrel::qxplayer::QxWindowClient& getWindowClient() const { return mWindow; }
    // With null the frames go nowhere.
    void setReceiver(std::shared_ptr<const Receiver> receiver) { mReceiver.set(std::move(receiver)); }

private:
    static void onVideoFrame(void* render, const nimbrel::qxplayer::QxVideoFrame& picture);

    base::TesselSnapshot<Receiver> mReceiver;
    std::atomic<int64_t> mFrameCount = 0;
    const nimbrel::qxplayer::QxWindowClient mWindow;
};

}  // namespace tesselplayer::module
