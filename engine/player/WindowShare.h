// Which of the players that share a window of the host is in sight.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/mutex.h"
#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

// A player's share in a window. The one to which the host has turned last comes into sight with its next
// picture. From then on those of the others aren't drawn, until it leaves or the host turns away from it. Any
// thread.
class WindowShare {
public:
    explicit WindowShare(const void* window) : mWindow(windowOf(window)) {}
    ~WindowShare() { leave(); }

    // By a call at this time of av_gettime_ns(): calls to several players are carried out in any order. 0
    // once the host has turned away. The last picture stays then until another player has one.
    void setTurnedTo(int64_t timeNs);

    // Calls draw(isNew), unless another player stays in sight. None takes its place meanwhile. isNew: the
    // picture before was another player's.
    template <class Draw>
    bool draw(Draw draw) {
        std::lock_guard lock(mWindow->mutex);
        if (mWindow->player != this && mTurnedToNs < mWindow->turnedToNs) return false;
        mWindow->turnedToNs = mTurnedToNs;
        draw(std::exchange(mWindow->player, this) != this);
        return true;
    }
    // For the last picture once more.
    template <class Draw>
    void drawIfInSight(Draw draw) {
        std::lock_guard lock(mWindow->mutex);
        if (mWindow->player == this) draw();
    }
    bool isFree() const;  // nobody is in sight, or the one that was has left
    void leave();

private:
    struct Window {
        platform::Mutex mutex;
        const WindowShare* player = nullptr;
        int64_t turnedToNs = 0;  // to that one
    };
    static std::shared_ptr<Window> windowOf(const void* window);

    const std::shared_ptr<Window> mWindow;
    int64_t mTurnedToNs = av_gettime_ns();  // guarded by the window's mutex
};

}  // namespace com::zq::qxm::player
