// Up to four segments that follow each other along an edge are filtered at once, a 16-bit lane for each line:
// 16 lines of luma, or 8 of Cb and 8 of Cr. Decisions become masks, mostly by making tC 0.
#include "codec/vvc/dsp/deblock.h"
#include "codec/vvc/dsp/x86/words_avx2.h"

namespace {

// --- Samples. Arrays of vectors run across the edge, from p to q.

// Eight samples of each of 16 lines; line(i) points to those of line i.
template <typename Line>
INLINE void load_transposed(Line line, vec* columns) {
    // Line i sits in the low half and line i + 8 in the high half, so the same unpacking
    // transposes two 8x8 blocks side by side. This first step interleaves the bytes of two
    // neighbouring lines: a0 b0 a1 b1 and so on.
    vec pairs[4], quads[4];
    for (int i = 0; i < 4; ++i)
        pairs[i] = _mm256_unpacklo_epi8(load_eights(line(2 * i), line(2 * i + 8)),
                                        load_eights(line(2 * i + 1), line(2 * i + 9)));
    for (int i = 0; i < 2; ++i) {
        quads[i] = _mm256_unpacklo_epi16(pairs[2 * i], pairs[2 * i + 1]);
        quads[2 + i] = _mm256_unpackhi_epi16(pairs[2 * i], pairs[2 * i + 1]);
    }
    for (int i = 0; i < 2; ++i) {
        const vec low = _mm256_unpacklo_epi32(quads[2 * i], quads[2 * i + 1]),
                  high = _mm256_unpackhi_epi32(quads[2 * i], quads[2 * i + 1]);
        // low has one column's eight bytes followed by the next column's, so unpacking each part
        // with zero widens exactly one column to words.
        columns[4 * i] = _mm256_unpacklo_epi8(low, zero());
        columns[4 * i + 1] = _mm256_unpackhi_epi8(low, zero());
        columns[4 * i + 2] = _mm256_unpacklo_epi8(high, zero());
        columns[4 * i + 3] = _mm256_unpackhi_epi8(high, zero());
    }
}

INLINE void store_eights(uint8_t* first, uint8_t* second, __m128i v) {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(first), v);
    _mm_storeh_pi(reinterpret_cast<__m64*>(second), _mm_castsi128_ps(v));
}

template <typename Line>
INLINE void store_transposed(Line line, const vec* columns) {
    // Packing leaves eight bytes of one column and then eight of the next in each half. This puts
    // the two bytes of each line next to each other. The packing also clips to 0..255.
    const vec interleave = both_halves(_mm_setr_epi8(0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15));
    vec pairs[4];
    for (int i = 0; i < 4; ++i)
        pairs[i] = _mm256_shuffle_epi8(_mm256_packus_epi16(columns[2 * i], columns[2 * i + 1]), interleave);
    const vec left[2] = {_mm256_unpacklo_epi16(pairs[0], pairs[1]),
                         _mm256_unpackhi_epi16(pairs[0], pairs[1])};
    const vec right[2] = {_mm256_unpacklo_epi16(pairs[2], pairs[3]),
                          _mm256_unpackhi_epi16(pairs[2], pairs[3])};
    for (int i = 0; i < 4; ++i) {
        const vec lines = i % 2 ? _mm256_unpackhi_epi32(left[i / 2], right[i / 2])
                                : _mm256_unpacklo_epi32(left[i / 2], right[i / 2]);
        store_eights(line(2 * i), line(2 * i + 1), low_half(lines));
        store_eights(line(2 * i + 8), line(2 * i + 9), high_half(lines));
    }
}

// A run loads 8 samples of each line, from an offset to q0 on, and stores at least those between two indices.

// The lines across a vertical edge, in groups of one segment. Those of segments that the run doesn't have go
// to a scratch line: their place in the picture may belong to another thread.
template <int kLines>
struct vertical_run {
    // With a step of 0, all lines of a missing segment share the scratch line. Starting at its
    // middle keeps offsets -8 to 0, with 8 samples each, inside the 16 bytes. What is read there
    // means nothing, so the caller must give these lanes a tC of 0.
    INLINE void set(int segment, uint8_t* q0, int stride, bool exists) {
        first[segment] = exists ? q0 : scratch + 8;
        step[segment] = exists ? stride : 0;
    }
    INLINE auto lines_from(int offset) const {
        return [this, offset](int i) { return first[i / kLines] + i % kLines * step[i / kLines] + offset; };
    }
    INLINE void load(int offset, vec* samples) const { load_transposed(lines_from(offset), samples); }
    // The index range is ignored because transposing yields whole lines of 8; samples outside the
    // range are written back as they were loaded.
    INLINE void store(int offset, const vec* samples, int, int) const {
        store_transposed(lines_from(offset), samples);
    }

    uint8_t* scratch;  // 16 bytes
    uint8_t* first[16 / kLines] = {};
    intptr_t step[16 / kLines] = {};
};

struct horizontal_luma_run {
    INLINE void load(int offset, vec* samples) const {
        for (int i = 0; i < 8; ++i) samples[i] = _mm256_cvtepu8_epi16(load_half(q0 + (offset + i) * stride));
    }
    // Rows are written 16 samples wide even if the run has fewer segments. The lanes of missing
    // ones have a tC of 0 and so keep the loaded values.
    INLINE void store(int offset, const vec* samples, int from, int to) const {
        for (int i = from; i < to; ++i) store_half(q0 + (offset + i) * stride, pack_to_bytes(samples[i]));
    }

    uint8_t* q0;
    intptr_t stride;
};

struct horizontal_chroma_run {
    INLINE void load(int offset, vec* samples) const {
        // Cb goes to the low half and Cr to the high one, the same order in which deblock_chroma
        // lays out its limits.
        for (int i = 0; i < 8; ++i)
            samples[i] = _mm256_unpacklo_epi8(
                load_eights(cb + (offset + i) * stride, cr + (offset + i) * stride), zero());
    }
    INLINE void store(int offset, const vec* samples, int from, int to) const {
        for (int i = from; i < to; ++i)
            store_eights(cb + (offset + i) * stride, cr + (offset + i) * stride, pack_to_bytes(samples[i]));
    }

    uint8_t *cb, *cr;
    intptr_t stride;
};

// One side of the edge, from the edge outwards.
template <int kStep>
struct side {
    // p[i] walks down the array and q[i] up, so one filter serves both sides. The reference leads
    // into the caller's array even from a const side: copies of a side share their samples, and
    // assigning changes them in place.
    INLINE vec& operator[](int i) const { return first[kStep * i]; }
    // The second difference |a - 2b + c|, which is 0 on an even ramp: 10, 12, 17 gives |27 - 24| =
    // 3.
    INLINE vec bend(int from = 0) const {
        return distance(add((*this)[from], (*this)[from + 2]), twice((*this)[from + 1]));
    }
    INLINE vec slope() const { return distance((*this)[3], (*this)[0]); }

    vec* first;
};
using side_p = side<-1>;
using side_q = side<1>;

INLINE vec within(vec value, vec most) { return clamp(value, sub(zero(), most), most); }
// With most at 0 both bounds equal the sample, so it stays as it is whatever the value. The
// filters rely on this for lanes that are masked off.
INLINE vec moved_towards(vec sample, vec value, vec most) {
    return clamp(value, sub(sample, most), add(sample, most));
}

struct limits {
    INLINE vec has_small_step(vec p0, vec q0) const {
        // The rounding average of 4 * tC and tC is (5 * tC + 1) >> 1, so a tC of 3 allows steps
        // below 8. With a tC of 0 this is false, and no such lane counts as flat.
        return less(distance(p0, q0), _mm256_avg_epu16(_mm256_slli_epi16(tc, 2), tc));
    }
    INLINE vec is_flat(side_p p, side_q q, vec bend) const {
        // bend is the sum for both sides. A beta of 64 asks for a doubled bend below 16 and slopes
        // that add up to less than 8.
        return less(twice(bend), shift_right(beta, 2)) &
               less(add(p.slope(), q.slope()), shift_right(beta, 3)) & has_small_step(p[0], q[0]);
    }

    vec beta, tc;
};

// --- Luma

// In all lanes of a segment, the value of its first or its last line.
INLINE vec first_line(vec v) {
    // Each half has two segments of four words; the indices repeat word 0 over the first and word
    // 4 over the second.
    return _mm256_shuffle_epi8(v, both_halves(_mm_set_epi64x(0x0908090809080908, 0x0100010001000100)));
}
INLINE vec last_line(vec v) {
    // Likewise words 3 and 7.
    return _mm256_shuffle_epi8(v, both_halves(_mm_set_epi64x(0x0F0E0F0E0F0E0F0E, 0x0706070607060706)));
}
// Decisions are taken for a whole segment from its two outer lines, so all four lanes get the same
// mask.
INLINE vec in_outer_lines(vec mask) { return first_line(mask) & last_line(mask); }
INLINE vec sum_of_outer_lines(vec v) { return add(first_line(v), last_line(v)); }

template <typename Own, typename Other>
INLINE void filter_luma_strong(Own p, Other q, vec tc, vec* filtered) {
    // four includes the rounding for a shift by 2; the sums shifted by 3 add another 2. If p is 10
    // and q is 18 throughout and tC is 4, p0, p1 and p2 become 108 >> 3 = 13, 50 >> 2 = 12 and 92
    // >> 3 = 11.
    const vec inner = add(p[1], p[0], q[0]), four = add(inner, p[2], words(2));
    filtered[0] = moved_towards(p[0], shift_right(add(four, inner, q[1], words(2)), 3), add(twice(tc), tc));
    filtered[1] = moved_towards(p[1], shift_right(four, 2), twice(tc));
    filtered[2] = moved_towards(p[2], shift_right(add(four, twice(add(p[3], p[2])), words(2)), 3), tc);
}

template <typename Side>
INLINE void filter_luma_weak(Side s, vec delta, vec second_limit) {
    // This needs the old s[0], so it has to come before the update of s[0].
    s[1] =
        add(s[1], within(shift_right(add(sub(_mm256_avg_epu16(s[2], s[0]), s[1]), delta), 1), second_limit));
    s[0] = add(s[0], delta);
}

// The strong or the weak filter. False when no line changes.
INLINE bool filter_luma_short(side_p p, side_q q, const limits& limit, vec shorter_length) {
    const vec bend_p = p.bend(), bend_q = q.bend();
    const vec sum_p = sum_of_outer_lines(bend_p), sum_q = sum_of_outer_lines(bend_q);
    // Segments whose outer lines bend by beta or more in total lose their tC, and nothing below
    // changes them.
    const vec tc = limit.tc & less(add(sum_p, sum_q), limit.beta);
    if (is_zero(tc)) return false;

    const vec is_strong =
        in_outer_lines(limit.is_flat(p, q, add(bend_p, bend_q))) & less(words(2), shorter_length);
    if (!is_zero(is_strong)) {
        // Each side's filter reads the two nearest samples of the other side, so both results must
        // be ready before either is written.
        vec new_p[3], new_q[3];
        filter_luma_strong(p, q, tc & is_strong, new_p);
        filter_luma_strong(q, p, tc & is_strong, new_q);
        for (int i = 0; i < 3; ++i) p[i] = new_p[i], q[i] = new_q[i];
    }

    // Strong lanes get a tC of 0 here. The weak filter then leaves them alone, although its step
    // is computed from samples already filtered.
    const vec weak_tc = unless(is_strong, tc);
    // (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4: a plain step from 10 to 18 gives (72 - 24 + 8) >>
    // 4 = 3.
    const vec step =
        rounded_shift(sub(multiply(sub(q[0], p[0]), words(9)), multiply(sub(q[1], p[1]), words(3))), 4);
    // A step of 10 * tC or more switches off that single line, not its segment.
    const vec line_tc = weak_tc & less(_mm256_abs_epi16(step), multiply(weak_tc, words(10)));
    const vec delta = within(step, line_tc);
    // The second sample of a side changes only if that side bends little itself: for a beta of 64,
    // its two outer lines must add up to less than 96 >> 3 = 12.
    const vec side_limit = shift_right(add(limit.beta, shift_right(limit.beta, 1)), 3);
    const vec second_limit = shift_right(line_tc, 1) & less(words(1), shorter_length);
    filter_luma_weak(p, delta, second_limit & less(sum_p, side_limit));
    filter_luma_weak(q, sub(zero(), delta), second_limit & less(sum_q, side_limit));
    return true;
}

// A side as the long filters see it.
template <typename Side>
struct long_side {
    INLINE long_side(Side samples, vec length, vec other_length)
        : s(samples), is_long(less(words(3), length)), is_longest(less(words(5), length)) {
        // A shuffle index with its top bit set gives the high byte 0.
        const vec kind = shift_right(length, 1), other_kind = shift_right(other_length, 1);
        // The tables have a column for each pair of lengths. Halving turns 3, 5 and 7 into 1, 2
        // and 3, and 3 * kind + other_kind - 4 runs from 0 to 8: 7 facing 3 gives 9 + 1 - 4 = 6. A
        // length below 3 may give a meaningless column, but such lanes have no long tC.
        column = add(twice(kind), kind, other_kind, words(0x8000 - 4));
    }

    INLINE vec bend() const { return select(is_long, _mm256_avg_epu16(s.bend(), s.bend(3)), s.bend()); }
    INLINE vec slope() const {
        // Only the longest sides look at s[6] and s[7]; this term is 0 for the others, whose slope
        // ends at s[5] or s[3].
        const vec far = distance(add(s[4], s[7]), add(s[5], s[6])) & is_longest;
        return select(is_long,
                      _mm256_avg_epu16(add(s.slope(), far), distance(s[3], select(is_longest, s[7], s[5]))),
                      s.slope());
    }
    INLINE vec look_up(const uint8_t* table) const {
        return _mm256_shuffle_epi8(both_halves(load_half(table)), column);
    }
    INLINE vec share_of_middle() const {
        vec sum = zero();
        for (int i = 0; i < 7; ++i)
            sum = add(sum, multiply(s[i], look_up(vvrix_long_filters.middle_weight[i])));
        return sum;
    }
    INLINE void filter(vec middle, vec tc) const {
        const vec outer = select(is_longest, _mm256_avg_epu16(s[7], s[6]),
                                 select(is_long, _mm256_avg_epu16(s[5], s[4]), _mm256_avg_epu16(s[3], s[2])));
        // The high multiply computes (a * b + 0x4000) >> 15. Scaling by 128 here and by 4 below
        // makes that (difference * pull + 32) >> 6. A difference of 255 still fits a signed word:
        // 255 * 128 = 32640.
        const vec rise = _mm256_slli_epi16(sub(middle, outer), 7);
        for (int i = 0; i < 7; ++i) {
            // ((middle - outer) * pull + 32) >> 6
            const vec pulled =
                _mm256_mulhrs_epi16(rise, _mm256_slli_epi16(look_up(vvrix_long_filters.pull[i]), 2));
            s[i] = moved_towards(s[i], add(outer, pulled),
                                 shift_right(multiply(tc, look_up(vvrix_long_filters.clip[i])), 1));
        }
    }

    Side s;
    vec is_long, is_longest, column;
};

template <typename Run>
INLINE void filter_luma_run(const Run& run, limits limit, vec length_p, vec length_q) {
    vec samples[16];
    const side_p p = {samples + 7};
    const side_q q = {samples + 8};
    const vec shorter = _mm256_min_epi16(length_p, length_q);
    // A long filter needs one side longer than 3 and the other at least 3. If no lane qualifies,
    // the four samples on each side of the edge are enough.
    const vec may_be_long = less(words(3), _mm256_max_epi16(length_p, length_q)) & less(words(2), shorter);
    if (is_zero(may_be_long)) {
        run.load(-4, samples + 4);
        // Indices 1 to 6 are p2 to q2, the most that the short filters change.
        if (filter_luma_short(p, q, limit, shorter)) run.store(-4, samples + 4, 1, 7);
        return;
    }

    run.load(-8, samples);
    run.load(0, samples + 8);
    const long_side long_p(p, length_p, length_q);
    const long_side long_q(q, length_q, length_p);
    const vec is_flat =
        less(twice(add(long_p.bend(), long_q.bend())), shift_right(limit.beta, 4)) &
        less(add(long_p.slope(), long_q.slope()), shift_right(multiply(limit.beta, words(3)), 5)) &
        limit.has_small_step(p[0], q[0]);
    // Both outer lines must be flat for a segment to be filtered long.
    const vec is_long = may_be_long & in_outer_lines(is_flat);
    const vec long_tc = limit.tc & is_long;
    // The tC is split so that each lane belongs to either the long or the short filters. The short
    // ones can thus run first, and the long lanes below still have their samples as loaded.
    limit.tc = unless(is_long, limit.tc);
    const bool has_short = !is_zero(limit.tc) && filter_luma_short(p, q, limit, shorter);
    if (is_zero(is_long)) {
        if (has_short) run.store(-4, samples + 4, 1, 7);
        return;
    }
    const vec middle = rounded_shift(add(long_p.share_of_middle(), long_q.share_of_middle()), 4);
    long_p.filter(middle, long_tc);
    long_q.filter(middle, long_tc);
    if (is_zero(long_p.is_long))  // as at a CTU's top, above which other threads read
        run.store(-8, samples, 5, 8);
    else
        run.store(-8, samples, 1, 8);
    // The ranges stored here and above include p2 to q2, so they also carry the results of the
    // short filter.
    run.store(0, samples + 8, 0, 7);
}

// Beta takes the low byte and tC the next, where the callers' shuffles pick them up. Beta must fit
// in 8 bits or it would spill into tC.
INLINE uint64_t bits_of(vvrix_beta_tc limit) { return limit.beta | limit.tc << 8; }

// Calls take(i, segment, exists) for four places of the list's first run, and returns the run's length.
template <bool kVertical, int kSegmentLength, typename Edge, typename Take>
INLINE int gather_run(const Edge* edges, int count, Take take) {
    int length = 0;
    bool exists = true;
    for (int i = 0; i < 4; ++i) {
        // Past the end of the list the first edge stands in. It can't match a later place, so
        // nothing is read beyond count.
        const Edge& edge = edges[i < count ? i : 0];
        // Position packed as x + y * 256. Along a vertical luma edge at x = 16, y = 8 the places
        // are 2064, 3088 and so on, 4 lines or 1024 apart.
        const int expected = edges->x + (edges->y << 8) + (i * kSegmentLength << (kVertical ? 8 : 0));
        // One mismatch ends the run for all later places, so the segments found are a prefix of
        // the list. Place 0 matches itself, which makes the length at least 1 and lets the
        // callers' loops end.
        exists &= edge.x + (edge.y << 8) == expected;
        take(i, edge, exists);
        length += exists;
    }
    return length;
}

template <bool kVertical>
INLINE void deblock_luma(uint8_t* ctu, int stride, const vvrix_luma_edge* edges, int count,
                         const vvrix_deblock_thresholds* thresholds) {
    // Spreads every other byte, one for each segment, over the segments' lanes.
    const vec spread = _mm256_setr_epi16(0, 0, 0, 0, 2, 2, 2, 2, 4, 4, 4, 4, 6, 6, 6, 6) | words(0x8000);
    uint8_t scratch[16] = {};
    while (count > 0) {
        uint8_t* const q0 = ctu + edges->y * stride + edges->x;
        vertical_run<4> vertical = {scratch};
        uint64_t beta_tc = 0, lengths = 0;
        const int length =
            gather_run<kVertical, 4>(edges, count, [&](int i, vvrix_luma_edge edge, bool exists) {
                // Two bytes for each segment; the mask leaves 0 for missing ones, which turns off
                // all filters in their lanes.
                beta_tc |= (bits_of(thresholds->by_qp[edge.qp][edge.strength]) & -uint64_t{exists}) << 16 * i;
                lengths |= ((edge.length_p | edge.length_q << 8) & -uint64_t{exists}) << 16 * i;
                if (kVertical) vertical.set(i, q0 + 4 * i * stride, stride, exists);
            });
        edges += length;
        count -= length;

        // Bytes 0 to 7 alternate beta and tC, bytes 8 to 15 length_p and length_q. Hence the first
        // bytes 0, 1, 8 and 9 below.
        const vec fields = both_halves(_mm_set_epi64x(lengths, beta_tc));
        const auto field = [&](int first_byte) {
            return _mm256_shuffle_epi8(fields, add(spread, words(first_byte)));
        };
        if constexpr (kVertical)
            filter_luma_run(vertical, {field(0), field(1)}, field(8), field(9));
        else
            filter_luma_run(horizontal_luma_run{q0, stride}, {field(0), field(1)}, field(8), field(9));
    }
}

// --- Chroma

template <typename Own, typename Other>
INLINE void filter_chroma_strong(Own p, Other q, vec tc, vec* filtered) {
    // With this sum each result has weights that add up to 8. For p at 10 and q at 18, p0, p1 and
    // p2 become 13, 12 and 11 if tC allows it.
    const vec shared = add(p[3], p[2], p[1], p[0], q[0], words(4));
    filtered[0] = moved_towards(p[0], shift_right(add(shared, p[0], q[1], q[2]), 3), tc);
    filtered[1] = moved_towards(p[1], shift_right(add(shared, p[3], p[1], q[1]), 3), tc);
    filtered[2] = moved_towards(p[2], shift_right(add(shared, twice(p[3]), p[2]), 3), tc);
}

template <typename Run>
INLINE void filter_chroma_run(const Run& run, const limits& limit, bool is_ctu_top) {
    vec samples[8];
    const side_p p = {samples + 3};
    const side_q q = {samples + 4};
    run.load(-4, samples);
    // p1 stands in for the two rows beyond it, in the decision as well as in the filter. These
    // copies must not reach the picture, so the strong store below starts at p0.
    if (is_ctu_top) p[3] = p[2] = p[1];
    // A segment has two lines here, so comparing 32 bits at once demands that both are flat.
    const vec is_strong = _mm256_cmpeq_epi32(limit.is_flat(p, q, add(p.bend(), q.bend())), words(-1));

    // (4 * (q0 - p0) + p1 - q1 + 4) >> 3: from 10 to 18 it is (32 - 8 + 4) >> 3 = 3. Strong lanes
    // get a delta of 0, so the strong filter still sees their original samples.
    const vec step = rounded_shift(add(_mm256_slli_epi16(sub(q[0], p[0]), 2), sub(p[1], q[1])), 3);
    const vec delta = within(step, unless(is_strong, limit.tc));
    p[0] = add(p[0], delta);
    q[0] = sub(q[0], delta);
    if (is_zero(is_strong)) return run.store(-4, samples, 3, 5);

    vec new_p[3], new_q[3];
    filter_chroma_strong(p, q, limit.tc & is_strong, new_p);
    filter_chroma_strong(q, p, limit.tc & is_strong, new_q);
    for (int i = 0; i < 3; ++i) p[i] = new_p[i], q[i] = new_q[i];
    if (is_ctu_top)
        run.store(-4, samples, 3, 7);
    else
        run.store(-4, samples, 1, 7);
}

template <bool kVertical>
INLINE void deblock_chroma(uint8_t* cb, uint8_t* cr, int stride, const vvrix_chroma_edge* edges, int count,
                           const vvrix_deblock_thresholds* thresholds) {
    // The low half picks bytes 0 to 7, the four Cb segments, and the high half bytes 8 to 15,
    // those of Cr, with two lanes for each segment.
    const vec spread =
        _mm256_setr_epi16(0, 0, 2, 2, 4, 4, 6, 6, 8, 8, 10, 10, 12, 12, 14, 14) | words(0x8000);
    uint8_t scratch[16] = {};
    while (count > 0) {
        const int offset = edges->y * stride + edges->x;
        // One flag is enough because all segments of a horizontal run share the same y.
        const bool is_ctu_top = !kVertical && edges->y == 0;
        vertical_run<2> vertical = {scratch};
        uint64_t beta_tc[2] = {};
        const int length =
            gather_run<kVertical, 2>(edges, count, [&](int i, const vvrix_chroma_edge& edge, bool exists) {
                // With a beta of 0, only the weak filter is left.
                const uint64_t kept = (edge.is_large ? 0xFFFF : 0xFF00) & -uint64_t{exists};
                for (int c = 0; c < 2; ++c) {
                    beta_tc[c] |= (bits_of(thresholds[c].by_qp[edge.qp[c]][edge.strength[c]]) & kept)
                                  << 16 * i;
                    // Segments 0 to 3 of the run are Cb and 4 to 7 Cr, matching the halves of the
                    // limits.
                    if (kVertical)
                        vertical.set(4 * c + i, (c == 0 ? cb : cr) + offset + 2 * i * stride, stride, exists);
                }
            });
        edges += length;
        count -= length;

        const vec fields = both_halves(_mm_set_epi64x(beta_tc[1], beta_tc[0]));
        const limits limit = {_mm256_shuffle_epi8(fields, spread),
                              _mm256_shuffle_epi8(fields, add(spread, words(1)))};
        if constexpr (kVertical)
            filter_chroma_run(vertical, limit, false);
        else
            filter_chroma_run(horizontal_chroma_run{cb + offset, cr + offset, stride}, limit, is_ctu_top);
    }
}

}  // namespace

// A count of 0 leaves the picture alone. Where long filters are possible, samples from 8 before
// the edge to 7 after it are read and written back.
void vvrix_deblock_luma_ver_avx2(uint8_t* ctu, int stride, const vvrix_luma_edge* edges, int count,
                                 const vvrix_deblock_thresholds* thresholds) {
    deblock_luma<true>(ctu, stride, edges, count, thresholds);
}

void vvrix_deblock_luma_hor_avx2(uint8_t* ctu, int stride, const vvrix_luma_edge* edges, int count,
                                 const vvrix_deblock_thresholds* thresholds) {
    deblock_luma<false>(ctu, stride, edges, count, thresholds);
}

// thresholds points to two tables, Cb's first and then Cr's, unlike the single one for luma.
void vvrix_deblock_chroma_ver_avx2(uint8_t* cb, uint8_t* cr, int stride, const vvrix_chroma_edge* edges,
                                   int count, const vvrix_deblock_thresholds* thresholds) {
    deblock_chroma<true>(cb, cr, stride, edges, count, thresholds);
}

void vvrix_deblock_chroma_hor_avx2(uint8_t* cb, uint8_t* cr, int stride, const vvrix_chroma_edge* edges,
                                   int count, const vvrix_deblock_thresholds* thresholds) {
    deblock_chroma<false>(cb, cr, stride, edges, count, thresholds);
}
