// The host's settings, looked up by key: what its settings service holds for this library.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace tesselplayer::orvane {

// The library takes over a bundle that is handed to it, reads what it needs at once and deletes the bundle.
// Every operation answers the given default for a key that the bundle doesn't hold.
class ORVANE_EXPORT ILiveSettingBundle {
public:
    virtual ~ILiveSettingBundle() = default;

    virtual char* getString(const char* key, const char* defaultValue) = 0;  // made with malloc, or null
    virtual float getFloat(const char* key, float defaultValue) = 0;
    virtual int64_t getLong(const char* key, int64_t defaultValue) = 0;
    virtual int32_t getInt(const char* key, int32_t defaultValue) = 0;
    virtual bool getBool(const char* key, bool defaultValue) = 0;
};

}  // namespace tesselplayer::orvane
