// Keeps SDL's audio subsystem running while any player has a device open.
#pragma once

#include <SDL_audio.h>

#include <condition_variable>
#include <mutex>

namespace com::zq::qxm::player {

// Any thread may call. Each device has one owner, who doesn't use it after close().
class SDLAudioManager {
public:
    static SDLAudioManager& instance();  // never destroyed: a player may still run while the process ends

    bool init();
    void terminate();  // does nothing while devices are open

    // The default output device, paused; 0 on failure. SDL converts where the hardware has another format.
    SDL_AudioDeviceID open(const SDL_AudioSpec& desired, SDL_AudioSpec* obtained);
    // The callback isn't called any more when this returns. A sound server can take seconds over the rest, or
    // never answer: that goes on in the background then.
    void close(SDL_AudioDeviceID device);

private:
    SDLAudioManager() = default;

    void finishClosing(SDL_AudioDeviceID device);
    bool awaitClosings(std::unique_lock<std::mutex>& lock);
    bool init_l();
    void quitIfIdle_l();

    std::mutex mMutex;  // guards the members below
    bool mInited = false;
    int mOpenDevices = 0;  // with those that are closing
    int mClosingDevices = 0;
    std::condition_variable mClosed;
};

}  // namespace com::zq::qxm::player
