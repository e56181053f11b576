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
        .fovDegrees = kFullCircle / (vr.FOV == kHalfSphere      ? 2
                                     : vr.FOV == kQuarterSphere ? 4
                                                                : 1),
        .desiredFovDegrees = kFullCircle / (vr.DesireFov == kHalfSphere ? 2 : 1),
        .scopicMode = vr.ScopicType + 1,
        .enableBackgroundSticker = vr.BackgroundStickerEnable,
        .outputTextureScale = vr.PanoOutTextureScale,
        .vsyncFps = vr.VsyncFps,
        .backgroundTextureSize = std::clamp(vr.BackgroundTexSize.value(), kFullCircle / 2, kFullCircle),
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
