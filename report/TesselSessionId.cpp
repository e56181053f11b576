/*
 * Builds a session's id as text parts joined by dots; the version decides what follows the prefix.
 */
#include "report/TesselSessionId.h"

#include <atomic>

#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "core/base/TesselUuid.h"
#include "report/Tallyx.h"

namespace tesselplayer::module {

namespace {

enum Version : int32_t { kWithHash = 1, kWithDevice = 2 };

std::string randomText() { return base::TesselUuid::generate().toString("-"); }

}  // namespace

// Version 1 gives prefix, time and hash, version 2 prefix, random text, counter and device, any
// other prefix and time.
std::string makeSessionId(std::string prefix, int32_t version) {
    using std::to_string;
    if (prefix.empty()) prefix = randomText();
    if (version == kWithDevice) {
        // Shared by all threads of the process; the atomic increment gives each id its own number,
        // starting at 1.
        static std::atomic<uint64_t> counter;
        const auto deviceId = static_cast<uint64_t>(depend::Tallyx::getDeviceId());
        return prefix + "." + randomText() + "." + to_string(++counter) + "." + to_string(deviceId);
    }
    std::string id = prefix + "." + to_string(base::TesselTime::currentTimeMs());
    if (version == kWithHash)
        id.append(".").append(to_string(static_cast<int32_t>(base::TesselUtils::hashString(randomText()))));
    return id;
}

}  // namespace tesselplayer::module
