#include "player/WinCallbackRender.h"

#include "api/include/OrvaneFrames.h"
#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

namespace {

constexpr int64_t kLogEveryFrames = 100;

}  // namespace

WinCallbackRender::WinCallbackRender()
    : mWindow(nimbrel::qxplayer::QxWindowFactory::fromVideoFrameCallback(this, onVideoFrame)) {}

void WinCallbackRender::onVideoFrame(void* render, const nimbrel::qxplayer::QxVideoFrame& picture) {
    auto& self = *static_cast<WinCallbackRender*>(render);
    const auto receiver = self.mReceiver.get();
    if (!receiver) return;
    if (++self.mFrameCount % kLogEveryFrames == 0)
        TESSEL_LOGI(render, "video frame callback, width(%u) height(%u)", picture.width, picture.height);

    orvane::OrvaneVideoFrame frame;
    frame.bufferType = receiver->bufferType;
    frame.pixelFormat = orvane::OrvanePixelFormatRGBA32;
    frame.width = static_cast<int32_t>(picture.width);
    frame.height = static_cast<int32_t>(picture.height);
    frame.stride = picture.stride;
    frame.pts = picture.ptsMs;
    frame.bufferLength = static_cast<uint64_t>(picture.stride) * picture.height;
    // Only lent, which saves a copy of every picture: the frame would delete the pixels. The host may end the
    // thread in its notice.
    const struct Loan {
        ~Loan() { frame.buffer = nullptr; }
        orvane::OrvaneVideoFrame& frame;
    } loan{frame};
    frame.buffer = const_cast<uint8_t*>(picture.pixels);
    receiver->observer->onRenderVideoFrame(nullptr, frame);
}

}  // namespace tesselplayer::module
