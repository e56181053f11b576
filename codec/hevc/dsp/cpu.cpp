#include "codec/hevc/dsp/dsp.h"

#if defined(__x86_64__)
#include <cpuid.h>
#endif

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

void hevrix_cpu_detect() {
    uint8_t sse42 = 0, avx2 = 0;
#if defined(__x86_64__)
    uint32_t eax, ebx, ecx, edx;
    bool avx_usable = false;
    if (__get_cpuid(1, &eax, &ebx, &ecx, &edx)) {
        sse42 = (ecx & bit_SSE4_2) != 0;
        avx_usable = (ecx & bit_OSXSAVE) && (ecx & bit_AVX) && hevrix_cpu_os_ymm_enabled();
    }
    if (avx_usable && __get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx))
        avx2 = (ebx & bit_AVX2) && (ebx & bit_BMI2);
    if (!__get_cpuid(0x80000001, &eax, &ebx, &ecx, &edx) || !(ecx & bit_LZCNT)) avx2 = 0;
#endif
    hevrix_cpu_sse42 = sse42;
    hevrix_cpu_avx2 = avx2;
}
