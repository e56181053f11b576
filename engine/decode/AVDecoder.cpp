/*
 * Runs one track's decoding on the node's own thread: process() pulls buffers from the upstream
 * pad, handle() sorts them into parameters, packets and control packs, and the codecer returns its
 * frames through the Output callbacks, which end in pushFrame(). Readers on other threads empty
 * mQueue and wake the decoder when they have made room. Two serials keep seeks apart: mSerial is
 * the newest the node knows, mRunSerial the one the codecer is working at, and work older than
 * mSerial is dropped. Nothing is decoded until a parameter has opened a codecer.
 */
#include "engine/decode/AVDecoder.h"

#include "engine/demux/StreamInfo.h"
#include "engine/player/AVFactory.h"
#include "engine/player/AVSetting.h"
#include "engine/player/PipelineLoader.h"
#include "platform/heap.h"
#include "runtime/engine/AVCtlPack.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_decoder";
constexpr int32_t kManyFailures = 500;        // some ten seconds that can't be decoded
constexpr int32_t kEndlessFailures = 10'000;  // and some minutes

}  // namespace

AVDecoder::AVDecoder(const Role& role, const NodeContext& context)
    : AVNode(role.nodeId, kCodec, role.threadName, context),
      mRole(role),
      mStalls(role.stall, role.stallMetric) {}

int32_t AVDecoder::createPads() {
    createInputPad(getMediaKind());
    createOutputPad(getMediaKind());
    return 0;
}

int32_t AVDecoder::start() {
    if (isRunning() || getState() == kEnded) return 0;
    // The thread of an earlier run has to be gone before the flag is cleared, or its loop could
    // take the cleared flag as leave to run on.
    waitForThread();
    mIsInterrupted = false;
    mFirstDecodedTime = 0;
    mMaxQueuedFrames = maxQueuedFrames();
    mQueue.clear();
    mQueue.start();
    return AVNode::start();
}

int32_t AVDecoder::stop() {
    const int32_t before = AVNode::stop();
    // Cleared after the base's stop, so that whatever was queued while it was under way goes too.
    mQueue.clear();
    return before;
}

void AVDecoder::interrupt() {
    // Set before the wake-up, so that a thread woken in process() or waitForRoom() finds it when
    // it tests its condition again.
    mIsInterrupted = true;
    mQueue.stop();
    wakeUp();
}

// Answers 0 even after a failure, which reaches the player as a message instead. An error that
// coincides with an interruption is not reported.
int AVDecoder::process() {
    // Ends the thread's wait for the formater; unlike a blocking read, that wait can be interrupted from
    // here.
    struct Waker final : AVBufferCallback {
        explicit Waker(AVNode* node) : node(node) {}
        void onBufferEvent(int32_t, int32_t) override { node->wakeUp(); }
        // Keeps the node alive for as long as anyone still holds the waker.
        const Strong<AVNode> node;
    };
    const auto waker = makeStrong<Waker>(this);

    mRunSerial = mSerial;
    mFailures = 0;
    mStalls.forgive();
    onRunBegun();
    int32_t error = 0;
    while (!mIsInterrupted && error == 0) {
        AVBuffer* buffer = nullptr;
        if (mUpstreamPad->readOrWait(&buffer, waker.get(), 0) != 0) {
            waitForWake();
            continue;
        }
        error = handle(*buffer);
        buffer->release();
    }
    if (error != 0 && !mIsInterrupted) {
        AV_NODE_ERROR("decoding failed: %d", error);
        post(MessageKind::kError, error, failure::kStop);
    }
    // The next run therefore starts without a codecer: it skips packets until a parameter comes,
    // and reports itself prepared again.
    mCodecer.reset();
    platform::returnFreedMemory();  // the library's decoders have megabytes of tables
    return 0;
}

// A parameter is taken whatever its serial. Other buffers are skipped while they are older than
// mSerial: with mSerial at 4 and mRunSerial at 3, packets of serial 3 are ignored, and the first
// of serial 4 flushes the codecer and moves mRunSerial to 4. A buffer without a serial counts as
// part of the current run.
int32_t AVDecoder::handle(AVBuffer& buffer) {
    if (packCode(buffer) == pack::kParameter) return changeFormat(buffer);
    const int32_t serial = buffer.getIntValue(key::kSerial, mRunSerial);
    if (!mCodecer || serial < mSerial) return 0;
    if (serial != mRunSerial) {
        mRunSerial = serial;
        mCodecer->flush();
        mStalls.forgive();
        if (getState() == kEnded) setState(kStarted);
    }
    if (buffer.kind() == AVBuffer::kPacket) return decodePacket(buffer);
    if (packCode(buffer) == pack::kFlush) {
        mCodecer->flush();
        push(new AVCtlPack1(pack::kFlush, key::kSerial, serial));
    }
    if (packCode(buffer) == pack::kEnd) endStream(buffer.getIntValue(key::kEndCode, 0));
    return 0;
}

int32_t AVDecoder::changeFormat(AVBuffer& parameter) {
    const bool isFirst = !mCodecer;
    // The old codecer gives up its last frames before mInputParameter is replaced, since
    // newParameter() copies that for any format announced on the way.
    if (mCodecer) mCodecer->drain(*this);
    mInputParameter.reset(parameter.clone());
    mCodecer = openCodecer(parameter);
    if (!mCodecer) return mRole.openError;
    mKind = mCodecer->kind();
    if (isFirst) reportPrepared();
    return 0;
}

Strong<AVCodecer> AVDecoder::openCodecer(AVBuffer& parameter) {
    const auto factory = panel().ref<AVFactory>(key::kModuleFactory);
    const int32_t codecId = parameter.getIntValue(key::kCodecId, CodecId::kUnknown);
    Strong<AVCodecer> codecer;
    if (!factory || factory->createCodecer(getMediaKind(), this, codecer, codecId) != 0) return nullptr;
    return codecer->openCodec(parameter) ? codecer : nullptr;
}

void AVDecoder::reportPrepared() {
    if (panelInt(key::kStagedStartUp) == 0) {
        postToBasePlayer(MessageKind::kCodecPrepared);
    } else if (const auto loader = panel().ref<PipelineLoader>(key::kPipelineLoader)) {
        loader->onDecoderPrepared(getMediaKind());
    }
}

int32_t AVDecoder::decodePacket(AVBuffer& packet) {
    const auto& data = *static_cast<const AVPacket*>(packet.getPtrValue(key::kPacket));
    onPacket(data);
    // The exchange keeps the previous answer, so only the first packet of a passed-over stretch
    // flushes. For the answers no, yes, yes, no, the second packet flushes, the second and third
    // are passed over, and the fourth is decoded.
    if (const bool passedOver = std::exchange(mPassesOver, passesOver(data)); mPassesOver) {
        if (!passedOver) mCodecer->flush();
        mCodecer->passOver(data, *this);
        mStalls.forgive();
        return 0;
    }
    if (mCodecer->decode(data, *this)) return 0;
    // toleratesFailure() is asked first at each failure, as it may keep its own record;
    // mayRecover() only has a say once it refuses. With a limit of 50 in a row, a file goes on
    // past it up to the 500th failure, or the 10,000th if the run has decoded a frame.
    return toleratesFailure(++mFailures) || mayRecover() ? 0 : mRole.decodeError;
}

// A live stream is opened again, but nobody does that for a file: it goes on behind the damage.
bool AVDecoder::mayRecover() const {
    const auto* input = static_cast<const StreamInfo*>(mUpstreamPad->getPtrValue(key::kStreamInfo));
    return input && input->hasLength && mFailures < (hasDecoded() ? kEndlessFailures : kManyFailures);
}

void AVDecoder::endStream(int32_t code) {
    // Draining comes first: the frames held back must be queued ahead of the end pack, and each
    // one sets mFailures back to 0 before it is judged below.
    mCodecer->drain(*this);
    // An error code from upstream is kept. Otherwise one failure is enough if nothing was ever
    // decoded, while after a decoded frame it takes 501 in a row.
    if (code == 0 && mFailures > (hasDecoded() ? kManyFailures : 0)) code = mRole.decodeError;
    push(new AVCtlPack3(pack::kEnd, key::kEndCode, code, key::kSerial, mRunSerial, key::kStreamIndex,
                        getMediaKind()));
    setState(kEnded);
}

// Takes over the buffer, which is either queued or released here. A frame that is no longer wanted
// still counts as decoded. The wait comes after the push, so with a limit of 9 the ninth frame
// goes in and then holds the thread until a reader takes one.
void AVDecoder::pushFrame(AVBuffer* buffer) {
    buffer->setIntValue(key::kStreamIndex, getMediaKind());
    buffer->setIntValue(key::kSerial, mRunSerial);
    mFailures = 0;
    mKind = mCodecer->kind();
    if (!hasDecoded()) mFirstDecodedTime = av_gettime_wallclock_ms();
    mStalls.step(*this, static_cast<AVFrame*>(buffer->data())->*kFrameDuration);
    if (!isWanted()) {
        buffer->release();
        return;
    }
    mQueue.push(buffer);
    waitForRoom();
}

// Waits for room first and for the given time second; the default of 0 lies in the past and adds
// no wait. Each wake-up tests the conditions again, and an interruption or a newer serial ends
// both waits early.
void AVDecoder::waitForRoom(int64_t notBeforeMs) {
    const auto leftMs = [=] { return std::max<int64_t>(notBeforeMs - av_gettime_ms(), 0); };
    if (!isFull() && leftMs() == 0) return;
    while (isWanted() && isFull()) waitForWake();
    while (isWanted() && leftMs() > 0) waitForWake(static_cast<int32_t>(leftMs()));
    mStalls.forgive();  // waiting for the reader is no stall
    mStalls.step(*this, 0);
}

int32_t AVDecoder::read(AVBuffer** out, uint32_t key) {
    const int32_t result = mQueue.read(out, keyId(key));
    // The thread may be sitting in waitForRoom(), and a buffer taken out is what it waits for.
    if (result == 0) wakeUp();
    return result;
}

int32_t AVDecoder::readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t /*key*/) {
    const int32_t result = mQueue.readOrWait(out, callback, getMediaKind());
    if (result == 0) wakeUp();
    return result;
}

int32_t AVDecoder::write(AVBuffer* buffer) {
    // Done at the seek itself, before the thread gets to it, so that readers aren't left to work
    // through old frames.
    if (packCode(*buffer) == pack::kSeek) mQueue.dropOlderThan(buffer->getIntValue(key::kSerial, mSerial));
    return AVNode::write(buffer);
}

int32_t AVDecoder::getIntValue(uint32_t key, int32_t defaultValue) {
    // The role's keys are known only at run time and can't be case labels, hence the comparison
    // ahead of the switch. For kFull and kEmpty, 0 means yes and -1 no.
    if (keyId(key) == mRole.kindKey) return static_cast<int32_t>(mKind.load());
    switch (keyId(key)) {
        case key::kFull:
            return isFull() ? 0 : -1;
        case key::kEmpty:
            return mQueue.isEmpty() ? 0 : -1;
        case key::kQueuedCount:
            return mQueue.count();
        case key::kQueuedBytes:
            return static_cast<int32_t>(mQueue.bytes());
        case key::kMaxQueuedBytes:
            return defaultValue;  // only frames are limited
        default:
            return AVNode::getIntValue(key, defaultValue);
    }
}

int64_t AVDecoder::getInt64Value(uint32_t key, int64_t defaultValue) {
    if (keyId(key) == mRole.firstDecodedKey) return mFirstDecodedTime;
    if (keyId(key) == mRole.queuedMsKey) return mQueue.durationMs();
    if (keyId(key) == mRole.lastDecodeKey) return mStalls.lastStepTime();
    return AVNode::getInt64Value(key, defaultValue);
}

}  // namespace com::zq::qxm::player
