// The layout of the blocks through which SAO hands a CTU's samples to ALF. Their stride is a constant, so
// that the kernels reach every tap from one pointer.
#pragma once

#include <cstdint>

enum { VVRIX_FILTER_STRIDE = 192 };

struct vvrix_filter_block {
    static constexpr int kSideMargin = 32, kMarginLines = 4, kLines = 128;

    uint8_t* line(int y) { return samples + (kMarginLines + y) * VVRIX_FILTER_STRIDE + kSideMargin; }

    alignas(64) uint8_t samples[(kLines + 2 * kMarginLines + 1) * VVRIX_FILTER_STRIDE];
};
