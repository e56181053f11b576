// The settings of video effects.
//
// What toString() answers is valid until the next call for the same class on the same thread.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace tesselplayer::orvane {

class ORVANE_EXPORT OrvaneVideoEffectConfiguration {
public:
    OrvaneVideoEffectConfiguration() = default;
    // A text is cut to fit its field; it may be null.
    OrvaneVideoEffectConfiguration(const char* platformConfig, const char* cachePath, const char* abConfig,
                                   const char* userData, const char* deviceName);
    bool operator==(const OrvaneVideoEffectConfiguration& other) const;

    const char* toString() const;

    char platformConfig[256] = "";
    char cachePath[256] = "";
    char abConfig[1024] = "";
    char userData[256] = "";
    bool useGL30 = true;
    char deviceName[32] = "";
    int64_t resourceFinder = 0;
    int64_t msgListener = 0;
};

// Made with new: the player that receives parameters deletes them.
class ORVANE_EXPORT OrvaneEffectParamsBase {
public:
    virtual ~OrvaneEffectParamsBase() = default;
};

// A parameter that is left unset keeps the value that it has in the player.
class ORVANE_EXPORT OrvaneEffectParamsPanorama : public OrvaneEffectParamsBase {
public:
    static constexpr int32_t kUnset = -1;
    static constexpr float kUnsetPitch = -10000;

    const char* toString() const;  // the parameters that are set

    int32_t enablePanoramaFilter = kUnset;
    int32_t scopicType = kUnset;
    int32_t directMode = kUnset;
    int32_t sensorStartPos = kUnset;
    int32_t videoFovType = kUnset;
    int32_t videoContentType = kUnset;
    int32_t videoProjectionModel = kUnset;
    int32_t sensorResetPos = kUnset;
    int32_t useInitialHeadPoseAsFront = kUnset;
    int32_t enableSensorDirector = kUnset;
    int32_t enableHandleDeviceOrientation = kUnset;
    int32_t resetTouchScale = kUnset;
    int32_t resetTouchDirector = kUnset;
    float touchScaleMax = kUnset;
    float touchScaleMin = kUnset;
    float sensorSmoothFactor = kUnset;
    float outputTextureScale = kUnset;
    float spaceOrientationPitch = kUnsetPitch;
    int32_t enableBackgroundSticker = kUnset;  // the next two go with it
    int32_t backgroundStickerTextureSize = kUnset;
    void* backgroundTexture = nullptr;
    float zoom = kUnset;
    float longerSideFOVInRadians = kUnset;
    float gyroSensitivity = kUnset;
    int32_t requiredInterfaceOrientation = kUnset;
    int32_t rotateWithPitchYawRoll = kUnset;  // the next three go with it
    float rotatePitch = 0;
    float rotateYaw = 0;
    float rotateRoll = 0;
    int32_t recenter = kUnset;
};

}  // namespace tesselplayer::orvane
