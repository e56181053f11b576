// What the parts of a player leave here for its reports. Any thread.
#pragma once

#include <mutex>
#include <string>
#include <utility>

namespace tesselplayer::module {

class TesselLoggerPropertyBundle {
public:
    // The remote settings that differ from their defaults; "none" until the host gave some.
    void setSettingsInfo(std::string settings) {
        std::lock_guard lock(mMutex);
        mSettingsInfo.swap(settings);
    }
    std::string getSettingsInfo() const {
        std::lock_guard lock(mMutex);
        return mSettingsInfo;
    }

private:
    mutable std::mutex mMutex;  // guards the members below
    std::string mSettingsInfo = "none";
};

}  // namespace tesselplayer::module
