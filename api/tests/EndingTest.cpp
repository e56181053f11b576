// Whether a host's process can end at any moment.
#include <gtest/gtest.h>

#include <cstdlib>

#include "tests/support/ChildProcess.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TestDisplay.h"

namespace tesselplayer::orvane {
namespace {

// The status that each ENDING_HOST below has to end with. Being neither 0 nor 1, it can't be
// mistaken for an ordinary success or failure. THREAD_LIMIT_HOST is expected to end with 0
// instead.
constexpr int kStatus = 42;

TEST(Ending, KeepsTheExitStatusWhateverThePlayerIsDoing) {
    const test::TestWindow window(320, 180);
    const test::LiveOrigin origin({.tls = true, .joinAfterMs = 1500});
    // The hosts are child processes and get their settings through the environment, so this has to
    // be set before the first of them starts.
    setenv("SSL_CERT_FILE", origin.certificateFile().c_str(), 1);
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // all that a running player holds
    const std::string url = origin.url("/live/h264_aac.flv");
    // The handle goes to another process, so it travels as decimal text. The drawing cases add it
    // as their last argument; the others leave it out.
    const std::string id = std::to_string(reinterpret_cast<uintptr_t>(window.handle()));

    const struct {
        const char* name;
        // These follow the program's path, so arguments[1] becomes words[2]: the slot that the
        // loop overwrites with the delay.
        std::vector<std::string> arguments;
        const char* canvas;
        int longestDelayMs;
    } cases[] = {
        {"opening a TLS connection", {"return", "", url}, "x11", 60},
        {"the same, ended by another thread", {"exit", "", url}, "x11", 60},
        {"inside a notice", {"notice", "", url}, "x11", 20},
        {"with functions that end their threads", {"python", "", url}, "x11", 600},
        {"drawing", {"return", "", url, id}, "x11", 60},
        {"drawing, ended by another thread", {"exit", "", url, id}, "x11", 60},
        {"drawing with OpenGL", {"return", "", url, id}, "gl", 300},
        {"drawing with OpenGL, ended by another thread", {"exit", "", url, id}, "gl", 300},
    };
    constexpr int kEndings = 10;
    for (const auto& c : cases) {
        setenv("ORVANE_CANVAS", c.canvas, 1);
        for (int i = 0; i < kEndings; ++i) {
            std::vector<std::string> words = {ENDING_HOST};
            words.insert(words.end(), c.arguments.begin(), c.arguments.end());
            // Multiplies first, since i / kEndings alone is 0 in every round. A longest delay of
            // 60 gives 0, 6, 12 and so on up to 54 ms; one of 600 gives steps of 60 up to 540. The
            // limit itself is never reached.
            words[2] = std::to_string(c.longestDelayMs * i / kEndings);
            EXPECT_EQ(test::ChildProcess(words).wait(), kStatus) << c.name << " after " << words[2] << " ms";
        }
    }
}

TEST(Ending, CallsNoFunctionOfTheHostsOnceItsStaticObjectsHaveGone) {
    const test::LiveOrigin origin({.joinAfterMs = 1500});
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);
    const struct {
        const char* name;
        const char* thread;
        const char* way;
    } cases[] = {
        {"played", "main", "return"},
        {"played, ended by another thread", "main", "exit"},
        {"made and played on another thread", "another", "return"},
        {"released right before", "main", "release"},
    };
    // Two kinds by four cases make eight hosts, each a process of its own, since a process can end
    // just once.
    for (const char* kind : {"player", "engine"}) {
        for (const auto& c : cases) {
            test::ChildProcess host({ENDING_HOST, kind, c.thread, c.way, origin.url("/live/h264_aac.flv")});
            EXPECT_EQ(host.wait(), kStatus) << kind << ", " << c.name;
        }
    }
}

// From "not even one" to "enough for the whole play".
TEST(Ending, APlayerIsReleasedHoweverFewThreadsThereAre) {
    const test::LiveOrigin origin({.joinAfterMs = 1500});
    // Tries 0 to 10 one by one, then 13, 16 and so on up to 28, which makes 17 hosts.
    for (int threads = 0; threads <= 28; threads += threads < 10 ? 1 : 3) {
        test::ChildProcess host(
            {THREAD_LIMIT_HOST, std::to_string(threads), origin.url("/live/h264_aac.flv")});
        EXPECT_EQ(host.wait(), 0) << threads;
    }
    for (int threads = 0; threads <= 9; ++threads) {
        test::ChildProcess host(
            {THREAD_LIMIT_HOST, std::to_string(threads), origin.url("/live/h264_aac.flv"), "notice"});
        EXPECT_EQ(host.wait(), 0) << threads << ", released inside a notice";
    }
}

}  // namespace
}  // namespace tesselplayer::orvane
