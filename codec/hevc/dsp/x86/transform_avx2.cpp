// Inverse transforms and residual add for AVX2. A pass multiplies pairs of input values, broadcast, by the
// basis functions of half a line; the line's other half follows from their symmetry. Work grows with the
// extents of the coefficients, which are mostly small.
#include "codec/hevc/dsp/dct_matrix.h"
#include "codec/hevc/dsp/x86/recon.h"
#include "codec/hevc/dsp/x86/rows_avx2.h"

namespace hevrix {
namespace {

// ---- Adding residuals ----

// A sum that saturates at 16 bits clips to the same sample as the exact one.
template <int n, typename T>
INLINE void add_rows(T* dst, int stride, vec residual) {
    const vec sum = _mm256_adds_epi16(load_rows<n>(dst, stride), residual);
    store_rows<n>(dst, stride, sizeof(T) == 1 ? sum : clip10(sum));
}

// Adds an n x n block; residual(i) gives its values 16 i to 16 i + 15 in row order.
template <int depth, int n, typename Residual>
INLINE void add_block(uint8_t* out, int pitch, Residual residual) {
    auto* dst = reinterpret_cast<Sample<depth>*>(out);
    const int stride = pitch / static_cast<int>(sizeof(*dst));
    for (int i = 0; i < n * n / 16; ++i)
        add_rows<n>(dst + 16 * i / n * stride + 16 * i % n, stride, residual(i));
}

// Loads values and leaves zeros.
INLINE vec take(int16_t* values) {
    const vec taken = load(values);
    store(values, _mm256_setzero_si256());
    return taken;
}
INLINE __m128i take_half(int16_t* values) {
    const __m128i taken = load_half(values);
    store_half(values, _mm_setzero_si128());
    return taken;
}

template <int depth>
void add_residual(uint8_t* dst, int stride, int16_t* residual, int n) {
    const auto values = [&](int i) { return take(residual + 16 * i); };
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
void idct_dc_add(uint8_t* dst, int stride, int16_t* coefficients) {
    constexpr int shift = 14 - depth;
    const vec residual = _mm256_set1_epi16((((coefficients[0] + 1) >> 1) + (1 << (shift - 1))) >> shift);
    coefficients[0] = 0;
    add_block<depth, n>(dst, stride, [&](int) { return residual; });
}

template <int depth, int log2n>
void transform_skip_add(uint8_t* dst, int stride, int16_t* coefficients) {
    constexpr int shift = 15 - depth - log2n;
    add_block<depth, 1 << log2n>(dst, stride, [&](int i) {
        const vec c = take(coefficients + 16 * i);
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

INLINE vec round_shift(vec sum, int shift) {
    return _mm256_srai_epi32(_mm256_add_epi32(sum, _mm256_set1_epi32(1 << (shift - 1))), shift);
}

template <int depth, bool dst>
INLINE void transform4_add(uint8_t* out, int stride, int16_t* coefficients) {
    constexpr const basis4& basis = kBasis4<dst>;
    const __m128i rows01 = take_half(coefficients), rows23 = take_half(coefficients + 8);
    const vec pairs01 = _mm256_broadcastsi128_si256(_mm_unpacklo_epi16(rows01, _mm_srli_si128(rows01, 8)));
    const vec pairs23 = _mm256_broadcastsi128_si256(_mm_unpacklo_epi16(rows23, _mm_srli_si128(rows23, 8)));
    vec sums[2];
    for (int p = 0; p < 2; ++p)
        sums[p] = round_shift(_mm256_add_epi32(_mm256_madd_epi16(pairs01, load(basis.columns[0][p])),
                                               _mm256_madd_epi16(pairs23, load(basis.columns[1][p]))),
                              7);
    // Lines 0 and 2 in the low lane, 1 and 3 in the high one.
    const vec lines = _mm256_packs_epi32(sums[0], sums[1]);
    const vec x01 = load(basis.rows[0]), x23 = load(basis.rows[1]);
    sums[0] = _mm256_add_epi32(_mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0x00), x01),
                               _mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0x55), x23));
    sums[1] = _mm256_add_epi32(_mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0xaa), x01),
                               _mm256_madd_epi16(_mm256_shuffle_epi32(lines, 0xff), x23));
    const vec residual =
        _mm256_packs_epi32(round_shift(sums[0], 20 - depth), round_shift(sums[1], 20 - depth));
    add_block<depth, 4>(out, stride, [&](int) { return _mm256_permute4x64_epi64(residual, 0xd8); });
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
    vec first[dct_basis<n>::vectors], last[dct_basis<n>::vectors];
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
    vec even[2][vectors], odd[2][vectors];
    for (int i = 0; i < 2; ++i)
        for (int v = 0; v < vectors; ++v) {
            even[i][v] = _mm256_set1_epi32(1 << (shift - 1));
            odd[i][v] = _mm256_setzero_si256();
        }
    const auto add_group = [&](int g) __attribute__((always_inline)) {
        const auto& basis = kDctBasis<n>.pairs[g];
        for (int i = 0; i < 2; ++i) {
            const vec even_pair = _mm256_set1_epi32(in.pairs[g][0][lines[i]]);
            const vec odd_pair = _mm256_set1_epi32(in.pairs[g][1][lines[i]]);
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
INLINE void pair_rows(pair_groups<n>& out, int16_t* coefficients, int columns, int groups) {
    for (int g = 0; g < groups; ++g)
        for (int odd = 0; odd < 2; ++odd) {
            int16_t* const row = coefficients + (4 * g + odd) * n;
            for (int x = 0; x < columns; x += 8) {
                const __m128i a = take_half(row + x), b = take_half(row + 2 * n + x);
                store_half(&out.pairs[g][odd][x], _mm_unpacklo_epi16(a, b));
                store_half(&out.pairs[g][odd][x + 4], _mm_unpackhi_epi16(a, b));
            }
        }
}

// Stores the lines a and b of the vertical pass as pairs for the horizontal one.
template <int n>
INLINE void pair_lines(int32_t* out, const halves<n>& a, const halves<n>& b) {
    const vec forward =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15));
    const vec backward =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(6, 7, 14, 15, 4, 5, 12, 13, 2, 3, 10, 11, 0, 1, 8, 9));
    constexpr int lane_step = n == 32 ? 8 : 4;
    for (int v = 0; v < dct_basis<n>::vectors; ++v) {
        const vec first = _mm256_shuffle_epi8(_mm256_packs_epi32(a.first[v], b.first[v]), forward);
        store_half(out + 4 * v, low_half(first));
        store_half(out + 4 * v + lane_step, high_half(first));
        if constexpr (n > 8) {
            const vec last = _mm256_shuffle_epi8(_mm256_packs_epi32(a.last[v], b.last[v]), backward);
            store_half(out + n - 4 - 4 * v, low_half(last));
            store_half(out + n - 4 - 4 * v - lane_step, high_half(last));
        }
    }
}

template <int n, typename T>
INLINE void add_line(T* dst, const halves<n>& line) {
    const __m128i same = _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    const __m128i reversed = _mm_setr_epi8(14, 15, 12, 13, 10, 11, 8, 9, 6, 7, 4, 5, 2, 3, 0, 1);
    if constexpr (n == 16) {
        const vec both = _mm256_permute4x64_epi64(_mm256_packs_epi32(line.first[0], line.last[0]), 0xd8);
        add_rows<16>(dst, 0, _mm256_shuffle_epi8(both, _mm256_set_m128i(reversed, same)));
    } else {
        add_rows<16>(dst, 0, _mm256_packs_epi32(line.first[0], line.first[1]));
        const vec last = _mm256_shuffle_epi8(_mm256_packs_epi32(line.last[0], line.last[1]),
                                             _mm256_broadcastsi128_si256(reversed));
        add_rows<16>(dst + 16, 0, _mm256_permute4x64_epi64(last, 0x4e));
    }
}

template <int depth, int n>
INLINE void add_lines(uint8_t* out, int pitch, const pair_groups<n>& lines, unsigned groups) {
    auto* dst = reinterpret_cast<Sample<depth>*>(out);
    const int stride = pitch / static_cast<int>(sizeof(*dst));
    for (int y = 0; y < n; y += 2, dst += 2 * stride) {
        halves<n> two[2];
        transform_lines<n, 20 - depth>(two, lines, groups, y, y + 1);
        if constexpr (n == 8) {
            const vec rows = _mm256_packs_epi32(two[0].first[0], two[1].first[0]);
            add_rows<8>(dst, stride, _mm256_permute4x64_epi64(rows, 0xd8));
        } else {
            add_line(dst, two[0]);
            add_line(dst + stride, two[1]);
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
