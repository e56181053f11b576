/*
 * Goes through the reasons against a real-time play in a fixed order and answers with the first
 * that applies, or with kAllowed. The process method collects the settings of the current
 * resolution and line, the host's properties and the network's values from the report, then hands
 * them to small checks that keep no state. Unknown network values let the play through, whereas a
 * missing address or configuration stops it. The verdict can then be turned into its number for
 * the reports.
 */
#include "module/process/TesselTavroFilter.h"

#include <algorithm>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselNetwork.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"
#include "module/quality/TesselQualityLogger.h"

namespace tesselplayer::module {

namespace {

using Params = StreamDataResolutionLevelSDKParam;

constexpr int32_t kMinRtsSdk = 5;

// The values of "SarnexKeySetQosConstraint".
enum QosConstraint : int32_t { kNoConstraint, kLowLatency, kFastFirstFrame, kFlv };
// Indexed by QosConstraint, so a new value needs its name at the same position, and the range
// check in meetsQosConstraint has to end at the last one.
constexpr const char* kQosConstraintNames[] = {"default", "low latency", "fast first frame", "flv"};

// Compares whole entries, so "34" in the list doesn't match "3".
bool isListed(const std::string& list, const std::string& entry) {
    return std::ranges::count(base::TesselUtils::split(list, ","), entry) > 0;
}

// The result refers to one of the arguments and must not outlive it.
const std::string& preferring(const std::string& first, const std::string& second) {
    return first.empty() ? second : first;
}

// The global list comes before the line's own, and "vvrix" is forbidden when both are empty. A
// given list replaces that default: "h264,h265" lets vvrix through.
bool isCodecForbidden(const Params& params) {
    const std::string& list =
        preferring(params.globalTavroConfig.GlobalTavroForbidCodecs, params.vantelConfig.forbid_codecs);
    return isListed(list.empty() ? "vvrix" : list, params.VCodec);
}

// What isn't known doesn't count against the network.
bool isRtcNetworkSmooth(const std::string& networkInfo, const Params& params) {
    const auto& global = params.globalTavroConfig;
    const auto& filter = params.vantelConfig.rtcFilterParameter;
    // The level check can be switched on in either place; the two others have their switches in
    // the line's filter.
    const bool checksLevel =
        filter.enable_net_connection_type_check == 1 || global.enable_net_connection_type_check == 1;
    if (!checksLevel && filter.enable_rtt_check == 0 && filter.enable_lossrate_check == 0) {
        TESSEL_LOGD(nullptr, "all network check disabled");
        return true;
    }
    if (networkInfo.empty()) {
        TESSEL_LOGD(nullptr, "net info is empty");
        return true;
    }
    const base::TesselJSONObject info(networkInfo);
    // Just a warning: without readable values the defaults of -1 below apply, and the network
    // passes.
    if (info.empty()) TESSEL_LOGW(nullptr, "net info is invalid");

    const int32_t level = info.optInt("net_effective_connection_type", -1);
    const std::string& levels =
        preferring(global.net_effective_connection_type_filter, filter.net_effective_connection_type_filter);
    // With the list "3,4", level 2 is refused. An unknown level or an empty list refuses nothing.
    if (checksLevel && level != -1 && !levels.empty() && !isListed(levels, std::to_string(level))) {
        TESSEL_LOGI(nullptr, "current nqe level: %d, not in filter list: %s", level, levels.c_str());
        return false;
    }
    const int32_t rttMs = info.optInt("quic_rtt", -1);
    // The limit itself still passes, and a limit of 0 or less turns the check off. An unknown
    // round trip of -1 can't exceed a positive limit.
    if (filter.enable_rtt_check == 1 && filter.rtt_le_filter > 0 && rttMs > filter.rtt_le_filter) {
        TESSEL_LOGD(nullptr, "current network quic rtt is: %d, threshold: %d, result: 0", rttMs,
                    filter.rtt_le_filter.value());
        return false;
    }
    const float lossRate = info.optFloat("quic_receive_loss_rate", -1);
    // Follows the same rules as the round trip: -1 for an unknown rate stays below a positive
    // limit.
    if (filter.enable_lossrate_check == 1 && filter.lossrate_le_filter > 0 &&
        lossRate > filter.lossrate_le_filter) {
        TESSEL_LOGD(nullptr, "current network quic loss rate is: %f, threshold: %f, result: 0", lossRate,
                    filter.lossrate_le_filter.value());
        return false;
    }
    return true;
}

// Real time suits a host that asks for nothing or for low latency. A number outside the enum, such
// as 7, is refused as well.
bool meetsQosConstraint(const TesselPropertyConfig& properties) {
    if (!properties.isIntSet("SarnexKeySetQosConstraint")) return true;
    const int32_t constraint = properties.getInt("SarnexKeySetQosConstraint", kNoConstraint);
    // Keeps the index within the four names.
    if (constraint >= kNoConstraint && constraint <= kFlv)
        TESSEL_LOGD(nullptr, "user-set qos constraint: %s", kQosConstraintNames[constraint]);
    else
        TESSEL_LOGD(nullptr, "user-set qos constraint: unknown option %d", constraint);
    return constraint == kNoConstraint || constraint == kLowLatency;
}

// The host's flag counts on a cellular network alone; on another one the play isn't held back by
// it.
bool isFreeFlow(const TesselPropertyConfig& properties) {
    return properties.getInt("SarnexKeySetFreeFlowStatus", 0) == 1 &&
           TesselNetwork::getInstance()->getNetworkType() == TesselNetwork::Cellular;
}

}  // namespace

// The order decides which verdict is reported when several reasons apply: a forbidden codec on a
// poor network gives kCodecForbidden.
TesselTavroFilter::Verdict TesselTavroFilter::process(TesselConfig& config) {
    TESSEL_LOGD(nullptr, "tavro filter process");
    // vantel below refers into this object, so it has to be held until the last check.
    const auto params = config.getCurrentSDKParam();
    const TesselVantelConfig& vantel = params->vantelConfig;
    const TesselPropertyConfig& properties = *config.getPropertyConfig();
    const std::string networkInfo = config.getLoggerService().getPropertyBundle()->play.nqeInfo;

    if (config.getStreamInfo()
            .getUrl(config.getResolution(), config.getLevel(), TesselFormat::VANTEL)
            .empty())
        return kNoUrl;
    if (!vantel.isValid() || vantel.EnableRtsSDK < kMinRtsSdk) return kNotConfigured;
    // The error is asked of the class and not of this config, so it isn't tied to one player. It
    // counts only if the stream data sets EnableForceFallback.
    if (vantel.EnableForceFallback == 1 && TesselConfig::isRTSFatalErrorHappens()) return kFatalErrorHappened;
    if (isCodecForbidden(*params)) return kCodecForbidden;
    if (!isRtcNetworkSmooth(networkInfo, *params)) return kNetworkNotSmooth;
    // The host's constraint has no effect unless the stream data turns it on.
    if (vantel.EnableTavroByUserSetQosConstraint == 1 && !meetsQosConstraint(properties))
        return kQosConstraint;
    if (vantel.disable_tavro_in_free_flow == 1 && isFreeFlow(properties)) {
        TESSEL_LOGD(&config, "user is free flow, fallback to FLV");
        return kFreeFlow;
    }
    return kAllowed;
}

int32_t TesselTavroFilter::toFallbackType(Verdict verdict) {
    // A verdict without a row here is reported as 0, just like kAllowed, so a new reason needs its
    // own row.
    constexpr std::pair<Verdict, int32_t> kTypes[] = {
        {kFatalErrorHappened, 4}, {kNetworkNotSmooth, 9}, {kCodecForbidden, 10}, {kFreeFlow, 13},
        {kQosConstraint, 14},     {kNotConfigured, 15},   {kNoUrl, 16},
    };
    for (const auto& [known, type] : kTypes)
        if (known == verdict) return type;
    return 0;
}

}  // namespace tesselplayer::module
