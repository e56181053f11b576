/*
 * Turns the number of a message kind into a fixed name for the log. It is a single switch without
 * state, so any thread may call it, and the names are string literals that callers must not free.
 */
#include "runtime/engine/AVMessage.h"

#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm {

// Returns a pointer that is never null and stays valid for the whole run, so a log call can keep
// or print it without a copy.
const char* AVMessage::kindName(int32_t what) {
    // The switch is on a plain integer, not an enum type, so compilers don't warn about a kind
    // that has no case. A new kind needs its line here, or the log shows it as unknown.
    switch (what) {
        case MessageKind::kInputerPrepared: return "MsgIsInputerPrepared";
        case MessageKind::kFormaterPrepared: return "MsgIsFormaterPrepared";
        case MessageKind::kCodecPrepared: return "MsgIsCodecPrepared";
        case MessageKind::kOutPrepared: return "MsgIsOutPrepared";
        case MessageKind::kOutletPrepared: return "MsgIsOutletPrepared";
        case MessageKind::kEnableStream: return "MsgIsEnableStream";
        case MessageKind::kEofStream: return "MsgIsEofStream";
        case MessageKind::kRenderStart: return "MsgIsRenderStart";
        case MessageKind::kBufferSeekComplete: return "MsgIsBufferSeekComplete";
        case MessageKind::kRenderSeekComplete: return "MsgIsRenderSeekComplete";
        case MessageKind::kVideoSizeChange: return "MsgIsVideoSizeChange";
        case MessageKind::kBufferingStart: return "MsgIsBufferingStart";
        case MessageKind::kBufferingEnd: return "MsgIsBufferingEnd";
        case MessageKind::kOpenDeviceFail: return "MsgIsOpenDeviceFail";
        case MessageKind::kNotify: return "MsgIsNotify";
        case MessageKind::kPaused: return "MsgIsPaused";
        case MessageKind::kHurryTime: return "MsgIsHurryTime";
        case MessageKind::kUnnamed: return "";
        case MessageKind::kError: return "MsgIsError";
        case MessageKind::kLoopEnd: return "MsgIsLoopEnd";
        case MessageKind::kSpeedChange: return "MsgIsSpeedChange";
        case MessageKind::kRenderStall: return "MsgIsRenderStall";
        case MessageKind::kAudioRenderStart: return "MsgIsAudioRenderStart";
        case MessageKind::kSilenceDetected: return "MsgIsSilenceDetected";
        case MessageKind::kMaskInfo: return "MsgIsMaskInfo";
        case MessageKind::kDemuxerStall: return "MsgIsDemuxerStall";
        case MessageKind::kDecoderStall: return "MsgIsDecoderStall";
        case MessageKind::kPtsBack: return "MsgIsPtsBack";
        case MessageKind::kSubInfo: return "MsgIsSubInfo";
        case MessageKind::kSeiNeedToNotify: return "MsgIsSeiNeedToNotify";
        case MessageKind::kRenderLiveStart: return "MsgIsRenderLiveStart";
        case MessageKind::kSecondFrame: return "MsgIsSecondFrame";
        case MessageKind::kFirstFrameAfterSurfaceChanged: return "MsgIsFirstFrameAfterSurfaceChanged";
        case MessageKind::kFirstAVSyncFrame: return "MsgIsFirstAVSyncFrame";
        case MessageKind::kLoopBack: return "MsgIsLoopBack";
        // Numbers without a case end here, so a message with an unexpected kind can still be
        // logged.
        default: return "not find";
    }
}

}  // namespace com::zq::qxm
