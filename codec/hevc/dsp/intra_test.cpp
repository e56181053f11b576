/*
 * Runs every intra kernel form the table offers in its portable version and in the version picked
 * for this processor, and demands the same result. Each round draws reference sides and a
 * destination plane, lets both versions work on equal copies of that plane, and compares the whole
 * planes, so a write outside the block shows up as well as a wrong sample. The seed in the message
 * identifies the failing round.
 */
#include <gtest/gtest.h>

#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/dsp/kernel_test.h"

namespace {

TEST(Intra, VectorFormsGiveThePortableSamples) {
    KernelInput input;
    for (const int depth : {8, 10}) {
        const KernelTables<HEVRIX_DSP_INTRA> tables(hevrix_dsp_intra_init, depth);
        const int bytes = depth > 8 ? 2 : 1;
        for (int round = 0; round < 60; ++round)
            for (int k = 0; k < 4; ++k) {
                const int n = 4 << k;
                // The sides go on behind their last sample with values that must not matter.
                KernelPlane sides(input, 128, 2, depth);
                const void *top = sides.at(16, 0), *left = sides.at(16, 1);
                // Sample 15 is the corner just before both sides. It is made equal in the two rows
                // because a kernel may read it through either pointer.
                sides.set(15, 1, sides.sample(15, 0));
                const KernelPlane before(input, 64, 40, depth);
                const auto compare = [&](const char* name, int mode, auto predict) {
                    KernelPlane portable = before, fast = before;
                    // The intra kernels count the stride in samples, while the plane gives it in
                    // bytes.
                    predict(tables.portable, portable.at(8, 4), portable.stride() / bytes);
                    predict(tables.fast, fast.at(8, 4), fast.stride() / bytes);
                    ASSERT_EQ(portable, fast)
                        << name << mode << ", size " << n << ", " << depth << " bits, seed " << input.seed;
                };
                using Table = HEVRIX_DSP_INTRA;
                compare("planar", 0, [&](const Table& t, void* dst, int stride) {
                    t.pred_planar[k](dst, stride, top, left);
                });
                compare("dc", 1, [&](const Table& t, void* dst, int stride) {
                    t.pred_dc[k](dst, stride, top, left);
                    // The edge filters are run only below 32x32 and take the log2 of the size: k +
                    // 2 is 2 for n = 4.
                    if (n < 32) t.filter_edge_dc(dst, stride, k + 2, top, left);
                });
                compare("horizontal", 10, [&](const Table& t, void* dst, int stride) {
                    t.pred_horizontal[k](dst, stride, left);
                    if (n < 32) t.filter_edge_horizontal(dst, stride, k + 2, top, left);
                });
                compare("vertical", 26, [&](const Table& t, void* dst, int stride) {
                    t.pred_vertical[k](dst, stride, top);
                    if (n < 32) t.filter_edge_vertical(dst, stride, k + 2, top, left);
                });
                for (int mode = 2; mode <= 34; ++mode)
                    if (tables.portable.pred_angular[mode - 2])
                        compare("mode ", mode, [&](const Table& t, void* dst, int stride) {
                            t.pred_angular[mode - 2](dst, stride, n, left, top, mode);
                        });

                const auto smooth = [&](const Table& t, bool strong) {
                    // The whole output plane is returned, so that samples written beyond the
                    // expected ends are compared too.
                    KernelPlane out(128, 2, depth);
                    if (strong)
                        t.filter_ref_strong(top, left, out.at(16, 0), out.at(16, 1));
                    else
                        t.filter_ref(top, left, out.at(16, 0), out.at(16, 1), k + 2);
                    return out;
                };
                for (const bool strong : {false, true})
                    ASSERT_EQ(smooth(tables.portable, strong), smooth(tables.fast, strong))
                        << "smoothing " << strong << ", size " << n << ", " << depth << " bits, seed "
                        << input.seed;
            }
    }
}

}  // namespace
