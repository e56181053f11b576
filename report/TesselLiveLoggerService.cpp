/*
 * Runs the periodic work of a live play as chains of delayed messages, in which each message posts
 * its successor. start() opens the gate that handleMessage() checks and may begin the series
 * chain; startPeriodicReport() begins the chains for playing reports and stall samples.
 * stopPeriodicReport() shuts the gate and ends them all.
 */
#include "report/TesselLiveLoggerService.h"

#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "module/config/TesselConfig.h"

namespace tesselplayer::module {

namespace {

enum Message : int32_t {
    LOGGER_PLAYING_REPORT = 101,
    LOGGER_SERIES_SAMPLE = 102,
    LOGGER_TAVRO_STALL_SAMPLE = 105
};

constexpr int64_t kShortestReportIntervalMs = 2000;
constexpr int64_t kSeriesSampleIntervalMs = 5000;
constexpr int64_t kStallSampleIntervalMs = 2000;

}  // namespace

TesselLiveLoggerService::TesselLiveLoggerService(const std::shared_ptr<base::TesselLooper>& looper,
                                                 TesselConfig* config, const TesselEffectSource& effects)
    : TesselLiveLoggerV2(config, effects, base::nextInstanceId()),
      mConfig(config),
      mHandler(
          std::make_shared<base::TesselHandler>(looper, static_cast<Callback*>(this), "Vq.LoggerService")) {}

// The handler has a bare pointer to this object as its callback, so it is closed and emptied
// before the members go.
TesselLiveLoggerService::~TesselLiveLoggerService() {
    mHandler->close();
    mHandler->removeCallbacksAndMessages(true);
}

// A value below 2000 is replaced by the default, not raised to 2000. A message that is already
// posted keeps its delay.
void TesselLiveLoggerService::setReportInterval(int64_t ms) {
    mReportIntervalMs = ms >= kShortestReportIntervalMs ? ms : kReportIntervalMs;
}

void TesselLiveLoggerService::setPreviewReportInterval(int64_t ms) {
    mPreviewReportIntervalMs = ms >= kShortestReportIntervalMs ? ms : kPreviewReportIntervalMs;
}

void TesselLiveLoggerService::startPeriodicReport() {
    // Without the removal, a second call would leave two chains running and double the reports.
    mHandler->removeMessages(LOGGER_PLAYING_REPORT);
    mHandler->removeMessages(LOGGER_TAVRO_STALL_SAMPLE);
    schedulePlayingReport();
    const auto params = mConfig->getCurrentSDKParam();
    if (isRtcPlay() &&
        (params->stallMetrics.EnableDownloadStall != 0 || params->stallMetrics.EnableDemuxStall != 0))
        mHandler->postEmptyMessageDelayed(LOGGER_TAVRO_STALL_SAMPLE, kStallSampleIntervalMs);
}

void TesselLiveLoggerService::start() {
    // The exchange tests and sets in one step, so of two calls only one gets to post the series
    // message.
    if (mStarted.exchange(true)) {
        TESSEL_LOGW(getId(), "already started");
        return;
    }
    const bool wantsSeries = mConfig->getPropertyConfig()->getInt("SarnexKeySetUploadSessionSeries", 0) == 1;
    getPropertyBundle()->play.uploadSessionSeries = wantsSeries;
    if (wantsSeries) mHandler->postEmptyMessageDelayed(LOGGER_SERIES_SAMPLE, kSeriesSampleIntervalMs);
}

void TesselLiveLoggerService::stopPeriodicReport() {
    // The flag goes first: a message that reaches handleMessage() from here on is dropped and
    // posts no successor.
    mStarted = false;
    mHandler->removeCallbacksAndMessages(false);
    resetBundles();
}

// The next message is posted first: the host may stop the player when it hears of this one's event.
void TesselLiveLoggerService::handleMessage(const base::TesselMessage& message) {
    if (!mStarted) return;
    switch (message.what()) {
        case LOGGER_PLAYING_REPORT:
            schedulePlayingReport();
            reportPlayingLog();
            break;
        case LOGGER_SERIES_SAMPLE:
            mHandler->postEmptyMessageDelayed(LOGGER_SERIES_SAMPLE, kSeriesSampleIntervalMs);
            sampleSessionSeries();
            break;
        case LOGGER_TAVRO_STALL_SAMPLE:
            mHandler->postEmptyMessageDelayed(LOGGER_TAVRO_STALL_SAMPLE, kStallSampleIntervalMs);
            onTavroStallSampling();
            break;
    }
}

void TesselLiveLoggerService::schedulePlayingReport() {
    // Chosen anew for each message, so a change shows after the pending one. RTC plays use the
    // preview interval unless EnableReduceReportTallyx is 1.
    const bool isOften = isRtcPlay() && mConfig->getCurrentSDKParam()->EnableReduceReportTallyx != 1;
    mHandler->postEmptyMessageDelayed(LOGGER_PLAYING_REPORT,
                                      isOften ? mPreviewReportIntervalMs : mReportIntervalMs);
}

}  // namespace tesselplayer::module
