#include "engine/audio/voice/SDLAudioManager.h"

#include <SDL.h>

#include <thread>

#include "platform/sdl.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sdl_audio_manager";
constexpr auto kMaxWaitForClosing = std::chrono::milliseconds(200);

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
    std::unique_lock lock(mMutex);
    const auto attempt = [&] {
        return init_l() ? SDL_OpenAudioDevice(nullptr, 0, &desired, obtained, 0) : 0;
    };
    SDL_AudioDeviceID device = attempt();
    // Some hardware serves one at a time.
    if (!device && mClosingDevices > 0 && awaitClosings(lock)) device = attempt();
    if (device) {
        ++mOpenDevices;
    } else {
        AV_LOG(4, this, "SDLAudioManager open: SDL_OpenAudioDevice failed: %s", SDL_GetError());
    }
    return device;
}

void SDLAudioManager::close(SDL_AudioDeviceID device) {
    SDL_PauseAudioDevice(device, 1);  // waits for a callback that is running
    std::unique_lock lock(mMutex);
    ++mClosingDevices;
    try {
        std::thread(&SDLAudioManager::finishClosing, this, device).detach();
        awaitClosings(lock);
    } catch (const std::system_error&) {
        lock.unlock();
        finishClosing(device);
    }
}

void SDLAudioManager::finishClosing(SDL_AudioDeviceID device) {
    platform::attachThreadToSdl();
    SDL_CloseAudioDevice(device);
    std::lock_guard lock(mMutex);
    --mOpenDevices;
    --mClosingDevices;
    quitIfIdle_l();
    mClosed.notify_all();
}

bool SDLAudioManager::awaitClosings(std::unique_lock<std::mutex>& lock) {
    return mClosed.wait_for(lock, kMaxWaitForClosing, [this] { return mClosingDevices == 0; });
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
