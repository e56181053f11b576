// The events between the first frame and the stop: the playing report, stalls, switches and errors.
#include "core/base/TesselBuildInfo.h"
#include "core/base/TesselLogLine.h"
#include "module/config/TesselConfig.h"
#include "module/quality/TesselErrorRecord.h"
#include "report/TesselFrameDelayMetrics.h"
#include "report/events/TesselEventFields.h"

namespace tesselplayer::module::events {

namespace {

// State of the play mixed with figures of the current interval, which are the rows reading
// s.interval. The expressions name s, so a row is worked out from the Sources of the report being
// made. fallback_soft_decoder, texturerender_error_msg and ntp_sync carry fixed values; the keys
// still go out because receivers know them.
constexpr Field kPlaying[] = {
    FIELD("index", s.play.playingIndex),
    FIELD("video_play_size", s.log.videoPlaySize),
    FIELD("render_fps", s.log.renderFps),
    FIELD("flvtag_based_speed", s.log.flvtagBasedSpeed),
    FIELD("video_render_type", s.log.videoRenderType),
    FIELD("fallback_soft_decoder", 0),
    FIELD("texturerender_error_msg", ""),
    FIELD("used_drm", s.play.usedDrm),
    FIELD("is_free_flow", s.play.isFreeFlow),
    FIELD("ferrio_p2p_dn_using", s.log.ferrioP2pDnUsing),

    FIELD("retry_count", s.interval.retryCount),
    FIELD("silence_detected_count", s.interval.silenceDetectedCount),
    FIELD("speed_switch_count", s.interval.speedSwitchCount),
    FIELD("speed_switch_info", s.interval.speedSwitchInfo),
    STALLS("audio_render_", "_preview", s.interval.previewStalls.render.audio),
    STALLS("video_render_", "_preview", s.interval.previewStalls.render.video),

    FIELD("first_sei_delay", s.log.firstSeiDelay),
    FIELD("push_stream_delay", s.log.streamDelay),
    FIELD("enable_sei_check", int{s.play.sei.enableCheck}),
    FIELD("hit_check_sei_source", s.play.sei.hitCheckSource),
    FIELD("ntp_push_diff", s.play.sei.ntpDiff),
    FIELD("ntp_sync", 0),

    FIELD("audiometric_info_before", s.play.audio.metricInfoBefore),
    FIELD("audiometric_info_after", s.play.audio.metricInfoAfter),
    FIELD("volume_balance_target_lufs", s.play.loudness.volumeBalanceTargetLufs),
    FIELD("volume_balance_effect_type", s.play.loudness.volumeBalanceEffectType),
};

// Unless the stall metrics report on rendering.
constexpr Field kIntervalRenderStalls[] = {
    STALLS("audio_render_", "", s.interval.stalls.render.audio),
    STALLS("video_render_", "", s.interval.stalls.render.video),
};

// What was recorded about the stall itself. Its end and the reason for recovering are not here:
// makeStall gets them from its caller.
constexpr Field kStall[] = {
    FIELD("stall_start", s.play.stall.start),
    FIELD("reason", s.play.stall.reason),
    FIELD("stall_start_sub_scene", s.play.stall.startSubScene),
    FIELD("stall_start_ver", s.play.stall.startVer),
    FIELD("video_buffer_time_stall_start", s.log.videoBufferTimeStallStart),
    FIELD("audio_buffer_time_stall_start", s.log.audioBufferTimeStallStart),
    FIELD("video_buffer_time_stall_end", s.log.videoBufferTimeStallEnd),
    FIELD("audio_buffer_time_stall_end", s.log.audioBufferTimeStallEnd),
    FIELD("last_res", s.play.abr.lastRes),
};

// Shared by makeAbrSwitch and makeBrevanSwitch, so a change here reaches both. request_url falls
// back to the play's own address while the log has no ABR one. play_time runs from the first
// rendered frame: rendered at 5000 and now 12000 gives 7000, and without a frame it is 0.
constexpr Field kAnySwitch[] = {
    FIELD("request_url", s.log.abrRequestUrl.empty() ? s.play.address.requestUrl : s.log.abrRequestUrl),
    FIELD("play_time", timeBetween(s.log.firstFrameRenderEnd, s.now)),
    FIELD("stall_count", s.play.stalls.buffering.count),
    FIELD("abr_switch_stall_time", s.play.abr.pendingSwitch.stallTime),
    FIELD("use_expect_bitrate", s.play.abr.useExpectBitrate),
    FIELD("external_smooth_switch", s.play.abr.externalSmoothSwitch),
};

// For makeAbrSwitch alone. The two tcp costs share tcpConnectEnd: DNS done at 1000, connected at
// 1040 and first package at 1100 give 40 and 60, but if the connect time is missing both become 0.
// The prev_ buffer times are the log's present values, while the cur_ figures are sent as a
// constant -1.
constexpr Field kAbrSwitch[] = {
    FIELD("abr_switch_count", s.play.abr.switchCount),
    FIELD("abr_switch_info", kNoText),
    FIELD("switch_cost", s.play.abr.switchCost),
    FIELD("close_io_cost", s.log.closeIoCost),
    FIELD("tcp_connect_cost", timeBetween(s.log.playerDnsAnalysisEnd, s.log.tcpConnectEnd)),
    FIELD("tcp_first_package_cost", timeBetween(s.log.tcpConnectEnd, s.log.tcpFirstPackageEnd)),
    FIELD("find_stream_info_cost", s.log.findStreamInfoCost),
    FIELD("prev_video_buffer_time", s.log.videoBufferTime),
    FIELD("prev_audio_buffer_time", s.log.audioBufferTime),
    FIELD("cur_video_buffer_time", -1),
    FIELD("cur_audio_buffer_time", -1),
    FIELD("cur_download_speed", -1),
};

// play_time counts from the later of the first rendered frame and the start of the ABR session, so
// waiting for the picture is not counted as playing. With a frame at 5000, a session start at 9000
// and now 12000 it is 3000; with a session start of 0 it is 7000.
constexpr Field kAbrSession[] = {
    FIELD("current_resolution", s.play.abr.currentResolution),
    FIELD("current_bitrate", s.play.abr.currentBitrate),
    FIELD("previous_resolution", s.play.abr.previousResolution),
    FIELD("previous_bitrate", s.play.abr.previousBitrate),
    FIELD("startup_type", s.play.abr.startupType),
    FIELD("switch_cost", s.play.abr.switchCost),
    FIELD("abr_switch_info", kNoText),
    FIELD("play_time", timeBetween(std::max(s.log.firstFrameRenderEnd, s.play.abr.sessionStart), s.now)),
    STALLS("", "", s.play.abr.sessionStalls),
};

// Used for both the recommendation and the restart. makePullRestartSuccess puts the same two keys
// by hand, so keep the three events in step.
constexpr Field kPullRestart[] = {
    FIELD("cmd", s.play.pullRestart.cmd),
    FIELD("mode", s.play.pullRestart.mode),
};

// Turns the numeric reason into words for makePlayerInfo; the stall event sends the raw number
// instead.
const char* stallReason(int64_t reason) {
    // -1 has to be tested on its own, or it would fall through to "decode stall".
    if (reason == -1) return "no stall";
    // 0 is the network; whatever else comes, 1 or 7 alike, reads as a decode stall.
    return reason == 0 ? "network stall" : "decode stall";
}

// Reads a push client property from the config's stream info at the current level, not from
// s.play.pushClient as the neighbouring rows do. Each call fetches the info again.
std::string pushClientText(const Sources& s, const char* key) {
    const Json info = s.config.getStreamInfo().getPushClientInfo(s.config.getLevel());
    // Two kinds of absence: no info at all gives kNoText, while info that lacks just this key
    // gives an empty string.
    return info.empty() ? kNoText : info.optString(key, "");
}

// The slow-moving part of the player info. "delay" and "sei_delay" carry the same value, and url
// prefers the current address over the CDN one. The rows read s.log; the figures that must be
// fresh are added by makePlayerInfo from its own bundle.
constexpr Field kPlayerInfo[] = {
    FIELD("plovik_version", common::TesselBuildInfo::version()),
    FIELD("player_sdk_version", s.player.playerSdkVersion),
    FIELD("Error_Code", s.play.errors.code),
    FIELD("playing_time", timeBetween(s.play.firstFrameTimestamp, s.now)),
    FIELD("first_frame_time", s.play.waitedBetween(s.log.start, s.play.firstFrameTimestamp)),
    FIELD("first_live_frame_time ", s.play.waitedBetween(s.log.start, s.log.firstLiveVideoFrameRenderEnd)),
    FIELD("audio_Buffer_Time_On_First_Frame", s.log.firstFrameAudioBufferTime),
    FIELD("waiting_Time_After_First_Frame", s.log.waitingTimeAfterFirstFrame),
    FIELD("delay", s.log.seiDelay),
    FIELD("sei_delay", s.log.seiDelay),
    FIELD("sei_source", s.log.seiSource),

    FIELD("url",
          s.play.address.currentPlayUrl.empty() ? s.play.address.cdnPlayUrl : s.play.address.currentPlayUrl),
    FIELD("domain", s.play.address.domain),
    FIELD("dns_ip", s.log.dnsIp),
    FIELD("cdn_ip", s.play.address.cdnIp),
    FIELD("play_format", formatToString(s.play.address.playFormat)),
    FIELD("play_protocol", protocolToString(s.play.address.playProtocol)),
    FIELD("Hit_Node_Optimizer", int{s.play.dns.hitNodeOptimize}),
    FIELD("Evaluator_Symbol", s.play.dns.evaluatorSymbol),
    FIELD("Is_Remote_Sorted", 0),

    FIELD("push_client_sdk_version", s.play.pushClient.sdkVersion),
    FIELD("push_client_platform", s.play.pushClient.platform),
    FIELD("push_client_model", s.play.pushClient.model),
    FIELD("push_client_os_version", s.play.pushClient.osVersion),
    FIELD("push_client_is_hardware_encode", s.play.pushClient.isHardwareEncode),
    FIELD("push_client_push_protocol", s.play.pushClient.pushProtocol),
    FIELD("push_client_qid", s.play.pushClient.qid),
    FIELD("push_client_bitrate", s.log.pushClientBitrate),
    FIELD("push_client_fps", s.log.pushClientFps),
    FIELD("push_client_resolution", pushClientText(s, "push_client_resolution")),
    FIELD("push_client_codec_type", pushClientText(s, "push_client_codec_type")),

    FIELD("Stall_Total_Count", s.play.stalls.buffering.count),
    FIELD("Stall_Total_Time", s.play.stalls.buffering.time),
    FIELD("Stall_Reason", stallReason(s.play.stall.reason)),
    FIELD("audio_Render_Stall_Total_Count", s.play.stalls.render.audio.count),
    FIELD("audio_Render_Stall_Total_Time", s.play.stalls.render.audio.time),
    FIELD("video_Render_Stall_Total_Count", s.play.stalls.render.video.count),
    FIELD("video_Render_Stall_Total_Time", s.play.stalls.render.video.time),

    FIELD("Codec_Type", s.play.video.codecType),
    FIELD("Codec_Name", s.play.video.codecName),
    FIELD("HardDecode", s.play.video.hardwareDecode),
    FIELD("width", s.play.video.width),
    FIELD("height", s.play.video.height),
    FIELD("sr_type", kNoText),
    FIELD("settings_res", s.play.abr.settingsRes),
    FIELD("enable_resolution_auto_degrade", int{s.play.abr.enableResolutionAutoDegrade}),
    FIELD("enable_volume_balance", s.params->EnableQXAPAudioEffect.value()),
    FIELD("volume_balance_type", s.play.loudness.volumeBalanceType),
    FIELD("samplerate", s.play.audio.sampleRate),
    FIELD("channels", s.play.audio.channels),
};

// Common shape of the events that concern either audio or video: the medium goes under "type", the
// one figure under the key the caller names.
Json makeOfMedium(Kind kind, const Sources& s, const char* key, int64_t value, bool isVideo) {
    Json event = makeEvent(kind, s);
    event.put("type", isVideo ? "video" : "audio").put(key, value);
    return event;
}

// For events whose own content begins with a single text; some callers add more to the result.
Json makeWithText(Kind kind, const Sources& s, const char* key, const std::string& text) {
    Json event = makeEvent(kind, s);
    event.put(key, text);
    return event;
}

}  // namespace

// The caller supplies the delay samples, as they are not part of Sources.
Json makePlaying(const Sources& s, const TesselFrameDelayMetrics& delays) {
    Json event = makeEvent(Kind::kPlaying, s, {kPlaying, kBuffersNow, kFrameDropping, kSuggestions});
    // With EnableRenderStall on, the interval's render stalls are left out here, so that they are
    // not reported twice. The _preview stalls in kPlaying go out in both cases.
    if (s.params->stallMetrics.EnableRenderStall == 0) put(event, s, {kIntervalRenderStalls});
    // This switch is global, unlike the one above, which belongs to the play's params.
    if (TesselConfig::getGlobalCorvelConfig()->mEnableLiveSeiDelayLogger.value != 0) {
        TesselFrameDelayMetrics::Delays average;
        const int32_t count = delays.getAverageDelay(average);
        // One array under one key: receivers can tell the delays apart only by position, so the
        // order render, SEI parse, receive must stay.
        event.put("live_sei_delay", std::vector{average.renderMs, average.seiParseMs, average.receiveMs});
        TESSEL_LOGD(nullptr, "delay_sample_count:%d, t:%ld-%ld-%ld", count, average.renderMs,
                    average.seiParseMs, average.receiveMs);
    }
    // The effect source is handed the event itself and fills in its part directly.
    s.effects.fillEffectNotUseReason(event);
    return event;
}

// stall_end is the caller's stallEnd and not s.now, so the event may be made later than the moment
// the stall ended.
Json makeStall(const Sources& s, int64_t stallEnd, int32_t recoverReason) {
    Json event = makeEvent(Kind::kStall, s, {kStall});
    event.put("stall_end", stallEnd).put("recover_reason", recoverReason);
    return event;
}

Json makeRenderStall(const Sources& s, int64_t stallTime, bool isVideo) {
    Json event = makeOfMedium(Kind::kRenderStall, s, "stall_time", stallTime, isVideo);
    // Only the render stall also tells how much was buffered; the demux and decode stalls carry
    // just the time.
    event.put("video_buffer_time", s.log.videoBufferTime).put("audio_buffer_time", s.log.audioBufferTime);
    return event;
}

Json makeDemuxStall(const Sources& s, int64_t stallTime, bool isVideo) {
    return makeOfMedium(Kind::kDemuxStall, s, "stall_time", stallTime, isVideo);
}

Json makeDecodeStall(const Sources& s, int64_t stallTime, bool isVideo) {
    return makeOfMedium(Kind::kDecodeStall, s, "stall_time", stallTime, isVideo);
}

Json makeRtcDecodeStall(const Sources& s, int64_t stallTime, bool isVideo) {
    // The key here is "decode_stall_time", not the "stall_time" of makeDecodeStall, so the two
    // cannot be read alike.
    return makeOfMedium(Kind::kRtcDecodeStall, s, "decode_stall_time", stallTime, isVideo);
}

// Serves several event names with one kind: the caller chooses the name and hands over the figures
// ready-made.
Json makePushStall(const Sources& s, const char* eventKey, const Json& figures,
                   const base::TesselJSONArray& pushRetryStall) {
    Json event = makeEvent(Kind::kPushStall, s);
    event.merge(figures, true);
    // Put after the merge, so the event ends up with the caller's name even if figures brings an
    // "event_key" of its own.
    event.put("event_key", eventKey).put("push_retry_stall", pushRetryStall);
    return event;
}

Json makePtsBack(const Sources& s, int64_t ptsBackDiff, bool isVideo) {
    return makeOfMedium(Kind::kPtsBack, s, "pts_back_diff", ptsBackDiff, isVideo);
}

// Describes audio decoding timestamps only: packet_type and timestamp_type are fixed, so a
// rollback of video must not be passed in.
Json makeTimestampRollback(const Sources& s, int64_t previousTs, int64_t latestTs) {
    Json event = makeEvent(Kind::kTimestampRollback, s);
    event.put("packet_type", "audio").put("timestamp_type", "dts");
    event.put("previous_ts", previousTs).put("latest_ts", latestTs);
    return event;
}

// Shares its kind with makeIndexAbnormal. Receivers tell them apart by the keys, sent_frames here
// and cur_index there, since "type" is 0 or 1 in both with a different meaning.
Json makeFrameCountAbnormal(const Sources& s, int64_t sentFrames, int64_t receivedFrames) {
    Json event = makeWithText(Kind::kStreamAbnormal, s, "stream_type", "video");
    // 1 when at least as many frames came as were sent, 0 when some are missing: 100 sent and 97
    // received give 0, 100 and 100 give 1. The cast keeps it a number instead of a JSON boolean.
    event.put("type", int{receivedFrames >= sentFrames});
    event.put("sent_frames", sentFrames).put("received_frames", receivedFrames);
    return event;
}

Json makeIndexAbnormal(const Sources& s, int64_t currentIndex, int64_t lastIndex) {
    Json event = makeWithText(Kind::kStreamAbnormal, s, "stream_type", "video");
    // 1 when the index stood still or went back, 0 when it moved forward: 5 after 5 gives 1, 9
    // after 7 gives 0.
    event.put("type", int{currentIndex <= lastIndex})
        .put("cur_index", currentIndex)
        .put("last_index", lastIndex);
    return event;
}

Json makeSkipDataInfo(const Sources& s, const Json& report) {
    Json event = makeEvent(Kind::kSkipDataInfo, s);
    event.merge(report, true);
    return event;
}

Json makeLink(const Sources& s, bool isStart) {
    return makeWithText(Kind::kLink, s, "info", isStart ? "start" : "end");
}

Json makeRecvedSpsPps(const Sources& s, const std::string& info) {
    return makeWithText(Kind::kRecvedSpsPps, s, "spspps", info);
}

// is_hdr and download_speed are in the event before score is merged, so a score holding the same
// keys meets them; moving the puts below the merge would make these values win.
Json makeVqScoreReport(const Sources& s, const Json& score) {
    Json event = makeEvent(Kind::kVqScoreReport, s);
    event.put("is_hdr", false).put("download_speed", s.log.downloadSpeed);
    event.merge(score, true);
    return event;
}

// The caller knows the target and the predicted bitrate; the rest is read from the play and its
// log. abr_switch_info stays kNoText here, whereas makeBrevanSwitch spells it out.
Json makeAbrSwitch(const Sources& s, int64_t predictBitrate, const std::string& targetResolution,
                   bool isAuto) {
    Json event = makeEvent(Kind::kAbrSwitch, s, {kAnySwitch, kAbrSwitch, kCdnAnswers});
    event.put("auto_switch", int{isAuto}).put("target_resolution", targetResolution);
    event.put("predict_bitrate", predictBitrate);
    return event;
}

// Reports a Brevan switch as an ABR switch, translating the keys of info into those of that event.
// The original keys of info are merged in as well.
Json makeBrevanSwitch(const Sources& s, const Json& info) {
    // The values go out as load_state: 1 stalled, 2 playable, 3 failed. Reordering them changes
    // the format.
    enum LoadState { kStalled = 1, kPlayable, kFailed };
    const int32_t code = s.play.errors.code;
    // A key that info lacks becomes an empty text, so the fields below are present even for an
    // incomplete info.
    const auto text = [&](const char* key) { return info.optString(key, ""); };

    Json event = makeCommon(s);
    event.merge(info, true);
    // Stamped only after the merge, so that info cannot decide which event this is. The switch
    // fields follow for the same reason.
    stamp(event, Kind::kAbrSwitch);
    put(event, s, {kAnySwitch});
    // Error code 0 gives 2, the stall code gives 1 and any other code 3. Bitrate, costs and count
    // are sent as text, unlike the numbers of makeAbrSwitch. From "hd" to "uhd", abr_switch_info
    // reads "abr_hd_to_uhd".
    event.put("load_state", code == 0                           ? kPlayable
                            : code == TesselErrorRecord::kStall ? kStalled
                                                                : kFailed)
        .put("is_auto_switch", 1)
        .put("abr_switch_info", "abr_" + text("source_resolution") + "_to_" + text("target_resolution"))
        .put("predict_bitrate", text("target_bitrate"))
        .put("tcp_connect_cost", text("tran_connect_cost"))
        .put("tcp_first_package_cost", text("tran_first_packet_cost"))
        .put("abr_switch_count", text("switch_count"));
    return event;
}

Json makeAbrSession(const Sources& s, bool isLast) {
    Json event = makeEvent(Kind::kAbrSession, s, {kAbrSession});
    // The last session adds one to the count: after 3 switches an earlier report says 3 and the
    // closing one 4. The play's own counter is not changed.
    event.put("is_last", isLast).put("abr_switch_count", s.play.abr.switchCount + int{isLast});
    return event;
}

Json makeSwitchUrl(const Sources& s, const std::string& lastUrl, const std::string& nextUrl,
                   const std::string& reason, int32_t code) {
    Json event = makeEvent(Kind::kSwitchUrl, s);
    event.put("res_bitrate", s.play.abr.resBitrate).put("last_res", s.play.abr.lastRes);
    putFerrioMetrics(event, s);
    // An empty address is sent as the four-letter text "null", not as a JSON null, so the key
    // always holds a string.
    event.put("last_cdn_play_url", lastUrl.empty() ? "null" : lastUrl);
    event.put("next_cdn_play_url", nextUrl.empty() ? "null" : nextUrl);
    event.put("code", code).put("reason", reason);
    return event;
}

Json makePullRestartRecmd(const Sources& s) { return makeEvent(Kind::kPullRestartRecmd, s, {kPullRestart}); }

Json makePullRestart(const Sources& s) {
    Json event = makeEvent(Kind::kPullRestart, s, {kPullRestart});
    const auto& restart = s.play.pullRestart;
    // Either a code or a reason is enough to send both, so code 0 with a reason is possible. With
    // neither, the stream data is added in their place.
    if (restart.code != 0 || !restart.reason.empty())
        event.put("code", restart.code).put("reason", restart.reason);
    else
        event.put("stream_data", s.player.streamData);
    return event;
}

// The code is the caller's and need not equal the one recorded in s.play.errors.
Json makePlayError(const Sources& s, int32_t code, const std::string& info) {
    Json event = makeWithText(Kind::kPlayError, s, "info", info);
    event.put("code", code);
    return event;
}

Json makeRetry(const Sources& s, int32_t code) {
    Json event = makeEvent(Kind::kRetry, s, {kSocketError});
    // "code" is what the caller passes for this retry, while "reason" is the error code recorded
    // in the play: a number, although other events send text under that key.
    event.put("code", code)
        .put("reason", s.play.errors.code)
        .put("render_fail_type", s.play.errors.renderFailType);
    return event;
}

Json makeIllegalCall(const Sources& s, const std::string& apiName) {
    return makeWithText(Kind::kIllegalCall, s, "api_name", apiName);
}

Json makeCallNotInMainThread(const Sources& s, const std::string& apiName) {
    return makeWithText(Kind::kCallNotInMainThread, s, "api_name", apiName);
}

// Takes the current bundle apart from s.log, so that buffers, speed and sizes are those of the
// moment of asking.
Json makePlayerInfo(const Sources& s, const TesselLogBundle& current) {
    // The sessions already summed up plus the running one. With 800 summed, 200 running and 900
    // reported, the size is 1000 and the delta 100. Asking does not move the reported mark, so
    // asking again does not reset the delta.
    const int64_t downloadSize = s.play.sessions.downloadSize + current.totalDownloadSize;
    // Starts from a bare object instead of makeEvent, because this is an answer and not an event
    // to be sent.
    Json info;
    put(info, s, {kPlayerInfo});
    info.put("video_Buffer_Time", current.videoBufferTime)
        .put("audio_Buffer_Time", current.audioBufferTime)
        .put("render_fps", current.renderFps)
        .put("download_Speed", current.downloadSpeed)
        .put("download_size", downloadSize)
        .put("download_size_delta", downloadSize - s.play.reported.downloadSize)
        .put("resolution", current.resolutionName);
    return info;
}

}  // namespace tesselplayer::module::events
