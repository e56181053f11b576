#include "report/logger/TesselLoggerState.h"

#include <atomic>

#include "core/base/TesselDeviceInfo.h"
#include "core/base/TesselUuid.h"
#include "report/TesselEventLog.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONObject;

void logSummary(int32_t id, const std::string& key, const TesselJSONObject& event) {
    const std::string format = event.optString("play_format", "");
    const auto number = [&](const char* name) { return event.optLong(name, 0); };
    if (key == "retry" || key == "playing" || key == "play_stop" || key == "demux_stall" ||
        key == "session_stop") {
        TESSEL_LOGI(
            id,
            "event_key: %s, play_format: %s, play_time: %ld ms, stall_time: %ld ms, stopPlayerCost: %ld ms",
            key.c_str(), format.c_str(), number("play_time"), number("stall_time"),
            number("stop_player_cost"));
    } else if (key == "first_frame" || key == "session_first_frame") {
        TESSEL_LOGI(id,
                    "event_key: %s, play_format: %s, ferrio_play: %ld, first_video_frame_decode_end: %ld, "
                    "first_video_package_end: %ld, player_dns_analysis_end: %ld, tcp_connect_end: %ld, "
                    "tcp_first_package_end: %ld",
                    key.c_str(), format.c_str(), number("ferrio_play"),
                    number("first_video_frame_decode_end"), number("first_video_package_end"),
                    number("player_dns_analysis_end"), number("tcp_connect_end"),
                    number("tcp_first_package_end"));
    } else {
        TESSEL_LOGI(id, "event_key: %s, play_format: %s", key.c_str(), format.c_str());
    }
}

// What ties the events of all players of a process together.
void addEventCommonParams(TesselJSONObject& event) {
    static const auto& appSessionUuid = *new std::string(base::TesselUuid::generate().toString(""));
    static std::atomic<int64_t> eventIndex;
    event.put("app_session_uuid", appSessionUuid).put("event_index", ++eventIndex);
    event.put("os", base::TesselDeviceInfo::getOsName());
}

}  // namespace

int64_t TesselLoggerState::number(const TesselOptionKey& key, int32_t defaultValue) const {
    return mediaPlayer ? mediaPlayer->getNumber(key, defaultValue) : defaultValue;
}

std::string TesselLoggerState::text(const TesselOptionKey& key, const std::string& defaultValue) const {
    return mediaPlayer ? mediaPlayer->getStringOption(key, defaultValue) : defaultValue;
}

events::Sources TesselLoggerState::sources(int64_t time) {
    if (mediaPlayer) play.audio.volumeSetting = mediaPlayer->getVolume();
    return {player,
            play,
            session,
            interval,
            log,
            identity,
            config,
            effects,
            config.getCurrentSDKParam(),
            config.getStreamInfo().getStreamInfo(),
            time};
}

void TesselLoggerState::emit(Json event, const char* logType) {
    const std::string key = event.optString("event_key", "");
    logSummary(id, key, event);
    ++play.logTotalCount;
    addEventCommonParams(event);
    if (key == "playing") lastPlayingEvent = event;
    mutex.defer([weakLog = eventLog, event = std::move(event), logType]() mutable {
        if (const auto target = weakLog.lock()) target->reportMonitorLog(std::move(event), logType);
    });
}

void TesselLoggerState::tellObserver(std::function<void(orvane::OrvaneObserver&, orvane::Orvane*)> notice) {
    mutex.defer([weakObserver = observer, owner = owner, notice = std::move(notice)] {
        if (const auto target = weakObserver.lock()) notice(*target, owner);
    });
}

int32_t TesselLoggerState::renderFailType(int64_t firstVideoTime, int64_t firstAudioTime) {
    return (firstVideoTime > 0 ? 0 : 1) + (firstAudioTime > 0 ? 0 : 2);
}

void TesselLoggerState::updateRenderFailType() {
    play.errors.renderFailType = renderFailType(log.firstFrameRenderEnd, log.firstAudioFrameRenderEnd);
}

void TesselLoggerState::countDisplayTime(int64_t time) {
    Play::DisplayTimes& times = play.displayTimes;
    const int64_t since = std::max(std::exchange(times.countedUntil, time), session.firstFrameRenderEnd);
    if (!session.isStreamReceived) return;
    switch (player.displayModel) {
        case Player::DisplayModel::kInitial:
            times.initial += time - since;
            break;
        case Player::DisplayModel::kSmallWindow:
            times.smallWindow += time - since;
            break;
        case Player::DisplayModel::kOther:
            times.other = times.other.value_or(0) + time - since;
            break;
    }
}

void TesselLoggerState::recordFlow(Json flowInfo, bool keep) {
    const std::string detail = flowInfo.put("session_id", play.sessionId).toString();
    if (keep) {
        session.p2pFlvDetail = detail;
        play.ferrio.p2pFlvDetailList.add(detail);
    }
    session.flowRecords.add({
        .index = session.flowRecordCount++,
        .interval = std::max<int64_t>(timeBetween(session.lastFlowUpdateTime, now()), 0),
        .playSizeDelta = log.videoPlaySize - session.lastFlowPlaySize,
        .downloadSizeDelta = log.totalDownloadSize - session.lastFlowDownloadSize,
        .svcPlay = play.svcPlay,
        .resolution = resolutionToString(config.getResolution()),
        .codecType = play.video.codecType,
        .format = formatToString(play.address.playFormat),
        .flowInfo = detail,
    });
}

void TesselLoggerState::recordDefaultFlow(bool keep) {
    recordFlow(
        flow.createDefaultFlowInfo(timeBetween(session.firstFrameRenderEnd, now()), log.totalDownloadSize),
        keep);
}

}  // namespace tesselplayer::module
