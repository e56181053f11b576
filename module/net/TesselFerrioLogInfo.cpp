#include "module/net/TesselFerrioLogInfo.h"

#include <cinttypes>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

void TesselFerrioLogInfo::setSessionId(const std::string& sessionId) {
    std::lock_guard lock(mMutex);
    mSessionId = sessionId;
    mNumbers.clear();
    mTexts.clear();
}

int64_t TesselFerrioLogInfo::number(int32_t command, const char* name) {
    std::lock_guard lock(mMutex);
    int64_t& value = mNumbers.try_emplace(command, -1).first->second;
    if (value == -1 && !mSessionId.empty()) {
        value = mProxy.getSessionInteger(mSessionId, command);
        TESSEL_LOGD(mOwnerId, "sessionId: %s, %s: %" PRId64, mSessionId.c_str(), name, value);
    }
    return value;
}

std::string TesselFerrioLogInfo::text(int32_t command, const char* name) {
    std::lock_guard lock(mMutex);
    std::string& value = mTexts[command];
    if (value.empty() && !mSessionId.empty()) {
        value = mProxy.getSessionText(mSessionId, command);
        TESSEL_LOGD(mOwnerId, "sessionId: %s, %s: %s", mSessionId.c_str(), name, value.c_str());
    }
    return value;
}

}  // namespace tesselplayer::module
