// All that a logger knows, and the steps that its operations share. The operations lie in one file for each
// concern: first frames, stalls, the playing report, SEI, bitrates, stops, questions.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "module/config/TesselConfig.h"
#include "module/config/TesselOptionKeys.h"
#include "report/TesselFrameDelayMetrics.h"
#include "report/events/TesselLoggerEvents.h"
#include "report/logger/TesselFlowAccount.h"
#include "report/logger/TesselHeldStops.h"
#include "report/logger/TesselLiveLoggerV2.h"
#include "report/logger/TesselSeiChecks.h"
#include "report/logger/TesselSyncEpisodes.h"

namespace tesselplayer::module {

// What the logger itself finds out about a play; it lives as long as the bundle's play.
struct TesselLoggerPlayRecord {
    TesselLogBundle log;
    std::optional<TesselLogBundle> startLog;  // as the session that showed the play's first frame left it
    TesselLoggerSessionBundle identity;

    TesselSeiIndexCheck seiIndexes;
    TesselTransInfoCheck transInfo;
    TesselFlowAccount flow;
    TesselSyncEpisodes renderOutOfSync{"render", "onRenderAVSyncOut"};
    TesselSyncEpisodes postProcessOutOfSync{"post process", "onPostProcessAVOut"};
    int64_t receiveOutOfSyncMs = 0;
};

// Everything here needs the mutex held.
struct TesselLoggerState : TesselLoggerPropertyBundle, TesselLoggerPlayRecord {
    using Json = base::TesselJSONObject;
    using Snapshot = TesselLogBundle::Snapshot;

    static constexpr const char* kMonitorLog = "plovik_live_client_tallyx_monitor_log";
    static constexpr const char* kWebRtcMonitorLog = "plovik_live_client_tallyx_webrtc_monitor_log";

    TesselLoggerState(TesselConfig& config, const TesselEffectSource& effects, int32_t id)
        : config(config), effects(effects), id(id) {}

    static int64_t now() { return base::TesselTime::currentTimeMs(); }
    bool isPreview() const { return config.getPropertyConfig()->getInt("SarnexKeySetPreviewStatus", 0) == 1; }
    bool reportsSessions() const { return config.getCorvelConfig()->mEnableReportSessionStop.value == 1; }

    // Up to when the viewer has been waiting, if there is something to wait for.
    int64_t waitedUntil(int64_t now) const { return play.idleSince != 0 ? play.idleSince : now; }

    // The engine's values; the default without one.
    int64_t number(const TesselOptionKey& key, int32_t defaultValue) const;
    std::string text(const TesselOptionKey& key, const std::string& defaultValue) const;
    void snapshot(Snapshot type) { log.getLogInfo(config, mediaPlayer.get(), type); }

    events::Sources sources(int64_t time = now());
    void emit(Json event, const char* logType = kMonitorLog);  // the way out of every event
    void tellObserver(std::function<void(orvane::OrvaneObserver&, orvane::Orvane*)> notice);

    // 0 sound and picture, 1 only sound, 2 only picture, 3 neither.
    static int32_t renderFailType(int64_t firstVideoTime, int64_t firstAudioTime);
    void updateRenderFailType();
    void countDisplayTime(int64_t time);
    void reportPlaying(bool isLast, int64_t time);
    void recordFlow(Json flowInfo, bool keep);
    void recordDefaultFlow(bool keep);

    TesselConfig& config;
    const TesselEffectSource& effects;
    const int32_t id;
    TesselLoggerMutex mutex;

    std::shared_ptr<TesselMetricSource> mediaPlayer;
    orvane::Orvane* owner = nullptr;
    std::weak_ptr<orvane::OrvaneObserver> observer;
    std::weak_ptr<TesselEventLog> eventLog;

    TesselHeldStops heldStops{id};
    TesselFrameDelayMetrics frameDelays;
    std::string lastSessionId = kNoText;
    Json lastPlayingEvent;
};

}  // namespace tesselplayer::module
