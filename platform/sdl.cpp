#include "platform/sdl.h"

#include <SDL.h>

namespace platform {

namespace {

bool start(Uint32 subsystem, bool& started) {
    if (started) return true;
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    started = SDL_InitSubSystem(subsystem) == 0;
    return started;
}

}  // namespace

std::unique_lock<std::recursive_mutex> lockSdl() {
    static auto& mutex = *new std::recursive_mutex;  // players may still draw while the process ends
    return std::unique_lock(mutex);
}

bool startSdlAudio() {
    static bool started = false;
    const auto lock = lockSdl();
    return start(SDL_INIT_AUDIO, started);
}

bool startSdlVideo() {
    static bool started = false;
    const auto lock = lockSdl();
    // Without a display SDL would otherwise "succeed" with a driver that shows nothing.
    if (!started) SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, "x11", SDL_HINT_OVERRIDE);
    return start(SDL_INIT_VIDEO, started);
}

}  // namespace platform
