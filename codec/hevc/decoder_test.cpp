// What callers of the decoder's interface rely on, apart from right pictures.
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "codec/hevc/hevrix.h"

namespace {

using BYTES = std::vector<uint8_t>;

// The access units of a stream of testdata.
std::vector<BYTES> read_access_units(const std::string& name) {
    std::ifstream file(TEST_DATA_DIR "/" + name + ".265", std::ios::binary);
    EXPECT_TRUE(file) << name;
    const BYTES stream{std::istreambuf_iterator<char>(file), {}};
    std::vector<BYTES> units;
    for (size_t at = 0; at < stream.size();) {
        int length = 0;
        const int offset = Hevrix_get_next_access_unit(stream.data() + at, int(stream.size() - at), &length);
        if (length == 0) break;
        units.emplace_back(stream.begin() + at + offset, stream.begin() + at + offset + length);
        at += offset + length;
    }
    return units;
}

struct DESTROY {
    void operator()(DEC_CONTEXT* decoder) const { Hevrix_dec_destroy(decoder); }
};
using DECODER = std::unique_ptr<DEC_CONTEXT, DESTROY>;

DECODER create(int frame_threads, int error_resync = 0) {
    INTERFACE_HEVRIX_PARAM param;
    Hevrix_dec_param_set_frame_threads(&param, frame_threads);
    param.error_resync = error_resync;
    param.log_level = 0;
    return DECODER(Hevrix_dec_create(&param));
}

INTERFACE_HEVRIX_QXPACKET packet_of(const BYTES& unit, int64_t pts = 0) {
    INTERFACE_HEVRIX_QXPACKET packet = {};
    Hevrix_dec_packet_fill(&packet, unit.data(), int(unit.size()), 0, 0, pts, 0);
    return packet;
}

// Decodes and drains; the time stamps of the pictures in output order.
std::vector<int64_t> decode_all(DEC_CONTEXT* decoder, const std::vector<BYTES>& units, int drop_frame = 0) {
    std::vector<int64_t> stamps;
    INTERFACE_QXFRAME frame = {};
    for (size_t i = 0; i < units.size(); ++i) {
        INTERFACE_HEVRIX_QXPACKET packet = packet_of(units[i], int64_t(i));
        packet.drop_frame = drop_frame;
        Hevrix_dec_decode(decoder, &packet, &frame);
        if (frame.got_frame) stamps.push_back(frame.pts);
    }
    const INTERFACE_HEVRIX_QXPACKET nothing = {};
    while (Hevrix_dec_decode(decoder, &nothing, &frame) == HEVRIX_OK && frame.got_frame)
        stamps.push_back(frame.pts);
    return stamps;
}

TEST(Decoder, SplitsStreamsIntoAccessUnits) {
    const BYTES vps = {0, 0, 0, 1, 0x40, 1, 0x0c}, sei = {0, 0, 1, 0x4e, 1, 5}, eos = {0, 0, 1, 0x48, 1};
    const BYTES first = {0, 0, 1, 0x02, 1, 0x80, 7}, further = {0, 0, 1, 0x02, 1, 0x40, 7};
    const BYTES reserved = {0, 0, 1, 0x16, 1, 0x80, 7}, layer_1_sps = {0, 0, 1, 0x42, 9, 1, 7};
    const auto join = [](std::initializer_list<BYTES> parts) {
        BYTES all;
        for (const BYTES& part : parts) all.insert(all.end(), part.begin(), part.end());
        return all;
    };
    const struct {
        const char* name;
        BYTES stream;
        int offset, length;
    } cases[] = {
        {"too short", {0, 0, 1, 0x40, 1}, 5, 0},
        {"no start", further, 7, 0},
        {"ends with the data", join({vps, first, further}), 1, 20},
        {"the next picture", join({first, further, first}), 0, 14},
        {"a message before the next picture", join({first, sei, first}), 0, 7},
        {"the zero of a long start code stays behind", join({first, vps, first}), 0, 8},
        {"a reserved type between slices", join({first, reserved, further, first}), 0, 21},
        {"another layer's parameter set", join({first, layer_1_sps, first}), 0, 14},
        {"an end of sequence stays with its picture", join({first, eos, first}), 0, 12},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        int length = -1;
        EXPECT_EQ(Hevrix_get_next_access_unit(c.stream.data(), int(c.stream.size()), &length), c.offset);
        EXPECT_EQ(length, c.length);
    }
}

TEST(Decoder, HoldsFramesUntilTheyAreReturned) {
    const std::vector<BYTES> units = read_access_units("d01_default");
    DECODER decoder = create(4);
    std::vector<INTERFACE_QXFRAME> held;
    const auto receive = [&] {
        INTERFACE_QXFRAME frame = {};
        const int result = Hevrix_dec_receive_frame(decoder.get(), &frame);
        if (result == HEVRIX_OK) held.push_back(frame);
        return result;
    };
    size_t sent = 0;
    for (int result; sent < units.size(); ++sent) {
        const INTERFACE_HEVRIX_QXPACKET packet = packet_of(units[sent], int64_t(sent));
        result = Hevrix_dec_send_packet(decoder.get(), &packet);
        if (result == HEVRIX_TRY_LATER) break;
        ASSERT_EQ(result, HEVRIX_OK);
        while (receive() == HEVRIX_OK) {
        }
    }
    ASSERT_EQ(held.size(), 30u);

    // A returned frame makes room, once.
    INTERFACE_QXFRAME copy = held.front();
    EXPECT_EQ(Hevrix_dec_return_frame(decoder.get(), &held.front()), HEVRIX_OK);
    EXPECT_EQ(Hevrix_dec_return_frame(decoder.get(), &held.front()), HEVRIX_FAILED);
    EXPECT_EQ(Hevrix_dec_return_frame(decoder.get(), &copy), HEVRIX_OK);
    held.erase(held.begin());
    const INTERFACE_HEVRIX_QXPACKET packet = packet_of(units[sent], int64_t(sent));
    EXPECT_EQ(Hevrix_dec_send_packet(decoder.get(), &packet), HEVRIX_OK);

    // Draining delivers all that was sent, in order.
    Hevrix_dec_flush(decoder.get(), 0);
    int result;
    while ((result = receive()) == HEVRIX_OK) {
    }
    EXPECT_EQ(result, HEVRIX_END_OF_STREAM);
    EXPECT_EQ(held.size(), sent);
    EXPECT_TRUE(std::is_sorted(held.begin(), held.end(), [](auto& a, auto& b) { return a.poc < b.poc; }));

    // Frames outlive the decoder.
    decoder.reset();
    for (INTERFACE_QXFRAME& frame : held) {
        EXPECT_GE(frame.plane[0][int64_t(frame.height - 1) * frame.linesize[0]], 0);
        EXPECT_EQ(Hevrix_dec_return_frame(nullptr, &frame), HEVRIX_OK);
    }
}

TEST(Decoder, StartsAfreshAfterAReset) {
    const std::vector<BYTES> units = read_access_units("d03_live");  // a refresh every 20 pictures
    for (const int threads : {1, 4}) {
        SCOPED_TRACE(threads);
        const DECODER decoder = create(threads);
        const std::vector<int64_t> whole = decode_all(decoder.get(), units);
        ASSERT_EQ(whole.size(), units.size());
        INTERFACE_QXFRAME frame = {};
        for (int i = 0; i < 7; ++i) {
            const INTERFACE_HEVRIX_QXPACKET packet = packet_of(units[i], i);
            Hevrix_dec_decode(decoder.get(), &packet, &frame);
        }
        Hevrix_dec_flush(decoder.get(), 1);
        EXPECT_EQ(decode_all(decoder.get(), units), whole);
    }
}

TEST(Decoder, ResumesAtARandomAccessPictureAfterAnError) {
    std::vector<BYTES> units = read_access_units("d03_live");
    units.erase(units.begin() + 5);
    // The parameter sets need not come again, and other units may come first.
    const BYTES delimiter = {0, 0, 0, 1, 0x46, 1, 0x50}, idr_slice = {0, 0, 1, 0x28};
    BYTES& refresh = units[19];
    const auto slice = std::search(refresh.begin(), refresh.end(), idr_slice.begin(), idr_slice.end());
    ASSERT_NE(slice, refresh.end());
    refresh.erase(refresh.begin(), slice);
    refresh.insert(refresh.begin(), delimiter.begin(), delimiter.end());

    const DECODER decoder = create(1, 1);
    std::vector<int64_t> expected = {0, 1, 2, 3, 4};
    for (int64_t i = 19; i < std::ssize(units); ++i) expected.push_back(i);
    EXPECT_EQ(decode_all(decoder.get(), units), expected);
}

TEST(Decoder, SkipsLeadingPicturesWhereItResumes) {
    // A refresh, clean random access pictures at 9 and 25, each followed by 7 leading pictures.
    std::vector<BYTES> units = read_access_units("b02_hier_b");
    units[3].resize(units[3].size() / 2);  // a reference picture
    for (const int threads : {1, 4}) {
        SCOPED_TRACE(threads);
        std::vector<int64_t> stamps = decode_all(create(threads, 1).get(), units);
        std::sort(stamps.begin(), stamps.end());
        // With threads the damage shows later, and more pictures are tried before.
        const auto resumed = std::find(stamps.begin(), stamps.end(), 9);
        std::vector<int64_t> expected = {9};
        for (int64_t i = 17; i < std::ssize(units); ++i) expected.push_back(i);
        EXPECT_EQ(std::vector<int64_t>(resumed, stamps.end()), expected);
    }
}

TEST(Decoder, DrainsPastFailedPictures) {
    std::vector<BYTES> units = read_access_units("b02_hier_b");
    BYTES& damaged = units[units.size() - 4];
    damaged.resize(damaged.size() / 2);
    for (const int threads : {1, 8})
        EXPECT_EQ(decode_all(create(threads).get(), units).size(), units.size() - 1) << threads;
}

TEST(Decoder, DropsOnlyPicturesThatNoOtherNeeds) {
    const std::vector<BYTES> units = read_access_units("b02_hier_b");
    const DECODER decoder = create(1);
    const size_t all = decode_all(decoder.get(), units).size();
    Hevrix_dec_flush(decoder.get(), 1);
    const size_t kept = decode_all(decoder.get(), units, 1).size();
    EXPECT_EQ(all, 33u);
    EXPECT_EQ(kept, 17u);
}

TEST(Decoder, KeepsAPictureWhenTheNextOneLosesItsFirstSlice) {
    std::vector<BYTES> units = read_access_units("d03_live");  // two slices per picture
    const std::vector<uint8_t> slice_start = {0, 0, 1, 0x02, 1};
    const auto find_slice = [&](auto from) {
        return std::search(from, units[7].end(), slice_start.begin(), slice_start.end());
    };
    const auto second_slice = find_slice(find_slice(units[7].begin()) + 1);
    ASSERT_NE(second_slice, units[7].end());
    units[6].insert(units[6].end(), second_slice, units[7].end());
    units.resize(7);
    for (const int threads : {1, 4}) EXPECT_EQ(decode_all(create(threads).get(), units).size(), 7u);
}

// Pictures come out one per packet, later than the standard's buffer would output them. A sequence that
// discards what waits must not discard those.
TEST(Decoder, DiscardsOnlyWhatABufferWouldStillHold) {
    const std::vector<BYTES> units = read_access_units("b02_hier_b");  // order counts 0, 8, 4, 2, 1, ...
    BYTES discarding = units[0];
    const BYTES idr_slice = {0, 0, 1, 0x26, 1};
    const auto slice = std::search(discarding.begin(), discarding.end(), idr_slice.begin(), idr_slice.end());
    ASSERT_NE(slice, discarding.end());
    slice[5] |= 0x40;  // no_output_of_prior_pics_flag

    std::vector<BYTES> stream(units.begin(), units.begin() + 5);
    stream.insert(stream.end(), units.begin(), units.begin() + 5);
    stream.push_back(discarding);
    EXPECT_EQ(decode_all(create(1).get(), stream), (std::vector<int64_t>{0, 4, 3, 2, 1, 5, 9, 10}));
}

TEST(Decoder, GathersStatisticsInPlaceOfPictures) {
    INTERFACE_HEVRIX_PARAM param;
    param.frame_threads = 3;
    param.frame_statistics = 1;
    param.log_level = 0;
    const DECODER decoder(Hevrix_dec_create(&param));
    const std::vector<BYTES> units = read_access_units("b02_hier_b");
    INTERFACE_QXFRAME frame = {};
    int pictures = 0;
    const auto check = [&] {
        if (!frame.got_frame) return;
        ++pictures;
        SCOPED_TRACE(frame.poc);
        const PICTURE_STATISTICS* s = frame.statistics;
        ASSERT_TRUE(s);
        EXPECT_EQ(s->poc, frame.poc);
        EXPECT_EQ(s->width, 416);
        EXPECT_NEAR(s->intra_area + s->inter_area, 1, 1e-3);
        EXPECT_EQ(s->inter_area == 0, frame.slice_type == 2);
        EXPECT_EQ(s->cu_bits, s->intra_cu_bits + s->inter_cu_bits + s->skip_cu_bits);
        // Nearly all of a packet is coding units; parameter sets and filter parameters are the rest.
        EXPECT_GT(s->cu_bits, 0);
        EXPECT_LT(s->cu_bits, frame.packet_size * 8);
    };
    for (const BYTES& unit : units) {
        const INTERFACE_HEVRIX_QXPACKET packet = packet_of(unit);
        EXPECT_EQ(Hevrix_dec_decode(decoder.get(), &packet, &frame), HEVRIX_OK);
        check();
    }
    const INTERFACE_HEVRIX_QXPACKET nothing = {};
    do {
        EXPECT_EQ(Hevrix_dec_decode(decoder.get(), &nothing, &frame), HEVRIX_OK);
        check();
    } while (frame.got_frame);
    EXPECT_EQ(pictures, 33);
}

}  // namespace
