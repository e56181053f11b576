// The notifications that the engine's listener receives as "what".
#pragma once

#include <cstdint>

namespace com::zq::qxm::notice {

// clang-format off
enum : int32_t {
    kError = 0,  // code: the error
    kPrepared = 2,  // code: the duration in ms
    kBufferingUpdate = 3,  // never sent
    kBufferingStart = 4,
    kBufferingEnd = 5,
    kVideoSizeChanged = 6,  // code: width + (height << 16)
    kVideoRenderStart = 7,
    kSeekComplete = 12,  // low 16 bits of the code: the seek's id
    kPlayCompleted = 13,  // code: 1 when it loops on
    kOutletsAcknowledged = 15,  // code: the value of key::kOutletCommand
    kParameterChanged = 17,
    kSei = 19,  // info: the text
    kPaused = 20,  // also before kBufferingStart, when it has run dry
    kStreamParameterChanged = 21,
    kDeviceOpened = 22,
    kSarChanged = 23,  // code: a sample's width + (height << 16); before the first picture if it isn't square
    kSpeedChanged = 24,  // code: speed x 1000
    kRenderSeekComplete = 25,
    kVideoBitrateChanged = 26,
    kAudioRenderStall = 27,  // code: ms
    kVideoRenderStall = 28,  // code: ms
    kAudioRenderStart = 29,
    kPreloadDone = 30,
    kSilenceDetected = 32,
    kStreamInfo = 33,  // with info
    kDemuxerVideoStall = 34,  // the gap, ms
    kDemuxerAudioStall = 35,  // the gap, ms
    kDecoderVideoStall = 36,  // the gap, ms
    kDecoderAudioStall = 37,  // the gap, ms
    kPosition = 38,  // ms
    kAudioPtsBack = 39,  // code: ms
    kMaskInfo = 40,  // with info
    kRtsPlayStop = 40,  // from the real-time transport; with info
    kRtcVideoDecodeStall = 41,  // code: ms
    kRtcAudioDecodeStall = 42,  // code: ms
    kSubtitleText = 43,  // with info
    kRtcEvent = 43,  // from the real-time transport; with info
    kSubtitleSwitched = 44,  // with info
    kUrgentError = 45,  // leaves the engine in any state
    kPreBuffering = 47,  // code: mask of streams
    kAVOutSyncStart = 51,  // code: pts
    kAVOutSyncEnd = 52,  // code: pts
    kRenderStallContext = 57,
    kTransportReport = 59,  // with info
    kTransportEvent = 63,  // with info
    kPlayerOpened = 64,
    kPausePointReached = 65,
    kLiveVideoRenderStart = 67,
    kFramesSkipped = 68,  // info: JSON
    kSecondFrame = 70,
    kFirstFrameAfterSurfaceChanged = 71,
    kFirstAVSyncFrame = 72,
    kFirstFrameAfterSwitch = 73,
    kMetaDataLoaded = 74,
    kSeekStart = 75,
    kPlayerReadyToPlay = 76,  // it goes on after a pause or stop
    kPlayerReset = 77,
    kBufferLevel = 78,
    kPlayerStopped = 79,
    kPlayerReleased = 80,  // reaches the listener as onReleased
    kVolumeChanged = 81,
    kPositionUpdate = 84,  // code: ms
    kAbrSwitchReport = 85,  // info: JSON
    kAbrDecision = 86,  // with info
    kLibrarySei = 87,  // with info
    kAudioMetric = 87,  // info: the result; code 1: measured after the effects
    kVideoRenderDeviceChanged = 88,
    kVoiceEvent = 89,
    kExternEvent = 90,  // with info
    kAudioDecodeErrors = 91,  // their number
    kPlayerStarted = 93,  // just before the first picture or sound
    kOutOfSyncAtOutlet = 94,
    kInSyncAtOutlet = 95,
    kFormaterAVDiffChanged = 96,
    kOutOfSyncAtGraph = 97,
    kInSyncAtGraph = 98,
    kDownloadStallMetric = 99,  // code: ms, as in the following
    kDemuxVideoStallMetric = 100,  // the gap, ms
    kDemuxAudioStallMetric = 101,  // the gap, ms
    kDecodeVideoStallMetric = 102,  // the gap, ms
    kDecodeAudioStallMetric = 103,  // the gap, ms
    kAudioBufferStallMetric = 104,
    kVideoBufferStallMetric = 105,
    kVideoSyncStallMetric = 106,
    kAudioEffectStallMetric = 107,  // ms
    kVideoEffectStallMetric = 108,
    kAudioRenderStallMetric = 109,  // ms
    kVideoRenderStallMetric = 110,
    kLoopEnd = 111,  // code: 1 when it loops on
    kCompletedWithError = 20000,  // code: the error
};
// clang-format on

}  // namespace com::zq::qxm::notice
