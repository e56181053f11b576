// What the library was built from.
#pragma once

#include <string>

#include "platform/export.h"

namespace tesselplayer::common {

class ORVANE_EXPORT TesselBuildInfo {
public:
    static const char* flavor();
    static const char* version();
    static const char* buildType();
    static const char* gitRev();  // ten hexadecimal digits
    static const char* gitBranch();
    static bool isDebug();
    static bool isRelease();
    static bool isVexa();  // the edition whose hooks are active
    static std::string toString();
};

}  // namespace tesselplayer::common
