// A player's connection to its host as engine threads see it: texts go out through it, and thread names take
// their suffix from it.
#pragma once

#include <atomic>
#include <cstdint>

#include "runtime/kit/RefPtr.h"

namespace com::zq::qxm {

class AVOsWrapper : public plinthkit::BaseRef {
public:
    // Receives diagnostic texts on the thread that reports them.
    using TextCallback = int64_t (*)(AVOsWrapper* wrapper, int kind, int value, const char* text);

    // Receives the player's notifications on the thread that gives them. The info may be null.
    using NotifyCallback = void (*)(AVOsWrapper* wrapper, int32_t what, int32_t code, int32_t lifeId,
                                    const char* info);

    // Prepares a thread that starts to work for the player: what the media library logs on it reaches the
    // engine's log and, from errors on, the text callback.
    virtual void attachThread();

    std::atomic<TextCallback> textCallback{nullptr};
    std::atomic<NotifyCallback> notifyCallback{nullptr};
    std::atomic<int32_t> lastErrorCode{0};

    // Parts of the thread names.
    std::atomic<int32_t> playerType{0};
    std::atomic<int32_t> playerNumber{0};
    std::atomic<uint16_t> tag{0};  // two characters, the first one in the high byte
};

// Hands a text to the wrapper's callback and returns its answer, or 0 without one. Kind 0 reports an error
// whose code is `value`.
int64_t av_invoke_log_callback(AVOsWrapper* wrapper, int kind, int value, const char* text);

void av_invoke_notify_callback(AVOsWrapper* wrapper, int32_t what, int32_t code, int32_t lifeId,
                               const char* info);

}  // namespace com::zq::qxm
