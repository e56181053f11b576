/*
 * Pulls buffers from the node above, has a derived class work on them and queues the results for
 * the node below. process() does this on a thread of its own and pauses while the queue is full;
 * without that thread, read() does the same work until it has something to return. Parameters
 * pushed in from above go ahead of pulled buffers. A node inserted into a playing pipeline waits
 * for its first read, and removeSelfFromPipeline() passes the queue on before it joins the
 * neighbours.
 */
#include "engine/audio/graph/AVGraph.h"

#include <algorithm>

#include "engine/player/AVSetting.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_graph";
constexpr int32_t kOmitThread = 2;
// Also the least that mMaxQueued can be: with a lower limit the thread would pause before
// key::kFull could be answered with yes.
constexpr int32_t kFullQueue = 3;
constexpr int32_t kDefaultMaxQueued = 8, kLargestMaxQueued = 1024;

}  // namespace

AVGraph::AVGraph(int32_t id, const char* threadName, const NodeContext& context)
    : AVNode(id, kAudioGraph, threadName, context),
      mMaxQueued(std::clamp(configInt(option::kResetAudioGraphCacheSize, kDefaultMaxQueued), kFullQueue,
                            kLargestMaxQueued)),
      mEnableThreadOmitting(configInt(option::kOmitAudioGraphThread) == kOmitThread) {}

int32_t AVGraph::createPads() {
    createInputPad(getMediaKind());
    createOutputPad(getMediaKind());
    return 0;
}

int32_t AVGraph::start() {
    if (isRunning()) return 0;
    // The thread of an earlier run could still touch the queue, so it has to be gone before the
    // queue is reset.
    waitForThread();
    mProcessTimeMs = mProcessCount = 0;
    mQueue.clear();
    mQueue.start();
    beginRun();
    setState(kStarted);
    const int32_t result = mEnableThreadOmitting ? 0 : startThread();
    if (result != 0) return result;
    AV_LOGI(this, "send audio graph prepared message");
    postToBasePlayer(MessageKind::kOutPrepared);
    return 0;
}

int32_t AVGraph::stop() {
    const int32_t before = AVNode::stop();
    mQueue.clear();
    mPushedParameters.clear();
    return before;
}

void AVGraph::interrupt() {
    // Two waits have to end: a reader's on the queue, and the thread's in waitForWake().
    mQueue.stopAll();
    wakeUp();
}

int AVGraph::process() {
    const auto goesOn = [this] { return isRunning() && !mLeaving; };
    while (mDynamicallyAdded && !mHasBeenRead && goesOn()) waitForWake();
    prepareModule();
    while (goesOn()) {
        if (queuedCount() >= maxQueued()) {
            waitForWake();
        } else if (!processNext()) {
            endRun();
        }
    }
    stopModule();
    return 0;
}

void AVGraph::processUntilQueued() {
    if (!mModulePrepared) prepareModule();
    // One input may yield no output, such as a frame of an old serial, so this goes on until
    // something is queued or the run ends.
    while (isRunning() && queuedCount() == 0) {
        if (!processNext()) endRun();
    }
}

void AVGraph::endRun() {
    // A node that was told to stop keeps that state. In kEnded, read() still turns to the queue
    // for what is left.
    if (isRunning()) setState(kEnded);
    mQueue.stopAll();
}

void AVGraph::prepareModule() {
    AV_LOGI(this, "--------------->start audio out module<----------------");
    mModulePrepared = true;
    // The stream's parameter has passed before an inserted graph was there.
    AVCtlPack0 resend(pack::kResendAudioParameter);
    if (mDynamicallyAdded) mUpstreamPad->writeLinked(&resend);
}

void AVGraph::stopModule() {
    mModulePrepared = false;
    // A later start then neither waits for a first read nor asks for the parameter again.
    mDynamicallyAdded = false;
    AV_LOGI(this, "--------------->end audio out module<----------------");
}

bool AVGraph::processNext() {
    AVBuffer* buffer = mPushedParameters.popTimed(utils::kNoWait);
    if (!buffer && (mUpstreamPad->read(&buffer, readKey(getMediaKind())) != 0 || !buffer)) return false;

    mFilterWaitMs = 0;
    const int64_t startMs = av_gettime_ms();
    bool goesOn = true;
    if (buffer->kind() == AVBuffer::kControl) {
        checkBuffer(buffer);
    } else if (buffer->getIntValue(key::kSerial, -1) >= mSerial) {
        goesOn = dataProcessing(buffer);  // the frames of a seek may come before its pack
    } else {
        buffer->release();
    }
    // Of 12 ms with 9 spent waiting for the node below, 3 are counted. The read from the node
    // above is left out as well, since the clock starts after it.
    mProcessTimeMs += av_gettime_ms() - startMs - mFilterWaitMs;
    ++mProcessCount;
    return goesOn;
}

// The graph outlasts the end of the stream: a seek may follow while the outlet plays what is queued.
void AVGraph::checkBuffer(AVBuffer* buffer) {
    if (packCode(*buffer) == pack::kEnd) AV_LOGI(this, "eof out");
    // Packs share the queue with the frames, which keeps their place in the stream.
    pushOutBuffer(buffer);
}

int32_t AVGraph::read(AVBuffer** out, uint32_t key) {
    *out = nullptr;
    // The first read lets the thread of an inserted graph go on, which process() holds back until
    // then.
    if (!mHasBeenRead.exchange(true)) wakeUp();
    if (mEnableThreadOmitting && !mRemoved) processUntilQueued();
    if (isRunning() || getState() == kEnded) *out = mQueue.popTimed(static_cast<int>(keyId(key)));
    wakeUp();  // there is room

    // The reader is to ask again, and reaches the node above then.
    if (!*out && mRemoved) *out = new AVCtlPack0(pack::kWakeUp);
    return *out ? 0 : -1;
}

int32_t AVGraph::write(AVBuffer* buffer) {
    switch (packCode(*buffer)) {
        case pack::kModuleStopped:
            // Without a thread of its own there is no process() to call stopModule() at the end.
            if (mEnableThreadOmitting && mModulePrepared) stopModule();
            return 0;
        case pack::kAudioPaused:
            pushOutBuffer(new AVCtlPack0(pack::kAudioPaused));
            return 0;
        default:
            return AVNode::write(buffer);
    }
}

int32_t AVGraph::dataPushed(const Pad&, AVBuffer* buffer) {
    return packCode(*buffer) == pack::kParameter ? mPushedParameters.pushBackAndSignal(buffer) : -1;
}

int32_t AVGraph::removeSelfFromPipeline() {
    const Pad above = mUpstreamPad->getLinkedPad(), below = mDownstreamPad->getLinkedPad();
    if (!above || !below || !isNodeRemovalSupported()) {
        AV_LOGI(this, "build ppl: pipeline removal: failed to remove from pipeline, resampling required!");
        return -1;
    }
    // The thread finishes the frame that it has. One that waits for a frame gets this pack back instead.
    mLeaving = true;
    AVCtlPack0 echo(pack::kWakeUp);
    mUpstreamPad->writeLinked(&echo);
    wakeUp();
    waitForThread();

    // Set before the queue is stopped: a reader that wakes up with nothing then gets a kWakeUp
    // pack instead of a failure.
    mRemoved = true;
    unlinkBoth(mUpstreamPad);
    // What is queued goes down before the new link can bring later frames. What the node below
    // refuses is released here.
    mQueue.clear([this](AVBuffer* buffer) {
        if (mDownstreamPad->write(buffer) != 0) buffer->release();
    });
    // The node below is never without a peer: a failed read would end its stream.
    below->relink(above, true);
    mDownstreamPad->unlink();
    above->link(below);
    mDownstreamPad->deactivate();
    mQueue.stopAll();
    return 0;
}

int AVGraph::setIntValue(uint32_t key, int32_t value) {
    if (keyId(key) != key::kDynamicallyAdded) return -1;
    mDynamicallyAdded = value != 0;
    return 0;
}

int32_t AVGraph::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        case key::kFull:
            // 0 stands for yes and -1 for no: with 2 buffers queued, the node is neither full nor
            // empty.
            return queuedCount() < kFullQueue ? -1 : 0;
        case key::kEmpty:
            return queuedCount() > 0 ? -1 : 0;
        case key::kQueuedBuffers:
            return queuedCount();
        case key::kNodeId:
            return sourceId();
        case key::kAudioGraphProcessMs:
            return static_cast<int32_t>(mProcessTimeMs);
        default:
            return AVNode::getIntValue(key, defaultValue);
    }
}

int64_t AVGraph::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kAudioGraphProcessMs:
            return mProcessTimeMs;
        case option::kAudioGraphProcessCount:
            return mProcessCount;
        default:
            return AVNode::getInt64Value(key, defaultValue);
    }
}

void AVGraph::notifyOutFail(int32_t error) {
    AV_NODE_ERROR("open %s out error!", isAudioKind() ? "audio" : "video");
    post(MessageKind::kError, error, failure::kStop);
}

int32_t AVGraph::queuedCount() {
    std::lock_guard lock(mQueue);
    return static_cast<int32_t>(mQueue.count());
}

}  // namespace com::zq::qxm::player
