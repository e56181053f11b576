// Texts in the two forms in which the engine passes them: as the payload of a message, and as a pointer
// value.
#pragma once

#include <string>
#include <string_view>

#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm::player {

AVBuffer* makeTextBuffer(std::string_view text);
std::string_view textOf(const AVBuffer& buffer);  // its bytes need not be terminated

// For getPtrValue, whose text another thread may replace: a copy that lasts until the calling thread borrows
// the next one. Null for an empty text.
void* lendText(std::string text);

}  // namespace com::zq::qxm::player
