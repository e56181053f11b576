#include "player/TesselXRController.h"

#include <algorithm>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

namespace {

using Params = orvane::OrvaneEffectParamsPanorama;

constexpr int32_t Params::*kIntParams[] = {
    &Params::enablePanoramaFilter,
    &Params::scopicType,
    &Params::directMode,
    &Params::sensorStartPos,
    &Params::videoFovType,
    &Params::videoContentType,
    &Params::videoProjectionModel,
    &Params::sensorResetPos,
    &Params::useInitialHeadPoseAsFront,
    &Params::enableSensorDirector,
    &Params::enableHandleDeviceOrientation,
    &Params::enableBackgroundSticker,
    &Params::backgroundStickerTextureSize,
    &Params::requiredInterfaceOrientation,
};
constexpr float Params::*kFloatParams[] = {
    &Params::touchScaleMax,      &Params::touchScaleMin, &Params::sensorSmoothFactor,
    &Params::outputTextureScale, &Params::zoom,          &Params::longerSideFOVInRadians,
    &Params::gyroSensitivity,
};
constexpr float kPitchIsSetAbove = -999;

// The values of the settings "FOV" and "DesireFov".
enum FovType : int32_t { kHalfSphere, kFullSphere, kQuarterSphere };
constexpr int32_t kFullCircle = 360;
constexpr int32_t kHalfCircle = 180;
constexpr int32_t kQuarterCircle = 90;

int32_t degreesOf(int32_t fovType) {
    if (fovType == kHalfSphere) return kHalfCircle;
    return fovType == kQuarterSphere ? kQuarterCircle : kFullCircle;
}

}  // namespace

const TesselXRController::RenderParams& TesselXRController::updateWithExternalParams(const Params& params) {
    TESSEL_LOGD(this, "updateWithExternalParams: %s", params.toString());
    for (const auto param : kIntParams)
        if (params.*param != Params::kUnset) mExternal.*param = params.*param;
    for (const auto param : kFloatParams)
        if (params.*param != Params::kUnset) mExternal.*param = params.*param;
    if (params.spaceOrientationPitch > kPitchIsSetAbove)
        mExternal.spaceOrientationPitch = params.spaceOrientationPitch;
    if (params.backgroundTexture) mExternal.backgroundTexture = params.backgroundTexture;
    deriveRenderParams();
    return mRender;
}

void TesselXRController::deriveRenderParams() {
    const Settings& vr = mSettings;
    mRender = {
        .isPanoramaEnabled = isPanoramaUsed(),
        .scopicType = vr.ScopicType,
        .contentType = vr.ContentType,
        .fovType = vr.FOV,
        .dof = vr.DOF,
        .enableTile = vr.EnableTile,
        .projectionModel = vr.ProjectionModel,
        .perspectiveView = vr.PerspecView,
        .viewportRatio = vr.ViewPortRatio,
        .fovDegrees = degreesOf(vr.FOV),
        .desiredFovDegrees = vr.DesireFov == kHalfSphere ? kHalfCircle : kFullCircle,
        .scopicMode = vr.ScopicType + 1,
        .enableBackgroundSticker = vr.BackgroundStickerEnable,
        .outputTextureScale = vr.PanoOutTextureScale,
        .vsyncFps = vr.VsyncFps,
        .backgroundTextureSize = std::clamp(vr.BackgroundTexSize.value(), kHalfCircle, kFullCircle),
        .desiredFov = vr.DesireFov,
        .enableSensorSmoother = vr.SensorEnableSmoother,
        .sensorSmoothFactor = vr.SensorSmoothFactor,
        .faceInnerPadding = vr.CMPFaceInnerPadding,
        .touchScaleMax = mExternal.touchScaleMax,
        .touchScaleMin = mExternal.touchScaleMin,
        .useInitialHeadPoseAsFront = mExternal.useInitialHeadPoseAsFront,
        .enableHandleDeviceOrientation = mExternal.enableHandleDeviceOrientation,
        .spaceOrientationPitch = mExternal.spaceOrientationPitch,
        .directMode = mExternal.directMode,
        .sensorStartPos = mExternal.sensorStartPos,
        .sensorResetPos = mExternal.sensorResetPos,
    };
}

}  // namespace tesselplayer::module
