/*
 * Runs a table of payloads through ue() and se() and checks the value, the bits consumed and
 * whether the end was passed.
 */
#include "codec/common/bit_reader.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(BitReader, ReadsCodesOfAnyLengthAndNothingBeyondThePayload) {
    const struct {
        const char* name;
        std::vector<uint8_t> payload;
        uint32_t as_unsigned;
        int32_t as_signed;
        int bits;
        bool over_read;
    } cases[] = {
        {"zero", {0b1000'0000}, 0, 0, 1, false},
        {"positive", {0b0010'0000}, 3, 2, 5, false},
        {"negative", {0b0010'1000}, 4, -2, 5, false},
        {"the longest", {0, 0, 0, 1, 0xFF, 0xFF, 0xFF, 0xFE}, 0xFFFFFFFE, -(1 << 29), 63, false},
        {"32 zeros", {0, 0, 0, 0, 0xFF}, 0, 0, 0, false},
        {"cut off", {0b0000'0011}, 95, 48, 13, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        RBSP_READER reader(c.payload.data(), int(c.payload.size()));
        // Reads from a copy, so that ue() below starts at bit 0 again and bits_read() counts one
        // code.
        EXPECT_EQ(RBSP_READER(reader).se(), c.as_signed);
        EXPECT_EQ(reader.ue(), c.as_unsigned);
        EXPECT_EQ(reader.bits_read(), c.bits);
        // True only for "cut off": six zeros call for 13 bits where the payload has 8. The missing
        // ones read as zeros, so the code is 1100000, 96 - 1 = 95.
        EXPECT_EQ(reader.over_read(), c.over_read);
    }
}

}  // namespace
