// The shape of a sample, as both standards code it in their video usability information.
#pragma once

#include <cstdint>
#include <iterator>

struct sample_aspect_ratio {
    uint16_t width = 0, height = 0;  // 0 when the stream doesn't tell
};

// From aspect_ratio_idc on: H.265 table E.1, H.274 table 3.
template <class Reader>
sample_aspect_ratio read_sample_aspect_ratio(Reader* reader) {
    constexpr uint32_t kExtendedSar = 255;
    constexpr sample_aspect_ratio kRatios[] = {
        {0, 0},   {1, 1},   {12, 11}, {10, 11}, {16, 11},  {40, 33}, {24, 11}, {20, 11}, {32, 11},
        {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1},
    };
    const uint32_t idc = reader->u(8);
    if (idc != kExtendedSar) return idc < std::size(kRatios) ? kRatios[idc] : sample_aspect_ratio{};
    sample_aspect_ratio ratio;
    ratio.width = static_cast<uint16_t>(reader->u(16));
    ratio.height = static_cast<uint16_t>(reader->u(16));
    return ratio;
}
