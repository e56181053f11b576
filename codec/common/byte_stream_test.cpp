/*
 * Checks the splitting of packets and the removal of emulation prevention with tables of small
 * byte strings, written so that each covers one edge: start codes of both lengths, none at all or
 * one at the very end, and escapes in a row or as the last byte.
 */
#include "codec/common/byte_stream.h"

#include <gtest/gtest.h>

namespace {

using BYTES = std::vector<uint8_t>;

TEST(ByteStream, SplitsPacketsIntoUnits) {
    const struct {
        const char* name;
        BYTES packet;
        std::vector<BYTES> units;
    } cases[] = {
        {"nothing", {}, {}},
        {"only zeros", {0, 0, 0, 0}, {}},
        {"both lengths of start code", {0, 0, 0, 1, 7, 8, 0, 0, 1, 9, 0, 0, 0, 1, 5}, {{7, 8}, {9}, {5}}},
        {"zeros at the end", {0, 0, 1, 7, 8, 0, 0}, {{7, 8}}},
        {"a start code at the very end", {0, 0, 1, 7, 0, 0, 1}, {{7}, {}}},
        {"no start code", {7, 8, 0, 0, 1, 9}, {{7, 8, 0, 0, 1, 9}}},
        {"no start code, and a header that begins with zero", {0, 1, 9}, {{0, 1, 9}}},
    };
    for (const auto& c : cases) {
        std::vector<BYTES> units;
        // Only refers to the packet's bytes, which stay in the table; the loop copies each unit
        // out so that it can be compared.
        NAL_SPLITTER splitter(c.packet);
        while (const auto unit = splitter.next()) units.emplace_back(unit->begin(), unit->end());
        // Also tells no units from one empty unit: zeros alone give the former, a start code at
        // the end adds the latter.
        EXPECT_EQ(units, c.units) << c.name;
    }
}

TEST(ByteStream, RemovesEmulationPrevention) {
    const struct {
        const char* name;
        BYTES payload, rbsp;
        std::vector<int> positions;
    } cases[] = {
        {"a three after one zero", {0, 3, 3}, {0, 3, 3}, {}},
        {"twice in a row", {0, 0, 3, 0, 0, 3, 1}, {0, 0, 0, 0, 1}, {2, 4}},
        {"a three that is data", {0, 0, 3, 3}, {0, 0, 3}, {2}},
        {"as the last byte", {9, 0, 0, 3}, {9, 0, 0}, {3}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // As large as the payload, because the copy can't be longer. The next resize cuts it to
        // the size returned.
        BYTES rbsp(c.payload.size());
        // New for each case, since unescape_payload() appends and doesn't clear.
        std::vector<int> positions;
        rbsp.resize(unescape_payload(c.payload.data(), int(c.payload.size()), rbsp.data(), &positions));
        EXPECT_EQ(rbsp, c.rbsp);
        // Positions count in the copy: "twice in a row" gives 2 and 4, although the threes stand
        // at 2 and 5 in the payload.
        EXPECT_EQ(positions, c.positions);
    }
}

}  // namespace
