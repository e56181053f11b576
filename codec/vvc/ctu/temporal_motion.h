// The motion that a picture keeps for later pictures, one entry for each 8x8 luma block, row by row.
#pragma once

#include <cstdint>

// An entry says all that temporal prediction needs, so that nothing of the slice has to be kept with it.
struct vvrix_temporal_motion {
    static constexpr int16_t kUnused = 0, kLongTerm = INT16_MIN;

    int16_t mv[2][2];     // by list: x and y as exponent and mantissa (H.266 8.5.2.15)
    int16_t distance[2];  // by list: the picture's POC minus that of its reference, or one of the above
};
