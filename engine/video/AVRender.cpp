/*
 * Picks the render that fits both the wish and the kind of window, and falls back to the dummy.
 */
#include "engine/video/AVRender.h"

#include "engine/video/AVRgbaOutputRender.h"
#include "engine/video/WindowRender.h"

namespace com::zq::qxm::player {

Strong<AVRender> createRender(RenderType desired, const AVWindow::Ref& window) {
    // A null window or one of another class fails the cast and gets the dummy, as does kRgba with
    // a native window.
    if (auto* shell = dynamic_cast<ShellWindow*>(window.get()); shell && shell->isValid()) {
        const bool native = shell->kind() == AVWindow::kNative;
        if (desired == RenderType::kAccelerated ||
            desired == (native ? RenderType::kWindow : RenderType::kRgba)) {
            if (native)
                return shell->sharedRender(
                    [&] { return makeStrong<WindowRender>(shell->handle(), shell->share()); });
            return makeStrong<AVRgbaOutputRender>(shell);
        }
    }
    return makeStrong<AVDummyRender>();
}

}  // namespace com::zq::qxm::player
