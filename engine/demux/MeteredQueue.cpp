/*
 * Wraps a list of buffers with running totals of count, duration and bytes. A buffer passes
 * through account with +1 when it enters and with -1 when it leaves, whether it is read, cleared
 * or dropped. The totals are atomics beside the list's lock, so a getter may see them a moment
 * before or after the list itself changes.
 */
#include "engine/demux/MeteredQueue.h"

#include <algorithm>
#include <vector>

#include "engine/demux/LibraryObjects.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

bool isKeyFrame(AVBuffer& buffer) {
    return buffer.kind() == AVBuffer::kPacket && buffer.getIntValue(key::kPacketFlags, 0) & AV_PKT_FLAG_KEY;
}

}  // namespace

void MeteredQueue::stop() {
    mList.stopAll();
    mList.cancelCallback();
}

// The totals return to zero only if a buffer gives the same size and duration at both calls, so
// neither may change while it is queued.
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
    // Counted first: once it is in the list a reader may take it at once, and the totals would
    // fall below zero for a moment.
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
        // One full turn of the list: whatever stays goes to the back, which keeps its order.
        // Serials 1, 2, 1, 3 with a limit of 2 become 2, 3.
        for (int64_t left = mList.count(); left > 0; --left) {
            AVBuffer* buffer = mList.popFront();
            // A buffer without a serial gets the limit itself as its default, and so stays.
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

StreamBufferList::Position MeteredQueue::keyFrameNear_l(int64_t ptsMs) {
    auto nearest = mList.end();
    int64_t shortestMs = INT64_MAX;
    for (auto it = mList.begin(); it != mList.end(); ++it) {
        if (!isKeyFrame(**it)) continue;
        const int64_t distanceMs = std::abs((*it)->getInt64Value(key::kPts, 0) - ptsMs);
        // Strictly less, so the earlier in the list wins a tie: of key frames at 1000 and 3000, a
        // wish for 2000 gets 1000.
        if (distanceMs < shortestMs) nearest = it;
        shortestMs = std::min(shortestMs, distanceMs);
    }
    return nearest;
}

std::optional<int64_t> MeteredQueue::keyFrameNear(int64_t ptsMs) {
    std::lock_guard lock(mList);
    const auto nearest = keyFrameNear_l(ptsMs);
    if (nearest == mList.end()) return {};
    return (*nearest)->getInt64Value(key::kPts, 0);
}

bool MeteredQueue::goOnNear(int64_t ptsMs) {
    std::vector<AVBuffer*> dropped, kept;
    {
        std::lock_guard lock(mList);
        const auto nearest = keyFrameNear_l(ptsMs);
        if (nearest == mList.end()) return false;
        while (mList.begin() != nearest) {
            AVBuffer* buffer = mList.popFront();
            (buffer->kind() == AVBuffer::kPacket ? dropped : kept).push_back(buffer);
        }
        // From the last to the first, so that they stand before the key frame in their old order.
        for (; !kept.empty(); kept.pop_back()) mList.pushFront(kept.back());
        if (dropped.empty()) return false;
        // It carries the serial of the key frame that it now precedes.
        AVBuffer* flush =
            new AVCtlPack1(pack::kFlush, key::kSerial, (*nearest)->getIntValue(key::kSerial, 0));
        account(*flush, +1);
        mList.pushFront(flush);
    }
    for (AVBuffer* buffer : dropped) {
        account(*buffer, -1);
        buffer->release();
    }
    return true;
}

bool MeteredQueue::isEmpty() {
    std::lock_guard lock(mList);
    return mList.isEmpty();
}

}  // namespace com::zq::qxm::player
