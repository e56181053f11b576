// What the tests of the work area's kernels share: both forms of a table, run on the same samples.
#pragma once

#include "codec/common/cpu.h"
#include "codec/common/kernel_test.h"
#include "codec/vvc/dsp/work_area.h"

template <typename Table, void (*Init)(Table*, const CPU_FEATURES*)>
class BlockKernelTest : public testing::Test {
protected:
    static constexpr int kCorner = 16;  // of the block in the work area
    enum Reach { kExact, kWholeVectors };

    void SetUp() override {
        const CPU_FEATURES none, all = detect_cpu_features();
        if (!all.has_avx2) GTEST_SKIP() << "no AVX2";
        Init(&tables[0], &none);
        Init(&tables[1], &all);
    }

    // Runs call(table, dst) for both forms, which must agree on the block and leave all alone that lies
    // beyond their reach. With two planes, the block is also in Cr.
    template <typename Call>
    testing::AssertionResult same_samples(int width, int height, int planes, Reach reach, Call call) {
        KernelPlane results[2] = {work_area, work_area};
        for (int form = 0; form < 2; ++form) call(tables[form], results[form].at(kCorner, kCorner));
        for (int y = 0; y < kRows; ++y)
            for (int x = 0; x < kWorkStride; ++x) {
                const int column =
                              x - kCorner - (planes == 2 && x >= kCorner + kWorkCrOffset ? kWorkCrOffset : 0),
                          row = y - kCorner;
                const auto within = [&](int columns, int rows) {
                    return column >= 0 && column < columns && row >= 0 && row < rows;
                };
                const bool free = reach == kWholeVectors && !within(width, height) &&
                                  within((width + 15) & ~15, (height + 7) & ~7);
                if (!free && results[0].sample(x, y) != results[1].sample(x, y))
                    return testing::AssertionFailure()
                           << width << "x" << height << " differs at " << column << ", " << row;
            }
        return testing::AssertionSuccess();
    }

    static constexpr int kRows = 96;
    KernelInput input;
    const testing::ScopedTrace seed{__FILE__, __LINE__, input.seed};
    KernelPlane work_area{input, kWorkStride, kRows, 8};
    Table tables[2];
};
