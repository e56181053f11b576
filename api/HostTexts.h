// Makes what the player works with from the descriptions and JSON texts that a host hands in.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "api/include/OrvaneStreamData.h"
#include "module/config/TesselConfig.h"

namespace tesselplayer::orvane {

// Stream data in JSON: for one FLV address, and for the host's lists.
std::string describeStream(const std::string& url);
std::string describeStream(int32_t logId, const OrvaneStreamData& streamData);

// Leaves out hosts without a name or without addresses.
module::TesselConfig::HostIpMap parseHostIpMap(int32_t logId, const std::string& json);

// What the reports keep of the host's account of sound that came from the wrong player.
std::string summarizeCrossTalk(const std::string& json, int64_t nowMs);

}  // namespace tesselplayer::orvane
