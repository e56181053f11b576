// Everything about a player's picture: its window, the frames that the host takes, its effects.
#pragma once

namespace tesselplayer::module {

class TesselConfig;

class TesselVideoRender {
public:
    explicit TesselVideoRender(TesselConfig* config);  // the configuration owns it
    TesselVideoRender(const TesselVideoRender&) = delete;
    TesselVideoRender& operator=(const TesselVideoRender&) = delete;

private:
    TesselConfig* const mConfig;
};

}  // namespace tesselplayer::module
