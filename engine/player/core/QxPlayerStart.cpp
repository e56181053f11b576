// From an address to a playing pipeline. The staged way, which is the default, leaves it to the
// PipelineLoader to bring the host's wishes and the nodes' reports together; the direct way remembers the
// wishes itself.
#include <cstring>

#include "engine/player/AVBasePlayer.h"
#include "engine/player/core/DataSourceKind.h"
#include "engine/player/core/QxPlayer.h"
#include "engine/player/core/SdkParams.h"

namespace com::zq::qxm::player {

namespace {

// Brings a player from an address to play, and pauses, resumes and restarts it. The calls ending
// in _l check the state on the caller's thread and hand the work to the loop, where prepare opens
// the pipeline, prepared answers the nodes' report and start begins play. In the staged way these
// tell mLoader, which calls back the steps given to it in setupPipelineLoader; in the direct way
// mPlayCalled carries a start that came too early. Both ways meet in playStep, resumeStep and
// pauseStep, which compare the state with mPaused before they act.
constexpr char kLogFile[] = "qx_player";

// In this order, since the sets have members in common.
constexpr std::pair<uint32_t, uint32_t> kSdkParamSets[] = {{option::kHttpSdkParams, key::kHttpParams},
                                                           {option::kCmafSdkParams, key::kCmafParams},
                                                           {option::kQuicSdkParams, key::kQuicParams},
                                                           {option::kMirvSdkParams, key::kMirvParams}};

}  // namespace

void QxPlayer::setupPipelineLoader() {
    // isStaged reads this field and not the switch, so a later change of the configuration alone
    // does not move a player from one way to the other.
    mPanel->setIntField(key::kStagedStartUp, isSwitchedOn(mPanel->config(), kStagedStart));
    AV_LOGI(this, "mEnablePlayerInterfaceRefactor:%d", isStaged());
    const auto report = [this](const char* stage, int32_t what, int32_t from) {
        // The step runs long after report has returned, so it copies the arguments. It posts a
        // message instead of starting the nodes itself, which leaves that to the base player.
        return [=, this] {
            AV_LOGI(this, "send %s prepared message", stage);
            mLoop.postToBasePlayer(what, from);
        };
    };
    const auto startFormater = [this] {
        AV_LOGI(this, "start formater");
        // The base class is named on purpose: a plain start() would be QxPlayer's own, which leads
        // back to the loader.
        AVPlayerWraper::start();
    };
    // The steps hold a bare pointer to the player and do not keep it alive, so none may run after
    // it is gone.
    mLoader = plinthkit::makeRef<PipelineLoader>(PipelineLoader::Steps{
        .startFormater = startFormater,
        .startDecoders = report("format", MessageKind::kFormaterPrepared, node::kFormater),
        .startVideoOutlet = report("video decoder", MessageKind::kCodecPrepared, node::kVideoDecoder),
        .startAudioOutlet = report("audio decoder", MessageKind::kCodecPrepared, node::kAudioDecoder),
        .play = [this] { playStep(); },
        .resume = [this] { resumeStep(); },
        .pause = [this] { pauseStep(); },
    });
    mPanel->attach(key::kPipelineLoader, mLoader);
}

int32_t QxPlayer::setDataSource(const char* url) {
    const int32_t state = getState();
    // The address itself may carry credentials.
    AV_TRACE_ENTRY("state:%d,pathLen:%d", state, url ? static_cast<int>(strlen(url)) : -1);
    // A player in use keeps its address: the call returns 0 and the new one is ignored. After a
    // failure a new one is taken in any state.
    if (state != kClosed && state != kStopped && !mHasFailed) return 0;
    if (!url || strlen(url) < kShortestUrl) return -1;
    mDataSourceKind = static_cast<int32_t>(dataSourceKind(url));
    mPanel->setText(key::kUrl, url);
    if (state == kStopped) {
        AV_LOGI(this, "new datasource");
        mPanel->setIntField(key::kStoppedSinceSource, 0);
    }
    return 0;
}

int32_t QxPlayer::handOver(Operation operation, bool posted, int32_t parameter) {
    // Only the value 1 forces posting. Otherwise the caller waits for the loop, for as long as
    // kTimeOutMs allows.
    if (posted || configInt(option::kAllOperationsAsync) == 1) return mLoop.post(operation, parameter);
    return mLoop.send(operation, parameter, nullptr, configInt(option::kTimeOutMs));
}

int32_t QxPlayer::prepareWithLoader(const PipelineLoader::StartFlags& flags) {
    // The flags go in first, so that the loader has them when the loop reports the opened player.
    mLoader->load(flags);
    return prepare_l();
}

int32_t QxPlayer::prepare_l() {
    const int32_t state = getState();
    const bool isPosted = mPanel->intField(key::kPostPrepare);
    AV_TRACE_ENTRY("state:%d,post:%d", state, isPosted);
    // A host may try again from inside the notice of a failure, ahead of the close that ends the failed
    // start.
    if (state != kClosed && state != kStopped && !mHasFailed) return 0;
    beforePrepare();
    // Set before the hand-over, so that a second call finds the player busy and returns 0. A
    // stopped player keeps its state, because prepare uses it to tell a new start from an opening.
    if (state == kClosed) setState(kPreparing);
    return handOver(Operation::kPrepare, isPosted);
}

void QxPlayer::beforePrepare() {
    for (const auto& [option, type] : kSdkParamSets) {
        const plinthkit::String text = mPanel->getStrConfigValue(option);
        if (!text.empty()) parseSDKParams(*this, *mPanel, type, {text.data(), text.size()});
    }
    if (AVPlayerHolder* holder = mPanel->holder()) {
        holder->setProtocolType(mDataSourceKind == static_cast<int32_t>(DataSourceKind::kFile));
        holder->sendEvent(AVPlayerHolder::kPrepare);
    }
    // Comes after the parameter sets and the holder's event, so that whatever they put into the
    // configuration is committed too.
    mPanel->config().commit();
    AV_LOGI(this, "enableInaccRateSeek :%s", configInt(option::kInaccurateRateSeek) ? "true" : "false");
}

int32_t QxPlayer::prepare() {
    const int32_t state = getState();
    AV_TRACE("mState:%d", state);
    if (state != kClosed && state != kPreparing && state != kStopped) return -1;
    mWindows.resumeDrawing();
    // Clears what the last run left behind. With mIsWillClosed still set, start would refuse with
    // -1.
    mIsWillClosed = mHasFailed = mPlayCalled = false;
    // A stopped player still has its pipeline, so it is started again without being opened.
    if (state == kStopped) return AVPlayerWraper::start();

    mNetwork.beginPlay();
    if (isStaged() && mPanel->intField(option::kVodPlayer) == 1) mPanel->setIntField(option::kPreStart, 1);
    PipelineBuilder::parseConfigLayers(mPanel->pipeline());
    if (const int32_t result = open(); result != 0) {
        settingPlayerFail(error::kStartFailed, failure::kClose);
        return result;
    }
    // Before the formater runs, so that nothing overtakes it.
    notify(notice::kPlayerOpened);
    // In the staged way the loader decides when the formater starts. In the direct way it starts
    // at once, unless kLivePrePrepare is 1: then the player rests in kOpened until start() comes.
    if (isStaged()) {
        mLoader->onPlayerOpen();
    } else if (configInt(option::kLivePrePrepare) != 1) {
        return AVPlayerWraper::start();
    }
    return 0;
}

int32_t QxPlayer::prepared() {
    AV_TRACE("mState:%d, mPlayCalled:%d", getState(), mPlayCalled);
    // A report may arrive after the player was closed or stopped, and must not bring it back to
    // kPrepared.
    if (getState() == kClosed || getState() == kStopped) return 0;
    setState(kPrepared);
    if (AVPlayerHolder* holder = mPanel->holder())
        holder->setMasterClock(mPanel->ref<AVClock>(key::kPlayerClock));
    sendHolderEvent(AVPlayerHolder::kPrepared);
    if (!mPanel->text(key::kSubtitlePath).empty()) settingSubtitle();
    notify(notice::kPrepared, mPanel->metrics().getIntValue(option::kDuration, 0));
    // The host may close the player from inside the notice; then neither a seek nor play may
    // follow.
    if (isClosing()) return 0;
    // The exchange empties the slot, so the request runs once. It goes ahead of play, and aim can
    // now bound it by the duration.
    if (const std::optional<Seek> request = std::exchange(mSeekAtStart, std::nullopt)) seek(aim(*request));

    if (isStaged()) {
        if (mPanel->intField(option::kVodPlayer) == 1) mNodes.basePlayer()->play(true);
        mLoader->onPlayerPrepared();
        if (mPanel->intField(key::kPlayWhenPrepared) == 1) mLoader->play();
    } else if (mPlayCalled) {
        startPrepared();
    }
    return 0;
}

int32_t QxPlayer::start_l(bool preStart) {
    if (isStaged() && preStart) return 0;
    const bool isPosted = mPanel->intField(key::kPostStart);
    AV_TRACE_ENTRY("state:%d,post:%d", getState(), isPosted);
    // Cleared at once on the caller's thread, so that an earlier pause does not hold back the play
    // that is about to begin.
    mPaused = false;
    // The direct way keeps the wish here for startPrepared, which may run only after the player is
    // prepared.
    if (!isStaged()) mPanel->setIntField(option::kPreStart, preStart);
    return handOver(Operation::kStart, isPosted, preStart);
}

int32_t QxPlayer::start() {
    const int32_t state = getState();
    AV_TRACE("state:%d", state);
    if (!isActive()) {
        trace.append("break by state:%d,mIsWillClosed:%d", state, isClosing());
        return -1;
    }
    mWindows.resumeDrawing();
    // Comes before the staged branch, since restart serves both ways.
    if (state == kStopped) return restart();
    if (isStaged()) return start2();

    if (state == kPrepared) return startPrepared();
    if (state == kStarted) {
        resumeStep();
        return 0;
    }
    // Too early to play: the wish is kept, and prepared() acts on it.
    mPlayCalled = true;
    if (state == kOpened && configInt(option::kLivePrePrepare)) {
        AV_LOGI(this, "live pre-prepare, start player.");
        return AVPlayerWraper::start();
    }
    return 0;
}

int32_t QxPlayer::start2() {
    mLoader->load({});
    mLoader->play();
    return mLoader->resume();
}

int32_t QxPlayer::startPrepared() {
    mPlayCalled = false;
    // The state stays kPrepared here, so a later start without preStart comes through this method
    // again and goes on to playStep.
    if (mPanel->intField(option::kPreStart)) return mNodes.basePlayer()->play(true);
    playStep();
    return 0;
}

int32_t QxPlayer::restart() {
    mPlayCalled = true;
    mHasFailed = false;
    mPanel->setIntField(key::kRestartCount, 0);
    // What the nodes have posted in their last run is stale from here on.
    if (!mLooping) {
        // Both ids move together, say from 4 to 5, so that what this start posts counts as the new
        // run while messages marked 4 are stale. A looping player keeps its id.
        mMessageLifeId = mPanel->intField(key::kLifeId) + 1;
        mPanel->setIntField(key::kLifeId, mMessageLifeId);
    }
    if (isStaged()) mLoader->play();
    return AVPlayerWraper::start();
}

void QxPlayer::pause_l(bool async) {
    const bool isForced =
        isSwitchedOn(mPanel->config(), kAsyncPause) || configInt(option::kAllOperationsAsync) == 1;
    const int32_t state = getState();
    AV_TRACE_ENTRY("async:%d,forceAsync:%d,state:%d", async, !async && isForced, state);
    // The flag carries the wish: the pause jumps the queue, and may come before there is anything to pause.
    mPaused = true;
    // Before the player is opened, only the flag is left behind; playStep finds it later and
    // pauses the modules.
    if (state != kOpened && state != kStarted && state != kPrepared) return;
    // A closing player is not waited for, even if the caller asked for a pause that is complete on
    // return.
    if (async || isForced || isClosing()) {
        mLoop.postUrgent(Operation::kPause);
    } else {
        mLoop.send(Operation::kPause);
    }
}

void QxPlayer::pause() {
    AV_TRACE("state:%d", getState());
    if (isClosing()) return trace.append("will closed");
    if (!isStaged()) return pauseStep();
    mLoader->pause();
}

void QxPlayer::resume() {
    AV_TRACE("state:%d", getState());
    if (isClosing()) return trace.append("will closed");
    mPaused = false;
    resumeStep();
}

void QxPlayer::playStep() {
    AV_LOGI(this, "start play");
    setState(kStarted);
    sendHolderEvent(AVPlayerHolder::kPlay);
    // The first-picture wish is used up; if it stayed, the next startPrepared would stop at that
    // picture again.
    mPanel->setIntField(option::kPreStart, 0);
    // The pause first, or a moment of sound would slip through.
    if (mPaused) pauseModules();
    mNodes.basePlayer()->play(false);
}

void QxPlayer::resumeStep() {
    // The wish is read again here, since pause_l may have set mPaused after the start was queued;
    // the newer pause then wins.
    if (getState() != kStarted || mPaused) {
        AV_LOGI(this, "mState:%d, mPlayState:%d", getState(), mPaused.load());
    } else if (mNodes.basePlayer()->isPaused()) {
        resumeModules();
    } else {
        AV_LOGI(this, "player is not pause");
    }
}

void QxPlayer::pauseStep() {
    // The mirror of resumeStep: a pause that start_l has meanwhile withdrawn does nothing.
    if (getState() != kStarted || !mPaused) {
        AV_LOGI(this, "mState:%d, mPlayState:%d", getState(), mPaused.load());
    } else if (mNodes.basePlayer()->isPaused()) {
        AV_LOGI(this, "player is already pause");
    } else {
        pauseModules();
    }
}

}  // namespace com::zq::qxm::player
