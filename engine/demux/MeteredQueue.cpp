#include "engine/demux/MeteredQueue.h"

#include <vector>

#include "engine/demux/LibraryObjects.h"

namespace com::zq::qxm::player {

void MeteredQueue::stop() {
    mList.stopAll();
    mList.cancelCallback();
}

void MeteredQueue::account(AVBuffer& buffer, int sign) {
    const int64_t bytes = sign * (buffer.size() + kBufferOverheadBytes);
    mBytes += bytes;
    if (buffer.kind() == AVBuffer::kControl) {
        mPackBytes += bytes;
        return;
    }
    mCount += sign;
    const bool isPacket = buffer.kind() == AVBuffer::kPacket;
    mDurationMs += sign * (isPacket ? buffer.getInt64Value(key::kFrameDurationMs, 0)
                                    : static_cast<const AVFrame*>(buffer.data())->*kFrameDuration);
}

void MeteredQueue::push(AVBuffer* buffer) {
    account(*buffer, +1);
    mList.pushBackAndSignal(buffer);
}

int32_t MeteredQueue::handOut(AVBuffer* buffer, AVBuffer** out) {
    if (buffer) account(*buffer, -1);
    *out = buffer;
    return buffer ? 0 : -1;
}

int32_t MeteredQueue::read(AVBuffer** out, int waitMs) { return handOut(mList.popTimed(waitMs), out); }

int32_t MeteredQueue::readOrWait(AVBuffer** out, AVBufferCallback* callback, int32_t argument) {
    return handOut(mList.readOrWait(callback, argument, true, false), out);
}

void MeteredQueue::clear() {
    mList.clear([this](AVBuffer* buffer) {
        account(*buffer, -1);
        buffer->release();
    });
}

void MeteredQueue::dropOlderThan(int32_t serial) {
    std::vector<AVBuffer*> dropped;
    {
        std::lock_guard lock(mList);
        for (int64_t left = mList.count(); left > 0; --left) {
            AVBuffer* buffer = mList.popFront();
            if (buffer->getIntValue(key::kSerial, serial) < serial) {
                dropped.push_back(buffer);
            } else {
                mList.pushBack(buffer);
            }
        }
    }
    for (AVBuffer* buffer : dropped) {
        account(*buffer, -1);
        buffer->release();
    }
}

bool MeteredQueue::isEmpty() {
    std::lock_guard lock(mList);
    return mList.isEmpty();
}

}  // namespace com::zq::qxm::player
