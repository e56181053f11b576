// The deblocking filters of one edge, portable forms (H.265 clauses 8.7.2.5.3 and 8.7.2.5.6 to 8.7.2.5.8).
#include <cstdlib>

#include "codec/hevc/dsp/sample.h"
#include "codec/hevc/dsp/x86/recon.h"

namespace hevrix {
namespace {

enum direction { ACROSS_ROWS, ACROSS_COLUMNS };  // vertical and horizontal edges

// The samples next to an edge: at(-1) is p0, at(0) is q0 of a line.
template <int depth, direction dir>
struct edge {
    sample<depth>* q0;
    int across, along;

    // The stride arrives in bytes but q0 moves in samples, so 128 bytes per row are 64 steps at 10
    // bits. Swapping across and along lets one filter body serve both directions.
    edge(uint8_t* pix, int stride) : q0(reinterpret_cast<sample<depth>*>(pix)) {
        const int row = stride / static_cast<int>(sizeof(sample<depth>));
        across = dir == ACROSS_ROWS ? 1 : row;
        along = dir == ACROSS_ROWS ? row : 1;
    }
    sample<depth>& at(int position, int line) const { return q0[position * across + line * along]; }
};

// All eight samples are loaded first, because at() refers into the plane and each result needs
// unfiltered neighbours. With 100 on the p side, 108 on the q side and tc 10, p0 becomes (100 +
// 200 + 200 + 216 + 108 + 4) >> 3 = 103. No clipping to the sample range is needed: the results
// are weighted means, and the clamp only pulls them back toward the old sample.
template <int depth, direction dir>
void strong_filter(const edge<depth, dir>& e, int line, int tc, bool change_p, bool change_q) {
    const int p3 = e.at(-4, line), p2 = e.at(-3, line), p1 = e.at(-2, line), p0 = e.at(-1, line);
    const int q0 = e.at(0, line), q1 = e.at(1, line), q2 = e.at(2, line), q3 = e.at(3, line);
    const auto set = [&](int position, int before, int value) {
        e.at(position, line) = std::clamp(value, before - 2 * tc, before + 2 * tc);
    };
    if (change_p) {
        set(-1, p0, (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3);
        set(-2, p1, (p2 + p1 + p0 + q0 + 2) >> 2);
        set(-3, p2, (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
    }
    if (change_q) {
        set(0, q0, (p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3);
        set(1, q1, (p0 + q0 + q1 + q2 + 2) >> 2);
        set(2, q2, (p0 + q0 + q1 + 3 * q2 + 2 * q3 + 4) >> 3);
    }
}

// Adds delta to p0 and takes it from q0; p1 and q1 move by at most half of tc. With 100 against
// 120 and tc 2, delta is (180 - 60 + 8) >> 4 = 8, below the limit of 20, and is clamped to 2,
// which gives 102 and 118.
template <int depth, direction dir>
void weak_filter(const edge<depth, dir>& e, int line, int tc, bool change_p, bool change_q, bool change_p1,
                 bool change_q1) {
    const int p2 = e.at(-3, line), p1 = e.at(-2, line), p0 = e.at(-1, line);
    const int q0 = e.at(0, line), q1 = e.at(1, line), q2 = e.at(2, line);
    int delta = (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4;
    // Tested before the clamp; a step this large counts as picture content and stays.
    if (std::abs(delta) >= 10 * tc) return;
    delta = std::clamp(delta, -tc, tc);
    const int half = tc >> 1;
    if (change_p) e.at(-1, line) = clip_sample<depth>(p0 + delta);
    if (change_q) e.at(0, line) = clip_sample<depth>(q0 - delta);
    if (change_p1)
        e.at(-2, line) =
            clip_sample<depth>(p1 + std::clamp((((p2 + p0 + 1) >> 1) - p1 + delta) >> 1, -half, half));
    if (change_q1)
        e.at(1, line) =
            clip_sample<depth>(q1 + std::clamp((((q2 + q0 + 1) >> 1) - q1 - delta) >> 1, -half, half));
}

template <int depth, direction dir>
void luma_masked(uint8_t* pix, int stride, int beta, const int* tc_pair, uint8_t no_p, uint8_t no_q) {
    const edge<depth, dir> e(pix, stride);
    beta <<= depth - 8;
    for (int first = 0; first < 8; first += 4) {
        const int tc = tc_pair[first / 4] << (depth - 8), last = first + 3;
        if (tc == 0) continue;
        // Second difference of three samples: 0 on flat ground and on an even slope, so a ramp
        // does not count as texture.
        const auto bend = [&](int outer, int middle, int inner, int line) {
            return std::abs(e.at(outer, line) - 2 * e.at(middle, line) + e.at(inner, line));
        };
        const int dp0 = bend(-3, -2, -1, first), dp3 = bend(-3, -2, -1, last);
        const int dq0 = bend(2, 1, 0, first), dq3 = bend(2, 1, 0, last);
        if (dp0 + dq0 + dp3 + dq3 >= beta) continue;

        // bends is the sum of both sides on this line. With beta 64 and tc 10 the three limits are
        // 16, 8 and 25, so a step of 8 between flat sides passes.
        const auto flat = [&](int line, int bends) {
            const int p0 = e.at(-1, line), q0 = e.at(0, line);
            return 2 * bends < (beta >> 2) &&
                   std::abs(e.at(-4, line) - p0) + std::abs(q0 - e.at(3, line)) < (beta >> 3) &&
                   std::abs(p0 - q0) < (5 * tc + 1) >> 1;
        };
        // The first and last line decide for all four, and both are judged before filtering
        // changes the samples they read.
        if (flat(first, dp0 + dq0) && flat(last, dp3 + dq3)) {
            for (int line = first; line <= last; ++line) strong_filter(e, line, tc, !no_p, !no_q);
        } else {
            // About 3/16 of beta, 12 for a beta of 64. A side that bends less is smooth enough for
            // its second sample to change too.
            const int side = (beta + (beta >> 1)) >> 3;
            const bool change_p1 = !no_p && dp0 + dp3 < side, change_q1 = !no_q && dq0 + dq3 < side;
            for (int line = first; line <= last; ++line)
                weak_filter(e, line, tc, !no_p, !no_q, change_p1, change_q1);
        }
    }
}

// Changes only p0 and q0 and has no activity test: a tc above 0 is enough. segment is the number
// of lines sharing a tc and a pair of flags, so a call covers 8 or 16 lines.
template <int depth, direction dir, int segment>
void chroma_masked(uint8_t* pix, int stride, const int* tc_pair, const uint8_t* no_p, const uint8_t* no_q) {
    const edge<depth, dir> e(pix, stride);
    for (int line = 0; line < 2 * segment; ++line) {
        const int s = line / segment, tc = tc_pair[s] << (depth - 8);
        if (tc <= 0) continue;
        const int p0 = e.at(-1, line), q0 = e.at(0, line);
        // With 100 against 108 and tc 10, delta is (32 + 100 - 108 + 4) >> 3 = 3, giving 103 and
        // 105.
        const int delta = std::clamp((((q0 - p0) << 2) + e.at(-2, line) - e.at(1, line) + 4) >> 3, -tc, tc);
        if (!no_p[s]) e.at(-1, line) = clip_sample<depth>(p0 + delta);
        if (!no_q[s]) e.at(0, line) = clip_sample<depth>(q0 - delta);
    }
}

template <int depth, direction dir>
void luma(uint8_t* pix, int stride, int beta, const int* tc) {
    luma_masked<depth, dir>(pix, stride, beta, tc, 0, 0);
}

template <int depth, direction dir, int segment>
void chroma(uint8_t* pix, int stride, const int* tc) {
    constexpr uint8_t none[2] = {};
    chroma_masked<depth, dir, segment>(pix, stride, tc, none, none);
}

template <int depth>
void install(HEVRIX_DSP_DEBLOCK* table) {
    *table = {
        .luma_v_masked = luma_masked<depth, ACROSS_ROWS>,
        .luma_h_masked = luma_masked<depth, ACROSS_COLUMNS>,
        .chroma_v8_masked = chroma_masked<depth, ACROSS_ROWS, 8>,
        .chroma_v4_masked = chroma_masked<depth, ACROSS_ROWS, 4>,
        .chroma_h8_masked = chroma_masked<depth, ACROSS_COLUMNS, 8>,
        .chroma_h4_masked = chroma_masked<depth, ACROSS_COLUMNS, 4>,
        .luma_v = luma<depth, ACROSS_ROWS>,
        .luma_h = luma<depth, ACROSS_COLUMNS>,
        .chroma_v8 = chroma<depth, ACROSS_ROWS, 8>,
        .chroma_v4 = chroma<depth, ACROSS_ROWS, 4>,
        .chroma_h8 = chroma<depth, ACROSS_COLUMNS, 8>,
        .chroma_h4 = chroma<depth, ACROSS_COLUMNS, 4>,
    };
}

}  // namespace
}  // namespace hevrix

void hevrix_dsp_deblock_init(HEVRIX_DSP_DEBLOCK* table, int bit_depth) {
    if (bit_depth == 8)
        hevrix::install<8>(table);
    else if (bit_depth == 10)
        hevrix::install<10>(table);
    else
        return;
#if defined(__x86_64__)
    // The portable install assigns the whole table, so it has to come before these calls; with
    // both flags set, the AVX2 installer has the last word.
    if (hevrix_cpu_sse42) hevrix_dsp_deblock_init_sse4(table, bit_depth);
    if (hevrix_cpu_avx2) hevrix_dsp_deblock_init_avx2(table, bit_depth);
#endif
}
