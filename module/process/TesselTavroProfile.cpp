/*
 * Adapts one line's settings, in place, to the quality of the network. The network's values are
 * read from the JSON text into a small struct, which then picks the fitting entry from
 * comma-separated lists. The picked values go into the real-time profile, the filter's kind of
 * handshake and the engine's jitter buffers, in that order. Measured probe values may replace the
 * round trip and loss rate first, so what follows works with those.
 */
#include "module/process/TesselTavroProfile.h"

#include <algorithm>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONObject;
using base::TesselUtils;
using Params = StreamDataResolutionLevelSDKParam;

// The best level comes first in a list; after level 0 follows the value for an unknown one.
constexpr int32_t kBestLevel = 8;
// Levels 8 down to 0 take nine places, and the tenth is for an unknown level.
constexpr size_t kLevelCount = 10;
constexpr int32_t kRttBandMs = 50;
// The last band has no upper end: it takes everything above 250 ms.
constexpr size_t kRttBandCount = 6;
// Used when a delay list is given but holds no usable number for the level; without a list the
// delay stays as it was.
constexpr int32_t kDefaultMinDelayMs = 300;
constexpr int32_t kDefaultMaxDelayMs = 2000;
constexpr const char* kDefaultMode = "normal";

// Picks from the lists. A value that is missing or no number gives the fallback.
struct Network {
    template <class T>
    T queryValueByNqe(const std::string& list, T fallback) const {
        // Level 8 gives index 0, level 7 gives 1 and level 0 gives 8. A level outside that range,
        // such as -1, gives 9.
        const size_t index = level >= 0 && level <= kBestLevel ? kBestLevel - level : kLevelCount - 1;
        return pick(list, index, kLevelCount, fallback);
    }

    int32_t queryValueByRtt(const std::string& list) const {
        // An unknown round trip adds nothing, rather than counting as the fastest band.
        if (rttMs == -1) return 0;
        // Subtracting 1 puts the upper bound into its band: 50 gives 0, 51 gives 1 and 80 gives 1.
        // A round trip of 0 also gives 0, as the division rounds towards zero. The wider type
        // keeps the subtraction from overflowing.
        const auto band = static_cast<size_t>((int64_t{rttMs} - 1) / kRttBandMs);
        return pick(list, std::min(band, kRttBandCount - 1), kRttBandCount, 0);
    }

    template <class T>
    T pick(const std::string& list, size_t index, size_t count, T fallback) const {
        const auto values = TesselUtils::split(TesselUtils::removeSpaces(list), ",");
        if (values.size() > count) TESSEL_LOGW(logId, "array size %zu > dst size %zu", values.size(), count);
        // Lists may be shorter than count; the entries left out at the end give the fallback.
        if (index >= values.size()) return fallback;
        TESSEL_LOGD(logId, "nqeLevel: %d, rtt: %d, ret: %s, index: %zu, str: \"%s\"", level, rttMs,
                    values[index].c_str(), index, list.c_str());
        // T has to be one of these three types, as another would leave the method without a return
        // value. Texts are handed back unchecked.
        if constexpr (std::is_same_v<T, int32_t>) return TesselUtils::toInt(values[index], fallback);
        if constexpr (std::is_same_v<T, int64_t>) return TesselUtils::toInt64(values[index], fallback);
        if constexpr (std::is_same_v<T, std::string>) return values[index];
    }

    int32_t logId;
    int32_t level;
    int32_t rttMs;
    float lossRate;
};

// Appends to "a=1" for level 7, 80 ms and a loss of 0.05:
// "a=1&net_type=7&rtt=80&lossrate=0.050000". The level is added even when it is -1, while the
// other two are left out unless positive.
std::string withNetworkQuery(std::string query, const Network& network) {
    constexpr int kDecimals = 6;
    query += (query.empty() ? "net_type=" : "&net_type=") + std::to_string(network.level);
    if (network.rttMs > 0) query += "&rtt=" + std::to_string(network.rttMs);
    if (network.lossRate > 0)
        query +=
            "&lossrate=" + TesselUtils::printDouble(network.lossRate, std::chars_format::fixed, kDecimals);
    return query;
}

// The global list replaces the time-out; where it has no value, the two others add to it.
void adaptTimeout(base::TesselJSONClass::JSONValue<int32_t>& timeoutMs, const Network& network,
                  const std::string& global, const std::string& extraByLevel, const std::string& extraByRtt) {
    // An entry of 0 counts as no value, so a global list can leave single levels to the extras.
    if (const int32_t globalMs = network.queryValueByNqe(global, 0); globalMs > 0) {
        timeoutMs = globalMs;
        return;
    }
    // Summed in 64 bits, since two large entries could overflow 32.
    const int64_t extraMs =
        int64_t{network.queryValueByNqe(extraByLevel, 0)} + network.queryValueByRtt(extraByRtt);
    // The extras can lengthen a time-out but not shorten it: a sum of 0 or less changes nothing.
    // With 1000 and extras of 200 and 30 the result is 1230, and INT32_MAX is the ceiling.
    if (extraMs > 0) timeoutMs = static_cast<int32_t>(std::min<int64_t>(timeoutMs + extraMs, INT32_MAX));
}

void adaptDelays(TesselJSONObject& tracks, const char* name, const Params::GlobalJbParams& lists,
                 const Network& network) {
    TesselJSONObject track = tracks.optJSONObject(name);
    // A track that lacks one of the two delays is left alone, modes included.
    if (!track.has("target_delay_ms_min") || !track.has("target_delay_ms_max")) return;
    const auto adaptDelay = [&](const char* key, const std::string& list, int32_t fallbackMs) {
        if (!list.empty()) track.put(key, network.queryValueByNqe(list, fallbackMs));
    };
    const auto adaptMode = [&](const char* key, const std::string& list) {
        const auto mode = network.queryValueByNqe<std::string>(list, kDefaultMode);
        // "normal" isn't written, so a mode that the stream data already gives for the track stays
        // in place.
        if (mode != kDefaultMode) track.put(key, mode);
    };
    adaptDelay("target_delay_ms_min", lists.target_delay_ms_min, kDefaultMinDelayMs);
    adaptDelay("target_delay_ms_max", lists.target_delay_ms_max, kDefaultMaxDelayMs);
    adaptMode("jitterbuffer_mode_switching_policy", lists.jitterbuffer_mode_switching_policy);
    adaptMode("jitterbuffer_mode", lists.jitterbuffer_mode);
    TESSEL_LOGD(network.logId, "update %s delay: %s", name, track.toString().c_str());
    tracks.put(name, track);
}

void adaptJitterBuffer(Params& params, const Network& network) {
    const auto& global = params.globalTavroConfig;
    TesselJSONObject engine = params.vantelConfig.engineParams.object();
    TesselJSONObject client = engine.optJSONObject("client_network");
    TesselJSONObject buffer = client.optJSONObject("jitter_buffer");
    TesselJSONObject tracks = buffer.optJSONObject("public_params");
    // Without these tracks nothing is adapted, not even the global maximum for the audio delay.
    if (tracks.empty()) return;

    adaptDelays(tracks, "audio", global.jitterBuffer.publicParams.audio, network);
    adaptDelays(tracks, "video", global.jitterBuffer.publicParams.video, network);
    buffer.put("public_params", tracks);
    // The maximum replaces an existing buffer manager's value; no manager is created for it.
    if (TesselJSONObject audio = buffer.optJSONObject("audio");
        global.GlobalAudioDelayMax > 0 && audio.has("buffer_manager")) {
        TesselJSONObject manager = audio.optJSONObject("buffer_manager");
        manager.put("buffer_delay_ms_max", global.GlobalAudioDelayMax.value());
        buffer.put("audio", audio.put("buffer_manager", manager));
    }
    // The nested objects are put back from the inside out. Leaving out one of these steps could
    // lose the changes made below it.
    params.vantelConfig.engineParams.fromJSON(
        engine.put("client_network", client.put("jitter_buffer", buffer)));
}

}  // namespace

void configTavroLowLatency(Params& params, const std::string& networkInfo,
                           const TesselConfig::ProbeResult& probe, int32_t logId) {
    if (networkInfo.empty()) return;
    TESSEL_LOGD(logId, "nqeInfo: %s", networkInfo.c_str());
    const TesselJSONObject info(networkInfo);
    // -1 marks a value as unknown, and the lookups above rely on that.
    Network network{.logId = logId,
                    .level = info.optInt("net_effective_connection_type", -1),
                    .rttMs = info.optInt("quic_rtt", -1),
                    .lossRate = info.optFloat("quic_receive_loss_rate", -1)};

    const auto& global = params.globalTavroConfig;
    auto& profile = params.vantelConfig.rtcProfileParameter;
    auto& filter = params.vantelConfig.rtcFilterParameter;
    if (params.vantelConfig.EnableUrlWithNetType == 1) {
        // Replacing the values in the struct affects more than the query: the time-outs below also
        // choose their band by the probe's round trip. A result of -1 keeps the network's own
        // values.
        if (probe.result != -1) {
            network.rttMs = probe.rtt_min;
            network.lossRate = probe.lossrate;
        }
        profile.abr_config = withNetworkQuery(profile.abr_config, network);
    }
    adaptTimeout(profile.firstframe_timeout, network, global.firstframe_timeout,
                 filter.firstframe_extra_timeout, filter.rtt_segmentation_50_firstframe_extra_timeout);
    adaptTimeout(profile.rtsplay_udp_start_timeout, network, global.udp_start_timeout,
                 filter.udp_start_extra_timeout, filter.rtt_segmentation_50_udp_extra_timeout);
    // 0 or a missing entry keeps the switches that the profile already has.
    if (const auto switches = network.queryValueByNqe<int64_t>(global.tavro_switch, 0); switches > 0)
        profile.tavro_switch = switches;
    // Unlike the values above, this one is written in every case, with 1 where the list has
    // nothing for the level.
    filter.miniSdpType = network.queryValueByNqe(filter.net_effective_connection_minisdp_type, 1);
    const TesselJSONObject& updated = profile.toJSON(false);
    TESSEL_LOGD(logId, "nqeType: %d, RtcProfileParameter update: %s", network.level,
                updated.toString(4).c_str());

    adaptJitterBuffer(params, network);
}

}  // namespace tesselplayer::module
