// The arithmetic decoder of slice data (H.265 9.3.4.3).
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

// A context variable with what a decision needs of it at hand. The low byte is the state, pStateIdx * 2 +
// valMps, and bit 8 the last bin decoded with it. For each quarter q of the range's span follows the LPS
// range, at bit 55 - 8 * q.
using CABAC_CONTEXT = uint64_t;

struct CABAC_TABLES {
    CABAC_CONTEXT contexts[128];                 // by state
    CABAC_CONTEXT next_mps[128], next_lps[128];  // by the state before the decision
    uint32_t reciprocal[256];                    // 2^34 / range, rounded up, at range - 256
};
extern const CABAC_TABLES hevrix_cabac_tables;

// The 9-bit range is in the top bits of mRange. mRest is the offset, with the bits that follow it in the
// stream below, minus the range: adding the LPS range carries exactly when the bin is the LPS, which leaves
// mRest as it was. Everything under the valid look-ahead is what the stream has there too, so refilling may
// OR the same bits in again.
//
// The decoding functions are small and inline; a caller with a long loop works on a local copy of the engine,
// which the compiler then keeps in registers.
class CABAC_ENGINE {
public:
    void init(const uint8_t* data, int64_t size) {
        mData = data;
        mSize = size;
        mPosition = 0;
        mRange = uint64_t{510} << kOffsetShift;
        mRest = std::min(load(0), mRange - 1) - mRange;  // no valid stream starts at or above the range
        mPosition = 8;
        mLookAhead = kOffsetShift;
    }

    // One context-coded bin.
    [[gnu::always_inline]] uint32_t decode(CABAC_CONTEXT& context) {
        const uint32_t state = context & 0xFF;
        const uint64_t lps = context << (mRange >> 58 & 24) & uint64_t{0xFF} << kOffsetShift;
        OUTCOME outcome = {mRange - lps, hevrix_cabac_tables.next_mps[state]};
        decide({lps, hevrix_cabac_tables.next_lps[state]}, outcome);
        const int shift = __builtin_clzll(outcome.range);
        mRange = outcome.range << shift;
        context = outcome.context;
        consume(shift);
        return context >> 8 & 1;
    }

    uint32_t decode_bypass() {
        const uint64_t half = mRange >> 1;
        const bool bin = mRest + half < half;
        mRest += half & (uint64_t{bin} - 1);
        consume(1);
        return bin;
    }

    // The next 16 bins, the first one most significant. Follow it with skip_bypass.
    uint32_t peek_bypass() const {
        // The offset with 16 more bits, divided by the range, has the bins as its quotient.
        return static_cast<uint32_t>((((mRest + mRange) >> (kOffsetShift - 16)) *
                                      hevrix_cabac_tables.reciprocal[(mRange >> kOffsetShift) - 256]) >>
                                     34);
    }

    // Takes the first count (0 to 16) of the bins that peek_bypass returned, and returns them.
    uint32_t skip_bypass(uint32_t peeked, int count) {
        const uint32_t bins = peeked >> (16 - count);
        mRest += ((1u << count) - 1 - bins) * (mRange >> count);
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
        constexpr uint64_t lps = uint64_t{2} << kOffsetShift;
        mRange -= lps;
        mRest += lps;
        if (mRest < lps) return 1;
        if (mRange < uint64_t{256} << kOffsetShift) {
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
    // What a decision leaves behind.
    struct OUTCOME {
        uint64_t range;
        CABAC_CONTEXT context;
    };

    // Goes over to the range of the MPS, or for an LPS replaces the outcome. Half of these decisions cannot
    // be predicted, so no branch may depend on them; compilers insist on one.
    [[gnu::always_inline]] void decide(const OUTCOME& if_lps, OUTCOME& outcome) {
        uint64_t rest = mRest;
#if defined(__x86_64__)
        asm("addq %[lps], %[rest]\n\t"
            "cmovcq %[old], %[rest]\n\t"
            "cmovcq %[lps], %[range]\n\t"
            "cmovcq %[lps_context], %[context]\n\t"
            : [rest] "+&r"(rest), [range] "+&r"(outcome.range), [context] "+&r"(outcome.context)
            : [lps] "r"(if_lps.range), [old] "r"(mRest), [lps_context] "rm"(if_lps.context)
            : "cc");
#else
        rest += if_lps.range;
        const uint64_t is_lps = -uint64_t{rest < if_lps.range};
        const auto select = [is_lps](uint64_t& value, uint64_t other) { value ^= (value ^ other) & is_lps; };
        select(rest, mRest);
        select(outcome.range, if_lps.range);
        select(outcome.context, if_lps.context);
#endif
        mRest = rest;
    }

    static constexpr int kOffsetShift = 55;
    static constexpr int kMinLookAhead = 16;  // before every operation; none takes more

    void consume(int count) {
        mRest <<= count;
        mLookAhead -= count;
        if (mLookAhead < kMinLookAhead) [[unlikely]]
            refill();
    }

    void refill() {
        mRest |= load(mPosition) >> (9 + mLookAhead);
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

    uint64_t mRest = 0;
    uint64_t mRange = 0;
    int mLookAhead = 0;     // valid bits below the offset
    int64_t mPosition = 0;  // of the next byte to load; grows past mSize on damaged streams
    int64_t mSize = 0;
    const uint8_t* mData = nullptr;
};
