#include "engine/audio/voice/PulseStream.h"

#include <SDL_error.h>

#include <chrono>
#include <system_error>
#include <utility>

#include "platform/thread.h"
#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

namespace {

constexpr std::chrono::seconds kLongestOpening(2);
constexpr int64_t kLongestSilenceNs = 1'000'000'000, kTimingIntervalNs = 100'000'000, kNsPerUs = 1000;

pa_sample_format_t toPulseFormat(SDL_AudioFormat format) {
    switch (format) {
        case AUDIO_U8:
            return PA_SAMPLE_U8;
        case AUDIO_S16SYS:
            return PA_SAMPLE_S16NE;
        case AUDIO_S32SYS:
            return PA_SAMPLE_S32NE;
        case AUDIO_F32SYS:
            return PA_SAMPLE_FLOAT32NE;
        default:
            return PA_SAMPLE_INVALID;
    }
}

}  // namespace

PulseStream::~PulseStream() {
    if (!mLoop) return;
    pa_mainloop_quit(mLoop, 0);
    if (mThread.joinable()) mThread.join();
    if (mStream) pa_stream_unref(mStream);
    if (mContext) {
        pa_context_disconnect(mContext);
        pa_context_unref(mContext);
    }
    pa_mainloop_free(mLoop);
}

PulseStream::State PulseStream::open(const SDL_AudioSpec& format) {
    constexpr auto kByServer = static_cast<uint32_t>(-1);
    mFormat = {toPulseFormat(format.format), static_cast<uint32_t>(format.freq), format.channels};
    mBuffer = {kByServer, format.size, kByServer, kByServer, kByServer};

    mLoop = pa_mainloop_new();
    if (mLoop) mContext = pa_context_new(pa_mainloop_get_api(mLoop), nullptr);
    if (!mContext) return kNoServer;
    pa_context_set_state_callback(
        mContext, [](pa_context*, void* self) { static_cast<PulseStream*>(self)->onContextState(); }, this);
    if (pa_context_connect(mContext, nullptr, PA_CONTEXT_NOFLAGS, nullptr) < 0) enter(kNoServer);
    // libpulse's own threads are joined even where the system has refused them.
    try {
        mThread = std::thread([this] { run(); });
    } catch (const std::system_error& error) {
        SDL_SetError("no thread for the sound: %s", error.what());
        return kOpening;
    }
    if (!mOpened.try_acquire_for(kLongestOpening)) {
        SDL_SetError("the sound server doesn't answer");
        return kOpening;
    }
    if (mState != kPlays) SDL_SetError("the sound server: %s", pa_strerror(pa_context_errno(mContext)));
    return mState;
}

void PulseStream::run() {
    platform::leaveSignalsToHost();
    platform::setCurrentThreadName("sound");
    pa_mainloop_run(mLoop, nullptr);
}

// A server that hangs doesn't ask for more when all that it has got has been heard.
bool PulseStream::isLost() const { return mState != kPlays || -delayNs() > kLongestSilenceNs; }

int64_t PulseStream::delayNs() const { return mHeardAtNs - av_gettime_ns(); }

void PulseStream::enter(State state) {
    if (mState.exchange(state) == kPlays) {
        mListener.onLost();
    } else {
        mOpened.release();
    }
}

void PulseStream::onContextState() {
    const pa_context_state_t state = pa_context_get_state(mContext);
    if (state == PA_CONTEXT_READY) {
        connect();
    } else if (!PA_CONTEXT_IS_GOOD(state)) {
        enter(kNoServer);
    }
}

void PulseStream::connect() {
    pa_channel_map channels;
    pa_channel_map_init_extend(&channels, mFormat.channels, PA_CHANNEL_MAP_WAVEEX);
    mStream = pa_stream_new(mContext, "Live stream", &mFormat, &channels);
    if (!mStream) return enter(kNoDevice);
    pa_stream_set_state_callback(
        mStream,
        [](pa_stream* stream, void* self) {
            if (!PA_STREAM_IS_GOOD(pa_stream_get_state(stream)))
                static_cast<PulseStream*>(self)->enter(kNoDevice);
        },
        this);
    pa_stream_set_write_callback(
        mStream, [](pa_stream*, size_t bytes, void* self) { static_cast<PulseStream*>(self)->write(bytes); },
        this);
    pa_stream_set_moved_callback(
        mStream, [](pa_stream*, void* self) { static_cast<PulseStream*>(self)->onMoved(); }, this);
    mSilenceTimer = pa_context_rttime_new(
        mContext, PA_USEC_INVALID,
        [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) {
            static_cast<PulseStream*>(self)->passSilence();
        },
        this);
    // One that is suspended would take nothing, and the pictures would wait for it.
    constexpr auto kFlags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_FAIL_ON_SUSPEND);
    if (pa_stream_connect_playback(mStream, nullptr, &mBuffer, kFlags, nullptr, nullptr) < 0)
        enter(kNoDevice);
}

void PulseStream::onMoved() {
    // The server fits the buffer to its device, but only when it is told the size.
    if (auto* operation = pa_stream_set_buffer_attr(mStream, &mBuffer, nullptr, nullptr))
        pa_operation_unref(operation);
    mSilentUntilNs = 0;
    mIsNewSink = true;
    askForDelay();
}

void PulseStream::write(size_t bytes) {
    mSilentUntilNs = 0;
    if (mState == kOpening || av_gettime_ns() - mTimingAskedNs >= kTimingIntervalNs) askForDelay();
    fill(bytes, true);
}

void PulseStream::fill(size_t bytes, bool isHeard) {
    while (bytes > 0) {
        void* data = nullptr;
        size_t size = bytes;
        if (pa_stream_begin_write(mStream, &data, &size) < 0) return;
        mListener.fill({static_cast<uint8_t*>(data), size}, mHeardAtNs);
        if ((isHeard ? pa_stream_write(mStream, data, size, nullptr, 0, PA_SEEK_RELATIVE)
                     : pa_stream_cancel_write(mStream)) < 0)
            return;
        mHeardAtNs += static_cast<int64_t>(pa_bytes_to_usec(size, &mFormat)) * kNsPerUs;
        bytes -= size;
    }
}

void PulseStream::askForDelay() {
    mTimingAskedNs = av_gettime_ns();
    const auto onAnswer = [](pa_stream*, int isKnown, void* self) {
        if (isKnown) static_cast<PulseStream*>(self)->updateDelay();
    };
    if (auto* operation = pa_stream_update_timing_info(mStream, onAnswer, this))
        pa_operation_unref(operation);
}

// libpulse's own figures for the latency wander with PipeWire.
void PulseStream::updateDelay() {
    constexpr pa_usec_t kLongestDelayUs = 200'000, kPatienceUs = 100'000;  // beyond what is configured
    const pa_timing_info& timing = *pa_stream_get_timing_info(mStream);
    mHeardAtNs = av_gettime_ns() + queuedNs() + static_cast<int64_t>(timing.sink_usec) * kNsPerUs;
    if (std::exchange(mIsNewSink, false) &&
        timing.sink_usec > timing.configured_sink_usec + kLongestDelayUs) {
        // It is silent, or only late: then it asks for more meanwhile.
        mSilentUntilNs = mHeardAtNs;
        pa_context_rttime_restart(mContext, mSilenceTimer,
                                  pa_rtclock_now() + timing.configured_sink_usec + kPatienceUs);
    } else if (mState == kOpening) {
        enter(kPlays);
    }
}

int64_t PulseStream::queuedNs() const {
    const pa_timing_info* timing = pa_stream_get_timing_info(mStream);
    if (!timing) return 0;  // the stream has failed, or the server's last answer was an error
    const int64_t bytes = std::max<int64_t>(timing->write_index - timing->read_index, 0);
    return static_cast<int64_t>(pa_bytes_to_usec(static_cast<uint64_t>(bytes), &mFormat)) * kNsPerUs;
}

// Where there is no sound card the server's sink has up to 2 s of silence ahead when a stream comes, and asks
// for nothing until that is over. The time goes on meanwhile, and what would have been heard is thrown away.
void PulseStream::passSilence() {
    constexpr pa_usec_t kStepUs = 20'000;
    const int64_t heardAtNs = av_gettime_ns() + queuedNs();
    if (heardAtNs >= mSilentUntilNs) return;
    mHeardAtNs = std::min(mHeardAtNs.load(), heardAtNs);
    fill(pa_usec_to_bytes(static_cast<pa_usec_t>((heardAtNs - mHeardAtNs) / kNsPerUs), &mFormat), false);
    if (mState == kOpening) enter(kPlays);
    if (mState == kPlays) pa_context_rttime_restart(mContext, mSilenceTimer, pa_rtclock_now() + kStepUs);
}

}  // namespace com::zq::qxm::player
