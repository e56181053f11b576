#include "runtime/engine/AVSleep.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::utils {
namespace {

// A node that stops while its thread is about to sleep must never be left sleeping.
TEST(AVSleep, EndsWhenTheNodeStops) {
    for (int i = 0; i < 500; ++i) {
        AVState node;
        node.setState(AVState::kStarted);
        AVSleep sleeper;
        std::jthread thread([&] { sleeper.sleep(-1, &node); });
        node.setState(AVState::kStopped);
        sleeper.wakeUp();
    }
}

TEST(AVSleep, SleepsAsLongAsAsked) {
    AVSleep sleeper;
    AVState stopped;
    const auto elapsedMs = [](auto&& sleep) {
        const int64_t start = av_gettime_ms();
        sleep();
        return av_gettime_ms() - start;
    };
    sleeper.sleep(-1, &stopped);
    sleeper.sleep(0, nullptr);
    sleeper.sleep(-2, nullptr);
    EXPECT_GE(elapsedMs([&] { sleeper.sleep(20, nullptr); }), 20);
    EXPECT_GE(elapsedMs([&] { sleeper.sleepUs(20'000, nullptr); }), 20);

    sleeper.signalSleeper();  // nobody sleeps: without effect
    plinthkit::ScopedLock lock(sleeper.mutex());
    EXPECT_GE(elapsedMs([&] { sleeper.sleepLocked(20); }), 20);
    sleeper.wakeUp();
    sleeper.sleepLocked(-1);  // the wake was pending
    EXPECT_GE(elapsedMs([&] { sleeper.sleepLocked(20); }), 20);
}

}  // namespace
}  // namespace com::zq::qxm::utils
