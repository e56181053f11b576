// A node's way to its player's message loop.
#pragma once

#include <atomic>

#include "runtime/engine/AVLooper.h"

namespace com::zq::qxm {

// All operations answer -1 when the loop refuses, when there is none, and when the handler is bound to
// another thread.
class AVHandler : public plinthkit::BaseRef {
public:
    static constexpr size_t kNameSize = 16;

    explicit AVHandler(Strong<AVLooper> looper);

    // Queues a copy. Notifications are delivered at once instead, on the calling thread, also without a
    // running loop.
    int32_t postMessage(AVMessage* message, int32_t flags);
    // Block until the loop has handled the message; see AVLooper::sendMessage_l for the time-outs.
    int32_t sendMessage(AVMessage* message) { return sendMessageTimeout(message, 0); }
    int32_t sendMessageTimeout(AVMessage* message, int32_t timeoutMs) {
        return sendMessageEx(message, timeoutMs, false);
    }
    int32_t sendMessageEx(AVMessage* message, int32_t timeoutMs, bool forceTimeout);
    void notify(AVMessage* message);

    void bindCurrentThread();  // from now on only the calling thread may post and send

    // Parts of the names that formatName makes: "VDecod-L12", "VDecod-L12ab" with a tag.
    void setLoopKind(int32_t kind) { mLoopKind = kind; }
    void setTag(char first, char second);  // a character that can't be printed leaves the old one
    void formatName(char out[kNameSize], const char* name) const;
    int32_t id() const { return mId; }

    void setStopMarker(int32_t step);  // how far the player's stop has come, for the log

private:
    bool isRefused() const;

    const Strong<AVLooper> mLooper;
    const int32_t mId;
    std::atomic<uint32_t> mBoundThread{0};
    int32_t mLoopKind = 0;
    char mTag[2] = {};
};

}  // namespace com::zq::qxm
