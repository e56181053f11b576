// Inverse transforms and residual add, portable forms (H.265 clauses 8.6.4 and 8.6.5).
#include <algorithm>
#include <array>
#include <cstdint>

#include "codec/hevc/dsp/dct_matrix.h"
#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/dsp/sample.h"
#include "codec/hevc/dsp/x86/recon.h"

namespace hevrix {
namespace {

// The odd basis functions of the n-point DCT; the even ones are those of the n/2-point DCT.
template <int n>
constexpr auto kOddBasis = [] {
    // Only the first n/2 positions are stored. Odd functions are antisymmetric, so the other half
    // is the same with the sign turned.
    std::array<std::array<int16_t, n / 2>, n / 2> basis{};
    for (int k = 0; k < n / 2; ++k)
        for (int p = 0; p < n / 2; ++p) basis[k][p] = dct_coefficient(n, 2 * k + 1, p);
    return basis;
}();

// Most coefficients are zero, so each basis function is added only where there is something to add.
template <int n>
void inverse_dct(const int16_t* in, int step, int* out) {
    // The recursion ends at the constant basis function, whose coefficient is 64 at every
    // position.
    if constexpr (n == 1) {
        out[0] = 64 * in[0];
    } else {
        int even[n / 2], odd[n / 2] = {};
        // The even inputs form a transform of half the size, reached by doubling the step: for n =
        // 4, inputs 0 and 2 go down and 1 and 3 are added here.
        inverse_dct<n / 2>(in, 2 * step, even);
        for (int k = 0; k < n / 2; ++k)
            if (const int16_t value = in[(2 * k + 1) * step])
                for (int p = 0; p < n / 2; ++p) odd[p] += kOddBasis<n>[k][p] * value;
        for (int p = 0; p < n / 2; ++p) {
            out[p] = even[p] + odd[p];
            out[n - 1 - p] = even[p] - odd[p];
        }
    }
}

// A direct matrix product; the sine basis lacks the mirror symmetry that inverse_dct uses to halve
// its work.
void inverse_dst4(const int16_t* in, int step, int* out) {
    for (int p = 0; p < 4; ++p) {
        out[p] = 0;
        for (int k = 0; k < 4; ++k) out[p] += kDst4[k][p] * in[k * step];
    }
}

// Transforms the columns of `from` into the rows of `to`, so that two passes restore the orientation.
template <int n, bool dst>
void transform_pass(int16_t* to, const int16_t* from, int shift) {
    for (int i = 0; i < n; ++i) {
        int out[n];
        if constexpr (dst)
            inverse_dst4(from + i, n, out);
        else
            inverse_dct<n>(from + i, n, out);
        // Rounds to nearest and limits to 16 bits, as the result must fit the input of the next
        // pass.
        for (int p = 0; p < n; ++p)
            to[i * n + p] = std::clamp((out[p] + (1 << (shift - 1))) >> shift, -32768, 32767);
    }
}

// Adds a packed n x n residual and then clears it, so the coefficient buffer is all zero again for
// the next block.
template <int depth>
void add_residual(uint8_t* dst, int stride, int16_t* residual, int n) {
    for (int y = 0; y < n; ++y, dst += stride) {
        auto* row = reinterpret_cast<sample<depth>*>(dst);
        for (int x = 0; x < n; ++x) row[x] = clip_sample<depth>(row[x] + residual[y * n + x]);
    }
    std::fill_n(residual, n * n, int16_t{0});
}

// The second pass writes back over the coefficients, so scratch needs n * n entries and must not
// overlap them. Its shift is 12 at 8 bits and 10 at 10 bits.
template <int depth, int n, bool dst>
void transform_add(uint8_t* out, int stride, int16_t* coefficients, int16_t* scratch) {
    transform_pass<n, dst>(scratch, coefficients, 7);
    transform_pass<n, dst>(coefficients, scratch, 20 - depth);
    add_residual<depth>(out, stride, coefficients, n);
}

// The ignored arguments only describe where coefficients lie; the portable form finds zeros by
// testing each odd input.
template <int depth, int n>
void idct_add(uint8_t* dst, int stride, int16_t* coefficients, int /*columns*/, int /*rows*/,
              int16_t* scratch, const uint64_t* /*mask*/) {
    transform_add<depth, n, false>(dst, stride, coefficients, scratch);
}

// Both passes reduced to one value, for blocks with nothing but the first coefficient: the factor
// 64 cancels against part of each shift. At 8 bits 100 becomes 50 after the first pass and (50 +
// 32) >> 6 = 1 after the second.
template <int depth, int n>
void idct_dc_add(uint8_t* dst, int stride, int16_t* coefficients) {
    constexpr int shift = 14 - depth;
    const int residual = (((coefficients[0] + 1) >> 1) + (1 << (shift - 1))) >> shift;
    // Only this entry is cleared, so the rest must already be zero.
    coefficients[0] = 0;
    for (int y = 0; y < n; ++y, dst += stride) {
        auto* row = reinterpret_cast<sample<depth>*>(dst);
        for (int x = 0; x < n; ++x) row[x] = clip_sample<depth>(row[x] + residual);
    }
}

template <int depth, int log2n>
void transform_skip_add(uint8_t* dst, int stride, int16_t* coefficients) {
    // The shift is 5 for 4x4 at 8 bits, with rounding 16, and falls to 0 for 32x32 at 10 bits,
    // where there is nothing to round.
    constexpr int n = 1 << log2n, shift = 15 - depth - log2n, rounding = shift > 0 ? 1 << shift >> 1 : 0;
    for (int i = 0; i < n * n; ++i)
        coefficients[i] = static_cast<int16_t>((coefficients[i] + rounding) >> shift);
    add_residual<depth>(dst, stride, coefficients, n);
}

// The arrays are indexed by log2 of the size minus 2. Other members of the table are left alone.
template <int depth>
void install(HEVRIX_DSP_MAIN* table) {
    table->add_residual = add_residual<depth>;
    table->idst4_add = transform_add<depth, 4, true>;
    table->transform_skip_add[0] = transform_skip_add<depth, 2>;
    table->transform_skip_add[1] = transform_skip_add<depth, 3>;
    table->transform_skip_add[2] = transform_skip_add<depth, 4>;
    table->transform_skip_add[3] = transform_skip_add<depth, 5>;
    table->idct_add[0] = idct_add<depth, 4>;
    table->idct_add[1] = idct_add<depth, 8>;
    table->idct_add[2] = idct_add<depth, 16>;
    table->idct_add[3] = idct_add<depth, 32>;
    table->idct_dc_add[0] = idct_dc_add<depth, 4>;
    table->idct_dc_add[1] = idct_dc_add<depth, 8>;
    table->idct_dc_add[2] = idct_dc_add<depth, 16>;
    table->idct_dc_add[3] = idct_dc_add<depth, 32>;
}

}  // namespace
}  // namespace hevrix

// Depths other than 8 and 10 leave the table untouched. The portable forms go in first, so any
// entry the AVX2 setup does not replace stays usable.
void hevrix_dsp_transform_init(HEVRIX_DSP_MAIN* table, int bit_depth) {
    if (bit_depth == 8)
        hevrix::install<8>(table);
    else if (bit_depth == 10)
        hevrix::install<10>(table);
    else
        return;
#if defined(__x86_64__)
    if (hevrix_cpu_avx2) hevrix_dsp_transform_init_avx2(table, bit_depth);
#endif
}
