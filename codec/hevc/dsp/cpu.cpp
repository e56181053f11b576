/*
 * Caches SSE4.2 and AVX2 support in atomic flags, zero until hevrix_cpu_detect() has run.
 */
#include "codec/common/cpu.h"

#include "codec/hevc/dsp/dsp.h"

std::atomic<uint8_t> hevrix_cpu_sse42{0};
std::atomic<uint8_t> hevrix_cpu_avx2{0};

void hevrix_cpu_detect() {
    const CPU_FEATURES cpu = detect_cpu_features();
    hevrix_cpu_sse42 = cpu.has_sse42;
    hevrix_cpu_avx2 = cpu.has_avx2;
}
