// The inner loops of sample adaptive offset for AVX2.
#include <immintrin.h>

#include "codec/hevc/dsp/x86/recon.h"

#define INLINE [[gnu::always_inline]] static inline

namespace hevrix {
namespace {

using vector = __m256i;

INLINE vector load(const void* from) { return _mm256_loadu_si256(static_cast<const vector*>(from)); }

// Stores the first `size` bytes, a multiple of 4.
INLINE void store_part(uint8_t* to, vector v, int size) {
    __m128i half = _mm256_castsi256_si128(v);
    if (size & 16) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), half);
        half = _mm256_extracti128_si256(v, 1);
        to += 16;
    }
    if (size & 8) {
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), half);
        half = _mm_srli_si128(half, 8);
        to += 8;
    }
    if (size & 4) _mm_storeu_si32(to, half);
}

// Calls filter(y, x) for every vector of a block, x in bytes, and stores what it returns.
template <typename Filter>
INLINE void for_each_vector(uint8_t* dst, int pitch, int row_bytes, int height, Filter filter) {
    for (int y = 0; y < height; ++y, dst += pitch) {
        int x = 0;
        for (; x + 32 <= row_bytes; x += 32)
            _mm256_storeu_si256(reinterpret_cast<vector*>(dst + x), filter(y, x));
        if (x < row_bytes) store_part(dst + x, filter(y, x), row_bytes - x);
    }
}

INLINE vector clip10(vector v) {
    return _mm256_min_epi16(_mm256_max_epi16(v, _mm256_setzero_si256()), _mm256_set1_epi16(1023));
}

void filter_edge8(uint8_t* dst, int pitch, const uint8_t* from, int from_pitch, int step,
                  const int8_t* offsets, int width, int height) {
    // The sum of the signs is -2 to 2. As a shuffle index it needs the low 4 bits, with bit 7 clear.
    const vector table = _mm256_broadcastsi128_si256(_mm_setr_epi8(
        offsets[0], offsets[1], offsets[2], offsets[3], offsets[4], 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
    // With the top bit flipped, signed comparisons and signed saturation serve unsigned samples.
    const vector flip = _mm256_set1_epi8(-128), middle = _mm256_set1_epi8(2);
    for_each_vector(dst, pitch, width, height, [&](int y, int x) {
        const uint8_t* at = from + y * from_pitch + x;
        const vector s = _mm256_xor_si256(load(at), flip);
        const vector a = _mm256_xor_si256(load(at - step), flip), b = _mm256_xor_si256(load(at + step), flip);
        const vector below = _mm256_add_epi8(_mm256_cmpgt_epi8(a, s), _mm256_cmpgt_epi8(b, s));
        const vector above = _mm256_add_epi8(_mm256_cmpgt_epi8(s, a), _mm256_cmpgt_epi8(s, b));
        const vector index = _mm256_add_epi8(_mm256_sub_epi8(below, above), middle);
        return _mm256_xor_si256(_mm256_adds_epi8(s, _mm256_shuffle_epi8(table, index)), flip);
    });
}

void filter_edge10(uint8_t* dst, int pitch, const uint8_t* from, int from_pitch, int step,
                   const int8_t* offsets, int width, int height) {
    const vector table = _mm256_broadcastsi128_si256(
        _mm_setr_epi16(offsets[0], offsets[1], offsets[2], offsets[3], offsets[4], 0, 0, 0));
    const vector middle = _mm256_set1_epi16(0x0504);  // the two bytes of entry 2
    for_each_vector(dst, pitch, 2 * width, height, [&](int y, int x) {
        const uint8_t* at = from + y * from_pitch + x;
        const vector s = load(at), a = load(at - step), b = load(at + step);
        const vector below = _mm256_add_epi8(_mm256_cmpgt_epi16(a, s), _mm256_cmpgt_epi16(b, s));
        const vector above = _mm256_add_epi8(_mm256_cmpgt_epi16(s, a), _mm256_cmpgt_epi16(s, b));
        const vector signs = _mm256_sub_epi8(below, above);  // in both bytes
        const vector index = _mm256_add_epi8(_mm256_add_epi8(signs, signs), middle);
        return clip10(_mm256_add_epi16(s, _mm256_shuffle_epi8(table, index)));
    });
}

// The 32 band offsets, as two tables of 16 for a byte shuffle.
struct band_table {
    vector low, high;
    explicit band_table(const int8_t* offsets)
        : low(_mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(offsets)))),
          high(_mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(offsets + 16)))) {
    }
    // A shuffle gives 0 where the index has its top bit set: one of the two always does.
    vector operator[](vector band) const {
        return _mm256_or_si256(_mm256_shuffle_epi8(low, _mm256_add_epi8(band, _mm256_set1_epi8(0x70))),
                               _mm256_shuffle_epi8(high, _mm256_sub_epi8(band, _mm256_set1_epi8(16))));
    }
};

void filter_band8(uint8_t* dst, int pitch, const int8_t* offsets, int width, int height) {
    const band_table table(offsets);
    const vector flip = _mm256_set1_epi8(-128);
    for_each_vector(dst, pitch, width, height, [&](int y, int x) {
        const vector s = load(dst + y * pitch + x);
        const vector band = _mm256_and_si256(_mm256_srli_epi16(s, 3), _mm256_set1_epi8(31));
        return _mm256_xor_si256(_mm256_adds_epi8(_mm256_xor_si256(s, flip), table[band]), flip);
    });
}

void filter_band10(uint8_t* dst, int pitch, const int8_t* offsets, int width, int height) {
    const band_table table(offsets);
    for_each_vector(dst, pitch, 2 * width, height, [&](int y, int x) {
        const vector s = load(dst + y * pitch + x);
        // The band goes into the upper byte, whose offset is then extended to 16 bits.
        const vector band = _mm256_and_si256(_mm256_slli_epi16(s, 3), _mm256_set1_epi16(0x1f00));
        return clip10(_mm256_add_epi16(s, _mm256_srai_epi16(table[band], 8)));
    });
}

}  // namespace
}  // namespace hevrix

const SAO_KERNELS hevrix_sao_8_avx2 = {hevrix::filter_edge8, hevrix::filter_band8};
const SAO_KERNELS hevrix_sao_10_avx2 = {hevrix::filter_edge10, hevrix::filter_band10};
