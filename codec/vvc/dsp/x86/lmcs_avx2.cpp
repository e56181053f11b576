#include "codec/vvc/dsp/lmcs.h"
#include "codec/vvc/dsp/x86/words_avx2.h"

namespace {

// Shuffles look the low four bits up in each sixteenth of the table, and the high four choose a result.
INLINE vec look_up(const uint8_t* table, vec samples) {
    const vec flipped = samples ^ bytes(0x80);  // a shuffle gives 0 where the top bit is set
    vec found[8];
    for (int i = 0; i < 8; ++i)
        found[i] = _mm256_shuffle_epi8(both_halves(load_half(table + 16 * i)), samples) |
                   _mm256_shuffle_epi8(both_halves(load_half(table + 128 + 16 * i)), flipped);
#pragma GCC unroll 3
    for (int count = 4; count > 0; count /= 2) {
        samples = _mm256_add_epi8(samples, samples);
        for (int i = 0; i < count; ++i) found[i] = _mm256_blendv_epi8(found[i], found[count + i], samples);
    }
    return found[0];
}

}  // namespace

void vvrix_lmcs_map_avx2(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                         int height, const uint8_t* table) {
    const int wide = width & -32, done = width & -16;
    for (int y = 0; y < height && wide > 0; ++y)
        for (int x = 0; x < wide; x += 32)
            store(dst + y * dst_stride + x, look_up(table, load(src + y * src_stride + x)));
    for (int y = 0; y < height && wide < done; y += 2) {
        const uint8_t* const from = src + y * src_stride + wide;
        uint8_t* const to = dst + y * dst_stride + wide;
        store_halves(to, to + dst_stride, look_up(table, load_halves(from, from + src_stride)));
    }
    if (done < width)
        vvrix_lmcs_map_c(dst + done, dst_stride, src + done, src_stride, width - done, height, table);
}
