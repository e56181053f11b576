// Feeds the FLV reader, and the NAL and SEI handling behind it, with whatever bytes the fuzzer comes up with.
#include "engine/demux/FlvDemuxer.h"
#include "engine/demux/LibraryObjects.h"
#include "engine/demux/NalUnits.h"
#include "engine/demux/TestInput.h"
#include "engine/demux/Timeline.h"
#include "runtime/engine/AVSource.h"

using namespace com::zq::qxm;
using namespace com::zq::qxm::player;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    FlvDemuxer demuxer(std::make_unique<MemorySource>(asText({data, size})));
    if (demuxer.open() != 0) return 0;

    const PacketPtr packet = makePacket();
    Timeline timeline(10000);
    std::vector<uint8_t> copy;
    for (int32_t result; (result = demuxer.read(packet.get())) >= 0 && result != Demuxer::kEnd;) {
        if (result != Demuxer::kPacket) continue;
        timeline.offsetFor(packet->stream_index, packet->dts);
        // A block of its exact size, so that the sanitizer sees a read beyond it.
        const std::vector<uint8_t> bytes(packet->data, packet->data + packet->size);
        const TrackFormat& format = *demuxer.format(packet->stream_index);
        if (std::optional<NalFraming> framing = NalFraming::parse(format.codecId, format.extradata)) {
            copy.clear();
            framing->appendAnnexB(bytes, &copy);
            framing->isRandomAccess(bytes);
            framing->forEachSeiMessage(bytes,
                                       [&](uint32_t, Bytes sei) { copy.assign(sei.begin(), sei.end()); });
        }
        av_packet_unref(packet.get());
    }
    if (demuxer.isSeekable() && demuxer.seek(static_cast<int64_t>(size)) == 0) demuxer.read(packet.get());
    return 0;
}
