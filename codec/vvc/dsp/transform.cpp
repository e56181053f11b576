/*
 * Turns coefficients into residuals by a vertical and then a horizontal pass of plain matrix
 * products, and adds them to the prediction. inverse_transform_add joins both steps with unit
 * weight and scale; with others, inverse_transform and add_residual are called in turn. The init
 * function fills the table with these portable forms before the AVX2 ones may replace them.
 */
#include "codec/vvc/dsp/transform.h"

#include <cstdlib>

#include "codec/vvc/dsp/sample.h"

namespace {

// Rounds halves up; shift must be at least 1.
int16_t round_to_int16(int sum, int shift) { return vvrix_saturate((sum + (1 << (shift - 1))) >> shift); }

// One line: all positions from the first count frequencies.
void transform_line(int16_t* output, int output_step, const int16_t* input, int count,
                    const vvrix_transform_basis& basis, int shift) {
    int sums[64];
    std::fill_n(sums, basis.size, 0);
    for (int k = 0; k < count; ++k) {
        // With 8 positions, frequency 5 starts at 2 * 8 * 2 + 1 = 33, and its values lie 2 apart.
        const int16_t* function = basis.pairs + k / 2 * basis.positions * 2 + k % 2;
        for (int n = 0; n < basis.size; ++n) sums[n] += input[k] * function[2 * n];
    }
    for (int n = 0; n < basis.size; ++n) output[n * output_step] = round_to_int16(sums[n], shift);
}

void inverse_transform(int16_t* residual, const vvrix_transform_job& job) {
    constexpr int kMaxColumns = 32;
    int16_t rows[64 * kMaxColumns];
    // Fills the first job.columns entries of a line; the rest stay unset, and the second pass
    // doesn't read them.
    for (int x = 0; x < job.columns; ++x)
        transform_line(rows + x, kMaxColumns, job.coefficients + x * job.column_stride, job.rows,
                       job.vertical, job.vertical_shift);
    for (int y = 0; y < job.vertical.size; ++y)
        transform_line(residual + y * kResidualStride, 1, rows + y * kMaxColumns, job.columns, job.horizontal,
                       job.horizontal_shift);
}

void add_residual(uint8_t* dst, const int16_t* residual, int residual_stride, int width, int height,
                  int weight, int scale) {
    for (int y = 0; y < height; ++y, dst += kWorkStride, residual += residual_stride)
        for (int x = 0; x < width; ++x) {
            // Weight 2 keeps the residual; -1 turns 5 into -5 >> 1 = -3, as the shift rounds down.
            const int value = std::clamp(residual[x] * weight >> 1, -256, 255);
            // Scaling the magnitude rounds alike for both signs: 3 at a scale of 3072 gives 10240
            // / 2048 = 5, and -3 gives -5.
            const int magnitude = (std::abs(value) * scale + kUnitResidualScale / 2) / kUnitResidualScale;
            dst[x] = vvrix_clip_sample(dst[x] + (value < 0 ? -magnitude : magnitude));
        }
}

void inverse_transform_add(uint8_t* dst, const vvrix_transform_job& job) {
    int16_t residual[64 * kResidualStride];
    inverse_transform(residual, job);
    add_residual(dst, residual, kResidualStride, job.horizontal.size, job.vertical.size, kUnitResidualWeight,
                 kUnitResidualScale);
}

void lfnst_matmul(int16_t* output, int outputs, const int16_t* input, int inputs, const int8_t* matrix) {
    // output must not overlap input, which is read again for every output.
    for (int j = 0; j < outputs; ++j) {
        int sum = 0;
        for (int i = 0; i < inputs; ++i) sum += input[i] * matrix[i * outputs + j];
        output[j] = round_to_int16(sum, 7);
    }
}

}  // namespace

void vvrix_dsp_transform_init(vvrix_dsp_transform* table, [[maybe_unused]] const vvrix_cpu_info* cpu) {
    *table = {inverse_transform, inverse_transform_add, add_residual, lfnst_matmul};
#if defined(__x86_64__)
    if (cpu->has_avx2) vvrix_dsp_transform_init_avx2(table);
#endif
}
