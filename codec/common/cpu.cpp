/*
 * Asks CPUID leaf by leaf; whatever is missing leaves its flag false.
 */
#include "codec/common/cpu.h"

#if defined(__x86_64__)
#include <cpuid.h>

#include <cstdint>

namespace {

// Only for processors that report OSXSAVE.
bool system_saves_ymm() {
    uint32_t low, high;
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    // Both bits are needed, as the YMM registers extend the XMM ones.
    constexpr uint32_t kXmmAndYmm = 6;
    return (low & kXmmAndYmm) == kXmmAndYmm;
}

}  // namespace

CPU_FEATURES detect_cpu_features() {
    CPU_FEATURES cpu;
    uint32_t eax, ebx, ecx, edx;
    if (!__get_cpuid(1, &eax, &ebx, &ecx, &edx)) return cpu;
    cpu.has_sse42 = (ecx & bit_SSE4_2) != 0;
    // The order matters: xgetbv faults without OSXSAVE, so that bit is tested before the call.
    if (!(ecx & bit_OSXSAVE) || !(ecx & bit_AVX) || !system_saves_ymm()) return cpu;
    if (!__get_cpuid(0x80000001, &eax, &ebx, &ecx, &edx) || !(ecx & bit_LZCNT)) return cpu;
    cpu.has_avx2 = __get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx) && (ebx & bit_AVX2) && (ebx & bit_BMI2);
    return cpu;
}

#else

CPU_FEATURES detect_cpu_features() { return {}; }

#endif
