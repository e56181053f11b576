// The windows that a video outlet draws into, each with its render.
#pragma once

#include <vector>

#include "engine/video/AVRender.h"
#include "engine/video/PictureConverter.h"

namespace com::zq::qxm {
class AVSource;
}

namespace com::zq::qxm::player {

// Belongs to the outlet's thread. Keeps the picture that was shown last, for a window that is uncovered,
// resized or bound while no other comes.
class RenderTargets {
public:
    RenderTargets(AVSource& outlet, int32_t consumerId) : mOutlet(outlet), mConsumerId(consumerId) {}
    ~RenderTargets() {
        for (const Target& target : mTargets) target.render->endPlay();
    }

    bool update();  // asks the player for its windows; false when a render doesn't open
    void prepare(const AVFrame& picture);
    void present(AVFrame& picture);  // takes over its content
    void discard();                  // what has been prepared won't be shown
    void redrawIfNeeded();
    bool lackWindow() const;  // one that should show the pictures has never existed

private:
    struct Target {
        AVWindow::Ref window;
        Strong<AVRender> render;
        bool isBlank = false;
        bool isPrepared = false;  // with the next picture
    };

    bool isOwn(const Target& target) const { return target.window->getConsumerId() == mConsumerId; }
    void draw(Target& target, const AVFrame& picture);

    AVSource& mOutlet;
    const int32_t mConsumerId;
    std::vector<Target> mTargets;
    const FramePtr mShown = makeFrame();
};

}  // namespace com::zq::qxm::player
