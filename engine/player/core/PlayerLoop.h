// A player's message loop, and the ways in which the player hands work to it. Any thread may call.
#pragma once

#include <string_view>

#include "engine/player/AVInteractionPanel.h"
#include "runtime/engine/AVHandler.h"

namespace com::zq::qxm::player {

// What a command becomes on its way from the caller's thread to the loop: the code of a
// MessageKind::kLoopBack.
enum class Operation : int32_t {
    kPrepare = 0,
    kStart = 1,
    kSetWindow = 3,
    kSeek = 4,
    kPause = 6,
    kResume = 7,
    kStop = 8,
    kReset = 9,
    kClose = 11,
    kSetVolume = 14,
    kSwitchStream = 15,
    kSwitchSubtitle = 18,
    kSetRadioMode = 19,
    kAddSubtitle = 20,
    kStopInputs = 21,
    kSetThreadPriority = 23,
    kRemoveNode = 24,
    kAddNode = 25,
};

// Payloads are taken over. All answer 0, or -1 when the loop has refused.
class PlayerLoop {
public:
    explicit PlayerLoop(AVInteractionPanel& panel);

    int32_t open(AVSource& owner, AVDispatcher& dispatcher);  // the loop holds the dispatcher until it ends
    void quit();                                              // after what is queued

    int32_t post(Operation operation, int32_t parameter = 0, AVBuffer* payload = nullptr);
    int32_t postUrgent(Operation operation, int32_t parameter = 0);  // ahead of all that is queued
    // Waits until it has run, at most timeoutMs when that is above 0. The loop's own thread can't wait, and
    // posts.
    int32_t send(Operation operation, int32_t parameter = 0, AVBuffer* payload = nullptr,
                 int32_t timeoutMs = 0);

    int32_t postMessage(int32_t what, int32_t code = 0, int32_t parameter = 0, AVBuffer* payload = nullptr);
    int32_t postToBasePlayer(int32_t what, int32_t from);
    // These reach the host before they return.
    int32_t notify(int32_t notice, int32_t parameter) {
        return postMessage(MessageKind::kNotify, notice, parameter);
    }
    int32_t notifyText(int32_t notice, std::string_view text);

    bool isLoopThread() const { return mLooper->isLoopThread(); }
    AVLooper& looper() const { return *mLooper; }
    const plinthkit::RefPtr<AVHandler>& handler() const { return mHandler; }

private:
    AVMessage message(int32_t what, int32_t code, int32_t parameter, AVBuffer* payload) const;
    int32_t post(AVMessage message, int32_t flags);

    AVInteractionPanel& mPanel;
    const Strong<AVLooper> mLooper;
    const plinthkit::RefPtr<AVHandler> mHandler;
};

}  // namespace com::zq::qxm::player
