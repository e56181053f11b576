/*
 * Plays made-up streams of pictures every 40 ms and sound every 23 ms through a Timeline and
 * checks the offsets it returns. The first test bends the stamps with a function from moment to
 * stamp, then compares each track's final time with the true moment. The other tests feed odd but
 * valid stamps, which must come out unchanged, and segments whose one stray stamp must be put
 * right. A Timeline remembers what it was given, so each run makes a new one and feeds it in order
 * of arrival.
 */
#include "engine/demux/Timeline.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <vector>

namespace com::zq::qxm::player {
namespace {

constexpr int32_t kVideo = 0, kAudio = 1;
constexpr int64_t kEndMs = 60'000;

// What a publisher stamps on the packet that belongs to a moment of its recording; nothing: it doesn't come.
using Stamps = std::function<std::optional<int64_t>(int32_t track, int64_t moment)>;

// The moment of the restart gets firstStamp, and later ones count on from there: with (20'000,
// 19'500) the moment 20'040 is stamped 19'540.
Stamps restartsAt(int64_t restart, int64_t firstStamp) {
    return [=](int32_t, int64_t moment) { return moment < restart ? moment : moment - restart + firstStamp; };
}

// The stretch is measured in pictures of 40 ms. One picture means 20'000 to 20'039, in which two
// sound packets fall, at 20'010 and 20'033.
Stamps stray(int32_t strayTrack, int64_t byMs, int packets) {
    return [=](int32_t track, int64_t moment) {
        const bool isStray = track == strayTrack && moment >= 20'000 && moment < 20'000 + packets * 40;
        return moment + (isStray ? byMs : 0);
    };
}

// The late track's first stamp is stray.
Stamps startsLate(int32_t lateTrack, int64_t byMs) {
    return [=](int32_t track, int64_t moment) -> std::optional<int64_t> {
        if (track != lateTrack) return moment;
        if (moment < 5000) return {};
        // The window is one packet step long, so it holds just the first packet: the picture at
        // 5000 or the sound at 5014.
        return moment + (moment < 5000 + (track == kVideo ? 40 : 23) ? byMs : 0);
    };
}

// A restart from a stamp, after and before a time in which one track is missing.
Stamps restartsWithout(int32_t missing, int64_t beforeMs, int64_t afterMs, int64_t firstStamp = 0) {
    // With a firstStamp of 20'000 the stamps don't jump at all, which leaves a plain pause.
    return [=](int32_t track, int64_t moment) -> std::optional<int64_t> {
        if (track == missing && moment >= 20'000 - beforeMs && moment < 20'000 + afterMs) return {};
        return *restartsAt(20'000, firstStamp)(track, moment);
    };
}

// Stamps that agree must stay together, whatever happens, and time must go on.
TEST(Timeline, KeepsTheTracksTogether) {
    struct Case {
        const char* name;
        Stamps stamps;
    };
    std::vector<Case> cases = {
        {"both start anew", restartsAt(20'000, 0)},
        {"both fall about as far as is left alone", restartsAt(20'000, 19'500)},
        {"both leap a little", restartsAt(20'000, 20'600)},
        {"both leap an hour", restartsAt(20'000, 3'600'000)},
        {"the first picture is stamped wrongly",
         [](int32_t track, int64_t moment) {
             // Pictures begin at 1000 and the next is at 1040, so only one gets a wrong stamp,
             // 4000.
             return moment + (track == kVideo && moment < 1030 ? 3000 : 0);
         }},
        {"the first sound is stamped wrongly",
         [](int32_t track, int64_t moment) {
             return moment - (track == kAudio && moment < 1030 ? 3000 : 0);
         }},
        {"pictures pause", restartsWithout(kVideo, 0, 12'000, 20'000)},
        {"sound pauses", restartsWithout(kAudio, 0, 12'000, 20'000)},
    };
    // The lengths fall on different sides of the Timeline's limits: its tolerance of 500 ms, the
    // 1000 ms it lets a track fall back, the 2000 ms after which a track counts as alone, and the
    // 10'000 ms it may leap.
    for (const int64_t pauseMs : {300, 900, 3000, 11'000}) {
        cases.push_back({"sound only before a restart", restartsWithout(kVideo, pauseMs, 0)});
        cases.push_back({"sound only around a restart", restartsWithout(kVideo, pauseMs, pauseMs)});
        cases.push_back({"pictures only before a restart", restartsWithout(kAudio, pauseMs, 0)});
    }
    for (const int32_t track : {kVideo, kAudio}) {
        // Likewise, 600 is just past the tolerance, 3000 is too far back but not too far forward,
        // and 15'000 is too far either way.
        for (const int64_t byMs : {-20'000, -3000, -600, 600, 3000, 15'000, 3'600'000}) {
            for (const int packets : {1, 2, 10, 100})
                cases.push_back({"stray stamps", stray(track, byMs, packets)});
            cases.push_back({"a stray start beside the other track", startsLate(track, byMs)});
        }
    }
    for (const Case& c : cases) {
        // How far the sound lies behind the pictures in the stream.
        for (const int64_t soundLagMs : {0, -15, 400, -400}) {
            SCOPED_TRACE(testing::Message()
                         << c.name << " #" << &c - cases.data() << ", sound lag " << soundLagMs);
            Timeline timeline(10'000);
            int64_t shiftMs[2] = {}, lastMs[2] = {-40, -40}, largestStepBackMs = 0;
            for (int64_t now = 1000; now < kEndMs; ++now) {
                for (const int32_t track : {kVideo, kAudio}) {
                    // With a lag of 400 the sound of moment 1000 arrives together with the picture
                    // of moment 1400.
                    const int64_t moment = track == kAudio ? now - soundLagMs : now;
                    if (moment < 0 || moment % (track == kVideo ? 40 : 23) != 0) continue;
                    const std::optional<int64_t> stamp = c.stamps(track, moment);
                    if (!stamp) continue;
                    const int64_t time = *stamp + timeline.offsetFor(track, *stamp);
                    // The first second isn't judged, since a stray first stamp may need a
                    // correction then.
                    if (now > 2000) largestStepBackMs = std::max(largestStepBackMs, lastMs[track] - time);
                    lastMs[track] = time;
                    // How far the track now is from its true time. At a restart from 0 without
                    // lag, the picture of 20'000 is stamped 0 and gets the offset 20'000, so the
                    // shift stays 0.
                    shiftMs[track] = time - moment;
                }
            }
            // Only the last shifts are compared: the tracks may part for a while, but must have
            // come together by the end.
            EXPECT_EQ(shiftMs[kVideo], shiftMs[kAudio]);
            EXPECT_LE(std::abs(shiftMs[kVideo]), 1000);
            EXPECT_LE(largestStepBackMs, 1000);
        }
    }
}

// A server sends an old key frame first, and what follows it at once; then it may skip to the present.
TEST(Timeline, LeavesTheStampsOfABurstAlone) {
    Timeline timeline(10'000);
    EXPECT_EQ(timeline.offsetFor(kAudio, 12'000), 0);
    for (int64_t dts = 0; dts < 5000; dts += 40) EXPECT_EQ(timeline.offsetFor(kVideo, dts), 0);
    // The pictures leap from 4960 to 12'040, more than 7 s, but land where the sound already is,
    // so no offset is due.
    for (int64_t dts = 12'040; dts < 20'000; dts += 40) {
        EXPECT_EQ(timeline.offsetFor(kVideo, dts), 0);
        EXPECT_EQ(timeline.offsetFor(kAudio, dts), 0);
    }
}

// Each has all of one track before the other, which may begin in a later one, or with a stray stamp.
TEST(Timeline, LeavesTheStampsOfSegmentsAlone) {
    for (const int64_t lengthMs : {2000, 6000, 10'000}) {
        // When the other track begins, and by how much its first stamp is wrong.
        const std::pair<int64_t, int64_t> cases[] = {{0, 0}, {lengthMs, 0}, {0, -20'000}, {0, 3'600'000}};
        for (const auto& [otherBeginsMs, strayMs] : cases) {
            for (const int32_t first : {kVideo, kAudio}) {
                SCOPED_TRACE(testing::Message() << lengthMs << " ms, first " << first << ", the other from "
                                                << otherBeginsMs << " ms, stray by " << strayMs);
                Timeline timeline(10'000, false);
                const auto timeOf = [&](int32_t track, int64_t dts) {
                    const int64_t stamp = dts + (track != first && dts == otherBeginsMs ? strayMs : 0);
                    // Even the stray stamp must come out as its true time: 3'600'000 for a track
                    // that begins at 0 needs an offset of -3'600'000.
                    return stamp + timeline.offsetFor(track, stamp);
                };
                for (int64_t begin = 0; begin < kEndMs; begin += lengthMs) {
                    // The first track's whole segment comes before the other's, so the other one
                    // begins far behind the last time seen.
                    for (const int32_t track : {first, 1 - first}) {
                        if (track != first && begin < otherBeginsMs) continue;
                        for (int64_t dts = begin; dts < begin + lengthMs; dts += track == kVideo ? 40 : 23)
                            ASSERT_EQ(timeOf(track, dts), dts) << track;
                    }
                }
            }
        }
    }
}

// A publisher with a coarse clock.
TEST(Timeline, LeavesStampsAloneThatMoveInSteps) {
    for (const int64_t stepMs : {100, 300, 600, 1000, 4000}) {
        SCOPED_TRACE(stepMs);
        Timeline timeline(10'000);
        for (int64_t now = 0; now < kEndMs; ++now) {
            for (const int32_t track : {kVideo, kAudio}) {
                if (now % (track == kVideo ? 40 : 23) != 0) continue;
                // Rounds down to the clock's step: at 300 ms, the pictures of 280 and 320 are
                // stamped 0 and 300. Many packets in a row share a stamp, then time leaps by a
                // whole step.
                ASSERT_EQ(timeline.offsetFor(track, now / stepMs * stepMs), 0) << now;
            }
        }
    }
}

}  // namespace
}  // namespace com::zq::qxm::player
