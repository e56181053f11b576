// Lets the tracks begin together after a seek, and where live sound has a playlist of its own.
#pragma once

#include <deque>
#include <functional>

#include "engine/demux/Demuxer.h"
#include "engine/demux/LibraryObjects.h"

namespace com::zq::qxm::player {

// Each track may go on at a place of its own. What lies before the leading one would set the clock back.
class PacketAligner {
public:
    using Read = std::function<int32_t(AVPacket*)>;  // as Demuxer::read

    explicit PacketAligner(Read readNext) : mReadNext(std::move(readNext)) {}

    int32_t read(AVPacket* packet);
    void reset();
    void align(int32_t leading, int64_t timeMs);  // INT64_MAX: whenever that track begins

private:
    const Read mReadNext;
    std::deque<PacketPtr> mReadAhead;
    std::array<std::optional<int64_t>, Demuxer::kMediaKinds> mBeginMs;  // of each track's next packet
};

}  // namespace com::zq::qxm::player
