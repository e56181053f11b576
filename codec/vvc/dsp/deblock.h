// The kernels of the deblocking filter (H.266 8.8.3.6): decisions and filters for a CTU's list of edges.
#pragma once

#include <cstdint>

#include "codec/vvc/ctu/edges.h"
#include "codec/vvc/dsp/cpu.h"

struct vvrix_beta_tc {
    uint8_t beta, tc;
};

// Of one component in one slice.
struct vvrix_deblock_thresholds {
    vvrix_beta_tc by_qp[64][3];  // and by boundary strength; 0 filters nothing
};

void vvrix_deblock_init_thresholds(vvrix_deblock_thresholds* thresholds, int beta_offset, int tc_offset);

// The planes are given at the CTU's corner. A kernel may read 8 samples to either side of an edge and rewrite
// them unchanged, also up to 12 samples beyond the end of a horizontal one. It writes nothing below the CTU,
// and above it only 3 lines of luma and 1 of chroma.
using vvrix_deblock_luma_fn = void(uint8_t* ctu, int stride, const vvrix_luma_edge* edges, int count,
                                   const vvrix_deblock_thresholds* thresholds);
// The thresholds are those of Cb, followed by those of Cr.
using vvrix_deblock_chroma_fn = void(uint8_t* cb, uint8_t* cr, int stride, const vvrix_chroma_edge* edges,
                                     int count, const vvrix_deblock_thresholds* thresholds);
vvrix_deblock_luma_fn vvrix_deblock_luma_ver_avx2, vvrix_deblock_luma_hor_avx2;
vvrix_deblock_chroma_fn vvrix_deblock_chroma_ver_avx2, vvrix_deblock_chroma_hor_avx2;

// All by vvrix_edge_direction.
struct vvrix_dsp_deblock {
    vvrix_deblock_luma_fn* luma[2];
    vvrix_deblock_luma_fn* luma_weak[2];  // a shortcut: the weak chroma filter, without decisions
    vvrix_deblock_chroma_fn* chroma[2];
};

void vvrix_dsp_deblock_init(vvrix_dsp_deblock* table, const vvrix_cpu_info* cpu);

// The long luma filters, first by the distance from the edge. A side of length 3, 5 or 7 is of kind 0, 1 or
// 2; column 3 * kind + the other side's kind holds the side's values. Rows have the size of a byte shuffle's
// table.
struct vvrix_long_filter_tables {
    uint8_t middle_weight[7][16];  // in refMiddle, of 16
    uint8_t pull[7][16];           // f: the share of refMiddle in the result, of 64
    uint8_t clip[7][16];           // tcPD
};
extern const vvrix_long_filter_tables vvrix_long_filters;
