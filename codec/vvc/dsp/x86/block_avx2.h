// What the AVX2 kernels of the work area share. Everything here is local to the file that includes it.
#pragma once

#include "codec/common/x86/vector_avx2.h"
#include "codec/vvc/dsp/work_area.h"

namespace {

INLINE vec words(int value) { return _mm256_set1_epi16(static_cast<int16_t>(value)); }
INLINE vec word_pairs(int low, int high) {
    return _mm256_set1_epi32(int(unsigned(high) << 16 | (low & 0xFFFF)));
}
INLINE vec both_lanes(__m128i lane) { return _mm256_broadcastsi128_si256(lane); }
INLINE vec lanes(__m128i low, __m128i high) {
    return _mm256_inserti128_si256(_mm256_castsi128_si256(low), high, 1);
}
INLINE vec columns_of_lane() { return both_lanes(_mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7)); }

INLINE __m128i load_8(const void* from) { return _mm_loadl_epi64(static_cast<const __m128i*>(from)); }
INLINE void store_8(void* to, __m128i v) { _mm_storel_epi64(static_cast<__m128i*>(to), v); }
INLINE void store_8_and_8(void* low, void* high, __m128i v) {
    store_8(low, v);
    _mm_storeh_pi(static_cast<__m64*>(high), _mm_castsi128_ps(v));
}
INLINE vec broadcast_4(const void* from) { return _mm256_broadcastd_epi32(_mm_loadu_si32(from)); }

// (v + half) >> shift, for shift 1 to 15.
INLINE vec round_shift(vec v, int shift) { return _mm256_mulhrs_epi16(v, words(1 << (15 - shift))); }

INLINE vec clamp_words(vec v, int low, int high) {
    return _mm256_min_epi16(_mm256_max_epi16(v, words(low)), words(high));
}

// Samples as words: 16 of a row, or 8 each of two places.
INLINE vec load_samples(const uint8_t* from) { return _mm256_cvtepu8_epi16(load_half(from)); }
INLINE vec load_samples(const uint8_t* low, const uint8_t* high) {
    return _mm256_cvtepu8_epi16(_mm_unpacklo_epi64(load_8(low), load_8(high)));
}

// These clip to 8 bits.
INLINE __m128i pack_samples(vec v) { return _mm_packus_epi16(low_half(v), high_half(v)); }
INLINE void store_samples(uint8_t* to, vec v) { store_half(to, pack_samples(v)); }
INLINE void store_samples(uint8_t* low, uint8_t* high, vec v) { store_8_and_8(low, high, pack_samples(v)); }

// For each of 8 columns the byte at its place + first and the next one, as a multiply-add wants them.
INLINE vec neighbour_bytes(int first) {
    return _mm256_add_epi8(both_lanes(_mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8)),
                           _mm256_set1_epi8(char(first)));
}

// Eight columns of each lane through a filter along the row, whose taps come in pairs.
template <int Pairs>
INLINE vec filter_row(vec bytes, const vec* taps) {
    vec sum = _mm256_maddubs_epi16(_mm256_shuffle_epi8(bytes, neighbour_bytes(0)), taps[0]);
    for (int i = 1; i < Pairs; ++i)
        sum = _mm256_add_epi16(
            sum, _mm256_maddubs_epi16(_mm256_shuffle_epi8(bytes, neighbour_bytes(2 * i)), taps[i]));
    return sum;
}

// Pair i of the byte taps in each lane, all over that lane.
INLINE vec tap_pair(vec taps, int i) { return _mm256_shuffle_epi8(taps, words((2 * i + 1) << 8 | 2 * i)); }

}  // namespace
