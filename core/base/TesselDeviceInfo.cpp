/*
 * Builds the device text from fixed strings and the machine name that uname() reports at run time.
 */
#include "core/base/TesselDeviceInfo.h"

#include <sys/utsname.h>

#include "core/base/TesselUtils.h"

namespace tesselplayer::base {

std::string TesselDeviceInfo::getArch() {
    utsname system{};
    uname(&system);
    return system.machine;
}

std::string TesselDeviceInfo::toString(bool multiLine) {
    const std::string text = TesselUtils::join(
        {"name: " + getName(), "brand: " + getBrand(), "model: " + getModel(), "os: " + getOsName(),
         "osVersion: " + getOsVersion(), "arch: " + getArch(), "is64Bit: 1"},
        multiLine ? "\n" : ", ");
    // Multi-line text ends with a newline, while the one-line form has no trailing separator.
    return multiLine ? text + "\n" : text;
}

}  // namespace tesselplayer::base
