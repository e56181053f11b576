// What stands behind the ids by which hosts read a running player.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "runtime/engine/AVValue.h"

namespace nimbrel::qxplayer {

// Nothing for an id that stands for no key of the engine.
std::optional<uint32_t> engineKeyOf(uint32_t dynamicId);
// For the ids without a key. Nothing when the caller's default is the answer.
std::optional<int32_t> fixedAnswerOf(uint32_t dynamicId);

bool isIn(std::span<const com::zq::qxm::KeyRange> ranges, uint32_t id);

}  // namespace nimbrel::qxplayer
