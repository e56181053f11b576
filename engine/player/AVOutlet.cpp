/*
 * Runs the last stage of a stream: it keeps the stream's clock, holds timed texts until the frame
 * they belong to, and reports ends, stalls and device events as messages. Control packs enter
 * through write() on other threads, while buffers that are no frames go through checkBuffer() on
 * the outlet's thread. The two sides meet in mSerial and the node's state under mNodeMutex, so
 * that a seek and an end cannot cross. open() reads the options that the rest depends on and
 * publishes the clock, start() winds it back, and stop() drops what the stream left behind.
 */
#include "engine/player/AVOutlet.h"

#include <algorithm>

#include "engine/player/AVSetting.h"
#include "engine/player/JsonText.h"
#include "runtime/engine/StreamBufferList.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_outlet";
constexpr int32_t kNoBackClockType = 2;

// Any value but 2 gives the normal kind, and so does an absent option, which reads as 0.
AVClock::Kind clockKind(AVValue& panel) {
    return panel.getIntValue(option::kClockType, 0) == kNoBackClockType ? AVClock::kNoBack : AVClock::kNormal;
}

}  // namespace

// The base is built first, so mPanel is set when the clock's kind is read from it. The kind is
// fixed here: a later change of the option does not reach mClock.
AVOutlet::AVOutlet(int32_t id, const char* threadName, const NodeContext& context)
    : AVNode(id, kOutlet, threadName, context), mClock(plinthkit::makeRef<AVClock>(clockKind(*mPanel))) {}

AVOutlet::~AVOutlet() { dropStreamState(); }

int32_t AVOutlet::createPads() {
    createInputPad(getMediaKind());
    return 0;
}

int32_t AVOutlet::open() {
    mEnableRenderStall = panelInt(option::kEnableRenderStall) != 0;
    mRenderStallThresholdMs =
        panelInt(isAudio() ? option::kAudioRenderStallThreshold : option::kVideoRenderStallThreshold);
    mPtsBackThresholdMs = panelInt(option::kNotifyAllSeiThreshold);
    mCheckPtsBack = panelInt(option::kVodPlayer) == 0;
    mSyncedSei = panelInt(option::kEnablePtsSyncedSeiNotification) != 0;
    mSyncClock = refValue<AVClock>(*mPanel, key::kPlayerClock);
    plinthkit::RefDyn<AVClock> clock(mClock.get());
    mPanel->setRefValue(clockKey(), clock);
    return AVNode::open();
}

int32_t AVOutlet::start() {
    if (isRunning()) return 0;
    // The thread of an earlier run must be gone before the flags and the clock it uses are reset.
    waitForThread();
    // Cleared before AVNode::start(), so that the new run does not begin with a pause or an owed
    // seek from the last one.
    mPauseRequested = mSeekPending = false;
    mFirstSeiDelay = mCurrentSeiDelay = 0;
    mClock->reset();
    mClock->resume();
    mClock->setSpeed(positiveOr(floatValue(*mPanel, key::kSpeed, 0), 1.f));
    const int32_t result = AVNode::start();
    if (result == 0) postToBasePlayer(MessageKind::kOutletPrepared);
    return result;
}

int32_t AVOutlet::stop() {
    // The base stops before the state goes, because the text queue and mParameter have no lock of
    // their own.
    const int32_t before = AVNode::stop();
    dropStreamState();
    mFirstRenderTimeMs = -1;
    return before;
}

int32_t AVOutlet::close() {
    // An empty reference takes the clock's place, so the panel no longer hands out the clock of a
    // closed outlet.
    RefDyn none;
    mPanel->setRefValue(clockKey(), none);
    return AVNode::close();
}

void AVOutlet::dropStreamState() {
    for (AVBuffer* pack : mTimedPacks) pack->release();
    mTimedPacks.clear();
    mTimedPackBytes = 0;
    // With -1 here and a threshold of 0 or more, a first frame at pts 0 or later does not count as
    // a step back.
    mLastDeliveredPts = -1;
    keepParameter(nullptr);
}

// Acts on the three control codes first and then passes the pack on to the base, whatever its
// code.
int32_t AVOutlet::write(AVBuffer* buffer) {
    switch (packCode(*buffer)) {
        case pack::kPause:
            mPauseRequested = true;
            mClock->pause();
            wakeUp();
            break;
        case pack::kResume:
            mPauseRequested = false;
            mClock->resume();
            wakeUp();
            break;
        case pack::kSeek: {
            plinthkit::ScopedLock lock(mNodeMutex);
            mSeekPending = true;
            // A pack without a serial leaves the number as it is. With a new one, an end that
            // still carries the old number is dropped by checkBuffer().
            mSerial = buffer->getIntValue(key::kSerial, mSerial);
            mClock->reset();
            break;
        }
    }
    return AVNode::write(buffer);
}

int64_t AVOutlet::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kSeiDelayChange:
            // The drift since the first measured text: a first delay of 120 ms and a current one
            // of 150 give 30.
            return mCurrentSeiDelay - mFirstSeiDelay;
        case key::kHasSeiDelay:
            return mFirstSeiDelay != 0;
        case key::kSeekRenderedTime:
            return mSeekRenderedTimeMs;
        default:
            return AVNode::getInt64Value(key, defaultValue);
    }
}

void AVOutlet::checkBuffer(AVBuffer* buffer) {
    const int32_t code = packCode(*buffer);
    if (code == pack::kParameter) return keepParameter(buffer);
    if (code == pack::kSeiText) return keepTimedPack(buffer);

    // Both values are read before release(), after which the buffer must not be touched.
    const int32_t endCode = buffer->getIntValue(key::kEndCode, -1);
    const int32_t serial = buffer->getIntValue(key::kSerial, mSerial);
    buffer->release();
    // An end of serial 3 that arrives when mSerial is already 4 belongs to the time before the
    // seek, so it neither flushes the texts nor ends the stream.
    if (code != pack::kEnd || serial != mSerial) return;
    deliverAllTimedPacks();
    {
        // A seek either makes this end stale or finds the outlet ended.
        plinthkit::ScopedLock lock(mNodeMutex);
        // The serial is tested again because a seek may have come during the delivery above. The
        // test of isRunning() keeps kEnded from overwriting the state that a stop has set
        // meanwhile.
        if (serial != mSerial || !isRunning()) return;
        setState(kEnded);
    }
    AV_LOGI(this, "end of steam code:%d", endCode);
    // Sent after the lock is left. Code 0 becomes kEndOfPlay; another code, or -1 when the pack
    // has none, goes out unchanged.
    endofStream(endCode == 0 ? kEndOfPlay : endCode);
}

void AVOutlet::keepParameter(AVBuffer* parameter) {
    // Takes over the new buffer and releases the one before; null just empties the slot.
    if (AVBuffer* old = std::exchange(mParameter, parameter)) old->release();
}

void AVOutlet::endofStream(int32_t code) {
    post(MessageKind::kEofStream, code, streamKey(0, getMediaKind()));
}

void AVOutlet::setClockTime(int64_t ptsMs) {
    mClock->setTime(ptsMs);
    if (mSyncClock) mSyncClock->follow(*mClock);
}

void AVOutlet::deliverFrameToHost(AVBuffer* frame) {
    auto* player = dynamic_cast<AVSetting*>(mOwner);
    if (!player || panelInt(option::kEnableFrameCallback) != 1) return;
    std::string text;
    if (configInt(option::kReportOriginalPts) == 1) {
        // A pts of 4200 gives {"OriginalPts":4200}, and a frame without one reports -1.
        text = R"({"OriginalPts":)" + std::to_string(frame->getInt64Value(key::kPts, -1)) + "}";
    }
    player->handleExternInfo(frame, plinthkit::String::fromChars(text.c_str()));
}

void AVOutlet::keepTimedPack(AVBuffer* pack) {
    // Texts come in decoding order.
    const auto ptsOf = [](AVBuffer* buffer) { return buffer->getInt64Value(key::kPts, 0); };
    mTimedPackBytes += pack->size() + kBufferOverheadBytes;
    // Keeps the queue sorted by pts, with equal times in order of arrival: a new 200 goes behind
    // the last 200 in 100, 200, 200, 300.
    mTimedPacks.insert(std::ranges::upper_bound(mTimedPacks, ptsOf(pack), {}, ptsOf), pack);
    // Texts whose time never comes must not pile up.
    if (!mSyncedSei || mTimedPackBytes > kMostPackBytes) deliverAllTimedPacks();
}

void AVOutlet::deliverTimedPacks(AVBuffer* frame) {
    const int64_t pts = frame->getInt64Value(key::kPts, 0);
    // The exchange yields the time of the frame before. With a threshold of 500, going from 9000
    // to 2000 is a step of 7000 and flushes the queue, while going from 9000 to 8700 delivers just
    // what is due at 8700.
    const bool wentBack = std::exchange(mLastDeliveredPts, pts) - pts > mPtsBackThresholdMs;
    deliverTimedPacksUpTo(wentBack ? INT64_MAX : pts);
}

void AVOutlet::deliverAllTimedPacks() { deliverTimedPacksUpTo(INT64_MAX); }

void AVOutlet::deliverTimedPacksUpTo(int64_t ptsMs) {
    // The front has the smallest pts, so the loop can end at the first text that is not due.
    // INT64_MAX empties the queue.
    while (!mTimedPacks.empty() && mTimedPacks.front()->getInt64Value(key::kPts, 0) <= ptsMs) {
        AVBuffer* pack = mTimedPacks.front();
        mTimedPacks.pop_front();
        // Must subtract the same sum that keepTimedPack() added, or the byte limit drifts.
        mTimedPackBytes -= pack->size() + kBufferOverheadBytes;
        // Measured before post(), which is given the pack; it is not used or released here
        // afterwards.
        computeSeiDelay(*pack);
        post(MessageKind::kSeiNeedToNotify, notice::kSei,
             static_cast<int32_t>(pack->getInt64Value(key::kSeiType, 0)), pack);
    }
}

void AVOutlet::computeSeiDelay(AVBuffer& pack) {
    const Json::Value root =
        parseJson({static_cast<const char*>(pack.data()), static_cast<size_t>(pack.size())});
    if (!root.isObject()) {
        AV_LOGI(this, "sei info is not object");
        return;
    }
    // A text without a usable time leaves both delays as they were, and it is still delivered.
    if (!root["ts"].isInt64() || root["ts"].asInt64() < 0) return;
    const long long sentMs = root["ts"].asInt64();
    const long long delay = mCurrentSeiDelay = av_gettime_wallclock_ms() - sentMs;
    // 0 stands for not yet measured, so the first delay stays until start() clears it. A ts of
    // 1000000 read at 1000350 gives 350.
    if (mFirstSeiDelay == 0) mFirstSeiDelay = delay;
    AV_LOGI(this, "pushClientTs:%lld mFirstSeiDelay:%lld mCurrentSeiDelay:%lld", sentMs,
            static_cast<long long>(mFirstSeiDelay), delay);
}

void AVOutlet::notifyRenderStall(int64_t stallMs) {
    const auto ms = static_cast<int32_t>(stallMs);
    AV_LOGI(this, "%s stall %d ms", streamName(), ms);
    post(MessageKind::kRenderStall, isAudio() ? notice::kAudioRenderStall : notice::kVideoRenderStall, ms);
}

void AVOutlet::notifyPtsBack(int64_t differenceMs) {
    if (!mSyncedSei) return;
    const auto ms = static_cast<int32_t>(differenceMs);
    AV_LOGI(this, "%s notifyPtsBack pts diff %d ms", streamName(), ms);
    post(MessageKind::kPtsBack, notice::kAudioPtsBack, ms);
}

void AVOutlet::notifyLoopEnd() { post(MessageKind::kLoopEnd, 0, getMediaKind()); }

void AVOutlet::notifyDeviceOpened() {
    // Stamped just while it is 0, so a second opening keeps the first time, though the message is
    // sent again.
    if (mDeviceOpenedTimeMs == 0) {
        mDeviceOpenedTimeMs = av_gettime_wallclock_ms();
        AV_LOGI(this, "%s_device_opened_t%ld", streamName(), mDeviceOpenedTimeMs.load());
    }
    post(MessageKind::kDeviceOpened, notice::kDeviceOpened, getMediaKind());
}

void AVOutlet::seekComplete() {
    AV_LOGI(this, "avoutlet renderSeekComplete, isSeekInCache:%d", 0);
    // Read back through kSeekRenderedTime. mSeekPending is not cleared here.
    mSeekRenderedTimeMs = av_gettime_wallclock_ms();
    post(MessageKind::kRenderSeekComplete, notice::kRenderSeekComplete, getMediaKind());
}

void AVOutlet::openDeviceFail() {
    AV_NODE_ERROR("open %s device error!", streamName());
    post(MessageKind::kOpenDeviceFail, 0, getMediaKind());
}

}  // namespace com::zq::qxm::player
