// The base of a node that pulls frames from the node above, works on them, and queues the results for the
// node below.
#pragma once

#include "engine/player/AVNode.h"
#include "runtime/engine/StreamBufferList.h"

namespace com::zq::qxm::player {

// The work runs on the node's own thread, or, with option::kOmitAudioGraphThread, inside the reads of the
// node below. Either is called "the graph's thread".
class AVGraph : public AVNode {
public:
    AVGraph(int32_t id, const char* threadName, const NodeContext& context);

    int32_t createPads() override;
    int32_t start() override;
    int32_t stop() override;
    int process() override;

    // -1 when nothing came in time, after a failure and once the node is told to stop.
    int32_t read(AVBuffer** out, uint32_t key) override;
    int32_t write(AVBuffer* buffer) override;
    int32_t dataPushed(const Pad&, AVBuffer* buffer) override;  // takes parameters, ahead of what it pulls

    int setIntValue(uint32_t key, int32_t value) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;

    // Hands what is queued to the node below and links the two neighbours. -1 when the graph is needed.
    int32_t removeSelfFromPipeline() override;

protected:
    void interrupt() override;

    virtual bool isNodeRemovalSupported() = 0;
    virtual int32_t maxQueued() const { return mMaxQueued; }

    // On the graph's thread. The first two take the buffer.
    virtual bool dataProcessing(AVBuffer* frame) = 0;  // false when the stream can't go on
    virtual void checkBuffer(AVBuffer* buffer);        // anything but a frame
    virtual void stopModule();

    void pushOutBuffer(AVBuffer* buffer) { mQueue.pushBackAndSignal(buffer); }
    void notifyOutFail(int32_t error);
    bool runsInReads() const { return mEnableThreadOmitting; }

    const int32_t mMaxQueued;
    int64_t mFilterWaitMs = 0;  // spent waiting for the node below, which isn't the graph's own cost

private:
    bool processNext();
    void processUntilQueued();
    void endRun();
    void prepareModule();
    int32_t queuedCount();

    const bool mEnableThreadOmitting;
    StreamBufferList mQueue, mPushedParameters;

    // A graph that is inserted into a playing pipeline takes no frames before the node below has turned to
    // it.
    std::atomic<bool> mDynamicallyAdded{false}, mHasBeenRead{false};
    std::atomic<bool> mLeaving{false}, mRemoved{false};
    bool mModulePrepared = false;

    std::atomic<int64_t> mProcessTimeMs{0}, mProcessCount{0};
};

}  // namespace com::zq::qxm::player
