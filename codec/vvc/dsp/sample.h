// Clipping for portable code. Files built for AVX2 must not use it: they share no inline functions.
#pragma once

#include <algorithm>
#include <cstdint>

inline uint8_t vvrix_clip_sample(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

// To the range of coefficients and of intermediate predictions.
template <typename Integer>
int16_t vvrix_saturate(Integer value) {
    return static_cast<int16_t>(std::clamp<Integer>(value, INT16_MIN, INT16_MAX));
}
