// The debugger's console: standard error, and only while a debugger traces the process.
#pragma once

#include <string_view>

namespace platform {

bool isDebuggerAttached();  // looks again at most once a second, so it may be asked for every log line
void writeToDebugger(std::string_view text);

}  // namespace platform
