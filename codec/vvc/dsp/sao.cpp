/*
 * Adds an offset to each sample, chosen by its shape against two neighbours or by its band of 8
 * values, or copies the block. The init function installs this portable loop and replaces it if
 * the CPU has AVX2.
 */
#include "codec/vvc/dsp/sao.h"

#include <algorithm>
#include <cstring>

#include "codec/vvc/dsp/sample.h"

namespace {

int sign(int value) { return (value > 0) - (value < 0); }
uint8_t with_offset(int sample, int offset) { return vvrix_clip_sample(sample + offset); }

}  // namespace

void vvrix_sao_filter_c(uint8_t* dst, const uint8_t* src, int src_stride, const uint8_t* above, int width,
                        int height, const vvrix_sao_params& sao) {
    const int8_t* const offsets = sao.sao_offset_val;
    // Indexed by 2 plus two signs: 0 for a sample below both neighbours, 4 for one above both.
    // With 10 between 12 and 10 the signs are -1 and 0, which picks offsets[1].
    const int8_t by_shape[5] = {offsets[0], offsets[1], 0, offsets[2], offsets[3]};
    const auto [dx, dy] = vvrix_sao_directions[sao.sao_eo_class];
    // From the second line on, the line above is the unfiltered one in src.
    for (int y = 0; y < height; ++y, above = src, src += src_stride, dst += VVRIX_FILTER_STRIDE) {
        if (sao.sao_type_idx == VVRIX_SAO_EDGE) {
            const uint8_t *before = (dy ? above : src) - dx, *after = src + dy * src_stride + dx;
            for (int x = 0; x < width; ++x)
                dst[x] =
                    with_offset(src[x], by_shape[2 + sign(src[x] - before[x]) + sign(src[x] - after[x])]);
        } else if (sao.sao_type_idx == VVRIX_SAO_BAND) {
            for (int x = 0; x < width; ++x) {
                // The bands wrap around: at position 30, sample 5 has band (0 - 30) & 31 = 2 and
                // gets offsets[2].
                const int band = ((src[x] >> 3) - sao.sao_band_position) & 31;
                dst[x] = with_offset(src[x], band < 4 ? offsets[band] : 0);
            }
        } else {
            memcpy(dst, src, width);
        }
    }
}

void vvrix_dsp_sao_init(vvrix_dsp_sao* table, [[maybe_unused]] const vvrix_cpu_info* cpu) {
    table->filter = vvrix_sao_filter_c;
#if defined(__x86_64__)
    if (cpu->has_avx2) table->filter = vvrix_sao_filter_avx2;
#endif
}
