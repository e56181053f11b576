// Inverse transforms and residual add for AVX2. A pass multiplies pairs of input values, broadcast, by the
// basis functions of half a line; the line's other half follows from their symmetry. Work grows with the
// extents of the coefficients, which are mostly small.
#include <immintrin.h>

#include "codec/hevc/dsp/dct_matrix.h"
#include "codec/hevc/dsp/x86/recon.h"

#define INLINE [[gnu::always_inline]] static inline

namespace hevrix {
namespace {

using vector = __m256i;

template <int depth>
constexpr int kSampleBytes = depth > 8 ? 2 : 1;

INLINE vector load(const void* from) { return _mm256_loadu_si256(static_cast<const vector*>(from)); }
INLINE void store(void* to, vector v) { _mm256_storeu_si256(static_cast<vector*>(to), v); }
INLINE __m128i load128(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
INLINE void store128(void* to, __m128i v) { _mm_storeu_si128(static_cast<__m128i*>(to), v); }
INLINE __m128i load64(const void* from) { return _mm_loadl_epi64(static_cast<const __m128i*>(from)); }
INLINE void store64(void* to, __m128i v) { _mm_storel_epi64(static_cast<__m128i*>(to), v); }
INLINE __m128i load32(const void* from) { return _mm_loadu_si32(from); }
INLINE __m128i low(vector v) { return _mm256_castsi256_si128(v); }
INLINE __m128i high(vector v) { return _mm256_extracti128_si256(v, 1); }

// ---- Adding residuals. A sum that saturates at 16 bits clips to the same sample as the exact one. ----

INLINE vector clip10(vector v) {
    return _mm256_min_epi16(_mm256_max_epi16(v, _mm256_setzero_si256()), _mm256_set1_epi16(1023));
}

// Adds 16 residuals to samples of one row, or of several rows of 4 or 8.
template <int depth>
INLINE void add_row16(uint8_t* dst, vector residual) {
    if constexpr (depth == 8) {
        const vector sum = _mm256_adds_epi16(_mm256_cvtepu8_epi16(load128(dst)), residual);
        store128(dst, _mm_packus_epi16(low(sum), high(sum)));
    } else {
        store(dst, clip10(_mm256_adds_epi16(load(dst), residual)));
    }
}

template <int depth>
INLINE void add_rows8(uint8_t* dst, int stride, vector residual) {
    if constexpr (depth == 8) {
        const __m128i samples = _mm_unpacklo_epi64(load64(dst), load64(dst + stride));
        const vector sum = _mm256_adds_epi16(_mm256_cvtepu8_epi16(samples), residual);
        const __m128i packed = _mm_packus_epi16(low(sum), high(sum));
        store64(dst, packed);
        _mm_storeh_pd(reinterpret_cast<double*>(dst + stride), _mm_castsi128_pd(packed));
    } else {
        const vector samples =
            _mm256_inserti128_si256(_mm256_castsi128_si256(load128(dst)), load128(dst + stride), 1);
        const vector sum = clip10(_mm256_adds_epi16(samples, residual));
        store128(dst, low(sum));
        store128(dst + stride, high(sum));
    }
}

template <int depth>
INLINE void add_rows4(uint8_t* dst, int stride, vector residual) {
    if constexpr (depth == 8) {
        const __m128i samples =
            _mm_unpacklo_epi64(_mm_unpacklo_epi32(load32(dst), load32(dst + stride)),
                               _mm_unpacklo_epi32(load32(dst + 2 * stride), load32(dst + 3 * stride)));
        const vector sum = _mm256_adds_epi16(_mm256_cvtepu8_epi16(samples), residual);
        const __m128i packed = _mm_packus_epi16(low(sum), high(sum));
        _mm_storeu_si32(dst, packed);
        _mm_storeu_si32(dst + stride, _mm_srli_si128(packed, 4));
        _mm_storeu_si32(dst + 2 * stride, _mm_srli_si128(packed, 8));
        _mm_storeu_si32(dst + 3 * stride, _mm_srli_si128(packed, 12));
    } else {
        const vector samples =
            _mm256_set_m128i(_mm_unpacklo_epi64(load64(dst + 2 * stride), load64(dst + 3 * stride)),
                             _mm_unpacklo_epi64(load64(dst), load64(dst + stride)));
        const vector sum = clip10(_mm256_adds_epi16(samples, residual));
        store64(dst, low(sum));
        store64(dst + stride, _mm_unpackhi_epi64(low(sum), low(sum)));
        store64(dst + 2 * stride, high(sum));
        store64(dst + 3 * stride, _mm_unpackhi_epi64(high(sum), high(sum)));
    }
}

// Adds an n x n block; residual(i) gives its values 16 i to 16 i + 15 in row order.
template <int depth, int n, typename Residual>
INLINE void add_block(uint8_t* dst, int stride, Residual residual) {
    constexpr int rows = n < 16 ? 16 / n : 1;
    for (int y = 0; y < n; y += rows, dst += rows * stride) {
        if constexpr (n == 4)
            add_rows4<depth>(dst, stride, residual(0));
        else if constexpr (n == 8)
            add_rows8<depth>(dst, stride, residual(y / 2));
        else
            for (int x = 0; x < n / 16; ++x)
                add_row16<depth>(dst + 16 * x * kSampleBytes<depth>, residual(y * n / 16 + x));
    }
}

template <int depth>
void add_residual(uint8_t* dst, int stride, const int16_t* residual, int n) {
    const auto values = [&](int i) { return load(residual + 16 * i); };
    switch (n) {
        case 4:
            return add_block<depth, 4>(dst, stride, values);
        case 8:
            return add_block<depth, 8>(dst, stride, values);
        case 16:
            return add_block<depth, 16>(dst, stride, values);
        default:
            return add_block<depth, 32>(dst, stride, values);
    }
}

template <int depth, int n>
void idct_dc_add(uint8_t* dst, int stride, const int16_t* coefficients) {
    constexpr int shift = 14 - depth;
    const vector residual = _mm256_set1_epi16((((coefficients[0] + 1) >> 1) + (1 << (shift - 1))) >> shift);
    add_block<depth, n>(dst, stride, [&](int) { return residual; });
}

template <int depth, int log2n>
void transform_skip_add(uint8_t* dst, int stride, const int16_t* coefficients) {
    constexpr int shift = 15 - depth - log2n;
    add_block<depth, 1 << log2n>(dst, stride, [&](int i) {
        const vector c = load(coefficients + 16 * i);
        if constexpr (shift == 0)
            return c;
        else  // (c + rounding) >> shift without leaving 16 bits
            return _mm256_srai_epi16(_mm256_adds_epi16(_mm256_srai_epi16(c, shift - 1), _mm256_set1_epi16(1)),
                                     1);
    });
}

// ---- 4x4 transforms: all coefficients in one vector ----

struct basis4 {
    alignas(32) int16_t columns[2][2][2][4][2];  // [rows 0 1 or 2 3][p 0 1 or 2 3][p & 1][x][row & 1]
    alignas(32) int16_t rows[2][2][4][2];        // [x 0 1 or 2 3][lane][p][x & 1]
};

template <bool dst>
constexpr basis4 kBasis4 = [] {
    constexpr int dct[4][4] = {{64, 64, 64, 64}, {83, 36, -36, -83}, {64, -64, -64, 64}, {36, -83, 83, -36}};
    const auto& matrix = dst ? kDst4 : dct;
    basis4 basis{};
    for (int j = 0; j < 4; ++j)
        for (int p = 0; p < 4; ++p) {
            for (int x = 0; x < 4; ++x) basis.columns[j / 2][p / 2][p % 2][x][j % 2] = matrix[j][p];
            for (int lane = 0; lane < 2; ++lane) basis.rows[j / 2][lane][p][j % 2] = matrix[j][p];
        }
    return basis;
}();

INLINE vector round_shift(vector sum, int shift) {
    return _mm256_srai_epi32(_mm256_add_epi32(sum, _mm256_set1_epi32(1 << (shift - 1))), shift);
}

template <int depth, bool dst>
INLINE void transform4_add(uint8_t* out, int stride, const int16_t* coefficients) {
    constexpr const basis4& basis = kBasis4<dst>;
    const __m128i rows01 = load128(coefficients), rows23 = load128(coefficients + 8);
    const vector pairs01 = _mm256_broadcastsi128_si256(_mm_unpacklo_epi16(rows01, _mm_srli_si128(rows01, 8)));
    const vector pairs23 = _mm256_broadcastsi128_si256(_mm_unpacklo_epi16(rows23, _mm_srli_si128(rows23, 8)));
    vector sums[2];
    for (int p = 0; p < 2; ++p)
        sums[p] = round_shift(_mm256_add_epi32(_mm256_madd_epi16(pairs01, load(basis.columns[0][p])),
                                               _mm256_madd_epi16(pairs23, load(basis.columns[1][p]))),
                              7);
    // Lines 0 and 2 in the low lane, 1 and 3 in the high one.
    const vector lines = _mm256_packs_epi32(sums[0], sums[1]);
    const vector x01 = load(basis.rows[0]), x23 = load(basis.rows[1]);
    sums[0] = _mm256_add_epi32(_mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0x00), x01),
                               _mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0x55), x23));
    sums[1] = _mm256_add_epi32(_mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0xaa), x01),
                               _mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0xff), x23));
    const vector residual =
        _mm256_packs_epi32(round_shift(sums[0], 20 - depth), round_shift(sums[1], 20 - depth));
    add_rows4<depth>(out, stride, _mm256_permute4x64_epi64(residual, 0xd8));
}

template <int depth>
void idst4_add(uint8_t* dst, int stride, int16_t* coefficients, int16_t*) {
    transform4_add<depth, true>(dst, stride, coefficients);
}

template <int depth>
void idct4_add(uint8_t* dst, int stride, int16_t* coefficients, int, int, int16_t*, const uint64_t*) {
    transform4_add<depth, false>(dst, stride, coefficients);
}

// ---- Larger transforms ----
//
// A pass takes its input in groups of 4 values x0 to x3 of a line, kept as the pairs (x0, x2) and (x1, x3):
// the even and the odd basis functions.

template <int n>
struct pair_groups {
    alignas(32) int32_t pairs[n / 4][2][n];  // [group][odd][line]
};

// The basis functions at the first 8 or 16 output positions. For 16 they are ordered 0-3, 8-11, 4-7, 12-15,
// so that packing two vectors puts them into order.
template <int n>
struct dct_basis {
    static constexpr int vectors = n == 32 ? 2 : 1;
    alignas(32) int16_t pairs[n / 4][2][vectors][8][2];
};

template <int n>
consteval dct_basis<n> make_dct_basis() {
    dct_basis<n> basis{};
    for (int frequency = 0; frequency < n; ++frequency)
        for (int v = 0; v < basis.vectors; ++v)
            for (int lane = 0; lane < 8; ++lane) {
                const int position = n == 32 ? lane % 4 + lane / 4 * 8 + v * 4 : lane;
                basis.pairs[frequency / 4][frequency % 2][v][lane][frequency % 4 / 2] =
                    dct_coefficient(n, frequency, position);
            }
    return basis;
}

template <int n>
constexpr dct_basis<n> kDctBasis = make_dct_basis<n>();

// One transformed line in 32 bits: its first half and its second half from the end; all of it in `first` when
// n is 8.
template <int n>
struct halves {
    vector first[dct_basis<n>::vectors], last[dct_basis<n>::vectors];
};

// Which groups of a line count. Lines of 32 have a bit for each, as their coded blocks are often scattered;
// for shorter ones it is the number of groups, because looking for bits costs more than it saves.
template <int n, typename Add>
INLINE void for_each_group(unsigned groups, Add add) {
    if constexpr (n == 32)
        for (; groups; groups &= groups - 1) add(__builtin_ctz(groups));
    else
        for (int g = 0; g < static_cast<int>(groups); ++g) add(g);
}

// Two lines at a time share the loads of the basis functions.
template <int n, int shift>
INLINE void transform_lines(halves<n> out[2], const pair_groups<n>& in, unsigned groups, int first,
                            int second) {
    constexpr int vectors = dct_basis<n>::vectors;
    const int lines[2] = {first, second};
    vector even[2][vectors], odd[2][vectors];
    for (int i = 0; i < 2; ++i)
        for (int v = 0; v < vectors; ++v) {
            even[i][v] = _mm256_set1_epi32(1 << (shift - 1));
            odd[i][v] = _mm256_setzero_si256();
        }
    const auto add_group = [&](int g) __attribute__((always_inline)) {
        const auto& basis = kDctBasis<n>.pairs[g];
        for (int i = 0; i < 2; ++i) {
            const vector even_pair = _mm256_set1_epi32(in.pairs[g][0][lines[i]]);
            const vector odd_pair = _mm256_set1_epi32(in.pairs[g][1][lines[i]]);
            for (int v = 0; v < vectors; ++v) {
                even[i][v] = _mm256_add_epi32(even[i][v], _mm256_madd_epi16(even_pair, load(basis[0][v])));
                odd[i][v] = _mm256_add_epi32(odd[i][v], _mm256_madd_epi16(odd_pair, load(basis[1][v])));
            }
        }
    };
    for_each_group<n>(groups, add_group);
    for (int i = 0; i < 2; ++i)
        for (int v = 0; v < vectors; ++v) {
            out[i].first[v] = _mm256_srai_epi32(_mm256_add_epi32(even[i][v], odd[i][v]), shift);
            if constexpr (n > 8)
                out[i].last[v] = _mm256_srai_epi32(_mm256_sub_epi32(even[i][v], odd[i][v]), shift);
        }
}

// The coefficient rows as groups for the vertical pass; columns beyond the extent may be left out.
template <int n>
INLINE void pair_rows(pair_groups<n>& out, const int16_t* coefficients, int columns, int groups) {
    for (int g = 0; g < groups; ++g)
        for (int odd = 0; odd < 2; ++odd) {
            const int16_t* row = coefficients + (4 * g + odd) * n;
            for (int x = 0; x < columns; x += 8) {
                const __m128i a = load128(row + x), b = load128(row + 2 * n + x);
                store128(&out.pairs[g][odd][x], _mm_unpacklo_epi16(a, b));
                store128(&out.pairs[g][odd][x + 4], _mm_unpackhi_epi16(a, b));
            }
        }
}

// Stores the lines a and b of the vertical pass as pairs for the horizontal one.
template <int n>
INLINE void pair_lines(int32_t* out, const halves<n>& a, const halves<n>& b) {
    const vector forward =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15));
    const vector backward =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(6, 7, 14, 15, 4, 5, 12, 13, 2, 3, 10, 11, 0, 1, 8, 9));
    constexpr int lane_step = n == 32 ? 8 : 4;
    for (int v = 0; v < dct_basis<n>::vectors; ++v) {
        const vector first = _mm256_shuffle_epi8(_mm256_packs_epi32(a.first[v], b.first[v]), forward);
        store128(out + 4 * v, low(first));
        store128(out + 4 * v + lane_step, high(first));
        if constexpr (n > 8) {
            const vector last = _mm256_shuffle_epi8(_mm256_packs_epi32(a.last[v], b.last[v]), backward);
            store128(out + n - 4 - 4 * v, low(last));
            store128(out + n - 4 - 4 * v - lane_step, high(last));
        }
    }
}

template <int depth, int n>
INLINE void add_line(uint8_t* dst, const halves<n>& line) {
    const __m128i same = _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    const __m128i reversed = _mm_setr_epi8(14, 15, 12, 13, 10, 11, 8, 9, 6, 7, 4, 5, 2, 3, 0, 1);
    if constexpr (n == 16) {
        const vector both = _mm256_permute4x64_epi64(_mm256_packs_epi32(line.first[0], line.last[0]), 0xd8);
        add_row16<depth>(dst, _mm256_shuffle_epi8(both, _mm256_set_m128i(reversed, same)));
    } else {
        add_row16<depth>(dst, _mm256_packs_epi32(line.first[0], line.first[1]));
        const vector last = _mm256_shuffle_epi8(_mm256_packs_epi32(line.last[0], line.last[1]),
                                                _mm256_broadcastsi128_si256(reversed));
        add_row16<depth>(dst + 16 * kSampleBytes<depth>, _mm256_permute4x64_epi64(last, 0x4e));
    }
}

template <int depth, int n>
INLINE void add_lines(uint8_t* dst, int stride, const pair_groups<n>& lines, unsigned groups) {
    for (int y = 0; y < n; y += 2, dst += 2 * stride) {
        halves<n> two[2];
        transform_lines<n, 20 - depth>(two, lines, groups, y, y + 1);
        if constexpr (n == 8) {
            const vector rows = _mm256_packs_epi32(two[0].first[0], two[1].first[0]);
            add_rows8<depth>(dst, stride, _mm256_permute4x64_epi64(rows, 0xd8));
        } else {
            add_line<depth>(dst, two[0]);
            add_line<depth>(dst + stride, two[1]);
        }
    }
}

template <int depth, int n>
void idct_add(uint8_t* dst, int stride, int16_t* coefficients, int column_extent, int row_extent, int16_t*,
              const uint64_t* coded) {
    pair_groups<n> columns, lines;
    pair_rows<n>(columns, coefficients, column_extent, row_extent / 4);
    unsigned column_groups = n == 32 ? 0 : column_extent / 4;
    for (int g = 0; g < column_extent / 4; ++g) {
        const unsigned row_groups = n == 32 ? *coded >> 8 * g & 0xff : row_extent / 4;
        if (row_groups == 0) continue;
        if (n == 32) column_groups |= 1u << g;
        for (int odd = 0; odd < 2; ++odd) {
            halves<n> two[2];
            transform_lines<n, 7>(two, columns, row_groups, 4 * g + odd, 4 * g + odd + 2);
            pair_lines<n>(lines.pairs[g][odd], two[0], two[1]);
        }
    }
    // With the groups known, the basis functions stay in registers.
    if (column_groups == 1)
        add_lines<depth, n>(dst, stride, lines, 1);
    else if (n < 32 && column_groups == 2)
        add_lines<depth, n>(dst, stride, lines, 2);
    else
        add_lines<depth, n>(dst, stride, lines, column_groups);
}

template <int depth>
void install(HEVRIX_DSP_MAIN* table) {
    table->add_residual = add_residual<depth>;
    table->idst4_add = idst4_add<depth>;
    table->transform_skip_add[0] = transform_skip_add<depth, 2>;
    table->transform_skip_add[1] = transform_skip_add<depth, 3>;
    table->transform_skip_add[2] = transform_skip_add<depth, 4>;
    table->transform_skip_add[3] = transform_skip_add<depth, 5>;
    table->idct_add[0] = idct4_add<depth>;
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

void hevrix_dsp_transform_init_avx2(HEVRIX_DSP_MAIN* table, int bit_depth) {
    bit_depth == 8 ? hevrix::install<8>(table) : hevrix::install<10>(table);
}
