#include "engine/video/AVRender.h"

#include "engine/video/AVRgbaOutputRender.h"
#include "engine/video/SDL2Render.h"

namespace com::zq::qxm::player {

Strong<AVRender> createRender(RenderType desired, const AVWindow::Ref& window) {
    if (auto* shell = dynamic_cast<ShellWindow*>(window.get()); shell && shell->isValid()) {
        const bool native = shell->kind() == AVWindow::kNative;
        if (desired == RenderType::kAccelerated ||
            desired == (native ? RenderType::kSdl2 : RenderType::kRgba)) {
            if (native) return makeStrong<SDL2Render>(shell);
            return makeStrong<AVRgbaOutputRender>(shell);
        }
    }
    return makeStrong<AVDummyRender>();
}

}  // namespace com::zq::qxm::player
