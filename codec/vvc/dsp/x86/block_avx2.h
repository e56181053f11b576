// What the AVX2 kernels of the work area share. Everything here is local to the file that includes it.
#pragma once

#include "codec/vvc/dsp/work_area.h"
#include "codec/vvc/dsp/x86/words_avx2.h"

namespace {

INLINE vec word_pairs(int low, int high) {
    return _mm256_set1_epi32(int(unsigned(high) << 16 | (low & 0xFFFF)));
}
INLINE vec lanes(__m128i low, __m128i high) {
    return _mm256_inserti128_si256(_mm256_castsi128_si256(low), high, 1);
}
INLINE vec columns_of_row() {
    return _mm256_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
}
INLINE vec columns_of_lane() { return both_halves(_mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7)); }

INLINE __m128i load_8(const void* from) { return _mm_loadl_epi64(static_cast<const __m128i*>(from)); }
INLINE void store_8(void* to, __m128i v) { _mm_storel_epi64(static_cast<__m128i*>(to), v); }
INLINE void store_8_and_8(void* low, void* high, __m128i v) {
    store_8(low, v);
    _mm_storeh_pi(static_cast<__m64*>(high), _mm_castsi128_ps(v));
}
INLINE vec broadcast_4(const void* from) { return _mm256_broadcastd_epi32(_mm_loadu_si32(from)); }

INLINE vec clamp_words(vec v, int low, int high) { return clamp(v, words(low), words(high)); }

// Samples as words: 16 of a row, or 8 each of two places.
INLINE vec load_samples(const uint8_t* from) { return _mm256_cvtepu8_epi16(load_half(from)); }
INLINE vec load_samples(const uint8_t* low, const uint8_t* high) {
    return _mm256_cvtepu8_epi16(_mm_unpacklo_epi64(load_8(low), load_8(high)));
}

// These clip to 8 bits.
INLINE void store_samples(uint8_t* to, vec v) { store_half(to, pack_to_bytes(v)); }
INLINE void store_samples(uint8_t* low, uint8_t* high, vec v) { store_8_and_8(low, high, pack_to_bytes(v)); }

// For each of 8 columns the byte at its place + first and the next one, as a multiply-add wants them.
INLINE vec neighbour_bytes(int first) {
    return _mm256_add_epi8(both_halves(_mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8)),
                           bytes(first));
}

// Eight columns of each lane through a filter along the row, whose taps come in pairs.
template <int Pairs>
INLINE vec filter_row(vec samples, const vec* taps) {
    vec sum = _mm256_maddubs_epi16(_mm256_shuffle_epi8(samples, neighbour_bytes(0)), taps[0]);
    for (int i = 1; i < Pairs; ++i)
        sum = add(sum, _mm256_maddubs_epi16(_mm256_shuffle_epi8(samples, neighbour_bytes(2 * i)), taps[i]));
    return sum;
}

// Pair i of the byte taps in each lane, all over that lane.
INLINE vec tap_pair(vec taps, int i) { return _mm256_shuffle_epi8(taps, words((2 * i + 1) << 8 | 2 * i)); }

}  // namespace
