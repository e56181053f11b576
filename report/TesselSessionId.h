// The ids that tie the events of a session to the server's log of its request.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::module {

// By version, a remote setting: 1 "prefix.time.hash", 2 "prefix.uuid.counter.device", else "prefix.time". An
// empty prefix becomes a random one. Any thread.
std::string makeSessionId(std::string prefix, int32_t version);

}  // namespace tesselplayer::module
