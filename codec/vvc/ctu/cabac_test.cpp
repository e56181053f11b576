/*
 * Checks the fast arithmetic decoder against a slow one that takes one bit at a time. Both read
 * the same random data, with equal contexts and the same random sequence of coefficient
 * remainders, context-coded decisions and bypass bins, and must agree on the values. Their
 * positions in the data must agree as well, also beyond its end, where both read zeros.
 */
#include "codec/vvc/ctu/cabac.h"

#include "codec/common/kernel_test.h"

namespace {

// H.266 9.3.4.3 as it is written there, bit by bit.
class PlainDecoder {
public:
    explicit PlainDecoder(const std::vector<uint8_t>& data) : mData(data) {
        for (int i = 0; i < 9; ++i) shift_in();
    }

    uint32_t decision(vvrix_cabac_context& context) {
        const int state = context.slow + 16 * context.fast, mps = state >> 14;
        // At the start, with a range of 510 and a state of 16384, mps is 1 and the LPS gets (15 *
        // 31 >> 1) + 4 = 236, which leaves 274 for the MPS.
        const int lps = ((mRange >> 5) * ((mps ? 32767 - state : state) >> 9) >> 1) + 4;
        mRange -= lps;
        const int bin = mOffset >= mRange ? !mps : mps;
        if (bin != mps) {
            mOffset -= mRange;
            mRange = lps;
        }
        // Only the estimates are updated. mps_mask and lps_share go stale in this copy of the
        // context, and the plain decoder doesn't read them.
        context.fast += (1023 * bin >> context.fast_shift) - (context.fast >> context.fast_shift);
        context.slow += (16383 * bin >> context.slow_shift) - (context.slow >> context.slow_shift);
        for (; mRange < 256; mRange *= 2) shift_in();
        return bin;
    }

    uint32_t bypass(int count) {
        uint32_t bins = 0;
        for (; count > 0; --count) {
            shift_in();
            bins = 2 * bins + (mOffset >= mRange);
            if (bins & 1) mOffset -= mRange;
        }
        return bins;
    }

    uint32_t remainder(int rice) {
        int prefix = 0;
        while (prefix < 17 && bypass(1)) ++prefix;
        if (prefix < 6) return (prefix << rice) + bypass(rice);
        // For prefix 7 and rice 1, this is (4 + 4) << 1 = 16 plus a value of three bits, so 16 to
        // 23.
        return (((1 << (prefix - 5)) + 4) << rice) + bypass(prefix == 17 ? 15 : prefix - 5 + rice);
    }

    size_t bits_read() const { return mBits; }

private:
    void shift_in() {
        mOffset = 2 * mOffset + (mBits / 8 < mData.size() ? mData[mBits / 8] >> (7 - mBits % 8) & 1 : 0);
        ++mBits;
    }

    const std::vector<uint8_t>& mData;
    size_t mBits = 0;
    int mRange = 510, mOffset = 0;
};

TEST(VvcCabac, ReadsWhatThePlainDecoderReadsAlsoPastTheEnd) {
    KernelInput input;
    SCOPED_TRACE(input.seed);
    for (int round = 0; round < 200; ++round) {
        // Runs of ones from the start lead to the longest escape codes.
        std::vector<uint8_t> data(input.between(1, 200));
        for (uint8_t& byte : data) byte = round % 2 && input.between(0, 4) ? 0xFF : input.between(0, 255);
        // The first nine bits are the initial offset, which has to be below the initial range of
        // 510. With this bit cleared it is at most 2 * 254 + 1 = 509.
        data[0] &= 0xFE;

        PlainDecoder plain(data);
        vvrix_cabac_decoder cabac;
        cabac.init(data.data(), data.size());
        vvrix_cabac_init_contexts(cabac.contexts, input.between(0, 2), input.between(0, 63));
        vvrix_cabac_contexts plain_contexts = cabac.contexts;
        while (plain.bits_read() < 8 * data.size() + 100) {
            const int context = input.between(0, 20), rice = input.between(0, 3);
            const int count = input.between(0, 16);
            ASSERT_EQ(cabac.decode_coeff_remainder(rice), plain.remainder(rice));
            for (int i = 0; i < count; ++i)
                ASSERT_EQ(cabac.decode_decision(context), plain.decision(plain_contexts[context]));
            ASSERT_EQ(cabac.decode_bypass_bits(count), plain.bypass(count));
            ASSERT_EQ(cabac.decode_bypass(), plain.bypass(1));
            ASSERT_EQ(cabac.over_read(), plain.bits_read() > 8 * data.size());
            ASSERT_EQ(cabac.substream_end(), int64_t(plain.bits_read() + 7) / 8);
        }
    }
}

}  // namespace
