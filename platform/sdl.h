// Starts SDL as a guest in the host's process.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>

#include "platform/mutex.h"

namespace platform {

// SDL's start-up and its hints are safe for one thread at a time only.
std::unique_lock<RecursiveMutex> lockSdl();

// For a thread that calls SDL without that lock: frees what SDL keeps for it when it ends.
void attachThreadToSdl();

std::string sdlAudioDriver();  // which the host or its user has chosen; empty without a choice

// Leaves the host its signals. On false SDL_GetError() says why, and a later call tries again.
bool startSdlAudio();
void stopSdlAudio();  // once for each successful start

// Lives while a sound device closes in the background. A host that quits SDL itself must not do so meanwhile.
class SoundClosing {
public:
    SoundClosing();
    ~SoundClosing();
    SoundClosing(const SoundClosing&) = delete;
    SoundClosing& operator=(const SoundClosing&) = delete;

    static void awaitAll(std::chrono::milliseconds longest);  // those that have begun

private:
    uint64_t mNumber;
};

}  // namespace platform
