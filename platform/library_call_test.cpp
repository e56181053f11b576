#include "platform/library_call.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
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

TEST(LibraryCall, LeavesAChildItsExitHandlersThoughAnotherThreadIsRegisteringOne) {
    const std::jthread other([](const std::stop_token& end) {
        while (!end.stop_requested()) precedeExitHandlers();
    });
    for (int i = 0; i < 20 && !HasFailure(); ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(10);
            std::atexit([] {});
            _exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
}

}  // namespace
}  // namespace platform
