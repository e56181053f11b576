// The arithmetic decoder of slice data (H.266 9.3.4.3) and its context variables.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

// The first context of each syntax element; its others follow in the order of ctxInc unless said otherwise.
enum vvrix_context_index : int {
    kCtxSplitCu = 0,
    kCtxSplitQt = 9,
    kCtxMttVertical = 15,
    kCtxMttBinary = 20,
    kCtxNonInter = 24,
    kCtxCuSkip = 26,
    kCtxGeneralMerge = 29,
    kCtxRegularMerge = 30,
    kCtxMergeIdx = 32,
    kCtxMmvdMerge = 33,
    kCtxMmvdCand = 34,
    kCtxMmvdDistance = 35,
    kCtxMergeSubblock = 36,
    kCtxMergeSubblockIdx = 39,
    kCtxPredMode = 40,
    kCtxIntraRefIdx = 42,
    kCtxIntraMpm = 44,
    kCtxIntraNotPlanar = 45,
    kCtxCclmFlag = 47,
    kCtxCclmIdx = 48,
    kCtxIntraChromaMode = 49,
    kCtxIntraMip = 50,
    kCtxCuQpDelta = 54,
    kCtxInterPredIdc = 56,
    kCtxRefIdx = 62,
    kCtxMvdGreater0 = 64,
    kCtxMvdGreater1 = 65,
    kCtxMvpFlag = 66,
    kCtxInterAffine = 67,
    kCtxAffineType = 70,
    kCtxBcwIdx = 71,
    kCtxBdpcmLuma = 72,    // the flag, then the direction
    kCtxBdpcmChroma = 74,  // likewise
    kCtxCuCoded = 76,
    kCtxTuYCoded = 78,
    kCtxTuCbCoded = 82,
    kCtxTuCrCoded = 84,
    kCtxSbCodedLuma = 87,
    kCtxSbCodedChroma = 89,
    kCtxSigLuma = 91,
    kCtxLevelLuma = 127,  // triples: greater than 1, parity, greater than 3
    kCtxSigChroma = 190,
    kCtxLevelChroma = 214,  // likewise
    kCtxLastX = 247,
    kCtxLastY = 270,
    kCtxSymMvd = 293,
    kCtxSaoMerge = 294,
    kCtxSaoType = 295,
    kCtxLfnstIdx = 296,
    kCtxTransformSkip = 310,
    kCtxMtsIdx = 312,
    kCtxIspMode = 316,
    kCtxIspSplit = 317,
    kCtxSbtFlag = 318,
    kCtxSbtQuad = 320,
    kCtxSbtHorizontal = 321,
    kCtxSbtPos = 324,
    kCtxAmvrFlag = 327,
    kCtxAmvrWholeSamples = 328,  // one or four of them
    kCtxAmvrAffineFlag = 329,
    kCtxAmvrAffinePrecision = 330,
    kCtxAmvrNotHalf = 331,
    kCtxAlfCtbFlag = 332,
    kCtxAlfUseAps = 341,
    kCtxAlfAltIdx = 342,
    kCtxAlfCcCb = 344,
    kCtxAlfCcCr = 347,
    kCtxCiip = 350,
    kCtxPredModeIbc = 351,
    kCtxJointCbCr = 354,
    kCtxTsSbCoded = 357,
    kCtxTsSig = 360,
    kCtxTsParity = 363,
    kCtxTsGreaterX = 365,
    kCtxTsGreater1 = 369,
    kCtxTsSign = 373,
    kCtxCount = 379,
};

// Two estimates of the probability of a 1, which adapt at their own rates.
struct alignas(8) vvrix_cabac_context {
    [[gnu::always_inline]] void set(uint32_t fast_estimate, uint32_t slow_estimate) {
        fast = fast_estimate;
        slow = slow_estimate;
        const uint32_t probability = (fast_estimate * 16 + slow_estimate) >> 9;
        mps_mask = -(probability >> 5);
        lps_share = (probability ^ mps_mask) & 31;
    }

    uint16_t fast, slow;  // of 10 and of 14 bits
    uint8_t fast_shift, slow_shift;

    // What a decision needs first, so that it doesn't have to wait for it.
    uint8_t lps_share;  // the probability of the less probable bin, in 64ths
    int8_t mps_mask;    // all ones when 1 is more probable
};
using vvrix_cabac_contexts = std::array<vvrix_cabac_context, kCtxCount>;

// init_type is 0 for I slices, 1 for P and 2 for B slices; sh_cabac_init_flag exchanges the last two.
void vvrix_cabac_init_contexts(vvrix_cabac_contexts& contexts, int init_type, int slice_qp);

extern const std::array<uint32_t, 256> vvrix_cabac_reciprocals;  // 2^34 / range, rounded up, at range - 256

// The 9-bit range is in the top bits of mRange. mRest is the offset, with the bits that follow it in the
// stream below, minus the range: adding the LPS range carries exactly when the bin is the LPS, which leaves
// mRest as it was. Zeros stand in for bits beyond the end of the data.
//
// A caller with a long loop works on a local copy, which the compiler then keeps in registers.
class vvrix_cabac_engine {
public:
    void init(const uint8_t* data, int64_t size);

    [[gnu::always_inline]] uint32_t decode(vvrix_cabac_context& context) {
        const uint64_t lps = (((mRange >> 60) * context.lps_share >> 1) + 4) << kOffsetShift;
        const uint32_t bin_mask = decide(lps) ^ context.mps_mask;
        const int shift = __builtin_clzll(mRange);
        mRange <<= shift;
        const uint32_t fast = context.fast, slow = context.slow;
        context.set(fast - (fast >> context.fast_shift) + ((bin_mask & 1023) >> context.fast_shift),
                    slow - (slow >> context.slow_shift) + ((bin_mask & 16383) >> context.slow_shift));
        consume(shift);
        return bin_mask & 1;
    }

    [[gnu::always_inline]] uint32_t decode_bypass() {
        const uint64_t half = mRange >> 1;
        const bool bin = mRest + half < half;
        mRest += half & (uint64_t{bin} - 1);
        consume(1);
        return bin;
    }

    // The next count (0 to 16) bins, the first one most significant.
    [[gnu::always_inline]] uint32_t decode_bypass_bits(int count) {
        return skip_bypass(peek_bypass(), count);
    }

    // The number of 1-bins before the first 0-bin, at most max; a run of max has no 0-bin behind it.
    int decode_unary_bypass(int max) {
        int count = 0;
        while (count < max && decode_bypass()) ++count;
        return count;
    }

    // One of count values (H.266 9.3.3.4).
    int decode_truncated_binary(int count) {
        const int bits = std::bit_width(static_cast<unsigned>(count)) - 1;
        const int short_codes = (2 << bits) - count;
        const int value = decode_bypass_bits(bits);
        return value < short_codes ? value : 2 * value + decode_bypass() - short_codes;
    }

    // An Exp-Golomb code whose prefix ends after max_prefix 1-bins, with escape_bits behind it then.
    [[gnu::always_inline]] uint32_t decode_exp_golomb(int order, int max_prefix, int escape_bits) {
        const int prefix = decode_unary_bypass(max_prefix);
        const int bits = prefix == max_prefix ? escape_bits : prefix + order;
        const uint32_t high = decode_bypass_bits(bits / 2) << (bits - bits / 2);
        return (((1u << prefix) - 1) << order) + high + decode_bypass_bits(bits - bits / 2);
    }

    // abs_remainder and dec_abs_level (H.266 9.3.3.11), for rice 0 to 3.
    [[gnu::always_inline]] uint32_t decode_coeff_remainder(int rice) {
        constexpr int kRicePrefixes = 6;
        const uint32_t peeked = peek_bypass();
        const int prefix = __builtin_clz(~(peeked << 16));
        if (prefix < kRicePrefixes) [[likely]]
            return (prefix << rice) + (skip_bypass(peeked, prefix + 1 + rice) & ((1 << rice) - 1));
        skip_bypass(peeked, kRicePrefixes);
        return (kRicePrefixes << rice) + decode_exp_golomb(rice + 1, 11, 15);
    }

    uint32_t decode_terminate();

    // Where the next substream starts in the data, once a terminate bin of 1 has ended this one.
    int64_t substream_end() const { return mPosition - (mLookAhead >> 3); }
    bool over_read() const { return mPosition * 8 - mLookAhead > mSize * 8; }

private:
    static constexpr int kOffsetShift = 55;
    static constexpr int kMinLookAhead = 16;  // before every operation; none takes more

    // Goes over to the range of the MPS or of the LPS, and returns all ones for the LPS. Many of these
    // decisions cannot be predicted, so no branch may depend on them; compilers insist on one.
    [[gnu::always_inline]] uint32_t decide(uint64_t lps) {
        uint64_t rest = mRest, range = mRange - lps;
        uint32_t lps_mask = 0;
#if defined(__x86_64__)
        asm("addq %[lps], %[rest]\n\t"
            "cmovcq %[lps], %[range]\n\t"
            "cmovcq %[old], %[rest]\n\t"
            "sbbl %[mask], %[mask]"
            : [rest] "+&r"(rest), [range] "+&r"(range), [mask] "=r"(lps_mask)
            : [lps] "r"(lps), [old] "r"(mRest)
            : "cc");
#else
        const uint64_t is_lps = -uint64_t{rest + lps < lps};
        rest += lps & ~is_lps;
        range ^= (range ^ lps) & is_lps;
        lps_mask = static_cast<uint32_t>(is_lps);
#endif
        mRest = rest;
        mRange = range;
        return lps_mask;
    }

    // The next 16 bins: the offset with 16 more bits, divided by the range, has them as its quotient.
    [[gnu::always_inline]] uint32_t peek_bypass() const {
        const uint64_t offset = (mRest + mRange) >> (kOffsetShift - 16);
        return static_cast<uint32_t>(offset * vvrix_cabac_reciprocals[(mRange >> kOffsetShift) - 256] >> 34);
    }

    // Takes the first count of the bins that peek_bypass returned, and returns them.
    [[gnu::always_inline]] uint32_t skip_bypass(uint32_t peeked, int count) {
        const uint32_t bins = peeked >> (16 - count);
        mRest += ((1u << count) - 1 - bins) * (mRange >> count);
        consume(count);
        return bins;
    }

    [[gnu::always_inline]] void consume(int count) {
        mRest <<= count;
        mLookAhead -= count;
        if (mLookAhead < kMinLookAhead) [[unlikely]] {
            // What lies under the valid look-ahead is the stream's too, so it may be ORed in again.
            mRest |= load(mData, mSize, mPosition) >> (9 + mLookAhead);
            const int bytes = (kOffsetShift - mLookAhead) >> 3;
            mPosition += bytes;
            mLookAhead += bytes * 8;
        }
    }

    // Eight bytes, the first one most significant.
    static uint64_t load(const uint8_t* data, int64_t size, int64_t position) {
        uint64_t bytes = 0;
        if (position + 8 > size) [[unlikely]] {
            for (int64_t i = position; i < size; ++i) bytes |= uint64_t{data[i]} << (56 - 8 * (i - position));
            return bytes;
        }
        std::memcpy(&bytes, data + position, 8);
        return __builtin_bswap64(bytes);
    }

    uint64_t mRest = 0;
    uint64_t mRange = 0;
    int mLookAhead = 0;     // valid bits below the offset
    int64_t mPosition = 0;  // of the next byte to load; grows past mSize on damaged streams
    int64_t mSize = 0;
    const uint8_t* mData = nullptr;
};

// The engine with the contexts of its substream. Wavefronts copy `contexts` from the row above.
struct vvrix_cabac_decoder : vvrix_cabac_engine {
    uint32_t decode_decision(int context_index);

    vvrix_cabac_contexts contexts;
};
