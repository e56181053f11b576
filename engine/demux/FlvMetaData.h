// The "onMetaData" script tag of an FLV stream.
#pragma once

#include <optional>
#include <string>

#include "engine/demux/ByteReader.h"

namespace com::zq::qxm::player {

// Numbers that are missing or absurd are 0.
struct FlvMetaData {
    // Empty for other script tags. Of a damaged one it keeps the members before the damage.
    static std::optional<FlvMetaData> parse(Bytes tag);

    std::string json;  // the numbers, flags and texts of the top level
    int64_t durationMs = 0;
    int32_t width = 0, height = 0;
    double frameRate = 0;
};

}  // namespace com::zq::qxm::player
