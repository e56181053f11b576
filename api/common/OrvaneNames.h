// The names of the public enumerations' values, for log lines. A value that has none reads "none".
#pragma once

#include "api/include/OrvaneTypes.h"

namespace tesselplayer::orvane {

const char* switchResolutionErrorName(OrvaneSupportResolutionSwitchError error);
const char* statusName(OrvaneStatus status);
const char* switchMethodName(OrvaneResolutionSwitchMethod method);
const char* resolutionName(OrvaneResolution resolution);
const char* pixelFormatName(OrvanePixelFormat format);
const char* videoBufferTypeName(OrvaneVideoBufferType type);
const char* audioBufferTypeName(OrvaneAudioBufferType type);
const char* videoEffectTypeName(OrvaneVideoEffectType type);
const char* fillModeName(OrvaneFillMode mode);
const char* logLevelName(OrvaneLogLevel level);
const char* abrPermissionResultName(OrvaneABRPermissionResult result);
const char* mirrorName(OrvaneMirror mirror);
const char* rotationName(OrvaneRotation rotation);

}  // namespace tesselplayer::orvane
