#include "engine/audio/voice/SDLAudioDevice.h"

#include <algorithm>

namespace com::zq::qxm::player {

bool SDLAudioDevice::open(SDL_AudioSpec desired) {
    constexpr int kForPlayback = 0, kNoChanges = 0;
    desired.userdata = this;
    desired.callback = [](void* device, uint8_t* buffer, int length) {
        static_cast<SDLAudioDevice*>(device)->fill({buffer, static_cast<size_t>(length)});
    };
    mId = SDL_OpenAudioDevice(nullptr, kForPlayback, &desired, &mSpec, kNoChanges);
    return mId != 0;
}

void SDLAudioDevice::close() { SDL_CloseAudioDevice(mId); }

void SDLAudioDevice::play(Source& source) {
    std::lock_guard running(mRunMutex);
    {
        std::lock_guard lock(mMutex);
        mSources.push_back(&source);
    }
    if (mSources.size() == 1) SDL_PauseAudioDevice(mId, SDL_FALSE);
}

void SDLAudioDevice::pause(Source& source) {
    std::lock_guard running(mRunMutex);
    {
        std::lock_guard lock(mMutex);
        if (std::erase(mSources, &source) == 0) return;
    }
    if (mSources.empty()) SDL_PauseAudioDevice(mId, SDL_TRUE);
}

bool SDLAudioDevice::isLost() const { return SDL_GetAudioDeviceStatus(mId) == SDL_AUDIO_STOPPED; }

bool SDLAudioDevice::canPlay(const SDL_AudioSpec& desired) const {
    return desired.freq == mSpec.freq && desired.format == mSpec.format &&
           desired.channels == mSpec.channels && !isLost();
}

void SDLAudioDevice::fill(std::span<uint8_t> buffer) {
    std::lock_guard lock(mMutex);
    std::ranges::fill(buffer, mSpec.silence);
    for (Source* source : mSources) source->mixInto(buffer);
}

}  // namespace com::zq::qxm::player
