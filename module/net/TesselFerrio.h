// A player's control of the live transport proxy, which can fetch a stream in place of the engine.
#pragma once

#include <memory>
#include <string>

namespace tesselplayer::base {
class TesselHandler;
class TesselLooper;
}  // namespace tesselplayer::base

namespace tesselplayer::module {

class TesselConfig;

class TesselFerrio {
public:
    // The configuration owns its control.
    TesselFerrio(const std::shared_ptr<base::TesselLooper>& looper, TesselConfig* config);
    TesselFerrio(const TesselFerrio&) = delete;
    TesselFerrio& operator=(const TesselFerrio&) = delete;

    // The address under which the proxy serves the stream on this machine.
    static std::string getLocalPlayUrl(const std::string& url);

private:
    TesselConfig* const mConfig;
    const std::shared_ptr<base::TesselHandler> mHandler;  // on the player's thread
};

}  // namespace tesselplayer::module
