/*
 * Carries out the player's commands by steering the nodes of its pipeline. Numbered operations
 * come in through handleOperations, which drops those that a newer one has overtaken. Stopping
 * leaves the nodes in place for another start, while closing stops first and then takes them out
 * of mNodes. Commands travel to the nodes as control packs; for a pause, a seek or a switch of
 * streams one node is asked first, and its refusal spares the others. Progress goes to the holder
 * through sendHolderEvent and to the host through notify.
 */
#include "engine/player/core/AVPlayerWraper.h"

#include <algorithm>
#include <cassert>

#include "engine/player/AVBasePlayer.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_player_wraper";
// The code of a seek's start, and of the completion of one that is refused.
constexpr int32_t kSeekRequested = 6;

}  // namespace

AVPlayerWraper::AVPlayerWraper(plinthkit::RefPtr<AVInteractionPanel> panel)
    : AVSetting(node::kPlayer, kPlayer, -1),
      mPanel(std::move(panel)),
      mLoop(*mPanel),
      mBuilder(*this, *this, mPanel, mNodes, mLoop.handler()) {}

// The formater and the base player hang inside a middle pad each, which the builder links to the output pad.
int32_t AVPlayerWraper::createPads() {
    for (const int32_t index : {AVStreamPad::kMainIndex, int32_t{pad_index::kPlayerToBasePlayer}}) {
        createOutputPad(kVideo, index);
        addMiddlePad(plinthkit::makeRef<AVStreamMiddlePad>(this, kVideo, index));
    }
    return 0;
}

int32_t AVPlayerWraper::open() {
    mSeekSerial = 0;
    const Strong<AVBasePlayer> basePlayer = mBuilder.createBasePlayer();
    if (!basePlayer) return -1;
    if (const int32_t result = basePlayer->open(); result != 0) {
        logPlayerError(*mPanel, "player open error.");
        return result;
    }
    return AVSource::open();
}

int32_t AVPlayerWraper::start() {
    assert(mLoop.isLoopThread());
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    if (!basePlayer) return -1;
    // What the previous run left behind has to go before a node can report: with mEndHandled still
    // set, handlePlayEnd would ignore the end of this run.
    mEndHandled = false;
    mEndError = 0;
    // First: the formater may report before its start has returned, and a stopped player drops some messages.
    setState(kOpened);
    const int32_t result = basePlayer->start();
    // The failure goes out as a player error too, because handleOperations ignores the result of a
    // start.
    if (result != 0) settingPlayerFail(error::kStartFailed, failure::kStop);
    return result;
}

int32_t AVPlayerWraper::stop() {
    assert(mLoop.isLoopThread());
    // Cleared even if nothing is running. A live mark left over from this run would make the next
    // start of the sound count as a render start at once.
    mLiveStarted = false;
    for (std::atomic<bool>& started : mRenderStarted) started = false;
    const int32_t before = getState();
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    // The result is the state before the call. A repeated stop ends here, so neither the nodes nor
    // the host hear of it twice.
    if (before == kStopped || before == kClosed || !basePlayer) {
        AV_LOGI(this, "player is not start.state:%d", before);
        return before;
    }
    sendHolderEvent(AVPlayerHolder::kStop);
    basePlayer->stop();
    // From here on handlePlayEnd ignores ends that are still in the queue.
    setState(kStopped);
    notify(notice::kPlayerStopped);
    return before;
}

int32_t AVPlayerWraper::close() {
    stop();
    const int32_t before = AVSource::close();
    // Fetched before takeAll, which empties the container, because it still has to be closed
    // afterwards.
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    // Out of the host's reach first: its queries are not to meet a node that is giving up its parts.
    const PipelineNodes::List nodes = mNodes.takeAll();
    if (basePlayer) basePlayer->close();
    mPanel->setIntField(key::kReleaseInvoked, 0);
    return before;
}

void AVPlayerWraper::reset() {
    // Unlike a plain close, a reset also forgets what the host has asked for and how many rounds
    // have been played.
    mLooping = mPaused = false;
    mLoopedCount = 0;
    // Set to 1 just for the duration of the close, so that whoever reads it meanwhile can tell a
    // reset from a plain close.
    mPanel->setIntField(key::kCloseFromReset, 1);
    close();
    mPanel->setIntField(key::kCloseFromReset, 0);
}

void AVPlayerWraper::pauseModules() {
    AVCtlPack0 pause(pack::kPause);
    // The base player is asked first. If it answers anything but 0, the other nodes keep running
    // and the holder isn't told of a pause. The list in the next call names the node to leave out,
    // which has had the pack already.
    if (mNodes.write(node::kBasePlayer, pause) != 0) return;
    mNodes.writeToAll(pause, {node::kBasePlayer});
    sendHolderEvent(AVPlayerHolder::kPause);
}

void AVPlayerWraper::resumeModules() {
    notify(notice::kPlayerReadyToPlay);
    sendHolderEvent(AVPlayerHolder::kPlay);
    // The base player resumes the nodes that stand while it buffers.
    AVCtlPack0 resume(pack::kResume);
    mNodes.writeToAll(resume,
                      {node::kVideoOutlet, node::kAudioOutlet, node::kBasePlayer, node::kSubtitleSource});
    // Subtitles that don't wait for buffering resume here. With the option set, they are left to
    // the base player like the outlets.
    if (!mPanel->intField(option::kSubtitleSenseBuffering)) mNodes.write(node::kSubtitleSource, resume);
    mNodes.write(node::kBasePlayer, resume);
}

void AVPlayerWraper::seekNodes(int32_t positionMs, bool atLoopEnd, int32_t flag) {
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    if ((getState() != kStarted && getState() != kPrepared) || !basePlayer) {
        AV_LOGI(this, "player is stop.state:%d", getState());
        // A host that waits for its seek still gets a completion, though no kSeekStart has gone
        // before it.
        handleSeekCompleted(kSeekRequested);
        return;
    }
    notify(notice::kSeekStart, kSeekRequested);
    const bool tellsDetails = configInt(option::kHolderSeekDetails) != 0;
    sendHolderEvent(AVPlayerHolder::kSeek, tellsDetails ? positionMs : -1);

    // Negative for a step back: a seek to 5000 while 8000 is playing gives -3000. The target is
    // widened before the subtraction because it may be as large as INT32_MAX, which kHurryTime
    // asks for.
    const auto distanceMs = static_cast<int32_t>(int64_t{positionMs} - basePlayer->getCurrentPosition());
    // The pack carries the next serial, but the member follows only after the formater has
    // accepted. With mSeekSerial at 4 the pack says 5, and a refusal leaves the member at 4.
    AVCtlPack5 seek(pack::kSeek, key::kSeekPosition, positionMs, key::kSerial, mSeekSerial + 1,
                    key::kSeekDistance, distanceMs, key::kSeekAtLoopEnd, atLoopEnd, key::kSeekMode, flag);
    if (mNodes.write(node::kFormater, seek) != 0) {
        if (tellsDetails) sendHolderEvent(AVPlayerHolder::kSeekRefused, positionMs, -1);
        handleSeekCompleted(kSeekRequested);
        return;
    }
    ++mSeekSerial;
    // An error with which one stream ended before the seek must not fail the play that continues
    // from the new position.
    mEndError = 0;
    // The base player last: it lets the new data through, restarts the outlets that have ended by then, and
    // tells the subtitle source.
    mNodes.writeToAll(seek, {node::kFormater, node::kBasePlayer, node::kSubtitleSource});
    basePlayer->write(&seek);
}

void AVPlayerWraper::switchStream(int32_t bitrate, int32_t streamType, int32_t cacheTimeMs, int32_t infoId) {
    if (getState() != kStarted) {
        AV_LOGI(this, "player is stop.state:%d", getState());
        return;
    }
    sendHolderEvent(AVPlayerHolder::kSwitchStream, bitrate, streamType);
    AVCtlPack4 request(pack::kSwitchStream, key::kSwitchBitrate, bitrate, key::kSwitchStreamType, streamType,
                       key::kSwitchCacheTime, cacheTimeMs, key::kSwitchInfoId, infoId);
    // The base player learns of the switch only if the formater has taken it on; otherwise it
    // would prepare for a stream that isn't coming.
    if (mNodes.write(node::kFormater, request) == 0) mNodes.write(node::kBasePlayer, request);
}

int32_t AVPlayerWraper::checkPlayState() const {
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    return getState() == kStarted && basePlayer && !basePlayer->isPaused() ? 0 : -1;
}

int32_t AVPlayerWraper::handleOperations(AVMessage& message) {
    const int32_t id = message.serial;
    AV_LOGI(this, "msg code:%d, id:%d", message.code, id);
    // Runs an operation and remembers its id, unless a newer one contradicts it; a refused one
    // leaves no id behind and so can't outdate others. Say pause 7 jumps ahead of resume 6:
    // last.pause becomes 7, and since 6 > 7 fails, the resume is dropped and the player stays
    // paused.
    const auto runIf = [&](bool isCurrent, int32_t& lastId, auto operation, const char* refusal) {
        if (isCurrent) {
            (this->*operation)();
            lastId = id;
        } else {
            AV_LOGI(this, "%s", refusal);
        }
    };
    LastOperationIds& last = mLastIds;
    switch (static_cast<Operation>(message.code)) {
        case Operation::kPrepare:
            // Older than the last start, close or reset, it is refused with -1. Its result reaches
            // the caller, unlike those of the operations below.
            return id < std::max({last.start, last.close, last.reset}) ? -1 : prepare();
        case Operation::kStart:
            runIf(id > std::max({last.stop, last.close, last.reset}), last.start, &AVPlayerWraper::start,
                  "start id less than stop msg id");
            break;
        case Operation::kPause:
            runIf(id > std::max(last.resume, last.start), last.pause, &AVPlayerWraper::pause,
                  "pause id less than resume msg id");
            break;
        case Operation::kResume:
            runIf(id > last.pause, last.resume, &AVPlayerWraper::resume, "resume id less than pause msg id");
            break;
        case Operation::kStop:
            stop();
            last.stop = id;
            break;
        case Operation::kReset:
            runIf(id > last.start, last.reset, &AVPlayerWraper::reset, "reset id less than start msg id");
            break;
        case Operation::kClose:
            runIf(id > last.start, last.close, &AVPlayerWraper::close, "close id less than start msg id");
            break;
        case Operation::kStopInputs: {
            AVCtlPack0 signal(pack::kWillClose);
            mNodes.writeToAll(signal);
            break;
        }
        default:
            break;
    }
    return 0;
}

void AVPlayerWraper::sendHolderEvent(AVPlayerHolder::Event event, int64_t value1, int64_t value2) {
    // A panel may have no holder, in which case the event is dropped.
    if (AVPlayerHolder* holder = mPanel->holder()) holder->sendEvent(event, value1, value2);
}

void AVPlayerWraper::setHolderState(AVPlayerHolder::PlaybackState state) {
    if (AVPlayerHolder* holder = mPanel->holder()) holder->updatePlaybackState(state);
}

}  // namespace com::zq::qxm::player
