/*
 * Opens the source once, reports through onAnswered that this worked, and picks a demuxer by the
 * content. The bytes are only peeked at, so the chosen demuxer starts at the beginning.
 * LibraryDemuxer takes what is neither FLV nor a playlist.
 */
#include "engine/demux/Demuxer.h"

#include <cstring>

#include "engine/demux/FlvDemuxer.h"
#include "engine/demux/HlsDemuxer.h"
#include "engine/demux/LibraryDemuxer.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

int32_t Demuxer::open(const std::string& url, const InputContext& context, std::unique_ptr<Demuxer>* out) {
    std::unique_ptr<ByteSource> source;
    if (const int32_t result = ByteSource::open(url, context, &source)) return result;
    if (context.onAnswered) context.onAnswered();
    // Zeros, so that fewer than three bytes can't match.
    uint8_t signature[3] = {};
    if (const int64_t count = source->peek(signature); count < 0) return static_cast<int32_t>(count);

    const auto keep = [out](auto demuxer) {
        const int32_t result = demuxer->open();
        // On an error *out stays as it was.
        if (result == 0) *out = std::move(demuxer);
        return result;
    };
    if (memcmp(signature, "FLV", sizeof(signature)) == 0)
        return keep(std::make_unique<FlvDemuxer>(std::move(source)));
    if (Playlist::isIn(*source)) {
        if (!context.takesPlaylists) return error::kInvalidData;
        return keep(std::make_unique<HlsDemuxer>(std::move(source), context));
    }
    return keep(std::make_unique<LibraryDemuxer>(std::move(source), context));
}

}  // namespace com::zq::qxm::player
