// What the tests of the demuxers expect to get.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/demux/FlvDemuxer.h"
#include "engine/demux/LibraryObjects.h"
#include "engine/demux/TestInput.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

struct Content {
    std::vector<int64_t> dts[Demuxer::kMediaKinds];  // by media kind
    std::optional<int64_t> firstKeyPts;
    int formats = 0;
    int32_t result = 0;
};

inline Content readAll(Demuxer& demuxer) {
    Content content;
    const PacketPtr packet = makePacket();
    // Ends at kEnd or at an error, and whichever it was stays in the result. The packet is
    // released in the loop's header, so that this also happens after a continue.
    for (; content.result >= 0 && content.result != Demuxer::kEnd; av_packet_unref(packet.get())) {
        content.result = demuxer.read(packet.get());
        content.formats += content.result == Demuxer::kFormat;
        if (content.result != Demuxer::kPacket) continue;
        // The demuxer's stream index is the media kind itself, hence the index into dts.
        content.dts[packet->stream_index].push_back(packet->dts);
        const bool isKeyFrame = packet->stream_index == AVSource::kVideo && packet->flags & AV_PKT_FLAG_KEY;
        if (isKeyFrame && !content.firstKeyPts) content.firstKeyPts = packet->pts;
    }
    return content;
}

inline Content readFlv(const std::string& bytes) {
    FlvDemuxer demuxer(std::make_unique<MemorySource>(bytes));
    const int32_t result = demuxer.open();
    // After a failed open the content holds nothing but the error, so a test can check the result
    // in the same way for both failures.
    return result != 0 ? Content{{}, {}, 0, result} : readAll(demuxer);
}

}  // namespace com::zq::qxm::player
