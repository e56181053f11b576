// The kinds of messages that nodes post to their player's loop.
#pragma once

#include <cstdint>

namespace com::zq::qxm::MessageKind {

// clang-format off
enum : int32_t {
    kInputerPrepared = 0,
    kFormaterPrepared = 1,
    kCodecPrepared = 2,
    kOutPrepared = 3,  // the audio graph
    kOutletPrepared = 4,
    kEnableStream = 5,
    kEofStream = 6,
    kRenderStart = 7,
    kBufferSeekComplete = 8,
    kRenderSeekComplete = 9,
    kVideoSizeChange = 10,
    kBufferingStart = 11,
    kBufferingEnd = 12,
    kOpenDeviceFail = 13,
    kNotify = 14,  // delivered at once, on the thread that posts it
    kPaused = 15,
    kHurryTime = 16,
    kUnnamed = 17,
    kError = 18,
    kHostSinkRefused = 20,
    kDeviceOpened = 25,
    kLoopEnd = 27,
    kSpeedChange = 28,
    kRenderStall = 30,
    kAudioRenderStart = 31,
    kSilenceDetected = 33,
    kMaskInfo = 34,
    kDemuxerStall = 35,
    kDecoderStall = 36,
    kPtsBack = 37,
    kSubInfo = 38,
    kSeiNeedToNotify = 39,
    kAudioPausedItself = 43,
    kRenderLiveStart = 44,
    kSecondFrame = 46,
    kFirstFrameAfterSurfaceChanged = 47,
    kFirstAVSyncFrame = 48,
    kSyncTrace = 56,
    kLoopBack = 500,  // an operation that the player posts to its own loop
};
// clang-format on

}  // namespace com::zq::qxm::MessageKind
