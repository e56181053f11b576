/*
 * Feeds a PacketAligner from packets made up in a lambda, so no file or demuxer is needed. One
 * test looks at the first sound that comes out after align(), the other at how much align() reads
 * when the leading track is missing.
 */
#include "engine/demux/PacketAligner.h"

#include <gtest/gtest.h>

#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {
namespace {

constexpr int32_t kVideo = AVSource::kVideo, kAudio = AVSource::kAudio;
constexpr int64_t kStepMs = 40;

// A film that goes on after a seek: every second packet is sound, with times of its own.
PacketAligner::Read filmFrom(int64_t pictureMs, int64_t soundMs) {
    return [=, count = int64_t{}](AVPacket* packet) mutable {
        const int64_t step = count / 2 * kStepMs;
        // Two packets in a row share a step, as count / 2 is 0 for counts 0 and 1; the sound comes
        // first.
        packet->stream_index = count++ % 2 == 0 ? kAudio : kVideo;
        packet->dts = packet->pts = step + (packet->stream_index == kAudio ? soundMs : pictureMs);
        packet->duration = kStepMs;
        return int32_t{Demuxer::kPacket};
    };
}

TEST(PacketAligner, LeavesOutWhatLiesBeforeTheLeadingTrackButNoOtherTime) {
    const std::tuple<int64_t, int64_t, int64_t> cases[] = {
        // a seek to 60 s
        {60'000, 60'000, 60'000},
        {60'000, 55'000, 60'000},
        {3'660'000, 60'000, 60'000},  // an hour behind its pictures
    };
    for (const auto& [pictureMs, soundMs, firstSoundMs] : cases) {
        SCOPED_TRACE(testing::Message() << pictureMs << ", " << soundMs);
        PacketAligner aligner(filmFrom(pictureMs, soundMs));
        aligner.align(kVideo, 60'000);
        std::optional<int64_t> heardMs;
        for (int i = 0; i < 500 && !heardMs; ++i) {
            const PacketPtr packet = makePacket();
            ASSERT_EQ(aligner.read(packet.get()), Demuxer::kPacket);
            if (packet->stream_index == kAudio) heardMs = packet->dts;
        }
        ASSERT_TRUE(heardMs);
        // Sound from 55,000 is heard from 59,960 on, since that packet ends right at 60,000 and is
        // kept.
        EXPECT_NEAR(*heardMs, firstSoundMs, 2 * kStepMs);
    }
}

TEST(PacketAligner, GivesUpWhereTheLeadingTrackNeverComes) {
    int packets = 0;
    PacketAligner aligner([&](AVPacket* packet) {
        packet->stream_index = kAudio;
        // As the time stands still, the number of packets queued has to end the search.
        packet->dts = packet->pts = 0;
        return int32_t{++packets < 100'000 ? Demuxer::kPacket : Demuxer::kEnd};
    });
    aligner.align(kVideo, 60'000);
    EXPECT_LT(packets, 10'000);
}

}  // namespace
}  // namespace com::zq::qxm::player
