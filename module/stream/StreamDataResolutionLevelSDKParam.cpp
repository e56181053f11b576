#include "module/stream/StreamDataResolutionLevelSDKParam.h"

#include <cstdlib>

#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

using base::TesselJSONObject;
using base::TesselUtils;
using SDKParam = StreamDataResolutionLevelSDKParam;

namespace {

// Reads the records that an object holds by name into the map; a name that is there is read over.
template <class Record>
void readRecords(const TesselJSONObject& object, std::unordered_map<std::string, Record>& records) {
    for (const std::string& key : object.keys()) {
        const TesselJSONObject value = object.optJSONObject(key);
        if (!value.empty()) records[key].fromJSON(value);
    }
}

}  // namespace

int64_t SDKParam::DesignatedNodeInfoMap::fromJSON(const TesselJSONObject& object) {
    const int64_t count = TesselJSONRecord::fromJSON(object);
    readRecords(object, hosts);
    return count;
}

void SDKParam::DesignatedNodeInfoMap::clear() {
    TesselJSONRecord::clear();
    hosts.clear();
}

int32_t SDKParam::GlobalTavroProfileParameter::getRetryCount(int32_t errorCode, int32_t defaultCount) const {
    int32_t result = defaultCount;
    for (const std::string& piece : TesselUtils::split(GlobalTavroErrorRetry, ",")) {
        const auto pair = TesselUtils::split(piece, ":");
        if (pair.size() != 2) continue;
        const int64_t code = TesselUtils::toInt(pair[0], -1);
        const int32_t count = TesselUtils::toInt(pair[1], -1);
        if (code != -1 && count != -1 && std::abs(code) == std::abs(int64_t{errorCode})) result = count;
    }
    return result;
}

int64_t SDKParam::NNSR::fromJSON(const TesselJSONObject& object) {
    const int64_t count = TesselJSONRecord::fromJSON(object);
    strategies.clear();
    readRecords(object.optJSONObject("StrategyConfig"), strategies);
    return count + (strategies.empty() ? 0 : 1);
}

TesselJSONObject& SDKParam::NNSR::toJSON(bool onlyAssigned) {
    TesselJSONObject& object = TesselJSONRecord::toJSON(onlyAssigned);
    if (!onlyAssigned || !strategies.empty()) {
        TesselJSONObject written;
        for (auto& [name, strategy] : strategies) written.put(name, strategy.toJSON(onlyAssigned));
        object.put("StrategyConfig", written);
    }
    return object;
}

void SDKParam::NNSR::clear() {
    TesselJSONRecord::clear();
    strategies.clear();
}

int64_t SDKParam::SDR2HDR::fromJSON(const TesselJSONObject& object) {
    const int64_t count = TesselJSONRecord::fromJSON(object);
    algorithmGroups.clear();
    const TesselJSONObject groups = object.optJSONObject("AlgorithmGroups");
    for (const std::string& key : groups.keys()) {
        if (groups.isString(key)) algorithmGroups[key] = groups.getString(key);
    }
    return count + (algorithmGroups.empty() ? 0 : 1);
}

TesselJSONObject& SDKParam::SDR2HDR::toJSON(bool onlyAssigned) {
    TesselJSONObject& object = TesselJSONRecord::toJSON(onlyAssigned);
    if (!onlyAssigned || !algorithmGroups.empty()) {
        TesselJSONObject written;
        for (const auto& [key, text] : algorithmGroups) written.put(key, text);
        object.put("AlgorithmGroups", written);
    }
    return object;
}

void SDKParam::SDR2HDR::clear() {
    TesselJSONRecord::clear();
    algorithmGroups.clear();
}

}  // namespace tesselplayer::module
