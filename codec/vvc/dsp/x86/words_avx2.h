// Arithmetic on sixteen signed 16-bit lanes. Local to the file that includes it.
#pragma once

#include "codec/common/x86/vector_avx2.h"

namespace {

INLINE vec zero() { return _mm256_setzero_si256(); }
INLINE vec words(int value) { return _mm256_set1_epi16(static_cast<int16_t>(value)); }
INLINE vec bytes(int value) { return _mm256_set1_epi8(static_cast<char>(value)); }
INLINE vec both_halves(__m128i v) { return _mm256_broadcastsi128_si256(v); }
// Eight bytes into the low end of each half.
INLINE vec load_eights(const uint8_t* low, const uint8_t* high) {
    const auto eight = [](const uint8_t* from) {
        return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
    };
    return _mm256_blend_epi32(_mm256_broadcastq_epi64(eight(low)), _mm256_broadcastq_epi64(eight(high)),
                              0xF0);
}
INLINE __m128i pack_to_bytes(vec v) { return _mm_packus_epi16(low_half(v), high_half(v)); }

INLINE vec add(vec a, vec b) { return _mm256_add_epi16(a, b); }
template <typename... More>
INLINE vec add(vec a, vec b, More... more) {
    return add(add(a, b), more...);
}
INLINE vec sub(vec a, vec b) { return _mm256_sub_epi16(a, b); }
INLINE vec twice(vec v) { return add(v, v); }
INLINE vec multiply(vec a, vec b) { return _mm256_mullo_epi16(a, b); }
INLINE vec distance(vec a, vec b) { return _mm256_abs_epi16(sub(a, b)); }
INLINE vec clamp(vec v, vec low, vec high) { return _mm256_min_epi16(_mm256_max_epi16(v, low), high); }
INLINE vec shift_right(vec v, int bits) { return _mm256_srai_epi16(v, bits); }
// Adds half before it shifts, and doesn't overflow.
INLINE vec rounded_shift(vec v, int bits) { return _mm256_mulhrs_epi16(v, words(1 << (15 - bits))); }

// Masks have all bits of a lane set or none.
INLINE vec less(vec a, vec b) { return _mm256_cmpgt_epi16(b, a); }
INLINE vec unless(vec mask, vec v) { return _mm256_andnot_si256(mask, v); }
INLINE vec select(vec mask, vec if_set, vec otherwise) { return _mm256_blendv_epi8(otherwise, if_set, mask); }
INLINE bool is_zero(vec v) { return _mm256_testz_si256(v, v); }

}  // namespace
