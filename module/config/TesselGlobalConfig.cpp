#include "module/config/TesselGlobalConfig.h"

#include <mutex>

#include "core/base/TesselLogLine.h"
#include "module/stream/TesselSecrets.h"

namespace tesselplayer::module {

namespace {

struct Documents {
    std::mutex mutex;  // guards the documents
    base::TesselJSONObject byType[TesselGlobalConfig::kRemoteSettings + 1];
};

Documents& documents() {
    static auto& documents = *new Documents;  // threads may ask while the process exits
    return documents;
}

}  // namespace

bool TesselGlobalConfig::update(int32_t type, const char* json) {
    if (!json) return false;
    const base::TesselJSONObject document(*json == '{' ? json : "");
    if (document.empty()) {
        TESSEL_LOGE(nullptr, "json string is not valid: %s",
                    base::TesselJSONObject::describeFault(json).c_str());
        return false;
    }
    if (type != kApp && type != kRemoteSettings) return true;
    {
        std::lock_guard lock(documents().mutex);
        documents().byType[type] = document;
    }
    TESSEL_LOGD(nullptr, type == kApp ? "global app config json: %s" : "global Corvel config json: %s",
                hideSecrets(document.toString(4), 4).c_str());
    return true;
}

base::TesselJSONObject TesselGlobalConfig::get(Type type) {
    std::lock_guard lock(documents().mutex);
    return documents().byType[type];
}

}  // namespace tesselplayer::module
