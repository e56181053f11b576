// Which SIMD kernels the processor and the operating system allow.
#pragma once

#include <atomic>

// Set by every hevrix_cpu_detect, read when the kernel tables are installed.
extern std::atomic<bool> hevrix_cpu_sse42;
extern std::atomic<bool> hevrix_cpu_avx2;  // AVX2 and BMI2

void hevrix_cpu_detect();
