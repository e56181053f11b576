// Every stream of testdata must decode to its MD5s, whatever the kernels, the threads and the interface.
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "codec/hevc/decode_stream.h"
#include "runtime/kit/Md5.h"

namespace {

// Decodes each listed stream under several option sets and compares the MD5s of the pictures it
// puts out with those stored beside the stream. stream_names runs when the suite is instantiated,
// so the entries of streams.tsv become test parameters, and the prefix of a name picks what is
// expected: an exact match, a refusal, or only the right order. A file that doesn't open is
// reported here, after which its reader simply finds nothing.
std::ifstream open_test_data(const std::string& name) {
    std::ifstream file(std::string(TEST_DATA_DIR "/") + name, std::ios::binary);
    EXPECT_TRUE(file) << name;
    return file;
}

std::vector<std::string> stream_names() {
    std::ifstream list = open_test_data("streams.tsv");
    std::vector<std::string> names;
    std::string line;
    // The first line never becomes a name. Of the others only what precedes ".265" is kept; a line
    // without it is kept whole.
    std::getline(list, line);
    while (std::getline(list, line)) names.push_back(line.substr(0, line.find(".265")));
    return names;
}

// Removes the pictures that may be wrong: those that the damage reaches have no MD5. True when the rest came
// in order.
bool came_in_order(const std::vector<std::string>& expected, const std::vector<std::string>& decoded) {
    auto next = decoded.begin();
    for (const std::string& md5 : expected) {
        if (md5 == "-") continue;
        // The search goes on behind the last match, so expected A, -, B accepts decoded A, X, B
        // but not B, A. Stepping past a match keeps one decoded picture from serving two equal
        // entries.
        next = std::find(next, decoded.end(), md5);
        if (next == decoded.end()) return false;
        ++next;
    }
    return true;
}

class StreamTest : public testing::TestWithParam<std::string> {};

TEST_P(StreamTest, DecodesToItsMd5s) {
    const struct {
        const char* name;
        DECODE_OPTIONS options;
    } cases[] = {
        {"8 frame threads", {.frame_threads = 8}},
        {"one thread", {}},
        {"portable kernels", {.frame_threads = 3, .simd = false}},
        {"wavefront", {.wpp_threads = 4}},
        {"wavefronts in several pictures", {.frame_threads = 2, .wpp_threads = 2, .simd = false}},
        {"asynchronous", {.async = true}},
        {"asynchronous, 8 frame threads", {.frame_threads = 8, .async = true}},
    };
    const std::string& name = GetParam();
    // For a refused stream expected stays empty, so the comparison below asks for a failure and
    // for not a single picture.
    const bool is_damaged = name.starts_with("damaged_"), is_refused = name.starts_with("refuse_");
    const bool is_long = name.starts_with("bench_");

    std::ifstream file = open_test_data(name + ".265");
    const std::vector<uint8_t> stream{std::istreambuf_iterator<char>(file), {}};
    std::vector<std::string> expected;
    if (!is_refused) {
        std::ifstream md5s = open_test_data(name + ".md5");
        expected.assign(std::istream_iterator<std::string>(md5s), {});
    }

    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        DECODE_OPTIONS options = c.options;
        options.log_level = 0;
        std::vector<std::string> decoded;
        std::string samples;
        const int failures = decode_stream(stream, options, [&](const INTERFACE_QXFRAME& frame) {
            pack_planes(frame, &samples);
            com::zq::plinthkit::Md5 md5;
            md5.update(samples);
            decoded.push_back(md5.hexDigest());
        });
        if (is_damaged) {
            EXPECT_TRUE(came_in_order(expected, decoded));
        } else {
            EXPECT_EQ(failures != 0, is_refused);
            EXPECT_EQ(decoded, expected);
        }
        // Long streams run only with the first case, 8 frame threads.
        if (is_long) break;
    }
}

// GoogleTest takes only letters, digits and underscores in these names and no duplicates, which
// binds the names in streams.tsv.
INSTANTIATE_TEST_SUITE_P(Streams, StreamTest, testing::ValuesIn(stream_names()),
                         [](const testing::TestParamInfo<std::string>& info) { return info.param; });

}  // namespace
