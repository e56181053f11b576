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
    vec vertical, horizontal, falling, rising;
};

// Adds those of the even columns of line a and of the odd columns of the line b below it.
INLINE void add_gradients(gradients* sum, const uint8_t* above, const uint8_t* a, const uint8_t* below) {
    const uint8_t* const b = a + kStride;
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
    alignas(32) uint32_t straight[40], diagonal[40];
};

INLINE vec sum_pairs(vec low, vec high) {
    return _mm256_blend_epi16(add(low, _mm256_srli_epi32(low, 16)), add(high, _mm256_slli_epi32(high, 16)),
                              0xAA);
}

// The cells over the lines y - 2 to y + 1.
INLINE void sum_cells(const vvrix_alf_area& area, int y, cell_row* cells) {
    const bool is_first = y == 0 && area.has_boundary_above,
               is_last = y == area.height && area.has_boundary_below;
    for (int x = 0; x <= area.width; x += 32) {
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
    const auto times = [](vec a, vec b) { return _mm256_madd_epi16(a, b); };
    const vec vertical = straight & dwords(0xFFFF), horizontal = _mm256_srli_epi32(straight, 16);
    const vec falling = diagonal & dwords(0xFFFF), rising = _mm256_srli_epi32(diagonal, 16);
    const vec level =
        _mm256_min_epi32(_mm256_srli_epi32(times(straight, words(activity_scale)), 12), dwords(15));
    const vec activity = _mm256_shuffle_epi8(both_halves(load_half(vvrix_alf_var_tab)), level);

    const vec straight_low = _mm256_min_epi32(vertical, horizontal),
              straight_high = _mm256_max_epi32(vertical, horizontal);
    const vec diagonal_low = _mm256_min_epi32(falling, rising),
              diagonal_high = _mm256_max_epi32(falling, rising);
    const vec is_diagonal =
        _mm256_cmpgt_epi32(times(diagonal_high, straight_low), times(straight_high, diagonal_low));
    const vec high = select(is_diagonal, diagonal_high, straight_high),
              low = select(is_diagonal, diagonal_low, straight_low);
    const vec is_directed = _mm256_cmpgt_epi32(high, twice(low)),
              is_strong = _mm256_cmpgt_epi32(twice(high), times(low, dwords(9)));
    const vec index =
        add(activity, is_directed & select(is_diagonal, dwords(5), dwords(15)), is_strong & dwords(5));
    const vec transpose = unless(_mm256_cmpgt_epi32(vertical, horizontal), dwords(1)) |
                          unless(_mm256_cmpgt_epi32(falling, rising), dwords(2));

    const vec classes = _mm256_slli_epi32(index, 2) | transpose;
    const __m128i packed = _mm_packus_epi32(low_half(classes), high_half(classes));
    return _mm_packus_epi16(packed, packed);
}

// --- The diamond filters, on 32 samples of a line

// Unpacking bytes makes two vectors of 16 results: 0 for the first eight samples of each half, 1 for the
// rest.
template <int kTaps>
struct weights {
    vec coeff[kTaps][2];  // in both bytes of a lane
    vec centre[2];
    vec clip[kTaps];  // a byte for each sample
};

// Whether no two samples that the filter reads for 32 columns differ by more than the range.
INLINE bool is_within_range(const uint8_t* src, int height, int range) {
    constexpr int kReach = 3;
    if (range >= 255 || range < 0) return range >= 0;
    vec high = zero(), low = words(-1);
    for (int y = -kReach; y < height + kReach; ++y) {
        const vec left = load(src + y * kStride - kReach), right = load(src + y * kStride + kReach);
        high = _mm256_max_epu8(high, _mm256_max_epu8(left, right));
        low = _mm256_min_epu8(low, _mm256_min_epu8(left, right));
    }
    __m128i least = _mm_min_epu8(low_half(low), high_half(low));
    least = _mm_minpos_epu16(_mm_min_epu8(least, _mm_srli_epi16(least, 8)));
    return is_zero(_mm256_subs_epu8(high, _mm256_adds_epu8(_mm256_broadcastb_epi8(least), bytes(range))));
}

// The sum wraps around in 16 bits. Where it might not fit, a second one of the terms' upper parts tells the
// rest.
template <int kTaps, bool kClipped, bool kNarrow>
INLINE vec filter_line(const uint8_t* src, int reach, const weights<kTaps>& w) {
    constexpr const vvrix_alf_tap* taps =
        kTaps == VVRIX_ALF_LUMA_TAPS ? vvrix_alf_luma_taps : vvrix_alf_chroma_taps;
    const vec samples = load(src);
    const vec centre[2] = {_mm256_unpacklo_epi8(samples, zero()), _mm256_unpackhi_epi8(samples, zero())};
    vec sum[2], coarse[2] = {zero(), zero()};
    for (int i = 0; i < 2; ++i) sum[i] = kNarrow ? multiply(centre[i], w.centre[i]) : zero();
#pragma GCC unroll 12
    for (int k = 0; k < kTaps; ++k) {
        const intptr_t offset = taps[k].dx - (taps[k].dy < reach ? taps[k].dy : reach) * kStride;
        vec a = load(src + offset), b = load(src - offset);
        if (kClipped) {
            const vec low = _mm256_subs_epu8(samples, w.clip[k]), high = _mm256_adds_epu8(samples, w.clip[k]);
            a = _mm256_min_epu8(_mm256_max_epu8(a, low), high);
            b = _mm256_min_epu8(_mm256_max_epu8(b, low), high);
        }
        const vec pairs[2] = {_mm256_unpacklo_epi8(a, b), _mm256_unpackhi_epi8(a, b)};
        for (int i = 0; i < 2; ++i) {
            if (kNarrow) {
                sum[i] = add(sum[i], _mm256_maddubs_epi16(pairs[i], w.coeff[k][i]));
            } else {
                const vec difference = sub(_mm256_maddubs_epi16(pairs[i], bytes(1)), twice(centre[i]));
                sum[i] = add(sum[i], multiply(difference, shift_right(w.coeff[k][i], 8)));
                coarse[i] = add(coarse[i],
                                _mm256_mulhi_epi16(twice(difference), _mm256_slli_epi16(w.coeff[k][i], 8)));
            }
        }
    }
    for (int i = 0; i < 2; ++i) {
        if (kNarrow) {
            sum[i] = rounded_shift(sum[i], reach == 0 ? 10 : 7);
        } else {
            const vec rest = sub(sum[i], _mm256_slli_epi16(coarse[i], 7));
            sum[i] = reach == 0 ? rounded_shift(add(coarse[i], shift_right(rest, 7)), 3)
                                : add(coarse[i], rounded_shift(rest, 7));
        }
    }
    return _mm256_packus_epi16(add(centre[0], sum[0]), add(centre[1], sum[1]));
}

// The lines from y on of the 32 columns from x on.
template <int kTaps, bool kClipped, bool kNarrow>
INLINE void filter_lines(const vvrix_alf_area& area, int x, int y, int count, const weights<kTaps>& w) {
    constexpr int kFullReach = kTaps == VVRIX_ALF_LUMA_TAPS ? 3 : 2;
    const uint8_t* src = area.src + y * kStride + x;
    uint8_t* dst = area.dst + y * area.dst_stride + x;
#pragma GCC unroll 1
    for (const int end = y + count; y < end; ++y, src += kStride, dst += area.dst_stride) {
        const int reach = vvrix_alf_reach(area, y, kFullReach);
        const vec filtered = reach == kFullReach ? filter_line<kTaps, kClipped, kNarrow>(src, kFullReach, w)
                                                 : filter_line<kTaps, kClipped, kNarrow>(src, reach, w);
        if (x + 16 < area.width)
            store(dst, filtered);
        else
            store_half(dst, low_half(filtered));
    }
}

template <int kTaps, bool kClipped>
INLINE void filter_tile(const vvrix_alf_area& area, int x, int y, int height, const weights<kTaps>& w,
                        int narrow_range) {
    if (is_within_range(area.src + y * kStride + x, height, narrow_range))
        filter_lines<kTaps, kClipped, true>(area, x, y, height, w);
    else
        filter_lines<kTaps, kClipped, false>(area, x, y, height, w);
}

// Of the filters of eight blocks, 16 bytes each: groups[g] gets their bytes 4 * g to 4 * g + 3, in the
// blocks' order.
template <typename Bytes>
INLINE void transpose_filters(Bytes bytes_of_block, vec* groups) {
    vec blocks[4];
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

template <bool kClipped>
INLINE void gather_weights(const vvrix_alf_luma_filters& set, const uint8_t* classes,
                           weights<VVRIX_ALF_LUMA_TAPS>* w) {
    constexpr int64_t kEachByte = 0x0101010101010101, kEachHighByte = 0x0100010001000100;
    // Eight bytes from each of two neighbouring blocks.
    const auto spread = [](vec group, int half, int64_t indices) {
        const int64_t first = indices + 8 * half * kEachByte, second = first + 4 * kEachByte;
        return _mm256_shuffle_epi8(group, _mm256_setr_epi64x(first, second, first, second));
    };
    vec groups[4];
    transpose_filters([&](int block) { return set.by_class[classes[block]].coeff; }, groups);
#pragma GCC unroll 2
    for (int half = 0; half < 2; ++half) {
        for (int k = 0; k < VVRIX_ALF_LUMA_TAPS; ++k)
            w->coeff[k][half] = spread(groups[k / 4], half, k % 4 * kEachByte);
        w->centre[half] = spread(groups[3], half, kEachHighByte);
    }
    if (!kClipped) return;
    transpose_filters([&](int block) { return set.by_class[classes[block]].clip; }, groups);
    const vec firsts = both_halves(_mm_setr_epi8(0, 0, 0, 0, 4, 4, 4, 4, 8, 8, 8, 8, 12, 12, 12, 12));
    for (int k = 0; k < VVRIX_ALF_LUMA_TAPS; ++k)
        w->clip[k] = _mm256_shuffle_epi8(groups[k / 4], firsts | bytes(k % 4));
}

// The area is a copy, which the stores can't touch.
template <bool kClipped>
void filter_luma(const vvrix_alf_area area, const vvrix_alf_classes& classes,
                 const vvrix_alf_luma_filters& set) {
    weights<VVRIX_ALF_LUMA_TAPS> w;
    for (int y = 0; y < area.height; y += 4)
        for (int x = 0; x < area.width; x += 32) {
            gather_weights<kClipped>(set, &classes[y / 4][x / 4], &w);
            filter_tile<VVRIX_ALF_LUMA_TAPS, kClipped>(area, x, y, 4, w, set.traits.narrow_range);
        }
}

template <bool kClipped>
void filter_chroma(const vvrix_alf_area area, const vvrix_alf_chroma_filter& chroma) {
    weights<VVRIX_ALF_CHROMA_TAPS> w;
    for (int k = 0; k < VVRIX_ALF_CHROMA_TAPS; ++k) {
        w.coeff[k][0] = w.coeff[k][1] = bytes(chroma.filter.coeff[k]);
        w.clip[k] = bytes(chroma.filter.clip[k]);
    }
    w.centre[0] = w.centre[1] = words(chroma.filter.centre);
    for (int x = 0; x < area.width; x += 32)
        filter_tile<VVRIX_ALF_CHROMA_TAPS, kClipped>(area, x, 0, area.height, w, chroma.traits.narrow_range);
}

// Two taps of the cross-component filter. Their sum fits 16 bits, that of more may not.
struct cc_pair {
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
    cell_row cells[2] = {};
    sum_cells(area, 0, &cells[0]);
    for (int row = 0; row < area.height / 4; ++row) {
        const cell_row& upper = cells[row & 1];
        cell_row& lower = cells[~row & 1];
        sum_cells(area, 4 * row + 4, &lower);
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
    const cc_pair outer(f[0], f[5]), sides(f[1], f[2]), below(f[3], f[4]), far(f[6], 0);
    const auto even_and_odd = [](const uint8_t* evens, const uint8_t* odds) {
        return select(words(0xFF), load(evens), load(odds));
    };
    for (int y = 0; y < area.height; ++y) {
        const bool is_at_boundary = vvrix_alf_reach(area, y, 1) == 0;
        const int one = is_at_boundary && area.has_boundary_above ? 0 : kStride,
                  two = is_at_boundary ? one : 2 * one;
        for (int x = 0; x < area.width; x += 16) {
            const uint8_t* const at = area.src + 2 * (y * kStride + x);
            const vec centres = even(at);
            const vec terms[4] = {outer(even_and_odd(at - one, at + one), centres),
                                  sides(even_and_odd(at - 1, at), centres),
                                  below(load(at + one - 1), centres), far(load(at + two), centres)};
            const vec coarse = add(shift_right(terms[0], 7), shift_right(terms[1], 7),
                                   shift_right(terms[2], 7), shift_right(terms[3], 7));
            const vec rest = sub(add(terms[0], terms[1], terms[2], terms[3]), _mm256_slli_epi16(coarse, 7));
            const vec correction = clamp(add(coarse, rounded_shift(rest, 7)), words(-128), words(127));
            uint8_t* const dst = area.dst + y * area.dst_stride + x;
            store_half(dst, pack_to_bytes(add(_mm256_cvtepu8_epi16(load_half(dst)), correction)));
        }
    }
}
