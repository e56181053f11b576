/*
 * Carries a player's commands from the callers' threads to its loop and its news back to the host.
 * A command such as close_l() does what can't wait, then queues an operation, which
 * dispatchMessage() gives to handleOperations(). Other messages must pass accepts() and go to the
 * nodes or to handleMessage(), and notify() filters what the host hears. The life id, raised by
 * each close(), tells messages of an earlier playback from those of the present one. create()
 * opens the loop, and release_l() closes the pipeline and ends it.
 */
#include "engine/player/core/QxPlayer.h"

#include <algorithm>
#include <cassert>

#include "engine/player/AVBasePlayer.h"
#include "engine/player/TextValues.h"
#include "engine/player/core/ModuleFactory.h"
#include "engine/player/core/OperationPayloads.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "qx_player";
// Notices from 0 to 112 start as wanted; the constructor leaves higher ones off.
constexpr int32_t kLastDefaultNotice = 112;
constexpr int32_t kPlayerNumbers = 1000;  // a thread's name has room for three digits

// They describe a playback that goes on.
constexpr int32_t kDroppedWhenStopped[] = {MessageKind::kBufferingStart, MessageKind::kBufferingEnd,
                                           MessageKind::kNotify,         MessageKind::kRenderStall,
                                           MessageKind::kDemuxerStall,   MessageKind::kDecoderStall};

}  // namespace

Strong<QxPlayer> QxPlayer::create(plinthkit::RefPtr<AVOsWrapper> osWrapper,
                                  plinthkit::RefPtr<AVConfig> config, plinthkit::RefPtr<StrConfig> strings) {
    auto panel = plinthkit::makeRef<AVInteractionPanel>(std::move(config), nullptr, std::move(strings),
                                                        std::move(osWrapper));
    // Before the player is made, as its constructor already reads the configuration.
    if (isSwitchedOn(panel->config(), kFlattenConfig)) panel->config().flat();
    // Only once it is held: the loop's thread takes a reference.
    Strong<QxPlayer> player(new QxPlayer(std::move(panel)));
    player->openLooperThread();
    return player;
}

QxPlayer::QxPlayer(plinthkit::RefPtr<AVInteractionPanel> panel)
    : AVPlayerWraper(std::move(panel)),
      mWindows(mLoop.handler()->id(), configInt(option::kMultiWindow) == 1),
      mNetwork(*this, *mPanel, mLoop),
      mExternInfo(*this, *mPanel) {
    // Written into the configuration itself, so that whoever reads the option later sees it, not
    // just this class.
    if (isSwitchedOn(mPanel->config(), kNewWindowHandling))
        mPanel->config().setIntValue(option::kOutletFetchesWindow, 1);
    // With 0 or less the logger stays as it is, 1 turns its console output on, and a higher value
    // such as 2 turns it off. The logger is shared by the whole process.
    if (const int32_t console = configInt(option::kEngineConsoleLog); console > 0) {
        AVLogger::GetInstance().enableConsoleOutput(console == 1);
    }
    for (int32_t what = 0; what <= kLastDefaultNotice; ++what) mNoticeMask.set(what);

    const auto factory = plinthkit::makeRef<ModuleFactory>();
    mPanel->attach(key::kModuleFactory, factory);
    // A plain pointer into this object, which is why the destructor takes it back.
    mPanel->setPtrValue(key::kLibraryCallbacks, static_cast<AVLibraryCallbacks*>(&mNetwork));
    mThreadFactory = plinthkit::makeRef<AVThread2FactoryImpl>(*mPanel);
    const plinthkit::String codecName = mPanel->getStrConfigValue(option::kPrivCodecName);
    setPrivateCodecName({codecName.data(), codecName.size()});
    AV_LOGI(this, "config:%p, flat:%d, newWindow:%d, AVFactory:%p, AVOsWrapper:%p", &mPanel->config(),
            isSwitchedOn(mPanel->config(), kFlattenConfig),
            isSwitchedOn(mPanel->config(), kNewWindowHandling), factory.get(), mPanel->osWrapper().get());

    setupPipelineLoader();
    createPads();
    // Comes last, since from here on others can reach the player through the registry.
    mRegistryId = PlayerRegistry::instance().registerPlayer(this, mPanel->intField(key::kMute));
}

void QxPlayer::openLooperThread() {
    const int32_t identity = configInt(option::kBusinessType);
    AV_TRACE("AVLooper:%p,identity:%d", &mLoop.looper(), identity);
    setPlayerType(identity);
    // Set before the loop opens. A handler id of 12345 gives 345, so players whose ids lie 1000
    // apart share a number.
    if (const auto& wrapper = mPanel->osWrapper())
        wrapper->playerNumber = mLoop.handler()->id() % kPlayerNumbers;
    if (mLoop.open(*this, *this) != 0) logPlayerError(*mPanel, "open looper error.");
}

// Linked pads hold the player, so the pipeline is closed by now.
QxPlayer::~QxPlayer() {
    AV_TRACE(nullptr);
    PlayerRegistry::instance().unregisterPlayer(mRegistryId);
    sendHolderEvent(AVPlayerHolder::kClose);
    if (configInt(option::kLooperThreadBindType)) {
        mLoop.looper().setThreadBindType(mPanel->intField(option::kThreadResetBindTypes));
    }
    mLoop.looper().close(false);
    // A node that a query has pinned may keep the panel a moment longer.
    mPanel->setPtrValue(key::kLibraryCallbacks, nullptr);
    mPanel->attach(key::kPipelineLoader, nullptr);
}

// Closes for good. mIsReleased must be set before close_l(): it keeps a closed player from
// skipping the close and makes handleOperations() turn down every other command. The quit is
// queued after the close, so the loop still runs the close.
void QxPlayer::release_l(bool async) {
    const bool bindsHandler = isSwitchedOn(mPanel->config(), kBindHandlerOnRelease);
    AV_LOGI(this, "async:%d, releaseHandler:%d", async, bindsHandler);
    mPanel->setIntField(key::kReleaseInvoked, 1);
    mIsReleased = true;
    close_l(async);
    mLoop.quit();
    if (bindsHandler) mLoop.handler()->bindCurrentThread();
}

// The caller's half of a close: it stops drawing, silences the sound where it won't wait, and
// hands the rest to close() on the loop.
void QxPlayer::close_l(bool async) {
    AV_TRACE("state:%d,async:%d", getState(), async);
    PlayerRegistry::instance().unregisterPlayer(mRegistryId);
    if (!isSwitchedOn(mPanel->config(), kClearTraitsLate)) mPanel->traits().clearTraits();
    mWindows.stopDrawing();

    const bool skipsWhenClosed =
        configInt(option::kSkipSecondClose) == 1 || mPanel->intField(option::kSkipCloseWhenClosed);
    // A second close is skipped only when an option asks for it, and not after a release, whose
    // close must reach the loop.
    if (getState() == kClosed && skipsWhenClosed && !mIsReleased) {
        trace.append("already close, skip:%d", skipsWhenClosed);
        return;
    }
    // The caller's wish to wait is overruled by either option.
    const bool isPosted =
        async || configInt(option::kAllOperationsAsync) == 1 || isSwitchedOn(mPanel->config(), kAsyncClose);
    if (isPosted) quietenForClose();
    // Set after quietenForClose(), which reads mIsWillClosed to tell a first close from a repeated
    // one. The other way round, every close would look repeated.
    mIsWillClosed = mCloseRequested = true;
    mPanel->setIntField(option::kStartPosition, 0);

    // A posted close overtakes the commands already queued. On the loop's own thread send() posts
    // as well, so there the close has not yet run when this returns.
    const int32_t result = isPosted
                               ? mLoop.postUrgent(Operation::kClose)
                               : mLoop.send(Operation::kClose, 0, nullptr, configInt(option::kTimeOutMs));
    if (result != 0) AV_LOGW(this, "message is drop");
    trace.append("async:%d,force:%d,ret:%d", isPosted, isPosted && !async, result);
}

// The caller doesn't wait for the close, but the sound is to end now.
void QxPlayer::quietenForClose() {
    // Without a setting for muting, the outlet just gets a pause. With one it is muted and paused
    // in one step, unless muting is limited to the first close and the player has already failed
    // or is closing.
    const bool mutes = configInt(option::kAllOperationsAsync) == 1 || configInt(option::kMuteOnClose) > 0;
    const bool isEnding = configInt(option::kMuteOnlyOnFirstClose) && (mHasFailed || mIsWillClosed);
    if (!mutes) {
        AVCtlPack0 pause(pack::kPause);
        mNodes.write(node::kAudioOutlet, pause);
    } else if (!isEnding) {
        mNodes.setInt(node::kAudioOutlet, key::kMuteAndAsyncPause, 1);
    }
    // The formater hears of it on the caller's thread before the close is queued, so it needn't
    // wait for whatever keeps the loop busy.
    if (configInt(option::kStopInputOnClose) > 0) {
        AVCtlPack0 signal(pack::kWillClose);
        mNodes.write(node::kFormater, signal);
    }
}

int32_t QxPlayer::stop() {
    AV_TRACE_ENTRY("state:%d", getState());
    // Seeks noted for this run must not carry over into the next.
    mSeeks = {};
    mPanel->setIntField(key::kStoppedSinceSource, 1);
    return AVPlayerWraper::stop();
}

// Runs on the loop. The nodes are closed by the base class first; the values of the play and the
// links go after that.
int32_t QxPlayer::close() {
    AV_TRACE("state:%d,needCloseCodec:%d", getState(), mCloseRequested.load());
    mLoader->reset();
    mSeekAtStart.reset();
    sendHolderEvent(AVPlayerHolder::kClose);
    const int32_t before = AVPlayerWraper::close();
    mPanel->releasePlayValues();
    // Messages made before this now have a smaller id. With 5 here, one stamped 4 counts as stale
    // for notify(), and accepts() drops it when the option is on.
    mPanel->setIntField(key::kLifeId, mPanel->intField(key::kLifeId) + 1);
    mPanel->setIntField(key::kRestartCount, 0);
    // Linked pads hold references to the player, so without this it would never be destroyed.
    unlinkAll();
    if (isSwitchedOn(mPanel->config(), kClearTraitsLate)) mPanel->traits().clearTraits();
    return before;
}

void QxPlayer::reset() {
    AV_TRACE("state:%d,playState:%d", getState(), mPaused.load());
    AVPlayerWraper::reset();
    // Here -1 means that nothing is set, as 0 could be a real value.
    for (const uint32_t key :
         std::initializer_list<uint32_t>{key::kHostInt1, key::kHostInt2, option::kAbrExpectBitrate})
        mPanel->setIntField(key, -1);
    for (std::atomic<int32_t>& id : mSwitchInfoIds) id = -1;
    mUserSpeed = 0;
    mNetwork.reset();
    mPanel->metrics().reset();
    mPanel->strings().reset(configInt(option::kResetAllStrings) != 0);
    // Commands still queued were meant for the playback that has just been reset.
    mLoop.looper().removeAllMessage();
    notify(notice::kPlayerReset);
}

// Callable from any thread; elsewhere than on the loop it only posts the failure there, so the
// flags below are judged in one place.
void QxPlayer::settingPlayerFail(int32_t code, int32_t category) {
    if (!mLoop.isLoopThread()) {
        mLoop.postMessage(MessageKind::kError, code, category);
        return;
    }
    AV_LOGI(this, "code:%d param:%d", code, category);
    // The host may have begun anew meanwhile, and a second close would end that.
    if (category == failure::kClose && mIsWillClosed) return;
    setHolderState(AVPlayerHolder::kFailed);
    // Posted rather than called, so whatever on the loop has reported the failure can finish
    // first. Any category but kStop leads to a close.
    mLoop.post(category == failure::kStop ? Operation::kStop : Operation::kClose);
    // What follows from the first failure of a run is no news.
    if (!mHasFailed.exchange(true)) notify(notice::kError, code);
    if (category == failure::kClose) mIsWillClosed = true;
}

// A missing outlet reads as stopped and doesn't hold up the end. With the picture ended and the
// sound still running the answer is no, unless kEndWithVideo is set; without a picture the sound
// alone decides. Asking also sets the start position back to 0, whatever the answer.
bool QxPlayer::isPlayEnd() {
    const int32_t video = mNodes.getState(node::kVideoOutlet, kStopped);
    const int32_t audio = mNodes.getState(node::kAudioOutlet, kStopped);
    const int32_t radioMode = mPanel->intField(key::kRadioModeWanted);
    AV_LOGI(this, "v:%d,a:%d,radiomode:%d", video, audio, radioMode);
    mPanel->setIntField(option::kStartPosition, 0);
    if (video != kStopped) {
        if (video != AVNode::kEnded && !radioMode) return false;
        if (mPanel->intField(key::kEndWithVideo)) return true;
    }
    return audio == kStopped || audio == AVNode::kEnded;
}

// On the loop, except for MessageKind::kNotify, which comes on the thread that posts it.
void QxPlayer::dispatchMessage(AVMessage* message) {
    assert(message->what == MessageKind::kNotify || mLoop.isLoopThread());
    // Kept for notify(), which judges by it whether the work in hand belongs to an earlier life.
    // Notices are left out because they come on other threads and would overwrite the loop's
    // value.
    if (message->what != MessageKind::kNotify) mMessageLifeId = message->lifeId;
    // Operations bypass accepts(), since a player that isn't active must still take a command such
    // as prepare.
    if (message->what == MessageKind::kLoopBack) {
        handleOperations(*message);
        return;
    }
    if (!accepts(*message)) return;
    // A message for every node goes to all but its sender and then to the player too. One for a
    // single node ends there, but falls to the player when that node is missing.
    if (message->to != node::kPlayer) {
        AVMsgPack pack(message->what, message->from, message->to, message->code, message->parameter);
        if (message->to == AVMessage::kEveryNode) {
            mNodes.writeToAll(pack, {message->from});
        } else if (mNodes.has(message->to)) {
            mNodes.write(message->to, pack);
            return;
        }
    }
    handleMessage(*message);
}

bool QxPlayer::accepts(const AVMessage& message) const {
    if (!isActive()) return false;
    if (getState() == kStopped && std::ranges::count(kDroppedWhenStopped, message.what) > 0) return false;
    const int32_t lifeId = mPanel->intField(key::kLifeId);
    // Only older messages are dropped: at life 5 one stamped 4 goes and one stamped 5 passes.
    if (message.lifeId < lifeId && isSwitchedOn(mPanel->config(), kDropStaleMessages)) {
        AV_LOGI(this, "smaller playerLifeId:%d,msgLifeId:%d", lifeId, message.lifeId);
        return false;
    }
    return true;
}

int32_t QxPlayer::handleOperations(AVMessage& message) {
    const auto operation = static_cast<Operation>(message.code);
    // A command that has raced with the release must neither keep the close from running nor open again after
    // it.
    if (mIsReleased) return operation == Operation::kClose ? close() : -1;

    // Reads 0 for what the payload lacks. Only for operations that come with a payload, as it is
    // used unchecked.
    const auto value = [&](uint32_t key) { return message.payload->getIntValue(key, 0); };
    switch (operation) {
        case Operation::kSetWindow:
            // Only a newer window counts: once message 7 has been handled, a late 6 is ignored and
            // can't bring back the older window.
            if (message.serial > mLastWindowMessageId) {
                mLastWindowMessageId = message.serial;
                bindWindow(static_cast<WindowBuffer*>(message.payload)->window, false);
            } else {
                AV_LOGI(this, "wrong window msg: %d, %d", message.serial, mLastWindowMessageId);
            }
            break;
        case Operation::kSeek:
            seekWhenPrepared({.id = value(key::kOperationValue1),
                              .timeMs = value(key::kOperationValue2),
                              .flag = value(key::kOperationValue3)});
            break;
        case Operation::kSwitchStream:
            // The result is -1 only when both values are -1, that is, when neither stream is to
            // change. 500000 & -1 is 500000, so a single request goes through.
            if ((value(key::kOperationValue1) & value(key::kOperationValue4)) != -1)
                switchStream(value(key::kOperationValue1), value(key::kOperationValue2),
                             value(key::kOperationValue3), value(key::kOperationValue4));
            break;
        case Operation::kSetVolume:
            applyVolume();
            break;
        case Operation::kSetRadioMode:
            setRadioMode(message.parameter);
            break;
        case Operation::kSwitchSubtitle:
            switchSubtitle(message.parameter);
            break;
        case Operation::kAddSubtitle: {
            AV_LOGI(this, "subtitle: looper add new subtitle info");
            const std::string_view text = textOf(*message.payload);
            // The view points into the payload, so it must be used up before the message goes.
            // Without a subtitle source the text is dropped.
            mNodes.setFloat(node::kSubtitleSource, key::kAdditionalSubtitle, text.data(), text.size());
            break;
        }
        case Operation::kSetThreadPriority:
            applyThreadPriority(message.parameter);
            break;
        // Nodes are edited only while the pipeline renders; at other times the answer is -1 and
        // nothing is touched.
        case Operation::kRemoveNode:
            return isRendering() ? mBuilder.dynamicNodeRemoval(message.parameter) : -1;
        case Operation::kAddNode:
            return isRendering() ? mBuilder.dynamicNodeAdding(message.parameter) : -1;
        default:
            return AVPlayerWraper::handleOperations(message);
    }
    return 0;
}

void QxPlayer::handleMessage(AVMessage& message) {
    switch (message.what) {
        // An outlet that refuses the host's sink counts as having answered, or the notice for the
        // command would never come.
        case MessageKind::kHostSinkRefused:
            return handleOutletAcknowledgement(message.parameter);
        case MessageKind::kAudioPausedItself:
            return handlePausePoint(message.parameter);
        case MessageKind::kExecTask:
            return static_cast<ExecTaskBuffer*>(message.payload)->task();
        default:
            return AVPlayerWraper::handleMessage(message);
    }
}

// Bit 1 is for the sound and bit 0 for any other stream, and the host is told when both are set. A
// stream that answers twice changes nothing.
void QxPlayer::handleOutletAcknowledgement(int32_t stream) {
    std::unique_lock lock(mMutex);
    mOutletsAcknowledged.set(stream == kAudio);
    if (!mOutletsAcknowledged.all()) return;
    mOutletsAcknowledged.reset();
    const int32_t command = std::exchange(mOutletCommand, 0);
    // notify() takes the same mutex, so holding it here would deadlock. The bits and the command
    // are already cleared for the next round.
    lock.unlock();
    notify(notice::kOutletsAcknowledged, command);
}

// The picture decides where there is one.
void QxPlayer::handlePausePoint(int32_t stream) {
    if (stream != kVideo && mNodes.has(node::kVideoOutlet)) return;
    pause_l(true);
    mPanel->setInt64Field(key::kVoiceTag, 0);
    notify(notice::kPausePointReached);
}

void QxPlayer::notify(int32_t what, int32_t code, const char* info) {
    const int32_t lifeId = mPanel->intField(key::kLifeId);
    // These reach the host even when the player is inactive, the message is stale or the notice is
    // masked out.
    const bool isUrgent =
        what == notice::kUrgentError || ((what == notice::kError || what == notice::kPlayerStopped) &&
                                         configInt(option::kNotifyErrorsInAnyState));
    if (!isUrgent) {
        // Off the loop there is no message at hand to judge by, and -1 marks one that belongs to
        // no life. While a message of life 4 is handled at life 5, its notices are withheld.
        const bool isStale = mLoop.isLoopThread() && mMessageLifeId != -1 && mMessageLifeId < lifeId;
        std::lock_guard lock(mMutex);
        // The range is checked first, so a number beyond the mask counts as unwanted and is never
        // used as an index.
        const bool isWanted = what >= 0 && what < std::ssize(mNoticeMask) && mNoticeMask[what];
        if (!isActive() || isStale || !isWanted) return;
    }
    // Called without the lock, so the host may call the player from its callback.
    av_invoke_notify_callback(mPanel->osWrapper().get(), what, code, lifeId, info);
}

// The task passes accepts() like other messages, so a player that isn't active drops it without
// running it.
void QxPlayer::postExecTask(std::function<void()> task) {
    mLoop.postMessage(MessageKind::kExecTask, 0, 0, new ExecTaskBuffer(std::move(task)));
}

// Takes what nodes write up to the player. A broadcast request is left to the loop, while a
// wake-up goes to the video outlet at once on the calling thread. Other packs are ignored and
// answered with 0 as well.
int32_t QxPlayer::write(AVBuffer* pack) {
    if (packCode(*pack) == pack::kBroadcastRequest) mLoop.postMessage(MessageKind::kBroadcastRequest);
    if (packCode(*pack) == pack::kWakeVideoOutlet) mNodes.write(node::kVideoOutlet, *pack);
    return 0;
}

void QxPlayer::handleExternInfo(AVBuffer* buffer, const plinthkit::String& text) {
    mExternInfo.deliver(*buffer, {text.data(), text.size()});
}

}  // namespace com::zq::qxm::player
