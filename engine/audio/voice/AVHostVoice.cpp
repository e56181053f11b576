/*
 * Passes frames and state changes to a host that plays the sound, while the dummy voice beneath
 * keeps the time by sleeping in each write. Two flags pair the host's calls: it is closed only
 * after a successful open and resumed only after a pause.
 */
#include "engine/audio/voice/AVHostVoice.h"

#include "engine/audio/HostRecords.h"

namespace com::zq::qxm::player {

int32_t AVHostVoice::open() {
    if (AVDummyVoice::open() != 0) return -1;
    mHostIsOpen =
        mHost->audioOpen(formatRecord(mFormat, mFrameSampleNB, getInt64Value(key::kDurationMs, 0))) == 0;
    return mHostIsOpen ? 0 : -1;
}

int32_t AVHostVoice::close() {
    if (mHostIsOpen.exchange(false)) mHost->audioClose();
    return AVDummyVoice::close();
}

int32_t AVHostVoice::start() {
    if (mHostIsPaused.exchange(false) && mHostIsOpen) mHost->audioResume();
    return AVDummyVoice::start();
}

int32_t AVHostVoice::stop() {
    if (!mHostIsPaused.exchange(true) && mHostIsOpen) mHost->audioPause();
    return AVDummyVoice::stop();
}

int32_t AVHostVoice::writeFrame(AVBuffer& buffer) {
    if (const AVFrame* frame = audioFrameOf(buffer)) {
        HostFrame record(*frame);
        // The host gets the frame before the sleep below, which then holds back the next one.
        mHost->audioWrite(record);
    }
    return AVDummyVoice::writeFrame(buffer);
}

void AVHostVoice::onSerialChanged() {
    if (mHostIsOpen) mHost->audioFlush();
}

}  // namespace com::zq::qxm::player
