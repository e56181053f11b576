/*
 * Queues what align() reads while it looks for the leading track, then hands that out before
 * reading on. Packets of the other tracks that end before the leading one begins are dropped, in
 * the queue by align() and later by read().
 */
#include "engine/demux/PacketAligner.h"

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kMaxInterleavingMs = 10'000;
constexpr size_t kMostReadAhead = 1000;  // packets, whose time may stand

}  // namespace

int32_t PacketAligner::read(AVPacket* packet) {
    if (!mReadAhead.empty()) {
        av_packet_move_ref(packet, mReadAhead.front().get());
        mReadAhead.pop_front();
        return Demuxer::kPacket;
    }
    for (;; av_packet_unref(packet)) {
        if (const int32_t result = mReadNext(packet); result != Demuxer::kPacket) return result;
        std::optional<int64_t>& beginMs = mBeginMs[packet->stream_index];
        // With a begin of 60,000, a packet that ends at 59,960 is dropped and one that ends at
        // 60,000 is kept. One that ends at 49,000 is kept too, being over 10 s behind.
        const int64_t endMs = packet->dts + packet->duration;
        // A track that is further behind has a time of its own.
        if (beginMs && endMs < *beginMs && endMs >= *beginMs - kMaxInterleavingMs) continue;
        beginMs.reset();
        return Demuxer::kPacket;
    }
}

void PacketAligner::reset() {
    mReadAhead.clear();
    mBeginMs = {};
}

void PacketAligner::align(int32_t leading, int64_t timeMs) {
    constexpr int64_t kMaxReadAheadMs = 2000;
    for (PacketPtr packet = makePacket(); mReadNext(packet.get()) == Demuxer::kPacket;
         packet = makePacket()) {
        const int64_t dts = packet->dts;
        const bool isLeading = packet->stream_index == leading;
        mReadAhead.push_back(std::move(packet));
        if (isLeading) {
            std::erase_if(mReadAhead,
                          [&](const PacketPtr& other) { return other->dts + other->duration < dts; });
            mBeginMs.fill(dts);
        }
        // With INT64_MAX the time can't end the search, so the number of packets does.
        if (isLeading || dts - kMaxReadAheadMs > timeMs || mReadAhead.size() >= kMostReadAhead) return;
    }
}

}  // namespace com::zq::qxm::player
