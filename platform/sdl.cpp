#include "platform/sdl.h"

#include <SDL.h>

namespace platform {

namespace {

// SDL keeps an error text for each thread that calls it, and frees only those of its own threads.
struct ThreadCleanup {
    ~ThreadCleanup() { SDL_TLSCleanup(); }
};

bool start(Uint32 subsystem) {
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    return SDL_InitSubSystem(subsystem) == 0;
}

}  // namespace

void attachThreadToSdl() { thread_local const ThreadCleanup cleanup; }

std::unique_lock<std::recursive_mutex> lockSdl() {
    static auto& mutex = *new std::recursive_mutex;  // players may still draw while the process ends
    attachThreadToSdl();
    return std::unique_lock(mutex);
}

std::unique_lock<std::mutex> lockSdlVideo() {
    static auto& mutex = *new std::mutex;
    attachThreadToSdl();
    return std::unique_lock(mutex);
}

bool startSdlAudio() {
    const auto lock = lockSdl();
    return start(SDL_INIT_AUDIO);
}

void stopSdlAudio() {
    const auto lock = lockSdl();
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

bool startSdlVideo() {
    static bool started = false;
    const auto lock = lockSdl();
    if (started) return true;
    // Without a display SDL would otherwise "succeed" with a driver that shows nothing.
    SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, "x11", SDL_HINT_OVERRIDE);
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");  // that is the host's to decide
    return started = start(SDL_INIT_VIDEO);
}

}  // namespace platform
