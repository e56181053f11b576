/*
 * Feeds the intra prediction kernels random block sizes, references and parameters and has
 * same_samples compare what the forms of a kernel write. All random values are drawn before the
 * kernel lambda runs, so its calls within a round get the same input. Kernels that work in stages
 * are chained in one lambda, the later one reading what the earlier one wrote.
 */
#include "codec/vvc/dsp/intra.h"

#include "codec/vvc/dsp/block_test.h"

namespace {

class VvcIntra : public BlockKernelTest<vvrix_dsp_intra, vvrix_dsp_intra_init> {
protected:
    // With room before the corner and behind the widest angles.
    const uint8_t* side() { return references.at(128, input.between(0, 15)); }

    // An angle of 512 moves 16 samples a line, so 64 lines end 1024 samples behind the start; with
    // 128 before the corner and a width of 64 that makes 1216 of the 1280 columns.
    KernelPlane references{input, 1280, 16, 8};
};

TEST_F(VvcIntra, SmoothingPlanarAndDc) {
    for (int round = 0; round < 200; ++round) {
        const int log2_width = input.between(2, 6), log2_height = input.between(0, 6);
        const bool pdpc = log2_height >= 2 && input.between(0, 1), dc = input.between(0, 1);
        const uint8_t *top = side(), *left = side();
        ASSERT_TRUE(
            same_samples(1 << log2_width, 1 << log2_height, 1, kWholeVectors, [&](auto& table, uint8_t* dst) {
                uint8_t smooth[192] = {};
                // One sample more than the width is filtered, so a width of 64 takes 65; left goes
                // in unfiltered.
                table.filter_ref(smooth, top, (1 << log2_width) + 1);
                (dc ? table.dc : table.planar)(dst, log2_width, log2_height, smooth, left, pdpc);
            }));
    }
}

TEST_F(VvcIntra, Angular) {
    const vvrix_intra_taps* filters[] = {&vvrix_intra_filter_cubic, &vvrix_intra_filter_gauss,
                                         &vvrix_intra_filter_linear};
    for (int round = 0; round < 600; ++round) {
        const int width = 4 << input.between(0, 4), height = 1 << input.between(0, 6);
        const int angle = input.pick({-32, -23, -1, 0, 1, 6, 29, 32, 45, 171, 512});
        // The reciprocal is 16384 / |angle|, such as 712 for -23, and 0 for angle 0, which can't
        // divide. The seventh value stays -1 for negative angles and for heights under 4.
        const vvrix_intra_direction direction = {side(),
                                                 side(),
                                                 filters[input.between(0, 2)],
                                                 angle,
                                                 angle ? 16384 / std::abs(angle) : 0,
                                                 input.between(0, 2),
                                                 angle < 0 || height < 4 ? -1 : input.between(-1, 2),
                                                 input.between(0, 1) == 1};
        ASSERT_TRUE(
            same_samples(width, height, 1, kWholeVectors,
                         [&](auto& table, uint8_t* dst) { table.angular(dst, width, height, direction); }))
            << "angle " << angle;
    }
}

TEST_F(VvcIntra, Cclm) {
    KernelPlane luma(input, kWorkStride, 72, 8);
    for (int round = 0; round < 200; ++round) {
        const int width = 4 << input.between(0, 3), height = 2 << input.between(0, 4);
        const bool collocated = input.between(0, 1);
        const auto model = [&] {
            return vvrix_cclm_model{input.between(-15, 15), input.between(0, 10), input.between(-300, 500)};
        };
        const vvrix_cclm_model models[2] = {model(), model()};
        ASSERT_TRUE(same_samples(width, height, 2, kWholeVectors, [&](auto& table, uint8_t* dst) {
            table.cclm_apply(dst, luma.at(4, 2), width, height, collocated, models);
        }));
    }
}

TEST_F(VvcIntra, Mip) {
    for (int round = 0; round < 300; ++round) {
        // Size class 2 has a reduced block of 8x8, the others one of 4x4, and the block can't be
        // smaller than that.
        const int size_class = input.between(0, 2), log2_size = size_class == 2 ? 3 : 2;
        const int log2_width = input.between(log2_size, 6), log2_height = input.between(log2_size, 6);
        const uint8_t *top = side(), *left = side(),
                      *matrix = vvrix_mip_weights(size_class, input.between(0, 5));
        const int spread = input.pick({10, 255}), base = input.between(0, 255);
        const bool transposed = input.between(0, 1);
        int16_t values[8];
        for (int16_t& value : values) value = input.between(-spread, spread);
        ASSERT_TRUE(
            same_samples(1 << log2_width, 1 << log2_height, 1, kWholeVectors, [&](auto& table, uint8_t* dst) {
                // At most 8x8 reduced samples, with 8 bytes of room behind them.
                uint8_t reduced[64 + 8] = {};
                table.mip_matrix(reduced, log2_size, matrix, values, base, transposed);
                table.mip_upsample(dst, log2_width, log2_height, reduced, log2_size, top, left);
            }));
    }
}

}  // namespace
