// The settings that the host's settings service holds for this library, with their defaults.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/json/TesselBaseConfig.h"

namespace tesselplayer::orvane {
class ILiveSettingBundle;
}

namespace tesselplayer::module {

// One record serves the whole process and one each player (see TesselConfig). Readers take the current value:
//   config.mMaxCacheSeconds.value
class TesselCorvelConfig : public TesselBaseConfig {
public:
    using TextList = std::vector<std::string>;

    TesselCorvelConfig() : TesselBaseConfig("CorvelConfig") {}

    // Reads every setting that the bundle holds; the others keep their values. Answers all settings that
    // differ from their defaults, as "key:value key:value".
    std::string update(orvane::ILiveSettingBundle* bundle, bool withTransport);
    void applyChanges(const TesselCorvelConfig& from, const TesselCorvelConfig& to);  // those between the two

#define SETTING(type, name, key, ...) Value<type> name{this, #name, type{__VA_ARGS__}};
#define TRANSPORT_SETTING SETTING
#include "module/config/TesselCorvelConfig.def"
#undef TRANSPORT_SETTING
#undef SETTING
};

}  // namespace tesselplayer::module
