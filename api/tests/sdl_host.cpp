// A host that runs SDL's video itself: sdl_host before|after URL WINDOW
// It waits for SDL's events from before the play on, which is in SDL's own window, or from after the first
// picture on, which is in the given one. The status is 0 when nobody else had started SDL's video, and all
// events were of its own window, with 50 moves of the pointer among them.
#include <SDL.h>
#include <SDL_syswm.h>

#include <cstdint>
#include <latch>
#include <string>

#include "api/include/Orvane.h"

using namespace tesselplayer::orvane;

namespace {

constexpr int kMoves = 50;

std::latch hasPicture(1), gone(1);

struct Viewer final : OrvaneObserver {
    ~Viewer() override { gone.count_down(); }
    void onFirstVideoFrameRender(Orvane*, bool) override { hasPicture.count_down(); }
};

SDL_Window* openWindow() {
    SDL_Init(SDL_INIT_VIDEO);
    return SDL_CreateWindow("host", 1000, 600, 320, 180, 0);
}

// The one that an event names, or 0.
uint32_t windowOf(const SDL_Event& event) {
    switch (event.type) {
        case SDL_WINDOWEVENT:
            return event.window.windowID;
        case SDL_MOUSEMOTION:
            return event.motion.windowID;
        default:
            return 0;
    }
}

}  // namespace

int main(int, char** arguments) {
    const bool isFirst = arguments[1] == std::string("before");
    SDL_Window* window = isFirst ? openWindow() : nullptr;
    auto surface = std::stoul(arguments[3]);
    if (isFirst) {
        SDL_SysWMinfo info;
        SDL_VERSION(&info.version);
        SDL_GetWindowWMInfo(window, &info);
        surface = info.info.x11.window;
    }
    Orvane* player = Orvane::create();
    player->setObserver(new Viewer);
    player->setSurface(reinterpret_cast<void*>(surface));
    player->setPlayUrl(arguments[2]);
    player->play();
    if (!isFirst) {
        hasPicture.wait();
        if (SDL_WasInit(SDL_INIT_VIDEO)) return 2;
        window = openWindow();
    }
    int foreign = 0;
    for (int moves = 0; moves < kMoves || !hasPicture.try_wait();) {
        SDL_Event event;
        SDL_WaitEvent(&event);
        const uint32_t id = windowOf(event);
        if (id != 0 && id != SDL_GetWindowID(window)) ++foreign;
        if (event.type == SDL_MOUSEMOTION) ++moves;
    }
    Orvane::release(player);
    gone.wait();
    SDL_Quit();
    return foreign == 0 ? 0 : 1;
}
