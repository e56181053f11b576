// Hands out sound devices, and keeps SDL's audio subsystem running while any of them needs it.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "engine/audio/voice/SDLAudioDevice.h"
#include "platform/mutex.h"

namespace com::zq::qxm::player {

// Any thread may call.
class SDLAudioManager {
public:
    using Device = std::shared_ptr<SDLAudioDevice>;

    static SDLAudioManager& instance();  // never destroyed: a player may still run while the process ends

    void terminate();  // does nothing while devices are open

    // A device of the caller's own. SDL has only 15 for the whole process, and some hardware serves one at a
    // time: where they are scarce, one that plays this format already is shared. Null on failure, also when
    // the sound server doesn't answer; SDL_GetError() says why.
    Device open(const SDL_AudioSpec& desired);
    // Once for each open(), with the caller's source paused; the last user closes the device. A sound server
    // can take seconds over that, or never answer: it goes on in the background then.
    void close(const Device& device);

private:
    using Lock = std::unique_lock<platform::Mutex>;
    struct Opening;

    SDLAudioManager() = default;

    bool runAlone(Lock& lock, std::function<void()> operation);
    void openNow(Opening& opening);
    bool takeShared(Opening& opening);
    bool openDevice(SDLAudioDevice& device, const SDL_AudioSpec& desired);
    bool start();
    void closeNow(const Device& device);
    void quitIfIdle(Lock& lock);

    Device openNew(Lock& lock, const SDL_AudioSpec& desired);
    Device share_l(const SDL_AudioSpec& desired);
    bool awaitClosings(Lock& lock);

    platform::Mutex mMutex;  // guards the members below
    platform::Condition mChanged;
    bool mIsBusy = false;  // a device opens, or SDL starts or quits
    bool mIsStarted = false;
    std::map<Device, int> mUsers;  // how many each open device has
    int mClosingDevices = 0;

    bool mHasServer = false;  // one of PulseAudio has answered; belongs to what runs alone
};

}  // namespace com::zq::qxm::player
