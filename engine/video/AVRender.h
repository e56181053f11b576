// The devices of the video outlet.
#pragma once

#include "engine/player/AVWindow.h"

namespace com::zq::qxm::player {

class AVDummyRender final : public AVRender {
public:
    void prepare(const AVFrame&) override {}
    void present() override {}
};

// The values of option::kDesiredRenderType.
enum class RenderType : int32_t { kDummy = 6, kWindow = 7, kRgba = 8, kAccelerated = 9 };

// The render for that wish and window; the dummy when the two don't go together. Never null.
Strong<AVRender> createRender(RenderType desired, const AVWindow::Ref& window);

}  // namespace com::zq::qxm::player
