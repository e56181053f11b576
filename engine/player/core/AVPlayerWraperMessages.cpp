// What the player makes of its nodes' messages.
#include <algorithm>

#include "engine/player/AVBasePlayer.h"
#include "engine/player/AVOutlet.h"
#include "engine/player/TextValues.h"
#include "engine/player/core/AVPlayerWraper.h"
#include "runtime/engine/AVCtlPack.h"
#include "runtime/engine/NoticeText.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_player_wraper";

// Messages that are nothing but a notification.
enum Carries { kNothing, kParameter };
// The notification is fixed by the message's kind, and the message's own code is ignored. Its
// parameter goes along only in rows marked kParameter; for the others the host gets 0.
constexpr struct PlainNotice {
    int32_t kind;
    int32_t notice;
    Carries carries = kNothing;
} kPlainNotices[] = {
    {MessageKind::kParameterChanged, notice::kParameterChanged, kParameter},
    {MessageKind::kPreloadDone, notice::kPreloadDone},
    {MessageKind::kBroadcastRequest, notice::kPreloadDone},
    {MessageKind::kSilenceDetected, notice::kSilenceDetected},
    {MessageKind::kRenderLiveStart, notice::kLiveVideoRenderStart},
    {MessageKind::kSecondFrame, notice::kSecondFrame},
    {MessageKind::kFirstFrameAfterSurfaceChanged, notice::kFirstFrameAfterSurfaceChanged},
    {MessageKind::kFirstFrameAfterSwitch, notice::kFirstFrameAfterSwitch},
    {MessageKind::kBufferLevel, notice::kBufferLevel, kParameter},
    {MessageKind::kPositionUpdate, notice::kPositionUpdate, kParameter},
};

// Messages whose code is the notification.
constexpr int32_t kPassedKinds[] = {
    MessageKind::kBufferingStart, MessageKind::kBufferingEnd, MessageKind::kPaused,
    MessageKind::kStreamChanged,  MessageKind::kDeviceOpened, MessageKind::kBitrateChanged,
    MessageKind::kSpeedChange,    MessageKind::kRenderStall,  MessageKind::kMaskInfo,
    MessageKind::kDemuxerStall,   MessageKind::kDecoderStall, MessageKind::kPtsBack,
    MessageKind::kSyncTrace,      MessageKind::kHostNotice,   MessageKind::kHostNotice2,
};

// In the low 16 bits of an end's parameter: the play is over whatever the other outlet does.
constexpr int32_t kForcedEnd = 6;

}  // namespace

// Sorts a message by its kind. Those in kPassedKinds go on with their own code and parameter,
// those in kPlainNotices become the notification of their row, and the switch has the ones that
// need work first. A kind found in none of the three is dropped.
void AVPlayerWraper::handleMessage(AVMessage& message) {
    const auto pass = [&] { notify(message.code, message.parameter); };
    if (std::ranges::count(kPassedKinds, message.what) > 0) return pass();
    if (const auto* plain = std::ranges::find(kPlainNotices, message.what, &PlainNotice::kind);
        plain != std::end(kPlainNotices)) {
        return notify(plain->notice, plain->carries == kParameter ? message.parameter : 0);
    }

    switch (message.what) {
        case MessageKind::kEofStream:
            return handlePlayEnd(message);
        case MessageKind::kLoopEnd:
            return handleLoopEnd(message);
        case MessageKind::kRenderStart:
            return handleRenderStart();
        case MessageKind::kAudioRenderStart:
            return handleAudioRenderStart();
        case MessageKind::kLiveStart:
            if (keyStream(message.parameter) != kVideo) return;
            mLiveStarted = true;
            // Sound and live picture may start in either order, and the render start is due once
            // both have. Whichever comes second triggers it, so handleAudioRenderStart makes the
            // same check the other way round.
            if (mRenderStarted[kAudio]) handleRenderStart();
            return;
        case MessageKind::kBufferSeekComplete:
            return handleSeekCompleted(message.code);
        case MessageKind::kRenderSeekComplete:
            AV_LOGI(this, "render seek complete code:%d,parameter:%d", message.code, message.parameter);
            setHolderState(AVPlayerHolder::kPlaying);
            return pass();
        case MessageKind::kHurryTime:
            return seekNodes(INT32_MAX);
        case MessageKind::kVideoSizeChange:
            return handleVideoSizeChanged(message);
        case MessageKind::kOpenDeviceFail:
            return handleOpenDeviceFail(message.parameter);
        case MessageKind::kError:
            return settingPlayerFail(message.code, message.parameter);
        case MessageKind::kNotify:
        case MessageKind::kQueuedNotify:
            return handleNotify(message);
        case MessageKind::kSeiNeedToNotify:
            // The player looks at the raw payload itself before the host gets it as text.
            if (message.payload) handleExternInfo(message.payload, {});
            return forwardPayload(message);
        case MessageKind::kPreBuffering:
            saveBuffersContext();
            return pass();
        case MessageKind::kDecoderBufferingStart:
        case MessageKind::kDecoderBufferingEnd:
            handleDecoderBuffering(message);
            return pass();
        case MessageKind::kFirstAVSyncFrame:
            return notifyFirstAVSync();
    }
}

void AVPlayerWraper::handleNotify(AVMessage& message) {
    if (notice::carriesText(message.code)) return forwardPayload(message);
    // The contexts are stored in the panel before the notification goes out, so that a host that
    // reacts to it finds them there. Parameter 0 asks for the nodes' errors as well as the buffer
    // levels.
    if (message.code == notice::kRenderStallContext) {
        saveBuffersContext();
        if (message.parameter == 0) buildErrorContext();
    }
    notify(message.code, message.parameter);
}

void AVPlayerWraper::forwardPayload(const AVMessage& message) {
    // A notification that should carry a text is dropped when it has none.
    if (!message.payload || !message.payload->data() || message.payload->size() == 0) return;
    // The view from textOf need not be terminated, but notify takes a C string. The temporary copy
    // adds the terminator and lasts until the call returns.
    notify(message.code, message.parameter, std::string(textOf(*message.payload)).c_str());
}

// Without a video device the play fails in any case. Without an audio device it fails only if the
// option asks for that; otherwise nothing is reported here.
void AVPlayerWraper::handleOpenDeviceFail(int32_t stream) {
    if (stream == kVideo) {
        AV_LOGW(this, "open video device fail");
        settingPlayerFail(error::kOpenDeviceFailed, failure::kStop);
    } else if (stream == kAudio && configInt(option::kFailWithoutAudioDevice)) {
        AV_LOGW(this, "open audio device fail");
        settingPlayerFail(error::kOpenDeviceFailed, failure::kClose);
    }
}

void AVPlayerWraper::handleVideoSizeChanged(const AVMessage& message) {
    // The width is in the low 16 bits and the height in the high ones: 0x04380780 is 1920 by 1080.
    // Unsigned, so that a height above 32767 isn't shifted down as a negative number.
    const auto size = static_cast<uint32_t>(message.parameter);
    for (const int32_t id : {node::kBasePlayer, node::kFormater}) {
        mNodes.setInt(id, key::kDisplayWidth, size & 0xFFFF);
        mNodes.setInt(id, key::kDisplayHeight, size >> 16);
    }
    notify(message.code, message.parameter);
}

void AVPlayerWraper::handleRenderStart() {
    AV_LOGI(this, "render start");
    mRenderStarted[kVideo] = true;
    sendHolderEvent(AVPlayerHolder::kRenderStart);
    notify(notice::kVideoRenderStart);
}

void AVPlayerWraper::handleAudioRenderStart() {
    mRenderStarted[kAudio] = true;
    // In these cases the holder takes the start of the sound for the render start; otherwise it
    // waits for handleRenderStart.
    if (getIntValue(key::kHasTrack, 0) == 0 || getIntValue(key::kRadioMode, 0) != 0) {
        sendHolderEvent(AVPlayerHolder::kRenderStart);
    }
    notify(notice::kAudioRenderStart);
    if (mLiveStarted) handleRenderStart();
}

void AVPlayerWraper::handleDecoderBuffering(const AVMessage& message) {
    const bool begins = message.what == MessageKind::kDecoderBufferingStart;
    // Taken before the decoder is told, so that the levels show what led to the buffering.
    if (begins) saveBuffersContext();
    AVCtlPack0 state(begins ? pack::kDecoderBufferingStart : pack::kDecoderBufferingEnd);
    mNodes.write(node::kVideoDecoder, state);
    sendHolderEvent(begins ? AVPlayerHolder::kDecoderBufferingStart : AVPlayerHolder::kDecoderBufferingEnd);
}

void AVPlayerWraper::notifyFirstAVSync() {
    sendHolderEvent(AVPlayerHolder::kFirstAVSync);
    notify(notice::kFirstAVSyncFrame);
    AVCtlPack0 inSync(pack::kFirstAVSync);
    mNodes.write(node::kFormater, inSync);
    mNodes.write(node::kVideoDecoder, inSync);
}

// Decides whether the end of one outlet is the end of the play. The parameter packs how it ended
// together with the stream. As long as isPlayEnd denies it, an end is merely noted, and the other
// outlet's end comes through here later.
void AVPlayerWraper::handlePlayEnd(const AVMessage& message) {
    const int32_t how = keyId(message.parameter), stream = keyStream(message.parameter);
    AV_TRACE("code:%d,para:%d,loop:%d,stream:%d", message.code, how, mLooping.load(), stream);
    if (mEndHandled || getState() == kStopped) return;
    if (message.code == AVOutlet::kEndOfLoop) return handleOneStreamEnd(stream);

    const bool isClean = message.code == AVOutlet::kEndOfPlay;
    // Kept for the other stream. If the sound ends with code 12 while pictures are still coming,
    // this returns below; when the pictures then end cleanly, mEndError is still 12 and the play
    // fails instead of completing.
    if (!isClean) mEndError = message.code;
    // A forced end skips the question whether the other outlet is done, but only if it is clean.
    if (!(isClean && how == kForcedEnd) && !isPlayEnd()) return;
    // Has to come before completePlay, whose restart clears it for the next round. Set afterwards,
    // it would make that round's end go unnoticed.
    mEndHandled = true;
    if (mEndError == 0) {
        trace.append("play completed");
        // A round is counted only while looping, because countLoop isn't called otherwise. This
        // way of looping stops the player and starts it anew, while handleLoopEnd seeks back.
        completePlay(mLooping && countLoop(), true);
    } else {
        trace.append("format read error. eof of stream");
        settingPlayerFail(mEndError, failure::kStop);
    }
}

void AVPlayerWraper::handleOneStreamEnd(int32_t stream) {
    const int32_t playerType = mPanel->intField(option::kVodPlayer);
    // With player type 1 the end of the video decides. The end of the sound does so only where
    // there is no video outlet or in radio mode. With type 0 the first end of either stream is
    // enough, provided that the option is set.
    const bool isLastOfVod = playerType == 1 && (stream == kVideo || !mNodes.has(node::kVideoOutlet) ||
                                                 getIntValue(key::kRadioMode, 0) != 0);
    const bool endsLiveAtOnce = playerType == 0 && mPanel->intField(option::kNotifyCompletedImmediately);
    if (!isLastOfVod && !endsLiveAtOnce) return;
    // While looping, the nodes run on and no start follows that would clear the mark, so it stays
    // unset for the ends of later rounds.
    mEndHandled = !mLooping;
    completePlay(mLooping, !mLooping);
}

// The host gets loopsOn as the code of kPlayCompleted: 1 if another round follows, else 0. As stop
// sends kPlayerStopped, the option decides which of the two notifications comes first.
void AVPlayerWraper::completePlay(bool loopsOn, bool stops) {
    const bool notifiesFirst = configInt(option::kCompleteBeforeStop) != 0;
    if (notifiesFirst) notify(notice::kPlayCompleted, loopsOn);
    if (stops) stop();
    if (stops && loopsOn) start();
    if (!mLooping) setHolderState(AVPlayerHolder::kCompleted);
    if (!notifiesFirst) notify(notice::kPlayCompleted, loopsOn);
}

void AVPlayerWraper::handleLoopEnd(const AVMessage& message) {
    // The sound decides where there is any.
    if (!mLooping || (mNodes.has(node::kAudioOutlet) && message.parameter != kAudio)) return;
    // With sound, the check above lets just one of the two streams through. If both got here, each
    // round would be counted twice.
    const bool again = countLoop();
    if (configInt(option::kNotifyLoopEnd) == 1) notify(notice::kLoopEnd, again);
    if (again) {
        // The nodes keep running from round to round; a seek to the loop's start is all that is
        // needed.
        seekNodes(mPanel->intField(option::kLoopStartMs));
    } else {
        stop();
    }
}

// Whether another round follows.
bool AVPlayerWraper::countLoop() {
    // The option counts all rounds, the first included, and 0 or less means no limit. With 3, the
    // ends of rounds one and two give 1 < 3 and 2 < 3, so play goes on; the third gives 3 < 3 and
    // ends it. The count lasts until reset.
    const int32_t loopCount = mPanel->intField(option::kLoopCount);
    ++mLoopedCount;
    AV_LOGI(this, "loopCount:%d loopedCount:%d", loopCount, mLoopedCount);
    return loopCount <= 0 || mLoopedCount < loopCount;
}

void AVPlayerWraper::saveBuffersContext() {
    static constexpr struct {
        const char* label;
        int32_t node;
        uint32_t key;
    } kLevels[] = {
        {"fvl:", node::kFormater, key::kCachedVideoMs},
        {"fal:", node::kFormater, key::kCachedAudioMs},
        {"dvl:", node::kVideoDecoder, key::kDecodedVideoMs},
        {"dal:", node::kAudioDecoder, key::kDecodedAudioMs},
        {"bvl:", node::kBasePlayer, key::kQueuedVideoMs},
        {"bal:", node::kBasePlayer, key::kQueuedAudioMs},
        {"fvlim:", node::kFormater, key::kCachedVideoMs},
        {"falim:", node::kFormater, key::kCachedAudioMs},
    };
    // Label, value and semicolon for each level in the table's order, for example
    // "fvl:1200;fal:900;" at the beginning.
    std::string text;
    for (const auto& level : kLevels)
        text += level.label + std::to_string(mNodes.getInt64(level.node, level.key)) + ";";
    mPanel->setText(key::kBuffersContext, text);
    AV_LOGI(this, "saveBuffersContext:%s", text.c_str());
}

void AVPlayerWraper::buildErrorContext() {
    static constexpr struct {
        const char *label, *detailLabel;
        int32_t node;
        uint32_t key;  // the next one has the detail
    } kErrors[] = {
        {"vfe=", "vfse=", node::kFormater, key::kFormaterError},
        {"vce=", "vcse=", node::kVideoDecoder, key::kVideoCodecError},
        {"vde=", "vdse=", node::kVideoDecoder, key::kVideoDecoderError},
        {"vre=", "vrse=", node::kVideoOutlet, key::kVideoRenderError},
        {"voe=", "vose=", node::kVideoOutlet, key::kVideoOutletError},
    };
    std::string text;
    for (const auto& error : kErrors) {
        const int32_t code = mNodes.getInt(error.node, error.key, 0);
        // Zero or less means that there is no error, and the node's pair is left out.
        if (code <= 0) continue;
        text += error.label + std::to_string(code) + ";";
        // The detail is read from the key after the error's own, so the two must stay neighbours.
        // Codec error 3 with detail 12 gives "vce=3;vcse=12;".
        text += error.detailLabel + std::to_string(mNodes.getInt(error.node, error.key + 1, 0)) + ";";
    }
    // Set even when no node has an error, so that the text of an earlier stall is replaced.
    mPanel->setText(key::kErrorContext, text);
}

}  // namespace com::zq::qxm::player
