// What a container tells of a track, in the terms of the engine and of the media library.
#pragma once

#include <cstdint>
#include <vector>

#include "runtime/engine/CodecId.h"

extern "C" {
#include <libavcodec/codec_id.h>
}

namespace com::zq::qxm::player {

class StreamParameter;

// Fields that the container doesn't tell are 0.
struct TrackFormat {
    int32_t codecId = CodecId::kUnknown;
    std::vector<uint8_t> extradata;
    int32_t width = 0, height = 0;
    int32_t rotation = 0;
    double frameRate = 0;
    int32_t sampleRate = 0, channels = 0;
    int32_t bitsPerSample = 0, blockAlign = 0;

    bool operator==(const TrackFormat&) const = default;

    // A new parameter, which the caller owns.
    StreamParameter* toParameter(int32_t mediaKind) const;
};

int32_t toEngineCodecId(AVCodecID id);
AVCodecID toLibraryCodecId(int32_t codecId);

}  // namespace com::zq::qxm::player
