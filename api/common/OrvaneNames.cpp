#include "api/common/OrvaneNames.h"

#include <initializer_list>
#include <iterator>

namespace tesselplayer::orvane {

namespace {

const char* nameOf(int64_t value, std::initializer_list<const char*> names, int64_t firstValue = 0) {
    const int64_t index = value - firstValue;
    return index >= 0 && index < std::ssize(names) ? names.begin()[index] : "none";
}

}  // namespace

const char* switchResolutionErrorName(OrvaneSupportResolutionSwitchError error) {
    return nameOf(error,
                  {"VvrixNotSupport", "ConflictWithPlayer", "ConfigNotSupport", "FormatNotSupport",
                   "ResNotFound", "StatusInvalid", "SameRes", "InvalidRes", "NoError"},
                  OrvaneSupportResolutionSwitchErrorVvrixNotSupport);
}

const char* statusName(OrvaneStatus status) {
    return nameOf(status, {"Idle", "Initialized", "Preparing", "Prepared", "Playing", "Paused", "Stopped",
                           "Completed", "Error"});
}

const char* switchMethodName(OrvaneResolutionSwitchMethod method) {
    return nameOf(method, {"Replay", "Smooth", "SmoothFirst"});
}

const char* resolutionName(OrvaneResolution resolution) {
    return nameOf(resolution, {"origin", "xuhd", "uhd", "fhd", "hd", "sd", "ld", "md", "ao"});
}

const char* pixelFormatName(OrvanePixelFormat format) {
    return nameOf(format, {"Unknown", "I420", "NV12", "NV21", "RGBA32", "Texture"});
}

const char* videoBufferTypeName(OrvaneVideoBufferType type) {
    return nameOf(type,
                  {"Unknown", "PixelBuffer", "SampleBuffer", "NSData", "ByteBuffer", "ByteArray", "Texture"});
}

const char* audioBufferTypeName(OrvaneAudioBufferType type) {
    return nameOf(type, {"Unknown", "ByteArray", "ByteBuffer"});
}

const char* videoEffectTypeName(OrvaneVideoEffectType type) {
    return nameOf(
        type, {"gaussianBlur", "lut", "roiSR", "sdr2hdr", "sr", "sharpen", "aesBoost", "none", "panorama"},
        OrvaneVideoEffectTypeGaussianBlur);
}

const char* fillModeName(OrvaneFillMode mode) {
    return nameOf(mode, {"AspectFit", "FullFill", "AspectFill"});
}

const char* logLevelName(OrvaneLogLevel level) {
    return nameOf(level, {"verbose", "debug", "info", "warn", "error", "none"});
}

const char* abrPermissionResultName(OrvaneABRPermissionResult result) {
    return nameOf(result,
                  {"Approved", "RejectedForFixedResolution", "RejectedForFixedSuggestedResolutionInvalid"});
}

const char* mirrorName(OrvaneMirror mirror) { return nameOf(mirror, {"None", "Horizontal", "Vertical"}); }

const char* rotationName(OrvaneRotation rotation) { return nameOf(rotation, {"0", "90", "180", "270"}); }

}  // namespace tesselplayer::orvane
