/*
 * Plays 150 pictures through a RenderController in simulated time and checks how evenly they are
 * shown, how many are dropped and how far they are from the sound. Playback describes a scenario
 * as functions of the time or of the picture's number; run() feeds the clocks, asks decide() and
 * moves the time on by what it answers. No real clock or thread takes part, so results can be
 * compared exactly. A test overrides just the functions that its scenario needs, the last but one
 * group drives the controller by hand.
 */
#include "engine/video/RenderController.h"

#include <gtest/gtest.h>

#include <functional>

namespace com::zq::qxm::player {
namespace {

constexpr int64_t kFrameMs = 40;
constexpr int kPictures = 150;

// A playback in simulated time.
struct Playback {
    std::function<int64_t(int)> ptsOf = [](int picture) { return picture * kFrameMs; };
    std::function<std::optional<int64_t>(int64_t)> heardAt = [](int64_t now) { return now; };
    std::function<int64_t(int)> decodedAt = [](int) { return 0; };
    int64_t costMs = 0;  // of showing a picture
    std::function<bool(int64_t)> timesAgreeAt = [](int64_t) { return false; };
    // The default keeps isOvertaken() false, since no stamp is ahead of it; a test for stray
    // stamps has to set a real value.
    std::function<int64_t(int64_t)> newestAt = [](int64_t) { return INT64_MAX; };  // of the pictures received
    RenderController::Settings settings{.lateMs = 40, .maxDropsInARow = 2, .unrelatedMs = 10000};

    struct Result {
        int dropped = 0;
        int64_t longestStandMs = 0;
        int64_t endMs = 0;
        int64_t largestOffsetMs = 0, largestShownOffsetMs = 0;
        std::optional<int64_t> offsetAtEndMs;
    };
    Result run() const {
        // The sound clock is what is heard, the player's follows it, and the own one is left to
        // the controller. Without sound the player's clock stays unset until the controller starts
        // it.
        AVClock sound, player, own;
        RenderController controller(player, own, settings);
        Result result;
        int64_t now = 0, lastShown = 0;
        for (int picture = 0; picture < kPictures;) {
            if (const auto heard = heardAt(now)) {
                sound.setTime(*heard, now);
                player.follow(sound, now);
            }
            if (decodedAt(picture) > now) {
                // Moves on in steps of 1 ms, so the sound is still fed to the clocks while the
                // decoder is stuck.
                ++now;
                continue;
            }
            controller.setReceived(timesAgreeAt(now), newestAt(now));
            const auto decision = controller.decide(
                ptsOf(picture),
                decodedAt(picture + 1) <= now ? RenderController::kDecoded : RenderController::kNone, now);
            now += decision.waitMs;
            // The same picture is asked about again after the wait, with clocks brought up to
            // date.
            if (decision.action == RenderController::Decision::kWait) continue;
            ++picture;
            // Without an offset, as while a jump passes, this counts as 0, so the maximum covers
            // only the times when sound and pictures are compared.
            result.largestOffsetMs =
                std::max(result.largestOffsetMs, std::abs(controller.offsetToSoundMs().value_or(0)));
            if (decision.action == RenderController::Decision::kDrop) {
                ++result.dropped;
            } else {
                // The time between two shown pictures; dropped ones lengthen it.
                result.longestStandMs = std::max(result.longestStandMs, now - std::exchange(lastShown, now));
                result.largestShownOffsetMs =
                    std::max(result.largestShownOffsetMs, std::abs(controller.offsetToSoundMs().value_or(0)));
                controller.setCost(costMs);
                now += costMs;
            }
        }
        result.endMs = now;
        result.offsetAtEndMs = controller.offsetToSoundMs();
        return result;
    }
};

constexpr auto always = [](int64_t) { return true; };

// The time of both streams jumps at 2 s, and the sound gets there earlier or later.
TEST(RenderController, PlaysEvenlyAcrossJumpsOfTheTime) {
    for (const int64_t jumpMs : {0, 3000, -1500, -30000, 3600000}) {
        for (const int64_t soundLagMs : {-200, 0, 200}) {
            SCOPED_TRACE(testing::Message() << jumpMs << " ms, the sound " << soundLagMs << " ms later");
            Playback playback;
            playback.ptsOf = [&](int picture) { return picture * kFrameMs + (picture >= 50 ? jumpMs : 0); };
            playback.heardAt = [&](int64_t now) { return now + (now >= 2000 + soundLagMs ? jumpMs : 0); };
            const auto result = playback.run();
            // A gap that may be real is waited out until the sound has jumped too.
            const bool waits = jumpMs == 3000 && soundLagMs > 0;
            EXPECT_LE(result.longestStandMs, waits ? soundLagMs + 100 : kFrameMs + 10);
            EXPECT_LE(result.dropped, waits ? 4 : 0);
            EXPECT_LE(result.largestOffsetMs, waits ? soundLagMs + 50 : 50);
            EXPECT_EQ(result.offsetAtEndMs, 0);
        }
    }
}

TEST(RenderController, DropsLatePicturesOnlyWhereThatHelps) {
    Playback hiccup;
    hiccup.decodedAt = [](int picture) { return picture >= 50 ? 2400 : 0; };
    // At 2400 ms, pictures 50 to 58 are 400 to 80 ms late, and 59 passes with exactly 40. Showing
    // costs no time here, so the pattern is drop, drop, show, three times over.
    EXPECT_EQ(hiccup.run().dropped, 6);  // of the nine late ones, never three in a row
    EXPECT_EQ(hiccup.run().offsetAtEndMs, 0);

    Playback alwaysLate;
    // When a picture arrives its successor is still 40 ms away, so dropping it would leave nothing
    // to show.
    alwaysLate.decodedAt = [](int picture) { return picture * kFrameMs + 150; };
    EXPECT_EQ(alwaysLate.run().dropped, 0);
}

TEST(RenderController, LeavesOutWhatComesWhileAPictureIsShown) {
    for (const int64_t costMs : {30, 100, 300}) {
        Playback slow;
        slow.costMs = costMs;
        // With a cost of 100 ms, the picture for 40 ms is 60 late and dropped, and the one for 80
        // is shown 20 late. With 300 ms, six are dropped in a row: the 300 / 40 = 7.5 missed
        // pictures are added to the limit of two.
        EXPECT_LE(slow.run().largestShownOffsetMs, 50) << costMs;
    }
}

TEST(RenderController, FollowsTheSoundHoweverFarAPictureIsFromIt) {
    Playback stuck;
    stuck.timesAgreeAt = always;
    stuck.settings.unrelatedMs = 1000;
    // Picture 50 is 1500 ms late, beyond unrelatedMs, but agreeing stamps keep it related, so the
    // controller catches up by dropping.
    stuck.decodedAt = [](int picture) { return picture >= 50 ? 3500 : 0; };
    EXPECT_EQ(stuck.run().offsetAtEndMs, 0);

    Playback paused;
    paused.timesAgreeAt = always;
    // The gap exceeds both 10000 ms limits. As the stamps agree, it is waited out instead of being
    // taken for a jump.
    paused.ptsOf = [](int picture) { return picture * kFrameMs + (picture >= 50 ? 12'000 : 0); };
    EXPECT_EQ(paused.run().offsetAtEndMs, 0);
    EXPECT_EQ(paused.run().largestOffsetMs, 0);

    Playback lateSound;  // it comes 1.8 s later than its pictures
    lateSound.timesAgreeAt = always;
    // The pictures start alone after 500 ms and are at about 1300 when the sound begins at 0. They
    // then wait for it.
    lateSound.heardAt = [](int64_t now) { return now < 1800 ? std::nullopt : std::optional(now - 1800); };
    EXPECT_EQ(lateSound.run().offsetAtEndMs, 0);
    EXPECT_LE(lateSound.run().largestOffsetMs, 50);
}

TEST(RenderController, KeepsItsOwnPaceWithoutFittingSound) {
    Playback silent, unrelated, ignoring;
    silent.heardAt = [](int64_t) { return std::nullopt; };
    unrelated.heardAt = [](int64_t now) { return now + 60000; };
    ignoring.heardAt = [](int64_t now) { return now * 2; };
    ignoring.settings.ignoreSound = true;
    for (const Playback* playback : {&silent, &unrelated, &ignoring}) {
        const auto result = playback->run();
        EXPECT_EQ(result.dropped, 0);
        // The last picture is due at 149 * 40 = 5960 ms. Only the silent playback first waits 500
        // ms for sound, in polls of 4 ms.
        EXPECT_NEAR(result.endMs, (kPictures - 1) * kFrameMs, playback == &silent ? 510 : 0);
    }

    Playback wavering;  // the formater, which sees the stamps first, takes them for related for a moment
    // The pictures are an hour early, which no gap before them explains, so they count as
    // unrelated even while the stamps are said to agree.
    wavering.heardAt = [](int64_t now) { return now - 3'600'000; };
    wavering.timesAgreeAt = [](int64_t now) { return now >= 2000 && now < 2100; };
    EXPECT_LE(wavering.run().longestStandMs, 200);
}

TEST(RenderController, WaitsForNoPicturesThatWereLeftOut) {
    constexpr int64_t kLeftOutMs = 5000, kOtherTimeMs = 3'600'000;
    AVClock sound, player, own;
    RenderController controller(player, own, Playback().settings);
    controller.setReceived(false, kLeftOutMs);
    sound.setTime(kOtherTimeMs, 0);
    player.follow(sound, 0);
    EXPECT_EQ(controller.decide(0, RenderController::kNone, 0).action, RenderController::Decision::kShow);
    controller.noteGap();
    // After noteGap() a step above 500 ms is a jump, and the picture is due at once. Otherwise
    // 5000 ms would pass for a real gap, and the answer would be the longest single wait, 50 ms,
    // which is above the 40 allowed.
    EXPECT_LE(controller.decide(kLeftOutMs, RenderController::kNone, kFrameMs).waitMs, kFrameMs);
}

TEST(RenderController, WaitsForNoTimeThatWontCome) {
    Playback stray;  // one of the first pictures, for which a stamp is still believed
    stray.timesAgreeAt = always;
    // Picture 10 is stamped 9400 while the newest is near 560, so it is overtaken. The step back
    // to 440 is then handled as another jump.
    stray.ptsOf = [](int picture) { return picture * kFrameMs + (picture == 10 ? 9000 : 0); };
    stray.newestAt = [](int64_t now) { return now + 200; };
    Playback strayWithoutSound = stray, strayBesideIgnoredSound = stray;
    strayWithoutSound.heardAt = [](int64_t) { return std::nullopt; };
    strayBesideIgnoredSound.settings.ignoreSound = true;

    Playback behind;  // the stamps agree again, but the sound from before that is still heard
    behind.timesAgreeAt = always;
    behind.heardAt = [](int64_t now) { return now < 2000 ? now - 3'600'000 : now; };

    for (const Playback* playback : {&stray, &strayWithoutSound, &strayBesideIgnoredSound, &behind}) {
        const auto result = playback->run();
        // The silent playback includes the 500 ms in which the first picture stands until sound is
        // given up.
        EXPECT_LE(result.longestStandMs, playback == &strayWithoutSound ? 550 : 2 * kFrameMs + 10);
        EXPECT_LE(result.dropped, 2);
        EXPECT_EQ(result.offsetAtEndMs.value_or(0), 0);
    }
}

}  // namespace
}  // namespace com::zq::qxm::player
