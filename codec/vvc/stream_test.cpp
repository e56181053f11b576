// Every stream of testdata must come out as listed, whatever the kernels, the threads and the interface.
#include <gmock/gmock.h>

#include <filesystem>
#include <sstream>

#include "codec/vvc/fuzz/drive_decoder.h"
#include "codec/vvc/test_support.h"

namespace {

// A line of the list. The last field is the MD5 of the output, or for a "refused" stream a part of
// the expected log; for a "damaged" one neither it nor the picture count is compared.
struct test_stream {
    std::string name, outcome, pictures, md5_or_message;
};

// GoogleTest finds this by its name and prints the stream's name instead of the raw bytes of the
// parameter.
void PrintTo(const test_stream& stream, std::ostream* out) { *out << stream.name; }

std::vector<test_stream> test_streams() {
    std::ifstream list(TEST_DATA_DIR "/streams.tsv");
    std::vector<test_stream> streams;
    std::string line;
    // The first line holds no stream and is dropped. If the list can't be opened, the result is
    // empty.
    std::getline(list, line);
    while (std::getline(list, line)) {
        std::istringstream columns(line);
        test_stream& stream = streams.emplace_back();
        for (std::string* field : {&stream.name, &stream.outcome, &stream.pictures, &stream.md5_or_message})
            std::getline(columns, *field, '\t');
    }
    return streams;
}

// The sanitizers slow decoding down up to a hundred times, so with them most streams are decoded in one way.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

class VvcStream : public testing::TestWithParam<test_stream> {};

TEST_P(VvcStream, ComesOutAsListed) {
    // The first way is the one that is left when a stream is decoded only once, so the order
    // matters.
    const struct {
        const char* name;
        DECODE_WAY way;
    } cases[] = {
        {"8 threads", {.frame_threads = 8}},
        {"one thread", {}},
        {"portable kernels, asynchronous", {.frame_threads = 3, .async = true, .simd = false}},
        {"one picture at a time, asynchronous", {.wpp_threads = 4, .async = true}},
    };
    const test_stream& listed = GetParam();
    // The choices below go by the prefix of the name, so renaming a stream can change how often it
    // is decoded, or whether it is with sanitizers.
    const bool is_long = listed.name.starts_with("4");
    if (is_long && kIsSanitized) GTEST_SKIP();
    const bool has_all_tools = listed.name.starts_with("06") || listed.name.starts_with("132");
    const bool takes_all_ways = kIsSanitized ? has_all_tools : !is_long;
    const byte_string stream = read_test_file(listed.name + ".vvc");
    for (const auto& c : std::span(cases).first(takes_all_ways ? std::size(cases) : 1)) {
        SCOPED_TRACE(c.name);
        log_capture log;
        // Hash, count and log start afresh for each way. The hash runs over the samples of the
        // pictures in the order of their output.
        com::zq::plinthkit::Md5 md5;
        std::string samples;
        int pictures = 0;
        const int failures = vvrix_decode_stream(stream, c.way, [&](const vvrixdec_frame* frame) {
            vvrix_pack_planes(frame, &samples);
            md5.update(samples);
            ++pictures;
        });
        // Damaged streams only have to get through decoding.
        if (listed.outcome == "damaged") continue;
        // This holds for refused streams too: pictures that came out before the refusal count.
        EXPECT_EQ(std::to_string(pictures), listed.pictures);
        EXPECT_EQ(failures != 0, listed.outcome == "refused") << log.text();
        if (listed.outcome == "refused")
            EXPECT_THAT(log.text(), testing::HasSubstr(listed.md5_or_message));
        else
            EXPECT_EQ(md5.hexDigest(), listed.md5_or_message);
    }
}

// GoogleTest wants these names unique and made of letters, digits and underscores, which limits
// what the list may call a stream.
INSTANTIATE_TEST_SUITE_P(Streams, VvcStream, testing::ValuesIn(test_streams()),
                         [](const testing::TestParamInfo<test_stream>& info) { return info.param.name; });

// Nothing is checked but that the decoder comes back; the sanitizers see the rest.
TEST(VvcHostileStreams, AreDecodedWithoutHarm) {
    // A missing directory makes the iterator throw, so it can't pass for an empty one.
    for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA_DIR "/hostile")) {
        SCOPED_TRACE(entry.path().filename());
        vvrix_drive_decoder(read_test_file("hostile/" + entry.path().filename().string()));
    }
}

}  // namespace
