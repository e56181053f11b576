// What the two decoder nodes share: a thread that reads a track from the formater, has a codecer decode it,
// and keeps a few frames ready for the base player.
#pragma once

#include "engine/decode/AVCodecer.h"
#include "engine/demux/MeteredQueue.h"
#include "engine/demux/StageStalls.h"
#include "engine/player/AVNode.h"
#include "runtime/engine/FFFrameBuffer.h"

namespace com::zq::qxm::player {

// Its stream carries a parameter before the first frame and at each change of format. A damaged packet is
// skipped; a codec that won't open or keeps failing is reported to the player, and the thread ends. The state
// is kEnded from the end pack on, until a seek.
class AVDecoder : public AVNode, protected AVCodecer::Output {
public:
    int32_t createPads() override;
    int32_t start() override;
    int32_t stop() override;
    int process() override;

    int32_t read(AVBuffer** out, uint32_t key) override;
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) override;
    int32_t write(AVBuffer* buffer) override;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;

protected:
    // What differs between the two in numbers only.
    struct Role {
        int32_t nodeId;
        const char* threadName;
        int32_t openError, decodeError;
        uint32_t kindKey, firstDecodedKey, queuedMsKey, lastDecodeKey;
        StageStalls::Report stall, stallMetric;
    };

    AVDecoder(const Role& role, const NodeContext& context);

    // On the node's thread.
    virtual int32_t maxQueuedFrames() const = 0;
    virtual void onRunBegun() = 0;
    virtual void onPacket(const AVPacket& /*packet*/) {}
    // Whether the packet is not to be decoded. The codecer then begins anew behind it.
    virtual bool passesOver(const AVPacket& /*packet*/) { return false; }
    virtual bool toleratesFailure(int32_t failuresInARow) = 0;
    // A copy of the input's parameter that the frame's format is to be written into. Queue it with push().
    AVBuffer* newParameter() const { return mInputParameter->clone(); }
    void push(AVBuffer* packOrParameter) { mQueue.push(packOrParameter); }
    void pushFrame(AVBuffer* buffer);           // waits for room
    void waitForRoom(int64_t notBeforeMs = 0);  // in av_gettime_ms()

    bool hasDecoded() const { return mFirstDecodedTime != 0; }
    int32_t runSerial() const { return mRunSerial; }
    AVCodecer& codecer() const { return *mCodecer; }
    bool isWanted() const { return !mIsInterrupted && mRunSerial >= mSerial; }  // what the thread works at

private:
    void interrupt() override;

    // These answer 0, or the error that ends the thread.
    int32_t handle(AVBuffer& buffer);
    int32_t changeFormat(AVBuffer& parameter);
    int32_t decodePacket(AVBuffer& packet);
    bool mayRecover() const;

    Strong<AVCodecer> openCodecer(AVBuffer& parameter);
    void reportPrepared();
    void endStream(int32_t code);
    bool isFull() const { return mQueue.count() >= mMaxQueuedFrames || mQueue.packBytes() >= kMostPackBytes; }

    const Role mRole;
    MeteredQueue mQueue;
    std::atomic<bool> mIsInterrupted = false;
    std::atomic<int32_t> mMaxQueuedFrames = 1;
    std::atomic<DecoderKind> mKind = DecoderKind::kNone;
    std::atomic<int64_t> mFirstDecodedTime = 0;

    // The thread's own.
    Strong<AVCodecer> mCodecer;
    std::unique_ptr<AVBuffer> mInputParameter;
    StageStalls mStalls;
    int32_t mRunSerial = 0;  // of what the codecer holds
    int32_t mFailures = 0;   // since the last frame
    bool mPassesOver = false;
};

}  // namespace com::zq::qxm::player
