// What a node holds of one stream for its reader, and how much that is.
#pragma once

#include <atomic>
#include <optional>

#include "runtime/engine/StreamBufferList.h"

namespace com::zq::qxm::player {

// Any thread. Packs and parameters keep their place among the packets or frames, and count in bytes only.
class MeteredQueue {
public:
    MeteredQueue() = default;
    ~MeteredQueue() { clear(); }

    void start() { mList.start(); }
    void stop();  // readers stop waiting

    void push(AVBuffer* buffer);  // takes it over
    // As AVSource's operations of these names: 0 with a buffer, else -1.
    int32_t read(AVBuffer** out, int waitMs);
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, int32_t argument);

    void clear();
    void dropOlderThan(int32_t serial);  // parameters stay
    // The time of the packets' key frame that is nearest to the given one.
    std::optional<int64_t> keyFrameNear(int64_t ptsMs);
    // Drops the packets before that key frame, if there are any, and puts a pack::kFlush in their place.
    // Whatever is no packet stays.
    bool goOnNear(int64_t ptsMs);

    int32_t count() const { return mCount; }
    int64_t durationMs() const { return mDurationMs; }
    int64_t bytes() const { return mBytes; }
    int64_t packBytes() const { return mPackBytes; }
    bool isEmpty();  // of packs too

private:
    void account(AVBuffer& buffer, int sign);
    StreamBufferList::Position keyFrameNear_l(int64_t ptsMs);
    int32_t handOut(AVBuffer* buffer, AVBuffer** out);

    StreamBufferList mList;
    std::atomic<int32_t> mCount = 0;
    std::atomic<int64_t> mDurationMs = 0, mBytes = 0, mPackBytes = 0;
};

}  // namespace com::zq::qxm::player
