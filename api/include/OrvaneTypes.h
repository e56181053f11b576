// The choices that a host makes and the states and errors that it is told of. The numbers are part of the
// interface.
#pragma once

#include <cstdint>

namespace tesselplayer::orvane {

enum OrvaneStatus : int32_t {
    OrvaneStatusIdle,         // no stream yet
    OrvaneStatusInitialized,  // an address has been chosen
    OrvaneStatusPreparing,    // the stream is being opened
    OrvaneStatusPrepared,     // it is open; the first frame is under way
    OrvaneStatusPlaying,
    OrvaneStatusPaused,
    OrvaneStatusStopped,    // by the host, or by the player for a moment, before it opens the stream again
    OrvaneStatusCompleted,  // not used: the end of a live stream is an error
    OrvaneStatusError,      // a retry may follow, unless the error was OrvaneErrorCodeGivenUp
};

enum OrvaneResolution : int32_t {
    OrvaneResolutionOrigin,  // as it was published
    OrvaneResolutionXUHD,
    OrvaneResolutionUHD,
    OrvaneResolutionFHD,
    OrvaneResolutionHD,
    OrvaneResolutionSD,
    OrvaneResolutionLD,
    OrvaneResolutionMD,
    OrvaneResolutionAO,  // audio only
};

enum OrvaneFormat : int32_t { OrvaneFormatFLV, OrvaneFormatHLS, OrvaneFormatVantel };

enum OrvaneProtocol : int32_t {
    OrvaneProtocolTCP,
    OrvaneProtocolQUIC,
    OrvaneProtocolTLS,
    OrvaneProtocolHTTP2,
};

// The two lines on which a stream may be offered.
enum OrvaneStreamType : int32_t { OrvaneStreamTypeMain, OrvaneStreamTypeBackup };

enum OrvaneResolutionSwitchMethod : int32_t {
    OrvaneResolutionSwitchMethodReplay,       // stop, then open the other resolution
    OrvaneResolutionSwitchMethodSmooth,       // without a gap; refused on this platform
    OrvaneResolutionSwitchMethodSmoothFirst,  // smooth if possible, else replay
};

enum OrvaneSupportResolutionSwitchError : int32_t {
    OrvaneSupportResolutionSwitchErrorNoError = 0,
    OrvaneSupportResolutionSwitchErrorInvalidRes = -1,
    OrvaneSupportResolutionSwitchErrorSameRes = -2,
    OrvaneSupportResolutionSwitchErrorStatusInvalid = -3,
    OrvaneSupportResolutionSwitchErrorResNotFound = -4,
    OrvaneSupportResolutionSwitchErrorFormatNotSupport = -5,  // also the answer to a smooth switch
    OrvaneSupportResolutionSwitchErrorConfigNotSupport = -6,
    OrvaneSupportResolutionSwitchErrorConflictWithPlayer = -7,
    OrvaneSupportResolutionSwitchErrorVvrixNotSupport = -8,  // VVC, which has failed to decode before
};

enum OrvaneErrorCode : int32_t {
    OrvaneErrorCodeNone = 0,
    OrvaneErrorCodeGeneral = -1,
    OrvaneErrorCodeInvalidArgument = -2,  // stream data that can't be used, or a switch that is refused
    OrvaneErrorCodeTooManyRetries = -3,   // only in OrvaneObserver::onRetryExhausted
    OrvaneErrorCodeSetUp = -100,          // no address that can be played, or the engine refused to start
    OrvaneErrorCodeStream = -101,         // the stream has ended, or there is none
    OrvaneErrorCodeGivenUp = -103,        // the retries have ended; play() starts anew
    OrvaneErrorCodeDNS = -200,
    OrvaneErrorCodeNetwork = -201,  // no network, or an HTTP status of 401 and above
    OrvaneErrorCodeDemux = -300,
    OrvaneErrorCodeDecode = -301,
    OrvaneErrorCodeRender = -302,
    OrvaneErrorCodeOther = -999,  // a broken connection, HTTP status 400, a redirect to nowhere...

    // Why the line was switched, in OrvaneObserver::onMainBackupSwitch. After an error it is ...General.
    OrvaneErrorCodeLineStalledOften = -100023,
    OrvaneErrorCodeLineStalledLong = -100024,
    OrvaneErrorCodeLineRetried = -100025,
    OrvaneErrorCodeLineWithdrawn = -200011,  // by Orvane::setPullControlMessageInfo
};

enum OrvanePixelFormat : int32_t {
    OrvanePixelFormatUnknown,
    OrvanePixelFormatI420,
    OrvanePixelFormatNV12,
    OrvanePixelFormatNV21,
    OrvanePixelFormatRGBA32,
    OrvanePixelFormatTexture,
};

enum OrvaneVideoBufferType : int32_t {
    OrvaneVideoBufferTypeUnknown,
    OrvaneVideoBufferTypePixelBuffer,
    OrvaneVideoBufferTypeSampleBuffer,
    OrvaneVideoBufferTypeNSData,
    OrvaneVideoBufferTypeByteBuffer,
    OrvaneVideoBufferTypeByteArray,
    OrvaneVideoBufferTypeTexture,
};

enum OrvaneAudioBufferType : int32_t {
    OrvaneAudioBufferTypeUnknown,
    OrvaneAudioBufferTypeByteArray,
    OrvaneAudioBufferTypeByteBuffer,
};

enum OrvaneVideoEffectType : int32_t {
    OrvaneVideoEffectTypeGaussianBlur = 1,
    OrvaneVideoEffectTypeLut,
    OrvaneVideoEffectTypeRoiSR,
    OrvaneVideoEffectTypeSdr2Hdr,
    OrvaneVideoEffectTypeSR,
    OrvaneVideoEffectTypeSharpen,
    OrvaneVideoEffectTypeAesBoost,
    OrvaneVideoEffectTypeNone,
    OrvaneVideoEffectTypePanorama,
};

enum OrvaneFillMode : int32_t { OrvaneFillModeAspectFit, OrvaneFillModeFullFill, OrvaneFillModeAspectFill };
enum OrvaneMirror : int32_t { OrvaneMirrorNone, OrvaneMirrorHorizontal, OrvaneMirrorVertical };
enum OrvaneRotation : int32_t { OrvaneRotation0, OrvaneRotation90, OrvaneRotation180, OrvaneRotation270 };

// Which of two areas Orvane::setVideoCropArea sets. The composer's area is applied first.
enum OrvaneCropType : int32_t { OrvaneCropTypeVideo, OrvaneCropTypeComposer };

enum OrvaneLogLevel : int32_t {
    OrvaneLogLevelVerbose,
    OrvaneLogLevelDebug,
    OrvaneLogLevelInfo,
    OrvaneLogLevelWarn,
    OrvaneLogLevelError,
    OrvaneLogLevelNone,
};

enum OrvaneABRPermissionResult : int32_t {
    OrvaneABRPermissionResultApproved,
    OrvaneABRPermissionResultRejectedForFixedResolution,
    OrvaneABRPermissionResultRejectedForFixedSuggestedResolutionInvalid,
};

enum OrvaneGlobalConfigType : int32_t {
    OrvaneGlobalConfigTypeSettings,
    OrvaneGlobalConfigTypeRemoteSettings,
};

}  // namespace tesselplayer::orvane
