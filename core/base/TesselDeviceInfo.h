// The device that the library runs on, for logs and reports.
#pragma once

#include <string>

namespace tesselplayer::base {

struct TesselDeviceInfo {
    static std::string getName() { return "Linux"; }
    static std::string getBrand() { return "Unknown"; }
    static std::string getModel() { return "Linux"; }
    static std::string getOsName() { return "linux"; }
    static std::string getOsVersion() { return "Linux"; }
    static std::string getArch();  // "x86_64" or "aarch64"

    static std::string toString(bool multiLine);
};

}  // namespace tesselplayer::base
