// The messages of the engine's message loops.
#pragma once

#include <cstdint>
#include <utility>

#include "runtime/engine/AVBuffer.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm {

// Callers build one on their stack and call releaseObject() after the post or send: a message that was
// accepted has lost its payload by then, a refused one still owns it.
struct AVMessage {
    // Delivered at once, on the thread that posts it.
    static constexpr int32_t kNotify = MessageKind::kNotify;
    static constexpr int32_t kQuit = 0x0FFFFFFF;  // ends the loop
    static constexpr int32_t kEveryNode = 0x0FFFFFFF;

    static const char* kindName(int32_t what);  // for the log; "not find" for unknown kinds

    void releaseObject() {
        if (AVBuffer* buffer = std::exchange(payload, nullptr)) buffer->release();
    }

    int32_t serial = 0;  // given by the loop
    int32_t async = 0;   // 1 when posted, 0 when its sender waits; set by the loop
    int32_t lifeId = -1;
    int32_t what = -1;
    int32_t from = -1;
    int32_t to = -1;
    int32_t code = 0;
    int32_t parameter = 0;
    AVBuffer* payload = nullptr;  // owned
};

inline void disposeItem(AVMessage* message) {
    message->releaseObject();
    delete message;
}

}  // namespace com::zq::qxm
