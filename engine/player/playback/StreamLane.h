// One stream's way through the base player: from its decoder, past the decisions, into a short queue.
#pragma once

#include <optional>

#include "engine/player/AVStreamPad.h"
#include "runtime/engine/StreamBufferList.h"

namespace com::zq::qxm::player {

class StreamLane {
public:
    StreamLane(int32_t stream, int32_t maxFrames) : mStream(stream), mMaxFrames(maxFrames) {}
    ~StreamLane() { clear(); }

    // The queue; any thread.
    void start() { mQueue.start(); }
    void interrupt() { mQueue.stopAll(); }
    AVBuffer* read(int32_t waitMs) { return taken(mQueue.popTimed(waitMs)); }
    AVBuffer* readOrWait(AVBufferCallback* callback);
    void push(AVBuffer* buffer);
    void pushUrgent(AVBuffer* pack) {
        account(*pack, +1);
        mQueue.pushFrontAndSignal(pack);
    }
    void resendParameter();  // marked as a change
    int32_t parameterInt(uint32_t key, int32_t defaultValue) const;
    int32_t queuedFrames() const { return mQueuedFrames; }
    int64_t queuedMs() const { return mQueuedFrames * mFrameDurationMs; }
    bool isFull() const { return mQueuedFrames >= mMaxFrames || mPackBytes >= kMostPackBytes; }

    // The rest belongs to the base player's thread.

    void connect(const AVStreamPad::Ref& decoder);  // null leaves the lane inactive
    bool isConnected() const { return static_cast<bool>(mDecoder); }
    // The next buffer, which the lane holds until it is passed or dropped. Null when the decoder has none; it
    // then calls back.
    AVBuffer* peek(AVBufferCallback* callback);
    void pass();
    void drop();
    void flush();  // after a seek: only the parameter stays
    void clear();

    int32_t stream() const { return mStream; }
    bool isActive() const { return mDecoder && !mRun.ended; }
    bool holdsFrame() const { return mHeld != nullptr; }
    bool isEmpty() const;  // from the decoder's queue to this one
    std::optional<int64_t> lastPts() const { return mRun.lastPts; }
    std::optional<int64_t> nextPts() const;  // of the held frame, else of the last one
    int64_t frameDurationMs() const { return mFrameDurationMs; }
    int64_t decodedMs() const;  // in the decoder's queue and in this one

private:
    AVBuffer* taken(AVBuffer* buffer);
    void account(const AVBuffer& buffer, int sign);
    void keepParameter(AVBuffer* parameter);

    const int32_t mStream;
    const int32_t mMaxFrames;
    StreamBufferList mQueue;
    std::atomic<int32_t> mQueuedFrames{0};
    std::atomic<int64_t> mPackBytes{0};
    std::atomic<int64_t> mFrameDurationMs{0};  // the last distance between two frames

    mutable std::mutex mParameterMutex;
    AVBuffer* mParameter = nullptr;  // a copy of the latest

    AVStreamPad::Ref mDecoder;
    AVBuffer* mHeld = nullptr;
    struct {
        bool ended = false;
        std::optional<int64_t> lastPts;
    } mRun;
};

inline bool isFrame(const AVBuffer& buffer) {
    return buffer.kind() == AVBuffer::kVideoFrame || buffer.kind() == AVBuffer::kAudioFrame;
}

}  // namespace com::zq::qxm::player
