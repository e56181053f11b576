// What the logger asks of the media player that it reports on.
#pragma once

#include <cstdint>

#include "module/config/TesselOptionSource.h"

namespace tesselplayer::module {

// Called from any thread, with the logger's lock held.
class TesselMetricSource : public TesselOptionSource {
public:
    virtual int32_t getInstanceId() const = 0;  // its name in the log
    virtual float getVolume() const = 0;
    // Whether the logger will hear of this engine's release: it runs, and a stop manager watches over it.
    virtual bool expectsRelease() const = 0;

    // A number option of any type.
    int64_t getNumber(const TesselOptionKey& key, int32_t defaultValue) const {
        using Type = TesselOptionKey::ValueType;
        if (key.valueType() == Type::kInt) return getIntOption(key, defaultValue);
        if (key.valueType() == Type::kLong) return getLongOption(key, defaultValue);
        return static_cast<int64_t>(getFloatOption(key, static_cast<float>(defaultValue)));
    }
};

}  // namespace tesselplayer::module
