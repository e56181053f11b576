// Loads and stores for the AVX2 files. Everything here is local to the file that includes it.
#pragma once

#include <immintrin.h>

#include <cstdint>

// Forced inlining spares the kernels a call for each load and store.
#define INLINE __attribute__((always_inline)) inline

namespace {

using vec = __m256i;

// The loads and stores here take any address, aligned or not.
INLINE vec load(const void* from) { return _mm256_loadu_si256(static_cast<const vec*>(from)); }
INLINE void store(void* to, vec v) { _mm256_storeu_si256(static_cast<vec*>(to), v); }
INLINE __m128i load_half(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
INLINE void store_half(void* to, __m128i v) { _mm_storeu_si128(static_cast<__m128i*>(to), v); }
INLINE __m128i low_half(vec v) { return _mm256_castsi256_si128(v); }
INLINE __m128i high_half(vec v) { return _mm256_extracti128_si256(v, 1); }
// Fills the two 128-bit lanes from separate addresses, such as two rows of a block. The cast
// leaves the upper lane undefined until the insert sets it.
INLINE vec load_halves(const void* low, const void* high) {
    return _mm256_inserti128_si256(_mm256_castsi128_si256(load_half(low)), load_half(high), 1);
}
INLINE void store_halves(void* low, void* high, vec v) {
    store_half(low, low_half(v));
    store_half(high, high_half(v));
}

}  // namespace
