#include "engine/player/AVOutlet.h"

#include <gtest/gtest.h>

#include <thread>

#include "runtime/engine/AVCtlPack.h"
#include "runtime/engine/TestPlayer.h"

namespace com::zq::qxm::player {
namespace {

struct EndingOutlet final : AVOutlet {
    using AVOutlet::AVOutlet;

    int process() override {
        isEnding = true;
        checkBuffer(new AVCtlPack1(pack::kEnd, key::kEndCode, 0));
        hasEnded = true;
        return 0;
    }
    // Comes once the outlet has been stopped.
    void interrupt() override {
        while (!hasEnded) std::this_thread::yield();
        staysStopped &= getState() == kStopped;
        AVOutlet::interrupt();
    }

    std::atomic<bool> isEnding = false, hasEnded = false;
    bool staysStopped = true;
};

// The video outlet's thread, for which a stop waits, stays for as long as the stream counts as ended.
TEST(AVOutlet, StaysStoppedThoughItsStreamEndsAtThatMoment) {
    const auto player = makeStrong<TestPlayer>();
    const NodeContext context{.owner = player.get(), .panel = plinthkit::makeRef<AVInteractionPanel>()};
    const auto outlet = makeStrong<EndingOutlet>(node::kVideoOutlet, "Outlet", context);
    for (int i = 0; i < 2'000 && outlet->staysStopped; ++i) {
        outlet->isEnding = outlet->hasEnded = false;
        outlet->start();
        while (!outlet->isEnding) std::this_thread::yield();
        for (volatile int wait = i % 500; wait > 0;) wait = wait - 1;
        outlet->stop();
    }
    EXPECT_TRUE(outlet->staysStopped);
}

}  // namespace
}  // namespace com::zq::qxm::player
