#include "module/stream/StreamData.h"

#include <iterator>
#include <utility>

#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

using base::TesselJSONObject;
using SDKParam = StreamDataResolutionLevelSDKParam;

const std::string& StreamDataResolutionLevel::getAddress(TesselFormat format) const {
    switch (format) {
        case TesselFormat::FLV:
        case TesselFormat::BREVAN:
        case TesselFormat::MIRV:
        case TesselFormat::LIVE:
            return flv;
        case TesselFormat::HLS:
            return hls;
        case TesselFormat::DRAVIK:
            return dravik;
        case TesselFormat::VANTEL:
            return vantel;
        default:
            return base::TesselUtils::emptyString();
    }
}

std::shared_ptr<const SDKParam> StreamDataResolutionLevel::getSDKParam() const {
    if (mAssignedSDKParam) return mAssignedSDKParam;
    if (auto ready = mReadSDKParam.get()) return ready;
    auto settings = std::make_shared<SDKParam>(nullptr, "sdk_params");
    settings->fromJSON(mCommonSDKParams);
    if (isValid()) settings->fromJSON(object().optJSONObject("sdk_params"));
    mReadSDKParam.set(settings);  // another first reader may do the same; both records hold the same
    return settings;
}

void StreamDataResolutionLevel::forgetSDKParam() {
    mAssignedSDKParam = nullptr;
    mReadSDKParam.set(nullptr);
}

void StreamDataResolutionLevel::setCommonSDKParams(const TesselJSONObject& settings) {
    mCommonSDKParams = settings;
    forgetSDKParam();
}

int64_t StreamDataResolutionLevel::fromJSON(const TesselJSONObject& object) {
    if (object.empty()) return 0;
    forgetSDKParam();
    return readMembers(object) + (object.has("sdk_params") ? 1 : 0);
}

TesselJSONObject& StreamDataResolutionLevel::toJSON(bool onlyAssigned) {
    TesselJSONObject& object = writeMembers(onlyAssigned);
    // Settings that were only read stand in the object as they came.
    if (const auto settings = onlyAssigned ? mAssignedSDKParam : getSDKParam()) {
        SDKParam copy = *settings;
        const TesselJSONObject& written = copy.toJSON(onlyAssigned);
        if (!onlyAssigned || !written.empty()) object.put("sdk_params", written);
    }
    return object;
}

void StreamDataResolutionLevel::clear() {
    TesselJSONRecord::clear();
    templateRealTimeInfo.clear();
    setCommonSDKParams({});
}

const StreamDataResolutionLevel& StreamDataResolution::at(TesselLevel level) const {
    return level == TesselLevel::BACKUP ? backup : main;
}
StreamDataResolutionLevel& StreamDataResolution::at(TesselLevel level) {
    return level == TesselLevel::BACKUP ? backup : main;
}

const StreamDataResolution& StreamData::at(TesselResolution resolution) const {
    constexpr size_t kPlaces[] = {0, 0, 1, 2, 3, 4, 6, 5, 7, 8};  // in resolutions, by TesselResolution
    const auto value = static_cast<size_t>(resolution);
    return resolutions[value < std::size(kPlaces) ? kPlaces[value] : 0];
}
StreamDataResolution& StreamData::at(TesselResolution resolution) {
    return const_cast<StreamDataResolution&>(std::as_const(*this).at(resolution));
}

}  // namespace tesselplayer::module
