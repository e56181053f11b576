// Draws pictures into an X11 window with the graphics card.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "platform/x11_window.h"

namespace platform {

// The card scales the picture and turns it into RGB. It draws into a child of the host's window, since that
// one may have a visual of which OpenGL knows nothing, and drivers crash when it goes while they begin with
// it. The child lets the pointer through, and stays behind all others in the window. It uses the window's
// connection, and the window outlives it. One thread at a time.
class GlCanvas {
public:
    struct Picture {
        struct Plane {
            const uint8_t* samples = nullptr;
            int stride = 0, width = 0, height = 0;
        } planes[3];
        // A matrix for (Y, Cb, Cr, 1), with samples from 0 to 1. Column by column.
        std::array<float, 16> toRgb;
    };
    struct Place {
        int x = 0, y = 0, width = 0, height = 0;
    };

    // Loads the driver, which takes a tenth of a second. The process had better not end meanwhile, so the
    // first caller waits for it, but for 1 s at most: a slow driver goes on by itself. Any thread.
    static void warmUp();
    static bool isReady();  // whether the driver has been loaded and works

    // Null before that, where anything fails, and where there is no card for this process, or only a driver
    // that does its work in software. ORVANE_CANVAS in the environment overrides the last two: "gl" or "x11".
    static std::unique_ptr<GlCanvas> create(const X11Window& window);

    virtual ~GlCanvas() = default;  // the host's window is bare then

    // Before a play's first picture, and after those of other players: it takes the place of their canvases.
    virtual void comeIntoSight() = 0;
    static void clearSight(const X11Window& window);  // for what is drawn into the window itself
    // With black around it. False when the card or its driver fails; draw in another way then.
    virtual bool show(const Picture& picture, const Place& place) = 0;
    // Until the next play the server draws the last one again where the window is uncovered.
    virtual void keepPicture() = 0;
};

}  // namespace platform
