// Samples as transforms and intra prediction work on them: 16 values in 16 bits are half a row of 32, a row
// of 16, two rows of 8 or four rows of 4. Everything here is local to the file that includes it.
#pragma once

#include <type_traits>

#include "codec/common/x86/vector_avx2.h"

namespace {

template <int depth>
using Sample = std::conditional_t<depth == 8, uint8_t, uint16_t>;

INLINE __m128i load64(const void* from) { return _mm_loadl_epi64(static_cast<const __m128i*>(from)); }
INLINE void store64(void* to, __m128i v) { _mm_storel_epi64(static_cast<__m128i*>(to), v); }

INLINE vec load_wide(const uint8_t* from) { return _mm256_cvtepu8_epi16(load_half(from)); }
INLINE vec load_wide(const uint16_t* from) { return load(from); }

// n is the width of the block. Strides count samples.
template <int n>
INLINE vec load_rows(const uint8_t* from, int stride) {
    if constexpr (n >= 16) return load_wide(from);
    if constexpr (n == 8)
        return _mm256_cvtepu8_epi16(_mm_unpacklo_epi64(load64(from), load64(from + stride)));
    const auto two_rows = [stride](const uint8_t* from) {
        return _mm_unpacklo_epi32(_mm_loadu_si32(from), _mm_loadu_si32(from + stride));
    };
    return _mm256_cvtepu8_epi16(_mm_unpacklo_epi64(two_rows(from), two_rows(from + 2 * stride)));
}

template <int n>
INLINE vec load_rows(const uint16_t* from, int stride) {
    if constexpr (n >= 16) return load(from);
    if constexpr (n == 8) return load_halves(from, from + stride);
    const auto two_rows = [stride](const uint16_t* from) {
        return _mm_unpacklo_epi64(load64(from), load64(from + stride));
    };
    return _mm256_set_m128i(two_rows(from + 2 * stride), two_rows(from));
}

// Bytes are clipped on the way; 16-bit samples must be in range.
template <int n>
INLINE void store_rows(uint8_t* to, int stride, vec v) {
    const __m128i samples = _mm_packus_epi16(low_half(v), high_half(v));
    if constexpr (n >= 16) {
        store_half(to, samples);
    } else if constexpr (n == 8) {
        store64(to, samples);
        store64(to + stride, _mm_srli_si128(samples, 8));
    } else {
        _mm_storeu_si32(to, samples);
        _mm_storeu_si32(to + stride, _mm_srli_si128(samples, 4));
        _mm_storeu_si32(to + 2 * stride, _mm_srli_si128(samples, 8));
        _mm_storeu_si32(to + 3 * stride, _mm_srli_si128(samples, 12));
    }
}

template <int n>
INLINE void store_rows(uint16_t* to, int stride, vec v) {
    if constexpr (n >= 16) {
        store(to, v);
    } else if constexpr (n == 8) {
        store_halves(to, to + stride, v);
    } else {
        store64(to, low_half(v));
        store64(to + stride, _mm_srli_si128(low_half(v), 8));
        store64(to + 2 * stride, high_half(v));
        store64(to + 3 * stride, _mm_srli_si128(high_half(v), 8));
    }
}

INLINE vec clip10(vec v) {
    return _mm256_min_epi16(_mm256_max_epi16(v, _mm256_setzero_si256()), _mm256_set1_epi16(1023));
}

}  // namespace
