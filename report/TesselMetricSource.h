// What the logger asks of the media player that it reports on.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::module {

class TesselOptionKey;

// Called from any thread, with the logger's lock held.
class TesselMetricSource {
public:
    virtual ~TesselMetricSource() = default;

    // The default comes back when the engine has no answer.
    virtual int32_t getIntOption(const TesselOptionKey& key, int32_t defaultValue) const = 0;
    virtual int64_t getLongOption(const TesselOptionKey& key, int64_t defaultValue) const = 0;
    virtual float getFloatOption(const TesselOptionKey& key, float defaultValue) const = 0;
    virtual std::string getStringOption(const TesselOptionKey& key,
                                        const std::string& defaultValue) const = 0;
    virtual float getVolume() const = 0;

    // Whether the logger will hear of this engine's release: it runs, and a stop manager watches over it.
    virtual bool expectsRelease() const = 0;
};

}  // namespace tesselplayer::module
