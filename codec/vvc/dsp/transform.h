// Kernels that turn coefficients into residuals and add them to the prediction in the work area.
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"
#include "codec/vvc/dsp/work_area.h"

enum vvrix_transform_type : uint8_t { kDct2, kDct8, kDst7 };

// The basis functions of one transform, two frequencies at a time: [frequency / 2][position][frequency % 2].
// There are at least 8 positions; those beyond the transform's size are 0.
struct vvrix_transform_basis {
    const int16_t* pairs;
    int size, positions;
};

// DCT-II has sizes 1 to 64, the others 4 to 32. The transform of size 1 doubles its input.
vvrix_transform_basis vvrix_find_transform_basis(vvrix_transform_type type, int log2_size);

// Coefficients lie column by column. All are 0 beyond the first columns and rows, which count at most 32; if
// such a count is odd, one more is read.
struct vvrix_transform_job {
    const int16_t* coefficients;
    int column_stride, columns, rows;
    vvrix_transform_basis vertical, horizontal;
    int vertical_shift, horizontal_shift;
};

constexpr int kResidualStride = 64;
constexpr int kUnitResidualWeight = 2;
constexpr int kUnitResidualScale = 1 << 11;

// Both stages (H.266 8.7.4.4). The residual is written in rows of at least 8, two rows at a time.
using vvrix_inverse_transform_fn = void(int16_t* residual, const vvrix_transform_job& job);
using vvrix_inverse_transform_add_fn = void(uint8_t* dst, const vvrix_transform_job& job);

// Weighs the residual in halves, as joint chroma coding does, scales it as luma mapping does to chroma
// (H.266 8.7.5.3) and adds it. Reads whole multiples of 8 columns and of 2 rows.
using vvrix_add_residual_fn = void(uint8_t* dst, const int16_t* residual, int residual_stride, int width,
                                   int height, int weight, int scale);

// The matrix product of LFNST (H.266 8.7.4.2): 16 or 48 outputs of 8 or 16 inputs, the matrix by input.
using vvrix_lfnst_matmul_fn = void(int16_t* output, int outputs, const int16_t* input, int inputs,
                                   const int8_t* matrix);

struct vvrix_dsp_transform {
    vvrix_inverse_transform_fn* inverse_transform;
    vvrix_inverse_transform_add_fn* inverse_transform_add;
    vvrix_add_residual_fn* add_residual;
    vvrix_lfnst_matmul_fn* lfnst_matmul;
};

void vvrix_dsp_transform_init(vvrix_dsp_transform* table, const vvrix_cpu_info* cpu);
void vvrix_dsp_transform_init_avx2(vvrix_dsp_transform* table);

// By set and lfnst_idx - 1.
extern const int8_t vvrix_lfnst_matrix_4x4[4][2][16 * 16];
extern const int8_t vvrix_lfnst_matrix_8x8[4][2][16 * 48];
