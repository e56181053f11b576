/*
 * Smooths the steps at block edges in the portable form and fills the table through which the
 * kernels are called. A kernel walks a list of edges, takes beta and tC from thresholds prepared
 * beforehand, and hands each edge to a segment function. That one copies the samples of its lines
 * from both sides, decides from the copies how strongly to filter, and lets the filters write to
 * the picture. Because the filters compute from the copies, neither the order of sides nor that of
 * lines within a segment matters. Edges are handled one after the other, so a later one reads what
 * earlier ones have written.
 */
#include "codec/vvc/dsp/deblock.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "codec/vvc/dsp/sample.h"

// Each column of middle_weight but the first adds up to 8, so both sides together weigh 16. For a
// side of 7 against one of 3, column 6 holds 2, 1, 1, 1, 1, 1, 1 and the other side's column 2
// holds 3, 3, 2. Column 0 would be 3 against 3, which never gets the long filter.
const vvrix_long_filter_tables vvrix_long_filters = {
    .middle_weight = {{0, 2, 3, 2, 2, 2, 2, 2, 2},
                      {0, 2, 3, 2, 2, 2, 1, 2, 1},
                      {0, 2, 2, 2, 2, 1, 1, 1, 1},
                      {0, 2, 0, 2, 1, 1, 1, 1, 1},
                      {0, 0, 0, 0, 1, 1, 1, 1, 1},
                      {0, 0, 0, 0, 0, 1, 1, 1, 1},
                      {0, 0, 0, 0, 0, 0, 1, 0, 1}},
    .pull = {{53, 53, 53, 58, 58, 58, 59, 59, 59},
             {32, 32, 32, 45, 45, 45, 50, 50, 50},
             {11, 11, 11, 32, 32, 32, 41, 41, 41},
             {0, 0, 0, 19, 19, 19, 32, 32, 32},
             {0, 0, 0, 6, 6, 6, 23, 23, 23},
             {0, 0, 0, 0, 0, 0, 14, 14, 14},
             {0, 0, 0, 0, 0, 0, 5, 5, 5}},
    .clip = {{6, 6, 6, 6, 6, 6, 6, 6, 6},
             {4, 4, 4, 5, 5, 5, 5, 5, 5},
             {2, 2, 2, 4, 4, 4, 4, 4, 4},
             {0, 0, 0, 3, 3, 3, 3, 3, 3},
             {0, 0, 0, 2, 2, 2, 2, 2, 2},
             {0, 0, 0, 0, 0, 0, 1, 1, 1},
             {0, 0, 0, 0, 0, 0, 1, 1, 1}},
};

namespace {

// H.266 table 43; tC is for 10 bits.
constexpr uint8_t kBeta[64] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,
                               6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 22, 24,
                               26, 28, 30, 32, 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56,
                               58, 60, 62, 64, 66, 68, 70, 72, 74, 76, 78, 80, 82, 84, 86, 88};
// Two entries longer than kBeta, because strength 2 looks 2 places further: QP 63 reaches index
// 65.
constexpr uint16_t kTc[66] = {0,  0,  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,  0,  0,
                              0,  3,  4,   4,   4,   4,   5,   5,   5,   5,   7,   7,   8,   9,   10, 10, 11,
                              13, 14, 15,  17,  19,  21,  24,  25,  29,  33,  36,  41,  45,  51,  57, 64, 71,
                              80, 89, 100, 112, 125, 141, 157, 177, 198, 222, 250, 280, 314, 352, 395};

// The samples of one line on one side of an edge, from the edge outwards.
struct side {
    // Copies count samples, at most 8. The rest of at stays uninitialised, so count has to cover
    // whatever the decisions and filters read.
    side(uint8_t* first, int step, int count) : first(first), step(step) {
        for (int i = 0; i < count; ++i) at[i] = first[i * step];
    }

    // at keeps the unfiltered samples.
    void set(int i, int value) const { first[i * step] = vvrix_clip_sample(value); }
    // The limit is measured from the unfiltered sample, so a filter changes it by no more than
    // most.
    void move_towards(int i, int value, int most) const {
        set(i, std::clamp(value, at[i] - most, at[i] + most));
    }

    // The second difference: 0 on an even ramp such as 10, 12, 14, but 6 for 10, 12, 20. It reads
    // three samples from the given one on.
    int bend(int from = 0) const { return std::abs(at[from + 2] - 2 * at[from + 1] + at[from]); }
    int slope() const { return std::abs(at[3] - at[0]); }
    int long_bend(int length) const { return length > 3 ? (bend() + bend(3) + 1) >> 1 : bend(); }
    // The far term needs at[7], which is loaded only for length 7. With length 5, the last
    // difference is between at[3] and at[5].
    int long_slope(int length) const {
        if (length <= 3) return slope();
        const int far = length == 7 ? std::abs(at[4] - at[5] - at[6] + at[7]) : 0;
        return (slope() + far + std::abs(at[3] - at[length]) + 1) >> 1;
    }

    uint8_t* first;
    int step;
    int at[8];
};

// One line of samples across an edge. Q starts at q0 and P one step before it, running the other
// way, so the same code serves both sides.
struct line {
    line(uint8_t* q0, int across, int count_p, int count_q)
        : p(q0 - across, -across, count_p), q(q0, across, count_q) {}

    int bend() const { return p.bend() + q.bend(); }
    // With tC 4 the bound is 10, so a step of 9 passes. With tC 0 nothing passes, which rules out
    // the strong and long filters.
    bool has_small_step(int tc) const { return std::abs(p.at[0] - q.at[0]) < (5 * tc + 1) >> 1; }
    // Reads at[3] on both sides. The shifts bind tighter than the comparisons: for beta 64, bend()
    // may be at most 7 and the slopes together at most 7.
    bool is_flat(vvrix_beta_tc limit) const {
        return 2 * bend() < limit.beta >> 2 && p.slope() + q.slope() < limit.beta >> 3 &&
               has_small_step(limit.tc);
    }
    // The sum of two lines' bends is below beta then, too.
    bool is_flat_far(vvrix_beta_tc limit, int length_p, int length_q) const {
        // Much stricter than is_flat: for beta 64, the bends may add up to 1 and the slopes to 5.
        return 2 * (p.long_bend(length_p) + q.long_bend(length_q)) < limit.beta >> 4 &&
               p.long_slope(length_p) + q.long_slope(length_q) < (3 * limit.beta) >> 5 &&
               has_small_step(limit.tc);
    }

    side p, q;
};

void filter_luma_long(const line& l, int length_p, int length_q, int tc) {
    // Turns lengths 3, 5 and 7 into kinds 0, 1 and 2: 7 against 3 is column 3 * 2 + 0 = 6.
    const auto column = [](int own, int other) { return 3 * (own / 2 - 1) + other / 2 - 1; };
    const struct {
        const side& samples;
        int length, column;
    } sides[] = {{l.p, length_p, column(length_p, length_q)}, {l.q, length_q, column(length_q, length_p)}};
    // Half of 16, to round the shift after the loop. Both sides share this one middle value.
    int middle = 8;
    for (const auto& [s, length, column] : sides)
        for (int i = 0; i <= std::min(length, 6); ++i)
            middle += vvrix_long_filters.middle_weight[i][column] * s.at[i];
    middle >>= 4;
    for (const auto& [s, length, column] : sides) {
        // The far end of the blend: the mean of the last sample that changes and the first that
        // does not. Near the edge the result leans to middle, further out to this. For length 7,
        // middle 100 and outer 60, sample 0 aims at 97 and sample 6 at 63.
        const int outer = (s.at[length] + s.at[length - 1] + 1) >> 1;
        for (int i = 0; i < length; ++i) {
            const int pull = vvrix_long_filters.pull[i][column];
            s.move_towards(i, (middle * pull + outer * (64 - pull) + 32) >> 6,
                           tc * vvrix_long_filters.clip[i][column] >> 1);
        }
    }
}

// Changes three samples of one side and reads a fourth; the caller swaps the sides for the other
// half. With tC 4, a step from a flat 10 to a flat 18 becomes 10, 11, 12, 13 and 15, 16, 17, 18.
void filter_luma_strong(const side& own, const side& other, int tc) {
    const int *p = own.at, *q = other.at;
    own.move_towards(0, (p[2] + 2 * p[1] + 2 * p[0] + 2 * q[0] + q[1] + 4) >> 3, 3 * tc);
    own.move_towards(1, (p[2] + p[1] + p[0] + q[0] + 2) >> 2, 2 * tc);
    own.move_towards(2, (2 * p[3] + 3 * p[2] + p[1] + p[0] + q[0] + 4) >> 3, tc);
}

void filter_luma_weak(const line& l, int tc, bool changes_p1, bool changes_q1) {
    // For flat sides of 10 and 18 this is (72 - 24 + 8) >> 4 = 3.
    const int step = (9 * (l.q.at[0] - l.p.at[0]) - 3 * (l.q.at[1] - l.p.at[1]) + 8) >> 4;
    // A step this large is taken for picture content and left alone. It has to be tested before
    // the clamping; with tC 0 it always returns.
    if (std::abs(step) >= 10 * tc) return;
    const auto filter_side = [tc](const side& s, int delta, bool changes_second) {
        s.set(0, s.at[0] + delta);
        if (changes_second)
            s.move_towards(1, s.at[1] + ((((s.at[2] + s.at[0] + 1) >> 1) - s.at[1] + delta) >> 1), tc >> 1);
    };
    filter_side(l.p, std::clamp(step, -tc, tc), changes_p1);
    filter_side(l.q, -std::clamp(step, -tc, tc), changes_q1);
}

void filter_luma_segment(uint8_t* q0, int across, int along, int length_p, int length_q,
                         vvrix_beta_tc limit) {
    const auto line_at = [&](int i) {
        // At least 4 samples a side, since the decisions read at[3] even where the length is 1. A
        // longer side needs one sample beyond its length, for outer.
        return line(q0 + i * along, across, std::max(length_p, 3) + 1, std::max(length_q, 3) + 1);
    };
    const line lines[4] = {line_at(0), line_at(1), line_at(2), line_at(3)};
    const line &first = lines[0], &last = lines[3];
    const int shorter = std::min(length_p, length_q);
    // The first and last lines decide for all four. If the long filter is refused, the strong one
    // is still tried, then the weak one; if the bends reach beta, the segment stays unfiltered.
    if (shorter >= 3 && std::max(length_p, length_q) > 3 && first.is_flat_far(limit, length_p, length_q) &&
        last.is_flat_far(limit, length_p, length_q)) {
        for (const line& l : lines) filter_luma_long(l, length_p, length_q, limit.tc);
    } else if (shorter >= 3 && first.is_flat(limit) && last.is_flat(limit)) {
        for (const line& l : lines) {
            filter_luma_strong(l.p, l.q, limit.tc);
            filter_luma_strong(l.q, l.p, limit.tc);
        }
    } else if (first.bend() + last.bend() < limit.beta) {
        // Each side's second sample changes only if that side is smooth: for beta 64, its two
        // bends must add up to less than 12. A side of length 1 sets the limit to 0, which no sum
        // of bends is below.
        const int side_limit = shorter > 1 ? (limit.beta + (limit.beta >> 1)) >> 3 : 0;
        for (const line& l : lines)
            filter_luma_weak(l, limit.tc, first.p.bend() + last.p.bend() < side_limit,
                             first.q.bend() + last.q.bend() < side_limit);
    }
}

// With length 1 only the sample at the edge changes, though p[1] to p[3] are still read.
void filter_chroma_strong(const side& own, const side& other, int length, int tc) {
    const int *p = own.at, *q = other.at;
    own.move_towards(0, (p[3] + p[2] + p[1] + 2 * p[0] + q[0] + q[1] + q[2] + 4) >> 3, tc);
    if (length == 1) return;
    own.move_towards(1, (2 * p[3] + p[2] + 2 * p[1] + p[0] + q[0] + q[1] + 4) >> 3, tc);
    own.move_towards(2, (3 * p[3] + 2 * p[2] + p[1] + p[0] + q[0] + 4) >> 3, tc);
}

// Moves both samples at the edge towards each other by the same amount. Flat sides of 10 and 18
// give (32 - 8 + 4) >> 3 = 3, limited to tC.
void filter_chroma_weak(const line& l, int tc) {
    const int delta = std::clamp((4 * (l.q.at[0] - l.p.at[0]) + l.p.at[1] - l.q.at[1] + 4) >> 3, -tc, tc);
    l.p.set(0, l.p.at[0] + delta);
    l.q.set(0, l.q.at[0] - delta);
}

void filter_chroma_segment(uint8_t* q0, int across, int along, bool is_large, bool is_ctu_top,
                           vvrix_beta_tc limit) {
    // Above the CTU only two lines are read. The second then stands in for the third and fourth,
    // which must be filled in before is_flat and the strong filter use them.
    const int count_p = is_ctu_top ? 2 : 4;
    line lines[2] = {{q0, across, count_p, 4}, {q0 + along, across, count_p, 4}};
    if (is_ctu_top)
        for (line& l : lines) l.p.at[3] = l.p.at[2] = l.p.at[1];
    const bool is_strong = is_large && lines[0].is_flat(limit) && lines[1].is_flat(limit);
    for (const line& l : lines) {
        if (is_strong) {
            // At the CTU's top P changes by one line only, while Q still gets all three.
            filter_chroma_strong(l.p, l.q, is_ctu_top ? 1 : 3, limit.tc);
            filter_chroma_strong(l.q, l.p, 3, limit.tc);
        } else {
            filter_chroma_weak(l, limit.tc);
        }
    }
}

template <bool kVertical, bool kOnlyWeak>
void deblock_luma(uint8_t* ctu, int stride, const vvrix_luma_edge* edges, int count,
                  const vvrix_deblock_thresholds* thresholds) {
    const int across = kVertical ? 1 : stride, along = kVertical ? stride : 1;
    for (const vvrix_luma_edge* edge = edges; edge < edges + count; ++edge) {
        uint8_t* const q0 = ctu + edge->y * stride + edge->x;
        const vvrix_beta_tc limit = thresholds->by_qp[edge->qp][edge->strength];
        // This form ignores beta and the edge's lengths, so two samples a side are enough.
        if (kOnlyWeak)
            for (int i = 0; i < 4; ++i) filter_chroma_weak(line(q0 + i * along, across, 2, 2), limit.tc);
        else
            filter_luma_segment(q0, across, along, edge->length_p, edge->length_q, limit);
    }
}

template <bool kVertical>
void deblock_chroma(uint8_t* cb, uint8_t* cr, int stride, const vvrix_chroma_edge* edges, int count,
                    const vvrix_deblock_thresholds* thresholds) {
    const int across = kVertical ? 1 : stride, along = kVertical ? stride : 1;
    // One record serves both planes, each with its own strength and QP. The CTU's top matters only
    // to horizontal edges, whose P side lies above.
    for (const vvrix_chroma_edge* edge = edges; edge < edges + count; ++edge)
        for (int c = 0; c < 2; ++c)
            if (edge->strength[c] > 0)
                filter_chroma_segment((c == 0 ? cb : cr) + edge->y * stride + edge->x, across, along,
                                      edge->is_large, !kVertical && edge->y == 0,
                                      thresholds[c].by_qp[edge->qp[c]][edge->strength[c]]);
}

}  // namespace

void vvrix_deblock_init_thresholds(vvrix_deblock_thresholds* thresholds, int beta_offset, int tc_offset) {
    const auto look_up = [](const auto& table, int index) {
        return table[std::clamp<int>(index, 0, std::ssize(table) - 1)];
    };
    // Offsets may push an index out of a table, so look_up clamps it. For QP 37 without offsets,
    // beta is 36 and tC is (17 + 2) >> 2 = 4 at strength 1 and (21 + 2) >> 2 = 5 at strength 2.
    // The largest tC is 99, which fits a byte.
    for (int qp = 0; qp < std::ssize(thresholds->by_qp); ++qp) {
        thresholds->by_qp[qp][0] = {};
        for (const int strength : {1, 2})
            thresholds->by_qp[qp][strength] = {
                look_up(kBeta, qp + beta_offset),
                static_cast<uint8_t>((look_up(kTc, qp + 2 * (strength - 1) + tc_offset) + 2) >> 2)};
    }
}

void vvrix_dsp_deblock_init(vvrix_dsp_deblock* table, [[maybe_unused]] const vvrix_cpu_info* cpu) {
    *table = {.luma = {deblock_luma<true, false>, deblock_luma<false, false>},
              .luma_weak = {deblock_luma<true, true>, deblock_luma<false, true>},
              .chroma = {deblock_chroma<true>, deblock_chroma<false>}};
#if defined(__x86_64__)
    // All slots hold portable kernels by now, so returning here leaves a complete table. luma_weak
    // keeps its portable form with AVX2, too.
    if (!cpu->has_avx2) return;
    table->luma[kVerticalEdges] = vvrix_deblock_luma_ver_avx2;
    table->luma[kHorizontalEdges] = vvrix_deblock_luma_hor_avx2;
    table->chroma[kVerticalEdges] = vvrix_deblock_chroma_ver_avx2;
    table->chroma[kHorizontalEdges] = vvrix_deblock_chroma_hor_avx2;
#endif
}
