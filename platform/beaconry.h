// The event transport library. On this system it posts batches of records over HTTP to the one address that
// the host named. A body is a row of records, each as its kind (one byte), its length (a varint) and its
// bytes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace beaconry {

enum class Kind : uint8_t { kEvent = 0, kCommonHeader = 1, kStart = 2, kStop = 3, kHeaderRecord = 255 };

// Any thread; none waits for the network. The address is "host[:port][/path]", reached over HTTPS with a
// verified peer, unless it begins with "http://". Both callbacks come on the library's thread: the log, and
// each time that an answer tells, with the steady clock's at that moment.
void BeaconryInit(const std::string& reportUrl, void (*log)(const std::string& line),
                  void (*onNtpTime)(int64_t localMs, int64_t serverMs) = nullptr);
void TickvaneSend(Kind kind, std::string_view bytes);
void BeaconryDestroy();  // gives what is queued two seconds; also runs when the process exits

void appendVarint(std::string& bytes, uint64_t value);  // as in Protocol Buffers

}  // namespace beaconry
