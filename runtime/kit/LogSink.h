// Takes the kit's log lines away from standard output, which in a library is the host's.
#pragma once

namespace com::zq::plinthkit {

// Called on whatever thread logs. Null brings standard output back.
using LogSink = void (*)(int level, const char* tag, const char* message);
void setLogSink(LogSink sink);

}  // namespace com::zq::plinthkit
