#include "codec/hevc/dsp/dsp.h"

std::atomic<uint8_t> hevrix_cpu_sse42{0};
std::atomic<uint8_t> hevrix_cpu_avx2{0};

int hevrix_cpu_os_ymm_enabled() {
#if defined(__x86_64__)
    uint32_t low, high;
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    constexpr uint32_t kXmmAndYmm = 6;
    return (low & kXmmAndYmm) == kXmmAndYmm;
#else
    return 0;
#endif
}
