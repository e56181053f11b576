/*
 * Checks the deblocking filters in two ways. The first test runs each slot of the portable and the
 * fast table on copies of one random plane and expects equal results, at both bit depths. That
 * cannot show an error common to both, so the second test holds the portable luma filter to fixed
 * samples at the limits of its decisions.
 */
#include <gtest/gtest.h>

#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/dsp/kernel_test.h"

namespace {

// An edge through the middle, with slopes and steps of a size that both filters act on.
KernelPlane planeWithEdge(KernelInput& input, int depth) {
    if (input.between(0, 3) == 0) return KernelPlane(input, 48, 32, depth);
    KernelPlane plane(48, 32, depth);
    const int max = (1 << depth) - 1, scale = 1 << (depth - 8);
    // A base at either end of the range puts the clipping of results to work.
    const int base = input.pick({0, max / 2, max}), noise = input.between(0, 3) * scale;
    const int step = input.between(-12, 12) * scale;
    // Diagonally opposite quarters around (24, 16) share a level, so a vertical and a horizontal
    // edge starting there both cross the step. The longest runs, 16 lines, end at row 31 and
    // column 39, inside the plane.
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 48; ++x)
            plane.set(
                x, y,
                std::clamp(base + ((x < 24) != (y < 16) ? step : 0) + input.between(-noise, noise), 0, max));
    return plane;
}

TEST(EdgeFilters, VectorFormsGiveThePortableSamples) {
    KernelInput input;
    for (const int depth : {8, 10}) {
        const KernelTables<HEVRIX_DSP_DEBLOCK> tables(hevrix_dsp_deblock_init, depth);
        const auto compare = [&](const char* name, auto filter) {
            const KernelPlane before = planeWithEdge(input, depth);
            KernelPlane portable = before, fast = before;
            filter(tables.portable, portable.at(24, 16), portable.stride());
            filter(tables.fast, fast.at(24, 16), fast.stride());
            ASSERT_EQ(portable, fast) << name << ", " << depth << " bits, seed " << input.seed;
        };
        for (int round = 0; round < 3000; ++round) {
            const int beta = input.between(0, 64);
            const int tc[2] = {input.between(0, 3) ? input.between(1, 24) : 0,
                               input.between(0, 3) ? input.between(1, 24) : 0};
            // Luma kernels take one flag per side for both segments, so they get element 0; chroma
            // kernels take the pair.
            const uint8_t no_p[2] = {uint8_t(input.between(0, 1)), uint8_t(input.between(0, 1))};
            const uint8_t no_q[2] = {uint8_t(input.between(0, 1)), uint8_t(input.between(0, 1))};
// Names a slot once and picks it from whichever table compare passes in, so both runs get the same
// arguments.
#define COMPARE(slot, ...)                                                          \
    compare(#slot, [&](const HEVRIX_DSP_DEBLOCK& table, uint8_t* pix, int stride) { \
        table.slot(pix, stride, __VA_ARGS__);                                       \
    })
            COMPARE(luma_v, beta, tc);
            COMPARE(luma_h, beta, tc);
            COMPARE(luma_v_masked, beta, tc, no_p[0], no_q[0]);
            COMPARE(luma_h_masked, beta, tc, no_p[0], no_q[0]);
            COMPARE(chroma_v4, tc);
            COMPARE(chroma_h4, tc);
            COMPARE(chroma_v8, tc);
            COMPARE(chroma_h8, tc);
            COMPARE(chroma_v4_masked, tc, no_p, no_q);
            COMPARE(chroma_h4_masked, tc, no_p, no_q);
            COMPARE(chroma_v8_masked, tc, no_p, no_q);
            COMPARE(chroma_h8_masked, tc, no_p, no_q);
#undef COMPARE
        }
    }
}

// Decisions of the standard at their limits, on a row of 8 samples across a vertical edge.
TEST(EdgeFilters, DecidesAsTheStandard) {
    using Row = std::array<int, 8>;
    // Rows run from p3 to p0, then q0 to q3. In the first case each measured line bends by 4, and
    // the sum of 8 is not below beta. A step of 2 with tc 1 is under the strong filter's limit of
    // (5 + 1) >> 1 = 3. A step of 27 gives a delta of (243 - 81 + 8) >> 4 = 10, which reaches 10 *
    // tc, so nothing changes.
    const struct {
        const char* name;
        int beta, tc;
        Row before, after;
    } cases[] = {
        {"bend equal to beta",
         8,
         4,
         {100, 104, 100, 100, 100, 100, 100, 100},
         {100, 104, 100, 100, 100, 100, 100, 100}},
        {"strong filter, small step",
         64,
         1,
         {100, 100, 100, 100, 102, 102, 102, 102},
         {100, 100, 101, 101, 101, 102, 102, 102}},
        {"strong filter",
         64,
         10,
         {100, 100, 100, 100, 108, 108, 108, 108},
         {100, 101, 102, 103, 105, 106, 107, 108}},
        {"step of 10 tC",
         64,
         1,
         {100, 100, 100, 100, 127, 127, 127, 127},
         {100, 100, 100, 100, 127, 127, 127, 127}},
        {"weak filter",
         64,
         2,
         {100, 100, 100, 100, 120, 120, 120, 120},
         {100, 100, 101, 102, 118, 119, 120, 120}},
    };
    const KernelTables<HEVRIX_DSP_DEBLOCK> tables(hevrix_dsp_deblock_init, 8);
    for (const auto& c : cases) {
        KernelPlane plane(8, 8, 8);
        for (int y = 0; y < 8; ++y)
            for (int x = 0; x < 8; ++x) plane.set(x, y, c.before[x]);
        const int tc[2] = {0, c.tc};  // the first half stays
        // Column 4 is q0. Rows 3 and 4, read back below, are the last line of the segment with tc
        // 0 and the first of the filtered one.
        tables.portable.luma_v(plane.at(4, 0), plane.stride(), c.beta, tc);
        Row first, second;
        for (int x = 0; x < 8; ++x) {
            first[x] = plane.sample(x, 3);
            second[x] = plane.sample(x, 4);
        }
        EXPECT_EQ(first, c.before) << c.name;
        EXPECT_EQ(second, c.after) << c.name;
    }
}

}  // namespace
