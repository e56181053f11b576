#include "api/include/OrvaneEffects.h"

#include "api/common/ValueText.h"

namespace tesselplayer::orvane {

namespace {

constexpr auto kConfigurationFields = [](auto visit) {
    using Value = OrvaneVideoEffectConfiguration;
    VISIT_FIELD(platformConfig);
    VISIT_FIELD(cachePath);
    VISIT_FIELD(abConfig);
    VISIT_FIELD(userData);
    VISIT_FIELD(useGL30);
    VISIT_FIELD(deviceName);
    VISIT_FIELD(resourceFinder);
    VISIT_FIELD(msgListener);
};

}  // namespace

OrvaneVideoEffectConfiguration::OrvaneVideoEffectConfiguration(const char* platformConfig,
                                                               const char* cachePath, const char* abConfig,
                                                               const char* userData, const char* deviceName) {
    storeText(this->platformConfig, platformConfig);
    storeText(this->cachePath, cachePath);
    storeText(this->abConfig, abConfig);
    storeText(this->userData, userData);
    storeText(this->deviceName, deviceName);
}

bool OrvaneVideoEffectConfiguration::operator==(const OrvaneVideoEffectConfiguration& other) const {
    return sameFields(*this, other, kConfigurationFields);
}

const char* OrvaneVideoEffectConfiguration::toString() const {
    return fieldsToString("SarnexVideoEffectConfiguration{ ", *this, kConfigurationFields);
}

const char* OrvaneEffectParamsPanorama::toString() const {
    using Value = OrvaneEffectParamsPanorama;
    ValueText text("SarnexEffectParamsPanorama{");
    const auto write = [&](std::string_view name, auto value) {
        text.add(",").add(name).add("=").add(value);
    };
    // Writes a parameter if it is set, and says so.
    const auto visit = [&, unset = Value()](const char* name, auto member) {
        const bool isSet = this->*member != unset.*member;
        if (isSet) write(name, this->*member);
        return isSet;
    };

    if (enablePanoramaFilter != kUnset) text.add("enablePanoramaFilter=").add(enablePanoramaFilter);
    VISIT_FIELD(scopicType);
    VISIT_FIELD(directMode);
    VISIT_FIELD(sensorStartPos);
    VISIT_FIELD(videoFovType);
    VISIT_FIELD(videoContentType);
    VISIT_FIELD(videoProjectionModel);
    VISIT_FIELD(sensorResetPos);
    VISIT_FIELD(useInitialHeadPoseAsFront);
    VISIT_FIELD(enableSensorDirector);
    VISIT_FIELD(enableHandleDeviceOrientation);
    VISIT_FIELD(resetTouchScale);
    VISIT_FIELD(resetTouchDirector);
    VISIT_FIELD(touchScaleMax);
    VISIT_FIELD(touchScaleMin);
    VISIT_FIELD(sensorSmoothFactor);
    VISIT_FIELD(outputTextureScale);
    VISIT_FIELD(spaceOrientationPitch);
    if (VISIT_FIELD(enableBackgroundSticker)) {
        write("backgroundStickerTextureSize", backgroundStickerTextureSize);
        write("backgroundTexture", backgroundTexture);
    }
    VISIT_FIELD(zoom);
    VISIT_FIELD(longerSideFOVInRadians);
    VISIT_FIELD(gyroSensitivity);
    VISIT_FIELD(requiredInterfaceOrientation);
    if (VISIT_FIELD(rotateWithPitchYawRoll)) {
        write("rotatePitch", rotatePitch);
        write("rotateYaw", rotateYaw);
        write("rotateRoll", rotateRoll);
    }
    VISIT_FIELD(recenter);
    return text.keptFor(this, "}");
}

}  // namespace tesselplayer::orvane
