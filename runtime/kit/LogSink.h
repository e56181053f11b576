// Takes the kit's log lines away from standard output, which in a library is the host's.
#pragma once

#include <cstddef>
#include <string_view>

namespace com::zq::plinthkit {

// Called on whatever thread logs. Null brings standard output back.
using LogSink = void (*)(int level, const char* tag, const char* message);
void setLogSink(LogSink sink);

// How many bytes of a text go into a line with that much room, so that the next one doesn't begin inside a
// UTF-8 character. 0 when there is no such place, or no text.
size_t lineLength(std::string_view text, size_t room);

}  // namespace com::zq::plinthkit
