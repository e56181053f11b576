#include "report/TesselEngineTexts.h"

#include <algorithm>
#include <string_view>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONArray;
using base::TesselJSONObject;
using base::TesselUtils;

int64_t toNumber(std::string_view text) { return TesselUtils::toInt64(TesselUtils::trimView(text), 0); }

TesselJSONObject extractMirvStreamInfo(const std::string& info) {
    constexpr std::string_view kNames[] = {
        "video_key",
        "video_last_dts",
        "video_cur_dts",
        "vv_dts_diff",
        "audio_cur_dts",
        "av_dts_diff",
        "audio_first_pkt_ts",
        "audio_first_pkt_dts",
        "video_first_pkt_ts",
        "video_first_pkt_dts",
        "audio_open_input_cost",
        "audio_find_stream_info_cost",
        "video_open_input_cost",
        "video_find_stream_info_cost",
    };
    if (info.empty()) TESSEL_LOGW(nullptr, "extractMirvStreamInfo, info is empty");
    TesselJSONObject stream;
    for (const std::string& item : TesselUtils::split(info, ",")) {
        // Any one character may stand between name and value.
        const auto name =
            std::ranges::find_if(kNames, [&](std::string_view n) { return item.starts_with(n); });
        if (name != std::end(kNames))
            stream.put(*name, toNumber(item.substr(std::min(name->size() + 1, item.size()))));
    }
    return stream;
}

struct AudioFigure {
    const char* section;  // of the measurement
    const char* name;
    const char* group;  // of the summary
    const char* newName = name;
};

constexpr AudioFigure kAudioFigures[] = {
    {"loudness", "integrated_loudness", "loudness"},
    {"loudness", "max_mom_loud", "loudness"},
    {"loudness", "max_short_term_loud", "loudness"},
    {"rms_stats", "left_right_diff", "loudness", "left_right_rms_diff"},
    {"rms_stats", "left_total", "loudness"},
    {"rms_stats", "right_total", "loudness"},
    {"rms_stats", "peak", "loudness"},
    {"rms_stats", "minimum", "loudness"},
    {"rms_stats", "std_left", "loudness"},
    {"rms_stats", "std_right", "loudness"},
    {"rms_stats", "dynamic_range_left", "dynamicrange"},
    {"rms_stats", "dynamic_range_right", "dynamicrange"},
    {"rms_stats", "estimated_snr_left", "snr"},
    {"rms_stats", "estimated_snr_right", "snr"},
    {"rms_stats", "background_noise_left", "backgroundnoise"},
    {"rms_stats", "background_noise_right", "backgroundnoise"},
    {"cutoff_frequency", "rel_left", "cutoff_frequency"},
    {"cutoff_frequency", "rel_left_conf", "cutoff_frequency"},
    {"cutoff_frequency", "band_std_left", "cutoff_frequency"},
    {"cutoff_frequency", "rel_right", "cutoff_frequency"},
    {"cutoff_frequency", "rel_right_conf", "cutoff_frequency"},
    {"cutoff_frequency", "band_std_right", "cutoff_frequency"},
    {"phase_check", "rms_before_downmix", "phase_check"},
    {"phase_check", "rms_after_downmix", "phase_check"},
    {"phase_check", "rms_downmix_diff", "phase_check"},
};

}  // namespace

TesselJSONArray formatABRStreamInfoToJSONArray(const std::string& abrStreamInfo) {
    constexpr std::pair<std::string_view, const char*> kItems[] = {
        {"index:", "index"}, {"pts_diff:", "pts_diff"}, {"drop_dur:", "drop_dur"}, {"key:", "key_frame"}};
    if (abrStreamInfo.empty())
        TESSEL_LOGW(nullptr, "formatABRStreamInfoToJSONArray, abrStreamInfo is empty.");
    TesselJSONArray records;
    TesselJSONObject record;
    for (const std::string& item : TesselUtils::split(abrStreamInfo, ",")) {
        const auto& [marker, key] = kItems[record.size()];
        if (!item.starts_with(marker)) break;
        record.put(key, toNumber(item.substr(marker.size())));
        if (record.size() == std::size(kItems)) records.add(std::exchange(record, {}));
    }
    return records;
}

TesselJSONArray splitMirvStreamInfo(const std::string& info) {
    TesselJSONArray streams;
    for (const std::string& piece : TesselUtils::split(info, ";"))
        if (TesselJSONObject stream = extractMirvStreamInfo(piece); !stream.empty())
            streams.add(std::move(stream));
    return streams;
}

int64_t averageUnsyncDuration(const std::string& avUnsyncInfo) {
    const size_t bar = avUnsyncInfo.find('|');
    if (bar == std::string::npos || bar == 0) return 0;
    const int64_t count = TesselUtils::toInt(avUnsyncInfo.substr(1, bar - 1), 0);
    std::string records = avUnsyncInfo.substr(bar + 1);
    if (count == 0 || records.empty()) return 0;
    records.pop_back();
    int64_t sum = 0;
    for (const std::string& record : TesselUtils::split(records, ";"))
        if (const auto parts = TesselUtils::split(record, ","); parts.size() == 3)
            sum += int64_t{TesselUtils::toInt(parts[1], 0)} + TesselUtils::toInt(parts[2], 0);
    return sum / count;
}

TesselJSONObject summarizeAudioMetric(const TesselJSONObject& metric) {
    TesselJSONObject groups;
    for (const AudioFigure& figure : kAudioFigures) {
        const TesselJSONObject section = metric.optJSONObject(figure.section);
        if (!section.has(figure.name)) continue;
        groups.put(figure.group,
                   groups.optJSONObject(figure.group).put(figure.newName, section.optDouble(figure.name, 0)));
    }
    TesselJSONObject summary;
    for (const std::string& group : groups.keys())
        summary.put(group, groups.optJSONObject(group).toString(4));
    if (const auto anomaly = metric.optJSONObject("anomaly_info"); anomaly.has("score"))
        summary.put("score", anomaly.optString("score", ""));
    if (metric.has("clipping")) summary.put("clipping", metric.optString("clipping", ""));
    if (metric.has("timestamp")) summary.put("detecting_timestamp", metric.optLong("timestamp", 0));
    return summary;
}

}  // namespace tesselplayer::module
