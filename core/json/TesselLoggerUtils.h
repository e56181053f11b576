// Helpers for building reported events.
#pragma once

#include "core/json/TesselJSON.h"

namespace tesselplayer::base {

struct TesselLoggerUtils {
    static void mergeIfNotEmpty(TesselJSONObject& target, const TesselJSONObject& source) {
        if (!source.empty()) target.merge(source, true);
    }
};

}  // namespace tesselplayer::base
