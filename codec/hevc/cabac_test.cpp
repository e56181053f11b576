// The arithmetic decoder against an encoder written after H.265 9.3.4.
#include "codec/hevc/cabac.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

// H.265 9.3.4.x describes the encoder informatively; this is its plain form, one bit at a time.
class ENCODER {
public:
    // Adapts the context through the same tables as the decoder, so both sides hold equal states
    // as long as they see equal bins.
    void encode(CABAC_CONTEXT& context, uint32_t bin) {
        const uint32_t state = context & 0xFF;
        // Bits 6 and 7 of the range choose the quarter: 510 >> 6 is 7, & 3 gives 3, so the LPS
        // range is read at bit 55 - 24 = 31.
        const uint32_t lps = static_cast<uint32_t>(context >> (55 - 8 * (mRange >> 6 & 3))) & 0xFF;
        mRange -= lps;
        if (bin == (state & 1)) {
            context = hevrix_cabac_tables.next_mps[state];
        } else {
            // The MPS has the lower part of the interval and the LPS the upper, so an LPS moves
            // the low end up by the MPS range.
            mLow += mRange;
            mRange = lps;
            context = hevrix_cabac_tables.next_lps[state];
        }
        renormalise();
    }

    // Doubling mLow stands in for halving the range, which therefore needs no renormalisation.
    void encode_bypass(uint32_t bin) {
        mLow <<= 1;
        if (bin) mLow += mRange;
        put_carry_bit();
    }

    // A bin of 1 ends the codeword. Its range of 2 takes seven doublings to reach 256; then bit 9
    // goes through put, to settle the outstanding bits, and two plain bits follow.
    void encode_terminate(uint32_t bin) {
        mRange -= 2;
        if (bin) {
            mLow += mRange;
            mRange = 2;
            renormalise();
            put(mLow >> 9 & 1);
            put_plain(mLow >> 8 & 1);
            put_plain(1);
        } else {
            renormalise();
        }
    }

    std::vector<uint8_t> bytes() const {
        std::vector<uint8_t> result((mBits.size() + 7) / 8);
        for (size_t i = 0; i < mBits.size(); ++i)
            result[i / 8] |= static_cast<uint8_t>(mBits[i] << (7 - i % 8));
        return result;
    }

private:
    void renormalise() {
        // Each doubling of the range writes or postpones one bit.
        while (mRange < 256) {
            mRange <<= 1;
            mLow <<= 1;
            put_carry_bit();
        }
    }

    // mLow has been doubled: bit 10 is the carry-free one to write, unless a carry may still reach it.
    void put_carry_bit() {
        if (mLow >= 1024) {
            put(1);
            mLow -= 1024;
        } else if (mLow < 512) {
            put(0);
        } else {
            // A later carry can still change this bit. At 700, mLow becomes 188 and one bit is
            // outstanding: a 1 settled next writes 1 0, a 0 writes 0 1.
            mLow -= 512;
            ++mOutstanding;
        }
    }

    void put(uint32_t bit) {
        // The first bit is 0, since the codeword stays below the initial range of 510 and so below
        // 512. The decoder's offset has 9 bits and doesn't expect it.
        if (mIsFirst)
            mIsFirst = false;
        else
            put_plain(bit);
        for (; mOutstanding; --mOutstanding) put_plain(1 - bit);
    }
    void put_plain(uint32_t bit) { mBits.push_back(static_cast<uint8_t>(bit)); }

    uint32_t mLow = 0, mRange = 510;
    int mOutstanding = 0;
    bool mIsFirst = true;
    std::vector<uint8_t> mBits;
};

enum KIND { CONTEXT, BYPASS, FIELD, UNARY, PEEK, TERMINATE, NUM_KINDS };

// For CONTEXT, length is the index of the context.
struct ELEMENT {
    int kind;
    int length;  // of a field, or the longest unary run
    uint32_t value;
};

TEST(Cabac, ReadsWhatAnEncoderWrote) {
    // The seed differs between runs; the trace prints it with a failure, so that the run can be
    // repeated.
    const uint32_t seed = std::random_device{}();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const auto below = [&random](int n) { return static_cast<int>(random() % static_cast<uint32_t>(n)); };

    for (int run = 0; run < 200; ++run) {
        const int skew = 2 + below(30);  // from even odds to long runs of likely bins
        std::vector<ELEMENT> elements;
        CABAC_CONTEXT contexts[4];
        for (CABAC_CONTEXT& context : contexts) context = hevrix_cabac_tables.contexts[below(126)];
        // Encoding advances the contexts, and the decoder has to start from the same ones.
        const std::vector<CABAC_CONTEXT> start(contexts, contexts + 4);

        ENCODER encoder;
        const auto field = [&encoder](uint32_t value, int length) {
            for (int i = length - 1; i >= 0; --i) encoder.encode_bypass(value >> i & 1);
        };
        // One to 400 elements.
        for (int i = below(400); i >= 0; --i) {
            ELEMENT e = {below(NUM_KINDS), below(33), static_cast<uint32_t>(random())};
            switch (e.kind) {
                case CONTEXT:
                    e.length = below(4);
                    e.value = below(skew) == 0;
                    encoder.encode(contexts[e.length], e.value);
                    break;
                case BYPASS:
                    e.value &= 1;
                    encoder.encode_bypass(e.value);
                    break;
                case PEEK:
                    // 1 to 16 bins, what a single peek can serve.
                    e.length = 1 + e.length % 16;
                    [[fallthrough]];
                case FIELD:
                    // The shift is done in 64 bits because a length of 32 is possible; a length of
                    // 0 leaves the value 0.
                    e.value &= static_cast<uint32_t>((uint64_t{1} << e.length) - 1);
                    field(e.value, e.length);
                    break;
                case UNARY:
                    e.value = static_cast<uint32_t>(below(e.length + 1));
                    for (uint32_t k = 0; k < e.value; ++k) encoder.encode_bypass(1);
                    if (static_cast<int>(e.value) < e.length) encoder.encode_bypass(0);
                    break;
                case TERMINATE:
                    // A terminate bin of 1 would end the codeword here.
                    encoder.encode_terminate(0);
                    break;
            }
            elements.push_back(e);
        }
        encoder.encode_terminate(1);
        const std::vector<uint8_t> bytes = encoder.bytes();

        CABAC_ENGINE cabac;
        cabac.init(bytes.data(), static_cast<int64_t>(bytes.size()));
        std::copy(start.begin(), start.end(), contexts);
        for (const ELEMENT& e : elements) {
            switch (e.kind) {
                case CONTEXT:
                    ASSERT_EQ(cabac.decode(contexts[e.length]), e.value);
                    break;
                case BYPASS:
                    ASSERT_EQ(cabac.decode_bypass(), e.value);
                    break;
                case FIELD:
                    ASSERT_EQ(cabac.decode_bypass_bits(e.length), e.value);
                    break;
                case PEEK:
                    ASSERT_EQ(cabac.skip_bypass(cabac.peek_bypass(), e.length), e.value);
                    break;
                case UNARY:
                    ASSERT_EQ(cabac.decode_bypass_unary(e.length), static_cast<int>(e.value));
                    break;
                case TERMINATE:
                    ASSERT_EQ(cabac.decode_terminate(), 0u);
                    break;
            }
        }
        ASSERT_EQ(cabac.decode_terminate(), 1u);
        // The decoder has then read exactly the bits written: nine at the start and one per
        // doubling, against one per doubling less the first, plus the ending. Rounded up to bytes,
        // that is the buffer's size.
        ASSERT_EQ(cabac.byte_position(), static_cast<int64_t>(bytes.size()));
        ASSERT_FALSE(cabac.over_read());
    }
}

// The buffers end where the data ends, so that the address sanitizer sees every read beyond it.
TEST(Cabac, StaysInsideDamagedData) {
    std::mt19937 random(1);
    for (size_t size = 0; size < 40; ++size) {
        std::vector<uint8_t> bytes(size);
        // Odd sizes are all ones, which from two bytes on puts the starting offset above the range
        // and makes init clamp it.
        for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(size % 2 ? 0xFF : random());
        CABAC_ENGINE cabac;
        cabac.init(bytes.data(), static_cast<int64_t>(size));
        // The bins come to 8468 bits, far beyond the largest buffer of 39 bytes. Each result must
        // still fit its count of bins.
        for (int i = 0; i < 1000; ++i) ASSERT_LT(cabac.decode_bypass_bits(1 + i % 16), 1u << (1 + i % 16));
        EXPECT_TRUE(cabac.over_read());
    }
}

}  // namespace
