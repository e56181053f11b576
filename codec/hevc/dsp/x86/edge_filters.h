// The deblocking filters of one edge with 128-bit vectors: a vector holds one sample position of 8 lines, in
// 16 bits. Included by the files that build them for SSE4 and for AVX2, so everything here is static.
#pragma once

#include <immintrin.h>

#include "codec/hevc/dsp/x86/recon.h"

#define INLINE [[gnu::always_inline]] static inline

namespace hevrix {
namespace {

using vector = __m128i;

INLINE vector load(const uint8_t* from) { return _mm_loadu_si128(reinterpret_cast<const vector*>(from)); }
INLINE void store(uint8_t* to, vector v) { _mm_storeu_si128(reinterpret_cast<vector*>(to), v); }
INLINE vector load64(const uint8_t* from) { return _mm_loadl_epi64(reinterpret_cast<const vector*>(from)); }
INLINE void store64(uint8_t* to, vector v) { _mm_storel_epi64(reinterpret_cast<vector*>(to), v); }

// ---- Samples next to an edge ----

// Interleaves the vectors i and i + 4; three times in a row this exchanges the rows and columns of 8x8
// values.
INLINE void interleave(vector v[8]) {
    // Seen as a 6-bit number, row then column, a value's place rotates left by one bit per call.
    // Row 1, column 4 is 12, then 24, 48 and 33, which is row 4, column 1. The results need their
    // own array, since each pair of them takes two inputs that later ones must not find
    // overwritten.
    vector next[8];
    for (int i = 0; i < 4; ++i) {
        next[2 * i] = _mm_unpacklo_epi16(v[i], v[i + 4]);
        next[2 * i + 1] = _mm_unpackhi_epi16(v[i], v[i + 4]);
    }
    for (int i = 0; i < 8; ++i) v[i] = next[i];
}

// The same for bytes, with two rows in a vector.
INLINE void interleave_bytes(vector v[4]) {
    const vector next[4] = {_mm_unpacklo_epi8(v[0], v[2]), _mm_unpackhi_epi8(v[0], v[2]),
                            _mm_unpacklo_epi8(v[1], v[3]), _mm_unpackhi_epi8(v[1], v[3])};
    for (int i = 0; i < 4; ++i) v[i] = next[i];
}

template <int depth>
INLINE vector load_line(const uint8_t* from) {
    // Either way 8 samples end up in 16 bits each; 10-bit samples already take 16 bytes in the
    // picture.
    return depth == 8 ? _mm_cvtepu8_epi16(load64(from)) : load(from);
}

// 8 positions, p3 to q3, of 8 lines.
template <int depth, bool vertical>
INLINE void load_luma(vector v[8], const uint8_t* pix, int stride) {
    // pix points at q0 of the first line, so v[3] is p0 and v[4] is q0. Across a horizontal edge
    // each position is a row of its own and needs no exchange of rows and columns.
    if constexpr (!vertical) {
        for (int i = 0; i < 8; ++i) v[i] = load_line<depth>(pix + (i - 4) * stride);
    } else if constexpr (depth == 8) {
        vector rows[4];
        // Joining lines i and i + 4 is already the first of the three rounds, so two calls are
        // left.
        for (int i = 0; i < 4; ++i)
            rows[i] = _mm_unpacklo_epi8(load64(pix - 4 + i * stride), load64(pix - 4 + (i + 4) * stride));
        interleave_bytes(rows);
        interleave_bytes(rows);
        for (int i = 0; i < 4; ++i) {
            v[2 * i] = _mm_cvtepu8_epi16(rows[i]);
            v[2 * i + 1] = _mm_unpackhi_epi8(rows[i], _mm_setzero_si128());
        }
    } else {
        // Four samples left of the edge are 8 bytes here.
        for (int i = 0; i < 8; ++i) v[i] = load(pix - 8 + i * stride);
        for (int round = 0; round < 3; ++round) interleave(v);
    }
}

template <int depth, bool vertical>
INLINE void store_luma(uint8_t* pix, int stride, vector v[8]) {
    if constexpr (!vertical) {
        // p3 and q3 are only read by the filters, so their rows are left out. The vertical forms
        // below write whole lines and put both back as they were loaded.
        for (int i = 1; i < 7; ++i) {
            if constexpr (depth == 8)
                store64(pix + (i - 4) * stride, _mm_packus_epi16(v[i], v[i]));
            else
                store(pix + (i - 4) * stride, v[i]);
        }
    } else if constexpr (depth == 8) {
        vector rows[4];
        // Packing limits values to 0 to 255, which clip<8>() relies on. Each vector then holds two
        // positions, and three rounds turn them back into two lines each.
        for (int i = 0; i < 4; ++i) rows[i] = _mm_packus_epi16(v[2 * i], v[2 * i + 1]);
        for (int round = 0; round < 3; ++round) interleave_bytes(rows);
        for (int i = 0; i < 4; ++i, pix += 2 * stride) {
            store64(pix - 4, rows[i]);
            store64(pix + stride - 4, _mm_srli_si128(rows[i], 8));
        }
    } else {
        for (int round = 0; round < 3; ++round) interleave(v);
        for (int i = 0; i < 8; ++i) store(pix - 8 + i * stride, v[i]);
    }
}

template <int depth>
INLINE vector clip(vector v) {
    if constexpr (depth == 8) return v;  // packing does it
    // Storing 16-bit samples limits nothing, so values must be brought into 0 to 1023 here.
    return _mm_min_epi16(_mm_max_epi16(v, _mm_setzero_si128()), _mm_set1_epi16((1 << depth) - 1));
}

// ---- Arithmetic ----

// One value for the lines 0 to 3 and one for 4 to 7.
INLINE vector per_segment(int first, int second) {
    return _mm_unpacklo_epi64(_mm_set1_epi16(first), _mm_set1_epi16(second));
}
INLINE vector first_lines(vector v) { return _mm_shufflehi_epi16(_mm_shufflelo_epi16(v, 0x00), 0x00); }
INLINE vector last_lines(vector v) { return _mm_shufflehi_epi16(_mm_shufflelo_epi16(v, 0xff), 0xff); }
INLINE vector add(vector a, vector b) { return _mm_add_epi16(a, b); }
INLINE vector sub(vector a, vector b) { return _mm_sub_epi16(a, b); }
INLINE vector twice(vector v) { return _mm_add_epi16(v, v); }
INLINE vector clamp(vector v, vector low, vector high) { return _mm_min_epi16(_mm_max_epi16(v, low), high); }
INLINE vector distance(vector a, vector b) { return _mm_abs_epi16(sub(a, b)); }
// The second difference |outer - 2 * middle + inner|: 10, 12, 14 gives 0 and 10, 20, 10 gives 20.
INLINE vector bend(vector outer, vector middle, vector inner) {
    return distance(add(outer, inner), twice(middle));
}
INLINE bool none(vector mask) { return _mm_testz_si128(mask, mask); }

// ---- Luma ----

template <int depth, bool vertical>
INLINE void filter_luma(uint8_t* pix, int stride, int beta, const int* tc_pair, vector change_p,
                        vector change_q) {
    // beta and tc arrive on the scale of 8-bit samples; at 10 bits a beta of 38 becomes 152.
    constexpr int scale = depth - 8;
    beta <<= scale;
    vector v[8];
    load_luma<depth, vertical>(v, pix, stride);
    // Copies of the loaded samples. set() changes v, while all formulas below must see the values
    // from before the filter.
    const vector p3 = v[0], p2 = v[1], p1 = v[2], p0 = v[3], q0 = v[4], q1 = v[5], q2 = v[6], q3 = v[7];
    const vector tc = per_segment(tc_pair[0] << scale, tc_pair[1] << scale);

    // Decisions come from the first and the last line of a segment.
    const vector dp = bend(p2, p1, p0), dq = bend(q2, q1, q0), bends = add(dp, dq);
    const vector side_p = add(first_lines(dp), last_lines(dp)), side_q = add(first_lines(dq), last_lines(dq));
    vector filtered = _mm_cmpgt_epi16(_mm_set1_epi16(beta), add(side_p, side_q));
    // With a tc of 0 neither filter would change a sample, so dropping such segments only allows
    // the early return, which leaves the picture unwritten.
    filtered = _mm_and_si128(filtered, _mm_cmpgt_epi16(tc, _mm_setzero_si128()));
    if (none(filtered)) return;

    // Computed for all lines, but only the first and last line of each segment count, once strong
    // is formed.
    vector flat = _mm_cmpgt_epi16(_mm_set1_epi16(beta >> 2), twice(bends));
    flat = _mm_and_si128(flat,
                         _mm_cmpgt_epi16(_mm_set1_epi16(beta >> 3), add(distance(p3, p0), distance(q0, q3))));
    // Five halves of tc, rounded: a tc of 5 gives 26 >> 1 = 13.
    const vector step = _mm_srli_epi16(add(add(_mm_slli_epi16(tc, 2), tc), _mm_set1_epi16(1)), 1);
    flat = _mm_and_si128(flat, _mm_cmpgt_epi16(step, distance(p0, q0)));
    const vector strong = _mm_and_si128(filtered, _mm_and_si128(first_lines(flat), last_lines(flat)));
    // No line is in both masks, so the two branches below never write the same line.
    const vector weak = _mm_andnot_si128(strong, filtered);

    const auto set = [&](int position, vector value, vector mask) {
        // Masks hold all ones or all zeros per 16-bit value, so choosing by bytes never splits a
        // value.
        v[position] = _mm_blendv_epi8(v[position], value, mask);
    };
    if (!none(strong)) {
        // No clip is needed in this branch: the averages are within the sample range, and limiting
        // one to 2 * tc around the old sample only moves it towards that sample.
        const vector tc2 = twice(tc), strong_p = _mm_and_si128(strong, change_p),
                     strong_q = _mm_and_si128(strong, change_q);
        const auto near = [&](vector before, vector value) {
            return clamp(value, sub(before, tc2), add(before, tc2));
        };
        // inner carries the rounding of 2 for sums divided by 4. The new p0 and q0 add it twice,
        // which gives the 4 that a division by 8 needs; p2 and q2 get the second 2 explicitly.
        const vector inner = add(add(p0, q0), _mm_set1_epi16(2)), sum_p = add(add(p2, p1), inner),
                     sum_q = add(add(q2, q1), inner);  // with a rounding of 2
        set(3, near(p0, _mm_srli_epi16(add(add(sum_p, inner), add(p1, q1)), 3)), strong_p);
        set(2, near(p1, _mm_srli_epi16(sum_p, 2)), strong_p);
        set(1, near(p2, _mm_srli_epi16(add(add(sum_p, twice(add(p3, p2))), _mm_set1_epi16(2)), 3)), strong_p);
        set(4, near(q0, _mm_srli_epi16(add(add(sum_q, inner), add(p1, q1)), 3)), strong_q);
        set(5, near(q1, _mm_srli_epi16(sum_q, 2)), strong_q);
        set(6, near(q2, _mm_srli_epi16(add(add(sum_q, twice(add(q3, q2))), _mm_set1_epi16(2)), 3)), strong_q);
    }
    if (!none(weak)) {
        const vector zero = _mm_setzero_si128(), half = _mm_srli_epi16(tc, 1);
        const vector outer = sub(q1, p1), across = sub(q0, p0);
        // 9 * (q0 - p0) - 3 * (q1 - p1), then rounded and divided by 16. With p1 = p0 = 100 and q0
        // = q1 = 110 this is (90 - 30 + 8) >> 4 = 4; a tc of 3 limits it to 3, giving 103 and 107.
        vector delta = sub(add(_mm_slli_epi16(across, 3), across), add(twice(outer), outer));
        delta = _mm_srai_epi16(add(delta, _mm_set1_epi16(8)), 4);
        const vector tc10 = add(_mm_slli_epi16(tc, 3), twice(tc));
        // Has to come before delta is limited to tc. A step of 10 * tc or more is taken for
        // picture content and its line stays as it is.
        const vector lines = _mm_and_si128(weak, _mm_cmpgt_epi16(tc10, _mm_abs_epi16(delta)));
        delta = clamp(delta, sub(zero, tc), tc);

        // The limit for changing a second sample on a side: a beta of 38 gives 57 >> 3 = 7, so
        // side_p must be 6 or less.
        const vector side = _mm_set1_epi16((beta + (beta >> 1)) >> 3);
        const vector lines_p = _mm_and_si128(lines, change_p), lines_q = _mm_and_si128(lines, change_q);
        const auto second = [&](vector outer, vector at, vector inner, vector delta) {
            // Moves the second sample halfway towards the mean of its neighbours plus delta, by at
            // most tc / 2. With p2 = p1 = p0 = 100, delta = 3 and tc = 3 the change is 3 >> 1 = 1.
            // The q side passes delta negated.
            const vector change = _mm_srai_epi16(add(sub(_mm_avg_epu16(outer, inner), at), delta), 1);
            return clip<depth>(add(at, clamp(change, sub(zero, half), half)));
        };
        set(2, second(p2, p1, p0, delta), _mm_and_si128(lines_p, _mm_cmpgt_epi16(side, side_p)));
        set(5, second(q2, q1, q0, sub(zero, delta)), _mm_and_si128(lines_q, _mm_cmpgt_epi16(side, side_q)));
        set(3, clip<depth>(add(p0, delta)), lines_p);
        set(4, clip<depth>(sub(q0, delta)), lines_q);
    }
    store_luma<depth, vertical>(pix, stride, v);
}

template <int depth, bool vertical>
void luma(uint8_t* pix, int stride, int beta, const int* tc) {
    const vector all = _mm_set1_epi16(-1);
    filter_luma<depth, vertical>(pix, stride, beta, tc, all, all);
}

// A nonzero no_p or no_q keeps that side's samples for all 8 lines, yet they still take part in
// the decisions and in the other side's values.
template <int depth, bool vertical>
void luma_masked(uint8_t* pix, int stride, int beta, const int* tc, uint8_t no_p, uint8_t no_q) {
    filter_luma<depth, vertical>(pix, stride, beta, tc, _mm_set1_epi16(no_p ? 0 : -1),
                                 _mm_set1_epi16(no_q ? 0 : -1));
}

// ---- Chroma ----

// p1, p0, q0 and q1 of 8 lines.
template <int depth, bool vertical>
INLINE void load_chroma(vector v[4], const uint8_t* pix, int stride) {
    if constexpr (!vertical) {
        for (int i = 0; i < 4; ++i) v[i] = load_line<depth>(pix + (i - 2) * stride);
    } else {
        vector rows[8];
        // Only four samples of a line are needed, so 4 bytes are read at 8 bits and 8 bytes at 10
        // bits.
        for (int i = 0; i < 8; ++i)
            rows[i] = depth == 8 ? _mm_cvtepu8_epi16(_mm_loadu_si32(pix + i * stride - 2))
                                 : load64(pix + i * stride - 4);
        vector pairs[4], fours[4];
        for (int i = 0; i < 4; ++i) pairs[i] = _mm_unpacklo_epi16(rows[i], rows[i + 4]);
        for (int i = 0; i < 2; ++i) {
            fours[2 * i] = _mm_unpacklo_epi16(pairs[i], pairs[i + 2]);
            fours[2 * i + 1] = _mm_unpackhi_epi16(pairs[i], pairs[i + 2]);
        }
        for (int i = 0; i < 2; ++i) {
            v[2 * i] = _mm_unpacklo_epi16(fours[i], fours[i + 2]);
            v[2 * i + 1] = _mm_unpackhi_epi16(fours[i], fours[i + 2]);
        }
    }
}

template <int depth, bool vertical>
INLINE void store_chroma(uint8_t* pix, int stride, vector p0, vector q0) {
    // Chroma changes just p0 and q0, so nothing else is written.
    if constexpr (!vertical) {
        if constexpr (depth == 8) {
            store64(pix - stride, _mm_packus_epi16(p0, p0));
            store64(pix, _mm_packus_epi16(q0, q0));
        } else {
            store(pix - stride, p0);
            store(pix, q0);
        }
    } else if constexpr (depth == 8) {
        alignas(16) uint16_t pairs[8];
        const vector both = _mm_packus_epi16(p0, q0);
        store(reinterpret_cast<uint8_t*>(pairs), _mm_unpacklo_epi8(both, _mm_srli_si128(both, 8)));
        // One p0 and q0 pair per line, starting one byte left of the edge.
        for (int i = 0; i < 8; ++i) __builtin_memcpy(pix + i * stride - 1, &pairs[i], 2);
    } else {
        const vector pairs[2] = {_mm_unpacklo_epi16(p0, q0), _mm_unpackhi_epi16(p0, q0)};
        for (int i = 0; i < 2; ++i, pix += 4 * stride) {
            _mm_storeu_si32(pix - 2, pairs[i]);
            _mm_storeu_si32(pix + stride - 2, _mm_srli_si128(pairs[i], 4));
            _mm_storeu_si32(pix + 2 * stride - 2, _mm_srli_si128(pairs[i], 8));
            _mm_storeu_si32(pix + 3 * stride - 2, _mm_srli_si128(pairs[i], 12));
        }
    }
}

template <int depth, bool vertical>
INLINE void filter_chroma(uint8_t* pix, int stride, vector tc, vector change_p, vector change_q) {
    vector v[4];
    load_chroma<depth, vertical>(v, pix, stride);
    const vector p1 = v[0], p0 = v[1], q0 = v[2], q1 = v[3];
    // With p1 = p0 = 100 and q0 = q1 = 108 this is 32 - 8 + 4 = 28, and 28 >> 3 = 3. A tc of 2
    // makes it 2, giving 102 and 106. A tc of 0 stores the old samples again.
    vector delta = add(add(_mm_slli_epi16(sub(q0, p0), 2), sub(p1, q1)), _mm_set1_epi16(4));
    delta = clamp(_mm_srai_epi16(delta, 3), sub(_mm_setzero_si128(), tc), tc);
    store_chroma<depth, vertical>(pix, stride, clip<depth>(add(p0, _mm_and_si128(delta, change_p))),
                                  clip<depth>(sub(q0, _mm_and_si128(delta, change_q))));
}

// Two segments of 4 lines in one step, or of 8 lines in one step each.
template <int depth, bool vertical, int segment>
void chroma_masked(uint8_t* pix, int stride, const int* tc, const uint8_t* no_p, const uint8_t* no_q) {
    // next is the size in bytes of 8 samples, the way along a horizontal edge to the second
    // segment; along a vertical edge it is 8 lines.
    constexpr int scale = depth - 8, next = depth > 8 ? 16 : 8;
    // Returns for short segments, since one call covers both; the loop below is for segments of 8
    // lines.
    if constexpr (segment == 4)
        return filter_chroma<depth, vertical>(pix, stride, per_segment(tc[0] << scale, tc[1] << scale),
                                              per_segment(no_p[0] ? 0 : -1, no_p[1] ? 0 : -1),
                                              per_segment(no_q[0] ? 0 : -1, no_q[1] ? 0 : -1));
    for (int i = 0; i < 2; ++i, pix += vertical ? 8 * stride : next)
        filter_chroma<depth, vertical>(pix, stride, _mm_set1_epi16(tc[i] << scale),
                                       _mm_set1_epi16(no_p[i] ? 0 : -1), _mm_set1_epi16(no_q[i] ? 0 : -1));
}

template <int depth, bool vertical, int segment>
void chroma(uint8_t* pix, int stride, const int* tc) {
    constexpr uint8_t none[2] = {};
    chroma_masked<depth, vertical, segment>(pix, stride, tc, none, none);
}

// Replaces the whole table, so a function pointer left out of the list would become null. The v
// entries are for vertical edges, whose samples lie across columns.
template <int depth>
void install(HEVRIX_DSP_DEBLOCK* table) {
    *table = {
        .luma_v_masked = luma_masked<depth, true>,
        .luma_h_masked = luma_masked<depth, false>,
        .chroma_v8_masked = chroma_masked<depth, true, 8>,
        .chroma_v4_masked = chroma_masked<depth, true, 4>,
        .chroma_h8_masked = chroma_masked<depth, false, 8>,
        .chroma_h4_masked = chroma_masked<depth, false, 4>,
        .luma_v = luma<depth, true>,
        .luma_h = luma<depth, false>,
        .chroma_v8 = chroma<depth, true, 8>,
        .chroma_v4 = chroma<depth, true, 4>,
        .chroma_h8 = chroma<depth, false, 8>,
        .chroma_h4 = chroma<depth, false, 4>,
    };
}

}  // namespace
}  // namespace hevrix
