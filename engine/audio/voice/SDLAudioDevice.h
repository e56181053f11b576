// One open sound device of SDL2. Usually one voice plays through it; several are mixed.
#pragma once

#include <SDL_audio.h>

#include <mutex>
#include <span>
#include <vector>

namespace com::zq::qxm::player {

// SDLAudioManager opens and closes it. Any thread may call the rest.
class SDLAudioDevice {
public:
    struct Source {
        virtual ~Source() = default;
        // Adds its sound to the buffer. On SDL's thread: allocates nothing and logs nothing.
        virtual void mixInto(std::span<uint8_t> buffer) = 0;
    };

    // The default output device, paused. SDL converts where the hardware has another format.
    bool open(SDL_AudioSpec desired);
    void close();  // can take seconds

    // The device runs while any source plays. One that is paused isn't called any more when that returns.
    void play(Source& source);
    void pause(Source& source);

    const SDL_AudioSpec& spec() const { return mSpec; }
    bool isLost() const;  // SDL goes on calling back, into nowhere, when the sound server has gone away
    bool canPlay(const SDL_AudioSpec& desired) const;

private:
    void fill(std::span<uint8_t> buffer);

    SDL_AudioDeviceID mId = 0;
    SDL_AudioSpec mSpec{};

    std::mutex mRunMutex;  // orders plays and pauses; never taken by SDL's thread
    std::mutex mMutex;     // held to change mSources, and by SDL's thread to call them
    std::vector<Source*> mSources;
};

}  // namespace com::zq::qxm::player
