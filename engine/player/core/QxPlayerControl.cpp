// What a host changes while the player plays: position, sound, speed, windows, subtitles.
#include <algorithm>
#include <cmath>

#include "engine/audio/AudioOutlet.h"
#include "engine/player/AVBasePlayer.h"
#include "engine/player/TextValues.h"
#include "engine/player/core/OperationPayloads.h"
#include "engine/player/core/QxPlayer.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

// Carries the host's changes to a player's pipeline while it runs. Entry points on the caller's
// thread store the wish in the panel or an atomic; where the loop has to act, they also hand it an
// Operation, which later reads that stored value or its own payload. A seek goes from seek_l to
// the loop, has its target bounded by aim, and passes through mSeeks, so that one runs at a time
// and each completion starts the one that waits. Speed, mute and traits reach the nodes directly
// from the setter.
constexpr char kLogFile[] = "qx_player";

// Both ends of the range are allowed. The upper one is 3, or 20 while the panel's kHighSpeedRange
// is set.
constexpr float kMinSpeed = 0.1f, kMaxSpeed = 3, kMaxHighSpeed = 20;
// Speeds no further apart than this count as equal, since floats that went through other hands
// need not match exactly.
constexpr float kSameSpeed = 0.0001f;

// A seek that comes this near to the end means the end.
int32_t seekEndThresholdMs(int32_t durationMs) {
    // One sixtieth of the duration, held between 2 and 4 seconds: a minute gives 1000 and so 2000,
    // three minutes give 3000, an hour gives 60000 and so 4000.
    constexpr int32_t kParts = 60, kLeastMs = 2000, kMostMs = 4000;
    return std::clamp(durationMs / kParts, kLeastMs, kMostMs);
}

}  // namespace

// Returns as soon as the request is posted. The target is not checked here, because its bounds
// depend on the duration, which the loop reads in aim.
int32_t QxPlayer::seek_l(int32_t timeMs, int32_t flag) {
    if (getState() == kClosed) {
        AV_LOGW(this, "no player");
        return -1;
    }
    // Taken before posting, so that its distance to mSeekStartTime covers the whole wait: in the
    // loop's queue, for the start, and behind an earlier seek.
    mSeekRequestTime = av_gettime_wallclock_ms();
    // The increment is atomic, so callers on different threads get different ids. The first one is
    // 1.
    const int32_t id = ++mLastSeekId;
    mLoop.post(Operation::kSeek, 0,
               new AVCtlPack3(pack::kSeek, key::kOperationValue1, id, key::kOperationValue2, timeMs,
                              key::kOperationValue3, flag));
    return id;
}

// Only a prepared player knows the duration. Until then, and after the end, the target waits for the start.
void QxPlayer::seekWhenPrepared(const Seek& request) {
    if (getState() == kPrepared || getState() == kStarted) {
        seek(aim(request));
    } else {
        AV_LOGI(this, "seek %d waits for the start", request.id);
        // There is one slot: a later request replaces an earlier one, and prepared() takes out
        // whatever is left.
        mSeekAtStart = request;
    }
}

Seek QxPlayer::aim(Seek request) const {
    const int32_t durationMs = mPanel->metrics().getIntValue(option::kDuration, 0);
    // A value of -1 in the panel means that nothing is forced; any other value replaces the flag
    // that the caller gave.
    if (const int32_t forced = mPanel->intField(key::kSeekFlag); forced != -1) request.flag = forced;
    const bool loops = mLooping;
    const int32_t startMs = loops ? mPanel->intField(option::kLoopStartMs) : 0;
    const int32_t endMs = loops ? std::max(mPanel->intField(option::kLoopEndTime), durationMs) : durationMs;
    const int32_t thresholdMs = seekEndThresholdMs(durationMs);
    const int32_t goesAnywhere = mPanel->intField(option::kSeekToEndAllowed);
    AV_TRACE_ENTRY("time:%d,flag:%d,start:%d,end:%d,threshold:%d,seekEndEnable:%d,loop:%d", request.timeMs,
                   request.flag, startMs, endMs, thresholdMs, goesAnywhere, loops);

    // With kSeekToEndAllowed set, neither bound applies and the target passes unchanged. Otherwise
    // a target before the start is raised to it, so -500 becomes 0 when the player does not loop.
    if (!goesAnywhere && request.timeMs < startMs) {
        request.timeMs = startMs;
    } else if (!goesAnywhere && int64_t{request.timeMs} + thresholdMs > endMs) {
        // A seek to the end of a loop turns into one to its start, and this mark tells the nodes
        // so. Without looping, a duration of 600000 has a threshold of 4000: 597000 becomes
        // 600000, while 596000 stays, since the sum must exceed the end. The sum is made in 64
        // bits, so a huge target cannot overflow.
        request.atLoopEnd = loops;
        request.timeMs = loops ? startMs : endMs;
    }
    return request;
}

// Expects a request that has been through aim already. The queue decides whether it is dropped,
// kept for later or run now.
void QxPlayer::seek(const Seek& request) {
    AV_TRACE("seekId:%d,mesc:%d,seekLoopEof:%d,flag:%d", request.id, request.timeMs, request.atLoopEnd,
             request.flag);
    switch (mSeeks.offer(request)) {
        case SeekQueue::kDrop:
            trace.append("drop seek cmd.seekId:%d,curSeekId:%d,nextSeekId:%d", request.id, mSeeks.currentId(),
                         mSeeks.waitingId());
            break;
        // Another seek is still running. The formater is told that a newer one exists, and
        // handleSeekCompleted offers the waiting one again.
        case SeekQueue::kWait: {
            trace.append("push seek cmd.curSeekId:%d,nextSeekId:%d", mSeeks.currentId(), mSeeks.waitingId());
            AVCtlPack0 newer(pack::kNewerSeek);
            mNodes.write(node::kFormater, newer);
            break;
        }
        case SeekQueue::kRun:
            // Set only when a seek really runs, so dropped requests leave the time of the last one
            // that did.
            mSeekStartTime = av_gettime_wallclock_ms();
            seekNodes(request.timeMs, request.atLoopEnd, request.flag);
            break;
    }
}

void QxPlayer::handleSeekCompleted(int32_t flag) {
    // While another seek waits, the host is not told of this one; the notice comes when the last
    // in the row is done. The next was aimed before it was queued and is not aimed again.
    if (const std::optional<Seek> next = mSeeks.complete()) {
        AV_LOGI(this, "not notify when will next seek");
        seek(*next);
        return;
    }
    // Packs two values into one: bit 16 says whether the flag was set, and the lower 16 bits hold
    // the id. Flag 1 with id 5 gives 65541. Ids above 65535 lose their upper bits, so a receiver
    // can compare the lower 16 only.
    AVPlayerWraper::handleSeekCompleted((flag != 0) << 16 | (mSeeks.currentId() & 0xFFFF));
    AV_LOGI(this, "seek complete");
}

std::string QxPlayer::seekTimingText() const {
    int64_t renderedTime = mNodes.getInt64(node::kVideoOutlet, key::kSeekRenderedTime);
    // When the video outlet has no time to give, as when only sound plays, the audio outlet's
    // counts.
    if (renderedTime <= 0) renderedTime = mNodes.getInt64(node::kAudioOutlet, key::kSeekRenderedTime);
    const std::pair<const char*, int64_t> items[] = {
        {"s_looper_t=", mSeekRequestTime},
        {"s_operate_t=", mSeekStartTime},
        {"s_exe_begin_t=", mNodes.getInt64(node::kFormater, key::kSeekBegunTime)},
        {"s_avformat_seek_t=", mNodes.getInt64(node::kFormater, key::kSeekInputDoneTime)},
        {"s_c_complete_t=", mNodes.getInt64(node::kFormater, key::kSeekCompletedTime)},
        {"s_re_f_packet_t=", mNodes.getInt64(node::kFormater, key::kSeekFirstPacketTime)},
        {"s_de_f_audiopacket_t=", mNodes.getInt64(node::kAudioDecoder, key::kSeekFirstAudioPacketTime)},
        {"s_de_f_audioframe_t=", mNodes.getInt64(node::kAudioDecoder, key::kSeekFirstAudioFrameTime)},
        {"s_render_f_t=", renderedTime},
    };
    std::string text;
    // Gives one line of label and time, each pair closed by a semicolon, such as
    // "s_looper_t=1000;s_operate_t=1020;" and so on in the order above.
    for (const auto& [label, time] : items) text += label + std::to_string(time) + ";";
    return text;
}

int64_t QxPlayer::getCurrentPosition_l() {
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    int64_t positionMs = basePlayer ? basePlayer->getCurrentPosition() : 0;
    // With this option the position is not reported below the clock's anchor: if the base player
    // says 9800 and the anchor is 10000, the host reads 10000.
    if (basePlayer && configInt(option::kInaccurateRateSeek)) {
        const auto clock = mPanel->ref<AVClock>(key::kPlayerClock);
        if (clock && clock->isSet()) positionMs = std::max(positionMs, clock->anchorPts());
    }
    if (configInt(option::kTracePosition)) AV_LOGI(this, "position:%ld", positionMs);
    // Zero is taken as "not begun", so that the host sees the position where play is going to
    // start. The last line turns a negative one into 0.
    if (positionMs == 0) positionMs = mPanel->intField(option::kStartPosition);
    return std::max<int64_t>(positionMs, 0);
}

void QxPlayer::setLooping_l(bool loop) {
    // Nothing is posted: aim and restart read the flag when they need it. The exchange gives the
    // old value, so only a change is logged.
    if (mLooping.exchange(loop) != loop) AV_LOGI(this, "loop:%d", loop);
}

void QxPlayer::setVolume_l(float left, float right) {
    AV_TRACE_ENTRY("left:%f,right:%f", left, right);
    // Refused before anything is stored, so the former volume stays in force.
    if (!std::isfinite(left) || !std::isfinite(right)) return;
    // Below 0 the panel's value would mean "not set", which plays at full volume.
    left = std::max(left, 0.0f);
    right = std::max(right, 0.0f);
    // Stored before the post, because applyVolume reads the panel when its turn comes. After
    // several quick changes, each queued operation applies the newest pair.
    mPanel->setFloatField(key::kLeftVolume, left);
    mPanel->setFloatField(key::kRightVolume, right);
    PlayerRegistry::instance().setVolume(mRegistryId, left, right);
    mLoop.post(Operation::kSetVolume);
}

void QxPlayer::applyVolume() {
    const Strong<AVNode> outlet = mNodes.find(node::kAudioOutlet);
    // Without an outlet there is nothing to set and no notice goes out, but the panel keeps both
    // values.
    if (!outlet) return;
    // The cast is unchecked: whatever node is found under kAudioOutlet has to be an AudioOutlet.
    static_cast<AudioOutlet&>(*outlet).setVolume(mPanel->floatField(key::kLeftVolume),
                                                 mPanel->floatField(key::kRightVolume));
    notify(notice::kVolumeChanged);
}

void QxPlayer::setIsMute_l(bool mute) {
    // The panel holds the mute as 0 or 1, so an unchanged wish ends here without reaching the
    // registry or the node.
    if (mPanel->intField(key::kMute) == mute) return;
    AV_TRACE_ENTRY("isMute:%d", mute);
    mPanel->setIntField(key::kMute, mute);
    PlayerRegistry::instance().setMuted(mRegistryId, mute);
    mNodes.setInt(node::kAudioOutlet, key::kMute, mute);
}

void QxPlayer::setRadioMode_l(bool radioOnly) {
    if (mPanel->intField(key::kRadioModeWanted) == radioOnly) return;
    AV_TRACE_ENTRY("radioOnly:%d", radioOnly);
    mPanel->setIntField(key::kRadioModeWanted, radioOnly);
    // kRadioModeWanted already holds the new wish, so a repeated call returns above even if the
    // loop has not yet run this one.
    handOver(Operation::kSetRadioMode, configInt(option::kPostRadioMode) > 0, radioOnly);
}

void QxPlayer::setRadioMode(int32_t value) {
    AV_TRACE_ENTRY("value:%d", value);
    // The holder gets the mode as it reads now, before the nodes receive the new one.
    sendHolderEvent(AVPlayerHolder::kRadioMode, getIntValue(key::kRadioMode, 0));
    mNodes.setInt(node::kSubtitleSource, key::kRadioMode, value);
    mNodes.setInt(node::kVideoOutlet, key::kRadioMode, value);
    AVCtlPack1 mode(pack::kRadioMode, key::kRadioMode, value);
    mNodes.write(node::kFormater, mode);
    mNodes.write(node::kBasePlayer, mode);
}

// The host asks with key::kSpeed, the base player with key::kCatchUpPlaySpeed.
int QxPlayer::setPlaySpeed(uint32_t key, float speed) {
    AV_TRACE("speed:%f, key:%d, mState:%d", speed, key, getState());
    const float maxSpeed = mPanel->intField(key::kHighSpeedRange) ? kMaxHighSpeed : kMaxSpeed;
    // NaN needs its own test, since both comparisons are false for it; infinity fails against the
    // maximum.
    if (std::isnan(speed) || speed < kMinSpeed || speed > maxSpeed) {
        AV_LOGW(this, "invalid speed value: %f", speed);
        return -1;
    }
    const bool isUsers = key == key::kSpeed;
    // Zero here still means success: the speed was the same already, or the holder's listener
    // chose another. A catch-up speed skips this step and leaves mUserSpeed as the host set it.
    if (isUsers && !takeUserSpeed(speed)) return 0;
    if (configInt(option::kNotifySpeedChange)) {
        AV_LOGI(this, "notify changed real speed: %f, user speed:%f", speed, mUserSpeed.load());
        // The message carries an integer, so the speed travels in thousandths: 1.25 becomes 1250.
        mLoop.postMessage(MessageKind::kSpeedChange, notice::kSpeedChanged, std::lround(speed * 1000));
    }
    mPanel->setFloatField(key::kSpeed, speed);

    if (isUsers && speed != 1 && configInt(option::kAddAudioGraphForSpeed) && !mForbidsGraphEditing) {
        AV_LOGI(this, "build ppl: optimize AudioGraph dynamic editing speed change");
        // Unless kKeepEditingAudioGraph is set, the graph is added once and then stays: the flag
        // keeps later speeds from adding it again and makes dynamicAudioGraphEditing refuse to
        // remove it. Setting it ahead of the call below does no harm, as it only blocks removal.
        mForbidsGraphEditing = !configInt(option::kKeepEditingAudioGraph);
        if (mForbidsGraphEditing) AV_LOGI(this, "build ppl: disable AudioGraph dynamic editing");
        dynamicAudioGraphEditing(false);
    }
    AVFloat1Pack change(pack::kSpeed, key::kSpeed, speed);
    mNodes.writeToAll(change, {node::kFormater});
    return 0;
}

// False when there is nothing left to do.
bool QxPlayer::takeUserSpeed(float speed) {
    // mUserSpeed begins at 0, below the least valid speed, so the first one set never counts as
    // the same.
    if (configInt(option::kIgnoreSameSpeed) && std::abs(speed - mUserSpeed) <= kSameSpeed) {
        AV_LOGI(this, "Same speed, from %f to : %f", mUserSpeed.load(), speed);
        return false;
    }
    mUserSpeed = speed;
    AVPlayerHolder* holder = mPanel->holder();
    if (!holder) return true;
    holder->setSpeed(speed);
    if (!configInt(option::kHolderMayChangeSpeed)) return true;
    // The holder's listener may set a speed of its own instead.
    const float before = mPanel->floatField(key::kSpeed);
    holder->sendEvent(AVPlayerHolder::kSpeed, 0, 0, &speed);
    // A speed in the panel that moved during the event was set by the listener. If it was 1, the
    // host asked for 2 and the listener set 1.5, this returns false, and setPlaySpeed stops before
    // it writes 2 over the 1.5.
    return std::abs(mPanel->floatField(key::kSpeed) - before) <= kSameSpeed;
}

void QxPlayer::dynamicAudioGraphEditing(bool remove) {
    if (remove && mForbidsGraphEditing) {
        AV_LOGI(this, "build ppl: forbid audio graph dynamic editing");
        return;
    }
    const Operation edit = remove ? Operation::kRemoveNode : Operation::kAddNode;
    // A queued edit keeps its place behind the operations already waiting; an urgent one goes
    // ahead of them.
    if (configInt(option::kQueueAudioGraphEdits)) {
        mLoop.post(edit, node::kAudioGraph);
    } else {
        mLoop.postUrgent(edit, node::kAudioGraph);
    }
}

// Being started is not enough: at least one of picture and sound must have begun to render.
bool QxPlayer::isRendering() {
    const bool hasStarted = mRenderStarted[kVideo] || mRenderStarted[kAudio];
    if (getState() == kStarted && hasStarted) return true;
    AV_LOGI(this,
            "build ppl: player isn't running: %d or !mPlayer or player rendering hasn't started yet: %d",
            getState(), hasStarted);
    return false;
}

void QxPlayer::applyThreadPriority(int32_t packed) {
    AVCtlPack1 priority(pack::kThreadPriority, option::kThreadPriority, packed);
    mNodes.writeToAll(priority, {node::kSubtitleSource});
    if (configInt(option::kLooperThreadPriority)) mLoop.looper().setThreadPriority(packed);
}

void QxPlayer::setTrait(int32_t type, plinthkit::RefPtr<TraitObject> trait) {
    // Stored first, since the nodes below receive only a flag that something changed, not the
    // trait itself. Other types are stored without telling a node.
    mPanel->traits().setTrait(type, std::move(trait));
    switch (type) {
        case nimbrel::qxplayer::kRenderTrait:
            mNodes.setInt(node::kVideoOutlet, key::kRenderTraitChanged, 1);
            break;
        case nimbrel::qxplayer::kVideoTrait:
            mNodes.setInt(node::kVideoOutlet, key::kVideoTraitChanged, 1);
            break;
        case nimbrel::qxplayer::kAudioProxyTrait:
            mNodes.setInt(node::kAudioGraph, key::kRebindAudioProcessor, 1);
            break;
    }
}

void QxPlayer::setVideoWindow2(const AVWindow::Ref& window, bool append, int32_t timeoutMs) {
    // Here the binding happens on the caller's thread, and neither the loop nor the timeout plays
    // a part.
    if (configInt(option::kOutletFetchesWindow)) return bindWindow(window, append);
    auto* payload = new WindowBuffer(window);
    // A negative timeout means that the caller does not wait; otherwise send waits for the loop
    // for up to timeoutMs.
    const bool isPosted = timeoutMs < 0 || mPanel->intField(option::kSetWindowAsync);
    const int32_t result = isPosted ? mLoop.post(Operation::kSetWindow, 0, payload)
                                    : mLoop.send(Operation::kSetWindow, 0, payload, timeoutMs);
    if (result != 0) AV_LOGW(this, "end message is drop");
}

void QxPlayer::bindWindow(const AVWindow::Ref& window, bool append) {
    // An added window leaves the view size of the first one alone. Replacing with no window sets
    // it to 0 by 0.
    if (!append) {
        mPanel->setIntField(key::kViewWidth, window ? window->getViewWidth() : 0);
        mPanel->setIntField(key::kViewHeight, window ? window->getViewHeight() : 0);
    }
    if (mWindows.bind(window, append)) settingVideoWindow();
}

int32_t QxPlayer::settingVideoWindow() {
    mNodes.setInt(node::kVideoOutlet, key::kWindowChanged, -1);
    return 0;
}

int QxPlayer::setSubtitlePath(std::string_view path) {
    if (path.empty()) {
        logPlayerError(*mPanel, "set subtitle url error.path len is zore.");
        return -1;
    }
    AV_TRACE_ENTRY("pathLen:%zu", path.size());
    mPanel->setText(key::kSubtitlePath, path);
    // The message carries no path: settingSubtitle takes it from the panel. A path set too early
    // is not lost, because prepared() looks for one as well.
    mLoop.postToBasePlayer(MessageKind::kSubInfo, node::kPlayer);
    return 0;
}

int QxPlayer::setAddtionSubtitleInfo(std::string_view text) {
    // An additional subtitle needs a source that exists already; this method does not create one.
    if (!mNodes.has(node::kSubtitleSource)) return -1;
    if (text.empty()) {
        AV_LOGI(this, "subtitle: set addtion subtitle info lenth is 0");
        return -1;
    }
    AV_TRACE_ENTRY("pathLen:%zu", text.size());
    return mLoop.post(Operation::kAddSubtitle, 0, makeTextBuffer(text));
}

void QxPlayer::switchSubtitle(int32_t id) {
    AV_TRACE("subId:%d", id);
    AVCtlPack1 request(pack::kSwitchStream, key::kSwitchStreamType, id);
    if (id != -1) mNodes.write(node::kSubtitleSource, request);
}

// Waits until the player is prepared: the source follows the clock.
int32_t QxPlayer::settingSubtitle() {
    const std::string path = mPanel->text(key::kSubtitlePath);
    // Being too early is no failure, hence 0; prepared() calls again once the state allows it.
    if (path.empty() || (getState() != kPrepared && getState() != kStarted)) return 0;
    AV_TRACE(nullptr);
    Strong<AVNode> source = mNodes.find(node::kSubtitleSource);
    if (!source) {
        source = mBuilder.createSubtitleSource();
        if (!source) return -1;
        // setFloatValue takes a pointer and a size, so it also carries plain bytes such as this
        // path. Path, switch and id must all be set before open.
        source->setFloatValue(key::kSubtitlePath, path.data(), path.size());
        for (const uint32_t key : {key::kSubtitleEnabled, key::kSubtitleId})
            source->setIntValue(key, mPanel->intField(key));
        if (const int32_t result = source->open(); result != 0) return result;
    }
    return source->start();
}

int QxPlayer::setMediaId(std::string_view id) {
    if (id.empty()) return -1;
    if (!mPanel->holder()) mPanel->setHolder(std::make_unique<AVPlayerHolder>(*this, *mPanel));
    AVPlayerHolder& holder = *mPanel->holder();
    holder.setMediaId(id, configInt(option::kKeepHolderForSameMediaId) != 0);
    // A speed chosen before there was a holder could not be passed on by takeUserSpeed, so it is
    // handed over now. An unset speed of 0 and the normal 1 need no mention.
    if (const float speed = mPanel->floatField(key::kSpeed); speed > 0 && speed != 1) holder.setSpeed(speed);
    AV_LOGI(this, "AVPlayerHolder:%p,value:%.*s", &holder, static_cast<int>(id.size()), id.data());
    return 0;
}

}  // namespace com::zq::qxm::player
