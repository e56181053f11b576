// Both stages are matrix products that take two frequencies at a time, and only as many as have coefficients.
#include "codec/vvc/dsp/transform.h"
#include "codec/vvc/dsp/x86/block_avx2.h"

namespace {

// What the vertical stage leaves: for each pair of columns and each row, both values.
struct Intermediate {
    // pairs[x / 2][y] has columns x and x + 1 of row y side by side, as _mm256_madd_epi16 wants
    // them. Nothing clears it, so the horizontal stage must stop at the last pair of columns that
    // the vertical stage wrote.
    alignas(32) int32_t pairs[16][64];
};

// Scales 32-bit sums down to 16 bits. Sums start with half, so pack() only has to shift: with
// shift 7, products of 100 give (64 + 100) >> 7 = 1. The shift must be at least 1.
class Rounding {
public:
    INLINE explicit Rounding(int shift)
        : half(_mm256_set1_epi32(1 << (shift - 1))), mShift(_mm256_set1_epi32(shift)) {}
    // Saturates, and works within 128-bit halves: four values of a, four of b, then the last four
    // of each. Callers have to reorder that or prepare for it.
    INLINE vec pack(vec a, vec b) const {
        return _mm256_packs_epi32(_mm256_srav_epi32(a, mShift), _mm256_srav_epi32(b, mShift));
    }

    const vec half;  // for the sums to start with

private:
    const vec mShift;
};

INLINE vec add_product(vec sum, vec a, vec b) { return _mm256_add_epi32(sum, _mm256_madd_epi16(a, b)); }

// Covers 8 * Vectors rows in each pass over the coefficients. The basis table holds, for two
// frequencies at a time, a pair of factors per position, hence the step of 2 * positions.
template <int Vectors>
INLINE void vertical_stage(Intermediate& intermediate, const vvrix_transform_job& job) {
    const Rounding rounding(job.vertical_shift);
    // Turns four values of the left column and four of the right into left-right pairs, one for
    // each row.
    const vec interleave = both_halves(_mm_setr_epi8(0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15));
    const int rows = job.rows, positions = job.vertical.positions;
    for (int x = 0; x < job.columns; x += 2) {
        // With an odd number of columns or rows, the one after the last is read as well and enters
        // the sums, so the coefficients must be defined there.
        const int16_t *left = job.coefficients + x * job.column_stride, *right = left + job.column_stride;
        for (int y = 0; y < positions; y += 8 * Vectors) {
            vec sums[Vectors][2];
            for (auto& pair : sums) pair[0] = pair[1] = rounding.half;
            const int16_t* basis = job.vertical.pairs + 2 * y;
            for (int k = 0; k < rows; k += 2, basis += 2 * positions)
                for (int i = 0; i < Vectors; ++i) {
                    sums[i][0] = add_product(sums[i][0], load(basis + 16 * i), broadcast_4(left + k));
                    sums[i][1] = add_product(sums[i][1], load(basis + 16 * i), broadcast_4(right + k));
                }
            for (int i = 0; i < Vectors; ++i)
                store(intermediate.pairs[x / 2] + y + 8 * i,
                      _mm256_shuffle_epi8(rounding.pack(sums[i][0], sums[i][1]), interleave));
        }
    }
}

// Hands put(x, y, residual) 8 columns of two rows if Vectors is 1, else 16 columns of one row.
template <int Vectors>
INLINE void horizontal_stage(const Intermediate& intermediate, const vvrix_transform_job& job, auto put) {
    const Rounding rounding(job.horizontal_shift);
    const int pairs = (job.columns + 1) / 2, positions = job.horizontal.positions, height = job.vertical.size;
    const int16_t* const functions = job.horizontal.pairs;
    // 0xD8 swaps the two middle quarters that pack() leaves out of place, so that all of a comes
    // before all of b.
    const auto in_order = [&](vec a, vec b) { return _mm256_permute4x64_epi64(rounding.pack(a, b), 0xD8); };
    for (int y = 0; y < height; y += 2)
        for (int x = 0; x < positions; x += 8 * Vectors) {
            vec sums[2][Vectors];
            for (int i = 0; i < Vectors; ++i) sums[0][i] = sums[1][i] = rounding.half;
            const int16_t* basis = functions + 2 * x;
            for (int k = 0; k < pairs; ++k, basis += 2 * positions)
                for (int row = 0; row < 2; ++row)
                    for (int i = 0; i < Vectors; ++i)
                        sums[row][i] = add_product(sums[row][i], load(basis + 16 * i),
                                                   broadcast_4(&intermediate.pairs[k][y + row]));
            if constexpr (Vectors == 1) {
                put(x, y, in_order(sums[0][0], sums[1][0]));
            } else {
                for (int row = 0; row < 2; ++row)
                    for (int i = 0; i < Vectors; i += 2)
                        put(x + 8 * i, y + row, in_order(sums[row][i], sums[row][i + 1]));
            }
        }
}

// One pass covers 8, 16 or 32 positions, depending on the size; 64 takes two passes. The vertical
// stage has to finish first, since each output row needs all columns.
INLINE void transform(const vvrix_transform_job& job, auto put_narrow, auto put_wide) {
    Intermediate intermediate;
    if (job.vertical.size <= 8)
        vertical_stage<1>(intermediate, job);
    else if (job.vertical.size == 16)
        vertical_stage<2>(intermediate, job);
    else
        vertical_stage<4>(intermediate, job);

    if (job.horizontal.size <= 8)
        horizontal_stage<1>(intermediate, job, put_narrow);
    else if (job.horizontal.size == 16)
        horizontal_stage<2>(intermediate, job, put_wide);
    else
        horizontal_stage<4>(intermediate, job, put_wide);
}

// Saturation matters here: 255 + 32767 would otherwise wrap to a negative sum.
INLINE void add_to_two_rows(uint8_t* dst, vec residual) {
    store_samples(dst, dst + kWorkStride, _mm256_adds_epi16(load_samples(dst, dst + kWorkStride), residual));
}

// Overwrites the residual in whole vectors, so even a block 4 wide needs room for 8 columns.
void inverse_transform(int16_t* residual, const vvrix_transform_job& job) {
    const auto at = [residual](int x, int y) { return residual + y * kResidualStride + x; };
    transform(
        job, [at](int x, int y, vec v) { store_halves(at(x, y), at(x, y + 1), v); },
        [at](int x, int y, vec v) { store(at(x, y), v); });
}

// Beyond a small block the basis functions are 0, and so is the residual.
void inverse_transform_add(uint8_t* dst, const vvrix_transform_job& job) {
    const auto at = [dst](int x, int y) { return dst + y * kWorkStride + x; };
    transform(
        job, [at](int x, int y, vec v) { add_to_two_rows(at(x, y), v); },
        [at](int x, int y, vec v) { store_samples(at(x, y), _mm256_adds_epi16(load_samples(at(x, y)), v)); });
}

// The weight counts in halves, so 2 keeps a residual and 1 halves it. Rows go in pairs, so the
// height should be even.
void add_residual(uint8_t* dst, const int16_t* residual, int residual_stride, int width, int height,
                  int weight, int scale) {
    // Columns beyond a block narrower than 8 get weight 0, and their samples are stored back
    // unchanged.
    const vec weights = _mm256_and_si256(words(weight), _mm256_cmpgt_epi16(words(width), columns_of_lane()));
    for (; height > 0; height -= 2, dst += 2 * kWorkStride, residual += 2 * residual_stride)
        for (int x = 0; x < width; x += 8) {
            // Keeps the product with a small weight within 16 bits. The result stays the same,
            // since 1024 at weight 1 is still 512 and ends at 255 below.
            const vec coded =
                clamp_words(load_halves(residual + x, residual + residual_stride + x), -1024, 1024);
            const vec value = clamp_words(shift_right(multiply(coded, weights), 1), -256, 255);
            // Equals (|value| * scale + 1024) >> 11, so a scale of 2048 means one: 100 at 3072
            // gives 150. Rounding the magnitude treats both signs alike.
            const vec magnitude =
                _mm256_mulhrs_epi16(_mm256_slli_epi16(_mm256_abs_epi16(value), 4), words(scale));
            add_to_two_rows(dst + x, _mm256_sign_epi16(magnitude, value));
        }
}

// The matrix has a row of outputs for each input. Outputs come 16 at a time and inputs in pairs.
// Beyond 16 outputs the input is read again after the first store, so the two must not overlap.
void lfnst_matmul(int16_t* output, int outputs, const int16_t* input, int inputs, const int8_t* matrix) {
    const Rounding rounding(7);
    for (int j = 0; j < outputs; j += 16) {
        vec low = rounding.half, high = rounding.half;
        for (int i = 0; i < inputs; i += 2) {
            const vec a = _mm256_cvtepi8_epi16(load_half(matrix + i * outputs + j)),
                      b = _mm256_cvtepi8_epi16(load_half(matrix + (i + 1) * outputs + j));
            // Unpacking splits the values by the same halves in which pack() joins them, so the
            // outputs end up in order without a permutation.
            low = add_product(low, _mm256_unpacklo_epi16(a, b), broadcast_4(input + i));
            high = add_product(high, _mm256_unpackhi_epi16(a, b), broadcast_4(input + i));
        }
        store(output + j, rounding.pack(low, high));
    }
}

}  // namespace

// Filled by position, so the order must match the table's fields.
void vvrix_dsp_transform_init_avx2(vvrix_dsp_transform* table) {
    *table = {inverse_transform, inverse_transform_add, add_residual, lfnst_matmul};
}
