/*
 * Carries one stream's buffers from its decoder into the queue that readers drain. The player's
 * thread calls peek() to look at the next buffer, then pass() or drop() to settle it; until then
 * peek() returns the same one. What enters or leaves the queue is counted, frames by number and
 * packs by bytes, and isFull() rests on these counts. A copy of the latest parameter pack is kept
 * aside under its own mutex, for resending and for queries.
 */
#include "engine/player/playback/StreamLane.h"

#include "engine/player/AVClock.h"
#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

namespace {

constexpr int32_t kChangeFlag = 1;

}  // namespace

void StreamLane::account(const AVBuffer& buffer, int sign) {
    if (isFrame(buffer))
        mQueuedFrames += sign;
    else
        mPackBytes += sign * (buffer.size() + kBufferOverheadBytes);
}

AVBuffer* StreamLane::taken(AVBuffer* buffer) {
    if (buffer) account(*buffer, -1);
    return buffer;
}

AVBuffer* StreamLane::readOrWait(AVBufferCallback* callback) {
    return taken(mQueue.readOrWait(callback, mStream, true, false));
}

void StreamLane::push(AVBuffer* buffer) {
    // Counted before it is queued, as a reader may take it at once and count it off again.
    account(*buffer, +1);
    mQueue.pushBackAndSignal(buffer);
}

void StreamLane::keepParameter(AVBuffer* parameter) {
    std::lock_guard lock(mParameterMutex);
    if (mParameter) mParameter->release();
    mParameter = parameter;
}

void StreamLane::resendParameter() {
    std::unique_lock lock(mParameterMutex);
    if (!mParameter) return;
    AVBuffer* copy = mParameter->clone();
    lock.unlock();
    copy->setIntValue(key::kFlags, kChangeFlag);
    pushUrgent(copy);
}

int32_t StreamLane::parameterInt(uint32_t key, int32_t defaultValue) const {
    std::lock_guard lock(mParameterMutex);
    return mParameter ? mParameter->getIntValue(key, defaultValue) : defaultValue;
}

void StreamLane::connect(const AVStreamPad::Ref& decoder) {
    mDecoder = decoder;
    mRun = {};
}

AVBuffer* StreamLane::peek(AVBufferCallback* callback) {
    if (!mHeld && isActive() &&
        mDecoder->readOrWait(&mHeld, callback, readKey(mStream, utils::kNoWait)) != 0) {
        mHeld = nullptr;
    }
    return mHeld;
}

void StreamLane::pass() {
    AVBuffer* buffer = std::exchange(mHeld, nullptr);
    if (isFrame(*buffer)) {
        const int64_t pts = buffer->getInt64Value(key::kPts, 0);
        const int64_t distance = pts - mRun.lastPts.value_or(pts);
        // The first frame has distance 0 and changes nothing, nor does a step back or too long a
        // gap.
        if (distance > 0 && distance <= kLongestStepMs) mFrameDurationMs = distance;
        mRun.lastPts = pts;
    } else if (packCode(*buffer) == pack::kParameter) {
        // Cloned before push(), after which a reader may already have released the buffer.
        keepParameter(buffer->clone());
    } else if (packCode(*buffer) == pack::kEnd) {
        mRun.ended = true;
    }
    push(buffer);
}

void StreamLane::drop() {
    if (mHeld) std::exchange(mHeld, nullptr)->release();
}

void StreamLane::flush() {
    AVBuffer* parameter = nullptr;
    while (AVBuffer* buffer = read(utils::kNoWait)) {
        // The swap keeps the newest parameter and leaves the one before it, or null, in buffer to
        // be released.
        if (packCode(*buffer) == pack::kParameter) std::swap(buffer, parameter);
        if (buffer) buffer->release();
    }
    if (parameter) push(parameter);
    mRun = {};
}

void StreamLane::clear() {
    drop();
    mQueue.cancelCallback();
    mQueue.clear();
    // mQueue.clear() bypasses taken(), so the counts are reset by hand.
    mQueuedFrames = 0;
    mPackBytes = 0;
    keepParameter(nullptr);
}

bool StreamLane::isEmpty() const {
    return !mHeld && mQueuedFrames == 0 && (!mDecoder || mDecoder->getIntValue(key::kEmpty, 0) == 0);
}

std::optional<int64_t> StreamLane::nextPts() const {
    return mHeld ? mHeld->getInt64Value(key::kPts, 0) : mRun.lastPts;
}

int64_t StreamLane::decodedMs() const {
    const uint32_t key = mStream == AVSource::kVideo ? key::kDecodedVideoMs : key::kDecodedAudioMs;
    return queuedMs() + (mDecoder ? mDecoder->getInt64Value(key, 0) : 0);
}

}  // namespace com::zq::qxm::player
