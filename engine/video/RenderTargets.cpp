/*
 * Keeps one render for each window bound to the player and passes the outlet's pictures to those
 * that this consumer owns. update() brings the list in line with the bound windows. A picture may
 * go through prepare() ahead of its time; present() then shows it, prepares it where that hasn't
 * happened, and keeps it for redrawIfNeeded().
 */
#include "engine/video/RenderTargets.h"

#include <algorithm>

#include "engine/player/AVFactory.h"
#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

bool RenderTargets::update() {
    const auto current = refValue<AVWindow>(mOutlet, key::kWindowOrSet);
    const std::vector<AVWindow::Ref> windows = current ? current->members() : std::vector<AVWindow::Ref>();
    std::erase_if(mTargets,
                  [&](const Target& target) { return std::ranges::count(windows, target.window) == 0; });

    const auto factory = refValue<AVFactory>(mOutlet, key::kModuleFactory);
    bool opened = true;
    for (const AVWindow::Ref& window : windows) {
        if (!factory || std::ranges::count(mTargets, window, &Target::window) > 0) continue;
        Strong<AVRender> render;
        factory->createRender(render, AVSource::kVideo, &mOutlet, window.get());
        if (render->open()) {
            // A native window starts blank, so redrawIfNeeded() gives it the kept picture without
            // waiting for the next one.
            mTargets.push_back({window, render, window->kind() == AVWindow::kNative});
        } else {
            // The window isn't added, so the next update() tries it again.
            opened = false;
        }
    }
    return opened;
}

void RenderTargets::prepare(const AVFrame& picture) {
    for (Target& target : mTargets) {
        if (target.isPrepared || !isOwn(target)) continue;
        target.render->prepare(picture);
        target.isPrepared = true;
    }
}

void RenderTargets::present(AVFrame& picture) {
    for (Target& target : mTargets) draw(target, picture);
    // The move needs an empty destination; it leaves the caller's frame empty.
    av_frame_unref(mShown.get());
    av_frame_move_ref(mShown.get(), &picture);
}

void RenderTargets::discard() {
    for (Target& target : mTargets) target.isPrepared = false;
}

void RenderTargets::draw(Target& target, const AVFrame& picture) {
    const bool isPrepared = std::exchange(target.isPrepared, false);
    if (!isOwn(target)) return;
    if (!isPrepared) target.render->prepare(picture);
    target.window->drawAs(mConsumerId, [&] { target.render->present(); });
    target.isBlank = false;
}

void RenderTargets::redrawIfNeeded() {
    for (Target& target : mTargets) {
        if (!mShown->data[0] || !(target.render->needsRedraw() || target.isBlank)) continue;
        // The render may hold the next picture already. Clearing the mark makes draw() prepare the
        // kept one, and later the next one again.
        target.isPrepared = false;
        draw(target, *mShown);
    }
}

bool RenderTargets::lackWindow() const {
    return std::ranges::any_of(
        mTargets, [this](const Target& target) { return isOwn(target) && target.render->awaitsWindow(); });
}

}  // namespace com::zq::qxm::player
