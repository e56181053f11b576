/*
 * Checks the logger through what it prints: each test captures standard output around a few calls
 * and compares the lines. Filter, header, splitting and time stamp are covered, for the Logger
 * class as well as the plain functions. The tests need standard output as the destination, so no
 * other sink may be set while they run.
 */
#include "runtime/kit/Logger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ctime>
#include <functional>
#include <sstream>
#include <string>
#include <vector>

#include "runtime/kit/Time.h"

namespace com::zq::plinthkit {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

// Returns the lines without their newlines. A message with a newline inside would count as two.
std::vector<std::string> linesOf(const std::function<void()>& action) {
    testing::internal::CaptureStdout();
    action();
    std::istringstream output(testing::internal::GetCapturedStdout());
    std::vector<std::string> lines;
    for (std::string line; std::getline(output, line);) lines.push_back(line);
    return lines;
}

TEST(Logger, WritesWhatPassesItsFilter) {
    // A null expectation means that nothing is printed. The case with level 0 passes a threshold
    // of 0, yet shows as [I] because the logger raises low levels to 2.
    const struct {
        bool enabled;
        unsigned threshold, level;
        const char* expected;
    } cases[] = {
        {false, 0, 6, nullptr}, {true, 4, 3, nullptr}, {true, 4, 4, "[E]"},
        {true, 0, 0, "[I]"},    {true, 2, 3, "[W]"},
    };
    for (const auto& c : cases) {
        Logger logger("tag");
        logger.setEnableRivlog(c.enabled);
        logger.setRivlogLevel(c.threshold);
        const auto lines = linesOf([&] { logger.log("f.cpp", 3, "fun", c.level, nullptr, "%d%%", 42); });
        if (c.expected) {
            EXPECT_THAT(lines,
                        ElementsAre(AllOf(HasSubstr(c.expected), EndsWith("] [tag] [0x0,f.cpp:3,fun] 42%"))));
        } else {
            EXPECT_THAT(lines, ElementsAre());
        }
    }
    plinthkit_clogger_logm(nullptr, "f.cpp", 3, "fun", 4, nullptr, "nothing happens");
}

TEST(Logger, SplitsLongMessagesBetweenCharacters) {
    Logger logger("tag");
    logger.setEnableRivlog(true);
    // The id 7 is padded to four digits. The header has 21 bytes, which leaves 2027 for text in
    // each piece.
    const std::string header = "[id0007,f.cpp:3,fun] ";
    const size_t room = 2048 - header.size();
    // 2047 bytes stay whole although they exceed the room, since that counts only once a message
    // is split. 3000 give 2027 and 973. In the last case a cut at 2027 would fall after the first
    // byte of the euro sign, so it moves back to 2026 and the second line gets 3 + 99 bytes.
    const struct {
        const char* name;
        std::string message;
        std::vector<size_t> lengths;
    } cases[] = {
        {"longest single line", std::string(2047, 'a'), {2047}},
        {"two lines", std::string(3000, 'a'), {room, 3000 - room}},
        {"euro sign at the cut",
         std::string(room - 1, 'a') + "\xE2\x82\xAC" + std::string(99, 'b'),
         {room - 1, 102}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::string joined;
        std::vector<size_t> lengths;
        for (const auto& line :
             linesOf([&] { logger.logId("f.cpp", 3, "fun", 4, "id", 7, "%s", c.message.c_str()); })) {
            const auto text = line.substr(line.find(header) + header.size());
            joined += text;
            lengths.push_back(text.size());
        }
        EXPECT_EQ(lengths, c.lengths);
        // Shows that no byte is lost or doubled at a cut.
        EXPECT_EQ(joined, c.message);
    }
    // Every byte here is a continuation byte, so the search for a cut goes back to 0. The long
    // name makes a header above the limit of 2048.
    const std::string nowhereToSplit(3000, '\x80'), longName(3000, 'f');
    EXPECT_THAT(linesOf([&] { logger.logm("f", 3, "fun", 4, nullptr, nowhereToSplit.c_str()); }),
                ElementsAre(EndsWith("The length is abnormal after splitting")));
    EXPECT_THAT(linesOf([&] { logger.logm(longName.c_str(), 3, "fun", 4, nullptr, "text"); }),
                ElementsAre(EndsWith("Header's too big")));
}

// Makes the va_list that plinthkit_logl takes. The call site it passes measures 7 characters,
// hence pieces of 4089.
int logl(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const int written = plinthkit_logl(2, "t", "a", "b", 7, format, args);
    va_end(args);
    return written;
}

TEST(Logger, PlainFunctionSplitsByBytes) {
    const struct {
        size_t length;
        std::vector<size_t> pieces;
    } cases[] = {{4095, {4095}}, {10000, {4089, 4089, 1822}}};
    for (const auto& c : cases) {
        const std::string text(c.length, 'a');
        std::vector<size_t> pieces;
        // The first " a" is the space before the text, so what follows it is the piece.
        for (const auto& line : linesOf([&] { logl("%s", text.c_str()); }))
            pieces.push_back(line.size() - line.find(" a") - 1);
        EXPECT_EQ(pieces, c.pieces);
    }
}

TEST(Logger, StampsLinesWithTheTimeAtUtcPlus8) {
    // gmtime on a clock moved by 8 hours gives UTC+8 whatever zone the machine is in. All fields
    // have a fixed width, so comparing the texts compares the times.
    const auto stamp = [] {
        const int64_t ms = av_gettime_wallclock_ms();
        const time_t seconds = ms / 1000 + 8 * 3600;
        char text[40];
        const size_t n = std::strftime(text, sizeof text, "[%Y-%m-%d %H:%M:%S", std::gmtime(&seconds));
        std::snprintf(text + n, sizeof text - n, ".%03d]", static_cast<int>(ms % 1000));
        return std::string(text);
    };
    const auto before = stamp();
    const auto lines = linesOf([] { plinthkit_logm(3, "tag", "file", "function", 1, "text"); });
    ASSERT_EQ(lines.size(), 1);
    const auto written = lines[0].substr(0, before.size());
    // The line's time must lie between two readings of the same clock, taken before and after the
    // call.
    EXPECT_LE(before, written);
    EXPECT_LE(written, stamp());
    EXPECT_THAT(lines[0], testing::ContainsRegex("\\] \\[W\\] \\[Tid: [0-9]{5,}\\] \\[tag\\] text$"));
}

}  // namespace
}  // namespace com::zq::plinthkit
