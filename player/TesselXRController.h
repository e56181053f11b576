// How a player shows panoramic video: collects the host's wishes and turns them, with the VR settings, into
// what a panorama renderer takes.
#pragma once

#include <cstdint>

#include "api/include/OrvaneEffects.h"
#include "module/stream/StreamDataResolutionLevelSDKParam.h"

namespace tesselplayer::module {

// Updates belong to the player's thread; the settings never change.
class TesselXRController {
public:
    using Settings = StreamDataResolutionLevelSDKParam::VR;

    // After an update the host's values stand here as they are, set or not.
    struct RenderParams {
        bool isPanoramaEnabled = false;
        int32_t scopicType = 0;
        int32_t contentType = 0;
        int32_t fovType = 1;
        int32_t dof = 0;
        int32_t enableTile = 0;
        int32_t projectionModel = 0;
        float perspectiveView = 100.0f;
        float viewportRatio = 0.7f;
        int32_t fovDegrees = 360;
        int32_t desiredFovDegrees = 360;
        int32_t scopicMode = 1;
        int32_t enableBackgroundSticker = 0;
        float outputTextureScale = 1.1f;
        float vsyncFps = -1.0f;
        int32_t backgroundTextureSize = 180;
        int32_t desiredFov = -1;
        int32_t enableSensorSmoother = 1;
        float sensorSmoothFactor = 1.0f;
        float faceInnerPadding = 0.015625f;
        float scale = 1.0f;
        float touchScaleMax = 4.0f;
        float touchScaleMin = 0.2f;
        int32_t useInitialHeadPoseAsFront = 1;
        int32_t enableHandleDeviceOrientation = 1;
        float spaceOrientationPitch = 0.0f;
        int32_t directMode = -1;
        int32_t sensorStartPos = -1;
        int32_t sensorResetPos = -1;
    };

    bool isPanoramaUsed() const { return mSettings.EnablePano == 1; }

    // Takes over the parameters that are set, apart from the one-time commands (reset, rotate, recenter).
    const RenderParams& updateWithExternalParams(const orvane::OrvaneEffectParamsPanorama& params);

private:
    void deriveRenderParams();

    Settings mSettings;
    orvane::OrvaneEffectParamsPanorama mExternal;
    RenderParams mRender;
};

}  // namespace tesselplayer::module
