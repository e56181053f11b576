/*
 * Runs the inverse transforms of the portable and the vector table on equal input and requires
 * equal pictures, and checks the portable one by itself against cosines. For each size from 4 to
 * 32, randomBlock() makes the coefficients and compare() gives each table its own copy of block
 * and picture. Both must also hand back coefficients that are all zero. The suite runs once per
 * bit depth, and the fixture's random source goes on from one comparison to the next.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/dsp/kernel_test.h"

namespace {

// Rows of n coefficients follow each other without a gap, so 1024 values hold the largest block,
// 32x32, and smaller ones use the front.
struct Block {
    std::array<int16_t, 1024> coefficients{};
    int columns = 4, rows = 4;
    uint64_t coded = 0;
};

// Coefficients within random extents, in some of the 4x4 sub-blocks, small or up to both ends of the range.
Block randomBlock(KernelInput& input, int n) {
    Block block;
    block.columns = 4 * input.between(1, n / 4);
    block.rows = 4 * input.between(1, n / 4);
    // The widest range has -range - 1 = -32768 as its low end, which int16_t just holds.
    const int range = input.pick({3, 200, 32767});
    for (int x = 0; x < block.columns / 4; ++x)
        for (int y = 0; y < block.rows / 4; ++y) {
            // The sub-block in the corner is filled every time. A skipped one keeps its zeros and
            // its bit in coded stays clear.
            if (x + y > 0 && input.between(0, 2) == 0) continue;
            // Eight bits per column of sub-blocks: x = 2, y = 1 sets bit 17, and x = y = 7 of a
            // 32x32 block sets bit 63.
            block.coded |= uint64_t{1} << (8 * x + y);
            for (int i = 0; i < 16; ++i)
                block.coefficients[(4 * y + i / 4) * n + 4 * x + i % 4] =
                    input.between(0, 3) == 0 ? input.pick({-range - 1, range}) : input.between(-range, range);
        }
    return block;
}

class TransformTest : public testing::TestWithParam<int> {
protected:
    KernelInput input;
    const int depth = GetParam();
    // Must stay below depth, because members are initialized in the order of their declaration.
    const KernelTables<HEVRIX_DSP_MAIN> tables{hevrix_dsp_transform_init, depth};

    // Runs call(table, dst, stride, block) with both tables on the same picture and compares all of it. The
    // next block relies on coefficients that are zero again.
    template <typename Call>
    void compare(int n, const char* name, Call call) {
        // A 32x32 block at (16, 4) leaves a margin on all four sides, where a write outside the
        // block shows up as a difference.
        const KernelPlane before(input, 64, 40, depth);
        const Block block = randomBlock(input, n);
        KernelPlane portable = before, fast = before;
        Block a = block, b = block;
        call(tables.portable, portable.at(16, 4), portable.stride(), a);
        call(tables.fast, fast.at(16, 4), fast.stride(), b);
        const auto message = [&] {
            return testing::Message() << name << n << ", " << depth << " bits, seed " << input.seed;
        };
        // A failed ASSERT leaves only this function, so the test goes on with its next comparison.
        ASSERT_EQ(portable, fast) << message();
        ASSERT_EQ(a.coefficients, Block().coefficients) << message();
        ASSERT_EQ(b.coefficients, Block().coefficients) << message();
    }
};

TEST_P(TransformTest, VectorFormsGiveThePortableSamples) {
    alignas(32) int16_t scratch[1024];
    for (int round = 0; round < 300; ++round)
        for (int k = 0; k < 4; ++k) {
            const int n = 4 << k;
            compare(n, "idct", [&](auto& table, uint8_t* dst, int stride, Block& b) {
                table.idct_add[k](dst, stride, b.coefficients.data(), b.columns, b.rows, scratch,
                                  n == 4 ? nullptr : &b.coded);
            });
            compare(n, "idct_dc", [&](auto& table, uint8_t* dst, int stride, Block& b) {
                // The right side reads the first coefficient before the assignment replaces the
                // array; the other 1023 become zero.
                b.coefficients = {b.coefficients[0]};
                table.idct_dc_add[k](dst, stride, b.coefficients.data());
            });
            compare(n, "transform_skip", [&](auto& table, uint8_t* dst, int stride, Block& b) {
                table.transform_skip_add[k](dst, stride, b.coefficients.data());
            });
            compare(n, "add_residual", [&](auto& table, uint8_t* dst, int stride, Block& b) {
                table.add_residual(dst, stride, b.coefficients.data(), n);
            });
            if (n > 4) continue;
            compare(n, "idst", [&](auto& table, uint8_t* dst, int stride, Block& b) {
                table.idst4_add(dst, stride, b.coefficients.data(), scratch);
            });
        }
}

// A single coefficient gives its cosine pattern; the standard's integers are up to 4 % off.
TEST_P(TransformTest, BasisFunctionsAreCosines) {
    alignas(32) int16_t scratch[1024];
    for (int k = 0; k < 4; ++k) {
        const int n = 4 << k;
        for (int trial = 0; trial < 50; ++trial) {
            const int u = input.between(0, n - 1), v = input.between(0, n - 1);
            KernelPlane plane(64, 40, depth, 1 << (depth - 1));
            Block block;
            // Keeps the peak small: for n = 32 it is 20 at 8 bits and 80 at 10 bits, so nothing is
            // clipped around the middle grey.
            const int level = 40 * n;
            block.coefficients[v * n + u] = level;
            tables.portable.idct_add[k](plane.at(0, 0), plane.stride(), block.coefficients.data(), n, n,
                                        scratch, nullptr);
            const double scale =
                level * std::pow(2.0, depth - 15) * 2 / n * (u ? 1 : M_SQRT1_2) * (v ? 1 : M_SQRT1_2);
            for (int y = 0; y < n; ++y)
                for (int x = 0; x < n; ++x) {
                    const double expected = scale * std::cos((2 * x + 1) * u * M_PI / (2 * n)) *
                                            std::cos((2 * y + 1) * v * M_PI / (2 * n)) * n;
                    // Allows 1 for rounding and 4 % of the pattern's peak.
                    ASSERT_NEAR(plane.sample(x, y) - (1 << (depth - 1)), expected,
                                1 + 0.04 * std::abs(scale * n))
                        << n << ": " << u << ", " << v << " at " << x << ", " << y;
                }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(BitDepths, TransformTest, testing::Values(8, 10));

}  // namespace
