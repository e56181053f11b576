// The seam to a strategy engine that only one edition of the library carries. This edition has none: every
// hook gives its neutral answer, and its callers go by their own settings.
#pragma once

#include <cstdint>
#include <string>

#include "core/base/TesselBuildInfo.h"
#include "core/json/TesselJSON.h"
#include "module/config/FlvLowLatencyConfig.h"

namespace tesselplayer::base {

struct TesselVexaHooks {
    static bool isEditionActive() { return common::TesselBuildInfo::isVexa(); }

    // Settings and texts that the engine would supply; -1 stands for none.
    static std::string getStrategyCommonTrace() { return {}; }
    static TesselJSONArray getPreferredIps(const std::string& /*domain*/) { return {}; }
    static int64_t getStartPlayAudioBufferThresholdMs(const std::string& /*sessionId*/,
                                                      int64_t /*stallTotalCount*/,
                                                      int32_t /*retryTotalCount*/, int64_t defaultValue) {
        return defaultValue;
    }
    static int32_t getSocketReceiveBufferSize() { return -1; }
    static int32_t getLogState() { return 0; }
    static TesselJSONObject& getEventExtras(TesselJSONObject& out, int32_t, int32_t /*event code*/, int32_t,
                                            TesselJSONObject* /*event*/) {
        return out;
    }

    // The rest has no caller, since it could change nothing: further settings, and what the
    // engine would be told.
    static std::string getStrategyExtraInfo() { return {}; }
    static std::string getPlayerSettingsText() { return {}; }
    static std::string getTavroSettingsText() { return {}; }
    static module::TesselStrategy::FlvLowLatencyConfig getFlvLowLatencyConfig() { return {}; }
    static int32_t getRetryBufferSize(const std::string& /*sessionId*/) { return -1; }
    static void onLevelProcessed() {}
    static void onPlayerStop(const std::string& /*sessionId*/) {}
    static void onPlayEvent(const TesselJSONObject&) {}
    static void onLoggerEvent(const TesselJSONObject&) {}
    static void onFirstFrameEvent(const TesselJSONObject&) {}
    static void onStopEvent(const TesselJSONObject&) {}
    static void onHostResolved(const std::string& /*host and ip as JSON*/) {}
};

}  // namespace tesselplayer::base
