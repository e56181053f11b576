#include "report/events/TesselEventFields.h"

#include <array>
#include <atomic>
#include <cstdlib>

#include "core/base/TesselBuildInfo.h"
#include "core/base/TesselDeviceInfo.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"

namespace tesselplayer::module::events {

namespace {

using base::TesselUtils;
using common::TesselBuildInfo;

constexpr size_t kKinds = static_cast<size_t>(Kind::kCount);

const char* keyOf(Kind kind) {
    switch (kind) {
        // clang-format off
        case Kind::kStartPlay: return "start_play";
        case Kind::kSessionStart: return "session_start";
        case Kind::kPrepareResult: return "prepare_result";
        case Kind::kLivePreload: return "live_preload";
        case Kind::kFirstFrame: return "first_frame";
        case Kind::kSessionFirstFrame: return "session_first_frame";
        case Kind::kFirstFrameFailed: return "first_frame_failed";
        case Kind::kFirstFrameLive: return "first_frame_live";
        case Kind::kPlaying: return "playing";
        case Kind::kStall: return "stall";
        case Kind::kRenderStall: return "render_stall";
        case Kind::kDemuxStall: return "demux_stall";
        case Kind::kDecodeStall: return "decode_stall";
        case Kind::kRtcDecodeStall: return "rtc_decode_stall";
        case Kind::kPushStall: return "push_stall";
        case Kind::kPtsBack: return "stall";  // told from the other by its "pts_back_diff"
        case Kind::kTimestampRollback: return "timestamp_rollback";
        case Kind::kStreamAbnormal: return "stream_abnormal";
        case Kind::kSkipDataInfo: return "skip_data_info";
        case Kind::kLink: return "link";
        case Kind::kRecvedSpsPps: return "recved_spspps";
        case Kind::kVqScoreReport: return "vqscore_report";
        case Kind::kAbrSwitch: return "abr_switch";
        case Kind::kAbrSession: return "abr_session";
        case Kind::kSwitchUrl: return "switch_url";
        case Kind::kPullRestartRecmd: return "pull_restart_recmd";
        case Kind::kPullRestart: return "pull_restart";
        case Kind::kPullRestartSuccess: return "pull_restart_success";
        case Kind::kPlayError: return "play_error";
        case Kind::kRetry: return "retry";
        case Kind::kIllegalCall: return "illegal_call";
        case Kind::kCallNotInMainThread: return "call_not_in_main_thread";
        case Kind::kSessionStop: return "session_stop";
        case Kind::kPlayStop: return "play_stop";
        case Kind::kMergedSessionStop:
        case Kind::kCount: break;
            // clang-format on
    }
    return nullptr;
}

std::string twoDecimals(float value) { return TesselUtils::printDouble(value, std::chars_format::fixed, 2); }

std::string hashCodeToHex(int32_t value) {
    std::array<char, 8> digits;
    const auto end = std::to_chars(digits.begin(), digits.end(), static_cast<uint32_t>(value), 16).ptr;
    return std::string("0x").append(digits.begin(), end);
}

int32_t hostProperty(const Sources& s, const char* key) {
    return s.config.getPropertyConfig()->getInt(key, 0);
}

const std::vector<int32_t>& policyIds(const Sources& s) {
    return s.stream->common.common_trace.mirelle_device_policy_ids.value();
}

std::string joinNumbers(const std::vector<int32_t>& numbers) {
    std::vector<std::string> texts;
    for (const int32_t number : numbers) texts.push_back(std::to_string(number));
    return TesselUtils::join(texts, ",");
}

// The common keys. A constant stands for what nothing in this library measures or decides.

constexpr Field kWho[] = {
    FIELD("new_orvane", 1),
    FIELD("report_version", "5"),
    FIELD("product_line", "live"),
    FIELD("plovik_version", TesselBuildInfo::version()),
    FIELD("player_sdk_version", s.player.playerSdkVersion),
    FIELD("orvane_hash_code", hashCodeToHex(s.player.orvaneHashCode)),
    FIELD("chip_board", base::TesselDeviceInfo::getBrand()),
    FIELD("client_timestamp", s.now),
    FIELD("play_time_axis", s.play.hasFirstFrame ? s.now - s.play.firstFrameTimestamp : -1),
    FIELD("live_vv_session_id", s.play.liveVvSessionId),
    FIELD("live_stream_session_id", s.play.sessionId),
    FIELD("request_id", kNoText),
    FIELD("in_main_looper", 1),
};

constexpr Field kHost[] = {
    FIELD("project_key", s.player.projectKey.empty() ? "-1" : s.player.projectKey),
    FIELD("common_tag", s.player.commonTag),
    FIELD("settings_info", s.player.settingsInfo),
    FIELD("live_stream_enter_method", s.player.enterMethod),
    FIELD("live_stream_enter_action", s.player.enterAction),
    FIELD("live_stream_enter_method_subtag", s.player.enterMethodSubtag),
    FIELD("is_preview", hostProperty(s, "SarnexKeySetPreviewStatus")),
    FIELD("is_preplay", int{hostProperty(s, "SarnexKeySetPreplayType") != 0}),
    FIELD("preplay_type", hostProperty(s, "SarnexKeySetPreplayType")),
    FIELD("is_background", s.player.isBackground),
    FIELD("mute_audio", s.player.muteAudio),
    FIELD("player_volume_setting", s.player.playerVolumeSetting),
    FIELD("volume_setting", s.play.audio.volumeSetting),
    FIELD_IF(s.player.dynamicOpenTextureRender == 1, "dynamic_open_texturerender", 1),
};

constexpr Field kConnection[] = {
    FIELD("cdn_play_url", s.play.address.cdnPlayUrl),
    FIELD("request_url", s.play.address.requestUrl),
    FIELD("headers_host", s.play.address.headersHost),
    FIELD("cdn_ip", s.play.address.cdnIp),
    FIELD("redirect_ip", s.play.address.redirectIp),
    FIELD("redirect_url", s.log.redirectUrl),
    FIELD("play_format", formatToString(s.play.address.playFormat)),
    FIELD("play_protocol", protocolToString(s.play.address.playProtocol)),
    FIELD("backup_to_origin", s.play.address.backupToOrigin),
    FIELD("cert_verify_failed", s.log.certVerifyFailed),
    FIELD("cert_verify_detail", s.log.certVerifyDetail),
    FIELD("transport_type", s.play.transportType),
    FIELD("qxnet_nqe_info", s.play.nqeInfo),
    FIELD("udp_probe_result", -1),
    FIELD("udp_probe_info", kNoText),
    FIELD("enable_rtc_play", s.play.rtc.playMode),
    FIELD("rtc_play_fallback", s.play.rtc.playFallback),
    FIELD("fallback_type", s.play.rtc.fallbackType),
    FIELD_IF(s.play.dravikTimeshift > 0, "dravik_timeshift", s.play.dravikTimeshift),
};

constexpr Field kHttp2[] = {
    FIELD("h2_context_start_cost", s.log.h2ContextStartCost),
    FIELD("h2_reused", s.log.h2Reused),
    FIELD("h2_race_result", -1),
    FIELD("h2_negotiate_protocol", ""),
    FIELD("h2_push_url_list", ""),
    FIELD("h2_pushed_stream_count", 0),
};

constexpr Field kProxy[] = {
    FIELD("enable_ferrio_play", s.play.ferrio.enablePlay),
    FIELD("ferrio_play", s.play.ferrio.play),
    FIELD("ferrio_p2p", s.play.ferrio.p2p),
    FIELD("ferrio_p2p_upload", s.play.ferrio.p2pUpload),
    FIELD_IF(s.play.ferrio.enablePlay == 1, "ferrio_error_msg", s.play.ferrio.errorMsg),
    FIELD_IF(s.play.ferrio.enablePlay == 1, "ferrio_version", s.play.ferrio.version),
    FIELD("enable_pcdn_rts", s.play.ferrio.enablePcdnRts),
    FIELD("pcdn_rts_sdk_available", s.play.ferrio.pcdnRtsSdkAvailable),
    FIELD("pcdn_rts_play", s.play.ferrio.pcdnRtsPlay),
    FIELD("pcdn_isolation_name", s.play.ferrio.pcdnIsolationName),
    FIELD("multipath_network_type", ""),
    FIELD_IF(!s.play.ferrio.abGroupIds.empty(), "ab_group_id", s.play.ferrio.abGroupIds),
};

constexpr Field kStream[] = {
    FIELD("codec_type", s.play.video.codecType),
    FIELD("codec_name", s.play.video.codecName),
    FIELD("hardware_decode", hardwareDecode(s)),
    FIELD("width", s.play.video.width),
    FIELD("height", s.play.video.height),
    FIELD("fallback_from_hdr_to_sdr", s.play.video.fallbackFromHdrToSdr),
    FIELD("is_too_large_av_diff", s.log.isTooLargeAvDiff),
    FIELD("sei_delay", s.log.seiDelay),
    FIELD("sei_source", s.log.seiSource),
    FIELD("sei_ver", s.log.seiVer),
    FIELD("channel_id", s.log.channelId),
    FIELD("sub_scene", s.log.subScene),
    FIELD("cae_category", s.play.sei.caeCategory),
    FIELD("link_info", s.play.pushClient.linkInfo),
    FIELD_IF(s.play.pushClient.fcdnResType != -1, "fcdn_res_type", s.play.pushClient.fcdnResType),
    FIELD_IF(s.play.pushClient.fcdnTransStrategy != -1, "fcdn_trans_strategy",
             s.play.pushClient.fcdnTransStrategy),
    FIELD_IF(s.stream->common.version > 0, "stream_version", s.stream->common.version.value()),
    FIELD_IF(!policyIds(s).empty(), "device_policy_ids", joinNumbers(policyIds(s))),
};

constexpr Field kResolution[] = {
    FIELD("settings_res", s.play.abr.settingsRes),
    FIELD_IF(s.play.abr.settingsRes == "auto", "auto_res", s.play.abr.currentResolution),
    FIELD("has_abr_info", s.play.abr.hasAbrInfo ? "1" : "0"),
    FIELD("enable_resolution_auto_degrade", int{s.play.abr.enableResolutionAutoDegrade}),
    FIELD("enable_preplay_smooth_switch", s.play.abr.enablePreplaySmoothSwitch),
    FIELD("live_stream_strategy_startup_bitrate_predict", s.play.abr.startupBitratePredict),
    FIELD("live_stream_strategy_smooth_switch_probe_bitrate", kNoText),
    FIELD("external_res", kNoText),
    FIELD("enable_lower_res", 0),
    FIELD("enable_low_res_startplay", 0),
};

constexpr Field kAutomaticResolution[] = {
    FIELD("abr_strategy", s.play.abr.strategy),
    FIELD("default_res_bitrate", s.play.abr.defaultResBitrate),
    FIELD("stall_count_rad", s.play.abr.stallCountRad),
};

constexpr Field kBuffering[] = {
    FIELD("start_play_buffer_threshold", s.play.buffering.startPlayBufferThreshold),
    FIELD("enable_change_start_play_buffer_advance", s.play.buffering.enableChangeStartPlayBufferAdvance),
    FIELD("check_buffering_end_advance", s.play.buffering.checkBufferingEndAdvance),
    FIELD("buffering_start_idl_time", s.play.buffering.bufferingStartIdlTime),
    FIELD("buffering_end_ignore_video", s.play.buffering.bufferingEndIgnoreVideo),
    FIELD("duration_of_start_auto_speed", s.play.buffering.durationOfStartAutoSpeed),
    FIELD("fast_open_gop_cache", s.play.buffering.fastOpenGopCache),
    FIELD("enable_low_latency_flv", s.play.buffering.enableLowLatencyFlv),
    FIELD("stall_retry_time_interval", s.play.buffering.stallRetryTimeInterval),
    FIELD("start_direct_after_prepared", 1),
    FIELD("enable_strategy_performance_optimization", s.play.strategy.enablePerformanceOptimization),
};

// What the full set adds, besides kTuning.

constexpr Field kPushClient[] = {
    FIELD("push_client_sdk_version", s.play.pushClient.sdkVersion),
    FIELD("push_client_platform", s.play.pushClient.platform),
    FIELD("push_client_os_version", s.play.pushClient.osVersion),
    FIELD("push_client_model", s.play.pushClient.model),
    FIELD("push_client_start_time", s.play.pushClient.startTime),
    FIELD("push_client_is_hardware_encode", s.play.pushClient.isHardwareEncode),
    FIELD("push_client_min_bitrate", s.play.pushClient.minBitrate),
    FIELD("push_client_max_bitrate", s.play.pushClient.maxBitrate),
    FIELD("push_client_default_bitrate", s.play.pushClient.defaultBitrate),
    FIELD("push_client_push_protocol", s.play.pushClient.pushProtocol),
    FIELD("push_client_qid", s.play.pushClient.qid),
    FIELD("push_client_hit_node_optimize", s.play.pushClient.hitNodeOptimize),
};

constexpr Field kDetails[] = {
    FIELD("biz_session_id", kNoText),
    FIELD("scene_tags", s.play.sceneTags),
    FIELD("business_type", s.play.businessType),
    FIELD("audio_codec_type", s.play.audio.codecType),
    FIELD("audio_codec_name", s.play.audio.codecName),
    FIELD("first_screen", 0),
    FIELD("dns_ip", s.log.dnsIp),
    FIELD("ip_from_player_core", int{s.play.address.ipFromPlayerCore}),
    FIELD("enable_httpDns", "0"),
    FIELD("remote_sorted", 0),
    FIELD("kelvo_response_cost", -1),
    FIELD("kelvo_first_response_cost", -1),
    FIELD("kelvo_response_status_code", -1),
    FIELD("protocol_downgraded", s.play.address.protocolDowngraded),
    FIELD("protocol_degrade_reason", s.play.address.protocolDegradeReason),
    FIELD("enable_rts_quic", s.play.rtc.enableRtsQuic),
    FIELD("enable_mini_sdp", s.play.rtc.enableMiniSdp),
    FIELD("ferrio_demuxer", s.play.ferrio.demuxer),
    FIELD("ferrio_tavro_ollen", s.play.ferrio.tavroOllen),
    FIELD("ferrio_prepare_spent", 0),
    FIELD("enable_strategy_trans_params", s.play.strategy.enableTransParams),
    FIELD("enable_use_pty", s.play.strategy.enableUsePty),
    FIELD("enable_start_init_pty", s.play.strategy.enableStartInitPty),
    FIELD("enable_strategy_httpDNS", s.play.strategy.enableHttpDns),
    FIELD("enable_strategy_httpDNS_by_localDNS_timeout", s.play.strategy.enableHttpDnsByLocalDnsTimeout),
};

constexpr Field kSessionCommon[] = {
    FIELD("reason", s.identity.reason),
    FIELD("plovik_version", TesselBuildInfo::version()),
    FIELD("live_vv_session_id", s.play.liveVvSessionId),
    FIELD("live_stream_session_id", s.identity.sessionId),
    FIELD("last_session_id", s.identity.lastSessionId),
    FIELD("is_preview", hostProperty(s, "SarnexKeySetPreviewStatus")),
    FIELD("pull_protocol", protocolToString(s.play.address.playProtocol)),
    FIELD("play_format", formatToString(s.play.address.playFormat)),
    FIELD("codec_type", s.play.video.codecType),
    FIELD("channel_id", s.log.channelId),
    FIELD("major_anchor_level", s.stream->common.major_anchor_level.value()),
};

}  // namespace

// A group that other files use too.
#define SHARED_GROUP(name, ...)                   \
    constexpr Field name##Rows[] = {__VA_ARGS__}; \
    constinit const Fields name = name##Rows

// clang-format off
SHARED_GROUP(kTuning,
    FIELD("enable_hurry", int{s.play.hurry.enabled}),
    FIELD("enable_latency_network_adapt", s.play.hurry.enableLatencyNetworkAdapt),
    FIELD("enable_skip_on_buffering_end", s.play.hurry.enableSkipOnBufferingEnd),
    FIELD("hurry_time", s.play.hurry.time),
    FIELD("hurry_type", s.play.hurry.type),
    FIELD("hurry_interval", s.play.hurry.interval),
    FIELD("hurry_once_max", s.play.hurry.onceMax),
    FIELD("hurry_cache_type", s.play.hurry.cacheType),
    FIELD("hurry_skip_start", s.play.hurry.skipStart),
    FIELD("hurry_stop_type", s.play.hurry.stopType),
    FIELD("hurry_delay_inc_threshold", s.play.hurry.delayIncThreshold),
    FIELD("min_buffer_stop_drop", s.play.hurry.minBufferStopDrop),
    FIELD("max_drop_frame_time_cost", s.play.hurry.maxDropFrameTimeCost),
    FIELD("enable_fix_pts_shift", s.play.hurry.enableFixPtsShift),
    FIELD("catch_speed", twoDecimals(s.play.hurry.catchSpeed)),
    FIELD("slow_play_time", s.play.hurry.slowPlayTime),
    FIELD("slow_speed", twoDecimals(s.play.hurry.slowSpeed)),
    FIELD("max_cache_seconds", s.play.buffering.maxCacheSeconds),
    FIELD("enable_fast_open", s.play.buffering.enableFastOpen),
    FIELD("enable_media_codec_async", s.play.video.enableMediaCodecAsync),
    FIELD("default_codec_id", s.play.video.defaultCodecId),
    FIELD("sharp", 0),
    FIELD("url_ability", s.play.address.urlAbility),
    FIELD("open_strategy_sdk", s.play.strategy.openStrategySdk),
    FIELD("enable_strategy_node_opt", s.play.strategy.enableNodeOpt),
    FIELD("enable_strategy_ipv6", s.play.strategy.enableIpv6),
    FIELD("hit_strategy_opt", s.play.dns.hitStrategyOpt));

SHARED_GROUP(kSuggestions,
    FIELD("suggest_format", formatToString(s.play.address.suggestFormat)),
    FIELD("suggest_protocol", protocolToString(s.play.address.suggestProtocol)));

SHARED_GROUP(kStreamVersion,
    FIELD_IF(s.stream->common.version != -1, "stream_version", s.stream->common.version.value()));

SHARED_GROUP(kSocketError,
    FIELD("socket_err_code", s.log.socketErrCode),
    FIELD("socket_err_type", s.log.socketErrType));

SHARED_GROUP(kNodeChoice,
    FIELD("UseRedirectedIp", s.play.address.useRedirectedIp),
    FIELD("RedirectedPort", s.play.address.redirectedPort),
    FIELD("pre_redirect_ip", s.play.address.preRedirectIp),
    FIELD("open_dns_optimizer", int{s.play.dns.openDnsOptimizer}),
    FIELD("hit_node_optimize", int{s.play.dns.hitNodeOptimize}),
    FIELD("evaluator_symbol", s.play.dns.evaluatorSymbol),
    FIELD("node_optimize_info", s.play.dns.nodeOptimizeInfo));

SHARED_GROUP(kCdnAnswers,
    FIELD("request_cdn_cached", s.log.requestCdnCached),
    FIELD("request_time_to_source", s.log.requestTimeToSource),
    FIELD("request_time_for_cdn", s.log.requestTimeForCdn));

SHARED_GROUP(kPacketMilestones,
    FIELD("http_req_finish_time", s.log.httpReqFinishTime),
    FIELD("http_res_finish_time", s.log.httpResFinishTime),
    FIELD("first_video_package_end", s.log.firstVideoPackageEnd),
    FIELD("first_audio_package_end", s.log.firstAudioPackageEnd),
    FIELD("video_first_pkt_pts", s.log.videoFirstPktPts),
    FIELD("audio_first_pkt_pts", s.log.audioFirstPktPts),
    FIELD("first_video_frame_decode_end", s.log.firstVideoFrameDecodeEnd),
    FIELD("first_audio_frame_decode_end", s.log.firstAudioFrameDecodeEnd),
    FIELD("video_param_send_outlet_time", s.log.videoParamSendOutletTime),
    FIELD("first_video_frame_send_outlet_time", s.log.firstVideoFrameSendOutletTime));

SHARED_GROUP(kDeviceMilestones,
    FIELD("prepare_block_end", s.log.prepareBlockEnd),
    FIELD("prepare_end", s.log.prepareEnd),
    FIELD("find_stream_info_start", s.log.findStreamInfoStart),
    FIELD("find_stream_info_end", s.log.findStreamInfoEnd),
    FIELD("video_first_pkt_pos", s.log.videoFirstPktPos),
    FIELD("audio_first_pkt_pos", s.log.audioFirstPktPos),
    FIELD("drop_audio_pts_diff", s.log.dropAudioPtsDiff),
    FIELD("drop_audio_cost", s.log.dropAudioCost),
    FIELD("video_render_type", s.log.videoRenderType),
    FIELD("video_device_wait_start", s.log.videoDeviceWaitStart),
    FIELD("video_device_wait_end", s.log.videoDeviceWaitEnd),
    FIELD("video_device_open_start", s.log.videoDeviceOpenStart),
    FIELD("video_device_open_end", s.log.videoDeviceOpenEnd),
    FIELD("audio_device_open_start", s.log.audioDeviceOpenStart),
    FIELD("audio_device_open_end", s.log.audioDeviceOpenEnd));

SHARED_GROUP(kOpenDetails,
    FIELD("http_open_start", s.log.httpOpenStart),
    FIELD("trans_open_start", s.log.transOpenStart),
    FIELD("socket_create_end", s.log.socketCreateEnd),
    FIELD("3xx_happen_time", s.log.redirectTime),
    FIELD("ipv6_probe_result", s.log.ipv6ProbeResult),
    FIELD("trans_strategy_params", kNoText),
    FIELD("trans_params_bandwidth", 0),
    FIELD("trans_params_bandwidth_decision", 0),
    FIELD("is_free_flow", s.play.isFreeFlow),
    FIELD("used_drm", s.play.usedDrm),
    FIELD("abr_check_enhance", s.play.abr.checkEnhance),
    FIELD("container_fps", s.play.video.containerFps),
    FIELD("set_surface_time", s.player.setSurfaceTime),
    FIELD("set_surface_cost", s.player.setSurfaceCost),
    FIELD("preplay_enter_room_timestamp", s.play.host.preplayEnterRoomTimestamp));

SHARED_GROUP(kRtcMilestones,
    FIELD("player_dns_analysis_end", s.play.rtc.dnsTimeStamp),
    FIELD("rtc_use_sdk_dns", s.play.rtc.useSdkDns),
    FIELD("tcp_connect_end", s.play.rtc.tcpConnectTimeStamp),
    FIELD("rtc_tls_handshake_end", s.play.rtc.tlsHandshakedTimeStamp),
    FIELD("tcp_first_package_end", s.play.rtc.tcpFirstPackageTimeStamp),
    FIELD("rtc_inited_end", s.log.rtcInitedEnd),
    FIELD("rtc_offer_send_end", s.log.rtcOfferSendEnd),
    FIELD("rtc_answer_recv_end", s.log.rtcAnswerRecvEnd),
    FIELD("rtc_ice_connected_time", s.log.rtcIceConnectedTime),
    FIELD("rtc_start_end", s.log.rtcStartEnd),
    FIELD("rtc_preload_result", -1));

SHARED_GROUP(kTrackMilestones,
    FIELD("video_dns_analysis_end", s.log.videoDnsAnalysisEnd),
    FIELD("audio_dns_analysis_end", s.log.audioDnsAnalysisEnd),
    FIELD("video_tcp_connect_time", s.log.videoTcpConnectTime),
    FIELD("audio_tcp_connect_time", s.log.audioTcpConnectTime),
    FIELD("video_tcp_first_packet_time", s.log.videoTcpFirstPacketTime),
    FIELD("audio_tcp_first_packet_time", s.log.audioTcpFirstPacketTime),
    FIELD("video_http_req_finish_time", s.log.videoHttpReqFinishTime),
    FIELD("audio_http_req_finish_time", s.log.audioHttpReqFinishTime),
    FIELD("video_http_res_finish_time", s.log.videoHttpResFinishTime),
    FIELD("audio_http_res_finish_time", s.log.audioHttpResFinishTime));

SHARED_GROUP(kPreload,
    FIELD("enable_preload", 0),
    FIELD("preload_init_error", 0),
    FIELD("preload_result", -998),
    FIELD("preload_task_state", 0),
    FIELD("preload_resolution", ""),
    FIELD("play_use_preload_resolution", 0),
    FIELD("preload_visit_timedelta", 0),
    FIELD("audioStrivoRequestCached", 0),
    FIELD("videoStrivoRequestCached", 0),
    FIELD("cache_hit", 0),
    FIELD("cache_open_start_time", s.log.cacheOpenStartTime),
    FIELD("cache_open_end_time", s.log.cacheOpenEndTime),
    FIELD("cache_open_cost", timeBetween(s.log.cacheOpenStartTime, s.log.cacheOpenEndTime)));

SHARED_GROUP(kCacheToLive,
    FIELD("is_stream_received", int{s.play.hasFirstFrame}),
    FIELD("is_stream_received_live", s.play.startUp.isStreamReceivedLive),
    FIELD("audioCachedNum", s.log.audioCachedNum),
    FIELD("videoCachedNum", s.log.videoCachedNum),
    FIELD("cache_read_eof_time", s.log.cacheReadEofTime),
    FIELD("live_open_start_time", s.log.liveOpenStartTime),
    FIELD("live_open_end_time", s.log.liveOpenEndTime),
    FIELD("live_read_first_pkt_time", s.log.liveReadFirstPktTime),
    FIELD("audio_live_open", s.log.audioLiveOpen),
    FIELD("video_live_open", s.log.videoLiveOpen),
    FIELD("audio_live_connect_end", s.log.audioLiveConnectEnd),
    FIELD("video_live_connect_end", s.log.videoLiveConnectEnd),
    FIELD("first_live_audio_packet_end", s.log.firstLiveAudioPacketEnd),
    FIELD("first_live_video_packet_end", s.log.firstLiveVideoPacketEnd),
    FIELD("first_live_audio_frame_render_end", 0),
    FIELD("first_live_video_frame_render_end", s.log.firstLiveVideoFrameRenderEnd),
    FIELD("cache_consume_cost", timeBetween(s.log.cacheOpenStartTime, s.log.cacheReadEofTime)),
    FIELD("live_open_cost", timeBetween(s.log.liveOpenStartTime, s.log.liveOpenEndTime)),
    FIELD("cache_live_hole", timeBetween(s.log.cacheReadEofTime, s.log.liveOpenEndTime)),
    FIELD("cache_live_read_diff", timeBetween(s.log.cacheReadEofTime, s.log.liveReadFirstPktTime)),
    FIELD("cache_live_render_diff",
          std::max<int64_t>(timeBetween(s.log.firstFrameRenderEnd, s.log.firstLiveVideoFrameRenderEnd), 0)));

SHARED_GROUP(kBuffersAtFirstFrame,
    FIELD("download_speed", s.log.firstFrameDownloadSpeed),
    FIELD("video_buffer_time", s.log.firstFrameVideoBufferTime),
    FIELD("audio_buffer_time", s.log.firstFrameAudioBufferTime),
    FIELD("wait_time", std::abs(s.log.waitingTimeAfterFirstFrame)),
    FIELD("is_waiting", int{s.log.waitingTimeAfterFirstFrame < 0}));

SHARED_GROUP(kBuffersNow,
    FIELD("download_speed", s.log.downloadSpeed),
    FIELD("video_buffer_time", s.log.videoBufferTime),
    FIELD("audio_buffer_time", s.log.audioBufferTime));

SHARED_GROUP(kFrameDropping,
    FIELD("enable_drop_frame", s.player.enableDropFrame),
    FIELD("drop_frame_min_fps", s.player.dropFrameMinFps),
    FIELD("drop_frame_rate", s.player.dropFrameRate));
// clang-format on

void put(Json& event, const Sources& s, std::initializer_list<Fields> groups) {
    for (const Fields group : groups)
        for (const Field& field : group) field.put(event, field.key, s);
}

Json makeCommon(const Sources& s) {
    Json event;
    put(event, s, {kWho, kHost, kConnection, kProxy, kStream, kResolution, kBuffering});
    if (isReduced(s))
        event.put("vvrix_degrade_hevrix", s.play.video.vvrixDegradeHevrix);
    else
        put(event, s, {kPushClient, kDetails, kTuning});
    if (s.play.abr.enableResolutionAutoDegrade || s.play.abr.hasAbrInfo)
        put(event, s, {kAutomaticResolution});
    if (isH2Protocol(s.play.address.playProtocol)) put(event, s, {kHttp2});
    s.effects.fillSuperResolutionSize(event);
    return event;
}

void stamp(Json& event, Kind kind) {
    static std::array<std::atomic<int64_t>, kKinds> counters;
    if (const char* key = keyOf(kind)) event.put("event_key", key);
    event.put("event_key_index", ++counters[static_cast<size_t>(kind)]);
}

Json makeEvent(Kind kind, const Sources& s, std::initializer_list<Fields> groups) {
    Json event = makeCommon(s);
    stamp(event, kind);
    put(event, s, groups);
    return event;
}

void supplySessionCommonEvent(Json& event, const Sources& s) {
    put(event, s, {kSessionCommon});
    TESSEL_LOGD(nullptr, "live_stream_session_id: %s", s.identity.sessionId.c_str());
    TESSEL_LOGD(nullptr, "pull_protocol: %s", protocolToString(s.play.address.playProtocol));
}

void putFerrioMetrics(Json& event, const Sources& s) {
    if (s.log.ferrioMetrics.empty()) return;
    event.put("ferrio_metrics", s.log.ferrioMetrics);
    event.merge(Json(s.log.ferrioMetrics), true);
}

bool isReduced(const Sources& s) { return s.params->EnableReduceReportTallyx == 1; }

bool hasTrackConnections(const Sources& s) {
    return s.play.address.playFormat == TesselFormat::CMAF || s.play.address.playFormat == TesselFormat::MIRV;
}

int64_t tcpConnectEnd(const Sources& s) {
    return s.play.address.playProtocol == TesselProtocol::KCP ? s.log.playerDnsAnalysisEnd
                                                              : s.log.tcpConnectEnd;
}

int64_t sessionDnsEnd(const Sources& s) {
    return s.log.sdkDnsAnalysisEnd > 0 ? std::max(s.log.sdkDnsAnalysisEnd, s.identity.startTime) : 0;
}

int32_t hardwareDecode(const Sources& s) {
    return s.play.video.hardwareDecode && s.play.video.codecType != "h266";
}

std::string toText(const std::vector<std::string>& texts) { return base::TesselJSONArray(texts).toString(); }

}  // namespace tesselplayer::module::events
