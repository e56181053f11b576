// A kernel table in both its forms, for the kernel tests.
#pragma once

#include "codec/common/kernel_test.h"
#include "codec/hevc/dsp/dsp.h"

template <typename Table>
struct KernelTables {
    Table portable{}, fast{};

    KernelTables(void (*init)(Table*, int), int depth) {
        hevrix_cpu_sse42 = hevrix_cpu_avx2 = 0;
        init(&portable, depth);
        hevrix_cpu_detect();
        init(&fast, depth);
    }
};
