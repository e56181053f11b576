// Intra prediction for AVX2.
#include "codec/hevc/dsp/intra_angles.h"
#include "codec/hevc/dsp/x86/recon.h"
#include "codec/hevc/dsp/x86/rows_avx2.h"

namespace hevrix {
namespace {

// Fills blocks of 4 to 32 samples a side from the samples above and to the left, and can smooth
// those samples beforehand. The kernels for one bit depth are put into a table; they cast untyped
// pointers to samples, so a stride counts samples, not bytes. Predictions work on vectors of
// sixteen 16-bit values that hold one row of 16, two rows of 8 or four rows of 4, and a block of
// 32 takes two vectors for a row. A side pointer addresses the sample next to the block's first
// row or column, with the corner at index -1. The edge filters alter a block that is already
// predicted, so they have to run after the prediction.
constexpr int log2_of(int n) { return n == 4 ? 2 : n == 8 ? 3 : n == 16 ? 4 : 5; }

// The first samples of a row, repeated for every row of the vector.
template <int n, typename T>
INLINE vec repeat_row(const T* row) {
    // Sixteen values are loaded whatever n is, so the row has to be readable that far even for a
    // block of 4.
    const vec v = load_wide(row);
    if constexpr (n >= 16) return v;
    // 0x44 picks the 64-bit quarters 0, 1, 0, 1, so both halves of the vector get the same eight
    // values.
    if constexpr (n == 8) return _mm256_permute4x64_epi64(v, 0x44);
    return _mm256_broadcastq_epi64(low_half(v));
}

// One value for each row of the vector.
template <int n, typename T>
INLINE vec per_row(const T* values) {
    // As many values are read as the vector has rows: one here, two for n = 8, four for n = 4.
    if constexpr (n >= 16) return _mm256_set1_epi16(values[0]);
    if constexpr (n == 8) return _mm256_set_m128i(_mm_set1_epi16(values[1]), _mm_set1_epi16(values[0]));
    // The product copies a value into four 16-bit lanes: 5 becomes 0x0005000500050005. Values must
    // lie between 0 and 65535, or they would carry into the next lane.
    return _mm256_setr_epi64x(values[0] * 0x0001000100010001ll, values[1] * 0x0001000100010001ll,
                              values[2] * 0x0001000100010001ll, values[3] * 0x0001000100010001ll);
}

// ---- Planar, DC, horizontal, vertical ----

template <int depth, int n>
void pred_planar(void* out, int stride, const void* top_side, const void* left_side) {
    auto* dst = static_cast<Sample<depth>*>(out);
    const auto* top = static_cast<const Sample<depth>*>(top_side);
    const auto* left = static_cast<const Sample<depth>*>(left_side);
    constexpr int rows = n < 16 ? 16 / n : 1, parts = n == 32 ? 2 : 1;
    static constexpr uint16_t row_numbers[4] = {1, 2, 3, 4};
    static constexpr uint16_t columns[32] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                             16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31};
    // The terms of the sides' ends and of the top row change by the same amount from row to row. Sums of
    // 10-bit samples need all 16 bits, without a sign.
    const vec left_end = _mm256_set1_epi16(left[n]), top_end = _mm256_set1_epi16(top[n]);
    // Row y needs n * above + (y + 1) * (left_end - above) + (x + 1) * top_end + n, which is kept
    // in sum, and weight * left[y], which is added when the row is written.
    vec sum[parts], change[parts], weight[parts];
    for (int i = 0; i < parts; ++i) {
        const vec above = repeat_row<n>(top + 16 * i), x = repeat_row<n>(columns + 16 * i);
        weight[i] = _mm256_sub_epi16(_mm256_set1_epi16(n - 1), x);
        change[i] = _mm256_sub_epi16(left_end, above);
        sum[i] =
            _mm256_add_epi16(_mm256_mullo_epi16(_mm256_add_epi16(x, _mm256_set1_epi16(1)), top_end),
                             _mm256_add_epi16(_mm256_slli_epi16(above, log2_of(n)), _mm256_set1_epi16(n)));
        // The vector's rows start at different heights: for n = 4 they take the change 1, 2, 3 and
        // 4 times, for n = 8 once and twice, and for larger blocks once.
        sum[i] = _mm256_add_epi16(sum[i], _mm256_mullo_epi16(change[i], per_row<n>(row_numbers)));
        // From here on change is the step from one vector to the next, so it is multiplied by the
        // rows in a vector: shifts of 2, 1 and 0 for 4, 2 and 1 rows.
        change[i] = _mm256_slli_epi16(change[i], rows == 4 ? 2 : rows - 1);
    }
    for (int y = 0; y < n; y += rows, dst += rows * stride) {
        const vec beside = per_row<n>(left + y);
        for (int i = 0; i < parts; ++i) {
            // A negative change wraps around in 16 bits, which does no harm because the full sum
            // is never negative and at most 64 * 1023 + 32 = 65504. The shift that follows has to
            // be the logical one, as sums above 32767 would look negative to an arithmetic shift.
            const vec all = _mm256_add_epi16(sum[i], _mm256_mullo_epi16(weight[i], beside));
            store_rows<n>(dst + 16 * i, stride, _mm256_srli_epi16(all, log2_of(n) + 1));
            sum[i] = _mm256_add_epi16(sum[i], change[i]);
        }
    }
}

// Fills the block with the rounded mean of the n samples above and the n to the left. With n = 4,
// 10 above and 20 on the left, the sum is 4 + 40 + 80 = 124, and 124 >> 3 gives 15.
template <int depth, int n>
void pred_dc(void* out, int stride, const void* top_side, const void* left_side) {
    auto* dst = static_cast<Sample<depth>*>(out);
    const auto* top = static_cast<const Sample<depth>*>(top_side);
    const auto* left = static_cast<const Sample<depth>*>(left_side);
    // Starting at n, half of the divisor 2n, makes the shift round to nearest.
    int sum = n;
    for (int i = 0; i < n; ++i) sum += top[i] + left[i];
    const vec dc = _mm256_set1_epi16(sum >> (log2_of(n) + 1));
    constexpr int rows = n < 16 ? 16 / n : 1;
    for (int y = 0; y < n; y += rows, dst += rows * stride)
        for (int x = 0; x < n; x += 16) store_rows<n>(dst + x, stride, dc);
}

// Goes down one strip of up to 16 columns at a time, so that the row above is loaded once for each
// strip. dst stays at the block's start and the row offset is computed instead.
template <int depth, int n>
void pred_vertical(void* out, int stride, const void* top_side) {
    auto* dst = static_cast<Sample<depth>*>(out);
    const auto* top = static_cast<const Sample<depth>*>(top_side);
    constexpr int rows = n < 16 ? 16 / n : 1;
    for (int x = 0; x < n; x += 16) {
        const vec above = repeat_row<n>(top + x);
        for (int y = 0; y < n; y += rows) store_rows<n>(dst + y * stride + x, stride, above);
    }
}

// Each vector takes the next 16 / n samples of the left side, one for each of its rows, and is
// repeated across the block's width.
template <int depth, int n>
void pred_horizontal(void* out, int stride, const void* left_side) {
    auto* dst = static_cast<Sample<depth>*>(out);
    const auto* left = static_cast<const Sample<depth>*>(left_side);
    constexpr int rows = n < 16 ? 16 / n : 1;
    for (int y = 0; y < n; y += rows, dst += rows * stride) {
        const vec beside = per_row<n>(left + y);
        for (int x = 0; x < n; x += 16) store_rows<n>(dst + x, stride, beside);
    }
}

// ---- Boundary filters, for blocks of up to 16 ----

template <typename T>
INLINE void store_row(T* dst, int log2_size, vec v) {
    // The whole vector goes to a buffer first, since the block may be narrower than 16 and the
    // samples to its right must not be overwritten.
    alignas(32) T row[16];
    store_rows<16>(row, 0, v);
    if (log2_size == 2)
        __builtin_memcpy(dst, row, 4 * sizeof(T));
    else if (log2_size == 3)
        __builtin_memcpy(dst, row, 8 * sizeof(T));
    else
        __builtin_memcpy(dst, row, 16 * sizeof(T));
}

// Adds half the slope of the top side to the first row: left[0] + ((top[x] - top[-1]) >> 1). Only
// this row is written, and its old contents are not read.
template <int depth>
void filter_edge_horizontal(void* out, int, int log2_size, const void* top_side, const void* left_side) {
    const auto* top = static_cast<const Sample<depth>*>(top_side);
    const int left = *static_cast<const Sample<depth>*>(left_side);
    // The arithmetic shift rounds down, so a difference of -3 gives -2.
    const vec slope = _mm256_srai_epi16(_mm256_sub_epi16(load_wide(top), _mm256_set1_epi16(top[-1])), 1);
    vec row = _mm256_add_epi16(slope, _mm256_set1_epi16(left));
    // At 10 bits the sum can lie between -512 and 1534 and is clipped here. At 8 bits it can lie
    // between -128 and 382, and the result relies on store_rows to saturate when it narrows.
    if constexpr (depth > 8) row = clip10(row);
    store_row(static_cast<Sample<depth>*>(out), log2_size, row);
}

// Blends the first row and column of a flat block with the samples beside them, 1 part side to 3
// parts block. The corner touches both sides and takes one part of each to 2 of the block.
template <int depth>
void filter_edge_dc(void* out, int stride, int log2_size, const void* top_side, const void* left_side) {
    auto* dst = static_cast<Sample<depth>*>(out);
    const auto* top = static_cast<const Sample<depth>*>(top_side);
    const auto* left = static_cast<const Sample<depth>*>(left_side);
    // The mean is taken from the block itself, so the block must still be as pred_dc left it, and
    // it must be read before store_row overwrites this sample.
    const int dc = *dst;
    const vec row = _mm256_add_epi16(load_wide(top), _mm256_set1_epi16(3 * dc + 2));
    store_row(dst, log2_size, _mm256_srli_epi16(row, 2));
    *dst = (left[0] + 2 * dc + top[0] + 2) >> 2;
    // The column starts at row 1 because the corner is already final.
    for (int y = 1; y < 1 << log2_size; ++y) dst[y * stride] = (left[y] + 3 * dc + 2) >> 2;
}

// ---- Smoothing of the reference samples ----

// (a + 2 b + c + 2) >> 2 by averages, which round up: the first one has to take that back.
INLINE vec weigh_1_2_1(vec a, vec b, vec c, uint8_t) {
    // With a = 1, b = 3, c = 2 the first average is 2 and odd is 1, which leaves 1; averaged with
    // 3 this gives 2, as does 11 >> 2. Without the correction the result would be 3.
    const vec odd = _mm256_and_si256(_mm256_xor_si256(a, c), _mm256_set1_epi8(1));
    return _mm256_avg_epu8(_mm256_sub_epi8(_mm256_avg_epu8(a, c), odd), b);
}
// The last parameter carries no value; its type selects the form for 8-bit or 16-bit samples.
INLINE vec weigh_1_2_1(vec a, vec b, vec c, uint16_t) {
    const vec odd = _mm256_and_si256(_mm256_xor_si256(a, c), _mm256_set1_epi16(1));
    return _mm256_avg_epu16(_mm256_sub_epi16(_mm256_avg_epu16(a, c), odd), b);
}

// Smooths `bytes` bytes, 8 or a multiple of 16, with 1 2 1.
template <typename T, int bytes>
INLINE void smooth(const T* in, T* out) {
    // The last sample has no neighbour beyond it and is kept as it is. The loop computes a value
    // for it from whatever follows in memory, which is replaced at the end.
    const T last = in[bytes / sizeof(T) - 1];
    for (int i = 0; i < bytes; i += 32) {
        const T* from = in + i / sizeof(T);
        T* to = out + i / sizeof(T);
        // Each step also reads the sample before its first and the one after its last, and always
        // whole vectors, so in must be readable beyond the given bytes. The output must not
        // overlap it, as a later step would then read a sample that is already smoothed.
        const vec smoothed = weigh_1_2_1(load(from - 1), load(from), load(from + 1), T());
        if constexpr (bytes >= 32)
            store(to, smoothed);
        else if constexpr (bytes == 16)
            store_half(to, low_half(smoothed));
        else
            store64(to, low_half(smoothed));
    }
    out[bytes / sizeof(T) - 1] = last;
}

// Smooths 2n samples of each side, since angular modes can reach that far. Both sides must hold
// the corner at index -1, as each one's first sample is weighed with it.
template <int depth>
void filter_ref(const void* top_side, const void* left_side, void* top_result, void* left_result,
                int log2_size) {
    using T = Sample<depth>;
    const auto *top = static_cast<const T*>(top_side), *left = static_cast<const T*>(left_side);
    auto *top_out = static_cast<T*>(top_result), *left_out = static_cast<T*>(left_result);
    // Turns the size into a constant, from which smooth derives its byte count and its kind of
    // store.
    const auto both = [&]<int n>() {
        smooth<T, 2 * n * sizeof(T)>(top, top_out);
        smooth<T, 2 * n * sizeof(T)>(left, left_out);
    };
    switch (log2_size) {
        case 2:
            both.template operator()<4>();
            break;
        case 3:
            both.template operator()<8>();
            break;
        case 4:
            both.template operator()<16>();
            break;
        default:
            both.template operator()<32>();
    }
    // The corner's neighbours are the first samples of the two sides. The unfiltered inputs are
    // used, and both outputs get the same value.
    top_out[-1] = left_out[-1] = (top[0] + 2 * top[-1] + left[0] + 2) >> 2;
}

// Replaces a side of 64 samples by a straight line from the corner to the last sample, both of
// which keep their values. With a corner of 100 and an end of 164, out[0] is (6400 + 64 + 32) >> 6
// = 101 and out[63] is 164.
template <typename T>
INLINE void interpolate_side(const T* in, T* out) {
    const int corner = in[-1], end = in[63];
    // (63 - i) * corner + (i + 1) * end + 32, in 16 bits without a sign
    const vec numbers = _mm256_setr_epi16(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16);
    // The formula is rearranged to 64 * corner + (i + 1) * (end - corner) + 32, so that one
    // product is enough. A falling line makes the product negative, but the sum stays between 32
    // and 65504 and survives the wrap.
    vec sum = _mm256_add_epi16(_mm256_mullo_epi16(numbers, _mm256_set1_epi16(end - corner)),
                               _mm256_set1_epi16(64 * corner + 32));
    // Sixteen samples on, i + 1 has grown by 16, so an addition replaces the multiplication.
    const vec change = _mm256_set1_epi16(16 * (end - corner));
    for (int i = 0; i < 64; i += 16) {
        store_rows<16>(out + i, 0, _mm256_srli_epi16(sum, 6));
        sum = _mm256_add_epi16(sum, change);
    }
    out[-1] = corner;
}

// Takes no size: 64 samples are read and written on each side, which fits blocks of 32 only.
template <int depth>
void filter_ref_strong(const void* top, const void* left, void* top_out, void* left_out) {
    using T = Sample<depth>;
    interpolate_side(static_cast<const T*>(top), static_cast<T*>(top_out));
    interpolate_side(static_cast<const T*>(left), static_cast<T*>(left_out));
}

// ---- Angular prediction ----

struct row_source {
    // Where a row starts in the reference, in whole samples and 32nds. The pair satisfies 32 *
    // offset + fraction = (row + 1) * angle for negative angles too, as the shift rounds down: row
    // 0 at angle -26 gives offset -1 and fraction 6.
    int offset, fraction;
    row_source(int row, int angle) : offset((row + 1) * angle >> 5), fraction((row + 1) * angle & 31) {}
};

// The 16 values from row y on, interpolated between neighbouring samples; ref[0] is the sample above the
// first column.
template <int n>
INLINE vec interpolate(const uint8_t* ref, int y, int angle) {
    // The low byte weighs a sample and the high byte its right neighbour, in the order of the
    // shuffled pairs. Neither exceeds 32, so they fit the signed bytes that maddubs expects. With
    // fraction 6, samples 100 and 132 give (26 * 100 + 6 * 132 + 16) >> 5 = 106.
    const auto weights = [](int fraction) { return _mm_set1_epi16(fraction << 8 | (32 - fraction)); };
    const __m128i neighbours = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
    const row_source a(y, angle);
    vec pairs, factors;
    if constexpr (n >= 16) {
        // The byte shuffle cannot cross halves, so each half loads its own nine samples, and the
        // ninth is loaded twice.
        pairs = _mm256_set_m128i(load_half(ref + a.offset + 8), load_half(ref + a.offset));
        pairs = _mm256_shuffle_epi8(pairs, _mm256_broadcastsi128_si256(neighbours));
        factors = _mm256_broadcastsi128_si256(weights(a.fraction));
    } else if constexpr (n == 8) {
        const row_source b(y + 1, angle);
        pairs = _mm256_set_m128i(load_half(ref + b.offset), load_half(ref + a.offset));
        pairs = _mm256_shuffle_epi8(pairs, _mm256_broadcastsi128_si256(neighbours));
        factors = _mm256_set_m128i(weights(b.fraction), weights(a.fraction));
    } else {
        const row_source b(y + 1, angle), c(y + 2, angle), d(y + 3, angle);
        // Each half holds two rows here, with the second starting at byte 8. A row needs five
        // samples for its four pairs.
        const __m128i two_rows = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 8, 9, 9, 10, 10, 11, 11, 12);
        pairs = _mm256_set_m128i(_mm_unpacklo_epi64(load64(ref + c.offset), load64(ref + d.offset)),
                                 _mm_unpacklo_epi64(load64(ref + a.offset), load64(ref + b.offset)));
        pairs = _mm256_shuffle_epi8(pairs, _mm256_broadcastsi128_si256(two_rows));
        factors = _mm256_set_m128i(_mm_unpacklo_epi64(weights(c.fraction), weights(d.fraction)),
                                   _mm_unpacklo_epi64(weights(a.fraction), weights(b.fraction)));
    }
    return _mm256_srli_epi16(_mm256_add_epi16(_mm256_maddubs_epi16(pairs, factors), _mm256_set1_epi16(16)),
                             5);
}

// Bytes can be multiplied and added in pairs, but 10-bit samples cannot, so here the difference
// between neighbours is scaled by the fraction. It is at most 1023 * 31 = 31713 in size, which
// fits a signed lane.
template <int n>
INLINE vec interpolate(const uint16_t* ref, int y, int angle) {
    const row_source a(y, angle);
    vec first, second, fraction;
    if constexpr (n >= 16) {
        first = load(ref + a.offset);
        second = load(ref + a.offset + 1);
        fraction = _mm256_set1_epi16(a.fraction);
    } else if constexpr (n == 8) {
        const row_source b(y + 1, angle);
        first = _mm256_set_m128i(load_half(ref + b.offset), load_half(ref + a.offset));
        second = _mm256_set_m128i(load_half(ref + b.offset + 1), load_half(ref + a.offset + 1));
        fraction = _mm256_set_m128i(_mm_set1_epi16(b.fraction), _mm_set1_epi16(a.fraction));
    } else {
        const row_source b(y + 1, angle), c(y + 2, angle), d(y + 3, angle);
        // Gathers four samples for each of the four rows, shifted by i: 0 gives the left
        // neighbours, 1 the right ones.
        const auto rows = [&](int i) {
            return _mm256_set_m128i(
                _mm_unpacklo_epi64(load64(ref + c.offset + i), load64(ref + d.offset + i)),
                _mm_unpacklo_epi64(load64(ref + a.offset + i), load64(ref + b.offset + i)));
        };
        const int fractions[4] = {a.fraction, b.fraction, c.fraction, d.fraction};
        first = rows(0);
        second = rows(1);
        fraction = per_row<4>(fractions);
    }
    // 32 first + fraction (second - first) + 16 has 15 bits.
    const vec sum = _mm256_add_epi16(_mm256_slli_epi16(first, 5),
                                     _mm256_mullo_epi16(_mm256_sub_epi16(second, first), fraction));
    return _mm256_srli_epi16(_mm256_add_epi16(sum, _mm256_set1_epi16(16)), 5);
}

// Predicts from `ahead`, the side that the direction points to: row by row from the top for vertical modes;
// for horizontal ones the caller transposes.
template <int n, typename T>
INLINE void pred_rows(T* dst, int stride, const T* ahead, const T* other, int mode) {
    // Modes start at 2. A positive angle moves to the right with each row and reads ahead
    // directly, up to about twice the block's size; a negative one also needs samples from before
    // the corner.
    const int angle = kIntraAngle[mode - 2];
    T extended[48 + 80];
    const T* ref = ahead;
    if (angle < 0) {
        T* first = extended + 48;
        // The samples are read as whole vectors.
        constexpr int size = (n + 1) * sizeof(T);
        // Starts at index -1 so that the corner is copied along with the n samples after it.
        for (int i = 0; i < size; i += 32)
            store(reinterpret_cast<uint8_t*>(first - 1) + i,
                  load(reinterpret_cast<const uint8_t*>(ahead - 1) + i));
        // Positions before the corner are projected onto the other side, in steps of 1/256 sample
        // with 128 for rounding. With a step of 256, k = 1, 2, 3 take other[0], other[1],
        // other[2]. For n = 4 and angle -26, k runs to 104 >> 5 = 3 and fills down to first[-4],
        // just where the last row starts. The largest reach, n = 32 at angle -32, is first[-33],
        // within the 48 places in front.
        const int inverse = kIntraInverseAngle[mode - 11];
        for (int k = 1, position = inverse + 128; k <= (n * -angle) >> 5; ++k, position += inverse)
            first[-1 - k] = other[(position >> 8) - 1];
        ref = first;
    }
    constexpr int rows = n < 16 ? 16 / n : 1;
    for (int y = 0; y < n; y += rows, dst += rows * stride)
        for (int x = 0; x < n; x += 16) store_rows<n>(dst + x, stride, interpolate<n>(ref + x, y, angle));
}

// Expects the 16 samples without gaps, as a buffer with a stride of 4 holds them. The shuffle
// gathers every fourth byte, so each group of four is a former column.
INLINE void transpose4(uint8_t* dst, int stride, const uint8_t* from) {
    const __m128i columns = _mm_shuffle_epi8(
        load_half(from), _mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15));
    store_rows<4>(dst, stride, _mm256_cvtepu8_epi16(columns));
}

// The first interleaving pairs rows 0 with 2 and 1 with 3; the second puts rows 0 to 3 of a column
// side by side, two columns in a register.
INLINE void transpose4(uint16_t* dst, int stride, const uint16_t* from) {
    const __m128i rows01 = load_half(from), rows23 = load_half(from + 8);
    const __m128i a = _mm_unpacklo_epi16(rows01, rows23), b = _mm_unpackhi_epi16(rows01, rows23);
    store_rows<4>(dst, stride, _mm256_set_m128i(_mm_unpackhi_epi16(a, b), _mm_unpacklo_epi16(a, b)));
}

// Interleaves rows that are 4 apart, then 2, then 1, after which each register holds two whole
// columns of eight bytes. dst and from must not be the same block only in part: stores start after
// every row is loaded.
INLINE void transpose8(uint8_t* dst, int stride, const uint8_t* from, int pitch) {
    __m128i pairs[4], fours[4];
    for (int i = 0; i < 4; ++i)
        pairs[i] = _mm_unpacklo_epi8(load64(from + i * pitch), load64(from + (i + 4) * pitch));
    for (int i = 0; i < 2; ++i) {
        fours[2 * i] = _mm_unpacklo_epi8(pairs[i], pairs[i + 2]);
        fours[2 * i + 1] = _mm_unpackhi_epi8(pairs[i], pairs[i + 2]);
    }
    for (int i = 0; i < 2; ++i) {
        const __m128i a = _mm_unpacklo_epi8(fours[i], fours[i + 2]),
                      b = _mm_unpackhi_epi8(fours[i], fours[i + 2]);
        store64(dst + 4 * i * stride, a);
        store64(dst + (4 * i + 1) * stride, _mm_srli_si128(a, 8));
        store64(dst + (4 * i + 2) * stride, b);
        store64(dst + (4 * i + 3) * stride, _mm_srli_si128(b, 8));
    }
}

// Seen as 64 values in a line, each round moves position p to 2p modulo 63. Row 0, column 1 thus
// goes from 1 to 2, 4 and 8, which is row 1, column 0.
INLINE void transpose8(uint16_t* dst, int stride, const uint16_t* from, int pitch) {
    __m128i rows[8], next[8];
    for (int i = 0; i < 8; ++i) rows[i] = load_half(from + i * pitch);
    // Interleaving both halves three times exchanges rows and columns.
    for (int round = 0; round < 3; ++round) {
        for (int i = 0; i < 4; ++i) {
            next[2 * i] = _mm_unpacklo_epi16(rows[i], rows[i + 4]);
            next[2 * i + 1] = _mm_unpackhi_epi16(rows[i], rows[i + 4]);
        }
        for (int i = 0; i < 8; ++i) rows[i] = next[i];
    }
    for (int i = 0; i < 8; ++i) store_half(dst + i * stride, rows[i]);
}

// Modes from 18 on run along the top side and are written directly. Lower ones are predicted as if
// the left side were the top, into a buffer, and then transposed.
template <int n, typename T>
INLINE void pred_angular_n(T* dst, int stride, const T* left, const T* top, int mode) {
    if (mode >= 18) return pred_rows<n>(dst, stride, top, left, mode);
    alignas(32) T columns[n * n];
    pred_rows<n>(columns, n, left, top, mode);
    if constexpr (n == 4)
        transpose4(dst, stride, columns);
    else
        for (int y = 0; y < n; y += 8)
            for (int x = 0; x < n; x += 8) transpose8(dst + y * stride + x, stride, columns + x * n + y, n);
}

// Turns the size into a constant; whatever is not 4, 8 or 16 is treated as 32. The left side comes
// before the top one here, unlike in the other kernels.
template <int depth>
void pred_angular(void* out, int stride, int size, const void* left_side, const void* top_side, int mode) {
    auto* dst = static_cast<Sample<depth>*>(out);
    const auto* left = static_cast<const Sample<depth>*>(left_side);
    const auto* top = static_cast<const Sample<depth>*>(top_side);
    switch (size) {
        case 4:
            return pred_angular_n<4>(dst, stride, left, top, mode);
        case 8:
            return pred_angular_n<8>(dst, stride, left, top, mode);
        case 16:
            return pred_angular_n<16>(dst, stride, left, top, mode);
        default:
            return pred_angular_n<32>(dst, stride, left, top, mode);
    }
}

// The tables are indexed by log2(n) - 2, so sizes 4, 8, 16 and 32 have places 0 to 3.
template <int depth, int n>
void install_size(HEVRIX_DSP_INTRA* table) {
    constexpr int i = log2_of(n) - 2;
    table->pred_planar[i] = pred_planar<depth, n>;
    table->pred_dc[i] = pred_dc<depth, n>;
    table->pred_vertical[i] = pred_vertical<depth, n>;
    table->pred_horizontal[i] = pred_horizontal<depth, n>;
}

template <int depth>
void install(HEVRIX_DSP_INTRA* table) {
    install_size<depth, 4>(table);
    install_size<depth, 8>(table);
    install_size<depth, 16>(table);
    install_size<depth, 32>(table);
    table->filter_edge_horizontal = filter_edge_horizontal<depth>;
    table->filter_edge_dc = filter_edge_dc<depth>;
    table->filter_ref = filter_ref<depth>;
    table->filter_ref_strong = filter_ref_strong<depth>;
    // Only entries that are already set are replaced, so the table has to be filled before this
    // runs, and empty entries stay empty. One function serves them all, as it gets the mode when
    // it is called.
    for (auto& kernel : table->pred_angular)
        if (kernel) kernel = pred_angular<depth>;
}

}  // namespace
}  // namespace hevrix

// Every depth other than 8 selects the 10-bit kernels, whose clipping and 16-bit sums hold for
// samples up to 1023 only.
void hevrix_dsp_intra_init_avx2(HEVRIX_DSP_INTRA* table, int bit_depth) {
    bit_depth == 8 ? hevrix::install<8>(table) : hevrix::install<10>(table);
}
