/*
 * Maps samples through a table of 256 entries, one lookup each; the init function installs this
 * portable loop first and replaces it with the vector form if the CPU has AVX2.
 */
#include "codec/vvc/dsp/lmcs.h"

void vvrix_lmcs_map_c(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width, int height,
                      const uint8_t* table) {
    for (int y = 0; y < height; ++y, dst += dst_stride, src += src_stride)
        for (int x = 0; x < width; ++x) dst[x] = table[src[x]];
}

void vvrix_dsp_lmcs_init(vvrix_dsp_lmcs* table, [[maybe_unused]] const vvrix_cpu_info* cpu) {
    table->map = vvrix_lmcs_map_c;
#if defined(__x86_64__)
    if (cpu->has_avx2) table->map = vvrix_lmcs_map_avx2;
#endif
}
