// The arithmetic decoder of slice data (H.265 9.3.4.3).
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// A context variable with what a decision needs of it at hand. For each quarter q of the range's span, the
// LPS range is in byte q and the shift that brings it to 256 or more in the 4 bits from 32 + 4 * q on; the
// state, pStateIdx * 2 + valMps, is in the top byte.
using CABAC_CONTEXT = uint64_t;

struct CABAC_TABLES {
    CABAC_CONTEXT contexts[128];                 // by state
    CABAC_CONTEXT next_mps[128], next_lps[128];  // by the state before the decision
    uint32_t reciprocal[256];                    // 2^34 / range, rounded up, at range - 256
};
extern const CABAC_TABLES hevrix_cabac_tables;

// value holds the 9-bit offset in bits 54 to 62 and the bits that follow it in the stream below. Everything
// under the valid look-ahead is what the stream has there too, so refilling may OR the same bits in again.
//
// The decoding functions are small and inline; a caller with a long loop works on a local copy of the engine,
// which the compiler then keeps in registers.
class CABAC_ENGINE {
public:
    void init(const uint8_t* data, int64_t size) {
        mData = data;
        mSize = size;
        mPosition = 0;
        mRange = 510;
        mValue = load(0) >> 1;
        mPosition = 7;
        mLookAhead = 56 - 9;
    }

    // One context-coded bin.
    [[gnu::always_inline]] uint32_t decode(CABAC_CONTEXT& context) {
        const CABAC_CONTEXT old = context;
        const uint32_t state = static_cast<uint32_t>(old >> 56);
        const uint32_t lps = old >> (mRange >> 3 & 24) & 0xFF;
        const uint32_t lps_shift = old >> 32 >> (mRange >> 4 & 12) & 15;
        const uint32_t mps = mRange - lps;
        const uint32_t mps_shift = mps >> 8 ^ 1;  // an MPS leaves at least half of the range
        const uint64_t scaled = uint64_t{mps} << kOffsetShift;

        // Both outcomes are worked out and one is selected, without a branch: many of these decisions cannot
        // be predicted. The mask is all ones for an LPS.
        const uint64_t is_lps = static_cast<uint64_t>(static_cast<int64_t>(scaled - 1 - mValue) >> 63);
        const auto select = [is_lps](auto if_mps, auto if_lps) {
            return if_mps ^ ((if_mps ^ if_lps) & static_cast<decltype(if_mps)>(is_lps));
        };
        mValue -= scaled & is_lps;
        mRange = select(mps << mps_shift, lps << lps_shift);
        context = select(hevrix_cabac_tables.next_mps[state], hevrix_cabac_tables.next_lps[state]);
        consume(static_cast<int>(select(mps_shift, lps_shift)));
        return (state ^ static_cast<uint32_t>(is_lps)) & 1;
    }

    uint32_t decode_bypass() {
        mValue <<= 1;
        const uint64_t scaled = uint64_t{mRange} << kOffsetShift;
        const int64_t is_zero = static_cast<int64_t>(mValue - scaled) >> 63;
        mValue -= scaled & ~static_cast<uint64_t>(is_zero);
        if (--mLookAhead < kMinLookAhead) refill();
        return static_cast<uint32_t>(is_zero + 1);
    }

    // The next 16 bins, the first one most significant. Follow it with skip_bypass.
    uint32_t peek_bypass() const {
        // The offset with 16 more bits, divided by the range, has the bins as its quotient.
        return static_cast<uint32_t>(
            ((mValue >> (kOffsetShift - 16)) * hevrix_cabac_tables.reciprocal[mRange - 256]) >> 34);
    }

    // Takes the first count (0 to 16) of the bins that peek_bypass returned, and returns them.
    uint32_t skip_bypass(uint32_t peeked, int count) {
        const uint32_t bins = peeked >> (16 - count);
        mValue -= uint64_t{bins * mRange} << (kOffsetShift - count);
        consume(count);
        return bins;
    }

    // The number of 1-bins before the first 0-bin, at most max; a run of max has no 0-bin behind it.
    int decode_bypass_unary(int max) {
        int count = 0;
        while (count < max && decode_bypass()) ++count;
        return count;
    }

    // The next count (0 to 32) bins, the first one most significant.
    uint32_t decode_bypass_bits(int count) {
        uint32_t high = 0;
        if (count > 16) {
            high = skip_bypass(peek_bypass(), count - 16) << 16;
            count = 16;
        }
        return high | skip_bypass(peek_bypass(), count);
    }

    uint32_t decode_terminate() {
        mRange -= 2;
        if (mValue >= uint64_t{mRange} << kOffsetShift) return 1;
        if (mRange < 256) {
            mRange <<= 1;
            consume(1);
        }
        return 0;
    }

    // The first byte after the arithmetic codeword, which a terminate bin of 1 has ended.
    int64_t byte_position() const { return mPosition - (mLookAhead >> 3); }
    int64_t bits_read() const { return mPosition * 8 - mLookAhead; }
    bool over_read() const { return bits_read() > mSize * 8; }
    const uint8_t* data() const { return mData; }
    int64_t size() const { return mSize; }

private:
    static constexpr int kOffsetShift = 54;
    static constexpr int kMinLookAhead = 16;  // before every operation; none takes more

    void consume(int count) {
        mValue <<= count;
        mLookAhead -= count;
        if (mLookAhead < kMinLookAhead) refill();
    }

    void refill() {
        mValue |= load(mPosition) >> (10 + mLookAhead);
        const int bytes = (kOffsetShift - mLookAhead) >> 3;
        mPosition += bytes;
        mLookAhead += bytes * 8;
    }

    // Eight bytes, the first one most significant; zeros stand in for those beyond the end.
    uint64_t load(int64_t position) const {
        if (position + 8 > mSize) [[unlikely]]
            return load_end(mData, mSize, position);
        uint64_t bytes;
        std::memcpy(&bytes, mData + position, 8);
        return __builtin_bswap64(bytes);
    }
    static uint64_t load_end(const uint8_t* data, int64_t size, int64_t position);

    uint64_t mValue = 0;
    uint32_t mRange = 510;
    int mLookAhead = 0;     // valid bits below the offset
    int64_t mPosition = 0;  // of the next byte to load; grows past mSize on damaged streams
    int64_t mSize = 0;
    const uint8_t* mData = nullptr;
};
