/*
 * Returns fixed facts about the build, the same on every call, and joins five of them into one
 * line of text.
 */
#include "core/base/TesselBuildInfo.h"

namespace tesselplayer::common {

const char* TesselBuildInfo::flavor() { return ""; }
const char* TesselBuildInfo::version() { return "0.0.4.Release"; }
const char* TesselBuildInfo::buildType() { return "release"; }
// A macro that must be defined by the time this compiles, as text that converts to a const char*.
const char* TesselBuildInfo::gitRev() { return SOURCE_REVISION; }
const char* TesselBuildInfo::gitBranch() { return "HEAD"; }
bool TesselBuildInfo::isDebug() { return false; }
bool TesselBuildInfo::isRelease() { return true; }
bool TesselBuildInfo::isVexa() { return false; }

std::string TesselBuildInfo::toString() {
    return std::string("buildType: ") + buildType() + ", version: " + version() +
           ", vexa: " + (isVexa() ? "true" : "false") + ", rev: " + gitRev() + ", branch: " + gitBranch();
}

}  // namespace tesselplayer::common
