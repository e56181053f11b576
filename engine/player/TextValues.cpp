/*
 * Turns text into a buffer's payload, reads it back up to the first zero byte, and lends out a
 * copy as a raw pointer.
 */
#include "engine/player/TextValues.h"

#include "platform/kept_text.h"

namespace com::zq::qxm::player {

AVBuffer* makeTextBuffer(std::string_view text) {
    auto* buffer = new AVBuffer;
    buffer->assign(reinterpret_cast<const uint8_t*>(text.data()), static_cast<int32_t>(text.size()), 1);
    return buffer;
}

std::string_view textOf(const AVBuffer& buffer) {
    if (!buffer.data() || buffer.size() <= 0) return {};
    const std::string_view bytes(static_cast<const char*>(buffer.data()), buffer.size());
    // Without a zero byte find gives npos, and substr then keeps the whole payload.
    return bytes.substr(0, bytes.find('\0'));
}

void* lendText(std::string text) {
    std::string& copy = platform::keptText<AVBuffer>();
    copy = std::move(text);
    return copy.empty() ? nullptr : copy.data();
}

}  // namespace com::zq::qxm::player
