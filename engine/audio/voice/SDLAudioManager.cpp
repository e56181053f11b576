#include "engine/audio/voice/SDLAudioManager.h"

#include <SDL.h>

#include <thread>

#include "platform/alsa_messages.h"
#include "platform/sdl.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sdl_audio_manager";
constexpr auto kMaxWaitForClosing = std::chrono::milliseconds(200);
constexpr size_t kUnsharedDevices = 8;  // the others are left to further formats and to the host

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
    if (!mUsers.empty()) {
        AV_LOGI(this, "SDLAudioManager terminate called while %zu devices still active", mUsers.size());
    }
    quitIfIdle_l();
}

SDLAudioManager::Device SDLAudioManager::open(const SDL_AudioSpec& desired) {
    std::unique_lock lock(mMutex);
    if (!init_l()) return nullptr;
    Device device = mUsers.size() >= kUnsharedDevices ? findToShare_l(desired) : nullptr;
    if (!device) device = openNew_l(desired);
    if (!device) device = findToShare_l(desired);
    if (!device && mClosingDevices > 0 && awaitClosings(lock) && init_l()) device = openNew_l(desired);
    if (device) ++mUsers[device];
    return device;
}

SDLAudioManager::Device SDLAudioManager::openNew_l(const SDL_AudioSpec& desired) {
    const platform::AlsaMessages alsaMessages;
    if (Device device = std::make_shared<SDLAudioDevice>(); device->open(desired)) return device;
    AV_LOGE(this, "SDLAudioManager open: SDL_OpenAudioDevice failed: %s", SDL_GetError());
    if (!alsaMessages.first().empty()) AV_LOGE(this, "ALSA: %s", alsaMessages.first().c_str());
    return nullptr;
}

SDLAudioManager::Device SDLAudioManager::findToShare_l(const SDL_AudioSpec& desired) const {
    for (const auto& [device, users] : mUsers) {
        if (device->canPlay(desired)) return device;
    }
    return nullptr;
}

void SDLAudioManager::close(const Device& device) {
    std::unique_lock lock(mMutex);
    if (--mUsers.at(device) > 0) return;
    mUsers.erase(device);
    ++mClosingDevices;
    try {
        std::thread(&SDLAudioManager::finishClosing, this, device).detach();
        awaitClosings(lock);
    } catch (const std::system_error&) {
        lock.unlock();
        finishClosing(device);
    }
}

void SDLAudioManager::finishClosing(const Device& device) {
    platform::attachThreadToSdl();
    device->close();
    std::lock_guard lock(mMutex);
    --mClosingDevices;
    quitIfIdle_l();
    mClosed.notify_all();
}

bool SDLAudioManager::awaitClosings(std::unique_lock<std::mutex>& lock) {
    return mClosed.wait_for(lock, kMaxWaitForClosing, [this] { return mClosingDevices == 0; });
}

bool SDLAudioManager::init_l() {
    platform::attachThreadToSdl();
    const platform::AlsaMessages alsaMessages;
    if (!mInited) mInited = platform::startSdlAudio();
    if (!mInited) AV_LOGE(this, "SDLAudioManager init SDL_INIT_AUDIO failed: %s", SDL_GetError());
    return mInited;
}

void SDLAudioManager::quitIfIdle_l() {
    if (!mInited || !mUsers.empty() || mClosingDevices > 0) return;
    platform::stopSdlAudio();
    mInited = false;
}

}  // namespace com::zq::qxm::player
