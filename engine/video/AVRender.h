// The devices of the video outlet.
#pragma once

#include "engine/player/AVWindow.h"
#include "runtime/engine/Strong.h"

struct AVFrame;

namespace com::zq::qxm::player {

// Shows pictures in one window. All of it runs on the outlet's thread, the destructor too.
class AVRender : public BaseRef {
public:
    virtual bool open() { return true; }
    // Does the slow part ahead of the picture's time, so that present() is on time.
    virtual void prepare(const AVFrame& picture) = 0;
    virtual void present() = 0;
    // Whether the window has lost the last picture.
    virtual bool needsRedraw() { return false; }
    virtual bool awaitsWindow() const { return false; }  // it doesn't exist yet, and perhaps never will
};

class AVDummyRender final : public AVRender {
public:
    void prepare(const AVFrame&) override {}
    void present() override {}
};

// The values of option::kDesiredRenderType.
enum class RenderType : int32_t { kDummy = 6, kSdl2 = 7, kRgba = 8, kAccelerated = 9 };

// The render for that wish and window; the dummy when the two don't go together. Never null.
Strong<AVRender> createRender(RenderType desired, const AVWindow::Ref& window);

}  // namespace com::zq::qxm::player
