/*
 * Sorts 4x4 luma blocks into classes by their gradients and runs the luma, chroma and
 * cross-component filters on vectors of 16-bit lanes. Classification must run before the luma
 * filter, which looks up its weights by class. Luma and chroma share filter_area, which takes the
 * weights from its caller: it measures the range of the samples, uses filter_narrow where 16-bit
 * sums suffice and filter_wide elsewhere, and goes line by line near boundaries. The filters store
 * 16 or 32 samples at once and may write up to the next multiple of 16 columns.
 */
#include "codec/vvc/dsp/alf.h"
#include "codec/vvc/dsp/x86/words_avx2.h"

namespace {

constexpr int kStride = VVRIX_FILTER_STRIDE;

INLINE vec dwords(int value) { return _mm256_set1_epi32(value); }
// Of 32 samples, every other one.
INLINE vec even(const uint8_t* from) { return load(from) & words(0xFF); }
INLINE vec odd(const uint8_t* from) { return _mm256_srli_epi16(load(from), 8); }

// --- Classification
//
// The 8x8 window of a block is made of four cells of 4x4 samples, each of which serves four blocks.

struct gradients {
    // Lanes of 16 bits, one for two columns. A sample adds at most 510, so a lane gets 2040 from
    // four lines, and a window of 8x8, made of eight such lanes, 16320, which still fits a signed
    // word.
    vec vertical, horizontal, falling, rising;
};

// Adds those of the even columns of line a and of the odd columns of the line b below it.
INLINE void add_gradients(gradients* sum, const uint8_t* above, const uint8_t* a, const uint8_t* below) {
    const uint8_t* const b = a + kStride;
    // Half of the samples count, in a checkerboard. A gradient is the distance of twice the centre
    // from the sum of two opposite neighbours, so the centres are doubled once for all four
    // directions.
    const vec centre_a = twice(even(a)), centre_b = twice(odd(b));
    const auto bends = [&](vec a1, vec a2, vec b1, vec b2) {
        return add(distance(centre_a, add(a1, a2)), distance(centre_b, add(b1, b2)));
    };
    sum->vertical = add(sum->vertical, bends(even(above), even(b), odd(a), odd(below)));
    sum->horizontal = add(sum->horizontal, bends(even(a - 1), odd(a), even(b), odd(b + 1)));
    sum->falling = add(sum->falling, bends(even(above - 1), odd(b), even(a), odd(below + 1)));
    sum->rising = add(sum->rising, bends(odd(above), even(b - 1), odd(a + 1), even(below)));
}

// For each cell, two sums of 16 bits in each array.
struct cell_row {
    // A width of 128 needs 33 cells, one more than its blocks; stores of eight round this up to
    // 40.
    alignas(32) uint32_t straight[40], diagonal[40];
};

// Joins two neighbouring lanes of either input in one 32-bit lane, four columns wide: the sum from
// low goes to the lower word, that from high to the upper.
INLINE vec sum_pairs(vec low, vec high) {
    return _mm256_blend_epi16(add(low, _mm256_srli_epi32(low, 16)), add(high, _mm256_slli_epi32(high, 16)),
                              0xAA);
}

// The cells over the lines y - 2 to y + 1.
INLINE void sum_cells(const vvrix_alf_area& area, int y, cell_row* cells) {
    // Lines across a boundary are left out, and the line next to it stands in for its missing
    // neighbour. So at the top just lines y and y + 1 count, with line y as its own upper
    // neighbour.
    const bool is_first = y == 0 && area.has_boundary_above;
    const bool is_last = y == area.height && area.has_boundary_below;
    for (int x = 0; x <= area.width; x += 32) {
        // Cell n starts two columns left of block n, so a block's window, from 2 before it to 2
        // behind it, is made of cells n and n + 1.
        const uint8_t* const at = area.src + y * kStride + x - 2;
        gradients sum = {zero(), zero(), zero(), zero()};
        if (is_first) {
            add_gradients(&sum, at, at, at + 2 * kStride);
        } else if (is_last) {
            add_gradients(&sum, at - 3 * kStride, at - 2 * kStride, at - kStride);
        } else {
            add_gradients(&sum, at - 3 * kStride, at - 2 * kStride, at);
            add_gradients(&sum, at - kStride, at, at + 2 * kStride);
        }
        store(cells->straight + x / 4, sum_pairs(sum.vertical, sum.horizontal));
        store(cells->diagonal + x / 4, sum_pairs(sum.falling, sum.rising));
    }
}

// Eight blocks in 32-bit lanes; no value has more than 16 bits before it is multiplied.
INLINE __m128i classify_blocks(vec straight, vec diagonal, int activity_scale) {
    // Multiplies 16-bit words and adds the products in pairs. With zero upper words this is a
    // plain product; on straight it gives the scaled sum of vertical and horizontal in one step.
    const auto times = [](vec a, vec b) { return _mm256_madd_epi16(a, b); };
    const vec vertical = straight & dwords(0xFFFF), horizontal = _mm256_srli_epi32(straight, 16);
    const vec falling = diagonal & dwords(0xFFFF), rising = _mm256_srli_epi32(diagonal, 16);
    // Sums of 300 and 200 at a scale of 64 give 32000 >> 12 = 7. The lookup takes an index of 4
    // bits, hence the limit of 15.
    const vec level =
        _mm256_min_epi32(_mm256_srli_epi32(times(straight, words(activity_scale)), 12), dwords(15));
    // The upper three bytes of a lane look up entry 0, so that entry has to be 0 for the lane to
    // hold the plain value.
    const vec activity = _mm256_shuffle_epi8(both_halves(load_half(vvrix_alf_var_tab)), level);

    const vec straight_low = _mm256_min_epi32(vertical, horizontal),
              straight_high = _mm256_max_epi32(vertical, horizontal);
    const vec diagonal_low = _mm256_min_epi32(falling, rising),
              diagonal_high = _mm256_max_epi32(falling, rising);
    // Compares the ratios of high to low by cross-multiplication, which needs no division by a low
    // of 0. Products stay below 2^31, as 16320 squared is about 266 million.
    const vec is_diagonal =
        _mm256_cmpgt_epi32(times(diagonal_high, straight_low), times(straight_high, diagonal_low));
    const vec high = select(is_diagonal, diagonal_high, straight_high),
              low = select(is_diagonal, diagonal_low, straight_low);
    const vec is_directed = _mm256_cmpgt_epi32(high, twice(low)),
              is_strong = _mm256_cmpgt_epi32(twice(high), times(low, dwords(9)));
    // Activity is the offset within a group of five classes, and the rest picks the group: 5 weak
    // diagonal, 10 strong diagonal, 15 weak straight, 20 strong straight. Vertical 900 over
    // horizontal 100 with diagonals of 0 exceeds a ratio of 4.5 and lands in the group at 20.
    const vec index =
        add(activity, is_directed & select(is_diagonal, dwords(5), dwords(15)), is_strong & dwords(5));
    const vec transpose = unless(_mm256_cmpgt_epi32(vertical, horizontal), dwords(1)) |
                          unless(_mm256_cmpgt_epi32(falling, rising), dwords(2));

    // The index, from bit 2 up, shares a byte with the transposition; by_class is looked up with
    // both.
    const vec classes = _mm256_slli_epi32(index, 2) | transpose;
    const __m128i packed = _mm_packus_epi32(low_half(classes), high_half(classes));
    return _mm_packus_epi16(packed, packed);
}

// --- The diamond filters, on lines of 32 samples
//
// Unpacking bytes makes two vectors of 16 results: half 0 has the first eight samples of either 16, half 1
// the rest. Weights have a tap's coefficient in both bytes of a result's lane, and its clipping value in a
// byte for each sample.

class luma_weights {
public:
    static constexpr auto& kTaps = vvrix_alf_luma_taps;

    // For eight blocks.
    INLINE luma_weights(const vvrix_alf_luma_filters& set, const uint8_t* classes, bool is_clipped) {
        transpose([&](int block) { return set.by_class[classes[block]].coeff; }, mCoeffs);
        // Without clipping mClips stays unset, and load_tap doesn't ask for it.
        if (is_clipped) transpose([&](int block) { return set.by_class[classes[block]].clip; }, mClips);
    }

    INLINE vec coeff(int k, int half) const { return spread(mCoeffs[k / 4], half, k % 4 * kEachByte); }
    // The centre weight is a 16-bit value in bytes 12 and 13, behind the taps.
    INLINE vec centre(int half) const { return spread(mCoeffs[3], half, kEachHighByte); }
    INLINE vec clip(int k) const {
        const vec firsts = both_halves(_mm_setr_epi8(0, 0, 0, 0, 4, 4, 4, 4, 8, 8, 8, 8, 12, 12, 12, 12));
        return _mm256_shuffle_epi8(mClips[k / 4], firsts | bytes(k % 4));
    }

private:
    static constexpr int64_t kEachByte = 0x0101010101010101, kEachHighByte = 0x0100010001000100;

    // Of 16 bytes for each block, groups[g] gets the bytes 4 * g to 4 * g + 3, in the blocks' order.
    template <typename Bytes>
    INLINE static void transpose(Bytes bytes_of_block, vec* groups) {
        vec blocks[4];
        // Blocks 0 to 3 go to the lower lane and 4 to 7 to the upper, where their samples lie in a
        // line of 32.
        for (int i = 0; i < 4; ++i) blocks[i] = load_halves(bytes_of_block(i), bytes_of_block(4 + i));
        const vec low[2] = {_mm256_unpacklo_epi32(blocks[0], blocks[1]),
                            _mm256_unpacklo_epi32(blocks[2], blocks[3])};
        const vec high[2] = {_mm256_unpackhi_epi32(blocks[0], blocks[1]),
                             _mm256_unpackhi_epi32(blocks[2], blocks[3])};
        groups[0] = _mm256_unpacklo_epi64(low[0], low[1]);
        groups[1] = _mm256_unpackhi_epi64(low[0], low[1]);
        groups[2] = _mm256_unpacklo_epi64(high[0], high[1]);
        groups[3] = _mm256_unpackhi_epi64(high[0], high[1]);
    }

    // Eight bytes from each of two neighbouring blocks.
    INLINE static vec spread(vec group, int half, int64_t indices) {
        // In the lower lane, tap 5 in half 1 takes byte 9 of group 1 for block 2 and byte 13 for
        // block 3, eight times each.
        const int64_t first = indices + 8 * half * kEachByte, second = first + 4 * kEachByte;
        return _mm256_shuffle_epi8(group, _mm256_setr_epi64x(first, second, first, second));
    }

    vec mCoeffs[4], mClips[4];
};

class chroma_weights {
public:
    static constexpr auto& kTaps = vvrix_alf_chroma_taps;

    INLINE explicit chroma_weights(const vvrix_alf_filter& filter) : mCentre(words(filter.centre)) {
        for (int k = 0; k < VVRIX_ALF_CHROMA_TAPS; ++k) {
            mCoeffs[k] = bytes(filter.coeff[k]);
            mClips[k] = bytes(filter.clip[k]);
        }
    }

    INLINE vec coeff(int k, int) const { return mCoeffs[k]; }
    INLINE vec centre(int) const { return mCentre; }
    INLINE vec clip(int k) const { return mClips[k]; }

private:
    vec mCentre, mCoeffs[VVRIX_ALF_CHROMA_TAPS], mClips[VVRIX_ALF_CHROMA_TAPS];
};

// Whether no two samples that the filter reads for 32 columns of 4 lines differ by more than the range.
INLINE bool is_within_range(const uint8_t* src, int range) {
    constexpr int kReach = 3;
    if (range >= 255 || range < 0) return range >= 0;
    vec high = zero(), low = words(-1);
    for (int y = -kReach; y < 4 + kReach; ++y) {
        // Two loads of 32, shifted 3 columns to either side, cover columns -3 to 34. Lines -3 to 6
        // are read even at a boundary, so they must be readable.
        const vec left = load(src + y * kStride - kReach), right = load(src + y * kStride + kReach);
        high = _mm256_max_epu8(high, _mm256_max_epu8(left, right));
        low = _mm256_min_epu8(low, _mm256_min_epu8(left, right));
    }
    // Folds the minimum to one byte: the shift leaves the smaller of a byte pair in a word whose
    // upper byte is 0, which suits the minimum search over words.
    __m128i least = _mm_min_epu8(low_half(low), high_half(low));
    least = _mm_minpos_epu16(_mm_min_epu8(least, _mm_srli_epi16(least, 8)));
    // The maxima can stay by column: with a least of 100 and a range of 40, a 141 anywhere leaves
    // 1 after the saturating subtraction.
    return is_zero(_mm256_subs_epu8(high, _mm256_adds_epu8(_mm256_broadcastb_epi8(least), bytes(range))));
}

// Has the value computed here and kept in a register. Left to itself, the compiler regroups the long sums and
// loads samples twice, which takes three times the loads.
INLINE vec pinned(vec v) {
    asm volatile("" : "+x"(v));
    return v;
}

INLINE vec interleave(vec a, vec b, int half) {
    return half ? _mm256_unpackhi_epi8(a, b) : _mm256_unpacklo_epi8(a, b);
}

struct tap_samples {
    vec a, b;
};

template <bool kClipped, typename Weights>
INLINE tap_samples load_tap(const uint8_t* src, int k, int reach, const Weights& w) {
    const intptr_t offset = w.kTaps[k].dx - (w.kTaps[k].dy < reach ? w.kTaps[k].dy : reach) * kStride;
    if (!kClipped) return {pinned(load(src + offset)), pinned(load(src - offset))};
    // Limits the samples instead of their differences from the centre, which comes to the same.
    // Saturation at 0 and 255 loses nothing, as no sample lies outside.
    const vec low = _mm256_subs_epu8(load(src), w.clip(k)), high = _mm256_adds_epu8(load(src), w.clip(k));
    const auto clipped = [&](const uint8_t* at) {
        return _mm256_min_epu8(_mm256_max_epu8(low, load(at)), high);
    };
    return {clipped(src + offset), clipped(src - offset)};
}

// Where the sums fit 16 bits; on the way they may wrap around.
template <bool kClipped, int kLines, typename Weights>
INLINE void filter_narrow(const uint8_t* src, int reach, const Weights& w, vec* filtered) {
    const auto centre = [&](int line, int half) {
        return interleave(load(src + line * kStride), zero(), half);
    };
    vec sum[kLines][2];
    // As filter_wide subtracts twice the centre at each tap, the weight here has to be -2 times
    // the sum of the coefficients for both to agree.
    for (int line = 0; line < kLines; ++line)
        for (int half = 0; half < 2; ++half) sum[line][half] = multiply(centre(line, half), w.centre(half));
#pragma GCC unroll 12
    for (size_t k = 0; k < sizeof(w.kTaps) / sizeof(w.kTaps[0]); ++k) {
        const vec coeff[2] = {pinned(w.coeff(k, 0)), pinned(w.coeff(k, 1))};
#pragma GCC unroll 4
        for (int line = 0; line < kLines; ++line) {
            const tap_samples tap = load_tap<kClipped>(src + line * kStride, k, reach, w);
            for (int half = 0; half < 2; ++half)
                sum[line][half] = pinned(
                    add(sum[line][half], _mm256_maddubs_epi16(interleave(tap.a, tap.b, half), coeff[half])));
        }
    }
    asm volatile("" ::: "memory");  // the centres are cheaper to load again than to keep
    const auto result = [&](int line, int half) {
        // With no reach left the correction is an eighth: a sum of 640 gives 5 with a shift of 7,
        // but 1 with 10.
        return add(centre(line, half), rounded_shift(sum[line][half], reach == 0 ? 10 : 7));
    };
    for (int line = 0; line < kLines; ++line)
        filtered[line] = _mm256_packus_epi16(result(line, 0), result(line, 1));
}

// For any filter: a second sum, of the terms without their last 7 bits, tells what the first has lost.
template <bool kClipped, typename Weights>
INLINE vec filter_wide(const uint8_t* src, int reach, const Weights& w) {
    vec result[2];
    for (int half = 0; half < 2; ++half) {
        const vec centre = interleave(load(src), zero(), half);
        vec sum = zero(), coarse = zero();
#pragma GCC unroll 12
        for (size_t k = 0; k < sizeof(w.kTaps) / sizeof(w.kTaps[0]); ++k) {
            const tap_samples tap = load_tap<kClipped>(src, k, reach, w);
            const vec difference =
                sub(_mm256_maddubs_epi16(interleave(tap.a, tap.b, half), bytes(1)), twice(centre));
            sum = pinned(add(sum, multiply(difference, shift_right(w.coeff(k, half), 8))));
            // The upper half of 2d * 256c is d * c >> 7, rounded down: -510 * 100 = -51000 gives
            // -399, which leaves 72.
            coarse = pinned(
                add(coarse, _mm256_mulhi_epi16(twice(difference), _mm256_slli_epi16(w.coeff(k, half), 8))));
        }
        // A term leaves 0 to 127, so twelve leave at most 1524. The difference is therefore exact
        // although sum may have wrapped.
        const vec rest = sub(sum, _mm256_slli_epi16(coarse, 7));
        result[half] = add(centre, reach == 0 ? rounded_shift(add(coarse, shift_right(rest, 7)), 3)
                                              : add(coarse, rounded_shift(rest, 7)));
    }
    return _mm256_packus_epi16(result[0], result[1]);
}

INLINE void store_line(const vvrix_alf_area& area, int x, int y, vec filtered) {
    uint8_t* const dst = area.dst + y * area.dst_stride + x;
    // A width of 40 ends with a store of 16 at column 32, so nothing behind column 47 changes.
    if (x + 16 < area.width)
        store(dst, filtered);
    else
        store_half(dst, low_half(filtered));
}

// Near a virtual boundary, or with large sums.
template <bool kClipped, typename Weights>
__attribute__((noinline)) void filter_line_by_line(const vvrix_alf_area& area, int x, int top, bool is_narrow,
                                                   const Weights w) {
    for (int y = top; y < top + 4 && y < area.height; ++y) {
        const uint8_t* const src = area.src + y * kStride + x;
        const int reach = vvrix_alf_reach(area, y, w.kTaps[0].dy);
        vec filtered;
        if (is_narrow)
            filter_narrow<kClipped, 1>(src, reach, w, &filtered);
        else
            filtered = filter_wide<kClipped>(src, reach, w);
        store_line(area, x, y, filtered);
    }
}

// weights_at(x, y) gives those for 32 columns of 4 lines.
template <bool kClipped, typename WeightsAt>
INLINE void filter_area(const vvrix_alf_area& given, int narrow_range, WeightsAt weights_at) {
    const vvrix_alf_area area = given;  // which the stores can't touch
    for (int y = 0; y < area.height; y += 4) {
        // Plain groups have the full reach on all four lines. With a height of 16 and a boundary
        // below, the group at 12 fails, as 12 + 4 + 1 > 16; so does an incomplete last group.
        const bool is_plain =
            !(area.has_boundary_above && y == 0) && y + 4 + area.has_boundary_below <= area.height;
        for (int x = 0; x < area.width; x += 32) {
            const uint8_t* const src = area.src + y * kStride + x;
            const bool is_narrow = is_within_range(src, narrow_range);
            // Refers to the chroma weights built once for the area, or keeps alive the luma
            // weights made for these 32 columns.
            const auto& w = weights_at(x, y);
            if (!is_plain || !is_narrow) {
                filter_line_by_line<kClipped>(given, x, y, is_narrow, w);
                continue;
            }
            vec filtered[4];
            filter_narrow<kClipped, 4>(src, w.kTaps[0].dy, w, filtered);
            for (int line = 0; line < 4; ++line) store_line(area, x, y + line, filtered[line]);
        }
    }
}

template <bool kClipped>
void filter_luma(const vvrix_alf_area& area, const vvrix_alf_classes& classes,
                 const vvrix_alf_luma_filters& set) {
    filter_area<kClipped>(area, set.traits.narrow_range,
                          [&](int x, int y) { return luma_weights(set, &classes[y / 4][x / 4], kClipped); });
}

template <bool kClipped>
void filter_chroma(const vvrix_alf_area& area, const vvrix_alf_chroma_filter& chroma) {
    const chroma_weights w(chroma.filter);
    filter_area<kClipped>(
        area, chroma.traits.narrow_range, [&](int, int) -> auto& { return w; });
}

// Two taps of the cross-component filter. Their sum fits 16 bits, that of more may not.
struct cc_pair {
    // The lower byte weighs the even sample of a pair, the upper the odd one; the centre is
    // subtracted with both weights together. With coefficients up to 64 in size, 2 * 64 * 255 =
    // 32640 still fits.
    INLINE cc_pair(int first, int second)
        : coeff(words((first & 0xFF) | second * 256)), centre(words(first + second)) {}
    INLINE vec operator()(vec pairs, vec centres) const {
        return sub(_mm256_maddubs_epi16(pairs, coeff), multiply(centres, centre));
    }

    vec coeff, centre;
};

}  // namespace

// Writes whole groups of eight blocks, with valid classes also beyond the width.
void vvrix_alf_classify_avx2(const vvrix_alf_area& given, vvrix_alf_classes& classes) {
    const vvrix_alf_area area = given;
    // Two rows take turns, as a window spans the cells above and below. They start as zeros
    // because the last group of blocks may read a cell that sum_cells doesn't fill: at a width of
    // 40, blocks 8 to 15 read up to cell 16, but only 0 to 15 are written.
    cell_row cells[2] = {};
    sum_cells(area, 0, &cells[0]);
    for (int row = 0; row < area.height / 4; ++row) {
        const cell_row& upper = cells[row & 1];
        cell_row& lower = cells[~row & 1];
        sum_cells(area, 4 * row + 4, &lower);
        // A window at a boundary has lost two of its eight lines, so its activity is weighed with
        // 96 instead of 64.
        const bool is_cut =
            (row == 0 && area.has_boundary_above) || (4 * row + 4 == area.height && area.has_boundary_below);
        for (int block = 0; block < area.width / 4; block += 8) {
            const auto window = [&](const uint32_t* a, const uint32_t* b) {
                return add(load(a + block), load(a + block + 1), load(b + block), load(b + block + 1));
            };
            _mm_storel_epi64(reinterpret_cast<__m128i*>(&classes[row][block]),
                             classify_blocks(window(upper.straight, lower.straight),
                                             window(upper.diagonal, lower.diagonal), is_cut ? 96 : 64));
        }
    }
}

void vvrix_alf_filter_luma_avx2(const vvrix_alf_area& area, const vvrix_alf_classes& classes,
                                const vvrix_alf_luma_filters& set) {
    (set.traits.is_clipped ? filter_luma<true> : filter_luma<false>)(area, classes, set);
}

void vvrix_alf_filter_chroma_avx2(const vvrix_alf_area& area, const vvrix_alf_chroma_filter& chroma) {
    (chroma.traits.is_clipped ? filter_chroma<true> : filter_chroma<false>)(area, chroma);
}

void vvrix_alf_cc_filter_avx2(const vvrix_alf_area& given, const vvrix_alf_cc_filter& filter) {
    const vvrix_alf_area area = given;
    const int8_t* const f = filter.coeff;
    // Taps are paired by the columns they read: one at odd and one at even distance from the
    // centre's column, so that a single vector holds the samples of both.
    const cc_pair outer(f[0], f[5]), sides(f[1], f[2]), below(f[3], f[4]), far(f[6], 0);
    const auto even_and_odd = [](const uint8_t* evens, const uint8_t* odds) {
        return select(words(0xFF), load(evens), load(odds));
    };
    for (int y = 0; y < area.height; ++y) {
        // Next to a boundary above, both distances become 0 and the sample's own line stands in;
        // next to one below, the line one down replaces that two down.
        const bool is_at_boundary = vvrix_alf_reach(area, y, 1) == 0;
        const int one = is_at_boundary && area.has_boundary_above ? 0 : kStride;
        const int two = is_at_boundary ? one : 2 * one;
        for (int x = 0; x < area.width; x += 16) {
            const uint8_t* const at = area.src + 2 * (y * kStride + x);
            const vec centres = even(at);
            const vec terms[4] = {outer(even_and_odd(at - one, at + one), centres),
                                  sides(even_and_odd(at - 1, at), centres),
                                  below(load(at + one - 1), centres), far(load(at + two), centres)};
            // The sum of all pairs may exceed 16 bits, so the terms are split as in filter_wide;
            // the four remainders make at most 508.
            const vec coarse = add(shift_right(terms[0], 7), shift_right(terms[1], 7),
                                   shift_right(terms[2], 7), shift_right(terms[3], 7));
            const vec rest = sub(add(terms[0], terms[1], terms[2], terms[3]), _mm256_slli_epi16(coarse, 7));
            const vec correction = clamp(add(coarse, rounded_shift(rest, 7)), words(-128), words(127));
            uint8_t* const dst = area.dst + y * area.dst_stride + x;
            // Adds to what dst holds, so the chroma samples to be corrected must be there before.
            store_half(dst, pack_to_bytes(add(_mm256_cvtepu8_epi16(load_half(dst)), correction)));
        }
    }
}
