// Which kind of IP address is asked for.
#pragma once

#include <cstdint>

namespace tesselplayer::module {

enum class NetFamily : int32_t { IPV4, IPV6, OTHER };

}  // namespace tesselplayer::module
