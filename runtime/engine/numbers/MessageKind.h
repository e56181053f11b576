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
    kParameterChanged = 22,
    kStreamChanged = 24,  // passed on as the notice in its code
    kDeviceOpened = 25,
    kBitrateChanged = 26,  // passed on as the notice in its code
    kLoopEnd = 27,
    kSpeedChange = 28,
    kRenderStall = 30,
    kAudioRenderStart = 31,
    kPreloadDone = 32,
    kSilenceDetected = 33,
    kMaskInfo = 34,
    kDemuxerStall = 35,
    kDecoderStall = 36,
    kPtsBack = 37,
    kSubInfo = 38,
    kSeiNeedToNotify = 39,
    kPreBuffering = 40,  // parameter: mask of streams
    kDecoderBufferingStart = 41,
    kDecoderBufferingEnd = 42,
    kAudioPausedItself = 43,
    kRenderLiveStart = 44,
    kSecondFrame = 46,
    kFirstFrameAfterSurfaceChanged = 47,
    kFirstAVSyncFrame = 48,
    kFirstFrameAfterSwitch = 49,
    kBufferLevel = 50,
    kPositionUpdate = 53,  // parameter: ms
    kLiveStart = 54,  // parameter bits 16 to 19: the stream
    kQueuedNotify = 55,  // as kNotify, but handled on the loop's thread
    kSyncTrace = 56,
    kReserved = 60,
    kBroadcastRequest = 61,
    kLoopBack = 500,  // an operation that the player posts to its own loop
    kExecTask = 600,  // payload: a task to run on the loop's thread
    kHostNotice = 1000,  // passed on as the notice in its code
    kHostNotice2 = 1001,  // passed on as the notice in its code
};
// clang-format on

}  // namespace com::zq::qxm::MessageKind
