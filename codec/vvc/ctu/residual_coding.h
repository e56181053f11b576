// residual_coding() and residual_ts_coding() (H.266 7.3.11.11 and 7.3.11.12), with dequantisation (8.7.3).
#pragma once

#include "codec/vvc/ctu/cabac.h"
#include "codec/vvc/ctu/coding_unit.h"

struct vvrix_residual_params {
    int log2_width, log2_height;
    bool is_chroma;
    int qp;
    bool dependent_quantisation, sign_hiding;
    bool halves_32;        // of a side of 32, only 16 coefficients are coded
    bool skips_transform;  // the two below hold for such blocks only
    bool has_ts_syntax;
    vvrix_direction bdpcm;
};

// Where a CU's coefficients lie decides whether lfnst_idx and mts_idx follow. Blocks only ever set these.
struct vvrix_coefficient_spread {
    bool allows_lfnst, forbids_lfnst;
    bool allows_mts, forbids_mts;
};

// Takes at most the block's size from the store. No input can make it fail: the codes of the last position
// end at the block's edges, and levels are clipped.
using vvrix_residual_coding_fn = vvrix_transform_block(vvrix_cabac_decoder& cabac,
                                                       const vvrix_residual_params& params,
                                                       vvrix_ctu_blocks& store,
                                                       vvrix_coefficient_spread& spread);

// Processors with AVX2 also have quicker shifts and bit counts.
vvrix_residual_coding_fn* vvrix_choose_residual_coding(bool has_avx2);

// The diagonal scan (H.266 6.5.3) of a rectangle of at most 64 places.
struct vvrix_scan {
    struct Place {
        uint8_t x, y;
    };
    Place places[64];
    uint8_t index[64];  // by y * width + x
};
extern const vvrix_scan& vvrix_scan_4x4;
