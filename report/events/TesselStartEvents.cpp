// The events from the start of a play to its first frames.
#include "core/base/TesselLogLine.h"
#include "core/json/TesselLoggerUtils.h"
#include "module/config/TesselConfig.h"
#include "report/events/TesselEventFields.h"

namespace tesselplayer::module::events {

namespace {

using base::TesselLoggerUtils;

// Common to the start of a play and of a session; each adds its own start_play_time from the table
// that follows it.
constexpr Field kStart[] = {
    FIELD("rule_ids", s.play.ruleIds),
    FIELD("set_surface_cost", s.player.setSurfaceCost),
    FIELD("stream_data", s.player.streamData),
    FIELD("origin_url", s.play.address.originUrl),
    FIELD("log_total_count_when_playing", s.play.logTotalCount),
};

// start_play_time is the start in the log here, but the session's own start in kSessionStart. The
// fast open duration is looked up in the property config and is 0 if not set there.
constexpr Field kPlayStart[] = {
    FIELD("start_play_time", s.log.start),
    FIELD("live_suggest_fastopenduration",
          s.config.getPropertyConfig()->getInt("SarnexKeySetSuggestFastOpenDuration", 0)),
    FIELD("trigger_type", s.play.startUp.triggerType),
};

constexpr Field kSessionStart[] = {
    FIELD("start_play_time", s.session.start),
    FIELD("render_type", s.params->RenderType.value()),
    FIELD("enable_open_other_codec", s.params->EnableOpenOtherCodec.value()),
    FIELD("enable_vrr", s.params->EnableVRR.value()),
};

// Also used for the first live frame, so both events count from the same start.
constexpr Field kPlayOrigin[] = {
    FIELD("start", s.log.start),
    FIELD("sdk_dns_analysis_end", s.log.sdkDnsAnalysisEnd),
};

constexpr Field kFrameShown[] = {
    FIELD("first_frame_from_player_core", s.log.firstFrameFromPlayerCore),
    FIELD("first_frame_render_end", s.log.firstFrameRenderEnd),
};

// tfo_fall_back_time takes the end of the DNS analysis when no fallback was noted: 0 noted and DNS
// done at 1200 give 1200. The conditional rows depend on DRM being used or on a Brevan address.
constexpr Field kFirstFrameDetails[] = {
    FIELD("total_cost", s.play.waitedBetween(s.log.start, s.log.firstFrameRenderEnd)),
    FIELD("first_sei_delay", s.log.seiDelay),
    FIELD("response_header_X-Server-IP", s.log.responseHeaderXServerIp),
    FIELD("response_header_Via", s.log.responseHeaderVia),
    FIELD("tfo_fall_back_time",
          s.log.tfoFallBackTime > 0 ? s.log.tfoFallBackTime : s.log.playerDnsAnalysisEnd),
    FIELD("tfo_success", s.log.tfoSuccess),
    FIELD("enable_tcp_fast_open", 0),
    FIELD("pre_connect", -1),
    FIELD("UsePreconnectIp", 0),
    FIELD_IF(s.play.usedDrm == 1, "drm_get_secret_key_end", 0),
    FIELD_IF(s.play.address.isBrevan(), "abr_startup_bitrate", s.log.abrStartupBitrate),
    FIELD_IF(s.play.address.isBrevan(), "abr_request_url", s.log.abrRequestUrl),
};

// Only for plays that are not RTC; makeWayToFirstFrame puts the RTC tables in their stead.
// tcp_connect_end goes through the helper, not straight to the log's field.
constexpr Field kConnectMilestones[] = {
    FIELD("player_open_input_start", s.log.playerOpenInputStart),
    FIELD("player_dns_analysis_end", s.log.playerDnsAnalysisEnd),
    FIELD("tcp_connect_end", tcpConnectEnd(s)),
    FIELD("tcp_first_package_end", s.log.tcpFirstPackageEnd),
};

constexpr Field kRtcFrames[] = {
    FIELD("first_audio_frame_end", s.log.firstAudioFrameEnd),
    FIELD("first_video_frame_end", s.log.firstVideoFrameEnd),
    FIELD("first_audio_frame_decode_start", s.log.firstAudioFrameDecodeStart),
    FIELD("first_video_frame_decode_start", s.log.firstVideoFrameDecodeStart),
};

// The count and the list of SPS/PPS share one condition, so they come together or not at all.
// optimize_backup_ips is the text "[]" here, but a real empty array in kSessionFirstFrame.
constexpr Field kPlayFirstFrame[] = {
    FIELD("hit_cache", int{s.play.dns.hitCache}),
    FIELD("optimize_backup_ips", "[]"),
    FIELD("first_play_time", -1),
    FIELD_IF(!s.play.video.receiveSpsPpsList.empty(), "receive_sps_pps_count",
             s.play.video.receiveSpsPpsList.size()),
    FIELD_IF(!s.play.video.receiveSpsPpsList.empty(), "receive_sps_pps_list",
             toText(s.play.video.receiveSpsPpsList.toVector())),
};

// With or without a frame.
constexpr Field kSessionOutcome[] = {
    FIELD("is_stream_received", int{s.identity.hasFirstFrame}),
    FIELD("is_vv_first_frame", s.identity.sessionCount == 0),
    FIELD("code", s.play.errors.code),
    FIELD("start", s.identity.startTime),
    FIELD("sdk_dns_analysis_end", sessionDnsEnd(s)),
};

// wait_surface_elapse is how long a decoded frame waited for its surface: decoded at 5000 and
// surface set at 5300 give 300. A surface set earlier, at 4800, would give -200 and is raised to
// 0.
constexpr Field kSessionFirstFrame[] = {
    FIELD("sdk_session_start", s.session.start),
    FIELD("session_succ_elapse", s.session.succElapse),
    FIELD("set_surface", int{s.player.setSurfaceCost >= 0}),
    FIELD("wait_surface_elapse",
          std::max<int64_t>(timeBetween(s.log.firstVideoFrameDecodeEnd, s.player.setSurfaceTime), 0)),
    FIELD("optimize_backup_ips", std::vector<std::string>()),
    FIELD("error_msg", s.session.errorMsg),
    FIELD("first_audio_packet_dts", -1),
    FIELD("previous_audio_packet_dts", -1),
    FIELD("first_audio_packet_dts_rollback", 0),
    FIELD_IF(s.play.rtc.isRtcPlay(), "tavro_first_frame_time_info", s.log.tavroFirstFrameTimeInfo),
};

// Stands in for kSessionFirstFrame when no frame came. The time without a frame counts from the
// start in the log up to now.
constexpr Field kSessionNoFrame[] = {
    FIELD("session_play_time_on_no_frame", s.play.waitedBetween(s.log.start, s.now)),
    FIELD("set_surface", int{s.player.setSurfaceCost > 0}),
    FIELD("wait_surface_elapse", 0),
    FIELD("reason", 0),
};

// The stall figures are the play's totals up to this moment, not those of an interval.
constexpr Field kFirstLiveFrame[] = {
    FIELD("first_live_frame_time", s.play.waitedBetween(s.log.start, s.log.firstLiveVideoFrameRenderEnd)),
    STALLS("buffer_", "", s.play.stalls.buffering),
    STALLS("video_decode_", "", s.play.stalls.decode.video),
    STALLS("audio_decode_", "", s.play.stalls.decode.audio),
    STALLS("video_render_", "", s.play.stalls.render.video),
    STALLS("audio_render_", "", s.play.stalls.render.audio),
};

// What the first frames of a play and of a session have in common.
Json makeWayToFirstFrame(Kind kind, const Sources& s) {
    Json event = makeEvent(kind, s,
                           {kPacketMilestones, kDeviceMilestones, kFrameShown, kFirstFrameDetails,
                            kOpenDetails, kCdnAnswers, kBuffersNow, kSuggestions, kStreamVersion});
    // RTC and ordinary connections pass different milestones, so exactly one of the two sets is
    // added.
    if (s.play.rtc.isRtcPlay())
        put(event, s, {kRtcMilestones, kRtcFrames});
    else
        put(event, s, {kConnectMilestones});
    return event;
}

// Shared by makeFirstFrame and makePullRestartSuccess. It stamps the event as a first frame, so a
// caller that reports something else must stamp it anew.
Json makePlayFirstFrame(const Sources& s, int64_t lastRetryEnd, int64_t stallTime) {
    TESSEL_LOGD(nullptr, "createFirstFrameLog, total_cost = %lld",
                static_cast<long long>(s.play.waitedBetween(s.log.start, s.log.firstFrameRenderEnd)));
    Json event = makeWayToFirstFrame(Kind::kFirstFrame, s);
    put(event, s, {kPlayOrigin, kPlayFirstFrame});
    event.put("last_retry_end", lastRetryEnd).put("stall_time", stallTime);
    // The HTTP/2 details are added only when the play used that protocol.
    if (isH2Protocol(s.play.address.playProtocol)) TesselLoggerUtils::mergeIfNotEmpty(event, s.play.h2Info);
    return event;
}

}  // namespace

Json makeStartPlay(const Sources& s) {
    return makeEvent(Kind::kStartPlay, s, {kStart, kPlayStart, kSuggestions});
}

Json makeSessionStart(const Sources& s) {
    Json event = makeEvent(Kind::kSessionStart, s, {kStart, kSessionStart, kSuggestions, kStreamVersion});
    // Comes after the tables, as in makeSessionFirstFrame, so the two events of a session get the
    // same common fields.
    supplySessionCommonEvent(event, s);
    return event;
}

Json makePrepareResult(const Sources& s, int32_t code, const Json& info) {
    Json event = makeEvent(Kind::kPrepareResult, s, {kSuggestions});
    event.put("sdk_params", s.play.sdkParams).put("stream_type", s.log.streamType);
    // The whole info is sent as one text under error_msg, whatever the result code is.
    event.put("result", code).put("error_msg", info.toString(4));
    return event;
}

Json makeLivePreload(const Sources& s, int32_t type, const Json& info) {
    Json event = makeCommon(s);
    // Merged before the stamp and preload_event, so neither the event's name nor its type is left
    // to info.
    event.merge(info, true);
    stamp(event, Kind::kLivePreload);
    event.put("preload_event", type);
    return event;
}

Json makeFirstFrame(const Sources& s, int64_t lastRetryEnd, int64_t stallTime) {
    Json event = makePlayFirstFrame(s, lastRetryEnd, stallTime);
    // Track connections and preloading are told only in the play's first frame; a successful pull
    // restart goes without them.
    if (hasTrackConnections(s)) put(event, s, {kTrackMilestones});
    const TesselFormat format = s.play.address.playFormat;
    // The preload fields are limited to FLV and CMAF plays.
    if (format == TesselFormat::FLV || format == TesselFormat::CMAF) put(event, s, {kPreload});
    return event;
}

Json makePullRestartSuccess(const Sources& s, int64_t stallTime) {
    // A stallTime of -1 means unknown, and the wait from the log's start until now takes its
    // place; 0 is a real value and is kept. There is no retry to tell of, so lastRetryEnd is 0.
    Json event =
        makePlayFirstFrame(s, 0, stallTime == -1 ? s.play.waitedBetween(s.log.start, s.now) : stallTime);
    // Renames what makePlayFirstFrame stamped as a first frame.
    stamp(event, Kind::kPullRestartSuccess);
    // Replaces the "start" that kPlayOrigin took from the log with the session's start, so this
    // has to follow the call above.
    event.put("start", s.session.start)
        .put("cmd", s.play.pullRestart.cmd)
        .put("mode", s.play.pullRestart.mode);
    return event;
}

Json makeSessionFirstFrame(const Sources& s) {
    Json event = makeWayToFirstFrame(Kind::kSessionFirstFrame, s);
    put(event, s, {kSessionOutcome, kSessionFirstFrame, kNodeChoice});
    supplySessionCommonEvent(event, s);
    return event;
}

// Goes out as the same kind of event as a session's first frame. Receivers see the difference in
// is_stream_received, which follows identity.hasFirstFrame, so that flag must be up to date when
// this is called.
Json makeSessionWithoutFirstFrame(const Sources& s) {
    return makeEvent(Kind::kSessionFirstFrame, s, {kSessionOutcome, kSessionNoFrame, kStreamVersion});
}

Json makeFirstFrameFailed(const Sources& s, int32_t reason) {
    Json event = makeEvent(Kind::kFirstFrameFailed, s);
    // start_time is the moment of this report, not the start of the play.
    event.put("start_time", s.now).put("reason", reason);
    return event;
}

// Tells of the first live frame, which may differ from the first frame shown; hence it carries
// both frame times and the stalls so far.
Json makeFirstFrameLive(const Sources& s) {
    return makeEvent(Kind::kFirstFrameLive, s,
                     {kPlayOrigin, kPacketMilestones, kFrameShown, kPreload, kCacheToLive, kFirstLiveFrame,
                      kBuffersNow, kSuggestions});
}

}  // namespace tesselplayer::module::events
