/*
 * Adds SAO offsets to a block of 8-bit samples, 32 at a time. Edge and band mode each turn a
 * sample into a small index, look its offset up in a 16-byte table and add it with saturation;
 * otherwise the samples are just copied. Results go to a separate buffer, since edge mode has to
 * compare samples that have no offsets yet.
 */
#include "codec/vvc/dsp/sao.h"
#include "codec/vvc/dsp/x86/words_avx2.h"

namespace {

// As signed bytes, samples compare and saturate in one instruction each.
INLINE vec flip(vec samples) { return samples ^ bytes(0x80); }
// Saturates just as clipping to 0..255 would: sample 250 flips to 122, plus 7 stops at 127, and
// that flips back to 255.
INLINE vec with_offsets(vec flipped, vec table, vec index) {
    return flip(_mm256_adds_epi8(flipped, _mm256_shuffle_epi8(table, index)));
}
INLINE vec sign_of_difference(vec a, vec b) {
    return _mm256_sub_epi8(_mm256_cmpgt_epi8(b, a), _mm256_cmpgt_epi8(a, b));
}

}  // namespace

void vvrix_sao_filter_avx2(uint8_t* dst, const uint8_t* src, int src_stride, const uint8_t* above, int width,
                           int height, const vvrix_sao_params& sao) {
    // filter(samples, those of the line above) gives 32 results.
    const auto for_each_vector = [&](auto filter) {
        // Only the first row uses the caller's line above. Whole vectors are read and written, so
        // both buffers need room up to the next multiple of 32.
        for (int y = 0; y < height; ++y, above = src, src += src_stride, dst += VVRIX_FILTER_STRIDE)
            for (int x = 0; x < width; x += 32) store(dst + x, filter(src + x, above + x));
    };
    const int8_t* const offsets = sao.sao_offset_val;
    if (sao.sao_type_idx == VVRIX_SAO_EDGE) {
        // Indexed by shape + 2: a sample below both neighbours gets offsets[0], one above both
        // gets offsets[3], and a flat or steadily rising spot gets index 2, which is 0.
        const vec table = both_halves(_mm_setr_epi8(offsets[0], offsets[1], 0, offsets[2], offsets[3], 0, 0,
                                                    0, 0, 0, 0, 0, 0, 0, 0, 0));
        const int dx = vvrix_sao_directions[sao.sao_eo_class].dx;
        const int dy = vvrix_sao_directions[sao.sao_eo_class].dy;
        for_each_vector([=](const uint8_t* at, const uint8_t* up) {
            const vec centre = flip(load(at)), before = flip(load((dy ? up : at) - dx)),
                      after = flip(load(at + dy * src_stride + dx));
            const vec shape =
                _mm256_add_epi8(sign_of_difference(centre, before), sign_of_difference(centre, after));
            return with_offsets(centre, table, _mm256_add_epi8(shape, bytes(2)));
        });
    } else if (sao.sao_type_idx == VVRIX_SAO_BAND) {
        const vec table = both_halves(_mm_setr_epi8(offsets[0], offsets[1], offsets[2], offsets[3], 0, 0, 0,
                                                    0, 0, 0, 0, 0, 0, 0, 0, 0));
        const vec first = bytes(sao.sao_band_position << 3);
        for_each_vector([=](const uint8_t* at, const uint8_t*) {
            // The subtraction wraps, and so do the bands: with position 30, sample 5 gives 5 - 240
            // = 21 modulo 256, so index 2. The mask drops bits that the 16-bit shift brings in
            // from the next byte.
            const vec band = _mm256_srli_epi16(_mm256_sub_epi8(load(at), first), 3) & bytes(31);
            return with_offsets(flip(load(at)), table, _mm256_min_epu8(band, bytes(4)));
        });
    } else {
        for_each_vector([](const uint8_t* at, const uint8_t*) { return load(at); });
    }
}
