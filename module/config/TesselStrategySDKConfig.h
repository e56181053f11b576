// Tuning values that a strategy engine supplies as JSON documents. This edition has no such engine, so all
// values keep their defaults and any thread may read them.
#pragma once

#include <string>

#include "core/json/TesselJSONClass.h"
#include "module/stream/TesselVantelConfig.h"

namespace tesselplayer::module {

struct StrategySDKOrvaneSettings : base::TesselJSONRecord<StrategySDKOrvaneSettings> {
    using TesselJSONRecord::TesselJSONRecord;

    struct OrvaneSettings : TesselJSONRecord<OrvaneSettings> {
        using TesselJSONRecord::TesselJSONRecord;

        struct DropFrameParam : TesselJSONRecord<DropFrameParam> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(int32_t, ProtectedDuration, -1);
            TESSEL_VALUE(int32_t, GopKeepDuration, -1);
        };
        DropFrameParam dropFrameParam{this, "DropFrameParam"};

        // Super resolution
        struct SRConfig : TesselJSONRecord<SRConfig> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(int32_t, Enable, 0);
            TESSEL_VALUE(int32_t, SRAlgType, 0);
            TESSEL_VALUE(int32_t, ShorterSideUpperBound, 0);
            TESSEL_VALUE(int32_t, LongerSideUpperBound, 0);
            TESSEL_VALUE(int32_t, PanoEnabled, 0);
            TESSEL_VALUE(int32_t, PanoShorterSideUpperBound, 0);
            TESSEL_VALUE(int32_t, PanoLongerSideUpperBound, 0);
            TESSEL_VALUE(int32_t, FrameRateUpperBound, 0);
            TESSEL_VALUE(int32_t, EnableZentraSR, 0);
            TESSEL_VALUE(bool, SROpenMaliSync, true);
            TESSEL_VALUE(int32_t, ZentraSRBackEnd, 0);
            TESSEL_VALUE(int32_t, ZentraSRScaleType, 0);
            TESSEL_VALUE(int32_t, ZentraSRPoolSize, 0);
            TESSEL_VALUE(int32_t, ZentraSRComponent, 0);
            TESSEL_VALUE(int32_t, CloseSetContext, 0);
            TESSEL_VALUE(int32_t, EnableUseSRAfterInit, 0);
            TESSEL_VALUE(int32_t, EnableAsyncInitSR, 0);
            TESSEL_VALUE(int32_t, EnableDynamicSR, 0);
        };
        SRConfig srConfig{this, "SRConfig"};
    };
    OrvaneSettings orvaneSettings{this, "OrvaneSettings"};

    // Name resolution and connections
    struct LSStrategySDKSettings : TesselJSONRecord<LSStrategySDKSettings> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, EnableHttpDns, 0);
        TESSEL_VALUE(int32_t, EnableUseIpv6, 0);
        TESSEL_VALUE(int32_t, EnableIPV6Probe, 0);
        TESSEL_VALUE(int32_t, EnableDnsOptimizer, 0);
        TESSEL_VALUE(int32_t, SendHttpDnsByLocalDnsTimeout, -1);
        TESSEL_VALUE(int32_t, EnableListenerThread, -1);
        TESSEL_VALUE(int32_t, EnableRefresh, -1);
        TESSEL_VALUE(int32_t, EnableTransParams, -1);
        TESSEL_VALUE(int32_t, EnableUsePTY, -1);
        TESSEL_VALUE(int32_t, EnableInitPtyByStrategy, -1);
    };
    LSStrategySDKSettings lsStrategySDKSettings{this, "LSStrategySDKSettings"};

    TESSEL_VALUE(std::string, StrategyConfig);
};

struct StrategySdkTavroSettings : base::TesselJSONRecord<StrategySdkTavroSettings> {
    using TesselJSONRecord::TesselJSONRecord;
    TESSEL_VALUE(int32_t, Enable, 0);
    TESSEL_VALUE(int32_t, EnableConfigBeforeSwitch, 0);
    TESSEL_VALUE(int32_t, EnableAudioCaliPts, 0);
    TESSEL_VALUE(int32_t, AudioCaliPtsType, 0);

    struct StreamConditionMatchRules : TesselJSONRecord<StreamConditionMatchRules> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::vector<std::string>, app_id);
    };
    StreamConditionMatchRules streamConditionMatchRules{this, "StreamConditionMatchRules"};

    TesselVantelConfig vantelConfig{this, "VantelConfig"};
};

class TesselStrategySDKConfig {
public:
    static const TesselStrategySDKConfig& getInstance();

    void updateConfig() const;  // asks the engine for its documents, as far as there is one

    const std::string playerStrategyText;  // as the engine supplied it
    const StrategySDKOrvaneSettings playerStrategy;
    const StrategySdkTavroSettings streamingStrategy;

private:
    TesselStrategySDKConfig() = default;
};

}  // namespace tesselplayer::module
