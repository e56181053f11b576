#include "module/stream/TesselStreamInfo.h"

#include <utility>

#include "core/base/TesselScopeTimer.h"

namespace tesselplayer::module {

using base::TesselJSONObject;

namespace {

// The settings hold for both lines unless they name "main" or "backup".
void applyCommonSDKParams(StreamDataResolution& resolution, const TesselJSONObject& settings) {
    const bool isByLevel = settings.has("main") || settings.has("backup");
    for (StreamDataResolutionLevel* level : {&resolution.main, &resolution.backup}) {
        const TesselJSONObject own = isByLevel ? settings.optJSONObject(level->name()) : settings;
        if (!own.empty()) level->setCommonSDKParams(own);
    }
}

}  // namespace

TesselStreamInfo::TesselStreamInfo() { TESSEL_LOGD(this, "TesselStreamInfo()"); }

bool TesselStreamInfo::setStreamData(std::string text) {
    const base::TesselScopeTimer timer(base::TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(this));
    if (text.empty()) {
        TESSEL_LOGW(this, "stream info is empty");
        return false;
    }
    if (text == mText) {
        TESSEL_LOGW(this, "stream info is same");
        return false;
    }
    const TesselJSONObject object(text);
    if (object.empty()) {
        TESSEL_LOGE(this, "parse stream info failed, stream info: %s",
                    TesselJSONObject::describeFault(text).c_str());
        return false;
    }
    data.clear();
    common.clear();
    mText = std::move(text);
    const auto count = static_cast<size_t>(fromJSON(object));
    TESSEL_LOGD(this, "stream info size: %zu", count);
    return true;
}

void TesselStreamInfo::forgetStreamData() {
    fromJSON(TesselJSONObject::EMPTY());
    mText.clear();
}

int64_t TesselStreamInfo::fromJSON(const TesselJSONObject& object) {
    int64_t count = readMembers(object);
    if (object.has("common")) count += common.fromJSON(object.optJSONObject("common"));
    if (!object.has("data")) return count;
    // The lines keep these settings below their own ones.
    const TesselJSONObject settings = common.object().optJSONObject("common_sdk_params");
    for (StreamDataResolution& resolution : data.resolutions) applyCommonSDKParams(resolution, settings);
    return count + data.fromJSON(object.optJSONObject("data"));
}

}  // namespace tesselplayer::module
