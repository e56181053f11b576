/*
 * Builds streams in order of sending, feeds them to a TrackPresence, and adds up how long it calls
 * each track absent. The sums are compared with what the way of sending should give.
 */
#include "engine/demux/TrackPresence.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <vector>

namespace com::zq::qxm::player {
namespace {

constexpr int32_t kVideo = 0, kAudio = 1;

// Sending time and stamp are separate, so a track can be late without its stamps showing it.
struct Packet {
    int64_t sentMs;
    int32_t track;
    int64_t dtsMs;
};

// Pictures and sound without end, each sent at its own time; negative: never.
std::vector<Packet> stream(int64_t pictureMs, const std::function<int64_t(int32_t, int64_t)>& sentAt) {
    std::vector<Packet> packets;
    for (int64_t dts = 0; dts < 20'000; ++dts) {
        for (const int32_t track : {kVideo, kAudio}) {
            if (dts % (track == kVideo ? pictureMs : 23) != 0) continue;
            if (const int64_t sent = sentAt(track, dts); sent >= 0) packets.push_back({sent, track, dts});
        }
    }
    // Stable, so packets sent at the same moment keep the order of their stamps, as in a bunch,
    // and a picture stays ahead of sound with the same stamp.
    std::ranges::stable_sort(packets, {}, &Packet::sentMs);
    return packets;
}

TEST(TrackPresence, TellsAnAbsentTrackFromALateOne) {
    const struct {
        const char* name;
        int64_t pictureMs;
        std::function<int64_t(int32_t track, int64_t dts)> sentAt;
        // Met to within 100 ms or a sixth, whichever is more: 5000 allows 833.
        int64_t absentMs[2];  // of pictures and sound, in all
    } cases[] = {
        {"both all the time", 40, [](int32_t, int64_t dts) { return dts; }, {0, 0}},
        {"a picture a second", 1000, [](int32_t, int64_t dts) { return dts; }, {1000, 0}},  // at first
        {"pictures come 1.8 s later than their sound",
         40,
         [](int32_t track, int64_t dts) { return dts + (track == kVideo ? 1800 : 0); },
         {1800, 1800}},  // at the start and at the end
        {"sound comes in bunches",
         40,
         [](int32_t track, int64_t dts) { return track == kAudio ? dts / 500 * 500 + 499 : dts; },
         {0, 800}},  // at first
        {"no sound", 40, [](int32_t track, int64_t dts) { return track == kAudio ? -1 : dts; }, {0, 20'000}},
        {"sound pauses again and again",
         40,
         [](int32_t track, int64_t dts) { return track == kAudio && dts % 2000 > 1000 ? -1 : dts; },
         {0, 10'000}},
        {"pictures pause for 5 s",
         40,
         [](int32_t track, int64_t dts) { return track == kVideo && dts / 5000 == 1 ? -1 : dts; },
         {5000, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TrackPresence presence;
        int64_t absentMs[2] = {}, lastMs = 0;
        for (const Packet& packet : stream(c.pictureMs, c.sentAt)) {
            // Asked before the packet is added, because the time since the last packet belongs to
            // the state that held until now.
            for (const int32_t track : {kVideo, kAudio})
                if (presence.isAbsent(track)) absentMs[track] += packet.sentMs - lastMs;
            lastMs = packet.sentMs;
            presence.add(packet.track, packet.dtsMs);
        }
        // Each time it takes a moment to be clear.
        for (const int32_t track : {kVideo, kAudio})
            EXPECT_NEAR(absentMs[track], c.absentMs[track], std::max<int64_t>(100, c.absentMs[track] / 6))
                << (track == kVideo ? "pictures" : "sound");
    }
}

TEST(TrackPresence, StampsThatAreFarApartWhereATrackBeginsMakeTheOtherOneNoAbsentOne) {
    TrackPresence presence;
    for (int64_t dts = 0; dts <= 2000; dts += 40) presence.add(kVideo, dts);
    presence.add(kAudio, 2000);
    // The sound's first step is 11'000 ms, but no picture came meanwhile, so the step counts as 0
    // and the pictures don't seem to be overdue. Counted in full, it would make them look absent
    // at once.
    presence.add(kAudio, 13'000);
    EXPECT_FALSE(presence.isAbsent(kVideo));
}

}  // namespace
}  // namespace com::zq::qxm::player
