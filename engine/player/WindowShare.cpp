#include "engine/player/WindowShare.h"

#include <algorithm>
#include <map>

#include "platform/per_process.h"

namespace com::zq::qxm::player {

void WindowShare::setTurnedTo(int64_t timeNs) {
    std::lock_guard lock(mWindow->mutex);
    mTurnedToNs = timeNs == 0 ? 0 : std::max(mTurnedToNs, timeNs);  // a new window counts as a call, too
    // Only with its next picture does it keep others out, for a stopped player may never have one.
    if (timeNs == 0 && mWindow->player == this) mWindow->turnedToNs = 0;
}

bool WindowShare::isFree() const {
    std::lock_guard lock(mWindow->mutex);
    return !mWindow->player;
}

void WindowShare::leave() {
    std::lock_guard lock(mWindow->mutex);
    if (mWindow->player != this) return;
    mWindow->player = nullptr;
    mWindow->turnedToNs = 0;
}

std::shared_ptr<WindowShare::Window> WindowShare::windowOf(const void* window) {
    struct Windows {
        std::mutex mutex;
        std::map<const void*, std::weak_ptr<Window>> ofHost;
    };
    auto& [mutex, windows] = platform::onePerProcess<[] { return new Windows; }>();
    std::lock_guard lock(mutex);
    std::erase_if(windows, [](const auto& entry) { return entry.second.expired(); });
    std::shared_ptr<Window> shared = windows[window].lock();
    if (!shared) windows[window] = shared = std::make_shared<Window>();
    return shared;
}

}  // namespace com::zq::qxm::player
