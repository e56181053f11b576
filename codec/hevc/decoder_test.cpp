// What callers of the decoder's interface rely on, apart from right pictures.
#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "codec/common/byte_stream.h"
#include "codec/hevc/decode_stream.h"

namespace {

using BYTES = std::vector<uint8_t>;

// A missing file is reported but gives an empty stream, since a function that returns a value
// cannot use ASSERT.
BYTES read_stream(const std::string& name) {
    std::ifstream file(TEST_DATA_DIR "/" + name + ".265", std::ios::binary);
    EXPECT_TRUE(file) << name;
    return {std::istreambuf_iterator<char>(file), {}};
}

// Copies the units so that tests can cut or edit them one by one. offset skips what lies before a
// unit, and a length of 0 ends the loop.
std::vector<BYTES> split_access_units(const BYTES& stream) {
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

// The access units of a stream of testdata.
std::vector<BYTES> read_access_units(const std::string& name) {
    return split_access_units(read_stream(name));
}

struct DESTROY {
    void operator()(DEC_CONTEXT* decoder) const { Hevrix_dec_destroy(decoder); }
};
using DECODER = std::unique_ptr<DEC_CONTEXT, DESTROY>;

DECODER create_silent(INTERFACE_HEVRIX_PARAM param) {
    param.log_level = HEVRIX_LOG_SILENT;
    return DECODER(Hevrix_dec_create(&param));
}

DECODER create(int frame_threads, int error_resync = 0) {
    return create_silent(
        {.error_resync = error_resync, .frame_parallel = frame_threads > 1, .frame_threads = frame_threads});
}

INTERFACE_HEVRIX_QXPACKET packet_of(const BYTES& unit, int64_t pts = 0) {
    INTERFACE_HEVRIX_QXPACKET packet = {};
    Hevrix_dec_packet_fill(&packet, unit.data(), int(unit.size()), 0, 0, pts, 0);
    return packet;
}

// Decodes and drains. A packet's time stamp is its index; its wishes for dropping are those of the model.
void for_each_picture(DEC_CONTEXT* decoder, const std::vector<BYTES>& units,
                      const INTERFACE_HEVRIX_QXPACKET& model,
                      const std::function<void(const INTERFACE_QXFRAME&)>& on_frame) {
    INTERFACE_QXFRAME frame = {};
    for (int64_t i = 0; i < std::ssize(units); ++i) {
        // Starting from the model keeps what the fill call does not take, such as timestamp3,
        // through which a test passes its shortcuts.
        INTERFACE_HEVRIX_QXPACKET packet = model;
        Hevrix_dec_packet_fill(&packet, units[i].data(), int(units[i].size()), model.drop_frame,
                               model.drop_rate, i, -i);
        Hevrix_dec_decode(decoder, &packet, &frame);
        if (frame.got_frame) on_frame(frame);
    }
    // All zero, so it has no data and drains one picture per call. The loop ends at the first call
    // without one, which is why the decoder must pass over failed pictures by itself.
    const INTERFACE_HEVRIX_QXPACKET nothing = {};
    while (Hevrix_dec_decode(decoder, &nothing, &frame) == HEVRIX_OK && frame.got_frame) on_frame(frame);
}

// The time stamps of the pictures in output order.
std::vector<int64_t> decode_all(DEC_CONTEXT* decoder, const std::vector<BYTES>& units,
                                const INTERFACE_HEVRIX_QXPACKET& model = {}) {
    std::vector<int64_t> stamps;
    for_each_picture(decoder, units, model,
                     [&](const INTERFACE_QXFRAME& frame) { stamps.push_back(frame.pts); });
    return stamps;
}

int decode(DEC_CONTEXT* decoder, const BYTES& unit, INTERFACE_QXFRAME* frame) {
    const INTERFACE_HEVRIX_QXPACKET packet = packet_of(unit);
    return Hevrix_dec_decode(decoder, &packet, frame);
}

// Its user data is the string that it appends to.
int append_message(void* user_data, int level, const char* format, ...) {
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    *static_cast<std::string*>(user_data) += std::to_string(level) + " " + text;
    return 0;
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
    // offset counts the bytes before the unit and length its size; a length of 0 means that none
    // was found, and offset then covers all the data. In the joined streams vps, first and further
    // have 7 bytes each. Together that is 21, of which the extra zero in front is skipped, giving
    // 1 and 20. In first, vps, first the unit keeps that zero at its end: 7 + 1 = 8. A message
    // before the next picture goes with that one, so 7 remain.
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
        // Starts at -1 to show that the function writes the length even when it finds nothing.
        int length = -1;
        EXPECT_EQ(Hevrix_get_next_access_unit(c.stream.data(), int(c.stream.size()), &length), c.offset);
        EXPECT_EQ(length, c.length);
    }
}

TEST(Decoder, SaysWhyItRefusesAPacket) {
    const struct {
        const char* name;
        BYTES packet;
        // Apart from the bytes, because one case claims a size that they do not have.
        int size;
        const char* message;  // the first one; null: the packet is accepted
    } cases[] = {
        {"a negative size",
         {0, 0, 1},
         INT_MIN,
         "1 hevrix [error]: extract_nal_from_nals():7863, Invalid input bs len(-2147483648)\n\n"},
        {"only zeros", {0, 0, 0, 0}, 4, "1 hevrix [error]: extract_nal_from_nals():7870, search_pos(2)"},
        {"the forbidden bit",
         {0, 0, 1, 0xC6, 1, 0x50},
         6,
         "1 hevrix [error]: qx_hevrix_decode_frame():8615, NAL Fbit wrong"},
        {"another layer",
         {0, 0, 1, 0x02, 9, 0x80},
         6,
         "2 hevrix [warning]: qx_hevrix_decode_frame():8620, No NAL which nuh_layer is 0"},
        {"a slice before its parameter sets", {0, 0, 1, 0x02, 1, 0xC0}, 6, "1 hevrix [error]: no pps"},
        {"the same without a start code", {0, 1, 0xC0, 0x80}, 4, "1 hevrix [error]: no pps"},
        {"a message that activates set 16",
         {0, 0, 1, 0x4E, 1, 129, 2, 0x02, 0x11, 0x80},
         10,
         "1 hevrix [error]: invalid active_sps_id"},
        {"a message that activates set 15", {0, 0, 1, 0x4E, 1, 129, 2, 0x02, 0x10, 0x80}, 10, nullptr},
        {"only a delimiter", {0, 0, 1, 0x46, 1, 0x50}, 6, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Declared before the decoder, so that it outlives it and can take messages logged during
        // destruction.
        std::string messages;
        // A new decoder per case: parameter sets or an activated set from one case must not reach
        // the next.
        const DECODER decoder = create(1);
        Hevrix_dec_set_log_user_data(decoder.get(), &messages);
        Hevrix_dec_set_log_callback(decoder.get(), append_message);
        Hevrix_dec_set_log_level(decoder.get(), HEVRIX_LOG_WARNING);
        INTERFACE_HEVRIX_QXPACKET packet = packet_of(c.packet);
        packet.size = c.size;
        INTERFACE_QXFRAME frame = {};
        EXPECT_EQ(Hevrix_dec_decode(decoder.get(), &packet, &frame), c.message ? HEVRIX_FAILED : HEVRIX_OK);
        EXPECT_FALSE(frame.got_frame);
        // Compares only the beginning, for further messages may follow the first. An accepted
        // packet must log nothing at all.
        EXPECT_TRUE(c.message ? messages.starts_with(c.message) : messages.empty()) << messages;
    }
}

TEST(Decoder, MakesTheBestOfOddThreadCounts) {
    const std::vector<BYTES> units = read_access_units("t04_wavefront");
    // Once normalised, these become: one frame thread; frame-parallel decoding off; one wavefront
    // thread; wavefront off. In each case at least one slot remains, so all pictures must come
    // out.
    const INTERFACE_HEVRIX_PARAM params[] = {
        {.frame_parallel = 1, .frame_threads = 0},
        {.frame_parallel = 1, .frame_threads = -3},
        {.wpp_enable = 1, .wpp_threads = 0, .frame_parallel = 0},
        {.wpp_enable = 1, .wpp_threads = -1, .frame_threads = 2},
    };
    for (const INTERFACE_HEVRIX_PARAM& param : params)
        EXPECT_EQ(decode_all(create_silent(param).get(), units).size(), units.size()) << &param - params;
}

// Switching to another stream needs no flush: waiting pictures keep their own size and format.
TEST(Decoder, DescribesEachPictureByItself) {
    const struct {
        const char* name;
        int width, height, bit_depth, chroma_format_idc;
    } streams[] = {
        {"q04_cropped", 190, 106, 8, 1},
        {"d02_default_10bit", 416, 240, 10, 1},
        {"q06_mono", 208, 120, 8, 0},
    };
    // The units of three streams in a row; stream_of holds, for each unit, the index of its
    // stream.
    std::vector<BYTES> units;
    std::vector<int> stream_of;
    for (const auto& stream : streams)
        for (BYTES& unit : read_access_units(stream.name)) {
            units.push_back(std::move(unit));
            stream_of.push_back(int(&stream - streams));
        }
    size_t pictures = 0;
    for_each_picture(create(4).get(), units, {}, [&](const INTERFACE_QXFRAME& frame) {
        // The n-th picture belongs to the stream of the n-th unit even with reordering, since a
        // stream gives one picture per unit and its last comes out before the next stream's first.
        const auto& stream = streams[stream_of[pictures++]];
        SCOPED_TRACE(stream.name);
        EXPECT_EQ(frame.width, stream.width);
        EXPECT_EQ(frame.height, stream.height);
        EXPECT_EQ(frame.bit_depth, stream.bit_depth);
        EXPECT_EQ(frame.chroma_format_idc, stream.chroma_format_idc);
        EXPECT_EQ(frame.timestamp2, -frame.pts);
        EXPECT_EQ(frame.packet_size, std::ssize(units[frame.pts]));
        if (frame.chroma_format_idc != 0) return;
        // Only the monochrome stream gets here. Its chroma planes exist and hold the 8-bit middle
        // value 128: row (120 - 1) / 2 = 59 is the last of 60, with (208 + 1) / 2 = 104 samples.
        const uint8_t* last_row = frame.plane[2] + (frame.height - 1) / 2 * frame.linesize[2];
        EXPECT_EQ(std::count(last_row, last_row + frame.plane_width[2], 128), (frame.width + 1) / 2);
    });
    EXPECT_EQ(pictures, units.size());
}

TEST(Decoder, OutputsAsEarlyAsItsMethodAllows) {
    constexpr int kNone = -1;
    // Order counts 0, 8, 4, 2, 1, 3, of which three may have to wait.
    const std::vector<BYTES> units = read_access_units("b02_hier_b");
    // Method 0 lets a picture go once more than three wait: 0, 8, 4 and 2 release 0, then 1
    // releases itself and 3 releases 2. Method 1 gives the first picture at once, and method 2
    // follows decoding order.
    const struct {
        int output_method;
        std::vector<int> pocs;  // per packet
    } cases[] = {
        {0, {kNone, kNone, kNone, 0, 1, 2}},
        {1, {0, kNone, kNone, kNone, 1, 2}},
        {2, {0, 8, 4, 2, 1, 3}},
    };
    for (const auto& c : cases) {
        const DECODER decoder = create_silent({.output_method = c.output_method, .frame_parallel = 0});
        std::vector<int> pocs;
        for (INTERFACE_QXFRAME frame = {}; pocs.size() < c.pocs.size();) {
            EXPECT_EQ(decode(decoder.get(), units[pocs.size()], &frame), HEVRIX_OK);
            pocs.push_back(frame.got_frame ? frame.poc : kNone);
        }
        EXPECT_EQ(pocs, c.pocs) << c.output_method;
    }
}

TEST(Decoder, RefusesPacketsWhileFivePicturesWait) {
    const std::vector<BYTES> units = read_access_units("d03_live");  // no reordering
    const DECODER decoder = create(1);
    const auto send = [&](int index) {
        const INTERFACE_HEVRIX_QXPACKET packet = packet_of(units[index], index);
        return Hevrix_dec_send_packet(decoder.get(), &packet);
    };
    // With one thread and no reordering a packet gives its picture at once, so five packets fill
    // the ready ring.
    for (int i = 0; i < 5; ++i) ASSERT_EQ(send(i), HEVRIX_OK);
    EXPECT_EQ(send(5), HEVRIX_TRY_LATER);
    INTERFACE_QXFRAME frame = {};
    ASSERT_EQ(Hevrix_dec_receive_frame(decoder.get(), &frame), HEVRIX_OK);
    Hevrix_dec_return_frame(decoder.get(), &frame);
    EXPECT_EQ(send(5), HEVRIX_OK);

    // A reset drops the five pictures that wait again. It does not start draining, so the answer
    // is to try later, not the end of the stream.
    Hevrix_dec_flush(decoder.get(), 1);
    EXPECT_EQ(Hevrix_dec_receive_frame(decoder.get(), &frame), HEVRIX_TRY_LATER);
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
    // Receiving after each packet keeps the ready ring empty, so the refusal comes from the 30
    // frames held. A packet yields at most one picture, so the count stops exactly there, and sent
    // is the index of the refused packet.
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
    // The first return clears the handle, so the second fails. The copy still has its handle; it
    // is accepted with a warning but makes no more room.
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
    // sent does not count the last packet, and held lacks the frame that was returned, so both are
    // one less than the number of packets. Draining goes past 30 held frames, as only sending
    // checks the limit.
    EXPECT_EQ(held.size(), sent);
    EXPECT_TRUE(std::is_sorted(held.begin(), held.end(), [](auto& a, auto& b) { return a.poc < b.poc; }));

    // Frames outlive the decoder.
    decoder.reset();
    for (INTERFACE_QXFRAME& frame : held) {
        // The read is what matters: it touches the last row of a picture whose decoder is gone.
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
        // Leaves the decoder within a sequence; with four threads some pictures may still be in
        // flight. If the reset left one behind, its stamp would come out ahead of the others.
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
    // The next unit predicts from the missing picture and fails; those after it are refused up to
    // the refresh, which moves from index 20 to 19.
    units.erase(units.begin() + 5);
    // The parameter sets need not come again, and other units may come first.
    const BYTES delimiter = {0, 0, 0, 1, 0x46, 1, 0x50}, idr_slice = {0, 0, 1, 0x28};
    BYTES& refresh = units[19];
    const auto slice = std::search(refresh.begin(), refresh.end(), idr_slice.begin(), idr_slice.end());
    ASSERT_NE(slice, refresh.end());
    // Without its parameter sets the unit counts as an entry point by its slice type alone, and
    // the delimiter makes sure that the search looks past the first unit.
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
        // 10 to 16 are the leading pictures of 9 and are skipped, for they refer to what came
        // before it. Those of 25 stay, because decoding ran through without a break.
        std::vector<int64_t> expected = {9};
        for (int64_t i = 17; i < std::ssize(units); ++i) expected.push_back(i);
        EXPECT_EQ(std::vector<int64_t>(resumed, stamps.end()), expected);
    }
}

TEST(Decoder, ShowsNothingThatPredictsFromADamagedPicture) {
    std::vector<BYTES> units = read_access_units("b02_hier_b");
    units.resize(9);
    units[1].resize(units[1].size() / 2);  // the last one to be shown; the seven after it depend on it
    // The failure of unit 1 starts the resync as soon as it is collected, though its picture is
    // due last. The units after it hold no entry point and are refused.
    EXPECT_EQ(decode_all(create(1, 1).get(), units), std::vector<int64_t>{0});
}

TEST(Decoder, SkipsLeadingPicturesAfterAResetInMidSequence) {
    const std::vector<BYTES> units = read_access_units("b02_hier_b");
    const DECODER decoder = create(1);
    INTERFACE_QXFRAME frame = {};
    ASSERT_EQ(decode(decoder.get(), units[0], &frame), HEVRIX_OK);
    Hevrix_dec_flush(decoder.get(), 1);
    constexpr size_t kRandomAccess = 9;
    // Units 7 and 8 have nothing to refer to and fail. From 9 on, the leading pictures 10 to 16
    // are skipped, and skipping is not an error.
    for (size_t i = kRandomAccess - 2; i < units.size(); ++i)
        EXPECT_EQ(decode(decoder.get(), units[i], &frame), i < kRandomAccess ? HEVRIX_FAILED : HEVRIX_OK)
            << i;
}

TEST(Decoder, DrainsPastFailedPictures) {
    std::vector<BYTES> units = read_access_units("b02_hier_b");
    BYTES& damaged = units[units.size() - 4];
    damaged.resize(damaged.size() / 2);
    // With eight threads the damaged unit, fourth from the end, may still be in flight when
    // draining begins. Only its own picture may be missing, not those due after it.
    for (const int threads : {1, 8})
        EXPECT_EQ(decode_all(create(threads).get(), units).size(), units.size() - 1) << threads;
}

TEST(Decoder, DropsOnlyPicturesThatNoOtherNeeds) {
    const std::vector<BYTES> units = read_access_units("b02_hier_b");
    // Of 33 pictures, the 16 with odd order counts serve as no reference: 33 - 16 = 17. A rate of
    // 0.25 applies to all pictures, not just to those 16: 33 / 4 gives 8 dropped and 25 kept.
    const struct {
        int drop_frame;
        float drop_rate;
        size_t kept;
    } cases[] = {{0, 0, 33}, {1, 0, 17}, {0, 1, 17}, {0, 0.25, 25}};
    for (const auto& c : cases) {
        INTERFACE_HEVRIX_QXPACKET model = {};
        model.drop_frame = c.drop_frame;
        model.drop_rate = c.drop_rate;
        EXPECT_EQ(decode_all(create(1).get(), units, model).size(), c.kept)
            << c.drop_frame << " " << c.drop_rate;
    }
}

TEST(Decoder, TakesShortcutsOnlyInPicturesThatNoOtherNeeds) {
    const std::vector<BYTES> units = read_access_units("b02_hier_b");  // those of odd order counts
    const auto decode_with = [&](int shortcuts) {
        INTERFACE_HEVRIX_QXPACKET model = {};
        model.timestamp3 = shortcuts;
        std::vector<std::string> pictures;
        for_each_picture(create(1).get(), units, model, [&](const INTERFACE_QXFRAME& frame) {
            pack_planes(frame, &pictures.emplace_back());
        });
        return pictures;
    };
    const std::vector<std::string> exact = decode_with(0);
    const struct {
        int shortcuts;
        bool changes_luma;
    } cases[] = {
        {HEVRIX_SKIP_LUMA_INTERPOLATION, true},
        {HEVRIX_SKIP_LUMA_DEBLOCKING, true},
        {HEVRIX_SKIP_CHROMA_INTERPOLATION | HEVRIX_SKIP_CHROMA_DEBLOCKING | HEVRIX_SKIP_CHROMA_SAO, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.shortcuts);
        const std::vector<std::string> quick = decode_with(c.shortcuts);
        ASSERT_EQ(quick.size(), exact.size());
        bool luma_changed = false, chroma_changed = false;
        for (size_t poc = 0; poc < exact.size(); ++poc) {
            // Pictures come in output order, so the index is the order count; even ones must not
            // differ by a single sample.
            EXPECT_TRUE(poc % 2 == 1 || quick[poc] == exact[poc]) << poc;
            // In 4:2:0, luma takes width * height out of 1.5 * width * height samples, hence two
            // thirds.
            const size_t luma_size = exact[poc].size() * 2 / 3;
            luma_changed |= quick[poc].substr(0, luma_size) != exact[poc].substr(0, luma_size);
            chroma_changed |= quick[poc].substr(luma_size) != exact[poc].substr(luma_size);
        }
        EXPECT_EQ(luma_changed, c.changes_luma);
        EXPECT_EQ(chroma_changed, !c.changes_luma);
    }
}

TEST(Decoder, KeepsAPictureWhenTheNextOneLosesItsFirstSlice) {
    std::vector<BYTES> units = read_access_units("d03_live");  // two slices per picture
    const std::vector<uint8_t> slice_start = {0, 0, 1, 0x02, 1};
    const auto find_slice = [&](auto from) {
        return std::search(from, units[7].end(), slice_start.begin(), slice_start.end());
    };
    // Searching on from one byte past the first match finds the second slice, not the first again.
    const auto second_slice = find_slice(find_slice(units[7].begin()) + 1);
    ASSERT_NE(second_slice, units[7].end());
    // As a splitter would cut it: without a first slice nothing marks a new picture, so the
    // leftover slice ends up in the packet before. Picture 6 must still come out.
    units[6].insert(units[6].end(), second_slice, units[7].end());
    units.resize(7);
    for (const int threads : {1, 4}) EXPECT_EQ(decode_all(create(threads).get(), units).size(), 7u);
}

TEST(Decoder, TakesOtherUnitsBetweenTheSlicesOfAPicture) {
    const BYTES stream = read_stream("d05_largest_chroma_qp");  // begins with its parameter sets
    BYTES sets, changed_sets;
    // Puts the units before each picture's second slice, and the parameter sets before its first.
    const auto insert = [&](const BYTES& between) {
        BYTES edited;
        NAL_SPLITTER splitter(stream);
        while (const auto unit = splitter.next()) {
            // The unit type is in the upper bits of the first byte: 0x02 >> 1 is 1, a slice, while
            // 0x44 >> 1 is 34, a picture parameter set. Byte 2 follows the two-byte header, and
            // its top bit marks a picture's first slice.
            const bool is_slice = (*unit)[0] >> 1 <= 21, is_first = (*unit)[2] >> 7;
            const BYTES& inserted = !is_slice ? BYTES() : is_first ? sets : between;
            edited.insert(edited.end(), inserted.begin(), inserted.end());
            edited.insert(edited.end(), {0, 0, 1});
            edited.insert(edited.end(), unit->begin(), unit->end());
        }
        return edited;
    };
    const auto decode_pictures = [](const BYTES& whole) {
        std::vector<std::string> pictures;
        for_each_picture(create(3).get(), split_access_units(whole), {}, [&](const INTERFACE_QXFRAME& frame) {
            pack_planes(frame, &pictures.emplace_back());
        });
        return pictures;
    };
    const std::vector<std::string> expected = decode_pictures(stream);
    ASSERT_EQ(expected.size(), 25);

    const BYTES pps_start = {0, 0, 1, 0x44, 1}, idr_slice_start = {0, 0, 1, 0x28, 1};
    const auto find = [&](const BYTES& start) { return std::ranges::search(stream, start).begin(); };
    sets.assign(stream.begin(), find(idr_slice_start));
    changed_sets = sets;
    // The changed set has the same id but another flag, so using it within the picture would alter
    // the samples. The original sets come again before the next picture.
    changed_sets[find(pps_start) - stream.begin() + pps_start.size()] ^= 1;  // sign_data_hiding_enabled_flag
    const struct {
        const char* name;
        BYTES units;
    } cases[] = {
        {"the parameter sets again", sets},         {"other ones with the same ids", changed_sets},
        {"a delimiter", {0, 0, 1, 0x46, 1, 0x50}},  {"a message", {0, 0, 1, 0x4E, 1, 5, 1, 7, 0x80}},
        {"an end of sequence", {0, 0, 1, 0x48, 1}}, {"a slice of another layer", {0, 0, 1, 0x02, 9, 0x80, 7}},
    };
    for (const auto& c : cases) EXPECT_TRUE(decode_pictures(insert(c.units)) == expected) << c.name;
}

// Pictures come out one per packet, later than the standard's buffer would output them. A sequence that
// discards what waits must not discard those.
TEST(Decoder, DiscardsOnlyWhatABufferWouldStillHold) {
    const std::vector<BYTES> units = read_access_units("b02_hier_b");  // order counts 0, 8, 4, 2, 1, ...
    BYTES discarding = units[0];
    const BYTES idr_slice = {0, 0, 1, 0x26, 1};
    const auto slice = std::search(discarding.begin(), discarding.end(), idr_slice.begin(), idr_slice.end());
    ASSERT_NE(slice, discarding.end());
    // Five bytes of start code and unit header come first. The next byte begins with the
    // first-slice bit, 0x80, and then this flag, 0x40.
    slice[5] |= 0x40;  // no_output_of_prior_pics_flag

    std::vector<BYTES> stream(units.begin(), units.begin() + 5);
    stream.insert(stream.end(), units.begin(), units.begin() + 5);
    stream.push_back(discarding);
    // Stamps in output order: units 0 to 4 have order counts 0, 8, 4, 2, 1 and so come out as 0,
    // 4, 3, 2, 1. In the second run 5 and 9 had already left a buffer that lets three wait; 6, 7
    // and 8 had not and are discarded. 10 is the discarding picture itself.
    EXPECT_EQ(decode_all(create(1).get(), stream), (std::vector<int64_t>{0, 4, 3, 2, 1, 5, 9, 10}));
}

TEST(Decoder, GathersStatisticsInPlaceOfPictures) {
    const DECODER decoder = create_silent({.frame_threads = 3, .frame_statistics = 1});
    int pictures = 0;
    for_each_picture(decoder.get(), read_access_units("b02_hier_b"), {}, [&](const INTERFACE_QXFRAME& frame) {
        ++pictures;
        SCOPED_TRACE(frame.poc);
        const PICTURE_STATISTICS* s = frame.statistics;
        ASSERT_TRUE(s);
        EXPECT_EQ(s->poc, frame.poc);
        EXPECT_EQ(s->width, 416);
        // Order counts 8 and 24 come before any later picture in decoding order, so they predict
        // only from earlier ones; 0, 16 and 32 are the intra pictures.
        EXPECT_EQ(s->is_low_delay, frame.poc % 16 == 8);  // between the intra pictures
        EXPECT_NEAR(s->intra_area + s->inter_area, 1, 1e-3);
        EXPECT_EQ(s->inter_area == 0, frame.slice_type == 2);
        EXPECT_EQ(s->cu_bits, s->intra_cu_bits + s->inter_cu_bits + s->skip_cu_bits);
        // Nearly all of a packet is coding units; parameter sets and filter parameters are the rest.
        EXPECT_GT(s->cu_bits, 0);
        EXPECT_LT(s->cu_bits, frame.packet_size * 8);
    });
    // Catches frames that do not arrive, as the checks above run only inside the callback.
    EXPECT_EQ(pictures, 33);
}

}  // namespace
