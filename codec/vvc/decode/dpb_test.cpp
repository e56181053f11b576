/*
 * Feeds short series of POCs through a vvrix_dpb and checks the order in which the pictures come
 * out. Each picture is added and followed by a single late bump, while a negative entry starts a
 * new sequence, with or without a discard. Bumping at once then empties the buffer.
 */
#include "codec/vvc/decode/dpb.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(VvcPictureBuffer, DiscardsOnlyWhatTheStandardsBufferWouldHold) {
    constexpr int kNewSequence = -1, kDiscardingSequence = -2;
    // In the second case 0 leaves when 2 arrives, as three waiting pictures exceed the reorder
    // depth of 2. The discard then drops 2 and 4.
    const struct {
        const char* name;
        vvrix_dpb_parameters limits;
        std::vector<int> pocs, output;
    } cases[] = {
        {"all leave before the next sequence", {6, 2, 0}, {0, 4, 2, kNewSequence, 0, 1}, {0, 2, 4, 0, 1}},
        {"those within the reorder depth go", {6, 2, 0}, {0, 4, 2, kDiscardingSequence, 0, 1}, {0, 0, 1}},
        {"a full buffer has put more out", {3, 3, 0}, {0, 8, 4, 6, kDiscardingSequence, 1}, {0, 4, 8, 1}},
        {"so has the latency limit", {6, 3, 1}, {8, 1, 2, 3, kDiscardingSequence, 0}, {1, 2, 3, 8, 0}},
        {"earlier sequences are due", {6, 2, 0}, {0, 4, kNewSequence, 7, kDiscardingSequence, 1}, {0, 4, 1}},
    };
    const auto pool = std::make_shared<vvrix_frame_pool>();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        vvrix_dpb dpb;
        std::vector<int> output;
        const auto bump = [&](vvrix_output_method method) {
            const vvrix_picture_ref picture = dpb.bump(method, c.limits.max_num_reorder_pics, false);
            if (picture) output.push_back(picture->poc);
            return bool(picture);
        };
        for (const int poc : c.pocs) {
            if (poc < 0) {
                dpb.start_sequence();
                if (poc == kDiscardingSequence) dpb.discard_prior();
                continue;
            }
            const vvrix_picture_ref picture = vvrix_new_picture(pool.get(), {8, 8, 5, 32, 1, 1, 1}, true);
            picture->poc = poc;
            // The output position compares the sequence before the POC, so POC 0 of a new sequence
            // sorts behind POC 4 of the old one.
            picture->desc.sequence_index = dpb.sequence_index();
            ASSERT_TRUE(dpb.add(picture, true, c.limits));
            bump(VVRIX_OUTPUT_LATE);
        }
        while (bump(VVRIX_OUTPUT_AT_ONCE)) {
        }
        EXPECT_EQ(output, c.output);
    }
}

}  // namespace
