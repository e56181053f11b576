// What a host asks about playing: the names of values, answered under "featuresData".
#pragma once

#include <string>
#include <vector>

#include "core/json/TesselJSONClass.h"

namespace tesselplayer::module::TesselStrategy {

struct FeaturesBundle : base::TesselJSONRecord<FeaturesBundle> {
    using TesselJSONRecord::TesselJSONRecord;
    TESSEL_VALUE(std::vector<std::string>, featuresBundleList);
    TesselJSONClass featuresData{this, "featuresData"};
};

}  // namespace tesselplayer::module::TesselStrategy
