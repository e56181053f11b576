// What the preparation of a play and the network services need of their player's quality logger (report/).
#pragma once

#include <cstdint>
#include <string>

#include "module/quality/TesselLoggerMutex.h"
#include "module/quality/TesselLoggerPropertyBundle.h"

namespace tesselplayer::module {

// Any thread.
class TesselQualityLogger {
public:
    virtual TesselLocked<TesselLoggerPropertyBundle> getPropertyBundle() = 0;

    // Less than two seconds is ignored.
    virtual void setReportInterval(int64_t ms) = 0;
    virtual void setPreviewReportInterval(int64_t ms) = 0;  // for real-time play
    virtual void updateSeiSources(const std::string& source) = 0;
    virtual void resetStallMetrics() = 0;  // before each open

    virtual void onSdkDnsAnalysisEnd(int32_t hitCache, bool hitNodeOptimize) = 0;
    virtual void updateFlowStatistics(const std::string& segments, bool keep) = 0;
    virtual void onProxyStop() = 0;  // the last moment at which the proxy knows the play's figures

    virtual bool isPreview() const = 0;
    virtual bool isRtcPlay() = 0;
    virtual bool isHitNodeOptimize() = 0;

protected:
    ~TesselQualityLogger() = default;
};

}  // namespace tesselplayer::module
