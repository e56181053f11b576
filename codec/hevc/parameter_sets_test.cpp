// Parameter sets with values that conforming streams don't have, and derivations that few streams exercise.
#include "codec/hevc/parameter_sets.h"

#include <gtest/gtest.h>

#include <bit>
#include <memory>
#include <vector>

namespace {

// Builds the bit strings that the tests parse. Each call appends to the end and returns the
// writer, so a chain of calls reads in the order of the syntax.
class BIT_WRITER {
public:
    BIT_WRITER& u(int count, uint32_t value) {
        // count is already lowered when the shift uses it, so the bits go out from count - 1 down
        // to 0, highest first. mBits has moved on by then too, hence the mBits - 1: the first bit
        // of a byte lands at shift 7. count may be 32 at most.
        while (count-- > 0) {
            if (mBits++ % 8 == 0) mBytes.push_back(0);
            mBytes.back() |= (value >> count & 1) << (7 - (mBits - 1) % 8);
        }
        return *this;
    }
    BIT_WRITER& ue(uint32_t value) {  // up to 2^32 - 2
        // Exp-Golomb: value + 1 in binary, after one zero fewer than it has digits. For 4 that is
        // 5, or 101, so 00101 is written.
        const int length = std::bit_width(value + 1);
        return u(length - 1, 0).u(length, value + 1);
    }
    // Hands over a pointer into mBytes. Further writes could move the bytes, so finish writing
    // first and keep the writer while reading.
    RBSP_READER reader() const { return RBSP_READER(mBytes.data(), static_cast<int>(mBytes.size())); }

private:
    std::vector<uint8_t> mBytes;
    int mBits = 0;
};

const HEVRIX_LOG_CONTEXT kSilent = {nullptr, nullptr, 0};

// What a valid SPS of a 64x48 picture says up to its tools, each value as coded.
struct SPS_FIELDS {
    uint32_t id = 0, chroma_format_idc = 1, width = 64, height = 48;
    uint32_t left = 0, right = 0, top = 0, bottom = 0;
    uint32_t luma_depth_minus8 = 0, chroma_depth_minus8 = 0, log2_poc_lsb_minus4 = 4;
    uint32_t max_dec_pic_buffering_minus1 = 4, max_num_reorder_pics = 2;
    // Coding blocks of 8 to 16 and transforms of 4 to 16, since the logarithms are 3, 3 + 1, 2 and
    // 2 + 2.
    uint32_t log2_min_cb_minus3 = 0, log2_diff_cb = 1, log2_min_tb_minus2 = 0, log2_diff_tb = 2;
    uint32_t depth_inter = 0, depth_intra = 0;
    uint32_t num_short_term_ref_pic_sets = 0;
};

bool is_accepted(const SPS_FIELDS& f) {
    BIT_WRITER writer;
    // Before the profile come the VPS id, the sub-layer count (0 for one) and the nesting flag.
    // With a single sub-layer, 96 bits are all that the profile and level take.
    writer.u(4, 0).u(3, 0).u(1, 1).u(32, 0).u(32, 0).u(32, 0);  // profile_tier_level( )
    writer.ue(f.id).ue(f.chroma_format_idc).ue(f.width).ue(f.height);
    // The window flag is set even for offsets of 0, so the layout is the same in every case.
    writer.u(1, 1).ue(f.left).ue(f.right).ue(f.top).ue(f.bottom);
    writer.ue(f.luma_depth_minus8).ue(f.chroma_depth_minus8).ue(f.log2_poc_lsb_minus4);
    writer.u(1, 1).ue(f.max_dec_pic_buffering_minus1).ue(f.max_num_reorder_pics).ue(0);
    writer.ue(f.log2_min_cb_minus3).ue(f.log2_diff_cb).ue(f.log2_min_tb_minus2).ue(f.log2_diff_tb);
    writer.ue(f.depth_inter).ue(f.depth_intra);
    // Scaling lists, AMP, SAO and PCM are off, so no fields of theirs follow. The zeros after the
    // set count turn off the remaining flags too.
    writer.u(4, 0).ue(f.num_short_term_ref_pic_sets);
    writer.u(32, 0).u(32, 0);
    RBSP_READER reader = writer.reader();
    const auto sps = std::make_unique<SPS>();
    return decode_sps(&kSilent, sps.get(), &reader) == 0;
}

// The size cases lie close to the limits: 8192 x 4320 is 35389440 samples, under kMaxLumaPs, and
// 4360 rows make 35717120, over it. Window offsets count two luma samples each in 4:2:0, so 15 +
// 16 leave 2 of 64 columns and 16 + 16 leave none.
TEST(ParameterSets, RefuseWhatNoBufferIsMadeFor) {
    // Also the largest value that ue can write. Less 6 it is -8 as an int, still a multiple of the
    // 8x8 coding block, so that check alone would not refuse it. Added to 3 it wraps to 1.
    constexpr uint32_t kHuge = 0xFFFFFFFE;  // negative as an int
    const struct {
        const char* name;
        SPS_FIELDS fields;
        bool accepted;
    } cases[] = {
        {"valid", {}, true},
        {"an id beyond the table", {.id = 16}, false},
        {"level 6.2", {.width = 8192, .height = 4320}, true},
        {"more samples", {.width = 8192, .height = 4360}, false},
        {"a longer side", {.width = 16896, .height = 8}, false},
        {"a negative width", {.width = kHuge - 6}, false},
        {"a product that wraps to 0", {.width = 65536, .height = 65536}, false},
        {"no part of a coding block", {.width = 60}, false},
        {"one column left", {.left = 15, .right = 16}, true},
        {"no column left", {.left = 16, .right = 16}, false},
        {"offsets whose sum wraps", {.top = kHuge, .bottom = 3}, false},
        {"unequal depths", {.luma_depth_minus8 = 2}, false},
        {"9 bits", {.luma_depth_minus8 = 1, .chroma_depth_minus8 = 1}, false},
        {"order counts of 17 bits", {.log2_poc_lsb_minus4 = 13}, false},
        {"more than 16 pictures", {.max_dec_pic_buffering_minus1 = 16}, false},
        {"a negative reordering", {.max_num_reorder_pics = kHuge}, false},
        {"coding tree blocks of 128", {.log2_diff_cb = 4}, false},
        {"a negative block size", {.log2_min_cb_minus3 = kHuge}, false},
        {"sizes that sum up to a valid one", {.log2_min_cb_minus3 = 2, .log2_diff_cb = kHuge}, false},
        {"transform as large as the coding block", {.log2_min_tb_minus2 = 1}, false},
        {"transforms of 64", {.log2_diff_tb = 4}, false},
        {"a deep transform tree", {.depth_inter = 3}, false},
        {"65 reference picture sets", {.num_short_term_ref_pic_sets = 65}, false},
    };
    for (const auto& c : cases) EXPECT_EQ(is_accepted(c.fields), c.accepted) << c.name;
}

TEST(ParameterSets, PredictReferencePictureSets) {
    const auto sps = std::make_unique<SPS>();
    // With two sets, index 1 is still in the table, not in a slice header, so it is predicted from
    // set 0 and the syntax has no field to choose another.
    sps->num_short_term_ref_pic_sets = 2;
    // -1, -3 and +1, in the order of the syntax.
    BIT_WRITER coded;
    // Two negative entries and one positive, each coded as the distance from the one before, minus
    // 1, and a used flag: 0 gives -1, then 1 gives -3. Set 0 has no predecessor, so no prediction
    // flag comes first.
    coded.ue(2).ue(1).ue(0).u(1, 1).ue(1).u(1, 0).ue(0).u(1, 1);
    RBSP_READER reader = coded.reader();
    ASSERT_EQ(decode_short_term_rps(&kSilent, &reader, &sps->st_ref_pic_set[0], sps.get(), 0), 0);

    const struct {
        const char* name;
        uint32_t sign, abs_delta_minus1;
        std::vector<int> used;  // per entry and for the predicting picture: 1, or 0 and dropped
        std::vector<int> delta_pocs;
        int negative;
    } cases[] = {
        {"further back", 1, 1, {1, 1, 1, 1}, {-1, -2, -3, -5}, 4},
        {"across the picture", 0, 1, {1, 1, 1, 1}, {-1, 1, 2, 3}, 1},
        {"an entry that becomes the picture itself", 0, 0, {1, 1, 1, 1}, {-2, 1, 2}, 1},
        {"dropped entries", 1, 1, {0, 1, 1, 0}, {-1, -5}, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        BIT_WRITER writer;
        // The shift is abs_delta_minus1 + 1, negative for sign 1. A shift of -2 moves -1, -3 and
        // +1 to -3, -5 and -1, and the predicting picture itself adds -2. A shift of +1 turns -1
        // into 0, which drops out.
        writer.u(1, 1).u(1, c.sign).ue(c.abs_delta_minus1);
        for (const int used : c.used) writer.u(used ? 1 : 2, used);  // a dropped one: neither used nor kept
        reader = writer.reader();
        SHORT_TERM_RPS rps;
        ASSERT_EQ(decode_short_term_rps(&kSilent, &reader, &rps, sps.get(), 1), 0);
        EXPECT_EQ(std::vector<int>(rps.DeltaPoc, rps.DeltaPoc + rps.NumDeltaPocs), c.delta_pocs);
        EXPECT_EQ(rps.NumNegativePics, c.negative);
    }
}

}  // namespace
