// The configuration documents that the host gives for the whole library. Any thread.
#pragma once

#include <cstdint>

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

struct TesselGlobalConfig {
    enum Type : int32_t { kApp, kRemoteSettings };

    // Keeps the document in place of the one before. False, with a logged reason, for a text that is no JSON
    // object with members. Documents of other types are checked, but not kept.
    static bool update(int32_t type, const char* json);

    static base::TesselJSONObject get(Type type);
};

}  // namespace tesselplayer::module
