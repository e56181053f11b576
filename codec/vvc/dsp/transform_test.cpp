/*
 * Compares the two forms of the transform kernels on random input: first the joined transform and
 * addition, then the same job in separate calls with a weight and a scale, and in a second test
 * the LFNST product by itself.
 */
#include "codec/vvc/dsp/transform.h"

#include "codec/vvc/dsp/block_test.h"

namespace {

class VvcTransform : public BlockKernelTest<vvrix_dsp_transform, vvrix_dsp_transform_init> {
protected:
    std::vector<int16_t> random_values(int count) {
        const int limit = input.pick({3, 300, INT16_MAX});
        std::vector<int16_t> values(count);
        // About a quarter of the values sit at the limits, which drives sums towards saturation.
        for (int16_t& value : values)
            value = input.between(0, 3) ? input.between(-limit - 1, limit) : input.pick({-limit - 1, limit});
        return values;
    }

    vvrix_transform_basis random_basis() {
        const int log2_size = input.between(0, 6);
        // Sizes 1, 2 and 64 exist in DCT-II alone.
        return vvrix_find_transform_basis(
            log2_size < 2 || log2_size > 5 ? kDct2 : vvrix_transform_type(input.between(kDct2, kDst7)),
            log2_size);
    }
};

TEST_F(VvcTransform, BothFormsTransformAlike) {
    for (int round = 0; round < 400; ++round) {
        constexpr int kStride = 32;
        std::vector<int16_t> values = random_values(kStride * (kStride + 1));
        // Columns and rows stay 0 until the sizes of the bases are known.
        vvrix_transform_job job = {values.data(), kStride, 0, 0, random_basis(), random_basis(), 7, 12};
        const int width = job.horizontal.size, height = job.vertical.size;
        job.columns = input.between(1, std::min(width, 32));
        job.rows = input.between(1, std::min(height, 32));
        // A job promises zeros beyond its columns and rows, and with an odd count some of them are
        // read. Value 70 lies in column 2, row 6.
        for (int i = 0; i < int(values.size()); ++i)
            if (i / kStride >= job.columns || i % kStride >= job.rows) values[i] = 0;

        ASSERT_TRUE(same_samples(width, height, 1, kExact,
                                 [&](auto& table, uint8_t* dst) { table.inverse_transform_add(dst, job); }));
        // The scales run from 1/8 to 8, as 2048 stands for 1.
        const int weight = input.pick({-2, -1, 1, 2}), scale = input.between(256, 16384);
        ASSERT_TRUE(same_samples(width, height, 1, kExact, [&](auto& table, uint8_t* dst) {
            // Starts as zeros: a height of 1 is added as 2 lines, and the portable transform
            // leaves the second untouched.
            std::vector<int16_t> residual(64 * kResidualStride);
            table.inverse_transform(residual.data(), job);
            table.add_residual(dst, residual.data(), kResidualStride, width, std::max(height, 2), weight,
                               scale);
        }));
    }
}

TEST_F(VvcTransform, BothFormsOfLfnstAgree) {
    for (int round = 0; round < 100; ++round) {
        const std::vector<int16_t> values = random_values(16);
        const int outputs = input.pick({16, 48}), inputs = input.pick({8, 16}), set = input.between(0, 3),
                  index = input.between(0, 1);
        const int8_t* matrix =
            outputs == 16 ? vvrix_lfnst_matrix_4x4[set][index] : vvrix_lfnst_matrix_8x8[set][index];
        // Longer than the 48 outputs, so that writes just behind them show up in the comparison.
        std::vector<int16_t> results[2] = {std::vector<int16_t>(64), std::vector<int16_t>(64)};
        for (int form = 0; form < 2; ++form)
            tables[form].lfnst_matmul(results[form].data(), outputs, values.data(), inputs, matrix);
        ASSERT_EQ(results[0], results[1]);
    }
}

}  // namespace
