/*
 * Mixes the sound of the sources that play into the buffers of one output, which is either a
 * PulseStream or a device of SDL. Both ways end in fill(), which silences the buffer and lets each
 * source add to it under mMutex, the lock that play() and pause() take too. Opening comes first,
 * since mSpec gives the lengths and the silence that the rest reckons with.
 */
#include "engine/audio/voice/SDLAudioDevice.h"

#include <algorithm>
#include <thread>

#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

namespace {

// 1024 samples at 48000 Hz last 21333333 ns. The product needs 64 bits.
int64_t bufferNs(const SDL_AudioSpec& spec) { return int64_t{spec.samples} * std::nano::den / spec.freq; }

}  // namespace

PulseStream::State SDLAudioDevice::openOnServer(const SDL_AudioSpec& desired) {
    mSpec = desired;
    mSpec.silence = desired.format == AUDIO_U8 ? 0x80 : 0;
    constexpr int kBuffers = 3;  // one runs dry whenever the machine is busy for 40 ms
    // In bytes: 3 buffers of 1024 samples in 16-bit stereo make 3 * 2 * 2 * 1024 = 12288.
    mSpec.size = kBuffers * SDL_AUDIO_BITSIZE(desired.format) / 8 * desired.channels * desired.samples;
    return mStream.emplace(static_cast<PulseStream::Listener&>(*this)).open(mSpec);
}

bool SDLAudioDevice::open(SDL_AudioSpec desired) {
    constexpr int kForPlayback = 0, kNoChanges = 0;
    // delayNs() and isLost() ask the stream as long as there is one, so one that openOnServer()
    // left behind has to go.
    mStream.reset();
    desired.userdata = this;
    desired.callback = [](void* self, uint8_t* buffer, int length) {
        auto* device = static_cast<SDLAudioDevice*>(self);
        device->keepTime();
        // SDL doesn't tell the delay. At this moment it usually has one buffer more.
        device->fill({buffer, static_cast<size_t>(length)}, av_gettime_ns() + bufferNs(device->mSpec));
    };
    mId = SDL_OpenAudioDevice(nullptr, kForPlayback, &desired, &mSpec, kNoChanges);
    if (mId) SDL_PauseAudioDevice(mId, SDL_FALSE);
    return mId != 0;
}

void SDLAudioDevice::close() {
    mStream.reset();
    // Set before SDL waits for its callback, so that keepTime() no longer sleeps in it.
    mIsClosing = true;
    if (mId) SDL_CloseAudioDevice(mId);
}

void SDLAudioDevice::play(Source& source) {
    std::lock_guard lock(mMutex);
    mSources.push_back(&source);
}

void SDLAudioDevice::pause(Source& source) {
    std::lock_guard lock(mMutex);
    std::erase(mSources, &source);
}

// With SDL, one buffer that waits already and on average half of one until the next call.
int64_t SDLAudioDevice::delayNs() const { return mStream ? mStream->delayNs() : 3 * bufferNs(mSpec) / 2; }

bool SDLAudioDevice::isLost() const {
    return mStream ? mStream->isLost() : SDL_GetAudioDeviceStatus(mId) == SDL_AUDIO_STOPPED;
}

bool SDLAudioDevice::canPlay(const SDL_AudioSpec& desired) const {
    return desired.freq == mSpec.freq && desired.format == mSpec.format &&
           desired.channels == mSpec.channels && !isLost();
}

// ALSA's "null" device takes sound as fast as it comes, and the pictures would hurry after it. SDL holds a
// lock meanwhile, for which whoever closes the device waits.
void SDLAudioDevice::keepTime() {
    constexpr int kHastyCallsOfNoRealDevice = 8;
    const int64_t nowNs = av_gettime_ns(), intervalNs = bufferNs(mSpec);
    // A late call moves the due time up to now, so the calls after it don't hurry to catch up.
    mDueNs = std::max(mDueNs + intervalNs, nowNs);
    if (mHastyCalls == kHastyCallsOfNoRealDevice) {
        if (!mIsClosing) std::this_thread::sleep_for(std::chrono::nanoseconds(mDueNs - nowNs));
    } else {
        // One call at the normal pace sets the count back. Once it has reached eight it stays, and
        // later calls sleep until they are due.
        mHastyCalls = nowNs - mCalledNs < intervalNs / 2 ? mHastyCalls + 1 : 0;
        mCalledNs = nowNs;
    }
}

void SDLAudioDevice::fill(std::span<uint8_t> buffer, int64_t heardAtNs) {
    std::lock_guard lock(mMutex);
    std::ranges::fill(buffer, mSpec.silence);
    for (Source* source : mSources) source->mixInto(buffer, heardAtNs);
}

void SDLAudioDevice::onLost() {
    std::lock_guard lock(mMutex);
    for (Source* source : mSources) source->onDeviceLost();
}

}  // namespace com::zq::qxm::player
