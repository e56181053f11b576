// The sample kernels of the HEVC decoder. Nobody calls a kernel by name: each decoding context owns four
// tables of function pointers, filled for the sequence's bit depth and for what the processor can do.
//
// All kernels are reentrant, keep no state and cannot fail; the parsers have checked sizes and ranges. Planes
// are passed as bytes with strides in bytes: 8-bit planes hold one byte per sample, 10-bit planes one 16-bit
// word. Intermediate arrays are int16_t with strides in elements.
//
// Prediction kernels work on whole vectors. They may write beyond the block to its right, up to the next
// multiple of 16 columns: planes have margins, and the blocks to the right are predicted later. They may read
// as far, with the filter's margin on top, and in the first stage one row more than asked for, which the
// intermediate buffer then gets too. All other kernels write their block and nothing else.
#pragma once

#include <atomic>
#include <cstdint>

struct HEVRIX_CONTEXT;

// --- Inter prediction ---
//
// An intermediate holds prediction samples at 14 bits, before the weighted sample prediction
// (H.265 8.5.3.3.3). Horizontal filters need 3 columns before and 4 after a luma block, 1 and 2 for chroma;
// vertical ones the same in rows. In the kernels with two predictions, tmp is list 0's intermediate and src
// (or first) belongs to list 1. "first" is the intermediate of a two-dimensional filter's horizontal stage,
// at the block's first row.

using hevrix_uni_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                           int height);
using hevrix_uni_first_fn = void(uint8_t* dst, int dst_stride, const int16_t* first, int first_stride,
                                 int width, int height);
using hevrix_interm_fn = void(int16_t* tmp, int tmp_stride, const uint8_t* src, int src_stride, int width,
                              int height);
using hevrix_interm_first_fn = void(int16_t* tmp, int tmp_stride, const int16_t* first, int first_stride,
                                    int width, int height);
using hevrix_bi_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride,
                          const int16_t* tmp, int tmp_stride, int width, int height);
using hevrix_bi_first_fn = void(uint8_t* dst, int dst_stride, const int16_t* first, int first_stride,
                                const int16_t* tmp, int tmp_stride, int width, int height);
using hevrix_bi_copy_pair_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src0, int stride0,
                                    const uint8_t* src1, int stride1, int width, int height);

// Explicitly weighted prediction: offsets as coded (the kernels scale them to the bit depth), and the log2 of
// the weights' denominator.
using hevrix_uniw_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                            int height, int weight, int offset, int log2_denom);
using hevrix_uniw_first_fn = void(uint8_t* dst, int dst_stride, const int16_t* first, int first_stride,
                                  int width, int height, int weight, int offset, int log2_denom);
using hevrix_biw_copy_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride,
                                const int16_t* tmp, int tmp_stride, int width, int height, int weight0,
                                int offset0, int weight1, int offset1, int log2_denom);
using hevrix_biw_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride,
                           const int16_t* tmp, int tmp_stride, int width, int height, int weight0,
                           int offset0, int weight1, int offset1, int log2_denom, const int16_t* coef);
using hevrix_biw_first_fn = void(uint8_t* dst, int dst_stride, const int16_t* first, int first_stride,
                                 const int16_t* tmp, int tmp_stride, int width, int height, int weight0,
                                 int offset0, int weight1, int offset1, int log2_denom, const int16_t* coef);

// Chroma phases fx and fy count eighths, 1 to 7; coef points at the taps of one phase (hevrix_chroma_taps).
using hevrix_uni_chroma_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                                  int height, int phase);
using hevrix_uni_chroma_hv_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride,
                                     int width, int height, int fx, int fy);
using hevrix_bi_chroma_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src_a, int stride_a,
                                 const uint8_t* src_b, int stride_b, int width, int height, int fx_a,
                                 int fy_a, int fx_b, int fy_b);
using hevrix_interm_chroma_fn = void(int16_t* tmp, int tmp_stride, const uint8_t* src, int src_stride,
                                     int width, int height, const int16_t* coef);
using hevrix_interm_chroma_first_fn = void(int16_t* tmp, int tmp_stride, const int16_t* first,
                                           int first_stride, int width, int height, const int16_t* coef);
using hevrix_uniw_chroma_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride,
                                   int width, int height, int phase, int weight, int offset, int log2_denom);
using hevrix_uniw_chroma_hv_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride,
                                      int width, int height, int fx, int fy, int weight, int offset,
                                      int log2_denom);

// Interpolation filters of H.265 by phase - 1; tap k weights the sample at offset k - 3 (luma) or k - 1
// (chroma).
inline constexpr int16_t hevrix_luma_taps[3][8] = {
    {-1, 4, -10, 58, 17, -5, 1, 0},
    {-1, 4, -11, 40, 40, -11, 4, -1},
    {0, 1, -5, 17, 58, -10, 4, -1},
};
inline constexpr int16_t hevrix_chroma_taps[7][4] = {
    {-2, 58, 10, -2}, {-4, 54, 16, -2}, {-6, 46, 28, -4}, {-4, 36, 36, -4},
    {-4, 28, 46, -6}, {-2, 16, 54, -4}, {-2, 10, 58, -2},
};

// --- Inverse transforms ---
//
// dst holds the prediction on entry and the reconstruction on return. Coefficients are n x n, row by row
// without gaps, and zero after the call. scratch has room for n x n values, too.

using hevrix_add_residual_fn = void(uint8_t* dst, int stride, int16_t* residual, int n);
using hevrix_idst_add_fn = void(uint8_t* dst, int stride, int16_t* coefficients, int16_t* scratch);
using hevrix_coefficients_add_fn = void(uint8_t* dst, int stride, int16_t* coefficients);
// All coefficients from column_extent and row_extent on are zero (multiples of 4), and so is each 4x4
// sub-block (x, y) whose bit 8 * x + y of *coded is clear. coded may be null when n is 4.
using hevrix_idct_add_fn = void(uint8_t* dst, int stride, int16_t* coefficients, int column_extent,
                                int row_extent, int16_t* scratch, const uint64_t* coded);

struct HEVRIX_DSP_MAIN {
    hevrix_add_residual_fn* add_residual;
    hevrix_idst_add_fn* idst4_add;
    hevrix_coefficients_add_fn* transform_skip_add[4];  // by log2 of the block size - 2, like the next two
    hevrix_idct_add_fn* idct_add[4];
    hevrix_coefficients_add_fn* idct_dc_add[4];  // only the first coefficient is not zero

    // Full-sample positions, luma and chroma.
    hevrix_uni_fn* uni_copy;
    hevrix_interm_fn* interm_copy;
    hevrix_bi_fn* bi_copy;
    hevrix_uniw_fn* uniw_copy;
    hevrix_biw_copy_fn* biw_copy;
    hevrix_bi_copy_pair_fn* bi_copy_pair;

    // Luma, by phase - 1 in quarter samples. h and v filter samples, iv a horizontal stage's output.
    hevrix_uni_fn* uni_luma_h[3];
    hevrix_uni_fn* uni_luma_v[3];
    hevrix_bi_fn* bi_luma_h[3];
    hevrix_bi_fn* bi_luma_v[3];
    hevrix_interm_fn* interm_luma_h[3];
    hevrix_interm_fn* interm_luma_v[3];
    hevrix_uni_first_fn* uni_luma_iv[3];
    hevrix_interm_first_fn* interm_luma_iv[3];
    hevrix_bi_first_fn* bi_luma_iv[3];

    hevrix_uni_chroma_fn* uni_chroma_h;
    hevrix_uni_chroma_fn* uni_chroma_v;
    hevrix_uni_chroma_hv_fn* uni_chroma_hv;
    // Both predictions in one call. With the classes copy, h, v and hv, a is the one of the higher class; the
    // order is copy_copy, h_copy, v_copy, hv_copy, h_h, v_h, v_v, hv_h, hv_v, hv_hv.
    hevrix_bi_chroma_fn* bi_chroma[10];
    hevrix_interm_chroma_fn* interm_chroma_h;
    hevrix_interm_chroma_fn* interm_chroma_v;
    hevrix_interm_chroma_first_fn* interm_chroma_iv;

    hevrix_uniw_fn* uniw_luma_h[3];
    hevrix_uniw_fn* uniw_luma_v[3];
    hevrix_uniw_chroma_fn* uniw_chroma_h;
    hevrix_uniw_chroma_fn* uniw_chroma_v;
    hevrix_uniw_chroma_hv_fn* uniw_chroma_hv;
    hevrix_biw_fn* biw_h[3];  // by colour component: luma, Cb, Cr
    hevrix_biw_fn* biw_v[3];
    hevrix_uniw_first_fn* uniw_luma_iv[3];  // by phase - 1
    hevrix_biw_first_fn* biw_iv[3];         // by colour component
};

// --- Intra prediction ---
//
// Here samples are untyped (uint8_t at 8 bits, uint16_t at 10) and strides count samples. top and left hold
// the reference samples from index -1, the corner, to 2n - 1; vector kernels read both up to index 80.

using hevrix_intra_block_fn = int(HEVRIX_CONTEXT* context, int x0, int y0, int component);
using hevrix_intra_pred_fn = void(void* dst, int stride, const void* top, const void* left);
using hevrix_intra_copy_fn = void(void* dst, int stride, const void* side);
using hevrix_intra_edge_fn = void(void* dst, int stride, int log2_size, const void* top, const void* left);
using hevrix_intra_filter_fn = void(const void* top, const void* left, void* top_out, void* left_out,
                                    int log2_size);
using hevrix_intra_filter_strong_fn = void(const void* top, const void* left, void* top_out, void* left_out);
using hevrix_intra_angular_fn = void(void* dst, int stride, int size, const void* left, const void* top,
                                     int mode);

struct HEVRIX_DSP_INTRA {
    // The whole prediction of one block, by log2 of its size - 2 like the next four. Positions are in luma
    // samples for every component. Returns 1 when the prediction mode is none.
    hevrix_intra_block_fn* pred_block[4];
    hevrix_intra_pred_fn* pred_planar[4];
    hevrix_intra_pred_fn* pred_dc[4];
    hevrix_intra_copy_fn* pred_vertical[4];
    hevrix_intra_copy_fn* pred_horizontal[4];
    hevrix_intra_edge_fn* filter_edge_horizontal;
    hevrix_intra_edge_fn* filter_edge_vertical;
    hevrix_intra_edge_fn* filter_edge_dc;
    hevrix_intra_filter_fn* filter_ref;
    hevrix_intra_filter_strong_fn* filter_ref_strong;
    hevrix_intra_angular_fn*
        pred_angular[33];  // by mode - 2; null for 10 and 26, which have their own kernels
};

// --- Deblocking ---
//
// pix is the first sample right of a vertical edge or below a horizontal one. A run has two segments with a
// tC each, 0 to leave it alone: 4 lines each for luma and the "4" kernels, 8 for the "8" ones. beta and tc
// are the 8-bit table values. A side whose no_p or no_q is set keeps its samples (chroma: one flag per
// segment).

using hevrix_deblock_luma_masked_fn = void(uint8_t* pix, int stride, int beta, const int* tc, uint8_t no_p,
                                           uint8_t no_q);
using hevrix_deblock_chroma_masked_fn = void(uint8_t* pix, int stride, const int* tc, const uint8_t* no_p,
                                             const uint8_t* no_q);
using hevrix_deblock_luma_fn = void(uint8_t* pix, int stride, int beta, const int* tc);
using hevrix_deblock_chroma_fn = void(uint8_t* pix, int stride, const int* tc);

struct HEVRIX_DSP_DEBLOCK {
    hevrix_deblock_luma_masked_fn* luma_v_masked;
    hevrix_deblock_luma_masked_fn* luma_h_masked;
    hevrix_deblock_chroma_masked_fn* chroma_v8_masked;
    hevrix_deblock_chroma_masked_fn* chroma_v4_masked;
    hevrix_deblock_chroma_masked_fn* chroma_h8_masked;
    hevrix_deblock_chroma_masked_fn* chroma_h4_masked;
    hevrix_deblock_luma_fn* luma_v;
    hevrix_deblock_luma_fn* luma_h;
    hevrix_deblock_chroma_fn* chroma_v8;
    hevrix_deblock_chroma_fn* chroma_v4;
    hevrix_deblock_chroma_fn* chroma_h8;
    hevrix_deblock_chroma_fn* chroma_h4;
};

// --- Sample adaptive offset ---

enum { SAO_NONE, SAO_BAND, SAO_EDGE };                           // SaoTypeIdx
enum { SAO_HORIZONTAL, SAO_VERTICAL, SAO_FALLING, SAO_RISING };  // SaoEoClass: where the two neighbours lie

constexpr int sao_mode(int type, int edge_class) { return type << 4 | edge_class; }

struct HEVRIX_DSP_SAO {
    // One CTU row, all components, after deblocking the next one too; top is its first luma row.
    void (*sao_row)(HEVRIX_CONTEXT* context, int top);
    // One block with explicit neighbours: left[-1..height] and above[-1..width] are untyped samples. The
    // table has the offsets by band or by edge shape, mode is a sao_mode, available the CTU_... flags.
    void (*sao_block)(uint8_t* dst, int pitch, const void* left, const void* above, const int8_t* table,
                      int mode, int width, int height, int available);
    // One CTU, all components, after deblocking the CTU to its right; x and y are its first luma sample. The
    // last rows of a CTU are left to the call for the one below.
    void (*sao_ctu)(HEVRIX_CONTEXT* context, int x, int y);
};

// --- Installation ---

// What the processor can do, 0 or 1. hevrix_cpu_detect sets them; clear them to run the portable kernels.
extern std::atomic<uint8_t> hevrix_cpu_sse42;
extern std::atomic<uint8_t> hevrix_cpu_avx2;
void hevrix_cpu_detect();

// Fill a table for a bit depth of 8 or 10; with any other they leave it as it is.
void hevrix_dsp_main_init(HEVRIX_DSP_MAIN* table, int bit_depth);
void hevrix_dsp_intra_init(HEVRIX_DSP_INTRA* table, int bit_depth);
void hevrix_dsp_deblock_init(HEVRIX_DSP_DEBLOCK* table, int bit_depth);
void hevrix_dsp_sao_init(HEVRIX_DSP_SAO* table, int bit_depth);

// The two parts of hevrix_dsp_main_init.
void hevrix_dsp_transform_init(HEVRIX_DSP_MAIN* table, int bit_depth);
void hevrix_dsp_inter_init(HEVRIX_DSP_MAIN* table, int bit_depth);
