// The edges that deblocking has to filter. The coding units record them as they are decoded, with all that
// was derived for them, so that the filter passes need nothing but samples.
#pragma once

#include <algorithm>
#include <cstdint>

#include "codec/common/memory.h"
#include "codec/vvc/dsp/deblock.h"
#include "codec/vvc/syntax/parameter_sets.h"

enum { VVRIX_EDGE_VERTICAL = 0, VVRIX_EDGE_HORIZONTAL = 1 };

// The edges of one direction inside a CTU and on its left or top border. Positions and lengths count luma
// samples from the CTU's corner: across is the x of a vertical edge, along the y at which the run begins. A
// segment is 4 luma samples long. Those that are never set (bS 0) aren't filtered.
struct vvrix_ctu_edges {
    void set_luma(int across, int along, int length, vvrix_luma_edge edge) {
        luma_mask[across >> 2] |= bits(along, length);
        std::fill_n(luma + ((across >> 2) << log2_segments) + (along >> 2), length >> 2, edge);
    }
    // Across is a multiple of 16.
    void set_chroma(int across, int along, int length, vvrix_chroma_edge edge) {
        chroma_mask[across >> 4] |= bits(along, length);
        std::fill_n(chroma + ((across >> 4) << log2_segments) + (along >> 2), length >> 2, edge);
    }

    static uint32_t bits(int along, int length) { return ~0u >> (32 - (length >> 2)) << (along >> 2); }

    // Per line of the grid, a bit for each segment that is set; the others' records hold anything.
    uint32_t luma_mask[VVRIX_MAX_CTB_SIZE / 4], chroma_mask[VVRIX_MAX_CTB_SIZE / 16];
    int log2_segments;  // per line
    vvrix_luma_edge* luma;
    vvrix_chroma_edge* chroma;
};
