/*
 * Compares the portable block filter with the one chosen for this processor on random sizes,
 * modes, offsets and availability flags. Both start from equal planes and share the same sides,
 * and the whole planes must match afterwards, including what surrounds the block.
 */
#include <gtest/gtest.h>

#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/dsp/kernel_test.h"

namespace {

TEST(Sao, VectorFormsGiveThePortableSamples) {
    KernelInput input;
    for (const int depth : {8, 10}) {
        const KernelTables<HEVRIX_DSP_SAO> tables(hevrix_dsp_sao_init, depth);
        // The largest offset magnitudes the standard allows at these depths without scaling.
        const int largest = depth == 8 ? 7 : 31;
        for (int round = 0; round < 3000; ++round) {
            const KernelPlane before(input, 160, 80, depth);
            KernelPlane sides(input, 80, 2, depth);
            const int width = 4 * input.between(1, 16), height = 2 * input.between(1, 32);
            const bool band = input.between(0, 4) == 0;
            const int mode = band ? sao_mode(SAO_BAND, 0) : sao_mode(SAO_EDGE, input.between(0, 3));
            const int available = input.between(0, 255);
            int8_t table[32] = {};
            for (int i = 0; i < (band ? 32 : 5); ++i) table[i] = input.between(-largest, largest);
            KernelPlane portable = before, fast = before;
            // Starting at sample 1 leaves a valid sample before the row above, which the filter
            // reads for its upper left corner.
            tables.portable.sao_block(portable.at(32, 8), portable.stride(), sides.at(1, 0), sides.at(1, 1),
                                      table, mode, width, height, available);
            tables.fast.sao_block(fast.at(32, 8), fast.stride(), sides.at(1, 0), sides.at(1, 1), table, mode,
                                  width, height, available);
            ASSERT_EQ(portable, fast) << "mode " << mode << ", " << width << "x" << height << ", " << depth
                                      << " bits, seed " << input.seed;
        }
    }
}

}  // namespace
