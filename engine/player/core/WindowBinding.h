// The windows into which one player draws. Any thread may call.
#pragma once

#include <mutex>

#include "engine/player/AVWindow.h"
#include "platform/mutex.h"

namespace com::zq::qxm::player {

class WindowBinding {
public:
    // Without allowSeveral each window replaces the one before.
    WindowBinding(int32_t playerId, bool allowSeveral);

    // Claims the window; null or an invalid one lets go of the present ones. False when nothing has changed.
    bool bind(const AVWindow::Ref& window, bool append);

    AVWindow::Ref window() const;       // the first one
    AVWindow::Ref windowOrSet() const;  // what the video outlet draws into
    AVWindow::Ref set() const { return mSet; }

    void stopDrawing();  // the claims stay
    void resumeDrawing();

private:
    bool holds(const AVWindow::Ref& window) const;
    void letGoOfAllBut(const AVWindow::Ref& kept);

    const int32_t mPlayerId;
    const bool mAllowSeveral;
    const plinthkit::RefPtr<AVMultiWindow> mSet;
    platform::Mutex mBindMutex;  // one change at a time; the getters don't wait for it
};

}  // namespace com::zq::qxm::player
