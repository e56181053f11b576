// Starts SDL as a guest in the host's process.
#pragma once

#include <mutex>

namespace platform {

// SDL's start-up and all of its video calls are safe for one thread at a time only.
std::unique_lock<std::recursive_mutex> lockSdl();

// For a thread that calls SDL without that lock: frees what SDL keeps for it when it ends.
void attachThreadToSdl();

// Both leave the host its signals. On false SDL_GetError() says why, and a later call tries again.
bool startSdlVideo();  // once, for the life of the process; on X11 only
bool startSdlAudio();
void stopSdlAudio();  // once for each successful start

}  // namespace platform
