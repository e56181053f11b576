#include "platform/sdl.h"

#include <SDL.h>

#include <condition_variable>
#include <set>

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

}  // namespace

void attachThreadToSdl() { thread_local const ThreadCleanup cleanup; }

std::unique_lock<RecursiveMutex> lockSdl() {
    static auto& mutex = *new RecursiveMutex;  // players may still play while the process ends
    attachThreadToSdl();
    return std::unique_lock(mutex);
}

std::string sdlAudioDriver() {
    const auto lock = lockSdl();
    const char* driver = SDL_GetHint(SDL_HINT_AUDIODRIVER);
    return driver ? driver : "";
}

bool startSdlAudio() {
    const auto lock = lockSdl();
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    return SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
}

void stopSdlAudio() {
    const auto lock = lockSdl();
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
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
