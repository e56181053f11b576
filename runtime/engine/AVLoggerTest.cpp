/*
 * Captures stdout to check which log lines come out and in what form, and tests the per-thread
 * wrapper, the flood quota and the global settings as well. The logger and the settings are shared
 * by the whole process, so what one test switches stays switched for the next; the first test
 * needs a logger that nobody has switched on yet.
 */
#include "runtime/engine/AVLogger.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "runtime/engine/AVBuffer.h"
#include "runtime/engine/AVConfig.h"
#include "runtime/engine/AVList.h"
#include "runtime/engine/LogQuota.h"
#include "runtime/engine/QxGlobalConfig.h"

extern "C" {
#include <libavutil/log.h>
}

namespace com::zq::qxm {
namespace {

constexpr char kLogFile[] = "av_logger_test";

std::string captured(const std::function<void()>& function) {
    testing::internal::CaptureStdout();
    function();
    fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

// GCC puts "virtual " in front of a virtual member's __PRETTY_FUNCTION__ and writes {anonymous}
// for the unnamed namespace; the line expected below has both.
struct Logging {
    virtual void write(int level) { AV_LOG(level, this, "level %d", level); }
};

TEST(Logger, WritesErrorsUntilTheRefactoredOutputIsOn) {
    Logging logging;
    EXPECT_EQ(captured([&] { logging.write(3); }), "");
    EXPECT_NE(captured([&] {
                  logging.write(4);
              }).find(",virtual com::zq::qxm::{anonymous}::Logging::write] level 4"),
              std::string::npos);
    // The 1 lowers the threshold so that level 2 gets through; the 2 set further down raises it
    // until even errors, level 4, stay silent.
    QxGlobalConfig::instance().setIntValue(56, 1);
    EXPECT_NE(captured([&] { logging.write(2); }), "");
    const std::string line = captured([] { utils::AVList<AVBuffer*> list; });
    EXPECT_NE(
        line.find(
            ",com::zq::qxm::utils::AVList<class com::zq::qxm::AVBuffer *>::AVList] mEnableAVListStop2:"),
        std::string::npos)
        << line;
    QxGlobalConfig::instance().setIntValue(56, 2);
    EXPECT_EQ(captured([&] { logging.write(4); }), "");
}

TEST(LogQuota, TellsOfAFloodInFewLinesAndLosesNone) {
    utils::LogQuota quota;
    int lines = 0, untold = 0;
    for (int64_t now = 0; now <= 20'000; now += 20) {
        const auto before = quota.take(now);
        if (!before) continue;
        ++lines;
        untold += *before;
    }
    EXPECT_EQ(lines, 30);  // ten at once
    // A granted call reports the calls refused before it, so 30 lines and 971 untold calls make up
    // the 1001. That needs the last call, at 20000, to be granted, or the refusals after the last
    // line would be missing.
    EXPECT_EQ(lines + untold, 1001);
}

TEST(TraceScope, MarksAndCollectsItsLines) {
    // The cases that write use level 2, which the logger holds back unless this is on.
    av_set_logger_enable_refactor(true);
    const std::string longText(600, 'x');
    const struct {
        uint8_t flags;
        int32_t levelWord;
        uint32_t category;
        std::vector<const char*> texts;  // the first one is the scope's own
        std::vector<std::string> lines;
    } cases[] = {
        {1, 0x028F0000, 0, {"open", "more"}, {"^open"}},
        {2, 0x028F0000, 0, {"open", "a", "b"}, {"$open.a.b"}},
        {3, 0x028F0000, 0, {"open", "a"}, {"{open", "}a"}},
        {2, 0x028F0000, 0, {longText.c_str(), "a"}, {std::string("$") + longText.substr(0, 511)}},
        {3, 0x01FFFFFF, 0, {"open"}, {}},
        {3, 0x028F0000, 0x02000000, {"open"}, {}},
    };
    // In the first case "more" vanishes, as there is no exit line to carry it. In the fourth the
    // opening text fills all 511 characters, so neither the separator nor the "a" fits. The last
    // two fail the level test and the category test.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.texts[0]);
        // The scope ends inside the captured function, so its exit line is caught too.
        const std::string output = captured([&] {
            AVTraceScope scope(c.flags, c.levelWord, c.category, nullptr, "file", "function", 1, "%s",
                               c.texts[0]);
            for (size_t i = 1; i < c.texts.size(); ++i) scope.append("%s", c.texts[i]);
        });
        std::vector<std::string> lines;
        for (size_t at = 0; (at = output.find("function] ", at)) != output.npos;) {
            at += strlen("function] ");
            lines.push_back(output.substr(at, output.find('\n', at) - at));
        }
        EXPECT_EQ(lines, c.lines);
    }
}

// What the media library reports on a player's thread reaches that player, and nobody else's.
TEST(OsWrapper, ReceivesTheMediaLibrarysErrors) {
    struct Text {
        int kind, value;
        std::string text;
        bool operator==(const Text&) const = default;
    };
    // Static, so that the callback below can use it without a capture.
    static std::vector<Text> texts;
    const auto wrapper = plinthkit::makeRef<AVOsWrapper>();
    wrapper->textCallback = [](AVOsWrapper*, int kind, int value, const char* text) -> int64_t {
        texts.push_back({kind, value, text});
        return 5;
    };
    std::thread([&] {
        wrapper->attachThread();
        av_tls_set_log_callback(wrapper);
        av_log(nullptr, AV_LOG_ERROR, "broken %d\n", 5);
        av_log(nullptr, AV_LOG_FATAL, "lost\n");
        av_log(nullptr, AV_LOG_WARNING, "odd\n");
        // From here on the thread has no wrapper, so "late" is not delivered.
        av_tls_set_log_callback(nullptr);
        av_log(nullptr, AV_LOG_ERROR, "late\n");
    }).join();
    av_log_set_level(AV_LOG_QUIET);
    av_log(nullptr, AV_LOG_ERROR, "elsewhere\n");
    av_log_to_callback(&wrapper, 0, 12, "%s", "direct");
    EXPECT_EQ(texts, (std::vector<Text>{{1, 0, "broken 5\n"}, {0, 0, "lost\n"}, {0, 12, "direct"}}));
    EXPECT_EQ(wrapper->lastErrorCode, 12);
    EXPECT_EQ(wrapper->refCount(), 1);
}

TEST(GlobalConfig, KnowsItsKeysAndSetsThreadFlagsOnce) {
    QxGlobalConfig& config = QxGlobalConfig::instance();
    // -7 is the fallback that the caller passes; a key that comes back with it has no value in the
    // table.
    const std::pair<int32_t, int32_t> defaults[] = {{2, 32}, {9, 1},   {4, -7}, {19, 0},
                                                    {0, -7}, {72, -7}, {71, 0}};
    for (const auto& [key, value] : defaults) EXPECT_EQ(config.getIntValue(key, -7), value) << key;
    config.setIntValue(12, 9);
    EXPECT_EQ(config.getIntValue(12, -7), -7);
    // The first 0 doesn't settle the flag but the 1 does: the 0 and the 5 after it change nothing.
    for (const int32_t value : {0, 1, 0, 5}) config.setIntValue(30, value);
    EXPECT_EQ(config.getIntValue(30, -7), 1);
    config.texts().setStringValue(1001, plinthkit::String::fromChars("effect"));
    EXPECT_STREQ(config.getStringValue(1001).c_str(), "effect");
    EXPECT_TRUE(config.getStringValue(1002).empty());
}

TEST(GlobalConfig, OverridesOnlyRiseOrStartAnew) {
    // 3 after 5 is ignored as lower, but 1 is taken and starts anew, so that 2 then counts as a
    // rise.
    const std::pair<int32_t, int32_t> steps[] = {{5, 5}, {3, 5}, {1, 1}, {2, 2}};
    for (const auto& [value, expected] : steps) {
        AVConfig::setGlobalInt(49005, value);
        EXPECT_EQ(AVConfig::getGlobalInt(49005, -7), expected);
    }
    AVConfig::setGlobalInt(49100, 5);
    EXPECT_EQ(AVConfig::getGlobalInt(49100, -7), -7);
}

}  // namespace
}  // namespace com::zq::qxm
