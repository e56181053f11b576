// Kernels of intra prediction (H.266 8.4.5.2). They write to the work area; sizes are powers of two up to 64.
//
// A reference array starts with the corner sample, and runs along the top or down the left side. Kernels may
// read 32 samples beyond those that they need.
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"
#include "codec/vvc/dsp/work_area.h"

using vvrix_intra_taps = int8_t[32][4];  // by phase
extern const vvrix_intra_taps vvrix_intra_filter_cubic, vvrix_intra_filter_gauss, vvrix_intra_filter_linear;

// An angular mode. Horizontal modes are vertical ones with the sides exchanged and the result transposed.
struct vvrix_intra_direction {
    static constexpr int kNoPdpc = -1;

    const uint8_t* main;  // with the projected samples in front of it for a negative angle
    const uint8_t* side;
    const vvrix_intra_taps* taps;
    int angle, inverse_angle;  // the latter is a magnitude, and 0 for angle 0
    int ref_idx;
    int pdpc_scale;
    bool horizontal;
};

// chroma = (luma * slope >> shift) + offset
struct vvrix_cclm_model {
    int slope, shift, offset;
};

// [1 2 1] of the samples 1 to count - 1; sample count is copied.
using vvrix_intra_filter_ref_fn = void(uint8_t* dst, const uint8_t* src, int count);

using vvrix_intra_flat_fn = void(uint8_t* dst, int log2_width, int log2_height, const uint8_t* top,
                                 const uint8_t* left, bool pdpc);
using vvrix_intra_angular_fn = void(uint8_t* dst, int width, int height,
                                    const vvrix_intra_direction& direction);

// Predicts Cb and Cr from the luma block in the work area, with one column left of it and, when collocated,
// one row above.
using vvrix_cclm_apply_fn = void(uint8_t* dst, const uint8_t* luma, int width, int height, bool collocated,
                                 const vvrix_cclm_model models[2]);

// The reduced prediction of MIP, 4x4 or 8x8 without gaps: the product with 8 inputs, plus base.
using vvrix_mip_matrix_fn = void(uint8_t* reduced, int log2_size, const uint8_t* matrix, const int16_t* input,
                                 int base, bool transposed);

// Interpolates the reduced prediction, 4x4 or 8x8, to the size of the block. Reads 64 reduced samples and 8
// more.
using vvrix_mip_upsample_fn = void(uint8_t* dst, int log2_width, int log2_height, const uint8_t* reduced,
                                   int log2_size, const uint8_t* top, const uint8_t* left);

struct vvrix_dsp_intra {
    vvrix_intra_filter_ref_fn* filter_ref;
    vvrix_intra_flat_fn* planar;
    vvrix_intra_flat_fn* dc;
    vvrix_intra_angular_fn* angular;
    vvrix_cclm_apply_fn* cclm_apply;
    vvrix_mip_matrix_fn* mip_matrix;
    vvrix_mip_upsample_fn* mip_upsample;
};

void vvrix_dsp_intra_init(vvrix_dsp_intra* table, const vvrix_cpu_info* cpu);
void vvrix_dsp_intra_init_avx2(vvrix_dsp_intra* table);

int vvrix_intra_dc_value(int log2_width, int log2_height, const uint8_t* top, const uint8_t* left);

// By size class and mode: 8 weights for each output, of which class 0 uses 4 and class 2 uses 7.
const uint8_t* vvrix_mip_weights(int size_class, int mode);
