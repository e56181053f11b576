// A player's connection to its host as engine threads see it: texts go out through it, and thread names take
// their suffix from it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "runtime/kit/RefPtr.h"

struct AVCodecContext;

namespace com::zq::qxm {

class AVOsWrapper : public plinthkit::BaseRef {
public:
    // Kinds of diagnostic texts.
    static constexpr int kErrorWithCode = 0, kErrorText = 1, kNote = 2;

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

// The end of the name of a player's thread or node: "-L12", and "-L12ab" when both characters of the tag are
// set.
std::string playerNameSuffix(int32_t playerType, int32_t number, char firstTag, char secondTag);

// Before a codec is opened. What it logs on the media library's own threads then reaches the engine's log
// instead of the host's standard error.
void attachCodecLog(AVCodecContext* context);

// Hands a text to the wrapper's callback and returns its answer, or 0 without one. With kErrorWithCode the
// value is the code.
int64_t av_invoke_log_callback(AVOsWrapper* wrapper, int kind, int value, const char* text);

void av_invoke_notify_callback(AVOsWrapper* wrapper, int32_t what, int32_t code, int32_t lifeId,
                               const char* info);

}  // namespace com::zq::qxm
