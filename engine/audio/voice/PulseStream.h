// A stream of sound to a PulseAudio server, as which PipeWire serves too. It knows when its sound will be
// heard; SDL doesn't tell.
#pragma once

#include <SDL_audio.h>
#include <pulse/pulseaudio.h>

#include <atomic>
#include <semaphore>
#include <span>
#include <thread>

namespace com::zq::qxm::player {

// It has a thread of its own, which the server may hold up, but nobody else. One other thread opens and
// destroys it; any may ask.
class PulseStream {
public:
    // Called on the stream's thread, until the destructor returns.
    struct Listener {
        virtual ~Listener() = default;
        // Fills all of the buffer, the start of which is heard at that time (av_gettime_ns).
        virtual void fill(std::span<uint8_t> buffer, int64_t heardAtNs) = 0;
        virtual void onLost() = 0;  // the server or its device has gone: that was the last call
    };
    enum State { kOpening, kPlays, kNoServer, kNoDevice };

    explicit PulseStream(Listener& listener) : mListener(listener) {}
    ~PulseStream();
    PulseStream(const PulseStream&) = delete;
    PulseStream& operator=(const PulseStream&) = delete;

    // Once. Without a server it fails at once. kOpening tells that none has answered within 2 s, or that
    // there was no thread to ask with. SDL_GetError() says why.
    State open(const SDL_AudioSpec& format);

    bool isLost() const;      // also while the server hangs
    int64_t delayNs() const;  // until a sample that is filled in now is heard

private:
    // The stream's thread.
    void run();
    void onContextState();
    void connect();
    void onMoved();
    void write(size_t bytes);
    void fill(size_t bytes, bool isHeard);
    void askForDelay();
    void updateDelay();
    int64_t queuedNs() const;
    void passSilence();
    void enter(State state);

    Listener& mListener;
    pa_sample_spec mFormat{};
    pa_buffer_attr mBuffer{};
    pa_mainloop* mLoop = nullptr;
    std::thread mThread;
    pa_context* mContext = nullptr;
    pa_stream* mStream = nullptr;
    int64_t mTimingAskedNs = 0;
    bool mIsNewSink = true;      // its delay isn't known yet
    int64_t mSilentUntilNs = 0;  // what it plays before our sound; 0 once it asks for more
    pa_time_event* mSilenceTimer = nullptr;

    std::atomic<State> mState{kOpening};
    std::counting_semaphore<> mOpened{0};
    std::atomic<int64_t> mHeardAtNs{0};  // the next sample
};

}  // namespace com::zq::qxm::player
