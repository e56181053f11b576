// A host that uses SDL for its own windows.
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "tests/support/ChildProcess.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TestDisplay.h"

namespace tesselplayer::orvane {
namespace {

TEST(SdlHost, GetsTheEventsOfItsWindowAndNoOthers) {
    const test::TestWindow window(320, 180);
    const test::LiveOrigin origin({.joinAfterMs = 1500});
    // The child process can only take text, so the window's handle goes to it as a decimal number.
    const std::string id = std::to_string(reinterpret_cast<uintptr_t>(window.handle()));
    // What the sanitizers would find is SDL's and the drivers' own.
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);
    setenv("TSAN_OPTIONS", "report_bugs=0", 1);
    // Declared after the window and the origin, the thread is destroyed before them: it is told to
    // stop and joined while the window still exists.
    const std::jthread hand([](std::stop_token token) {
        for (int i = 0; !token.stop_requested(); ++i) {
            // Of every 20 steps, 2 ms apart, four go to x 50 to 53 and sixteen to x 1054 to 1069.
            // That is further apart than the window's 320, so the two spots can't both be in it.
            i % 20 < 4 ? test::movePointer(50 + i % 20, 50) : test::movePointer(1050 + i % 20, 650);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    });
    constexpr int kPlays = 5;
    for (const char* canvas : {"x11", "gl"}) {
        setenv("ORVANE_CANVAS", canvas, 1);
        for (const char* start : {"before", "after"}) {
            for (int i = 0; i < kPlays; ++i) {
                test::ChildProcess host({SDL_HOST, start, origin.url("/live/h264_aac.flv"), id});
                EXPECT_EQ(host.wait(), 0) << canvas << ", SDL's start " << start << " the play's";
            }
        }
    }
}

}  // namespace
}  // namespace tesselplayer::orvane
