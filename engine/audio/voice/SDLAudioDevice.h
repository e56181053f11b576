// One open sound device. Usually one voice plays through it; several are mixed.
#pragma once

#include <SDL_audio.h>

#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "engine/audio/voice/PulseStream.h"

namespace com::zq::qxm::player {

// A stream of a PulseAudio server, or a device of SDL2 where there is no such server. SDLAudioManager opens
// and closes it. Any thread may call the rest.
class SDLAudioDevice : private PulseStream::Listener {
public:
    // Called on the device's thread: allocates nothing and logs nothing.
    struct Source {
        virtual ~Source() = default;
        // Adds its sound to the buffer, the start of which is heard at that time (av_gettime_ns).
        virtual void mixInto(std::span<uint8_t> buffer, int64_t heardAtNs) = 0;
        virtual void onDeviceLost() = 0;  // nothing is asked for any more
    };

    // The default output device. Where the hardware has another format, the sound is converted.
    PulseStream::State openOnServer(const SDL_AudioSpec& desired);
    bool open(SDL_AudioSpec desired);
    void close();  // can take seconds

    // A source that is paused isn't called any more when that returns. Without any the device plays silence.
    void play(Source& source);
    void pause(Source& source);

    const SDL_AudioSpec& spec() const { return mSpec; }
    int64_t delayNs() const;  // until what a source adds now is heard
    bool isLost() const;      // SDL goes on calling back, into nowhere
    bool canPlay(const SDL_AudioSpec& desired) const;

private:
    void fill(std::span<uint8_t> buffer, int64_t heardAtNs) override;
    void onLost() override;
    void keepTime();  // SDL's thread

    SDL_AudioDeviceID mId = 0;
    SDL_AudioSpec mSpec{};
    int64_t mCalledNs = 0, mDueNs = 0;  // the last call, and when it should have come
    int mHastyCalls = 0;                // in a row
    std::atomic<bool> mIsClosing = false;

    std::mutex mMutex;  // held to change mSources, and by the device's thread to call them
    std::vector<Source*> mSources;

    std::optional<PulseStream> mStream;  // the last, since its thread uses the others until it is gone
};

}  // namespace com::zq::qxm::player
