#include "core/base/TesselUtils.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "core/base/TesselLogCapture.h"

namespace tesselplayer::base {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(Utils, ReadsNumbers) {
    const struct {
        const char* text;
        bool isInteger, isNumber;
        int32_t asInt;  // 7 is the default
        int64_t asInt64;
        double asDouble;
    } cases[] = {
        {"", false, false, 7, 7, 7},
        {"  ", false, false, 7, 7, 7},
        {"-", false, false, 7, 7, 7},
        {"12abc", false, false, 7, 7, 7},
        {"1 2", false, false, 7, 7, 7},
        {"-0012", true, true, -12, -12, -12},
        {" 5", true, true, 7, 7, 5},
        {"5 ", true, true, 7, 7, 7},
        {"+5", true, true, 7, 7, 5},
        {"2.5", false, true, 7, 7, 2.5},
        {"2,5", false, false, 7, 7, 7},
        {"1e3", false, true, 7, 7, 1000},
        {"0x1A", false, true, 7, 7, 26},
        {"nan", false, false, 7, 7, 7},
        {"inf", false, false, 7, 7, 7},
        {"1e999", false, false, 7, 7, 7},
        {"1e-400", false, false, 7, 7, 7},
        {"2147483647", true, true, INT32_MAX, INT32_MAX, INT32_MAX},
        {"2147483648", true, true, 7, 2147483648, 2147483648},
        {"-2147483648", true, true, INT32_MIN, INT32_MIN, INT32_MIN},
        {"9223372036854775807", true, true, 7, INT64_MAX, 0x1p63},
        {"-9223372036854775808", true, true, 7, INT64_MIN, -0x1p63},
        {"9223372036854775808", true, true, 7, 7, 0x1p63},
    };
    // A host may run with a decimal comma.
    for (const char* locale : {"C", "de_DE.UTF-8"}) {
        if (!std::setlocale(LC_ALL, locale)) continue;
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(locale) + " '" + c.text + "'");
            EXPECT_EQ(TesselUtils::isInteger(c.text), c.isInteger);
            EXPECT_EQ(TesselUtils::isNumber(c.text), c.isNumber);
            EXPECT_EQ(TesselUtils::toInt(c.text, 7), c.asInt);
            EXPECT_EQ(TesselUtils::toInt64(c.text, 7), c.asInt64);
            EXPECT_EQ(TesselUtils::toDouble(c.text, 7), c.asDouble);
        }
        EXPECT_EQ(TesselUtils::printDouble(-0.5, std::chars_format::fixed, 6), "-0.500000");
    }
    std::setlocale(LC_ALL, "C");
}

TEST(Utils, SplitsTexts) {
    const struct {
        const char *text, *delimiter;
        std::vector<std::string> pieces;
    } cases[] = {
        {"a", ",", {"a"}},
        {"", ",", {}},
        {"a", "", {}},
        {",a,,b,", ",", {"", "a", "", "b", ""}},
        {"a--b---c", "--", {"a", "b", "-c"}},
        {"a\n\nb\n", "\n", {"a", "", "b"}},
        {"a\r\nb", "\r\n", {"a\r", "b"}},
    };
    for (const auto& c : cases) EXPECT_EQ(TesselUtils::split(c.text, c.delimiter), c.pieces) << c.text;
}

TEST(Utils, ValidatesUtf8) {
    const struct {
        std::string_view text;
        bool valid;
    } cases[] = {
        {{"a\0b", 3}, true},         {"\xE2\x82\xAC\xF0\x9F\x98\x80", true},
        {"\xC3\xA9", true},          {"\xF4\x8F\xBF\xBF", true},
        {"\xC0\x80", false},         {"\xE0\x9F\xBF", false},
        {"\xED\xA0\x80", false},     {"\xF4\x90\x80\x80", false},
        {"\xE2\x82", false},         {"a\x80", false},
        {"\xF0\x8F\xBF\xBF", false}, {"\xC3(", false},
        {"\xE2\x82(", false},        {"\xFF", false},
    };
    for (const auto& c : cases) EXPECT_EQ(TesselUtils::isValidUtf8(c.text), c.valid) << c.text;
}

TEST(Utils, ComparesAndFormatsTexts) {
    EXPECT_EQ(TesselUtils::removeSpaces("a b\tc\v"), "abc");
    EXPECT_EQ(TesselUtils::firstNonSpace(" \t\xC3{"), 0xC3);
    EXPECT_EQ(TesselUtils::lastNonSpace("  "), 0);
    EXPECT_EQ(TesselUtils::hashString("hello world"), 1794106052u);
    EXPECT_TRUE(TesselUtils::startsWith("HTTP://x", "http", true));
    EXPECT_FALSE(TesselUtils::startsWith("ht", "http", true));
    EXPECT_FALSE(TesselUtils::endsWith("a.FLV", ".flv", false));
    EXPECT_TRUE(TesselUtils::endsWith("a.FLV", ".flv", true));
    EXPECT_EQ(TesselUtils::indexOf("abc", "abcd"), -1);
    EXPECT_EQ(TesselUtils::indexOf("abc", ""), 0);
    EXPECT_EQ(TesselUtils::urlEncode("~A-z._/\xC3\xA9"), "~A-z._%2f%c3%a9");
    for (const auto& [value, text] : {std::pair<int64_t, const char*>{1234567, "1'234'567"},
                                      {-1000, "-1'000"},
                                      {999, "999"},
                                      {-999, "-999"},
                                      {INT64_MIN, "-9'223'372'036'854'775'808"}})
        EXPECT_EQ(TesselUtils::groupDigits(value, '\''), text);
}

TEST(Utils, MakesTheDataDirectoryOnSeveralThreads) {
    const auto root = std::filesystem::path(::testing::TempDir()) / ("data-path" + std::to_string(getpid()));
    std::filesystem::remove_all(root);
    ::setenv("XDG_DATA_HOME", root.c_str(), 1);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] { EXPECT_EQ(TesselUtils::dataPath(), (root / "com.zq.orvane2").string()); });
    for (auto& thread : threads) thread.join();
    EXPECT_TRUE(TesselUtils::isDirectory(TesselUtils::dataPath()));
    EXPECT_FALSE(TesselUtils::isRegularFile(TesselUtils::dataPath()));

    TesselLogCapture log;
    ::setenv("XDG_DATA_HOME", "/dev/null", 1);
    EXPECT_EQ(TesselUtils::dataPath(), "");
    EXPECT_THAT(log.take(), ElementsAre("create data path failed"));
    ::unsetenv("XDG_DATA_HOME");
    ::setenv("HOME", "/home/me", 1);
    EXPECT_EQ(TesselUtils::baseDirectory(), "/home/me/.local/share");
    std::filesystem::remove_all(root);
}

TEST(Utils, KnowsAddressLiterals) {
    TesselLogCapture log;
    const struct {
        const char* text;
        bool isIPv4, isIPv6;
    } cases[] = {
        {"192.168.0.1", true, false},  {" 10.0.0.1\r\n", true, false},
        {"256.1.1.1", false, false},   {"1.2.3", false, false},
        {"example.com", false, false}, {"::1", false, true},
        {"[::1]", false, true},        {"fe80::1", false, true},
        {"[]", false, false},          {"[", false, false},
        {" ", false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(TesselUtils::isIPv4(c.text), c.isIPv4) << c.text;
        EXPECT_EQ(TesselUtils::isIPv6(c.text), c.isIPv6) << c.text;
    }
    EXPECT_THAT(log.take(), IsEmpty());
    EXPECT_FALSE(TesselUtils::isIP(""));
    EXPECT_THAT(log.take(), ElementsAre("IPv4 address is empty", "IPv6 address is empty"));
}

}  // namespace
}  // namespace tesselplayer::base
