// Samples as the portable kernels see them: bytes at 8 bits, 16-bit words at 10 bits. Not for files that are
// built for a later processor than the rest.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

namespace hevrix {

template <int depth>
using sample = std::conditional_t<depth == 8, uint8_t, uint16_t>;

template <int depth>
inline sample<depth> clip_sample(int value) {
    return static_cast<sample<depth>>(std::clamp(value, 0, (1 << depth) - 1));
}

}  // namespace hevrix
