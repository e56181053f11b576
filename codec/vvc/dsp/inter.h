// Kernels of inter prediction (H.266 8.5.6). They take blocks of at most 64x64 luma samples and write final
// samples to the work area, or intermediates of 14 bits to a prediction buffer.
//
// Chroma kernels do both planes in one call. Reference rows are read in whole vectors: up to kInterOverread
// samples beyond the last one that the filter needs.
#pragma once

#include <cstddef>
#include <cstdint>

#include "codec/vvc/dsp/cpu.h"
#include "codec/vvc/dsp/work_area.h"

constexpr int kMaxInterSize = 64;
constexpr int kInterOverread = 24;

// Of a prediction buffer, in elements. One row before it and one after it must be readable.
constexpr int kPredStride = 64;
constexpr int kPredCrOffset = 32;

constexpr int kEqualBiWeight = 4;  // of the second prediction, in eighths

extern const int8_t vvrix_luma_filter[16][8], vvrix_luma_filter_affine[16][8], vvrix_luma_filter_half[8];
extern const int8_t vvrix_chroma_filter[32][4];

enum vvrix_mc_shape { kMcLuma, kMcLumaFourTaps, kMcChroma, kMcShapes };

struct vvrix_mc_source {
    const uint8_t* at;  // the block's first sample at the whole part of its motion
    ptrdiff_t stride;
    ptrdiff_t to_cr;                // from Cb
    const int8_t *taps_x, *taps_y;  // null for a whole-sample position
};

using vvrix_mc_uni_fn = void(uint8_t* dst, const vvrix_mc_source& source, int width, int height);
using vvrix_mc_first_fn = void(int16_t* pred, const vvrix_mc_source& source, int width, int height);

// Averages the source, which has the weight, with the first prediction.
using vvrix_mc_second_fn = void(uint8_t* dst, const int16_t* first, const vvrix_mc_source& source, int width,
                                int height, int weight);

// The kernels from here to vvrix_ciip_blend_fn do one plane.
using vvrix_mc_average_fn = void(uint8_t* dst, const int16_t* first, const int16_t* second, int width,
                                 int height, int weight);

// The weight of the first prediction at (x, y) is (start + x * step_x + y * step_y) >> 3, clipped to 0..8.
struct vvrix_gpm_ramp {
    int start, step_x, step_y;
};
using vvrix_gpm_blend_fn = void(uint8_t* dst, const int16_t* first, const int16_t* second, int width,
                                int height, const vvrix_gpm_ramp& ramp);

// dst holds the intra prediction, whose weight counts quarters; inter has the stride of the work area.
using vvrix_ciip_blend_fn = void(uint8_t* dst, const uint8_t* inter, int width, int height, int intra_weight);

// --- Affine prediction ---

struct vvrix_affine_subblock {
    const uint8_t* at;
    int32_t stride;
    uint8_t phase_x, phase_y;
};

// The motion of each sample of a 4x4 subblock relative to the subblock's, row by row (H.266 8.5.6.4).
struct vvrix_prof_offsets {
    int16_t x[16], y[16];
};

// One row of 4x4 luma subblocks, an even number of them. prof is null for none.
using vvrix_affine_luma_fn = void(int16_t* pred, const vvrix_affine_subblock* subblocks, int count,
                                  const vvrix_prof_offsets* prof);

// --- Refinement of motion and of samples, in units of 8 or 16 samples each way ---

constexpr int kDmvrRange = 2;
constexpr int kDmvrSpan = 2 * kDmvrRange + 1;
constexpr int kDmvrStride = 80;
constexpr int kDmvrPadStride = 32;

// The search area at 10 bits (H.266 8.5.3.2.2); writes whole multiples of 16 columns.
using vvrix_dmvr_bilinear_fn = void(int16_t* area, const uint8_t* src, ptrdiff_t src_stride, int width,
                                    int height, int phase_x, int phase_y);

// The sum of absolute differences over every other row.
using vvrix_dmvr_cost_fn = int(const int16_t* first, const int16_t* second, int width, int height);

// The same for all offsets of first, row by row, second moving the other way. Returns the first least one.
using vvrix_dmvr_search_fn = int(const int16_t* first, const int16_t* second, int width, int height,
                                 int* costs);

// Copies up to 23x23 samples and repeats the outer ones kDmvrRange times all around. dst is the corner of
// that ring.
using vvrix_dmvr_pad_fn = void(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride, int width, int height);

struct vvrix_bdof_source {
    const int16_t* pred;
    const uint8_t* nearest;  // the reference at the nearest whole-sample position, for the ring around pred
    ptrdiff_t stride;
};
using vvrix_bdof_fn = void(uint8_t* dst, const vvrix_bdof_source sources[2], int width, int height);

struct vvrix_dsp_inter {
    vvrix_mc_uni_fn* uni[kMcShapes];
    vvrix_mc_first_fn* first[kMcShapes];
    vvrix_mc_second_fn* second[kMcShapes];
    vvrix_mc_average_fn* average;
    vvrix_gpm_blend_fn* gpm_blend;
    vvrix_ciip_blend_fn* ciip_blend;
    vvrix_affine_luma_fn* affine_luma;
    vvrix_dmvr_bilinear_fn* dmvr_bilinear;
    vvrix_dmvr_cost_fn* dmvr_cost;
    vvrix_dmvr_search_fn* dmvr_search;
    vvrix_dmvr_pad_fn* dmvr_pad;
    vvrix_bdof_fn* bdof;
};

void vvrix_dsp_inter_init(vvrix_dsp_inter* table, const vvrix_cpu_info* cpu);
void vvrix_dsp_inter_init_avx2(vvrix_dsp_inter* table);
void vvrix_dsp_refinement_init_avx2(vvrix_dsp_inter* table);
