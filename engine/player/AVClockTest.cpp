/*
 * Checks the clock with made-up moments passed as nowMs, so no test waits or depends on the
 * machine's speed. The cases cover running on, the kNoBack kind and following a leader.
 */
#include "engine/player/AVClock.h"

#include <gtest/gtest.h>

namespace com::zq::qxm::player {
namespace {

TEST(AVClock, RunsOnAtItsSpeedAndStandsWhilePaused) {
    constexpr int64_t kPts = int64_t{1} << 33;  // a stream that has run for months
    AVClock clock;
    EXPECT_EQ(clock.getTime(500), 0);
    clock.setTime(kPts, 1000);
    EXPECT_EQ(clock.getTime(1101), kPts + 101);
    clock.setSpeed(2, 1200);
    // 200 ms at speed 1 and 100 ms at speed 2 make 400.
    EXPECT_EQ(clock.getTime(1300), kPts + 400);
    clock.pause(1300);
    clock.pause(1400);
    EXPECT_EQ(clock.getTime(5000), kPts + 400);
    clock.resume(5000);
    // The second resume must change nothing: 50 ms at speed 2 are counted from 5000.
    clock.resume(5010);
    EXPECT_EQ(clock.getTime(5050), kPts + 500);
}

TEST(AVClock, TheNoBackKindFallsOnlyAtAReset) {
    AVClock clock(AVClock::kNoBack);
    clock.setTime(1000, 0);
    EXPECT_EQ(clock.getTime(100), 1100);
    clock.setTime(1000, 100);
    // The clock itself is at 1050 here, but 1100 has been read before.
    EXPECT_EQ(clock.getTime(150), 1100);
    clock.reset();
    clock.setTime(10, 150);
    EXPECT_EQ(clock.getTime(150), 10);
}

TEST(AVClock, EvensOutItsLeadersUnevennessButFollowsAJump) {
    AVClock sound, clock;
    for (int64_t now = 0; now < 2000; now += 23) {
        // The leader is alternately 0 and 12 ms ahead, so the follower settles between 5.6 and
        // 6.4.
        sound.setTime(now + (now % 2 ? 12 : 0), now);
        clock.follow(sound, now);
        if (now > 1000) {
            EXPECT_NEAR(clock.getTime(now), now + 6, 1);
        }
    }
    sound.setTime(9000, 2000);
    clock.follow(sound, 2000);
    EXPECT_EQ(clock.getTime(2000), 9000);
    EXPECT_TRUE(clock.isFollowing(500, 2500));
    EXPECT_FALSE(clock.isFollowing(500, 2501));
}

TEST(Clock, MakesUpForTwoLostSoundPacketsInSteps) {
    constexpr int64_t kPacketMs = 21, kLostMs = 2 * kPacketMs + 1;
    AVClock sound, clock;
    for (int64_t now = 0; now <= 1000; now += kPacketMs) {
        const int64_t before = clock.getTime(now);
        sound.setTime(now < 100 ? now : now + kLostMs, now);
        clock.follow(sound, now);
        // Both times are read at the same now, so the difference is the correction alone, at most
        // 43 / 8 or about 5.4 ms.
        EXPECT_LT(clock.getTime(now) - before, 10) << now;
    }
    EXPECT_NEAR(clock.getTime(1000), 1000 + kLostMs, 1);
}

}  // namespace
}  // namespace com::zq::qxm::player
