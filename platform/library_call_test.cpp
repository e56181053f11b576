#include "platform/library_call.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

namespace platform {
namespace {

std::atomic<bool> isInside = false;

// As at the start of OpenGL, which takes that long where many others want the processor.
void workInside() {
    const LibraryCall call;
    isInside = true;
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2500);
    while (std::chrono::steady_clock::now() < end) {
    }
    isInside = false;
}

void closeLibrary() {
    if (isInside) _exit(1);
}

void exitMeanwhile() {
    std::atexit(closeLibrary);
    std::thread(workInside).detach();
    while (!isInside) std::this_thread::yield();
    std::exit(0);
}

TEST(LibraryCall, EndsBeforeTheLibraryIsClosedHoweverSlowTheMachine) {
    EXPECT_EXIT(exitMeanwhile(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace platform
