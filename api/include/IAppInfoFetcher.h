// The host's answers to what the library asks about the application.
#pragma once

#include <cstdint>
#include <string>

#include "platform/export.h"

namespace tesselplayer::orvane {

// Both operations answer a JSON text that was made with malloc, or null; the library frees it.
class ORVANE_EXPORT IAppInfoFetcher {
public:
    virtual ~IAppInfoFetcher() = default;

    // The application as events shall report it: {"app_id": "...", "app_version": "...", "uid": "...", ...}
    virtual char* fetchAppInfo() = 0;
    // The file of an audio model: {"status": 1, "path": "..."}. Kind 1 balances live sound, 2 measures sound.
    virtual char* fetchInfo(const int32_t& kind, const std::string& modelName) = 0;
};

}  // namespace tesselplayer::orvane
