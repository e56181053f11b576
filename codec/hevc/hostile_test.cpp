// Streams that once made the decoder crash, hang or read what isn't its own. The sanitizers judge.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

#include "codec/hevc/fuzz/drive_decoder.h"

TEST(HostileStreams, AreDecodedWithoutHarm) {
    int count = 0;
    for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA_DIR "/hostile")) {
        SCOPED_TRACE(entry.path().filename());
        std::ifstream file(entry.path(), std::ios::binary);
        const std::vector<uint8_t> stream{std::istreambuf_iterator<char>(file), {}};
        drive_decoder(stream);
        ++count;
    }
    EXPECT_GT(count, 0);
#if !defined(__SANITIZE_THREAD__)  // it touches all that is allocated
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    EXPECT_LT(usage.ru_maxrss, 500'000) << "kilobytes, for streams of a few thousand bytes";
#endif
}
