// Chooses the server address for a player's next open.
#pragma once

namespace tesselplayer::module {

class TesselConfig;

class TesselDNS {
public:
    explicit TesselDNS(TesselConfig* config) : mConfig(config) {}  // the configuration owns it
    TesselDNS(const TesselDNS&) = delete;
    TesselDNS& operator=(const TesselDNS&) = delete;

private:
    TesselConfig* const mConfig;
};

}  // namespace tesselplayer::module
