// The two summaries: session_stop for one attempt to play, play_stop for all of them.
#include <charconv>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "core/json/TesselLoggerUtils.h"
#include "module/config/TesselConfig.h"
#include "module/config/TesselStrategySDKConfig.h"
#include "module/config/TesselVexaHooks.h"
#include "report/events/TesselEventFields.h"

namespace tesselplayer::module::events {

namespace {

using base::TesselJSONArray;
using base::TesselLoggerUtils;
using base::TesselUtils;
using base::TesselVexaHooks;

// Flow sizes go out as counted when ferrio.play is above 0, otherwise as 0. With ferrio.play 0, a
// counted size of 5000 is reported as 0.
int64_t ifProxied(const Sources& s, int64_t size) { return s.play.ferrio.play > 0 ? size : 0; }

// An end of 0 or less marks a stall that is still open, so it is measured up to s.now. With start
// 2000, end 0 and now 5000 the span is 2000 to 5000; with end 3000 it is 2000 to 3000.
int64_t stallDuration(const Sources& s, const TesselTimeSpan& stall) {
    return s.play.waitedBetween(stall.start, stall.end > 0 ? stall.end : s.now);
}

// closedTime must leave out the visit that is still open, because that one is added here and would
// count twice. With 4000 closed and a visit open for the last 2500 the result is 6500; outside the
// room it stays 4000.
int64_t roomPlayTime(const Sources& s, int64_t closedTime, int64_t openSince) {
    return closedTime + (s.player.isInRoom ? timeBetween(openSince, s.now) : 0);
}

// The session

// These get the prefix "session_stop_" where they are merged into play_stop, which has such keys itself.
constexpr Field kSessionResult[] = {
    FIELD("index", s.play.sessions.reportCount),
    FIELD("code", s.session.code),
    FIELD("error_msg", s.session.errorMsg),
    FIELD("is_stream_received", int{s.identity.hasFirstFrame}),
    FIELD("render_fail_type", s.session.renderFailType),
    FIELD("start", s.session.start),
    FIELD("sdk_dns_analysis_end", sessionDnsEnd(s)),
    FIELD("hit_node_optimize", int{s.play.dns.hitNodeOptimize}),
    FIELD("evaluator_symbol", s.play.dns.evaluatorSymbol),
    FIELD("hardware_decode", hardwareDecode(s)),
    FIELD("sr_used", 0),
    FIELD("sharpen_used", 0),
    FIELD("first_sei_delay", s.log.stopFirstSeiDelay),
    STALLS("", "", s.session.stalls.buffering),

    FIELD("play_size", s.log.videoPlaySize),
    FIELD("http_flow_size", ifProxied(s, s.log.sessionFlows.httpFlowSize)),
    FIELD("p2p_flow_size", ifProxied(s, s.log.sessionFlows.p2pFlowSize)),
    FIELD("p2p_mobile_flow_size", ifProxied(s, s.log.sessionFlows.p2pMobileFlowSize)),
    FIELD("http_patch_dts_size", ifProxied(s, s.play.ferrio.httpPatchDtsSize)),
    FIELD("http_substream_size", ifProxied(s, s.play.ferrio.httpSubstreamSize)),
    FIELD("httpio_play_time", s.log.sessionFlows.httpioPlayTime),
    FIELD("p2pio_play_time", s.log.sessionFlows.p2pioPlayTime),
    FIELD("p2p_flv_detail", s.session.p2pFlvDetail),
};

// Both events use this group: makePlayStop puts the keys bare, makeSessionSummary behind its
// prefix.
constexpr Field kCellular[] = {
    FIELD("cellular_total_download_size", s.play.host.networkSwitch.cellularTotalDownloadSize),
    FIELD("cellular_play_time", s.play.host.networkSwitch.cellularPlayTime),
};

// isStreamReceived decides between two rows. Before it is set, play_time_on_no_frame counts the
// wait since the session's start and room_play_time_ms is 0; afterwards it is the other way round.
constexpr Field kSessionTimes[] = {
    FIELD("play_time", timeBetween(s.session.firstFrameRenderEnd, s.now)),
    FIELD("play_time_on_no_frame",
          s.session.isStreamReceived ? 0 : s.play.waitedBetween(s.session.start, s.now)),
    FIELD("first_stall_time", timeBetween(s.session.firstFrameRenderEnd, s.session.firstStall.start)),
    FIELD("first_stall_duration", stallDuration(s, s.session.firstStall)),
    FIELD("room_play_time_ms", s.session.isStreamReceived
                                   ? roomPlayTime(s, s.session.roomPlayTime, s.session.roomPlayStartTime)
                                   : 0),
};

// These keys get no prefix, not even in the merged summary. displayTimes.other is dereferenced for
// its value, so the condition on that row has to stay with it. session_duration_time counts from
// identity.startTime, not from session.start.
constexpr Field kSessionDetails[] = {
    FIELD("session_duration_time", s.now - s.identity.startTime),
    FIELD("player_dns_analysis_end", s.log.playerDnsAnalysisEnd),
    FIELD("tcp_connect_end", s.play.address.cdnPlayUrl == kNoText ? s.log.tcpConnectEnd : tcpConnectEnd(s)),
    FIELD("tcp_first_package_end", s.log.tcpFirstPackageEnd),
    FIELD("first_frame_render_end", s.session.firstFrameRenderEnd),
    FIELD("first_audio_frame_end", s.session.firstAudioFrameEnd),
    FIELD("total_download_size", s.log.totalDownloadSize),
    FIELD("network_timeout", s.play.networkTimeout),

    FIELD("switch_cellular_reason", s.play.host.networkSwitch.cellularReason),
    FIELD("switch_cellular_detail", s.play.host.networkSwitch.cellularDetail),
    FIELD("switch_cellular_result", s.play.host.networkSwitch.cellularResult),
    FIELD("switch_default_reason", s.play.host.networkSwitch.defaultReason),
    FIELD("switch_default_detail", s.play.host.networkSwitch.defaultDetail),
    FIELD("switch_default_result", s.play.host.networkSwitch.defaultResult),

    FIELD("initial_play_time", s.play.displayTimes.initial),
    FIELD("small_window_play_time", s.play.displayTimes.smallWindow),
    FIELD_IF(s.play.displayTimes.other, "display_model_other_time", *s.play.displayTimes.other),
    FIELD("preview_play_time", 0),
    FIELD("preview_preplay_play_time", 0),
    FIELD("inner_play_time", 0),
    FIELD("inner_preplay_play_time", 0),
    FIELD("background_watching_time", 0),
};

// Put when EnableRenderStall is 0. When it is 1, makePlayStop adds kMeteredRenderStalls to the
// play's event instead.
constexpr Field kSessionRenderStalls[] = {
    STALLS("audio_render_", "", s.session.stalls.render.audio),
    STALLS("video_render_", "", s.session.stalls.render.video),
};

constexpr Field kSessionOnly[] = {
    FIELD("stop_time", s.now),
    FIELD("is_first_play", s.player.isFirstPlay),
    FIELD("svc_play", s.play.svcPlay),
    FIELD("sdk_params", s.play.sdkParams),
};

// makeSessionSummary puts its own group without the prefix, so these keys spell it out where they
// need it. http_substream_size goes out bare here, in addition to the prefixed one from
// kSessionResult. sdk_params drops out when EnableReportDataByAmbrel is 1; a missing setting reads
// as 0 and keeps it.
constexpr Field kMergedSessionOnly[] = {
    FIELD("session_stop_time", s.now),
    FIELD("session_stop_duration_time", s.now - s.identity.startTime),
    FIELD("session_stop_is_first_play", int{s.player.isFirstPlay}),
    FIELD("session_stop_enable_low_latency_flv", s.play.buffering.enableLowLatencyFlv),
    FIELD("session_stop_live_stream_session_id", s.play.sessionId),
    FIELD("http_substream_size", ifProxied(s, s.play.ferrio.httpSubstreamSize)),
    FIELD("multipath_cellular_flow_size", s.log.multipathCellularFlowSize),
    FIELD("multipath_running_status", s.log.multipathRunningStatus),
    FIELD_IF(s.params->object().optInt("EnableReportDataByAmbrel", 0) != 1, "sdk_params", s.play.sdkParams),
};

// Apart from sdk_session_stop and the retry, error and server_expr rows, the values come from
// s.log. Some log names differ from their key: tavro_signal_offer_sent is rtcOfferSendEnd, for
// one. The server_expr keys are left out when their text is empty.
constexpr Field kTavroSession[] = {
    FIELD("start_time", s.log.start),
    FIELD("sdk_session_start", s.log.tavroSessionStartTime),
    FIELD("sdk_dns_end", s.log.sdkDnsAnalysisEnd),
    FIELD("tavro_init_end", s.log.rtcInitedEnd),
    FIELD("tavro_signal_offer_created", s.log.tavroSignalOfferCreated),
    FIELD("tavro_signal_dns_analysis_end", s.log.tavroSignalDnsAnalysisEnd),
    FIELD("tavro_signal_transport_connected", s.log.tavroSignalTransportConnected),
    FIELD("tavro_signal_offer_sent", s.log.rtcOfferSendEnd),
    FIELD("tavro_signal_answer_received", s.log.rtcAnswerRecvEnd),
    FIELD("tavro_signal_answer_updated", s.log.tavroSignalAnswerUpdated),
    FIELD("rtc_start_end", s.log.rtcStartEnd),
    FIELD("tavro_data_ice_connect_start", s.log.tavroDataIceConnectStart),
    FIELD("tavro_data_ice_connected", s.log.rtcIceConnectedTime),
    FIELD("tavro_data_first_video_packet", s.log.firstVideoPackageEnd),
    FIELD("tavro_data_first_audio_packet", s.log.firstAudioPackageEnd),
    FIELD("tavro_data_first_video_frame_end", s.log.firstVideoFrameEnd),
    FIELD("tavro_data_first_audio_frame_end", s.log.firstAudioFrameEnd),
    FIELD("tavro_data_first_video_frame_decode_start", s.log.firstVideoFrameDecodeStart),
    FIELD("tavro_data_first_audio_frame_decode_start", s.log.firstAudioFrameDecodeStart),
    FIELD("tavro_data_first_video_frame_decoded", s.log.firstVideoFrameDecodeEnd),
    FIELD("tavro_data_first_video_frame_rendered", s.log.firstFrameRenderEnd),
    FIELD("tavro_first_frame_time_info", s.log.tavroFirstFrameTimeInfo),
    FIELD("sdk_session_stop", s.now),
    FIELD("retry", s.play.errors.retryCount),
    FIELD("error_code", s.play.errors.lastCode),
    FIELD_IF(!s.play.serverExprTag.empty(), "server_expr_tag", s.play.serverExprTag),
    FIELD_IF(!s.play.serverExprId.empty(), "server_expr_id", s.play.serverExprId),
};

// The count goes out in either case, the list for at most kMostListed records: 19 are listed,
// while 20 leave just the count. The count is flowRecordCount, not the size of flowRecords, so
// those two have to move together.
void putSegmentRequests(Json& event, const Sources& s) {
    constexpr int64_t kMostListed = 19;
    event.put("segement_count", s.session.flowRecordCount);
    if (s.session.flowRecordCount > kMostListed) return;
    TesselJSONArray requests;
    for (const TesselFlowRecord& record : s.session.flowRecords) {
        // A record with index 3 and resolution hd gets the id 3_hd. is_pcdn is the one value that
        // isn't the record's own: it is the EnableP2P setting, the same for the whole list.
        requests.add(Json()
                         .put("request_id", std::to_string(record.index) + "_" + record.resolution)
                         .put("request_size", record.playSizeDelta)
                         .put("play_duration", record.interval)
                         .put("suffix", record.resolution)
                         .put("codec_type", record.codecType)
                         .put("play_format", record.format)
                         .put("is_pcdn", s.params->ferrioConfig.EnableP2P.value())
                         .put("svc_type", record.svcPlay)
                         .put("p2p_xcdn_detail", record.flowInfo));
    }
    event.put("segement_request", requests);
}

// Both session events are built here and differ in kind, prefix and own group. The groups given to
// makeEvent keep their keys; the result groups after them get resultPrefix, so code becomes
// session_stop_code in the merged summary and stays code with an empty prefix.
Json makeSessionSummary(Kind kind, const Sources& s, const std::string& resultPrefix, Fields own) {
    Json event = makeEvent(kind, s,
                           {kSessionDetails, own, kPacketMilestones, kDeviceMilestones, kBuffersAtFirstFrame,
                            kSuggestions, kStreamVersion});
    // The arrays differ in length and so in type; Fields() brings them to the single type a braced
    // list in a range for needs. The key is built here, so field.put is called directly instead of
    // the put helper, which takes whole groups.
    for (const Fields group :
         {Fields(kSessionResult), Fields(kSessionTimes), Fields(kCellular), kSocketError})
        for (const Field& field : group) field.put(event, resultPrefix + std::string(field.key), s);
    if (s.params->stallMetrics.EnableRenderStall == 0) put(event, s, {kSessionRenderStalls});
    // Unless this setting is 1, the event has neither the segment count nor the list.
    if (s.config.getCorvelConfig()->mEnableReportSegementRequest.value == 1) putSegmentRequests(event, s);
    s.effects.fillEffectConfigInfo(event);
    putFerrioMetrics(event, s);
    supplySessionCommonEvent(event, s);
    return event;
}

// The play

int64_t previewEnd(const Sources& s) {
    // While the preview lasts its end is s.now; afterwards it is the recorded exitTime. A missing
    // property reads as 0 and counts as no preview.
    const bool isPreview = s.config.getPropertyConfig()->getInt("SarnexKeySetPreviewStatus", 0) == 1;
    return isPreview ? s.now : s.play.preview.exitTime;
}

// An error ends the wait just as a first frame does. After a failure without a frame,
// play_time_on_no_frame is therefore 0, not the time up to s.now.
bool isStillWaiting(const Sources& s) { return !s.play.hasFirstFrame && s.play.errors.code == 0; }

int64_t playTime(const Sources& s) { return timeBetween(s.play.firstFrameTimestamp, s.now); }

// What remains of the time since the play's first frame once the sessions' play time is taken off.
// With 60000 waited and 58500 played, 1500 remain. Nothing clamps the difference, so it can fall
// below 0; kPlayTimes leaves the key out unless it is positive.
int64_t noFrameTime(const Sources& s) {
    return s.play.waitedBetween(s.play.firstFrameTimestamp, s.now) - s.play.sessions.playTime;
}

// Averages the samples above 0 and turns bits into kilobits. Samples 2500000, 0 and 1500000 give
// 4000000 / 2 / 1000 = 2000; counting the 0 would pull that down to 1333. The sum needs 64 bits,
// as 859 samples of 2500000 already exceed 32.
int64_t averageBitrateKbps(const Sources& s) {
    int64_t sum = 0;
    int64_t count = 0;
    for (const int32_t bitrate : s.play.abr.bitrateSamples) {
        if (bitrate <= 0) continue;  // the stream data doesn't say
        sum += bitrate;
        ++count;
    }
    // count stays 0 when there are no samples above 0, and the test keeps that from dividing by
    // zero.
    return count > 0 ? sum / count / 1000 : 0;
}

// numTemporalLayers of the HEVC decoder configuration record: bits 3 to 5 of byte 21 (ISO/IEC 14496-15).
int32_t temporalLayers(const Sources& s) {
    // The text is hex with two digits a byte, so byte 21 starts at digit 42, and a record of 23
    // bytes has at least 46 digits. That length check also makes sure that digits 42 and 43 exist.
    constexpr size_t kOffset = 2 * 21;
    constexpr size_t kShortestRecord = 2 * 23;
    const std::string& hex = s.play.video.spsPpsInfo;
    // Where the stream has no record, these are the parameter sets, which begin with a start code.
    const bool isRecord = hex.starts_with("01") && hex.size() >= kShortestRecord;
    // An H.264 configuration record begins with 01 as well, so the codec has to be tested too. -1
    // says that the number isn't known and can't be taken for a parsed value, which is 0 to 7.
    if (s.play.video.codecType != "h265" || !isRecord) return -1;
    // Has to start at 0: from_chars leaves it untouched when the digits don't parse, and the
    // result is then 0.
    int32_t byte = 0;
    std::from_chars(&hex[kOffset], &hex[kOffset + 2], byte, 16);
    // The shift binds tighter than the mask. The digits 5b are 0101 1011; shifting by 3 leaves
    // 1011, and the mask keeps 011, which is 3 layers.
    return byte >> 3 & 7;
}

// Needs both the player's switch and the stream parameter. When either is off, kPlayVideo sends -1
// for the discard offset and interval, whatever the player has stored there.
bool dropsSvcLayers(const Sources& s) { return s.player.svc.enable && s.params->SVCEnabled != 0; }

// Used where an empty text should go out as kNoText. kSessionOnly sends sdkParams as it is while
// kPlaySettings passes it through here, so the two events can show the same empty setting
// differently.
std::string orNone(const std::string& text) { return text.empty() ? kNoText : text; }

Json silentStretches(const Sources& s) {
    Json stretches;
    for (const auto& [number, stretch] : s.play.audio.silentVoiceEvents)
        stretches.put(std::to_string(number), stretch);
    return stretches;
}

// Joins without a separator: the entries ab and c become abc, and the border between them is lost.
// listed() is the one that puts commas in between.
std::string concatenated(const TesselSeries<std::string>& series) {
    return TesselUtils::join(series.toVector(), "");
}

// The two sizes add the count in s.log to the one kept in sessions, so a session's bytes must be
// in just one of them at a time. 9000000 in sessions and 1000000 in the log give 10000000; a
// session found in both would count twice.
constexpr Field kPlayResult[] = {
    FIELD("code", s.play.errors.code),
    FIELD("render_fail_type", s.play.errors.renderFailType),
    FIELD("retry_count", s.play.errors.retryCount),
    FIELD("first_frame_retry_count", s.play.startUp.firstFrameRetryCount),
    FIELD("first_frame_retry_duration", s.play.startUp.firstFrameRetryDuration),
    FIELD("error_recover_count", s.play.errors.recoveries.count),
    FIELD("error_recover_time", s.play.errors.recoveries.time),
    FIELD("network_quality_behavior", concatenated(s.play.networkQualityBehavior)),
    FIELD("session_num", s.play.sessions.reportCount),
    FIELD_IF(!s.play.firstPlaySessionId.empty(), "live_stream_session_id", s.play.firstPlaySessionId),
    FIELD("total_download_size", s.play.sessions.downloadSize + s.log.totalDownloadSize),
    FIELD("play_size", s.play.sessions.playSize + s.log.videoPlaySize),
    FIELD("average_bitrate", averageBitrateKbps(s)),
    FIELD("first_sei_delay", s.log.stopFirstSeiDelay),
};

// The two no-frame waits are 0 once a frame or an error has come, and room_play_time_ms is 0 until
// a frame has. The clamps turn a negative preview span into 0; std::max needs its type spelled out
// because the literal 0 is an int.
constexpr Field kPlayTimes[] = {
    FIELD("stop_time", s.now),
    FIELD("play_time", playTime(s)),
    // What didn't begin in a preview has spent no time in it.
    FIELD("play_time_preview",
          std::max<int64_t>(timeBetween(s.play.preview.firstFrameTime, previewEnd(s)), 0)),
    FIELD("play_time_on_no_frame", isStillWaiting(s) ? s.play.waitedBetween(s.log.start, s.now) : 0),
    FIELD("play_time_on_no_frame_preview",
          isStillWaiting(s)
              ? std::max<int64_t>(s.play.waitedBetween(s.play.preview.playStartTime, previewEnd(s)), 0)
              : 0),
    FIELD("room_play_time_ms",
          s.play.hasFirstFrame ? roomPlayTime(s, s.play.roomPlayTime, s.play.roomPlayStartTime) : 0),
    FIELD("preplay_play_time_ms", 0),
    FIELD("first_stall_time", timeBetween(s.play.firstFrameTimestamp, s.play.firstStall.start)),
    FIELD("first_stall_duration", stallDuration(s, s.play.firstStall)),
    FIELD_IF(noFrameTime(s) > 0, "no_frame_time", noFrameTime(s)),
};

// The first text goes in front of the stall keys and the second behind them. Buffering has no
// prefix; demux, decode and render have one each for video and audio, and the same seven rows
// return with _preview. A new row needs its own pair of texts, or it shares its keys with another.
constexpr Field kPlayStalls[] = {
    STALLS("", "", s.play.stalls.buffering),
    STALLS("video_demux_", "", s.play.stalls.demux.video),
    STALLS("audio_demux_", "", s.play.stalls.demux.audio),
    STALLS("video_decode_", "", s.play.stalls.decode.video),
    STALLS("audio_decode_", "", s.play.stalls.decode.audio),
    STALLS("video_render_", "", s.play.stalls.render.video),
    STALLS("audio_render_", "", s.play.stalls.render.audio),
    STALLS("", "_preview", s.play.previewStalls.buffering),
    STALLS("video_demux_", "_preview", s.play.previewStalls.demux.video),
    STALLS("audio_demux_", "_preview", s.play.previewStalls.demux.audio),
    STALLS("video_decode_", "_preview", s.play.previewStalls.decode.video),
    STALLS("audio_decode_", "_preview", s.play.previewStalls.decode.audio),
    STALLS("video_render_", "_preview", s.play.previewStalls.render.video),
    STALLS("audio_render_", "_preview", s.play.previewStalls.render.audio),
    FIELD("push_audio_stall_time_0", s.play.sei.pushAudioStallTime0),
    FIELD("push_audio_stall_time_2", s.play.sei.pushAudioStallTime2),
    FIELD("push_video_stall_time_0", s.play.sei.pushVideoStallTime0),
    FIELD("push_video_stall_time_1", s.play.sei.pushVideoStallTime1),
    FIELD("push_video_stall_time_2", s.play.sei.pushVideoStallTime2),
    FIELD("push_retry_stall", s.play.sei.pushRetryStall),
};

// Each reopen after the first session with a frame has stalled both renderers too.
int32_t renderStallCount(const Sources& s, TesselStallMetric which) {
    // The enum value is the index into stallMetrics, so the array has to follow the enum's order.
    // With 4 metered stalls and a firstFrameCount of 3 the result is 4 + 3 - 1 = 6. Without
    // std::max, a play that never had a frame would come out one too low.
    return s.play.stallMetrics[static_cast<size_t>(which)].count() +
           std::max(s.play.sessions.firstFrameCount, 1) - 1;
}

constexpr Field kMeteredRenderStalls[] = {
    FIELD("audio_render_stall_count", renderStallCount(s, TesselStallMetric::kAudioRender)),
    FIELD("video_render_stall_count", renderStallCount(s, TesselStallMetric::kVideoRender)),
};

// makePlayStop reads this group through its start sources, so s.log here is startLog. The rows
// from s.play are the same under either set of sources.
constexpr Field kPlayStartUp[] = {
    FIELD("prepare_start_ts", s.play.startUp.prepareStartTs),
    FIELD("prepare_end_ts", s.play.startUp.prepareEndTs),
    FIELD("prepare_error_code", s.play.startUp.prepareErrorCode),
    FIELD("pre_back_error_code", s.play.startUp.preBackErrorCode),
    FIELD("play_start_ts", s.play.startUp.playStartTs),
    FIELD("play_end_ts", s.play.startUp.playEndTs),
    FIELD("play_latency", s.play.startUp.playLatency),
    FIELD("process_cost", s.play.startUp.processCost),
    FIELD("process_stream_data_cost", s.play.startUp.processStreamDataCost),
    FIELD("async_set_surface_cost", -1),
    FIELD("start", s.log.start),
    FIELD("sdk_dns_analysis_end", s.log.sdkDnsAnalysisEnd),
    FIELD("first_frame_render_end", s.play.firstFrameTimestamp),
    FIELD("first_audio_frame_end", s.log.firstAudioFrameRenderEnd),
    FIELD("first_frame_preplay_wait_cost", s.play.startUp.firstFramePreplayWaitCost),
    FIELD("socket_receive_buffer_size_on_first_frame", s.log.socketReceiveBufferSizeOnFirstFrame),
    FIELD("start_play_buffer_wait_time", s.play.buffering.startPlayBufferWaitTime),
};

// A row with a literal sends that same value for every play. sdk_localdns_result is left out when
// it is empty.
constexpr Field kPlayNetwork[] = {
    FIELD("network_timeout", s.play.networkTimeout),
    FIELD("sdk_dns_resolver_cost", s.play.dns.sdkDnsResolverCost),
    FIELD_IF(!s.play.dns.sdkLocalDnsResult.empty(), "sdk_localdns_result", s.play.dns.sdkLocalDnsResult),
    FIELD("pre_node_selection", s.play.dns.preNodeSelection),
    FIELD("OptMissedDomain", s.play.dns.optMissedDomain),
    FIELD("real_time_flv_ip", s.play.dns.realTimeFlvIp),
    FIELD("real_time_tavro_ip", s.play.dns.realTimeTavroIp),
    FIELD("tavro_schedule_status", s.params->TavroScheduleStatus.value()),
    FIELD("has_switched_network", 0),
    FIELD("switch_network_try_times", s.play.host.networkSwitch.tryTimes),
    FIELD("switch_network_succeed_times", 0),
    FIELD("is_change_network_type", false),
    FIELD("degrade_for_net_change", false),
    FIELD("pre_redirect_new_args", kNoText),
    FIELD("preconnect_result", kNoText),
    FIELD("preconn_error_code", -1),
    FIELD("preconn_host", kNoText),
    FIELD("preconn_ip", kNoText),
    FIELD("preconn_is_get_ip_from_preconn", 0),
};

// The flow sizes pass through ifProxied, while the play times go out as logged. playFlows has the
// play's figures where kSessionResult reads sessionFlows. An httpNotFoundTime of -1 is handed on
// as -1, since a span that ends at -1 would mean nothing.
constexpr Field kPlayProxy[] = {
    FIELD("http_flow_size", ifProxied(s, s.log.playFlows.httpFlowSize)),
    FIELD("p2p_flow_size", ifProxied(s, s.log.playFlows.p2pFlowSize)),
    FIELD("p2p_mobile_flow_size", ifProxied(s, s.log.playFlows.p2pMobileFlowSize)),
    FIELD("httpio_play_time", s.log.playFlows.httpioPlayTime),
    FIELD("p2pio_play_time", s.log.playFlows.p2pioPlayTime),
    FIELD("p2p_flv_detail", toText(s.play.ferrio.p2pFlvDetailList.toVector())),
    FIELD("ferrio_p2p_dn_used", s.play.ferrio.p2pDnUsed),
    FIELD("ferrio_p2p_up_used", s.play.ferrio.p2pUpUsed),
    FIELD("ferrio_dispatch_cost", s.log.ferrioDispatchCost),
    FIELD("http_notfound_cost",
          s.log.httpNotFoundTime == -1 ? -1 : s.play.waitedBetween(s.log.start, s.log.httpNotFoundTime)),
    FIELD("enable_p2p_and_lowlatency_adapt", s.play.ferrio.enableP2pAndLowLatencyAdapt),
    FIELD("pcdn_h2p_cache", s.play.ferrio.pcdnH2pCache),
    FIELD("pcdn_watch_threshold", s.play.ferrio.pcdnWatchThreshold),
    FIELD("ipv6_race_result", s.log.ipv6RaceResult),
    FIELD("ipv6_race_connect_cost", s.log.ipv6RaceConnectCost),
    FIELD("ipv6_race_result_ip", s.log.ipv6RaceResultIp),
    FIELD("multipath_show_push_reason", 0),
};

constexpr Field kPreloadTasks[] = {
    FIELD("preload_resource_total", 0),    FIELD("bussiness_preload_resource_total", 0),
    FIELD("preloadTaskTotal", 0),          FIELD("preloadTaskSuccess", 0),
    FIELD("preloadTaskFail", 0),           FIELD("preloadTaskNotExecute", 0),
    FIELD("call_preload_func_result", -1),
};

// In the svc rows -1 stands for not applicable: temporalLayers returns it for other codecs or a
// missing record, and dropsSvcLayers leads to it when it is false.
constexpr Field kPlayVideo[] = {
    FIELD("forbid_hevrix", s.play.video.forbidHevrix),
    FIELD("fallback_sw_dec", s.play.video.fallbackSwDec),
    FIELD("media_codec_async_output", s.play.video.mediaCodecAsyncOutput),
    FIELD("hw_dec_err", 0),
    FIELD("dynamic_frame_drop", s.play.video.dynamicFrameDrop),
    FIELD("svc_temporal_layers", temporalLayers(s)),
    FIELD("svc_discard_offset", dropsSvcLayers(s) ? s.player.svc.discardOffset : -1),
    FIELD("svc_discard_interval", dropsSvcLayers(s) ? s.player.svc.discardInterval : -1),
    FIELD("sr_used", 0),
    FIELD("sharpen_used", 0),
    FIELD("sr_predict_result", -1),
    FIELD("is_crop_live", false),
    FIELD("texturerender_error_msg", ""),
};

// A log value other than 1 makes audioWaterMarkEnable 0 and removes the three detail rows as well,
// so receivers have to expect those missing. cross_talk_info is left out while it holds kNoText.
constexpr Field kPlayAudio[] = {
    FIELD("enable_global_volume_balance", s.play.loudness.enableGlobalVolumeBalance),
    FIELD("volume_balance_type", s.play.loudness.volumeBalanceType),
    FIELD("volume_balance_strategy_type", s.play.loudness.volumeBalanceStrategyType),
    FIELD("volume_balance_target_lufs", s.play.loudness.volumeBalanceTargetLufs),
    FIELD("source_stream_luft", s.play.loudness.sourceStreamLuft),
    FIELD("source_stream_luft_peak", s.play.loudness.sourceStreamLuftPeak),
    FIELD("has_open_audio_balance_by_sei", s.play.loudness.hasOpenAudioBalanceBySei),
    FIELD("has_open_third_pub_audio_balance_by_sei", s.play.loudness.hasOpenThirdPubAudioBalanceBySei),
    FIELD("has_skip_audio_balance_bysei", s.play.loudness.hasSkipAudioBalanceBySei),
    FIELD("silent_voice_event", silentStretches(s)),
    FIELD_IF(s.play.host.crossTalkInfo != kNoText, "cross_talk_info", s.play.host.crossTalkInfo),
    FIELD("audioWaterMarkEnable", int{s.log.enableAudioWaterMark == 1}),
    FIELD_IF(s.log.enableAudioWaterMark == 1, "audioWaterMarkInitOK", s.log.audioWaterMarkInitOk),
    FIELD_IF(s.log.enableAudioWaterMark == 1, "audioWaterMarkWoking", s.log.audioWaterMarkWorking),
    FIELD_IF(s.log.enableAudioWaterMark == 1, "audioWaterMarkErrorCode", s.log.audioWaterMarkErrorCode),
};

// The first three rows share a condition and appear or stay out together.
constexpr Field kPlaySync[] = {
    FIELD_IF(s.play.avOutSync.count > 0, "av_out_sync_count", s.play.avOutSync.count),
    FIELD_IF(s.play.avOutSync.count > 0, "av_out_sync_duration", s.play.avOutSync.duration),
    FIELD_IF(s.play.avOutSync.count > 0, "av_out_sync_info", s.play.avOutSync.info),
    FIELD("av_out_diff_average_rts", 0),
};

// The hurry.type for which makePlayStop adds kSkips; other types leave those keys out.
constexpr int32_t kHurryBySkipping = 1;
constexpr Field kSkips[] = {
    FIELD("skip_count", s.play.hurry.skipCount),
    FIELD("skip_durtiaon", s.play.hurry.skipDuration),
    FIELD("skip_audio_time", s.play.hurry.skipAudioTime),
    FIELD("skip_video_time", s.play.hurry.skipVideoTime),
};

// Becomes one object under abr_decision_info. kPlayAbr tests timeOffset on behalf of the whole
// group, so if that series is empty the others go unreported even if they have entries.
constexpr Field kAbrDecisions[] = {
    FIELD("abr_time_offset_set", s.play.abr.decisions.timeOffset.toVector()),
    FIELD("abr_cur_bitrate_set", s.play.abr.decisions.curBitrate.toVector()),
    FIELD("abr_predict_bitrate_set", s.play.abr.decisions.predictBitrate.toVector()),
    FIELD("abr_cur_bandwidth_set", s.play.abr.decisions.curBandwidth.toVector()),
    FIELD("abr_predict_bandwidth_set", s.play.abr.decisions.predictBandwidth.toVector()),
    FIELD("abr_player_buffer_set", s.play.abr.decisions.playerBuffer.toVector()),
    FIELD("abr_stall_status_set", s.play.abr.decisions.stallStatus.toVector()),
};

// Puts a group into an object of its own, to be the value of a single key. Its keys can then
// repeat those of the event: kTimeSeries has a play_buffer_series beside a start_time and duration
// that belong to the series alone.
Json objectOf(const Sources& s, Fields fields) {
    Json object;
    put(object, s, {fields});
    return object;
}

// The abr_request_url and abr_switch_fail rows depend on isBrevan(), and the stream and decision
// rows on having content. abr_switch_count goes out even at 0, so a play without a switch still
// says so.
constexpr Field kPlayAbr[] = {
    FIELD("abr_switch_count", s.play.abr.switchCount),
    FIELD("abr_switch_count_info", kNoText),
    FIELD("cdn_abr_switch_performed", 0),
    FIELD("cdn_abr_switch_code", -1),
    FIELD_IF(s.play.address.isBrevan(), "abr_request_url", s.log.abrRequestUrl),
    FIELD_IF(s.play.address.isBrevan(), "abr_switch_fail", 0),
    FIELD_IF(!s.play.abr.decisions.timeOffset.empty(), "abr_decision_info", objectOf(s, kAbrDecisions)),
    FIELD_IF(!s.log.abrStreamInfo.empty(), "abr_stream_info", s.log.abrStreamInfo),
    FIELD_IF(!s.log.mirvStreamInfo.empty(), "mirv_stream_info", s.log.mirvStreamInfo),
};

// Not all of this comes from s. The strategy rows and the thread pool condition are read through
// static calls when the group is put, so two events made from equal Sources can differ here.
constexpr Field kPlaySettings[] = {
    FIELD("sdk_params", orNone(s.play.sdkParams)),
    FIELD("reduce_report_tallyx", int{isReduced(s)}),
    FIELD("halvard_common_trace", s.play.commonTrace),
    FIELD("strategy_settings_params", orNone(TesselStrategySDKConfig::getInstance().playerStrategyText)),
    FIELD("strategy_common_trace", TesselVexaHooks::getStrategyCommonTrace()),
    FIELD("strategy_ABInfo", TesselVexaHooks::getStrategyCommonTrace()),
    FIELD("perf_strategy_avg_cost", 0),
    FIELD("perf_strategy_max_cost", 0),
    FIELD("algorithmlist", kNoText),
    FIELD("use_live_threadpool", 0),
    FIELD("is_reuse_thread", s.player.isReuseThread),
    FIELD_IF(TesselConfig::getGlobalCorvelConfig()->mEnableUseCppLooperPools.value == 1, "thread_pool_size",
             s.player.threadPoolSize),
    FIELD("log_total_count_when_playing", s.play.logTotalCount),
};

// The counterpart of kPlayRtc for plays that aren't real-time. It is read through start, so the
// log times are those of startLog. The fallback times appear when fallbackType isn't 0.
constexpr Field kPlayConnect[] = {
    FIELD("player_dns_analysis_end", s.log.playerDnsAnalysisEnd),
    FIELD("tcp_connect_end", s.play.address.cdnPlayUrl.empty() ? tcpConnectEnd(s) : s.log.tcpConnectEnd),
    FIELD("tcp_first_package_end", s.log.tcpFirstPackageEnd),
    FIELD_IF(s.play.rtc.fallbackType != 0, "fallback_begin_time", s.play.rtc.fallbackBeginTime),
    FIELD_IF(s.play.rtc.fallbackType != 0, "fallback_end_time", s.play.rtc.fallbackEndTime),
};

// Real-time play has other steps, and reports them under the nearest names.
constexpr Field kPlayRtc[] = {
    FIELD("tcp_connect_end", s.log.rtcAnswerRecvEnd),
    FIELD("tcp_first_package_end", s.log.firstVideoPackageEnd),
    FIELD("first_video_package_end", s.log.firstVideoFrameEnd),
    FIELD("call_preload_func_time", s.log.callPreloadFuncTime),
    FIELD("rtc_playstop_info", s.play.rtc.playStopInfo),
};

// session_real_count is the number of summaries in hand, while session_count is a counter kept
// apart from them. The two may differ, so one can't replace the other.
constexpr Field kSessionList[] = {
    FIELD("session_params", TesselJSONArray().add(s.play.sessions.summaries)),
    FIELD("session_count", s.play.sessions.count),
    FIELD("session_real_count", s.play.sessions.summaries.size()),
};

// Receivers expect [[3,5]].
TesselJSONArray nested(const TesselSeries<int64_t>& series) {
    TesselJSONArray samples;
    for (const int64_t sample : series) samples.add(sample);
    // The inner array is moved into the outer one and must not be used afterwards. An empty series
    // still gives two levels, [[]].
    return TesselJSONArray().add(std::move(samples));
}

// The entries 3 and 5 give the text 3,5; an empty series gives kNoText.
std::string listed(const TesselSeries<std::string>& series) {
    return orNone(TesselUtils::join(series.toVector(), ","));
}

// The time is the key, so the object has room for one code per time.
Json errorsByTime(const Sources& s) {
    Json errors;
    for (const auto& [time, code] : s.play.series.errors) errors.put(std::to_string(time), code);
    return errors;
}

// Number series go out through nested(), text series through listed(). makePlayStop passes s and
// not start, so start_time and duration count from s.log.start, which may differ from the start
// that kPlayStartUp reports.
constexpr Field kTimeSeries[] = {
    FIELD("start_time", s.log.start),
    FIELD("duration", timeBetween(s.log.start, s.now)),
    FIELD("render_fps_series", nested(s.play.series.renderFps)),
    FIELD("download_bitrate_series", nested(s.play.series.downloadBitrate)),
    FIELD("play_buffer_series", nested(s.play.series.playBuffer)),
    FIELD("push_bitrate_series", nested(s.play.series.pushBitrate)),
    FIELD("push_fps_series", nested(s.play.series.pushFps)),
    FIELD("stall_series", nested(s.play.series.stalls)),
    FIELD("stall_buffer_series", nested(s.play.series.stallBuffer)),
    FIELD("push_stall_series", nested(s.play.series.pushStalls)),
    FIELD("video_stall_series", listed(s.play.series.videoStalls)),
    FIELD("audio_stall_series", listed(s.play.series.audioStalls)),
    FIELD("push_video_stall_series", listed(s.play.series.pushVideoStalls)),
    FIELD("push_audio_stall_series", listed(s.play.series.pushAudioStalls)),
    FIELD("speed_switch_series", kNoText),
    FIELD("error_series", errorsByTime(s)),
};

}  // namespace

Json makeSessionStop(const Sources& s) { return makeSessionSummary(Kind::kSessionStop, s, "", kSessionOnly); }

Json makeMergedSessionStop(const Sources& s) {
    // The prefix is joined to the result groups alone. kMergedSessionOnly has it in its own keys,
    // and would get it twice if it were put the same way.
    return makeSessionSummary(Kind::kMergedSessionStop, s, "session_stop_", kMergedSessionOnly);
}

// Adds to an event that the caller has already made; makeSessionSummary doesn't put these rows
// itself.
void putTavroSessionStop(Json& event, const Sources& s) { put(event, s, {kTavroSession}); }

// Works with two sets of sources: s for totals, stalls and outcome, start for the opening of the
// stream. The fixed groups go in first, then those that depend on settings, transport or protocol.
Json makePlayStop(const Sources& s, const TesselLogBundle& startLog, const std::string& apiName) {
    // Same as s except for the log. The values go by position, so this list has to follow when a
    // member of Sources is added or moved.
    const Sources start{s.player, s.play,    s.session, s.interval, startLog, s.identity,
                        s.config, s.effects, s.params,  s.stream,   s.now};
    Json event = makeEvent(
        Kind::kPlayStop, s,
        {kPlayResult, kPlayStalls, kPlayNetwork, kPlayProxy, kPlayVideo, kPlayAudio, kPlaySync, kPlayAbr,
         kPlaySettings, kPreloadTasks, kCellular, kSocketError, kNodeChoice, kFrameDropping, kSuggestions});
    // makeSessionSummary puts the packet, device and buffer groups with its own s. Here the same
    // tables are read through start and report startLog's values; passing s would send those of
    // s.log instead.
    put(event, start,
        {kPlayStartUp, kCdnAnswers, kPacketMilestones, kDeviceMilestones, kOpenDetails, kPreload,
         kCacheToLive, kBuffersAtFirstFrame});
    event.put("call_api_name", apiName);
    putFerrioMetrics(event, s);
    // Reads the sum back from the event, so it has to come after kPlayResult has been put.
    TESSEL_LOGD(nullptr, "total download size: %s",
                TesselUtils::groupDigits(event.optLong("total_download_size", 0), '\'').c_str());

    const auto& metrics = s.params->stallMetrics;
    // The test here is for 1 and the one in makeSessionSummary for 0, so another value puts
    // neither group.
    if (metrics.EnableRenderStall == 1) put(event, s, {kMeteredRenderStalls});
    // While the current session has no stream, the gap runs from the end recorded in sessions to
    // s.now. Once the stream is there the key is sent as 0; without the setting it is left out.
    if (metrics.EnableSessionGapTime == 1)
        event.put("last_session_gap_time",
                  s.session.isStreamReceived ? 0 : timeBetween(s.play.sessions.endTime, s.now));
    // Without the setting or without a summary, the session keys are absent rather than empty.
    if (s.play.reportSessionStopToStop > 0 && !s.play.sessions.summaries.empty())
        put(event, s, {kSessionList});
    // The real-time groups read s and the other group reads start, so the tcp keys come from s.log
    // in the first case and from startLog in the second.
    if (s.play.rtc.isRtcPlay())
        put(event, s, {kRtcMilestones, kPlayRtc});
    else
        put(event, start, {kPlayConnect});
    if (hasTrackConnections(s)) put(event, start, {kTrackMilestones});
    if (s.play.hurry.type == kHurryBySkipping) put(event, s, {kSkips});

    // Comes before the tuning, effect and time groups. For a key that the player's metrics share
    // with kPlayTimes, the time group therefore writes last, and moving this line down would
    // change that.
    event.merge(s.player.metricsFromBrix, false);
    if (isReduced(s)) put(event, s, {kTuning});
    s.effects.fillEffectConfigInfo(event);
    put(event, s, {kPlayTimes});
    if (s.play.uploadSessionSeries) event.put("session_time_series", objectOf(s, kTimeSeries));
    if (isH2Protocol(s.play.address.playProtocol)) {
        TesselLoggerUtils::mergeIfNotEmpty(event, s.play.h2Info);
        event.put("strivoRedirectIP", s.play.address.strivoRedirectIp);
    }
    return event;
}

}  // namespace tesselplayer::module::events
