/*
 * Copies frames into a queue of interleaved blocks, which the device's calls to mixInto() empty
 * into its stream. mDeviceMutex guards the device and the changes of state, mMutex the queue and
 * the timing; whoever needs both takes mDeviceMutex first. Blocks move between the filled and the
 * free list by splicing, so their memory is used again, and mQueuedBytes is kept equal to the
 * unplayed bytes of the filled ones. A writer waits on mRoomChanged, which mixing, stopping, a new
 * serial and the loss of the device signal. Functions that end in _l expect mMutex to be held.
 */
#include "engine/audio/voice/SDL2Voice.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstring>

#include "engine/player/AVNode.h"
#include "platform/lock_check.h"
#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sdl2_voice";

constexpr int32_t kMostChannels = PA_CHANNELS_MAX;  // libpulse ends the process over more
constexpr int32_t kDefaultBlocks = 10, kMinBlocks = 3;
constexpr auto kMaxWaitForRoom = std::chrono::seconds(1);
constexpr int64_t kNsPerMs = 1'000'000;
constexpr size_t kSamplesPerVolumeStep = 8;  // from silence to full volume in some 20 ms

// Planar formats map to their packed counterparts, because fillBlock_l() interleaves the samples.
// 0 means unsupported, and open() refuses it.
SDL_AudioFormat toSdlFormat(const AudioFormat& format) {
    switch (av_get_packed_sample_fmt(format.avFormat())) {
        case AV_SAMPLE_FMT_U8:
            return AUDIO_U8;
        case AV_SAMPLE_FMT_S16:
            return AUDIO_S16SYS;
        case AV_SAMPLE_FMT_S32:
            return AUDIO_S32SYS;
        case AV_SAMPLE_FMT_FLT:
            return AUDIO_F32SYS;
        default:
            return 0;
    }
}

// A power of two, for at most 30 callbacks a second.
uint16_t deviceBufferSamples(int32_t sampleRate) {
    constexpr uint32_t kCallbacksPerSecond = 30, kMinSamples = 512, kMaxSamples = 32768;
    // Doubling the rounded-down power of two puts it above the quotient: 48000 / 30 = 1600 becomes
    // 1024 and then 2048 samples, about 23 callbacks a second. At 8000 Hz, 266 becomes 256 and
    // then 512.
    return std::clamp(2 * std::bit_floor(sampleRate / kCallbacksPerSecond), kMinSamples, kMaxSamples);
}

void interleave(const AVFrame& frame, const AudioFormat& format, uint8_t* out) {
    const size_t size = format.bytesPerSample();
    for (int32_t i = 0; i < frame.nb_samples; ++i) {
        for (int32_t channel = 0; channel < format.channels; ++channel, out += size) {
            // Planar audio has one pointer per channel. extended_data covers them all, whereas
            // data has room for only eight.
            memcpy(out, frame.extended_data[channel] + i * size, size);
        }
    }
}

}  // namespace

SDL2Voice::SDL2Voice(AVValue* outlet) : AVVoice(node::kSdl2Voice, outlet) {}

SDL2Voice::~SDL2Voice() {
    close();
    SDLAudioManager::instance().terminate();
}

int32_t SDL2Voice::open() {
    std::lock_guard lock(mDeviceMutex);
    if (mDevice) return 0;
    // Has to come first: the format and the frame size that it reads are used by all that follows.
    if (AVVoice::open() != 0) {
        AV_NODE_ERROR("SDLVoice open failed");
        return -1;
    }
    mDeviceFormat = toSdlFormat(mFormat);
    if (!mDeviceFormat) {
        AV_NODE_ERROR("SDLVoice advised audio format %d is not supported!", mFormat.sampleFormat);
        return -1;
    }
    // The limit also makes the count fit into the single byte that SDL_AudioSpec has for it.
    if (mFormat.channels > kMostChannels) {
        AV_NODE_ERROR("SDLVoice advised channel count %d is not supported!", mFormat.channels);
        return -1;
    }
    // At least 1, so that an empty queue is reported as empty even when no low mark is set. 100 ms
    // at 48000 Hz with 1024 samples a frame give 4 blocks.
    mRequiredBlocks = std::max(blocksFor(getIntValue(key::kVoiceLowMs, -1)), 1);
    allocateBlocks();

    SDL_AudioSpec desired{};
    desired.freq = mFormat.sampleRate;
    desired.format = mDeviceFormat;
    desired.channels = static_cast<uint8_t>(mFormat.channels);
    desired.samples = deviceBufferSamples(mFormat.sampleRate);
    mDevice = SDLAudioManager::instance().open(desired);
    if (!mDevice) {
        AV_NODE_ERROR("SDLVoice can not open audio device: %s", SDL_GetError());
        return -1;
    }
    std::lock_guard blocks(mMutex);
    mDeviceBufferBytes = mDevice->spec().size;
    mDeviceDelayNs = mDevice->delayNs();
    mIsDeviceLost = false;
    return 0;
}

int32_t SDL2Voice::close() {
    std::unique_lock lock(mDeviceMutex);
    // Stopping wakes a waiting writer and takes the voice off the device before the device is
    // given up.
    stopWithDeviceLock();
    const SDLAudioManager::Device device = std::exchange(mDevice, nullptr);
    const int32_t previous = AVVoice::close();
    // The device is closed without the lock, so that isDeviceLost() and thus a writer needn't wait
    // for it.
    lock.unlock();
    if (device) SDLAudioManager::instance().close(device);
    return previous;
}

int32_t SDL2Voice::start() {
    std::lock_guard lock(mDeviceMutex);
    if (!mDevice) return -1;
    if (isStarted()) return 0;
    {
        // This lock must be released before AVVoice::start(), which may call onSerialChanged(),
        // and that locks mMutex too.
        std::lock_guard blocks(mMutex);
        mDeviceDelayNs = mDevice->delayNs();
        // 0 means that nothing has been mixed since the start; until then getLatency() uses the
        // delay that the device reports.
        mHeardUntilNs = 0;
        mRanDry = true;
    }
    AVVoice::start();
    // Comes after the change of state, because mixInto() leaves the stream alone while the voice
    // isn't started.
    mDevice->play(*this);
    return 0;
}

int32_t SDL2Voice::stop() {
    std::lock_guard lock(mDeviceMutex);
    return stopWithDeviceLock();
}

// The caller holds mDeviceMutex. close() needs this form because it already has the lock that
// stop() would take.
int32_t SDL2Voice::stopWithDeviceLock() {
    const int32_t previous = AVVoice::stop();
    if (mDevice) mDevice->pause(*this);
    // The state changes outside mMutex. Without this lock the signal could fall between a writer's
    // check and its sleep, and the writer would wait out its full second.
    std::lock_guard blocks(mMutex);
    mRoomChanged.notify_all();
    return previous;
}

int32_t SDL2Voice::writeFrame(AVBuffer& frame) {
    // Asked before mMutex is taken, since it locks mDeviceMutex and the order must hold.
    if (isDeviceLost()) return kFailed;
    std::unique_lock lock(mMutex);
    mRoomChanged.wait_for(lock, kMaxWaitForRoom,
                          [this] { return hasRoom_l() || !isStarted() || mIsDeviceLost; });
    if (mIsDeviceLost) return kFailed;
    // Room is looked at first: if there is some, the frame is queued even when the voice has just
    // been stopped. Only a full queue tells the two answers apart.
    if (!hasRoom_l()) return isStarted() ? kTimedOut : kAgain;
    fillBlock_l(frame);
    return kDone;
}

int32_t SDL2Voice::forceWrite(AVBuffer& frame) {
    std::lock_guard lock(mMutex);
    if (mFilledBlocks.empty()) return kFailed;
    AV_LOGI(this, "aclock test: AUVoice force write, drop pts: %ld", mFilledBlocks.front().pts);
    // Recycling first puts the freed block at the head of the free list, where fillBlock_l() takes
    // it up again.
    recycleOldest_l();
    fillBlock_l(frame);
    return kDone;
}

void SDL2Voice::onSerialChanged() {
    // Only outdated blocks at the front go here. One that lies behind a block of the current
    // serial is skipped later by mixInto().
    std::lock_guard lock(mMutex);
    while (!mFilledBlocks.empty() && mFilledBlocks.front().serial != mSerial) recycleOldest_l();
    // The interruption is intended, so it doesn't count as a gap, and the next sound starts at its
    // full volume.
    mRanDry = true;
    mRoomChanged.notify_all();
}

int SDL2Voice::setIntValue(uint32_t key, int32_t value) {
    if (keyId(key) != key::kSamplesPerFrame) return AVVoice::setIntValue(key, value);
    if (value <= 0) return -1;
    mFrameSampleNB = value;
    // Locks mMutex itself. Blocks that are already filled stay queued, as each carries its own
    // size.
    allocateBlocks();
    return 0;
}

int32_t SDL2Voice::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        case key::kEmpty:
            return getQueueIsEmpty();
        case key::kSoundGaps:
            return mGaps;
        case key::kDeviceDelay:
            return getDeviceDelay();
        default:
            return AVVoice::getIntValue(key, defaultValue);
    }
}

int32_t SDL2Voice::getDelay() {
    std::lock_guard lock(mMutex);
    return static_cast<int32_t>(durationNs(mQueuedBytes) / kNsPerMs);
}

int32_t SDL2Voice::getLatency() {
    std::lock_guard lock(mMutex);
    // What the device already has counts until its end is heard. With 100 ms queued and a mixed
    // end that is heard in 40 ms, the answer is 140.
    const int64_t deviceNs =
        mHeardUntilNs ? std::max<int64_t>(mHeardUntilNs - av_gettime_ns(), 0) : mDeviceDelayNs;
    return static_cast<int32_t>((durationNs(mQueuedBytes) + deviceNs) / kNsPerMs);
}

int32_t SDL2Voice::getDeviceDelay() {
    std::lock_guard lock(mMutex);
    return static_cast<int32_t>(mDeviceDelayNs / kNsPerMs);
}

void SDL2Voice::allocateBlocks() {
    const int32_t wantedMs = getIntValue(key::kVoiceBufferMs, -1);
    const size_t bufferSize = size_t{1} * mFrameSampleNB * mFormat.bytesPerSampleFrame();
    std::lock_guard lock(mMutex);
    mBlockNum = wantedMs > 0 ? std::max(blocksFor(wantedMs), kMinBlocks) : kDefaultBlocks;
    // Creates ten blocks at most, even for a longer queue; fillBlock_l() adds more when they are
    // needed. The reserved size spares it an allocation for frames of the usual length.
    mFreeBlocks.resize(std::min<size_t>(mBlockNum, kDefaultBlocks));
    for (Block& block : mFreeBlocks) block.data.reserve(bufferSize);
    AV_LOGI(this,
            "SDLVoice will open audio device.mFrameSampleNB:%d,perFrame:%d.mChannels:%d, bufferSize:%zu, "
            "block num:%zu",
            mFrameSampleNB.load(), mFormat.bytesPerSample(), mFormat.channels, bufferSize, mBlockNum);
}

int32_t SDL2Voice::blocksFor(int32_t durationMs) const {
    // Multiplied in 64 bits, as 60000 ms at 48000 Hz would already overflow 32. The result is
    // rounded down: 200 ms with 1024 samples a frame give 9.
    return static_cast<int32_t>(int64_t{durationMs} * mFormat.sampleRate / mFrameSampleNB / 1000);
}

int32_t SDL2Voice::getQueueIsEmpty() {
    std::lock_guard lock(mMutex);
    // Answers 0 for "empty", meaning fewer blocks than the low mark, and -1 otherwise.
    return mFilledBlocks.size() < mRequiredBlocks ? 0 : -1;
}

bool SDL2Voice::isDeviceLost() {
    std::lock_guard lock(mDeviceMutex);
    return mDevice && mDevice->isLost();
}

void SDL2Voice::onDeviceLost() {
    // Takes only mMutex. start() and stop() call the device with mDeviceMutex held, so waiting for
    // that one here could block both threads.
    std::lock_guard lock(mMutex);
    mIsDeviceLost = true;
    mRoomChanged.notify_all();
}

void SDL2Voice::mixInto(std::span<uint8_t> stream, int64_t heardAtNs) {
    std::lock_guard lock(mMutex);
    if (!isStarted()) return;
    // Computed from the whole stream, before it may be shortened below.
    mHeardUntilNs = heardAtNs + durationNs(stream.size());
    mDeviceDelayNs = mHeardUntilNs - av_gettime_ns();
    // A little sound after a silence goes to the end of the buffer, so that no gap comes between it and the
    // rest.
    if (mRanDry && mQueuedBytes > 0) stream = stream.last(std::min(mQueuedBytes, stream.size()));
    const auto volume = static_cast<int>(std::lround(gain() * SDL_MIX_MAXVOLUME));
    if (mRanDry) mVolume = volume;  // what begins isn't faded in
    // Compared with the shortened stream: 1000 queued bytes after a silence go to the end of a
    // 4096-byte buffer and don't run dry.
    const bool runsDry = mQueuedBytes < stream.size();
    // Counts a gap once, where it begins, and not while the voice is silent anyway.
    if (runsDry && !mRanDry && volume > 0) ++mGaps;
    mRanDry = runsDry;
    while (!stream.empty() && !mFilledBlocks.empty()) {
        Block& block = mFilledBlocks.front();
        if (block.serial == mSerial) {
            // Sound that goes on would click if its volume jumped.
            const size_t most =
                mVolume == volume ? stream.size() : kSamplesPerVolumeStep * mFormat.bytesPerSampleFrame();
            const size_t count = std::min({block.data.size() - block.offset, stream.size(), most});
            SDL_MixAudioFormat(stream.data(), block.data.data() + block.offset, mDeviceFormat, count,
                               mVolume);
            // One step for every 8 samples: from 0 to 128 takes 1024 samples, about 21 ms at 48000
            // Hz.
            mVolume += std::clamp(volume - mVolume, -1, 1);
            stream = stream.subspan(count);
            block.offset += count;
            mQueuedBytes -= count;
            // The block has sound left, so the stream is full or the next volume step goes on with
            // the same block.
            if (block.offset < block.data.size()) continue;
        }
        recycleOldest_l();
    }
    mRoomChanged.notify_all();
}

// However short the frames are, the queue must last for two callbacks in a row.
bool SDL2Voice::hasRoom_l() const {
    assert(platform::isHeld(mMutex));
    // With 8192 bytes in the device's buffer and frames of 512 bytes, ten blocks would hold only
    // 5120, so up to 32 are let in.
    return mFilledBlocks.size() < mBlockNum || mQueuedBytes < 2 * mDeviceBufferBytes;
}

void SDL2Voice::fillBlock_l(AVBuffer& buffer) {
    assert(platform::isHeld(mMutex));
    const AVFrame* frame = audioFrameOf(buffer);
    // A frame that doesn't match the opened format is left out and the queue stays as it was; the
    // device can't change its format midway.
    if (!frame || frame->format != mFormat.sampleFormat || frame->ch_layout.nb_channels != mFormat.channels)
        return;

    if (mFreeBlocks.empty()) mFreeBlocks.emplace_back();
    Block& block = mFreeBlocks.front();
    // Sized by the frame itself, which may be shorter or longer than mFrameSampleNB.
    block.data.resize(size_t{1} * frame->nb_samples * mFormat.bytesPerSampleFrame());
    if (mFormat.isPlanar()) {
        interleave(*frame, mFormat, block.data.data());
    } else {
        std::copy_n(frame->data[0], block.data.size(), block.data.begin());
    }
    block.offset = 0;
    block.serial = buffer.getIntValue(key::kSerial, -1);
    block.pts = frame->pts;
    mQueuedBytes += block.data.size();
    mFilledBlocks.splice(mFilledBlocks.end(), mFreeBlocks, mFreeBlocks.begin());
}

void SDL2Voice::recycleOldest_l() {
    assert(platform::isHeld(mMutex));
    // Only the unplayed rest is taken off: 3072 bytes for a block of 4096 that was played up to
    // 1024, and nothing for a finished one. The queue must not be empty.
    mQueuedBytes -= mFilledBlocks.front().data.size() - mFilledBlocks.front().offset;
    mFreeBlocks.splice(mFreeBlocks.begin(), mFilledBlocks, mFilledBlocks.begin());
}

int64_t SDL2Voice::durationNs(size_t bytes) const {
    // Zero bytes skip the division, so a delay can be asked for before open() has read the format.
    // 19200 bytes at 192000 a second are 100 ms.
    return bytes ? static_cast<int64_t>(bytes) * std::nano::den / mFormat.bytesPerSecond() : 0;
}

}  // namespace com::zq::qxm::player
