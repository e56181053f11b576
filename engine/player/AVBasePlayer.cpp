/*
 * Control enters through write, where packs and messages change the pause, buffering and clock
 * state and pass on to the outputs, while frames leave through one lane for pictures and one for
 * sound, which the outputs read. open publishes the clocks, start resets the state and begins the
 * build, play starts the thread, and stop and close take it all down. pause, resume, setBuffering
 * and holdSound share the halt flags and change them under one mutex, so that the packs they send
 * keep the order of the changes. Calls that may give the thread something to do end in wakeUp.
 */
#include "engine/player/AVBasePlayer.h"

#include <algorithm>
#include <ranges>

#include "engine/player/playback/PlaybackLoop.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_base_player";

// Each lane holds one more. Pictures are large, and the decoder has some ready too.
constexpr int32_t kQueuedPictures = 1;
constexpr int32_t kQueuedAudioFrames = 9;

}  // namespace

// The cast throws std::bad_cast for an owner that is no AVSetting. mModules is declared before
// mBuild, so the list exists by the time mBuild takes it.
AVBasePlayer::AVBasePlayer(const NodeContext& context)
    : AVNode(node::kBasePlayer, kPlayer, "Player", context),
      mPlayer(dynamic_cast<AVSetting&>(*context.owner)),
      mBuild(mPlayer, mPanel->pipeline(), mModules),
      mVideo(kVideo, kQueuedPictures),
      mAudio(kAudio, kQueuedAudioFrames) {}

AVBasePlayer::~AVBasePlayer() = default;

// The pad index tells the extra pads apart, not the stream kind: three of the four are made under
// kVideo.
int32_t AVBasePlayer::createPads() {
    for (const int32_t stream : {kVideo, kAudio}) {
        createInputPad(stream);
        createOutputPad(stream);
    }
    mUpstreamPad = createInputPad(kVideo, pad_index::kPlayerToBasePlayer);
    mDownstreamPad = nullptr;  // requests from upstream mean no particular output
    mInputerPad = createInputPad(kVideo, pad_index::kFormaterToBasePlayer);
    mSubtitlePad = createOutputPad(kVideo, pad_index::kBasePlayerToSubtitles);
    mAudioOutletPad = createOutputPad(kAudio, pad_index::kBasePlayerToAudioOutlet);
    return 0;
}

int32_t AVBasePlayer::linkTargetResponder(const Strong<AVStreamResponder>& player) {
    return linkToPlayer(player, pad_index::kPlayerToBasePlayer, mUpstreamPad);
}

int32_t AVBasePlayer::open() {
    AV_TRACE_ENTRY("start");
    // This has to come first: the player registers the nodes it makes with addModule, and the loop
    // below opens what is in the list by then.
    if (const int32_t result = mPlayer.settingInputer(); result != 0) {
        AV_NODE_ERROR("open inputer error");
        return result;
    }
    // Other nodes can fetch both clocks from the panel under these keys until close puts null
    // there.
    mPanel->attach(key::kPlayerClock, mClock);
    mPanel->attach(key::kWatchClock, mWatchClock);
    AVNode::open();
    int32_t result = 0;
    for (const auto& module : mModules.all()) result = module->open();
    return result;
}

int32_t AVBasePlayer::start() {
    // A repeated call must not get further, or it would reset the clock and the flags of a
    // playback under way.
    if (isRunning() || getState() == kWaitingForPlay) {
        AV_LOGI(this, "already start");
        return 0;
    }
    beginRun();
    mPaused = mBuffering = mHoldsSound = mPreRenderOnly = mHasNewTrack = false;
    mSeekPosition = 0;
    // reset forgets the time but keeps a pause, and stop leaves the clock paused, so the resume is
    // needed as well.
    mClock->reset();
    mClock->resume();
    mClock->setSpeed(floatValue(*mPanel, key::kSpeed, 1));
    mWatchClock->resume();
    // From here the watch clock runs along with av_gettime_ms and falls behind it by the length of
    // each host pause. Buffering doesn't stop it.
    mWatchClock->setTime(av_gettime_ms());
    mVideo.start();
    mAudio.start();
    setState(kWaitingForPlay);
    mUpstreamPad->setInt64Value(key::kPlayerStartTime, av_gettime_wallclock_ms());
    return mBuild.begin();
}

int32_t AVBasePlayer::play(bool preRenderOnly) {
    AV_LOGI(this, "start, %d", preRenderOnly);
    // Stored before the wake-up, so that the woken thread finds the new value.
    mPreRenderOnly = preRenderOnly;
    wakeUp();
    // A second call, which ends a pre-render, finds the node running: it has changed the flag and
    // needs no new thread. Without a start before it the answer is -1.
    if (getState() != kWaitingForPlay) return isRunning() ? 0 : -1;
    setState(kStarted);
    const int32_t result = startThread();
    if (result != 0) mPlayer.settingPlayerFail(error::kStartFailed, failure::kStop);
    return result;
}

int AVBasePlayer::process() {
    PlaybackLoop(*this).run();
    AV_LOGI(this, "player stopModule");
    return 0;
}

void AVBasePlayer::interrupt() {
    mVideo.interrupt();
    mAudio.interrupt();
    wakeUp();
}

int32_t AVBasePlayer::stop() {
    mBuild.cancel();
    // First the signal to all: a node may be waiting for any of its neighbours.
    const ModuleList::Nodes modules = mModules.all();
    AVCtlPack0 signal(pack::kWillClose);
    // In reverse, so the nodes registered last hear of it first.
    for (const auto& module : modules | std::views::reverse) module->write(&signal);
    const int32_t before = AVNode::stop();
    for (const auto& module : modules) module->stop();
    // Paused and not reset, so that getCurrentPosition keeps answering the last position until the
    // next start.
    mClock->pause();
    // The lanes are emptied after the stop calls, since the nodes on either side may use them
    // until then.
    mVideo.clear();
    mAudio.clear();
    return before;
}

int32_t AVBasePlayer::close() {
    const int32_t before = AVNode::close();
    for (const auto& module : mModules.takeAll()) module->close();
    mPanel->attach(key::kPlayerClock, nullptr);
    mPanel->attach(key::kWatchClock, nullptr);
    return before;
}

int64_t AVBasePlayer::getCurrentPosition() {
    // After a start or a seek the clock has no time yet. Until it gets one the answer is the
    // seek's target, or 0 after a start.
    if (!mClock->isSet()) return mSeekPosition;
    // The clock goes on for a moment when the last sound has been played.
    const int32_t durationMs = mMetrics->getIntValue(option::kDuration, 0);
    // With a duration of 60000 a clock at 60040 gives 60000, and one at -20 gives 0. A duration of
    // 0 means unknown and sets no upper limit.
    return std::clamp<int64_t>(mClock->getTime(), 0, durationMs > 0 ? durationMs : INT64_MAX);
}

int32_t AVBasePlayer::write(AVBuffer* buffer) {
    if (buffer->kind() == AVBuffer::kMessage) handleMessage(*buffer);
    switch (packCode(*buffer)) {
        case pack::kPause:
            // The one case whose own result reaches the writer, and it leaves without the wake-up
            // below.
            return pause();
        case pack::kResume:
            resume();
            break;
        case pack::kSeek:
            seek(*buffer);
            break;
        case pack::kSpeed:
            mClock->setSpeed(floatValue(*buffer, key::kSpeed, 1));
            break;
        case pack::kUrgent:
            lane(buffer->getIntValue(key::kStreamIndex, kAudio)).pushUrgent(buffer);
            break;
        case pack::kAudioPaused:
        case pack::kWakeUp:  // both come back to their writer, whose wait for the queue they end
            // A fresh pack with the same code is queued, not the writer's own, which may be a
            // local that ends with the call.
            mAudio.pushUrgent(new AVCtlPack0(packCode(*buffer)));
            break;
        case pack::kResendAudioParameter:
            mAudio.resendParameter();
            break;
        default:
            AVNode::write(buffer);
    }
    wakeUp();
    return 0;
}

void AVBasePlayer::handleMessage(AVBuffer& message) {
    switch (message.getIntValue(key::kMessageWhat, -1)) {
        case MessageKind::kFormaterPrepared:
        case MessageKind::kCodecPrepared:
        case MessageKind::kOutPrepared:
        case MessageKind::kOutletPrepared:
            // A node that becomes ready late may begin while playback stands. Each one handed back
            // is therefore halted like the rest before the thread learns of the new track.
            for (const auto& node : mBuild.onPrepared(message.getIntValue(key::kMessageFrom, -1))) {
                haltWithOthers(*node);
                mHasNewTrack = true;
            }
            break;
        case MessageKind::kSubInfo:
            mPlayer.settingSubtitle();
            break;
    }
}

int32_t AVBasePlayer::pause() {
    // There is nothing left to halt after a stop or at the end, and the -1 tells the host so.
    if (getState() == kStopped || getState() == kEnded) {
        AV_LOGI(this, "player paused fail.mState:%d,formaterState:%d", getState(),
                mInputerPad->getIntValue(key::kNodeState, -1));
        return -1;
    }
    std::lock_guard lock(mHaltMutex);
    mPaused = true;
    mWatchClock->pause();
    mClock->pause();
    return 0;
}

void AVBasePlayer::resume() {
    std::lock_guard lock(mHaltMutex);
    mPaused = false;
    mWatchClock->resume();
    // Clock and outputs run only when neither flag is set. If the node still buffers, the later
    // setBuffering(false) finds mPaused cleared and sends the resume itself.
    if (mBuffering) return;
    mClock->resume();
    writeToOutputs(pack::kResume, true);
}

void AVBasePlayer::setBuffering(bool buffering) {
    std::lock_guard lock(mHaltMutex);
    mBuffering = buffering;
    // The counterpart of the check in resume: during a host pause only the flag is kept, and
    // resume looks at it later.
    if (mPaused) return;
    buffering ? mClock->pause() : mClock->resume();
    // Subtitles hear of buffering only if the option asks for it, while a host's resume always
    // reaches them.
    writeToOutputs(buffering ? pack::kPause : pack::kResume, panelInt(option::kSubtitleSenseBuffering) != 0);
}

void AVBasePlayer::holdSound(bool hold) {
    std::lock_guard lock(mHaltMutex);
    mHoldsSound = hold;
    AVCtlPack0 pack(hold ? pack::kPause : pack::kResume);
    // Where everything stands already, no pack is due. The flag alone decides whether the next
    // writeToOutputs includes the audio outlet.
    if (!mPaused && !mBuffering) mAudioOutletPad->writeLinked(&pack);
}

void AVBasePlayer::writeToOutputs(int32_t code, bool subtitlesToo) {
    AVCtlPack0 pack(code);
    mVideoOutputPad->writeLinked(&pack);
    if (!mHoldsSound) mAudioOutletPad->writeLinked(&pack);
    if (subtitlesToo) mSubtitlePad->writeLinked(&pack);
}

void AVBasePlayer::seek(AVBuffer& pack) {
    // The target is stored before the clock is reset. In the other order a getCurrentPosition in
    // between would answer the target of an earlier seek.
    mSeekPosition = pack.getIntValue(key::kSeekPosition, 0);
    mClock->reset();
    // Outputs that have ended are started again before the pack goes on, so that they are there
    // for the frames from the new position.
    restartEndedOutputs();
    AVNode::write(&pack);
    mSubtitlePad->writeLinked(&pack);  // it asks for the position at once, and in a pause only then
    AV_LOGI(this, "seek serial change: %d", mSerial.load());
}

// One stream of a file may have been played to its end while the other goes on.
void AVBasePlayer::restartEndedOutputs() {
    for (const auto& module : mModules.all()) {
        const bool isOutput = module->nodeClass() == kAudioGraph || module->nodeClass() == kOutlet;
        if (!isOutput || module->getState() != kEnded) continue;
        module->stop();
        // The restarted output needs the stream's parameter again, so it is put back between stop
        // and start, ahead of the first read.
        lane(module->getMediaKind()).resendParameter();
        module->start();
        haltWithOthers(*module);
    }
}

// An output that starts while the others stand.
void AVBasePlayer::haltWithOthers(AVSource& node) {
    // The lock joins the check and the pause into one step. Otherwise a resume could slip in
    // between, and the node would stay paused while the others run.
    std::lock_guard lock(mHaltMutex);
    AVCtlPack0 pause(pack::kPause);
    if (mPaused || mBuffering || (mHoldsSound && node.getMediaKind() == kAudio)) node.write(&pause);
}

int32_t AVBasePlayer::read(AVBuffer** out, uint32_t key) {
    // The video outlet comes back for more when it has shown a picture, which the start waits for.
    StreamLane& source = lane(keyStream(key));
    // The key carries the stream and the id. An empty lane wakes the thread even though this read
    // fails.
    if (source.queuedFrames() == 0) wakeUp();
    *out = source.read(keyId(key));
    if (!*out) return -1;
    // A frame has been taken, so the thread may have room for the next one.
    wakeUp();
    return 0;
}

int32_t AVBasePlayer::readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) {
    *out = lane(keyStream(key)).readOrWait(callback);
    // Wakes the thread in both cases: a frame taken leaves room, and an empty lane has a reader
    // waiting.
    wakeUp();
    return *out ? 0 : -1;
}

int32_t AVBasePlayer::respondGetIntValue(const Pad& pad, uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        // In these two answers 0 means yes and -1 means no. A lane without frames isn't enough for
        // kEmpty: the question goes on to the neighbour at the input, and counts as yes if nobody
        // answers there.
        case key::kFull:
            return lane(pad->kind()).isFull() ? 0 : -1;
        case key::kEmpty:
            return lane(pad->kind()).queuedFrames() > 0 ? -1
                                                        : inputPad(pad->kind())->getIntValue(key::kEmpty, 0);
        default:
            return AVNode::respondGetIntValue(pad, key, defaultValue);
    }
}

int32_t AVBasePlayer::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        case key::kSampleFormat:
        case key::kChannels:
        case key::kSampleRate: {
            // The lane's parameter describes the sound being passed on. While it has none, shown
            // by -1, the input's neighbour is asked.
            const int32_t value = mAudio.parameterInt(key, -1);
            return value != -1 ? value : mAudioInputPad->getIntValue(keyId(key), defaultValue);
        }
        case key::kPosition:
            // Capped, because 32 bits hold only about 24.8 days of milliseconds.
            return static_cast<int32_t>(std::min<int64_t>(getCurrentPosition(), INT32_MAX));
        case key::kTimesAgree:
        case option::kVideoCacheIsEmpty:
            return mInputerPad->getIntValue(keyId(key), defaultValue);
        case key::kNeedsStartPlaySync:  // this node starts both streams together
            return 0;
        case key::kPlayState:
            // 1 for a pause by the host; buffering doesn't count.
            return mPaused;
        case key::kQueuedBuffers:
            return lane(keyStream(key)).queuedFrames();
        case option::kStartBufferMs:
            // The field is -1 until the wait has been measured, which is reported as 0.
            return std::max(mStartBufferMs.load(), 0);
        case option::kLoopCount:
        case option::kLoopStartMs:
            return panelInt(key, defaultValue);
        default:
            return AVNode::getIntValue(key, defaultValue);
    }
}

int64_t AVBasePlayer::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kNewestVideoPts:
            // Asked of the formater's side, which is ahead of the frames queued here.
            return mInputerPad->getInt64Value(keyId(key), defaultValue);
        case key::kQueuedVideoMs:
            return mVideo.queuedMs();
        case key::kQueuedAudioMs:
            return mAudio.queuedMs();
        case option::kVideoBufferMarkTime:
            return mLastPassedTime[kVideo];
        case option::kAudioBufferMarkTime:
            return mLastPassedTime[kAudio];
        case key::kVideoParameterSentTime:
            return mVideoParameterSentTime;
        case key::kFirstPictureSentTime:
            return mFirstPictureSentTime;
        case key::kWaitAfterFirstPictureMs:
            return mWaitAfterFirstPictureMs;
        default:
            return AVNode::getInt64Value(key, defaultValue);
    }
}

}  // namespace com::zq::qxm::player
