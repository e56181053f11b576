// Logs what a preparation starts from, so that an open can be understood from the log alone.
#pragma once

#include <cstdint>

namespace tesselplayer::module {

class TesselConfig;

void dumpConfig(const TesselConfig& config, int32_t logId);  // at debug level, and without secrets

}  // namespace tesselplayer::module
