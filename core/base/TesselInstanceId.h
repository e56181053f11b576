// The ids that loopers, handlers and players print in their log lines.
#pragma once

#include <cstdint>

namespace tesselplayer::base {

int32_t nextInstanceId();  // counts up from a random start; unique within the process until 32 bits wrap

}  // namespace tesselplayer::base
