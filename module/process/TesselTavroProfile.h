// Fits the settings of a real-time play to the network: time-outs, jitter buffers and the kind of handshake.
// The stream data gives each as a list with one value for each level of network quality, or for each 50 ms of
// round-trip time.
#pragma once

#include <cstdint>
#include <string>

#include "module/config/TesselConfig.h"

namespace tesselplayer::module {

// networkInfo is a JSON text with "net_effective_connection_type", "quic_rtt" and "quic_receive_loss_rate";
// an empty one changes nothing.
void configTavroLowLatency(StreamDataResolutionLevelSDKParam& params, const std::string& networkInfo,
                           const TesselConfig::ProbeResult& probe, int32_t logId);

}  // namespace tesselplayer::module
