#include "platform/sdl.h"

#include <SDL.h>

#include <condition_variable>
#include <set>

#include "platform/library_call.h"

namespace platform {

namespace {

// SDL keeps an error text for each thread that calls it, and frees only those of its own threads.
struct ThreadCleanup {
    ~ThreadCleanup() { SDL_TLSCleanup(); }
};

struct Closings {
    std::mutex mutex;
    std::condition_variable ended;
    std::set<uint64_t> numbers;  // counted from the first
    uint64_t last = 0;
};

Closings& closings() {
    static auto& closings = *new Closings;  // players may still close while the process ends
    return closings;
}

bool start(Uint32 subsystem) {
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    return SDL_InitSubSystem(subsystem) == 0;
}

}  // namespace

void attachThreadToSdl() { thread_local const ThreadCleanup cleanup; }

std::unique_lock<RecursiveMutex> lockSdl() {
    static auto& mutex = *new RecursiveMutex;  // players may still draw while the process ends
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
    // A hint of our own: the host's SDL_Quit() undoes our start and forgets all hints.
    constexpr char kStarted[] = "ORVANE_VIDEO_STARTED";
    const auto lock = lockSdl();
    const auto videoLock = lockSdlVideo();
    const LibraryCall call;
    if (!call) return false;
    if (SDL_GetHint(kStarted)) return true;
    if (SDL_WasInit(SDL_INIT_VIDEO)) return false;  // the host's: it would lose its events and its focus
    // Without a display SDL would otherwise "succeed" with a driver that shows nothing.
    SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, "x11", SDL_HINT_OVERRIDE);
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");  // that is the host's to decide
    return start(SDL_INIT_VIDEO) && SDL_SetHint(kStarted, "1");
}

SoundClosing::SoundClosing() {
    std::lock_guard lock(closings().mutex);
    closings().numbers.insert(mNumber = ++closings().last);
}

SoundClosing::~SoundClosing() {
    std::lock_guard lock(closings().mutex);
    closings().numbers.erase(mNumber);
    closings().ended.notify_all();
}

void SoundClosing::awaitAll(std::chrono::milliseconds longest) {
    std::unique_lock lock(closings().mutex);
    const uint64_t last = closings().last;
    closings().ended.wait_for(
        lock, longest, [=] { return closings().numbers.empty() || *closings().numbers.begin() > last; });
}

}  // namespace platform
