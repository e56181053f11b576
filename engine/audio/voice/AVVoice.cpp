/*
 * Holds what every voice shares: the format, serial, volume and mute state that open() copies from
 * the owner, and the handling of control packs. write() hands audio frames to the subclass's
 * writeFrame() while the voice runs and carries out packs itself. Each setting is an atomic of its
 * own, so a reader may see one new value beside an old one. A changed serial reaches the subclass
 * through onSerialChanged().
 */
#include "engine/audio/voice/AVVoice.h"

#include <algorithm>
#include <cstring>

#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_voice";
constexpr int32_t kUsualFrameSamples = 1024;  // for a voice that opens before the first frame is known

int storeFloat(float value, void* out, size_t size) {
    if (!out || size != sizeof value) return -1;
    memcpy(out, &value, size);
    return 0;
}

}  // namespace

int32_t AVVoice::open() {
    if (!mOwner) return -1;
    // Stored directly and not through setSerial(), so opening doesn't call onSerialChanged().
    mSerial = mOwner->getIntValue(key::kSerial, -1);
    // A volume the owner doesn't know stays at -1, which gain() turns into full volume.
    setVolume(floatValue(*mOwner, key::kLeftVolume, -1), floatValue(*mOwner, key::kRightVolume, -1));
    mMute = mOwner->getIntValue(key::kMute, 0);
    mFormat = AudioFormat::of(*mOwner);
    const int32_t samples = mOwner->getIntValue(key::kSamplesPerFrame, 0);
    // Must stay above zero: SDL2Voice divides by it to turn milliseconds into blocks.
    mFrameSampleNB = samples > 0 ? samples : kUsualFrameSamples;
    AV_LOGI(this, "start && mFrameSampleNB:%d,mSampleRate:%d,mChannels:%d,mFormat:%d,mute:%d",
            mFrameSampleNB.load(), mFormat.sampleRate, mFormat.channels, mFormat.sampleFormat, mMute.load());
    if (mFormat.sampleRate <= 0 || mFormat.bytesPerSampleFrame() <= 0) return -1;
    AV_LOGI(this, "will open audio device.");
    return 0;
}

int32_t AVVoice::start() {
    // The serial is brought up to date before the state changes, so that a subclass can drop old
    // frames before it runs.
    setSerial(AVSource::getIntValue(key::kSerial, -1));
    return AVSource::start();
}

int32_t AVVoice::write(AVBuffer* buffer) {
    if (!buffer) return kDone;
    // The state is read without a lock and may change right after, so a writeFrame() that waits
    // has to check it again.
    if (buffer->kind() == AVBuffer::kAudioFrame) return isStarted() ? writeFrame(*buffer) : kAgain;
    if (buffer->kind() != AVBuffer::kControl) return kDone;

    switch (buffer->getIntValue(key::kPackCode, -1)) {
        case pack::kSeek:
            setSerial(buffer->getIntValue(key::kSerial, -1));
            updateVolumeFadeMode(kNoFade);
            break;
        case pack::kPause:
            if (isStarted()) stop();
            break;
        case pack::kResume:
            start();
            break;
        case pack::kVolume:
            // Unlike in open(), a side that is missing from the pack becomes 0, not "never set".
            setVolume(floatValue(*buffer, key::kLeftVolume, 0), floatValue(*buffer, key::kRightVolume, 0));
            break;
    }
    return kDone;
}

int AVVoice::setIntValue(uint32_t key, int32_t value) {
    if (keyId(key) != key::kSerial) return -1;
    setSerial(value);
    return 0;
}

int32_t AVVoice::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        case key::kSampleFormat:
            return mFormat.sampleFormat;
        case key::kSamplesPerFrame:
            return mFrameSampleNB;
        case key::kChannels:
            return mFormat.channels;
        case key::kSampleRate:
            return mFormat.sampleRate;
        case key::kAudioLatency:
            return getLatency();
        case key::kVoiceDelay:
            return getDelay();
        case key::kMute:
            return mMute;
        case key::kEmpty:
        case key::kVoiceMode:
            return 0;
        case key::kVoiceUnderruns:
            return -1;
        default:
            return AVSource::getIntValue(key, defaultValue);
    }
}

int AVVoice::getFloatValue(uint32_t key, void* out, size_t size) {
    switch (keyId(key)) {
        case key::kLeftVolume:
            return storeFloat(mLeftVolume, out, size);
        case key::kRightVolume:
            return storeFloat(mRightVolume, out, size);
        case key::kVolume:
            return storeFloat(getVolume(), out, size);
        default:
            return AVSource::getFloatValue(key, out, size);
    }
}

void AVVoice::setVolume(float left, float right) {
    mLeftVolume = left;
    mRightVolume = right;
}

int32_t AVVoice::setIsMute(int32_t mute) {
    // The exchange lets just one of several threads that set the same new value see the change.
    if (mMute.exchange(mute) == mute) return -1;
    AV_LOGI(this, "AVVoice::setIsMute : %d", mute);
    if (mute) updateVolumeFadeMode(kNoFade);
    return 0;
}

// Only voices that shape the volume themselves can fade; ours leave it to the device's mixer.
void AVVoice::updateVolumeFadeMode(int32_t mode) { AV_LOGI(this, "voice update volume fade mode: %d", mode); }

float AVVoice::gain() const {
    if (mMute == 1) return 0;
    const float volume = mLeftVolume;
    // A left volume of -1 gives 1, 0.3 stays 0.3, and 1.7 is cut to 1.
    return volume >= 0 ? std::min(volume, 1.0f) : 1.0f;
}

void AVVoice::setSerial(int32_t serial) {
    // mSerial already has the new value when onSerialChanged() runs; SDL2Voice compares its queued
    // blocks with it.
    if (mSerial.exchange(serial) != serial) onSerialChanged();
}

}  // namespace com::zq::qxm::player
