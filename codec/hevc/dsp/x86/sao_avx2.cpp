// The inner loops of sample adaptive offset for AVX2.
#include "codec/hevc/dsp/x86/recon.h"
#include "codec/hevc/dsp/x86/rows_avx2.h"

namespace hevrix {
namespace {

// Stores the first `size` bytes, a multiple of 4.
INLINE void store_part(uint8_t* to, vec v, int size) {
    __m128i half = low_half(v);
    if (size & 16) {
        store_half(to, half);
        half = high_half(v);
        to += 16;
    }
    if (size & 8) {
        store64(to, half);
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
        for (; x + 32 <= row_bytes; x += 32) store(dst + x, filter(y, x));
        if (x < row_bytes) store_part(dst + x, filter(y, x), row_bytes - x);
    }
}

void filter_edge8(uint8_t* dst, int pitch, const uint8_t* from, int from_pitch, int step,
                  const int8_t* offsets, int width, int height) {
    // The sum of the signs is -2 to 2. As a shuffle index it needs the low 4 bits, with bit 7 clear.
    const vec table = _mm256_broadcastsi128_si256(_mm_setr_epi8(
        offsets[0], offsets[1], offsets[2], offsets[3], offsets[4], 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
    // With the top bit flipped, signed comparisons and signed saturation serve unsigned samples.
    const vec flip = _mm256_set1_epi8(-128), middle = _mm256_set1_epi8(2);
    for_each_vector(dst, pitch, width, height, [&](int y, int x) {
        const uint8_t* at = from + y * from_pitch + x;
        const vec s = _mm256_xor_si256(load(at), flip);
        const vec a = _mm256_xor_si256(load(at - step), flip), b = _mm256_xor_si256(load(at + step), flip);
        const vec below = _mm256_add_epi8(_mm256_cmpgt_epi8(a, s), _mm256_cmpgt_epi8(b, s));
        const vec above = _mm256_add_epi8(_mm256_cmpgt_epi8(s, a), _mm256_cmpgt_epi8(s, b));
        const vec index = _mm256_add_epi8(_mm256_sub_epi8(below, above), middle);
        return _mm256_xor_si256(_mm256_adds_epi8(s, _mm256_shuffle_epi8(table, index)), flip);
    });
}

void filter_edge10(uint8_t* dst, int pitch, const uint8_t* from, int from_pitch, int step,
                   const int8_t* offsets, int width, int height) {
    const vec table = _mm256_broadcastsi128_si256(
        _mm_setr_epi16(offsets[0], offsets[1], offsets[2], offsets[3], offsets[4], 0, 0, 0));
    const vec middle = _mm256_set1_epi16(0x0504);  // the two bytes of entry 2
    for_each_vector(dst, pitch, 2 * width, height, [&](int y, int x) {
        const uint8_t* at = from + y * from_pitch + x;
        const vec s = load(at), a = load(at - step), b = load(at + step);
        const vec below = _mm256_add_epi8(_mm256_cmpgt_epi16(a, s), _mm256_cmpgt_epi16(b, s));
        const vec above = _mm256_add_epi8(_mm256_cmpgt_epi16(s, a), _mm256_cmpgt_epi16(s, b));
        const vec signs = _mm256_sub_epi8(below, above);  // in both bytes
        const vec index = _mm256_add_epi8(_mm256_add_epi8(signs, signs), middle);
        return clip10(_mm256_add_epi16(s, _mm256_shuffle_epi8(table, index)));
    });
}

// The 32 band offsets, as two tables of 16 for a byte shuffle.
struct band_table {
    vec first, last;
    explicit band_table(const int8_t* offsets)
        : first(_mm256_broadcastsi128_si256(load_half(offsets))),
          last(_mm256_broadcastsi128_si256(load_half(offsets + 16))) {}
    // A shuffle gives 0 where the index has its top bit set: one of the two always does.
    vec operator[](vec band) const {
        return _mm256_or_si256(_mm256_shuffle_epi8(first, _mm256_add_epi8(band, _mm256_set1_epi8(0x70))),
                               _mm256_shuffle_epi8(last, _mm256_sub_epi8(band, _mm256_set1_epi8(16))));
    }
};

void filter_band8(uint8_t* dst, int pitch, const int8_t* offsets, int width, int height) {
    const band_table table(offsets);
    const vec flip = _mm256_set1_epi8(-128);
    for_each_vector(dst, pitch, width, height, [&](int y, int x) {
        const vec s = load(dst + y * pitch + x);
        const vec band = _mm256_and_si256(_mm256_srli_epi16(s, 3), _mm256_set1_epi8(31));
        return _mm256_xor_si256(_mm256_adds_epi8(_mm256_xor_si256(s, flip), table[band]), flip);
    });
}

void filter_band10(uint8_t* dst, int pitch, const int8_t* offsets, int width, int height) {
    const band_table table(offsets);
    for_each_vector(dst, pitch, 2 * width, height, [&](int y, int x) {
        const vec s = load(dst + y * pitch + x);
        // The band goes into the upper byte, whose offset is then extended to 16 bits.
        const vec band = _mm256_and_si256(_mm256_slli_epi16(s, 3), _mm256_set1_epi16(0x1f00));
        return clip10(_mm256_add_epi16(s, _mm256_srai_epi16(table[band], 8)));
    });
}

void copy_rows(uint8_t* to, int to_pitch, const uint8_t* from, int from_pitch, int row_bytes, int height) {
    for (int y = 0; y < height; ++y, to += to_pitch, from += from_pitch)
        for (int x = 0; x < row_bytes; x += 32) store(to + x, load(from + x));
}

}  // namespace
}  // namespace hevrix

const SAO_KERNELS hevrix_sao_8_avx2 = {hevrix::filter_edge8, hevrix::filter_band8, hevrix::copy_rows};
const SAO_KERNELS hevrix_sao_10_avx2 = {hevrix::filter_edge10, hevrix::filter_band10, hevrix::copy_rows};
