#include "engine/audio/voice/SDLAudioManager.h"

#include <SDL.h>

#include <cassert>
#include <string>
#include <utility>

#include "platform/alsa_messages.h"
#include "platform/lock_check.h"
#include "platform/per_process.h"
#include "platform/sdl.h"
#include "platform/thread.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sdl_audio_manager";
constexpr auto kMaxWaitForClosing = std::chrono::milliseconds(200);
constexpr auto kMaxWaitForServer = std::chrono::seconds(2);
constexpr size_t kUnsharedDevices = 8;  // the others are left to further formats and to the host

}  // namespace

struct SDLAudioManager::Opening {
    const SDL_AudioSpec desired;
    Device device;
    std::string error;
    bool isAbandoned = false;
};

SDLAudioManager& SDLAudioManager::instance() {
    return platform::onePerProcess<[] { return new SDLAudioManager; }>();
}

// SDL starts, opens and quits for one thread at a time. Each of these waits for the sound server, which may
// hang, so it has a thread of its own; false when it takes too long.
bool SDLAudioManager::runAlone(Lock& lock, std::function<void()> operation) {
    if (!mChanged.wait_for(lock, kMaxWaitForServer, [this] { return !mIsBusy; })) return false;
    mIsBusy = true;
    const auto isDone = std::make_shared<bool>(false);
    const auto run = [this, isDone, operation = std::move(operation)] {
        platform::attachThreadToSdl();
        operation();
        std::lock_guard lock(mMutex);
        mIsBusy = false;
        *isDone = true;
        mChanged.notify_all();
    };
    lock.unlock();
    if (!platform::startDetachedThread(run)) run();
    lock.lock();
    return mChanged.wait_for(lock, kMaxWaitForServer, [&] { return *isDone; });
}

bool SDLAudioManager::start() {
    Lock lock(mMutex);
    if (mIsStarted) return true;
    lock.unlock();
    const platform::AlsaMessages alsaMessages;
    const bool isStarted = platform::startSdlAudio();
    if (!isStarted) AV_LOGE(this, "SDLAudioManager init SDL_INIT_AUDIO failed: %s", SDL_GetError());
    lock.lock();
    return mIsStarted = isStarted;
}

void SDLAudioManager::terminate() {
    Lock lock(mMutex);
    if (!mUsers.empty()) {
        AV_LOGI(this, "SDLAudioManager terminate called while %zu devices still active", mUsers.size());
    }
    if (mIsStarted && !mIsBusy && mUsers.empty() && mClosingDevices == 0) {
        runAlone(lock, [this] {
            Lock lock(mMutex);
            quitIfIdle(lock);
        });
    }
}

// While SDL is busy with this alone.
void SDLAudioManager::quitIfIdle(Lock& lock) {
    if (!mUsers.empty() || mClosingDevices > 0 || !std::exchange(mIsStarted, false)) return;
    lock.unlock();
    platform::stopSdlAudio();
    lock.lock();
}

SDLAudioManager::Device SDLAudioManager::open(const SDL_AudioSpec& desired) {
    platform::attachThreadToSdl();
    Lock lock(mMutex);
    Device device = mUsers.size() >= kUnsharedDevices ? share_l(desired) : nullptr;
    if (!device) device = openNew(lock, desired);
    if (!device) device = share_l(desired);
    if (!device && mClosingDevices > 0 && awaitClosings(lock)) device = openNew(lock, desired);
    return device;
}

SDLAudioManager::Device SDLAudioManager::openNew(Lock& lock, const SDL_AudioSpec& desired) {
    const auto opening = std::make_shared<Opening>(desired);
    if (!runAlone(lock, [this, opening] { openNow(*opening); })) {
        opening->isAbandoned = true;
        SDL_SetError("the sound server doesn't answer");
        AV_LOGE(this, "SDLAudioManager open: %s", SDL_GetError());
    } else if (!opening->device) {
        SDL_SetError("%s", opening->error.c_str());
    }
    return std::exchange(opening->device, nullptr);
}

void SDLAudioManager::openNow(Opening& opening) {
    if (takeShared(opening)) return;
    Device device = std::make_shared<SDLAudioDevice>();
    const platform::AlsaMessages alsaMessages;
    const bool isOpen = openDevice(*device, opening.desired);
    if (!isOpen) {
        opening.error = SDL_GetError();
        AV_LOGE(this, "SDLAudioManager open: SDL_OpenAudioDevice failed: %s", SDL_GetError());
        if (!alsaMessages.first().empty()) AV_LOGE(this, "ALSA: %s", alsaMessages.first().c_str());
    }
    Lock lock(mMutex);
    if (!opening.isAbandoned) {
        // It has its user at once, or another device that closes now would end SDL's sound.
        if (isOpen) mUsers[opening.device = std::move(device)] = 1;
        return;
    }
    lock.unlock();
    if (isOpen) device->close();
    lock.lock();
    quitIfIdle(lock);
}

// Players that start at once have all found room before the first of them had its device.
bool SDLAudioManager::takeShared(Opening& opening) {
    Lock lock(mMutex);
    if (!opening.isAbandoned && mUsers.size() >= kUnsharedDevices) opening.device = share_l(opening.desired);
    return opening.device != nullptr;
}

// SDL isn't touched where a PulseAudio server is: 2.26 crashes when that has no device. One that has
// gone away comes back, and would miss the sound card that SDL had taken meanwhile.
bool SDLAudioManager::openDevice(SDLAudioDevice& device, const SDL_AudioSpec& desired) {
    if (const std::string driver = platform::sdlAudioDriver(); driver.empty() || driver == "pulseaudio") {
        const PulseStream::State state = device.openOnServer(desired);
        if (state == PulseStream::kOpening) return false;  // it may go without ever answering
        mHasServer |= state != PulseStream::kNoServer;
        if (mHasServer) return state == PulseStream::kPlays;
    }
    return start() && device.open(desired);
}

SDLAudioManager::Device SDLAudioManager::share_l(const SDL_AudioSpec& desired) {
    assert(platform::isHeld(mMutex));
    for (auto& [device, users] : mUsers) {
        if (!device->canPlay(desired)) continue;
        ++users;
        return device;
    }
    return nullptr;
}

void SDLAudioManager::close(const Device& device) {
    Lock lock(mMutex);
    if (--mUsers.at(device) > 0) return;
    mUsers.erase(device);
    ++mClosingDevices;
    lock.unlock();
    const auto closing = std::make_shared<platform::SoundClosing>();
    const auto run = [this, device, closing] { closeNow(device); };
    if (!platform::startDetachedThread(run)) run();
    lock.lock();
    awaitClosings(lock);
}

void SDLAudioManager::closeNow(const Device& device) {
    platform::attachThreadToSdl();
    device->close();
    Lock lock(mMutex);
    --mClosingDevices;
    mChanged.notify_all();
    mChanged.wait(lock, [this] { return !mIsBusy; });
    mIsBusy = true;
    quitIfIdle(lock);
    mIsBusy = false;
    mChanged.notify_all();
}

bool SDLAudioManager::awaitClosings(Lock& lock) {
    return mChanged.wait_for(lock, kMaxWaitForClosing, [this] { return mClosingDevices == 0; });
}

}  // namespace com::zq::qxm::player
