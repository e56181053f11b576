// How a host learns what its player does.
#pragma once

#include <cstdint>

#include "api/include/OrvaneError.h"
#include "api/include/OrvaneFrames.h"
#include "api/include/OrvaneStatistics.h"
#include "api/include/OrvaneTypes.h"
#include "platform/export.h"

namespace tesselplayer::orvane {

class Orvane;

// Override what you need. Notices come on the player's thread unless they say otherwise, and the player does
// nothing else meanwhile, so return soon. No lock is held: any operation of any player may be called from
// inside a notice. Arguments are valid during the call.
//
// The order of the operations is part of the interface. Those named onReserved... are never called.
class ORVANE_EXPORT OrvaneObserver {
public:
    virtual ~OrvaneObserver() = default;

    // Every failure, also one that a retry will cure. The retries end with OrvaneErrorCodeGivenUp; none
    // begins after OrvaneErrorCodeInvalidArgument, or after OrvaneErrorCodeSetUp without a sub code.
    virtual void onError(Orvane*, const OrvaneError&) {}
    // isFirstFrame is false after a retry or a switch, if the play has shown a picture before.
    virtual void onFirstVideoFrameRender(Orvane*, bool /*isFirstFrame*/) {}
    // Once for each opening of the stream, also where the play goes on in silence: without a sound device the
    // property "SarnexKeyGetHasAudioDevice" is 0.
    virtual void onFirstAudioFrameRender(Orvane*, bool /*isFirstFrame*/) {}

    // The player waits for data or reconnects: the time to show a spinner, as is the first opening, which is
    // no stall. Each start has one end: when playing goes on, after OrvaneErrorCodeGivenUp, or when the host
    // stops the player.
    virtual void onStallStart(Orvane*) {}
    virtual void onStallEnd(Orvane*) {}
    // Afterwards: for how long the picture stood still, or the sound was missing, less the host's pauses.
    virtual void onVideoRenderStall(Orvane*, int64_t /*stallTimeMs*/) {}
    virtual void onAudioRenderStall(Orvane*, int64_t /*stallTimeMs*/) {}

    // The outcome of Orvane::switchResolution; the error's code is 0 if it succeeded. A refusal comes on the
    // caller's thread. The reason is always 1: the host asked.
    virtual void onResolutionSwitch(Orvane*, const OrvaneResolution&, const OrvaneError&,
                                    const int32_t& /*reason*/) {}
    // At each opening of the stream and each change, after cropping.
    virtual void onVideoSizeChanged(Orvane*, int32_t /*width*/, int32_t /*height*/) {}

    // What the publisher put into the video. See OrvaneConfiguration::enableSei and enableBinarySei.
    virtual void onReceiveSeiMessage(Orvane*, const char* /*message*/) {}
    virtual void onReceiveBinarySeiMessage(Orvane*, const uint8_t* /*data*/, int32_t /*size*/) {}

    // The player moves to the given line; the error's code says why.
    virtual void onMainBackupSwitch(Orvane*, const OrvaneStreamType&, const OrvaneError&) {}
    // Each change, and the current status when the observer is set.
    virtual void onPlayerStatusUpdate(Orvane*, const OrvaneStatus&) {}
    virtual void onStatistics(Orvane*, const OrvaneStatistics&) {}
    virtual void onReservedA(Orvane*, int64_t) {}

    // On the video thread, when the picture is due; the player is null. What gets late meanwhile is left out.
    // See Orvane::enableVideoFrameObserver.
    virtual void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame&) {}
    // These and the two device notices: see Orvane::enableAudioFrameObserver.
    virtual void onRenderAudioFrame(Orvane*, const OrvaneAudioFrame&) {}
    virtual void onReservedB(Orvane*, int64_t) {}
    // sampleFormat: 0 to 4 are unsigned 8 bits, 16 bits, 32 bits, float and double; 5 to 9 the same, planar.
    virtual void onAudioDeviceOpen(Orvane*, int32_t /*sampleRate*/, int32_t /*channels*/,
                                   int32_t /*sampleFormat*/, int64_t /*deviceValue*/) {}
    virtual void onAudioDeviceClose(Orvane*) {}  // not after a stop
    virtual void onReservedC(Orvane*) {}

    // A quality event as JSON text of many lines. Any thread.
    virtual void onMonitorLog(Orvane*, const char* /*content*/, const char* /*type*/) {}
    // The player moves to another resolution by itself, after stalls or a decoder's failure.
    virtual void onResolutionDegrade(Orvane*, const OrvaneResolution&) {}
    virtual void onReservedD(Orvane*, int64_t) {}
    virtual void onReservedE(Orvane*, float, float, float, float, float, float, float) {}
    // A warning that the network is poor; the player goes on. -3 "to_much_retry", -2 "to_much_stall", or -6
    // "multi_path_need_access".
    virtual void onRetryExhausted(Orvane*, int32_t /*code*/, const char* /*reason*/) {}
    virtual void onAudioVolume(Orvane*, const OrvaneAudioVolume&) {}
    virtual void onAudioLoudnessInfo(Orvane*, const OrvaneAudioLoudnessInfo&) {}
    // Something took the audio device away, or gave it back.
    virtual void onAudioInterrupted(Orvane*, const int32_t& /*type*/, const int32_t& /*action*/) {}
    // For each frame, with the properties "SarnexKeyEnableAudioRenderMetaInfoCallback" and
    // "SarnexKeyEnableVideoRenderMetaInfoCallback", if the stream's setting "EnableFrameNotifyOpt" is 0.
    virtual void onAudioRenderMetaInfo(Orvane*, const OrvaneAudioFrameRenderMetaInfo&) {}
    virtual void onVideoRenderMetaInfo(Orvane*, const OrvaneVideoFrameRenderMetaInfo&) {}
    virtual void onReservedG(Orvane*) {}

    // Whether a bitrate switcher may change the resolution; switchInfo is JSON text.
    virtual OrvaneABRPermissionResult onRequestABRSwitchPermission(Orvane*, OrvaneResolution /*current*/,
                                                                   OrvaneResolution /*suggested*/,
                                                                   const char* /*switchInfo*/) {
        return OrvaneABRPermissionResultApproved;
    }
    virtual void onReservedH(Orvane*, int32_t, int32_t, int64_t) {}
    // See Orvane::startMuteIssueMonitoring. Answer null, or a block made with malloc, which the library
    // frees.
    virtual void* onMuteIssueDetected(Orvane*) { return nullptr; }
};

}  // namespace tesselplayer::orvane
