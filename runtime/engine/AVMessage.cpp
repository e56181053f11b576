#include "runtime/engine/AVMessage.h"

namespace com::zq::qxm {

const char* AVMessage::kindName(int32_t what) {
    switch (what) {
        case 0: return "MsgIsInputerPrepared";
        case 1: return "MsgIsFormaterPrepared";
        case 2: return "MsgIsCodecPrepared";
        case 3: return "MsgIsOutPrepared";
        case 4: return "MsgIsOutletPrepared";
        case 5: return "MsgIsEnableStream";
        case 6: return "MsgIsEofStream";
        case 7: return "MsgIsRenderStart";
        case 8: return "MsgIsBufferSeekComplete";
        case 9: return "MsgIsRenderSeekComplete";
        case 10: return "MsgIsVideoSizeChange";
        case 11: return "MsgIsBufferingStart";
        case 12: return "MsgIsBufferingEnd";
        case 13: return "MsgIsOpenDeviceFail";
        case 14: return "MsgIsNotify";
        case 15: return "MsgIsPaused";
        case 16: return "MsgIsHurryTime";
        case 17: return "";
        case 18: return "MsgIsError";
        case 27: return "MsgIsLoopEnd";
        case 28: return "MsgIsSpeedChange";
        case 30: return "MsgIsRenderStall";
        case 31: return "MsgIsAudioRenderStart";
        case 33: return "MsgIsSilenceDetected";
        case 34: return "MsgIsMaskInfo";
        case 35: return "MsgIsDemuxerStall";
        case 36: return "MsgIsDecoderStall";
        case 37: return "MsgIsPtsBack";
        case 38: return "MsgIsSubInfo";
        case 39: return "MsgIsSeiNeedToNotify";
        case 44: return "MsgIsRenderLiveStart";
        case 46: return "MsgIsSecondFrame";
        case 47: return "MsgIsFirstFrameAfterSurfaceChanged";
        case 48: return "MsgIsFirstAVSyncFrame";
        case 500: return "MsgIsLoopBack";
        default: return "not find";
    }
}

}  // namespace com::zq::qxm
