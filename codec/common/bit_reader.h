// Reads the syntax elements of parameter sets and slice headers from a NAL unit's payload.
#pragma once

#include <cstdint>

// Past the payload's end it reads zeros; over_read() tells. It never touches memory outside the payload.
class RBSP_READER {
public:
    RBSP_READER() = default;
    RBSP_READER(const uint8_t* data, int size) : mData(data), mSizeInBits(int64_t{size} * 8) {}

    uint32_t u(int count) {  // 0 to 32 bits, most significant first
        const uint32_t value = peek(count);
        mPosition += count;
        return value;
    }
    bool flag() { return u(1) != 0; }
    uint32_t ue();  // 0, and nothing consumed, where 32 zero bits follow
    int32_t se();   // cut to +-2^29, so that a few can be added before the range is checked
    void skip(int64_t count) { mPosition += count; }

    // These read up to the next byte boundary and tell whether the bits were as they must be.
    bool alignment_zero_bits() { return u(static_cast<int>(-mPosition & 7)) == 0; }
    bool trailing_bits() { return flag() && alignment_zero_bits(); }  // a one, then zeros

    bool over_read() const { return mPosition > mSizeInBits; }
    int64_t bits_read() const { return mPosition; }
    int64_t bits_left() const { return mSizeInBits - mPosition; }  // negative after over-reading
    const uint8_t* data() const { return mData; }
    int size() const { return static_cast<int>(mSizeInBits / 8); }

private:
    uint32_t peek(int count) const;

    const uint8_t* mData = nullptr;
    int64_t mSizeInBits = 0;
    int64_t mPosition = 0;  // in bits
};
