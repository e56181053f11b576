// The stages of the engine whose progress is metered, with all that belongs to each.
#pragma once

#include "module/config/TesselOptionKeys.h"
#include "module/quality/TesselStallMetrics.h"
#include "module/stream/StreamDataResolutionLevelSDKParam.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::module {

struct TesselStallStage {
    using Settings = StreamDataResolutionLevelSDKParam::StallMetrics;
    using Setting = base::TesselJSONClass::JSONValue<int32_t> Settings::*;

    TesselStallMetric metric;
    int32_t notice;  // with which the engine tells of a stall that has ended
    Setting enable;
    Setting threshold;
    const TesselOptionKey* updateTime;  // when the stage last made progress
    const char* key;                    // in the playing report
    const char* name;                   // in the log
};

#define STAGE(metric, notification, enable, threshold, option, key, name)                                   \
    TesselStallStage {                                                                                      \
        TesselStallMetric::metric, com::zq::qxm::notice::notification, &TesselStallStage::Settings::enable, \
            &TesselStallStage::Settings::threshold, &option, key, name                                      \
    }
// clang-format off
inline constexpr TesselStallStage kStallStages[] = {
    STAGE(kDownload, kDownloadStallMetric, EnableDownloadStall, DownloadStallThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_DOWNLOAD_UPDATE_TIME,
          "download_stall_time", "download"),
    STAGE(kAudioDemux, kDemuxAudioStallMetric, EnableDemuxStall, AudioDemuxThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_AUDIO_DEMUX_UPDATE_TIME,
          "audio_demux_stall_time", "audio demux"),
    STAGE(kVideoDemux, kDemuxVideoStallMetric, EnableDemuxStall, VideoDemuxThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_DEMUX_UPDATE_TIME,
          "video_demux_stall_time", "video demux"),
    STAGE(kAudioDecode, kDecodeAudioStallMetric, EnableDecodeStall, AudioDecodeThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_AUDIO_DECODE_UPDATE_TIME,
          "audio_decode_stall_time", "audio decode"),
    STAGE(kVideoDecode, kDecodeVideoStallMetric, EnableDecodeStall, VideoDecodeThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_DECODE_UPDATE_TIME,
          "video_decode_stall_time", "video decode"),
    STAGE(kAudioBufferControl, kAudioBufferStallMetric, EnableBufferControlStall, AudioBufferControlThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_AUDIO_BUFFER_CONTROL_UPDATE_TIME,
          "audio_buffer_control_stall_time", "audio buffer control"),
    STAGE(kVideoBufferControl, kVideoBufferStallMetric, EnableBufferControlStall, VideoBufferControlThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_BUFFER_CONTROL_UPDATE_TIME,
          "video_buffer_control_stall_time", "video buffer control"),
    STAGE(kVideoSync, kVideoSyncStallMetric, EnableSyncStall, VideoSyncStallThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_SYNC_UPDATE_TIME,
          "video_sync_stall_time", "video sync"),
    STAGE(kAudioEffectProcess, kAudioEffectStallMetric, EnableEffectProcessStall, AudioEffectProcessStallThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_AUDIO_EFFECT_PROCESS_UPDATE_TIME,
          "audio_effect_process_stall_time", "audio effect process"),
    STAGE(kVideoEffectProcess, kVideoEffectStallMetric, EnableEffectProcessStall, VideoEffectProcessStallThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_EFFECT_PROCESS_UPDATE_TIME,
          "video_effect_process_stall_time", "video effect process"),
    STAGE(kAudioRender, kAudioRenderStallMetric, EnableRenderStall, AudioRenderStallThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_AUDIO_RENDER_STALL_UPDATE_TIME,
          "audio_render_stall_time", "audio render"),
    STAGE(kVideoRender, kVideoRenderStallMetric, EnableRenderStall, VideoRenderStallThreshold,
          MEDIA_PLAYER_OPTION_STALL_METRICS_VIDEO_RENDER_STALL_UPDATE_TIME,
          "video_render_stall_time", "video render"),
};
// clang-format on
#undef STAGE

}  // namespace tesselplayer::module
