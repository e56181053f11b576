/*
 * Decodes fixed-length and Exp-Golomb values on top of peek(), which gathers bits at the current
 * position without moving it.
 */
#include "codec/common/bit_reader.h"

#include <algorithm>
#include <bit>

uint32_t RBSP_READER::peek(int count) const {
    // Without this the last shift would be by 64, which is undefined.
    if (count == 0) return 0;
    // 32 bits from any position lie within 5 bytes.
    uint64_t bytes = 0;
    const int64_t first = mPosition >> 3, size = mSizeInBits >> 3;
    for (int64_t i = first; i < first + 5; ++i) bytes = bytes << 8 | (i < size ? mData[i] : 0);
    // The 40 bits gathered move to the top and lose those already read. At position 3 with count
    // 5, the shifts are 27 to the left and 59 to the right.
    return static_cast<uint32_t>(bytes << (24 + (mPosition & 7)) >> (64 - count));
}

uint32_t RBSP_READER::ue() {
    const uint32_t next = peek(32);
    if (next == 0) return 0;
    const int zeros = std::countl_zero(next);
    // Skips the leading zeros; the value is the one and as many bits after it, less 1. For 00101
    // that is 5 - 1 = 4.
    mPosition += zeros;
    return u(zeros + 1) - 1;
}

int32_t RBSP_READER::se() {
    const uint32_t code = ue();
    // Half the code, rounded up: 3 gives 2, and 4 gives -2, as even codes are negative.
    const int magnitude = static_cast<int>(std::min((code >> 1) + (code & 1), 1u << 29));
    return (code & 1) ? magnitude : -magnitude;
}
