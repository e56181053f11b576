/*
 * Unit tests that drive SoundHold by hand: a paused clock is set to a time, the Streams fields
 * describe what has come, and the verdict, the halt and the clock are checked. Real time enters
 * only as the nowMs given to judgePicture, so nothing here sleeps. Each table row gets a Playback
 * of its own, as a hold remembers what it has stood for.
 */
#include "engine/player/playback/SoundHold.h"

#include <gtest/gtest.h>

namespace com::zq::qxm::player {
namespace {

// The clock stands, so that only the test moves it.
struct Playback {
    Playback() {
        clock.pause();
        // Far above the frame times in the tests, so that nothing counts as stray until a test
        // lowers one of them.
        streams.newestPts = streams.newestSoundPts = 100'000;
        streams.picturesCanCome = streams.soundDrives = true;
        // Without a value isRelated and isEarly are false for every frame, and nothing would be
        // held.
        streams.unrelatedMs = 10'000;
    }

    AVClock clock;
    int64_t haltedForMs = -1;
    // The clock reference and the captured this both point into this object, so a Playback must
    // not be copied or moved.
    SoundHold hold{clock, [this](int64_t forMs) { haltedForMs = forMs; }};
    SoundHold::Streams streams;
};

TEST(SoundHold, StandsUntilLatePicturesHaveGotThere) {
    // The hold ends at 5000: at 4900 there are 100 ms left, later none. At -3'600'000 the distance
    // exceeds the 2020 of the hold plus 100, so it counts as over.
    const std::pair<int64_t, bool> cases[] = {
        {4900, true}, {5000, false}, {-3'600'000, false}, {90'000, false}};
    for (const auto& [clockMs, goesOn] : cases) {
        SCOPED_TRACE(clockMs);
        Playback playback;
        playback.clock.setTime(5000);
        playback.streams.lastSoundPts = 5200;
        playback.streams.lastPicturePts = 3000;
        playback.streams.reachedPts = 3040;
        EXPECT_EQ(playback.hold.judgePicture(3040, playback.streams, 0), SkipManager::kPass);
        EXPECT_FALSE(playback.hold.isHolding()) << "it may be the only one";
        EXPECT_EQ(playback.hold.judgePicture(3080, playback.streams, 600), SkipManager::kPass);
        ASSERT_TRUE(playback.hold.isHolding());
        // 3080 is 1920 behind the clock's 5000, and the hold adds a margin of 100.
        EXPECT_EQ(playback.haltedForMs, 2020);
        EXPECT_EQ(playback.clock.getTime(), 2980) << "back to the pictures";
        playback.clock.setTime(clockMs);
        EXPECT_EQ(playback.hold.leftMs(playback.streams.newestSoundPts) > 0, goesOn);
    }
}

TEST(SoundHold, StandsForNoPicturesThatAreLateBesideSoundFromTheFuture) {
    for (const bool isKnownAtOnce : {true, false}) {
        SCOPED_TRACE(isKnownAtOnce);
        Playback playback;
        playback.clock.setTime(9000);
        playback.streams.lastSoundPts = 9200;
        playback.streams.lastPicturePts = playback.streams.reachedPts = 3000;
        if (isKnownAtOnce) playback.streams.newestSoundPts = 3500;
        for (int i = 0; i < 2; ++i) playback.hold.judgePicture(3040 + i, playback.streams, 600 * i);
        EXPECT_EQ(playback.hold.isHolding(), !isKnownAtOnce);
        EXPECT_TRUE(!playback.hold.isHolding() || playback.hold.leftMs(3500) == 0);
    }
}

TEST(SoundHold, LeavesOutSoundFromTheFutureOnceTheRightOneHasCome) {
    Playback playback;
    playback.clock.setTime(9000);
    playback.streams.lastSoundPts = 9000;
    playback.streams.lastPicturePts = playback.streams.nextPicturePts = 3000;
    EXPECT_EQ(playback.hold.judgeSound(9020, playback.streams), SkipManager::kPass);
    playback.streams.newestPts = 3500;
    // 9020 is past 3500 + 200 and 6020 ahead of the next picture, where 1000 is allowed.
    EXPECT_EQ(playback.hold.judgeSound(9020, playback.streams), SkipManager::kDrop);
    playback.streams.nextPicturePts = 8900;  // the stream's time has begun anew behind both
    EXPECT_EQ(playback.hold.judgeSound(9020, playback.streams), SkipManager::kPass);
}

TEST(SoundHold, StandsAgainUnlessThePicturesTimeStands) {
    // The first round holds for 4000. 5000 is later and 0 more than 1000 earlier, so both count as
    // new times.
    const std::pair<int64_t, bool> cases[] = {{5000, true}, {4000, false}, {0, true}};  // after a restart
    for (const auto& [secondPts, isHeldAgain] : cases) {
        SCOPED_TRACE(secondPts);
        Playback playback;
        int64_t nowMs = 0;
        for (const int64_t pts : {int64_t{4000}, secondPts}) {
            playback.clock.setTime(pts + 2000);
            playback.streams.lastSoundPts = pts + 2000;
            playback.streams.lastPicturePts = playback.streams.reachedPts = pts;
            if (playback.hold.isHolding()) playback.hold.release();
            for (int i = 0; i < 2; ++i) playback.hold.judgePicture(pts, playback.streams, nowMs += 600);
        }
        EXPECT_EQ(playback.hold.isHolding(), isHeldAgain);
    }
}

TEST(SoundHold, WaitsForPicturesBehindAGapAsLongAsTheyTake) {
    Playback playback;
    playback.clock.setTime(5000);
    playback.streams.lastSoundPts = 5000;
    playback.streams.lastPicturePts = playback.streams.nextPicturePts = 5040;
    EXPECT_EQ(playback.hold.judgeSound(5100, playback.streams), SkipManager::kPass) << "no gap";
    // The wait lasts until 5000 + 1960 + 500 = 7460 by the clock: 6900 is within it, 7600 past it.
    EXPECT_EQ(playback.hold.judgeSound(7000, playback.streams), SkipManager::kHold);
    playback.clock.setTime(6900);
    EXPECT_EQ(playback.hold.judgeSound(7000, playback.streams), SkipManager::kHold);
    playback.clock.setTime(7600);  // but the pictures haven't moved
    EXPECT_EQ(playback.hold.judgeSound(7000, playback.streams), SkipManager::kPass);
}

}  // namespace
}  // namespace com::zq::qxm::player
