// Which application this is, on which device, from which channel: the same for all players. Any thread.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::module {

struct TesselAppInfo {
    static int64_t getAppId();  // 0 until it is known
    static void setAppId(int64_t appId);
    static std::string getDeviceIdText();  // empty until it is known
    static void setDeviceIdText(const std::string& deviceId);
    static std::string getAppChannel();
    static void setAppChannel(const std::string& channel);

    // Takes over what the analytics service knows of the two ids. Each player calls it when it is made, so
    // what isn't known yet comes with a later one.
    static void complete();
};

}  // namespace tesselplayer::module
