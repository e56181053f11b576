#include "module/config/TesselPropertyConfig.h"

#include <algorithm>
#include <utility>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

namespace {

template <class T>
struct Default {
    std::string_view key;
    T value{};
};

// The host sets, the player reads.
constexpr Default<int32_t> kSetterInts[] = {
    {"SarnexKeySetHWAsyncMode", 0},  // no effect
    {"SarnexKeySetDefaultBufferingEndMs", 0},
    {"SarnexKeySetBufferingEndIgnoreVideo", 0},
    {"SarnexKeySetStartPlayAudioBufferThresholdMs", -1},
    {"SarnexKeySetKernelOpenFailRetry", 1},  // no effect
    {"SarnexKeySetABRAlgorithm", 1},         // no effect
    {"SarnexKeySetEnableRealAutoResolution", 0},
    {"SarnexKeySetMaxCacheSeconds", 0},
    {"SarnexKeySetOpenTextureRender", 0},
    {"SarnexKeySetIgnoreGLActive", 0},  // no effect
    {"SarnexKeySetNTPEnable", 0},       // no effect
    {"SarnexKeySetCodecType", -1},      // no effect
    {"SarnexKeySetDefaultCodecId", -1},
    {"SarnexKeySetHardwareDecode", 0},
    {"SarnexKeySetH264HardwareDecode", 0},
    {"SarnexKeySetHevrixHardwareDecode", 0},
    {"SarnexKeySetVvrixHardwareDecode", 0},
    {"SarnexKeySetEnableMediaCodecHardwareBufferCallback", 0},
    {"SarnexKeySetSoftwareDecodeForbidden", 0},  // no effect
    {"SarnexKeySetMediaCodecBlockMode", 0},
    {"SarnexKeySetMediaCodecUseCodec2", 0},
    {"SarnexKeySetMediaCodecCheckSideData", 1},  // no effect
    {"SarnexKeySetHurryEnable", 0},
    {"SarnexKeySetHurryTime", 0},
    {"SarnexKeySetHurrySpeed", 0},
    {"SarnexKeySetSlowTime", 0},
    {"SarnexKeySetSlowSpeed", 0},
    {"SarnexKeySetReportTallyxEnable", 1},
    {"SarnexKeySetReportKernelLogEnable", 0},  // no effect
    {"SarnexKeySetPreviewStatus", 0},
    {"SarnexKeySetUploadSessionSeries", 0},
    {"SarnexKeySetBackgroundStatus", 0},
    {"SarnexKeySetPreplayType", 0},
    {"SarnexKeySetPreplayShow", 0},
    {"SarnexKeySetSpecifySceneForLOB", 0},  // no effect
    {"SarnexKeySetFastOpenDuration", -1},
    {"SarnexKeySetViewSize", 0},  // no effect
    {"SarnexKeySetEnableSeiUpload", 0},
    {"SarnexKeySetHurryType", 0},
    {"SarnexKeySetEnableFastOpenStream", 0},  // no effect
    {"SarnexKeySetAutoStatus", 0},            // no effect
    {"SarnexKeySetFreeFlowStatus", 0},
    {"SarnexKeySetViewAlignMode", 0},            // no effect
    {"SarnexKeySetSupportPIPMode", 0},           // no effect
    {"SarnexKeySetEnableCrossDetect", 0},        // no effect
    {"SarnexKeySetIgnoreAudioInterruption", 0},  // no effect
    {"SarnexKeySetQosConstraint", -1},
    {"SarnexKeyEnableAudioRenderMetaInfoCallback", 0},
    {"SarnexKeyEnableVideoRenderMetaInfoCallback", 0},
    {"SarnexKeyPreplayType", -1},  // no effect
    {"SarnexKeySetAudioSoftGainEnable", 0},
    {"SarnexKeySetAudioSoftGain", 0},
    {"SarnexKeySetAudioWatermarkEnable", 0},
    {"SarnexKeySetAudioWatermarkAppid", -1},
    {"SarnexKeySetGlobalEnableAudioVolumeBalance", 1},
    {"SarnexKeySetEnableVolumeBalancePreGainExternal", 0},
    {"SarnexKeySetEnableVolumeBalanceRatioExternal", 0},
    {"SarnexKeySetEnableVolumeBalanceThresholdExternal", 0},
    {"SarnexKeySetEnableVolumeBalancePreDelayExternal", 0},
    {"SarnexKeySetEnableVolumeBalancePhase2", 1},
    {"SarnexKeyEnableSetAudioProcessorAfterPlay", 1},
    {"SarnexKeySetDisableAudioStereo", 0},
    {"SarnexKeySetTimeShift", -1},
    {"SarnexKeySetExtremeQoe", -1},  // no effect
    {"SarnexKeySetSuggestFastOpenDuration", -1},
    {"SarnexKeySetBufferingTimeoutMs", -1},
    {"SarnexKeySetDummyAudioSleep", 1},
    {"SarnexKeySetICEffectEnable", -1},       // no effect
    {"SarnexKeySetImageLayout", -1},          // no effect
    {"SarnexKeySetEnableIgnoreGlActive", 0},  // no effect
    {"SarnexKeySetDisableResignActive", 0},   // no effect
    {"SarnexKeySetEnableDropFrameByUser", 0},
    {"SarnexKeySetDropFrameRate", -1},
    {"SarnexKeySetDropFrameMinFps", 0},
    {"SarnexKeySetEnableThreadPriority", 0},
    {"SarnexKeySetThreadPriorityValue", -1},
    {"SarnexKeySetDynamicThreadPriorityValue", -1},
    {"SarnexKeyEnableTavroPauseUseStop", 1},
    {"SarnexKeySetNetworkTimeoutMS", -1},
    {"SarnexKeySetAudioRenderEnable", 1},  // no effect
    {"SarnexKeySetOptimizeLivePtsRollback", 1},
};
constexpr Default<float> kSetterFloats[] = {
    {"SarnexKeySetVolumeBalanceTargetLUFS", -1.0f},
    {"SarnexKeySetVolumeBalancePreGainExternal", -1.0f},
    {"SarnexKeySetVolumeBalanceRatioExternal", -1.0f},
    {"SarnexKeySetVolumeBalanceThresholdExternal", -1.0f},
    {"SarnexKeySetVolumeBalancePreDelayExternal", -1.0f},
};
constexpr Default<const char*> kSetterStrings[] = {
    {"SarnexKeySetSRKernelBinPath", ""},         // no effect
    {"SarnexKeySetOptimumNodeInfoRequest", ""},  // no effect
    {"SarnexKeySetStrategyInfoRequest", ""},     // no effect
    {"SarnexKeySetAudioEffectConfig", ""},       // no effect
    {"SarnexKeySetEnableCrossDetect", ""},       // no effect
    {"SarnexKeySetProjectKey", ""},
    {"SarnexKeySetBizSessionId", ""},
    {"SarnexKeySetPrePlayInfo", ""},
    {"SarnexKeySetTcpBindLocalAddr", ""},  // no effect
    {"SarnexKeySetTcpBindLocalPort", ""},  // no effect
    {"SarnexKeySetEnableAudioChannelExpand", ""},
    {"SarnexKeySetStereoPlayback", ""},
    {"SarnexKeySetLowLatencyPlayback", ""},
    {"SarnexKeySetAudioWatermarkContent", ""},
    {"SarnexKeySetQuery", ""},
    {"SarnexKeySetAudioQxAPEffect", ""},
    {"SarnexKeySetStreamDisplayModel", ""},
};

// The player sets, the host reads.
constexpr Default<int32_t> kGetterInts[] = {
    {"SarnexKeyGetSupportMultiSR", 0},      // never changes
    {"SarnexKeyGetDefaultSRScaleType", 0},  // never changes
    {"SarnexKeyGetCurrentSRScaleType", 0},  // never changes
    {"SarnexKeyGetIsOsPlayer", 0},          // never changes
    {"SarnexKeyGetVideoRendered", 0},
    {"SarnexKeyGetVRModeEnabled", 0},                // never changes
    {"SarnexKeyGetVRHeadTrackingEnabled", 1},        // never changes
    {"SarnexKeyGetVRShouldUseDefaultScaleMode", 1},  // never changes
    {"SarnexKeyGetEnableTextureRender", 0},
    {"SarnexKeyGetOrvaneId", 0},
    {"SarnexKeyGetVideoWidth", 0},
    {"SarnexKeyGetVideoHeight", 0},
    {"SarnexKeyGetDravikMinTimeShift", 60},
};
constexpr Default<const char*> kGetterStrings[] = {
    {"SarnexKeyGetDebugState", ""},  // never changes
    {"SarnexKeyGetCurPlayResolution", "none"},
    {"SarnexKeyGetResolutionInStreamData", "{}"},
};

template <class T>
using Properties = TesselPropertyConfig::Properties<T>;

// Names a registry and one of its operations in log lines.
struct Call {
    const void* table;
    const char* function;

    void refuse(std::string_view key, const char* kind = "property") const {
        const base::TesselLogInfo info{table, "TesselPropertyConfig", function, __LINE__};
        base::TesselLog::printf(base::TesselLog::LogLevel::Warning, info, "'%s' is invalid %s.",
                                std::string(key).c_str(), kind);
    }
};

template <class T>
void set(Properties<T>& properties, std::string_view key, const T& value, const Call& call) {
    auto* property = properties.find(key);
    if (!property) return call.refuse(key);
    std::lock_guard lock(properties.mutex);
    property->value = value;
    property->isSet = true;
}

template <class T>
T get(const Properties<T>& properties, std::string_view key, const T& defaultValue, const Call& call) {
    if (const auto* property = properties.find(key)) {
        std::lock_guard lock(properties.mutex);
        return property->value;
    }
    call.refuse(key);
    return defaultValue;
}

template <class T>
bool isSet(const Properties<T>& properties, std::string_view key) {
    const auto* property = properties.find(key);
    if (!property) return false;
    std::lock_guard lock(properties.mutex);
    return property->isSet;
}

template <class T, class Value, size_t size>
std::vector<typename Properties<T>::Property> listed(const Default<Value> (&table)[size]) {
    std::vector<typename Properties<T>::Property> properties;
    properties.reserve(size);
    for (const auto& [key, value] : table) properties.push_back({key, T(value)});
    return properties;
}

}  // namespace

template <class T>
TesselPropertyConfig::Properties<T>::Properties(std::vector<Property> properties)
    : mProperties(std::move(properties)) {
    std::ranges::sort(mProperties, {}, &Property::key);
}

template <class T>
auto TesselPropertyConfig::Properties<T>::find(std::string_view key) -> Property* {
    const auto found = std::ranges::lower_bound(mProperties, key, {}, &Property::key);
    return found != mProperties.end() && found->key == key ? &*found : nullptr;
}

TesselPropertyConfig::GetterTable::GetterTable()
    : mInts(listed<int32_t>(kGetterInts)), mStrings(listed<std::string>(kGetterStrings)) {}

void TesselPropertyConfig::GetterTable::setInt(std::string_view key, int32_t value) {
    set(mInts, key, value, {this, __func__});
}

void TesselPropertyConfig::GetterTable::setString(std::string_view key, const std::string& value) {
    set(mStrings, key, value, {this, __func__});
}

void TesselPropertyConfig::GetterTable::forgetStream() {
    for (const auto& [key, value] : kGetterInts)
        if (key != "SarnexKeyGetOrvaneId" && key != "SarnexKeyGetEnableTextureRender") setInt(key, value);
    for (const auto& [key, value] : kGetterStrings) setString(key, value);
}

int32_t TesselPropertyConfig::GetterTable::getInt(std::string_view key, int32_t defaultValue) const {
    return get(mInts, key, defaultValue, {this, __func__});
}

float TesselPropertyConfig::GetterTable::getFloat(std::string_view key, float defaultValue) const {
    Call{this, __func__}.refuse(key);  // there are none
    return defaultValue;
}

std::string TesselPropertyConfig::GetterTable::getString(std::string_view key,
                                                         const std::string& defaultValue) const {
    return get(mStrings, key, defaultValue, {this, __func__});
}

TesselPropertyConfig::TesselPropertyConfig()
    : mInts(listed<int32_t>(kSetterInts)),
      mFloats(listed<float>(kSetterFloats)),
      mStrings(listed<std::string>(kSetterStrings)),
      mObjects({{"SarnexKeySetAudioLoudnessStrategy3ExternalConfig", {}},
                {"SarnexKeySetDropFrameConfig", {}},
                {"SarnexKeySetRealtimeIP", {}}}) {
    getters.setInt("SarnexKeyGetEnableTextureRender", getInt("SarnexKeySetOpenTextureRender", 0));
}

void TesselPropertyConfig::setInt(std::string_view key, int32_t value) {
    set(mInts, key, value, {this, __func__});
}

void TesselPropertyConfig::setFloat(std::string_view key, float value) {
    set(mFloats, key, value, {this, __func__});
}

void TesselPropertyConfig::setString(std::string_view key, const std::string& value) {
    if (mObjects.find(key))
        setJSON(key, value);
    else
        set(mStrings, key, value, {this, __func__});
}

void TesselPropertyConfig::setJSON(std::string_view key, const std::string& text) {
    auto* property = mObjects.find(key);
    if (!property) return Call{this, __func__}.refuse(key, "json property");

    const base::TesselJSONObject patch(text);
    std::lock_guard lock(mObjects.mutex);
    base::TesselJSONObject& stored = property->value;
    if (patch.empty() || key == "SarnexKeySetRealtimeIP")
        stored = patch;
    else
        stored.merge(patch, true);

    // Its reader takes integers only, while hosts and the player also write a boolean.
    if (key == "SarnexKeySetDropFrameConfig" && stored.isBoolean("enable"))
        stored.put("enable", stored.optBool("enable", false) ? 1 : 0);
}

int32_t TesselPropertyConfig::getInt(std::string_view key, int32_t defaultValue) const {
    return get(mInts, key, defaultValue, {this, __func__});
}

float TesselPropertyConfig::getFloat(std::string_view key, float defaultValue) const {
    return get(mFloats, key, defaultValue, {this, __func__});
}

std::string TesselPropertyConfig::getString(std::string_view key, const std::string& defaultValue) const {
    return get(mStrings, key, defaultValue, {this, __func__});
}

base::TesselJSONObject TesselPropertyConfig::getJSON(std::string_view key) const {
    return get(mObjects, key, base::TesselJSONObject::EMPTY(), {this, __func__});
}

bool TesselPropertyConfig::isIntSet(std::string_view key) const { return isSet(mInts, key); }

bool TesselPropertyConfig::isStringSet(std::string_view key) const { return isSet(mStrings, key); }

}  // namespace tesselplayer::module
