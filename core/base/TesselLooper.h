// A thread that runs messages one at a time, as handlers see it. TesselCppLooper is the one that exists.
#pragma once

#include <cstdint>

#include "core/base/TesselMessage.h"
#include "platform/export.h"

namespace tesselplayer::base {

class ORVANE_EXPORT TesselLooper {
public:
    // How a message travels. High priority passes every timed message; a blocking delivery returns when the
    // message has run, or was removed.
    struct Delivery {
        int64_t delayMs = 0;
        bool highPriority = false;
        bool blocking = false;
        const TesselHandler* sender = nullptr;  // refused once this handler is closed or waited for
    };

    virtual ~TesselLooper();

    static uint32_t currentThreadId();
    virtual bool isCurrentThread() const = 0;

    // A refused delivery returns false and leaves the message as it was.
    virtual bool deliver(TesselMessage&& message, const Delivery& delivery) = 0;
    bool postMessage(TesselMessage message) { return deliver(std::move(message), {}); }
    bool postMessageDelayed(TesselMessage message, int64_t delayMs) {
        return deliver(std::move(message), {.delayMs = delayMs});
    }
    bool postMessageHighPriority(TesselMessage message) {
        return deliver(std::move(message), {.highPriority = true});
    }
    void sendMessage(TesselMessage message) { deliver(std::move(message), {.blocking = true}); }
    void sendMessageHighPriority(TesselMessage message) {
        deliver(std::move(message), {.highPriority = true, .blocking = true});
    }

    // These search the timed messages only. The forms with a code find the handler's messages whatever their
    // arguments.
    virtual bool hasMessages(const TesselMessage& message) const = 0;
    virtual bool hasMessages(const TesselHandler& handler, int32_t what) const = 0;
    virtual uint64_t removeMessages(const TesselMessage& message) = 0;
    virtual uint64_t removeMessages(const TesselHandler& handler, int32_t what) = 0;

    // For these, null means all handlers.
    virtual uint64_t removeCallbacksAndMessages(const TesselHandler* handler) = 0;
    // Also waits for delayed messages. Returns at once on the looper's own thread.
    virtual void waitAllMessagesHandled(const TesselHandler* handler = nullptr) = 0;
    // The messages of a handler with the ones that are running; for null all timed messages that are queued.
    virtual uint64_t size(const TesselHandler* handler) const = 0;
};

}  // namespace tesselplayer::base
