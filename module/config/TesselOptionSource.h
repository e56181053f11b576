// Something that knows the current values of engine options: a media player, as its readers see it.
#pragma once

#include <cstdint>
#include <string>

#include "module/config/TesselOptionKey.h"

namespace tesselplayer::module {

// Any thread. The answer is the default where the engine has none: before its start, after its release, and
// for a key that can't be read.
class TesselOptionSource {
public:
    virtual ~TesselOptionSource() = default;

    virtual int32_t getIntOption(const TesselOptionKey& key, int32_t defaultValue) const = 0;
    virtual int64_t getLongOption(const TesselOptionKey& key, int64_t defaultValue) const = 0;
    virtual float getFloatOption(const TesselOptionKey& key, float defaultValue) const = 0;
    virtual std::string getStringOption(const TesselOptionKey& key,
                                        const std::string& defaultValue) const = 0;
};

}  // namespace tesselplayer::module
