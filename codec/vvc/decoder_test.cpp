// The decoder as its callers see it: keys, output order, failures, dropping, the life of frames.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <numeric>
#include <thread>

#include "codec/common/bit_reader.h"
#include "codec/common/byte_stream.h"
#include "codec/vvc/api/log.h"
#include "codec/vvc/syntax/nal.h"
#include "codec/vvc/test_support.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr char kLowDelay[] = "102_b_lowdelay";             // 9 pictures in output order
constexpr char kHierarchy[] = "104_b_random_access";       // 17 pictures in groups of 8
constexpr char kSomeUnused[] = "237_poc_wrap";             // 67 pictures, of which 4 are no references
constexpr char kManySlices[] = "201_tiles_raster_slices";  // 9 pictures of 3 slices

using packet_list = std::vector<byte_string>;

packet_list packets_of(const std::string& name) {
    const byte_string stream = read_test_file(name + ".vvc");
    packet_list packets;
    // Copies each unit, because the spans point into a stream that ends with this function.
    for (const auto unit : vvrix_access_units(stream)) packets.emplace_back(unit.begin(), unit.end());
    return packets;
}

using unit_edit = std::function<void(byte_string* unit, int index)>;

// Calls edit on each of a packet's NAL units of some types, with its number among them. An emptied one is
// left out.
byte_string edit_units(const byte_string& packet, bool (*is_chosen)(int type), const unit_edit& edit) {
    std::vector<std::span<const uint8_t>> units;
    vvrix_split_nal_units(packet, &units);
    byte_string edited;
    int index = 0;
    for (const auto span : units) {
        byte_string unit(span.begin(), span.end());
        // The number counts chosen units alone, so that a test can name the third slice whatever
        // stands between. The type is read before the edit, which may change or empty the unit.
        if (is_chosen(vvrix_nal_header(unit.data()).type)) edit(&unit, index++);
        // Start codes are written anew with three bytes, whatever length they had before.
        if (!unit.empty()) edited.insert(edited.end(), {0, 0, 1});
        edited.insert(edited.end(), unit.begin(), unit.end());
    }
    return edited;
}

byte_string edit_slices(const byte_string& packet, const unit_edit& edit) {
    return edit_units(packet, vvrix_nal_is_slice, edit);
}

bool is_pps(int type) { return type == VVRIX_NAL_PPS; }

byte_string only_pps(const byte_string& packet) {
    // Empties all other units, which edit_units then leaves out.
    return edit_units(
        packet, [](int type) { return !is_pps(type); }, [](byte_string* unit, int) { unit->clear(); });
}

byte_string joined(byte_string first, const byte_string& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Copies a NAL unit bit by bit, so that elements can be replaced on the way.
class unit_rewriter {
public:
    // Unescapes the whole unit, header included, so that bit positions count from its first byte.
    explicit unit_rewriter(const byte_string& unit)
        : mPlain(unit.size()),
          mReader(mPlain.data(), unescape_payload(unit.data(), std::ssize(unit), mPlain.data(), &mEscapes)) {}

    void copy(int64_t count) {
        while (count-- > 0) mBits.push_back(mReader.flag());
    }
    void copy_ue() { add_ue(mReader.ue()); }
    void replace_flag(bool value) {
        mReader.flag();
        mBits.push_back(value);
    }
    // The new code may differ in length from the old one. What follows then shifts, which is why
    // the copy is made bit by bit.
    void replace_ue(uint32_t value) {
        mReader.ue();
        add_ue(value);
    }
    void add_ue(uint32_t value) {
        // The Exp-Golomb code is value + 1 with one zero less in front than it has bits. For 4
        // that is 5, three bits wide, so i runs from 4 down to 0 and gives 00101. 64 bits keep the
        // sum from overflowing at the largest value.
        const uint64_t code = uint64_t{value} + 1;
        for (int i = 2 * std::bit_width(code) - 2; i >= 0; --i) mBits.push_back(code >> i & 1);
    }

    // With the rest as it was, aligned and escaped anew.
    byte_string finish() {
        // The zeros after the stop bit are then removed, because replaced elements may have moved
        // that bit to another place within its byte.
        copy(mReader.bits_left());
        while (!mBits.back()) mBits.pop_back();
        // Pads to whole bytes again: 20 bits become (20 + 7) / 8 * 8 = 24.
        mBits.resize((mBits.size() + 7) / 8 * 8);
        byte_string unit;
        for (auto at = mBits.begin(); at != mBits.end(); at += 8) {
            const int byte = std::accumulate(at, at + 8, 0, [](int sum, bool bit) { return 2 * sum + bit; });
            // After two zero bytes a byte of 0 to 3 gets a 3 in front, so that 0 0 1 becomes 0 0 3
            // 1 and cannot pass for a start code. The size test keeps the two header bytes out of
            // the pattern.
            if (unit.size() >= 4 && byte <= 3 && unit.back() == 0 && unit.end()[-2] == 0) unit.push_back(3);
            unit.push_back(static_cast<uint8_t>(byte));
        }
        return unit;
    }

private:
    // The order of these members matters: the reader's initialiser writes into mPlain and
    // mEscapes, so both must exist before it.
    byte_string mPlain;
    std::vector<int> mEscapes;
    RBSP_READER mReader;
    std::vector<bool> mBits;
};

// After the 16 bits of the unit's header come elements of fixed length, so this number fits any
// PPS, while the one for the SPS was counted in one stream.
constexpr int kPpsBitsBeforeSize = 16 + 11;
constexpr int kSpsBitsBeforeSize = 16 + 59;  // in kHierarchy

void set_size(byte_string* unit, int bits_before, uint32_t width, uint32_t height) {
    unit_rewriter rewriter(*unit);
    rewriter.copy(bits_before);
    // Width and height follow each other directly, so no bits are copied between them.
    rewriter.replace_ue(width);
    rewriter.replace_ue(height);
    *unit = rewriter.finish();
}

// In a PPS without windows. The offsets aren't negative.
void add_scaling_window(byte_string* pps, std::array<int, 4> offsets) {
    unit_rewriter rewriter(*pps);
    rewriter.copy(kPpsBitsBeforeSize);
    rewriter.copy_ue();
    rewriter.copy_ue();
    rewriter.copy(1);  // pps_conformance_window_flag
    rewriter.replace_flag(true);
    // A signed offset n above 0 is coded as 2n - 1, so that 1 is written as 1 and 9 as 17.
    for (const int offset : offsets) rewriter.add_ue(offset > 0 ? 2 * offset - 1 : 0);
    *pps = rewriter.finish();
}

byte_string cut_short(const byte_string& packet) {
    // Takes the last three bytes off every slice. The header at the front stays, so the loss is in
    // the slice data.
    return edit_slices(packet, [](byte_string* unit, int) { unit->erase(unit->end() - 3, unit->end()); });
}

std::vector<int> sequence(int count) {
    std::vector<int> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
}

// A decoder with a record of what its synchronous calls gave.
struct session {
    explicit session(vvrix_settings settings = {}) : decoder(vvrix_make_decoder(settings)) {}

    int64_t value(const char* key, int plane = 0) const {
        return vvrixdec_get_frame_integer_info(frame.get(), key, plane);
    }

    int decode(std::span<const uint8_t> data) {
        // The packet's number serves as its time stamp, so that a frame tells which packet it came
        // from.
        vvrix_fill_packet(packet.get(), data, sent);
        // An empty packet asks for waiting pictures and takes no number.
        sent += !data.empty();
        const int result = vvrixdec_decode(decoder.get(), packet.get(), frame.get());
        // Counts every result but OK, whether or not a picture comes with it.
        failures += result != VVRIXDEC_OK;
        if (value("got_frame")) {
            pocs.push_back(static_cast<int>(value("poc")));
            // The digest is taken at once, since the next call reuses the same frame record.
            md5s.push_back(md5_of(frame.get()));
        }
        return result;
    }
    session& feed(const packet_list& packets) {
        for (const byte_string& data : packets) decode(data);
        return *this;
    }
    session& drain() {
        // Goes on after a failure, as good pictures may wait behind a faulty one. It ends at the
        // first call that succeeds without a picture.
        while (decode({}) != VVRIXDEC_OK || value("got_frame")) {
        }
        return *this;
    }

    // Stands before the decoder, so that it also records what creation logs and is still there
    // when the decoder is destroyed.
    log_capture log{VVRIX_LOG_INFO};
    vvrix_handle_ptr decoder;
    const vvrix_packet_ptr packet{vvrixdec_alloc_packet()};
    const vvrix_frame_ptr frame{vvrixdec_alloc_frame()};
    int sent = 0, failures = 0;
    std::vector<int> pocs;
    std::vector<std::string> md5s;
};

// The output with default settings is the measure for the other ways of decoding the same packets.
std::vector<std::string> md5s_of(const packet_list& packets) { return session().feed(packets).drain().md5s; }

TEST(VvcRecords, CreationBringsParametersIntoRange) {
    // Each text has to appear as one piece in the printout, so it lists neighbouring parameters in
    // printed order. The cases cover both ends of the range, 0 threads becoming 1 and 40 becoming
    // 32, and settings that change others, such as only_first_frame.
    const struct {
        vvrix_settings given;
        const char* printed;
    } cases[] = {
        {{{"threads", 4}}, "max_parallel_frames 8, max_threads 4, threads 4, parallel_frames 8, wpp_mode 2"},
        {{{"threads", 0}, {"max_threads", 0}},
         "max_parallel_frames 1, max_threads 1, threads 1, parallel_frames 1"},
        {{{"threads", 40}, {"max_threads", 64}, {"parallel_frames", 12}},
         "max_threads 32, threads 32, parallel_frames 8"},
        {{{"wpp_mode", 4}}, "wpp_mode 0"},
        {{{"advanced_simd", 7}, {"hardware_buffer", 1}}, "advanced_simd 1, hardware_buffer 0"},
        {{{"threads", 2}, {"only_first_frame", 1}, {"thread_reduce", 5}},
         "parallel_frames 1, wpp_mode 2, output_method 1, md5_check 0, thread_reduce 1, fpp_less_sync 1"},
        {{{"thread_reduce", 1}}, "thread_reduce 0"},
    };
    for (const auto& c : cases) {
        log_capture log(VVRIX_LOG_INFO);
        const vvrix_param_ptr param = vvrix_make_param(c.given);
        // Creation corrects the record it is given, which is why param is printed only afterwards.
        EXPECT_TRUE(vvrix_handle_ptr(vvrixdec_create(param.get())));
        vvrixdec_print_param(param.get());
        EXPECT_THAT(log.text(), HasSubstr(c.printed));
    }
}

TEST(VvcRecords, TakeOnlyExactKeysAndPlanes) {
    const vvrix_param_ptr param = vvrix_make_param({});
    // Near misses: a key cut short, one with a trailing blank, an empty one and none at all.
    for (const char* key : {"thread", "threads ", "", static_cast<const char*>(nullptr)})
        EXPECT_EQ(vvrixdec_set_param_integer_info(param.get(), key, 2), -1);
    EXPECT_EQ(vvrixdec_set_param_integer_info(nullptr, "threads", 2), -1);

    session s;
    EXPECT_EQ(s.value("color_space"), 2);
    // A value beyond 32 bits shows that opt reaches the frame without being narrowed.
    vvrixdec_set_packet_integer_info(s.packet.get(), "opt", int64_t{1} << 40);
    s.feed(packets_of("210_odd_size_window")).drain();
    // Width is reported as 206 even for plane 2, while the stride of plane 1 is the chroma width,
    // 103. Plane 3 does not exist and gives 0.
    EXPECT_THAT((std::vector{s.value("width", 2), s.value("width", 3), s.value("height"),
                             s.value("stride", 1), s.value("opt"), s.value("pix_fmt")}),
                ElementsAre(206, 0, 118, 103, int64_t{1} << 40, 1));
    EXPECT_EQ(vvrixdec_get_frame_pointer_info(s.frame.get(), "data", -1), nullptr);
}

TEST(VvcLog, NamesTagAndLevelAndKeepsToTheThreshold) {
    log_capture log(VVRIX_LOG_WARNING);
    vvrix_log("ref", 20, "%d\n", 7);
    vvrix_log("ref", VVRIX_LOG_INFO, "dropped\n");
    // The text is padded to 2000 characters and cut to 1023, so that blanks remain and the word at
    // its end is lost. Without a tag there is no prefix either.
    vvrix_log(nullptr, VVRIX_LOG_ERROR, "%2000s", "cut");
    EXPECT_EQ(log.text(), "ref  [warning]: 7\n" + std::string(1023, ' '));
}

TEST(VvcAccessUnits, EndWhereTheNextPictureBegins) {
    // The low bits are NAL unit types. kWithHeader lies above them and marks a slice that has the
    // picture header inside.
    enum {
        kTrail = 0,
        kWithHeader = 0x100,
        kSps = 15,
        kAps = 17,
        kSuffixAps = 18,
        kPh = 19,
        kAud = 20,
        kEos = 21
    };
    // first counts the units ahead of the access unit and count those in it. In the second case
    // the delimiter is passed over, and a picture header with two slices makes 3 units, up to the
    // next picture header. Two delimiters alone leave nothing: both are passed over and the length
    // is 0.
    const struct {
        std::vector<int> units;
        int first, count;
    } cases[] = {
        {{kSps, kWithHeader, kWithHeader}, 0, 2},
        {{kAud, kPh, kTrail, kTrail, kPh, kTrail}, 1, 3},
        {{kPh, kTrail, kAps, kTrail, kAps, kPh, kTrail}, 0, 4},
        {{kWithHeader, kSuffixAps, kAps, kWithHeader}, 0, 2},
        {{kWithHeader, kEos, kSps}, 0, 1},
        {{kEos, kSps, kWithHeader}, 0, 1},
        {{kAud, kAud}, 2, 0},
    };
    for (const auto& c : cases) {
        constexpr int kUnitSize = 6;
        byte_string stream;
        // Six bytes a unit: start code, two header bytes and one of payload, whose top bit tells
        // whether the picture header is inside. Narrowing to a byte drops kWithHeader: 0x100 << 3
        // | 1 leaves 1.
        for (const int unit : c.units)
            stream.insert(stream.end(),
                          {0, 0, 1, 0, uint8_t(unit << 3 | 1), uint8_t(unit & kWithHeader ? 0xC0 : 0x40)});
        int length = -1;
        EXPECT_EQ(vvrix_get_next_access_unit(stream.data(), std::ssize(stream), &length),
                  kUnitSize * c.first);
        EXPECT_EQ(length, kUnitSize * c.count) << testing::PrintToString(c.units);
    }
}

TEST(VvcNalUnits, ThoseOfOtherLayersAndOfFutureEditionsAreSkipped) {
    const packet_list packets = packets_of(kLowDelay);
    const std::vector<std::string> expected = md5s_of(packets);
    // The first byte of a unit has the forbidden bit at 0x80, the reserved bit at 0x40 and the
    // layer in the low six. 0x38 is layer 56, one above the last that is taken.
    const struct {
        const char* name;
        uint8_t first_byte;
        int failures;
    } cases[] = {{"layer 1", 0x01, 0},
                 {"reserved layer", 0x38, 0},
                 {"reserved bit", 0x40, 0},
                 {"forbidden bit", 0x80, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        packet_list changed = packets;
        // An altered copy of the second packet goes in behind the original. If its slices were
        // decoded, an extra picture would come out and the digests would differ.
        changed.insert(changed.begin() + 2, edit_slices(packets[1], [&](byte_string* unit, int) {
                           unit->front() = c.first_byte;
                       }));
        session s;
        EXPECT_EQ(s.feed(changed).drain().md5s, expected);
        EXPECT_EQ(s.failures, c.failures);
    }
}

TEST(VvcNalUnits, APacketWithoutAStartCodeIsOneUnit) {
    const byte_string stream = read_test_file(std::string(kLowDelay) + ".vvc");
    std::vector<std::span<const uint8_t>> units;
    vvrix_split_nal_units(stream, &units);
    session s;
    // Each call gets one bare unit, so that parameter sets and slices arrive in separate packets
    // and the sets must last between calls.
    for (const auto unit : units) EXPECT_EQ(s.decode(unit), VVRIXDEC_OK);
    EXPECT_EQ(s.drain().md5s, md5s_of(packets_of(kLowDelay)));
}

TEST(VvcNalUnits, OthersMayStandBetweenTheSlicesOfAPicture) {
    const packet_list packets = packets_of(kManySlices);
    const std::vector<std::string> expected = md5s_of(packets);
    const auto is_no_set = [](int type) { return type != VVRIX_NAL_SPS && type != VVRIX_NAL_PPS; };
    // The parameter sets of the first packet, without its slices.
    const byte_string sets = edit_units(packets[0], is_no_set, [](byte_string* unit, int) { unit->clear(); });
    const struct {
        const char* name;
        byte_string units;
    } cases[] = {
        {"the parameter sets again", sets},
        {"a set with the same id and another picture size",
         edit_units(sets, is_pps,
                    [](byte_string* unit, int) { set_size(unit, kPpsBitsBeforeSize, 408, 240); })},
        {"a message", {0, 0, 1, 0, VVRIX_NAL_SUFFIX_SEI << 3 | 1, 5, 1, 7, 0x80}},
        {"an end of sequence", {0, 0, 1, 0, VVRIX_NAL_EOS << 3 | 1}},
        {"a slice of another layer", {0, 0, 1, 1, 1, 0x80, 7}},
    };
    for (const auto& c : cases) {
        session s;
        // The right sets lead every packet, because one case leaves a PPS of another size in force
        // at the end of the packet before.
        for (const byte_string& packet : packets)
            s.decode(joined(sets, edit_slices(packet, [&](byte_string* slice, int index) {
                                // Nothing goes in front of the first slice, where a changed PPS
                                // would still apply to the picture.
                                if (index == 0) return;
                                // edit_units puts a start code before whatever the edit leaves.
                                // The inserted units therefore lose their own, and the slice
                                // behind them gets a new one.
                                const byte_string after_start_code(c.units.begin() + 3, c.units.end());
                                *slice = joined(joined(after_start_code, {0, 0, 1}), *slice);
                            })));
        EXPECT_EQ(s.drain().md5s, expected) << c.name << s.log.text();
        EXPECT_EQ(s.failures, 0) << c.name;
    }
}

TEST(VvcParameterSets, APpsNeedsItsSpsFirst) {
    const packet_list packets = packets_of(kLowDelay);
    session s;
    EXPECT_EQ(s.decode(only_pps(packets[0])), VVRIXDEC_ERROR);
    EXPECT_THAT(s.log.text(), HasSubstr("no correct SPS"));
    // The refused set does no lasting harm: the same decoder then takes the whole stream.
    EXPECT_EQ(s.feed(packets).drain().pocs, sequence(9));
}

TEST(VvcParameterSets, TheScalingWindowMayBeRestatedButNotChanged) {
    const packet_list packets = packets_of("210_odd_size_window");
    // The offsets 0, 1, 0, 1 repeat the conformance window of this stream, which is in force when
    // no scaling window is given. The other two are real changes.
    const struct {
        std::array<int, 4> offsets;
        bool is_conformance_window;
    } cases[] = {{{0, 1, 0, 1}, true}, {{0, 0, 0, 0}, false}, {{0, 9, 0, 1}, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.offsets));
        const byte_string pps = edit_units(only_pps(packets[0]), is_pps, [&](byte_string* unit, int) {
            add_scaling_window(unit, c.offsets);
        });
        session s;
        s.decode(packets[0]);
        // The second packet has no key picture, so the decoder must refuse a changed window there
        // but accept a restated one.
        EXPECT_EQ(s.decode(joined(pps, packets[1])) == VVRIXDEC_OK, c.is_conformance_window);
        EXPECT_NE(s.log.text().find("parameters change") != std::string::npos, c.is_conformance_window);
    }
}

TEST(VvcOutput, EveryMethodButTheImmediateOneKeepsTheOrder) {
    for (const char* name : {kHierarchy, "214_idr_with_leading", "216_end_of_sequence_cra"}) {
        const packet_list packets = packets_of(name);
        const std::vector<std::string> expected = md5s_of(packets);
        // Three threads must give the same order as the session with default settings that made
        // the expected digests.
        for (const int method : {0, 2, 5})
            EXPECT_EQ(session({{"output_method", method}, {"threads", 3}}).feed(packets).drain().md5s,
                      expected)
                << name << method;
        session immediate({{"output_method", 3}});
        // Counted without draining: with the immediate method no picture may still wait when the
        // last packet is in. The order may differ, so only the number is compared.
        EXPECT_EQ(immediate.feed(packets).md5s.size(), expected.size()) << name;
    }
}

TEST(VvcOutput, ACraPictureThatBeginsASequenceWaitsForNone) {
    const packet_list packets = packets_of("215_cra_start");  // 7 pictures lead it
    const packet_list decodable = [&] {
        packet_list relabelled;
        for (const byte_string& packet : packets)
            relabelled.push_back(edit_slices(packet, [](byte_string* unit, int) {
                // The type is in the upper five bits of the second header byte. The lower three
                // hold the temporal layer and stay.
                if (vvrix_nal_header(unit->data()).type == VVRIX_NAL_RASL)
                    (*unit)[1] = VVRIX_NAL_RADL << 3 | ((*unit)[1] & 7);
            }));
        return relabelled;
    }();
    // As RASL the leading pictures are skipped. As RADL they are decoded, but they come before the
    // CRA picture, which is already out, and showing them would break the order.
    for (const packet_list& stream : {packets, decodable}) {
        session s;
        s.decode(stream[0]);
        // The CRA picture comes with its own packet, though pictures that lead it follow in the
        // stream.
        ASSERT_EQ(s.pocs.size(), 1);
        s.feed({stream.begin() + 1, stream.end()}).drain();
        EXPECT_TRUE(std::ranges::is_sorted(s.pocs)) << testing::PrintToString(s.pocs);
    }
}

TEST(VvcOutput, WaitingForEachFrameTakesTheLagOfThreadsAway) {
    for (const int wait_frame : {1, 2}) {
        session s({{"threads", 4}});
        vvrixdec_set_packet_integer_info(s.packet.get(), "wait_frame", wait_frame);
        // Nothing is drained here: with four threads each picture must already have come during
        // the feed.
        EXPECT_EQ(s.feed(packets_of(kLowDelay)).pocs, sequence(9));
        EXPECT_EQ(s.value("pts"), 8);
    }
}

TEST(VvcOutput, OnlyFirstFrameShowsAtOnceAndLetsAllButKeyFramesBeDropped) {
    const packet_list packets = packets_of(kHierarchy);
    session s({{"only_first_frame", 1}, {"threads", 4}, {"output_method", 0}});
    // The pictures come in decoding order, which shows that only_first_frame overrides the output
    // method asked for.
    EXPECT_THAT(s.feed({packets.begin(), packets.begin() + 3}).pocs, ElementsAre(0, 8, 4));
    vvrixdec_set_packet_integer_info(s.packet.get(), "drop_frame", 1);
    // The first three are from the earlier feed. From the whole stream just the key pictures 0 and
    // 16 remain, although most of the others serve as references.
    EXPECT_THAT(s.feed(packets).drain().pocs, ElementsAre(0, 8, 4, 0, 16));
    EXPECT_EQ(s.failures, 0);
}

TEST(VvcOutput, AKeyFrameCanDiscardThePicturesThatStillWait) {
    packet_list packets = packets_of(kHierarchy);
    // Picture 8 is decoded second but comes after 1 to 7 in output order, so it is still waiting
    // when the next key picture arrives.
    packets.resize(2);  // the second picture waits for those before it in output order
    const byte_string discarding = edit_slices(packets[0], [](byte_string* unit, int) {
        // 31 bits lie before the flag, so it is bit 31 % 8 = 7 of byte 31 / 8 = 3, the lowest one,
        // with mask 0x80 >> 7 = 1.
        constexpr int kBitsBeforeFlag = 16 + 15;  // the unit's header and this stream's picture header
        (*unit)[kBitsBeforeFlag / 8] |= 0x80 >> kBitsBeforeFlag % 8;  // sh_no_output_of_prior_pics_flag
    });
    // Without the flag pictures 0, 8 and 0 come out; with it the waiting 8 is lost.
    EXPECT_EQ(session().feed(packets).feed({packets[0]}).drain().pocs.size(), 3);
    EXPECT_THAT(session().feed(packets).feed({discarding}).drain().pocs, ElementsAre(0, 0));
}

TEST(VvcOutput, TimeIsMeasuredOnlyOnRequest) {
    const packet_list packets = packets_of("401_1920x1080_wpp");
    for (const bool is_asked : {false, true}) {
        session s({{"output_time", is_asked}});
        EXPECT_EQ(s.feed({packets[0]}).drain().value("time") > 0, is_asked);
    }
}

TEST(VvcOutput, StatusCountsThePicturesThatFollow) {
    session s({{"output_method", 0}});
    // Before the first packet there is nothing to report, and the call says so.
    EXPECT_EQ(vvrixdec_dump_video_info(s.decoder.get(), s.frame.get()), VVRIXDEC_ERROR);
    s.feed(packets_of(kHierarchy));
    // A separate record takes the answers, so that the session's own frame stays as it is.
    const vvrix_frame_ptr status(vvrixdec_alloc_frame());
    EXPECT_EQ(vvrixdec_dump_video_info(s.decoder.get(), status.get()), VVRIXDEC_OK);
    EXPECT_EQ(vvrixdec_dump_decoding_status(s.decoder.get(), status.get()), VVRIXDEC_OK);
    EXPECT_EQ(vvrixdec_get_frame_integer_info(status.get(), "width", 0), 208);
    // The feed does not drain, so the pictures not delivered yet are the 17 of the stream less
    // those in pocs.
    for (const char* key : {"decodable_frame_num", "finished_frame_num"})
        EXPECT_EQ(vvrixdec_get_frame_integer_info(status.get(), key, 0), 17 - std::ssize(s.pocs));
}

TEST(VvcDropping, SkipsOnlyWhatNothingNeeds) {
    const packet_list packets = packets_of(kSomeUnused);
    const std::vector<std::string> all = md5s_of(packets);
    const auto count_kept = [&](int drop_frame, double drop_rate) {
        session s;
        vvrixdec_set_packet_integer_info(s.packet.get(), "drop_frame", drop_frame);
        vvrixdec_set_packet_float_info(s.packet.get(), "drop_rate", drop_rate);
        // The pictures that remain must be exact, which shows that no dropped one was needed as a
        // reference.
        EXPECT_THAT(s.feed(packets).drain().md5s, testing::IsSubsetOf(all));
        EXPECT_EQ(s.failures, 0);
        return s.md5s.size();
    };
    // Of 67 pictures the 4 that are no references go. A rate of 1 gives the same, because the
    // dropped share is below 1 as soon as one picture has been kept.
    EXPECT_EQ(count_kept(1, 0), 63);
    EXPECT_EQ(count_kept(0, 1), 63);
    // The first drop needs 33 kept pictures, as 1/34 is below 0.03 and 1/33 is not. The second
    // needs 65, as 2/67 is below it, which only the end of the stream can reach.
    EXPECT_THAT(count_kept(0, 0.03), testing::AnyOf(65, 66));
}

TEST(VvcDropping, ShortcutsChangeOnlyPicturesThatNothingNeeds) {
    const packet_list packets = packets_of(kSomeUnused);
    const std::vector<std::string> exact = md5s_of(packets);
    for (const int simp : {3 << 3, 6 << 3, 3 << 12}) {
        session s;
        vvrixdec_set_packet_integer_info(s.packet.get(), "simp", simp);
        ASSERT_EQ(s.feed(packets).drain().md5s.size(), exact.size());
        int changed = 0;
        for (size_t i = 0; i < exact.size(); ++i) changed += s.md5s[i] != exact[i];
        // Only the 4 pictures that are no references may differ. A fifth would mean that a
        // shortcut had reached a reference.
        EXPECT_LE(changed, 4) << simp;
        // The last value may leave this stream unchanged, so it is exempt from having to show an
        // effect.
        EXPECT_TRUE(changed > 0 || simp >> 12) << simp;
    }
}

TEST(VvcFailures, CostNoOtherPictureAndNoSlot) {
    const packet_list good = packets_of(kLowDelay);
    const std::vector<std::string> expected = md5s_of(good);
    for (const int threads : {1, 4}) {
        packet_list packets = good;
        packets[4] = cut_short(packets[4]);
        session s({{"threads", threads}});
        // Ties each result to the packet that caused it, also with four threads.
        vvrixdec_set_packet_integer_info(s.packet.get(), "wait_frame", 2);
        // Picture 4 alone is missing, and those after it still come in order.
        EXPECT_THAT(s.feed(packets).drain().pocs, ElementsAre(0, 1, 2, 3, 5, 6, 7, 8));
        EXPECT_EQ(s.failures, 1);

        // Forty damaged key pictures in a row would use up the buffer if each kept a slot. The
        // good stream after them must still decode exactly.
        s.feed(packet_list(40, cut_short(good[0]))).feed(good).drain();
        EXPECT_EQ(s.failures, 41);
        EXPECT_EQ(std::vector(s.md5s.end() - 9, s.md5s.end()), expected);
    }
}

TEST(VvcFailures, LeaveNoDelayBehind) {
    const packet_list good = packets_of(kHierarchy);
    for (const int threads : {1, 4}) {
        // As many pictures have come when the last packet is in, less the damaged ones.
        const auto count_missing = [&](const packet_list& packets) {
            session s({{"threads", threads}});
            vvrixdec_set_packet_integer_info(s.packet.get(), "wait_frame", 2);
            // What is left is the number of pictures still held back. Damaged ones must not raise
            // it, so both streams have to give the same.
            return std::ssize(packets) - std::ssize(s.feed(packets).pocs) - s.failures;
        };
        packet_list packets = good;
        for (const int damaged : {3, 4, 6}) packets[damaged] = cut_short(packets[damaged]);
        EXPECT_EQ(count_missing(packets), count_missing(good));
    }
}

TEST(VvcFailures, SlicesMustMakeUpOnePicture) {
    const packet_list packets = packets_of(kManySlices);
    const auto without = [&](int lost) {
        return edit_slices(packets[0], [lost](byte_string* unit, int index) {
            if (index == lost) unit->clear();
        });
    };
    // A lost first or second slice shows at the slice behind it, which does not begin at the tile
    // expected. A lost last one shows only when the packet ends.
    const struct {
        byte_string packet;
        const char* message;
    } cases[] = {
        {without(0), "sh_slice_address invalid"},
        {without(1), "sh_slice_address invalid"},
        {without(2), "lacks its slices"},
        {joined(packets[0], packets[1]), "more than one picture"},
        {packets[1], "The first frame is not I frame."},
        {{0, 0, 1, 0, 0, 1, 0x40, 1}, "nal data is empty"},
    };
    for (const auto& c : cases) {
        session s;
        if (c.packet == packets[1]) {
            s.decode(packets[0]);
            // The flush forgets the picture just decoded, so that decoding can again begin only at
            // a key picture, with the parameter sets still known.
            vvrixdec_flush(s.decoder.get(), 1);
        }
        EXPECT_EQ(s.decode(c.packet), VVRIXDEC_ERROR);
        // No picture may come with the error, even where some slices were good.
        EXPECT_EQ(s.value("got_frame"), 0);
        EXPECT_THAT(s.log.text(), HasSubstr(c.message));
    }
}

TEST(VvcFailures, PictureSizesMustFitTheirSequence) {
    const packet_list packets = packets_of(kLowDelay);
    const std::vector<std::string> expected = md5s_of(packets);
    // is_installed tells whether the set itself is stored. Sizes of 0 or 1 << 30 are refused at
    // once, while 204 and 128 are wrong only beside this SPS, so such a set replaces the good one.
    const struct {
        uint32_t width, height;
        const char* message;
        bool is_installed;
    } cases[] = {
        {0, 120, "pps_pic_width_in_luma_samples invalid: 0", false},
        {208, 1 << 30, "pps_pic_height_in_luma_samples invalid: 1073741824", false},
        {204, 120, "pps_pic_width_in_luma_samples invalid: 204", true},
        {208, 128, "pps_pic_height_in_luma_samples invalid: 128", true},
    };
    for (const auto& c : cases) {
        // The SPS in the packet stays as it is, so the two sets disagree.
        const byte_string changed = edit_units(packets[0], is_pps, [&](byte_string* unit, int) {
            set_size(unit, kPpsBitsBeforeSize, c.width, c.height);
        });
        session s;
        s.decode(packets[0]);
        EXPECT_EQ(s.decode(changed), VVRIXDEC_ERROR);
        EXPECT_THAT(s.log.text(), HasSubstr(c.message));
        // A set that is faulty in itself leaves the one before in force.
        EXPECT_EQ(s.feed({packets.begin() + 1, packets.end()}).md5s == expected, !c.is_installed)
            << c.message;
    }
}

TEST(VvcFailures, PicturesOfTheHighestLevelCostMemoryOnlyAsTheyAreDecoded) {
    const packet_list packets = packets_of(kHierarchy);
    // 25328 * 3160 is 80036480 samples and is taken, 25328 * 3176 is 80441728 and is not. The
    // third case turns the first on its side, and the last is refused for its width alone.
    const struct {
        uint32_t width, height;
        bool is_taken;
    } cases[] = {{25328, 3160, true}, {25328, 3176, false}, {3160, 25328, true}, {25336, 8, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.width << "x" << c.height);
        session s;
        for (const byte_string& packet : packets) {
            // SPS and PPS get the same size, as a PPS that does not fit its SPS would be refused
            // for that reason instead.
            const byte_string large = edit_units(
                packet, [](int type) { return type == VVRIX_NAL_SPS; },
                [&](byte_string* unit, int) { set_size(unit, kSpsBitsBeforeSize, c.width, c.height); });
            s.decode(edit_units(large, is_pps, [&](byte_string* unit, int) {
                set_size(unit, kPpsBitsBeforeSize, c.width, c.height);
            }));
        }
        EXPECT_EQ(s.log.text().find("samples invalid") == std::string::npos, c.is_taken);
        // Sizes that are taken must get as far as the slice data, which was made for a small
        // picture and runs out early.
        EXPECT_EQ(s.log.text().find("ends too early") != std::string::npos, c.is_taken);
    }
#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)  // they touch all that is allocated
    // This is the peak of the whole process, so the tests that ran before in it count too.
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    EXPECT_LT(usage.ru_maxrss, 350'000) << "kilobytes, for a few thousand bytes";
#endif
}

TEST(VvcFailures, AGradualRefreshEndsALoss) {
    constexpr int kGdrPicture = 8;
    packet_list packets = packets_of("217_gdr");
    // Removes pictures 1 to 7, so that the GDR picture follows the first one directly and finds
    // references missing.
    packets.erase(packets.begin() + 1, packets.begin() + kGdrPicture);
    session s;
    // All remaining pictures are output without a failure: the recovery point holds pictures back
    // only where a GDR picture begins a sequence.
    EXPECT_EQ(s.feed(packets).drain().pocs.size(), packets.size());
    EXPECT_EQ(s.failures, 0);
}

TEST(VvcFailures, TheHashCheckFindsPicturesWithWrongReferences) {
    packet_list packets = packets_of(kLowDelay);
    {
        session s({{"md5_check", 1}});
        EXPECT_EQ(s.feed(packets).failures, 0);
        EXPECT_THAT(s.log.text(), HasSubstr("[OK]"));
    }
    packets.erase(packets.begin() + 3);
    session s({{"md5_check", 1}});
    EXPECT_EQ(s.feed(packets).drain().pocs.size(), 8);
    EXPECT_GT(s.failures, 0);
    EXPECT_THAT(s.log.text(), testing::AllOf(HasSubstr("use alter picture"), HasSubstr("[Mismatched]")));
}

TEST(VvcFailures, AHashMessageMustBeWellFormedWhenItIsChecked) {
    // Behind the unit's header and one byte for the message type come the size, the kind of hash,
    // a byte with the reserved bits and then the digest.
    constexpr int kSize = VVRIX_NAL_HEADER_SIZE + 1, kReservedBits = kSize + 2, kDigest = kReservedBits + 1;
    const struct {
        int damaged_byte;
        const char* message;
    } cases[] = {{kSize, "does not match the expected size"},
                 {kReservedBits, "reserved zero invalid"},
                 {kDigest + 4, "[Mismatched]"}};
    const auto is_sei = [](int type) { return type == VVRIX_NAL_SUFFIX_SEI; };
    for (const auto& c : cases) {
        // Flips a single bit. In the byte with the reserved bits that leaves the flag in its top
        // bit alone.
        const byte_string packet = edit_units(packets_of(kLowDelay)[0], is_sei,
                                              [&](byte_string* unit, int) { (*unit)[c.damaged_byte] ^= 4; });
        // Without the check the same damage goes unnoticed.
        EXPECT_EQ(session().decode(packet), VVRIXDEC_OK);
        session s({{"md5_check", 1}});
        EXPECT_EQ(s.decode(packet), VVRIXDEC_ERROR);
        EXPECT_THAT(s.log.text(), HasSubstr(c.message));
    }
}

TEST(VvcAsynchronous, FramesOutliveFlushAndDecoder) {
    const packet_list packets = packets_of(kLowDelay);
    const std::vector<std::string> expected = md5s_of(packets);
    session s;
    EXPECT_EQ(vvrixdec_get_frame(s.decoder.get(), s.frame.get()), VVRIXDEC_TRY_AGAIN);
    // Five packets are accepted while nobody fetches a frame. The sixth is turned away with a
    // request to try again.
    for (int i = 0; i < 6; ++i) {
        vvrix_fill_packet(s.packet.get(), packets[i], i);
        EXPECT_EQ(vvrixdec_send_packet(s.decoder.get(), s.packet.get()),
                  i < 5 ? VVRIXDEC_OK : VVRIXDEC_TRY_AGAIN);
    }
    const vvrix_frame_ptr held(vvrixdec_alloc_frame());
    ASSERT_EQ(vvrixdec_get_frame(s.decoder.get(), held.get()), VVRIXDEC_OK);
    vvrixdec_flush_keep_buffer(s.decoder.get());
    // Decoding another stream could overwrite the held frame's samples, and destroying the decoder
    // could free them. The digest below shows that neither happens.
    s.feed(packets_of(kHierarchy)).decoder.reset();
    EXPECT_EQ(md5_of(held.get()), expected[0]);
    // A frame can be given back without a decoder, but only once: the second attempt finds it
    // already returned.
    EXPECT_EQ(vvrixdec_return_frame(nullptr, held.get()), VVRIXDEC_OK);
    EXPECT_EQ(vvrixdec_return_frame(nullptr, held.get()), VVRIXDEC_ERROR);
}

TEST(VvcAsynchronous, OneThreadSendsWhileAnotherGets) {
    const packet_list packets = packets_of(kHierarchy);
    const std::vector<std::string> expected = md5s_of(packets);
    session s({{"threads", 3}});
    // Declared after the session, so it is joined before the decoder that it uses goes away.
    std::jthread sender([&] {
        for (const byte_string& data : packets) {
            vvrix_fill_packet(s.packet.get(), data, 0);
            // A refused packet is offered again until the other thread has made room by fetching
            // frames.
            while (vvrixdec_send_packet(s.decoder.get(), s.packet.get()) == VVRIXDEC_TRY_AGAIN)
                std::this_thread::yield();
        }
        // After this flush no packets are accepted, and the loop below sees the end once all
        // pictures are out.
        vvrixdec_flush(s.decoder.get(), 0);
        EXPECT_EQ(vvrixdec_send_packet(s.decoder.get(), s.packet.get()), VVRIXDEC_END);
    });
    for (int result; (result = vvrixdec_get_frame(s.decoder.get(), s.frame.get())) != VVRIXDEC_END;
         std::this_thread::yield())
        if (result == VVRIXDEC_OK) s.md5s.push_back(md5_of(s.frame.get()));
    EXPECT_EQ(s.md5s, expected);
}

TEST(VvcAsynchronous, AFailureLeavesNoDelayBehind) {
    const packet_list packets = packets_of(kLowDelay);
    for (const int threads : {1, 4}) {
        session s({{"threads", threads}});
        // Lets each send return the result of its own packet, which the expectations below rely
        // on.
        vvrixdec_set_packet_integer_info(s.packet.get(), "wait_frame", 2);
        for (int i = 0; i < std::ssize(packets); ++i) {
            const bool is_damaged = i == 2 || i == 3 || i == 6;
            const byte_string data = is_damaged ? cut_short(packets[i]) : packets[i];
            vvrix_fill_packet(s.packet.get(), data, i);
            EXPECT_EQ(vvrixdec_send_packet(s.decoder.get(), s.packet.get()),
                      is_damaged ? VVRIXDEC_ERROR : VVRIXDEC_OK);
            // Fetches all that is ready, so that the check below sees the newest picture and not
            // an older one still in the queue.
            while (vvrixdec_get_frame(s.decoder.get(), s.frame.get()) == VVRIXDEC_OK) {
            }
            EXPECT_EQ(s.value("poc"), i) << "the newest picture";
        }
    }
}

TEST(VvcLog, ItsCallbackMayAskTheDecoder) {
    struct inquirer {
        static void ask(void* user_data, int, const char*, ...) {
            auto* const self = static_cast<inquirer*>(user_data);
            const vvrix_frame_ptr frame(vvrixdec_alloc_frame());
            // Asks the decoder from within its own log call. If a fault were logged while a lock
            // was held that these calls need, the test would hang.
            self->answers += vvrixdec_dump_video_info(self->decoder, frame.get()) == VVRIXDEC_OK;
            vvrixdec_dump_decoding_status(self->decoder, frame.get());
        }
        vvrixdec_handle* decoder;
        std::atomic<int> answers = 0;
    };
    // One fault is found in the headers, the other by whoever decodes the slice.
    const packet_list packets = packets_of(kLowDelay);
    // Overwrites the second half of the slice, so that the header stays readable and the fault
    // lies in the data.
    const byte_string damaged = edit_slices(packets[2], [](byte_string* unit, int) {
        std::fill(unit->end() - unit->size() / 2, unit->end(), 0xFF);
    });
    for (const int threads : {1, 4}) {
        session s({{"threads", threads}});
        inquirer asks{s.decoder.get()};
        vvrix_set_log_callback(inquirer::ask, &asks, VVRIX_LOG_INFO);
        // The last packet joins two pictures, which is the fault found in the headers.
        s.feed({packets[0], packets[1], damaged, joined(packets[3], packets[4])}).drain();
        // Taken out while asks still exists, because the session ends after it and may log once
        // more.
        vvrix_set_log_callback(nullptr, nullptr, VVRIX_LOG_NONE);
        EXPECT_EQ(s.failures, 2);
        EXPECT_GE(asks.answers, 2);
    }
}

TEST(VvcThreads, CanBeReconfiguredAndFlushedWhileTheyWork) {
    const packet_list packets = packets_of("203_wpp");
    const std::vector<std::string> expected = md5s_of(packets);
    session s({{"threads", 4}});
    // Stops after 0, 2, 4 and so on packets, so that the flush meets the threads with differing
    // amounts of work.
    for (size_t stop = 0; stop < packets.size(); stop += 2) {
        s.feed({packets.begin(), packets.begin() + stop});
        vvrixdec_flush(s.decoder.get(), 1);
    }
    s.md5s.clear();
    for (const byte_string& data : packets) {
        // Alternates between one and four threads from packet to packet, while max_threads stays
        // at the number the decoder was created with.
        const vvrix_param_ptr param = vvrix_make_param({{"max_threads", 4}, {"threads", s.sent % 2 ? 1 : 4}});
        EXPECT_EQ(vvrixdec_reconfig(s.decoder.get(), param.get()), VVRIXDEC_OK);
        s.decode(data);
    }
    EXPECT_EQ(s.drain().md5s, expected);

    const vvrix_param_ptr other = vvrix_make_param({{"threads", 5}});
    EXPECT_EQ(vvrixdec_reconfig(s.decoder.get(), other.get()), VVRIXDEC_ERROR);
    // The temporary thread is joined at the end of the statement, so its result is in before the
    // session ends.
    std::jthread([&] { EXPECT_EQ(vvrixdec_reconfig(s.decoder.get(), other.get()), VVRIXDEC_OK); });
}

TEST(VvcThreads, EveryWavefrontModeGivesTheSamePicturesAndSaysWhenItEnds) {
    const struct {
        const char* stream;
        int wpp_mode;
        const char* message;
    } cases[] = {
        {"203_wpp", 0, nullptr},
        {"203_wpp", 1, nullptr},
        {"203_wpp", 3, "disable WPP decoding for the following frames"},
        {"204_wpp_tiles_slices", 2, "WPP is not supported for multi-tiles"},
        {kLowDelay, 1, "WPP is not supported by the bitstream"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.stream << " in mode " << c.wpp_mode);
        const packet_list packets = packets_of(c.stream);
        const std::vector<std::string> expected = md5s_of(packets);
        session s({{"threads", 3}, {"wpp_mode", c.wpp_mode}});
        EXPECT_EQ(s.feed(packets).drain().md5s, expected);
        const std::string log = s.log.text();
        // The first and the last mention must be the same one, so the message comes once and not
        // for every picture. Without a message there must be none.
        EXPECT_EQ(log.find("WPP"), c.message ? log.rfind("WPP") : std::string::npos) << log;
        EXPECT_THAT(log, HasSubstr(c.message ? c.message : ""));
    }
}

TEST(VvcThreads, CallTheirHooks) {
    log_capture log;
    std::atomic<int> calls = 0;
    void (*count)(void*) = [](void* counter) { ++*static_cast<std::atomic<int>*>(counter); };
    const vvrix_param_ptr param = vvrix_make_param({{"threads", 2}, {"max_threads", 3}});
    vvrixdec_set_param_pointer_info(param.get(), "thread_attr_arg", &calls);
    for (const char* key : {"thread_attr_create", "thread_attr_destroy"})
        vvrixdec_set_param_pointer_info(param.get(), key, reinterpret_cast<void*>(count));
    // Destruction joins the workers, so the count is complete afterwards. max_threads starts 3 of
    // them, and each calls both hooks, which makes 6.
    vvrixdec_destroy(vvrixdec_create(param.get()));
    EXPECT_EQ(calls, 6);
}

}  // namespace
