#include "runtime/engine/AVFormat.h"

#include <gtest/gtest.h>

TEST(AVFormat, StaysInsideTheBuffer) {
    char out[6] = "-----";
    const uint8_t bytes[] = {0x0A, 0xFF};
    av_hex_encode(out, bytes, 2, false);
    EXPECT_STREQ(out, "0AFF-");
    av_hex_encode(out, bytes, 2, true);
    EXPECT_STREQ(out, "0aff-");
    av_format_u64(out, 4, ~uint64_t{0});
    EXPECT_STREQ(out, "184");
    EXPECT_EQ(out[4], '-');
}
