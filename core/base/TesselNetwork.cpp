#include "core/base/TesselNetwork.h"

namespace tesselplayer::module {

TesselNetwork* TesselNetwork::getInstance() {
    // Never destroyed, as every service of the process: other threads may still use it at exit.
    static auto* const instance = new TesselNetwork;
    return instance;
}

std::string TesselNetwork::getNetworkTypeName() const {
    static constexpr const char* kNames[] = {"cellular", "wifi", "bluetooth", "ethernet", "vpn", "none"};
    return kNames[mType];
}

}  // namespace tesselplayer::module
