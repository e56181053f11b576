// Which kernels the processor can run.
#pragma once

struct CPU_FEATURES {
    bool has_sse42 = false;
    bool has_avx2 = false;  // with BMI2 and LZCNT, and an operating system that saves the wide registers
};

CPU_FEATURES detect_cpu_features();
