#include "module/stream/StreamCommon.h"

namespace tesselplayer::module {

int64_t StreamCommon::PreNodeSelectionInfo::fromJSON(const base::TesselJSONObject& object) {
    const int64_t count = TesselJSONRecord::fromJSON(object);
    for (const std::string& host : object.keys())
        hosts.try_emplace(host, object.optJSONArray(host).toStringList());
    return count;
}

void StreamCommon::PreNodeSelectionInfo::clear() {
    TesselJSONRecord::clear();
    hosts.clear();
}

}  // namespace tesselplayer::module
