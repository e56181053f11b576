// How the low-latency stream format "vantel" is played: plugin, fallback, retries and real-time engine.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/json/TesselJSONClass.h"

namespace tesselplayer::module {

class TesselVantelConfig : public base::TesselJSONRecord<TesselVantelConfig> {
public:
    using TesselJSONRecord::TesselJSONRecord;

    // Names in RtcPluginSoNeeded, separated by commas, replace the list in RtcPluginNeedSoNames.
    int64_t fromJSON(const base::TesselJSONObject& object) override;

    TESSEL_VALUE(int32_t, EnablePreload, 0);
    TESSEL_VALUE(int32_t, RtsOn32BitOff, 1);
    TESSEL_VALUE(int32_t, EnableForceFallback, 0);
    TESSEL_VALUE(int32_t, EnableRtsPluginLoad, 0);
    TESSEL_VALUE(std::string, RtcPluginPath);
    TESSEL_VALUE(std::string, RtcPluginPkg);
    TESSEL_VALUE(std::string, RtcPluginSoNeeded);
    TESSEL_VALUE(std::vector<std::string>, RtcPluginNeedSoNames,
                 {"liborvane_rts.so", "liborvane_rts_engine.so"});
    TESSEL_VALUE(int32_t, EnableTavroByUserSetQosConstraint, 0);
    TESSEL_VALUE(int32_t, EnableRtsOffScreen, 1);
    TESSEL_VALUE(int32_t, EnableRtsSDK, 0);
    TESSEL_VALUE(int32_t, EnableRxStopInfo, 0);
    TESSEL_VALUE(int32_t, EnableRtsPlayV3, 0);
    TESSEL_VALUE(int32_t, DisableTavroStat, 0);
    TESSEL_VALUE(int32_t, EnableTavroSessionStop, 1);
    TESSEL_VALUE(int32_t, EnableRtsLog, 1);
    TESSEL_VALUE(int32_t, EnableRtsFixProtocol, 1);
    TESSEL_VALUE(std::string, forbid_codecs);
    TESSEL_VALUE(int32_t, TavroIPv6Fallback, 1);
    TESSEL_VALUE(int32_t, disable_tavro_in_free_flow, 1);
    TESSEL_VALUE(int32_t, FallbackThreshold, 2000);
    TESSEL_VALUE(int32_t, EnableDtls, 0);
    TESSEL_VALUE(int32_t, EnableMainBackup, 0);
    TESSEL_VALUE(int32_t, MinJitterBuffer, 300);
    TESSEL_VALUE(int32_t, MaxJitterBuffer, 2000);
    TESSEL_VALUE(int32_t, EnableSDKDns, 1);
    TESSEL_VALUE(int32_t, EnableEarlyInitRender, 0);
    TESSEL_VALUE(int32_t, MaxRetryCount, -1);
    TESSEL_VALUE(int32_t, RetryInterval, 1);
    TESSEL_VALUE(int32_t, EnableMiniSdp, 1);
    TESSEL_VALUE(int32_t, EnableQuicSdp, 0);
    TESSEL_VALUE(int32_t, PlayingLogInterval, 20000);
    TESSEL_VALUE(int32_t, EnableRTSFixDeadlock, 0);
    TESSEL_VALUE(int32_t, EnableHttpInRTS, 0);
    TESSEL_VALUE(int32_t, EnableQueryWinSize, 0);
    TESSEL_VALUE(int32_t, EnableEglWorkAround, 1);
    TESSEL_VALUE(int32_t, EnablePlayingLogUpload, 1);
    TESSEL_VALUE(int32_t, EnableUrlWithNetType, 0);
    TESSEL_VALUE(int32_t, UseFlvIpFromMinisdp, 0);
    TESSEL_VALUE(int32_t, QueryWithFallbackType, 0);
    TESSEL_VALUE(std::string, SuggestFormat);
    TESSEL_VALUE(std::string, SuggestProtocol);
    TESSEL_VALUE(int32_t, EnableTavroLastPlayingStat, 0);

    base::TesselJSONClass engineParams{this, "EngineParams"};

    struct RtcProfileParameter : TesselJSONRecord<RtcProfileParameter> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, abr_config);
        TESSEL_VALUE(int32_t, mini_sdp_port, 0);
        TESSEL_VALUE(int64_t, tavro_switch, 0);
        TESSEL_VALUE(int32_t, rivlog_has_rts, 0);
        TESSEL_VALUE(int32_t, firstframe_timeout, 0);
        TESSEL_VALUE(int32_t, rtsplay_udp_start_timeout, 0);
        TESSEL_VALUE(int32_t, sync_version, 0);
        TESSEL_VALUE(int32_t, need_report_stats, 0);
        TESSEL_VALUE(int32_t, enable_abr, 0);
    };
    RtcProfileParameter rtcProfileParameter{this, "RtcProfileParameter"};

    struct RtcFilterParameter : TesselJSONRecord<RtcFilterParameter> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, firstframe_extra_timeout);
        TESSEL_VALUE(std::string, udp_start_extra_timeout);
        TESSEL_VALUE(std::string, global_udp_start_timeout);
        TESSEL_VALUE(std::string, global_firstframe_timeout);
        TESSEL_VALUE(std::string, rtt_segmentation_50_udp_extra_timeout);
        TESSEL_VALUE(std::string, rtt_segmentation_50_firstframe_extra_timeout);
        TESSEL_VALUE(std::string, net_effective_connection_minisdp_type);
        TESSEL_VALUE(int32_t, enable_net_connection_type_check, 0);
        TESSEL_VALUE(std::string, net_effective_connection_type_filter);
        TESSEL_VALUE(int32_t, enable_overall_score_check, 0);
        TESSEL_VALUE(float, overall_score_ge_filter, 0.0f);
        TESSEL_VALUE(int32_t, enable_rtt_check, 0);
        TESSEL_VALUE(int32_t, rtt_le_filter, 0);
        TESSEL_VALUE(int32_t, enable_lossrate_check, 0);
        TESSEL_VALUE(float, lossrate_le_filter, 0.0f);

        int32_t miniSdpType = 1;  // chosen by network quality before playing, no part of the JSON
    };
    RtcFilterParameter rtcFilterParameter{this, "RtcFilterParameter"};
};

}  // namespace tesselplayer::module
