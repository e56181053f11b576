// Where every part of a player reports how playing goes: the logger, with the timers of its periodic work.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "core/base/TesselHandler.h"
#include "report/logger/TesselLiveLoggerV2.h"

namespace tesselplayer::module {

// The timers run on the player's thread, which also starts and stops them.
class TesselLiveLoggerService : public TesselLiveLoggerV2, private base::TesselHandler::Callback {
public:
    TesselLiveLoggerService(const std::shared_ptr<base::TesselLooper>& looper, TesselConfig* config,
                            const TesselEffectSource& effects);
    ~TesselLiveLoggerService() override;

    void setReportInterval(int64_t ms) override;
    void setPreviewReportInterval(int64_t ms) override;

    void startPeriodicReport();  // at each session's first frame: the next report comes a whole period later
    void start();                // at the play's first frame: the timers do their work from now on
    void stopPeriodicReport();   // after onStop; also forgets the play

private:
    static constexpr int64_t kReportIntervalMs = 20000;
    static constexpr int64_t kPreviewReportIntervalMs = 5000;

    void handleMessage(const base::TesselMessage& message) override;
    void schedulePlayingReport();

    TesselConfig* const mConfig;
    const std::shared_ptr<base::TesselHandler> mHandler;
    std::atomic<bool> mStarted = false;
    std::atomic<int64_t> mReportIntervalMs = kReportIntervalMs;
    std::atomic<int64_t> mPreviewReportIntervalMs = kPreviewReportIntervalMs;
};

}  // namespace tesselplayer::module
