// The engine's keys behind the ids by which hosts read a running player.
#pragma once

#include <cstdint>
#include <optional>

namespace nimbrel::qxplayer {

// Nothing for an id that stands for no key, or that QxAVQuery answers by a rule of its own.
std::optional<uint32_t> engineKeyOf(int32_t dynamicId);

}  // namespace nimbrel::qxplayer
