// The directions of angular intra prediction (H.265 clause 8.4.4.2.6).
#pragma once

#include <cstdint>

namespace hevrix {

// intraPredAngle by mode - 2: the displacement per row or column in 1/32 samples.
inline constexpr int8_t kIntraAngle[33] = {32, 26,  21,  17,  13,  9,   5,   2,   0,   -2,  -5,
                                           -9, -13, -17, -21, -26, -32, -26, -21, -17, -13, -9,
                                           -5, -2,  0,   2,   5,   9,   13,  17,  21,  26,  32};

// |invAngle| by mode - 11, for the modes with negative angles: the way along the other side in 1/256 samples.
inline constexpr int16_t kIntraInverseAngle[15] = {4096, 1638, 910, 630, 482, 390,  315, 256,
                                                   315,  390,  482, 630, 910, 1638, 4096};

}  // namespace hevrix
