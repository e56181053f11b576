#include "engine/audio/voice/SDLAudioManager.h"

#include <SDL.h>

#include "platform/sdl.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sdl_audio_manager";

}  // namespace

SDLAudioManager& SDLAudioManager::instance() {
    static auto* const manager = new SDLAudioManager;
    return *manager;
}

bool SDLAudioManager::init() {
    std::lock_guard lock(mMutex);
    return init_l();
}

void SDLAudioManager::terminate() {
    std::lock_guard lock(mMutex);
    if (mOpenDevices > 0) {
        AV_LOG(2, this, "SDLAudioManager terminate called while %d devices still active", mOpenDevices);
    }
    quitIfIdle_l();
}

SDL_AudioDeviceID SDLAudioManager::open(const SDL_AudioSpec& desired, SDL_AudioSpec* obtained) {
    std::lock_guard lock(mMutex);
    if (!init_l()) return 0;
    const SDL_AudioDeviceID device = SDL_OpenAudioDevice(nullptr, 0, &desired, obtained, 0);
    if (device) {
        ++mOpenDevices;
    } else {
        AV_LOG(4, this, "SDLAudioManager open: SDL_OpenAudioDevice failed: %s", SDL_GetError());
    }
    return device;
}

void SDLAudioManager::close(SDL_AudioDeviceID device) {
    // Unlocked: a sound server can take more than a second over it, and other players want to start.
    SDL_PauseAudioDevice(device, 1);
    SDL_CloseAudioDevice(device);
    std::lock_guard lock(mMutex);
    --mOpenDevices;
    quitIfIdle_l();
}

bool SDLAudioManager::init_l() {
    platform::attachThreadToSdl();
    if (!mInited) mInited = platform::startSdlAudio();
    if (!mInited) AV_LOG(4, this, "SDLAudioManager init SDL_INIT_AUDIO failed: %s", SDL_GetError());
    return mInited;
}

void SDLAudioManager::quitIfIdle_l() {
    if (!mInited || mOpenDevices > 0) return;
    platform::stopSdlAudio();
    mInited = false;
}

}  // namespace com::zq::qxm::player
