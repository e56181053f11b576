// Where a player's pictures go: into a window of the host, or to a function. Any thread may call.
#pragma once

#include <cstdint>

#include "engine/player/QxFrameCallback.h"
#include "platform/export.h"
#include "runtime/kit/RefPtr.h"

namespace nimbrel::qxplayer {

class AVWindow;
class QxFlexPlayer;

enum class BindMode : int32_t {
    kExclusive = 0,  // in place of the player's windows
    kAppend = 1,     // beside them; needs option::kMultiWindow
};

// A handle that copies share. An empty one answers false or 0 and does nothing.
class ORVANE_EXPORT QxWindowClient {
public:
    QxWindowClient() = default;

    bool isValid() const;
    int32_t getWid() const;  // tells the windows of a process apart
    int32_t getViewWidth() const;
    int32_t getViewHeight() const;
    bool testPlayer(int32_t playerId) const;  // the window is free, or this player's

    // One player draws into a window at a time: the one that was bound last.
    void bindPlayer(const com::zq::plinthkit::RefPtr<QxFlexPlayer>& player,
                    BindMode mode = BindMode::kExclusive) const;
    void unbindPlayer() const;

    // Players may have a client each for one window, which shows that to which the host has turned last: when
    // it made the client, or at this time of av_gettime_ns(). 0 tells that it has turned away.
    void setTurnedTo(int64_t timeNs) const;

    bool operator==(const QxWindowClient& other) const;

private:
    friend class QxWindowFactory;
    explicit QxWindowClient(com::zq::plinthkit::RefPtr<com::zq::plinthkit::BaseRef> window)
        : mWindow(std::move(window)) {}
    AVWindow* window() const;

    com::zq::plinthkit::RefPtr<com::zq::plinthkit::BaseRef> mWindow;
};

class ORVANE_EXPORT QxWindowFactory {
public:
    // The handle is the id of an X11 window, which may come into being up to 3 s after the first picture.
    // Empty when it is null.
    static QxWindowClient fromWin32Window(void* handle, int32_t width, int32_t height);
    static QxWindowClient fromVideoFrameCallback(void* userData, VideoFrameCallback callback);
    // When it returns, the frame callback is not running and will not be called again.
    static void destroy(QxWindowClient client);
};

}  // namespace nimbrel::qxplayer
