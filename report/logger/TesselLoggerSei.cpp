// What the encoder writes into the stream's SEI: its clock, its state, its own stalls.
#include <algorithm>

#include "module/net/TesselNTPClient.h"
#include "module/quality/TesselReportText.h"
#include "report/logger/TesselLoggerState.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONArray;
using base::TesselJSONObject;

constexpr int32_t kVideo = 0;

std::string shortText(const TesselJSONObject& sei, const char* key) {
    return unlessLong(sei.optString(key, ""));
}

// Events are indented, which lengthens a nested list a thousandfold.
TesselJSONArray shortList(const TesselJSONObject& sei, const char* key) {
    constexpr int32_t kIndent = 4;
    const TesselJSONArray list = sei.optJSONArray(key);
    const bool isShort =
        list.toString().size() <= kLongestReportText && list.toString(kIndent).size() <= kLongestReportText;
    return isShort ? list : TesselJSONArray();
}

// A publisher could cause hundreds of events a second.
bool mayCauseEvent(TesselLoggerState& s) {
    constexpr int32_t kMostOfAPlay = 1000;
    return ++s.play.sei.causedEvents <= kMostOfAPlay;
}

// Once a message of one of the configured sources has come, those of others don't tell the delay any more.
bool countsForDelay(TesselLoggerState& s, const TesselJSONObject& sei) {
    auto& state = s.play.sei;
    if (state.checkSource != 1) return true;
    if (std::ranges::find(state.sources, sei.optString("source", "")) != state.sources.end()) {
        TESSEL_LOGD(s.id, "sei_delay parse successfully ");
        state.hitCheckSource = 1;
        return true;
    }
    if (state.hitCheckSource == 1) return false;
    TESSEL_LOGD(s.id, "sei_delay parse roll back, %s",
                state.sources.empty() ? "we never config source Map"
                : sei.has("source")   ? "we never get source in array"
                                      : "json has not source obj");
    return true;
}

void updateDelay(TesselLoggerState& s, const TesselJSONObject& sei, int64_t now) {
    const int64_t sentTime = sei.optLong("ts", 0);
    if (!countsForDelay(s, sei) || sentTime <= 0) return;

    int64_t offsetMs = 0;  // of network time, in which the encoder may stamp
    bool isOffsetByApp = false;
    if (sei.optInt("qx_ntp", 0) == 1) {
        const auto settings = TesselConfig::getGlobalCorvelConfig();
        if (settings->mEnableNTPBySDK.value != 0) offsetMs = TesselNTPClient::getInstance().getOffset();
        isOffsetByApp = offsetMs == 0 && settings->mEnableNTPByApp.value != 0;
        if (isOffsetByApp) offsetMs = s.config.getCorvelConfig()->mTimeDiff.value;
    }
    s.play.sei.ntpDiff = sei.optInt("ntp_diff", s.play.sei.ntpDiff);
    s.log.seiDelay = now + offsetMs - sentTime;
    s.log.streamDelay = sei.optLong("stream_delay", s.log.streamDelay);
    TESSEL_LOGD(s.id, "sei_delay: %ld, push delay: %ld, ntpTimeDiffMs: %ld, ntpByApp: %d", s.log.seiDelay,
                s.log.streamDelay, offsetMs, isOffsetByApp);
}

// The source changes when the streamer links up with another, or parts from it.
void updateSource(TesselLoggerState& s, const TesselJSONObject& sei) {
    const TesselJSONObject appData = sei.optJSONObject("app_data");
    const std::string before = s.log.seiSource;
    if (sei.has("source")) {
        s.log.seiSource = shortText(sei, "source");
    } else {
        if (appData.has("vendor")) s.log.seiSource = shortText(appData, "vendor");
        if (appData.has("ver")) s.log.seiVer = appData.optInt("ver", 0);
    }
    if (before != kNoText && before != s.log.seiSource && mayCauseEvent(s))
        s.emit(events::makeLink(s.sources(), before.starts_with("QxPlovik")));

    if (!sei.has("app_data")) s.log.channelId = kNoText;
    if (appData.has("channel_id")) s.log.channelId = shortText(appData, "channel_id");
    if (appData.has("sub_scene")) s.log.subScene = appData.optInt("sub_scene", -1);
}

void checkTransInfo(TesselLoggerState& s, const TesselJSONObject& info) {
    using Finding = TesselTransInfoCheck::Finding;
    if (info.empty()) return;
    const int32_t index = info.optInt("index", 0);
    const int32_t sentFrames = info.optInt("sent_frames", 0);
    const Finding finding = s.transInfo.check(index, sentFrames, info.optLong("checked_dts", 0));
    if (finding.kind == Finding::kNothing || !mayCauseEvent(s)) return;
    if (finding.kind == Finding::kFrameCount)
        s.emit(events::makeFrameCountAbnormal(s.sources(), sentFrames, finding.value));
    if (finding.kind == Finding::kIndex) s.emit(events::makeIndexAbnormal(s.sources(), index, finding.value));
}

// The encoder's stalls of one medium by its three kinds. For kind 2 it gives no time: that of this player's
// stall stands in.
struct PushStalls {
    PushStalls(const TesselJSONObject& kinds, int64_t ownStallTime)
        : time{sum(kinds.optJSONArray("0")), sum(kinds.optJSONArray("1")),
               kinds.has("2") ? ownStallTime : 0} {}

    static int64_t sum(const TesselJSONArray& times) {
        int64_t total = 0;
        for (size_t i = 0; i < times.size(); ++i) total += times.optInt(i, 0);
        return total;
    }

    std::string kinds() const {  // "02"
        std::string digits;
        for (size_t kind = 0; kind < time.size(); ++kind)
            if (time[kind] != 0) digits += std::to_string(kind);
        return digits;
    }

    std::array<int64_t, 3> time;
};

// Relates the stalls that this player had since the last message to those of the encoder.
void explainStalls(TesselLoggerState& s, const TesselJSONObject& qos, int64_t now) {
    auto& state = s.play.sei;
    const int64_t stallTime = std::exchange(state.stallTimeSince, 0);
    const bool hadRenderStall = std::exchange(state.hadRenderStallSince, false);
    if ((stallTime <= 0 && !hadRenderStall) || qos.empty()) return;

    PushStalls audio(qos.optJSONObject("audio_stall"), stallTime);
    audio.time[1] = 0;  // sound has no such kind
    const PushStalls video(qos.optJSONObject("video_stall"), stallTime);
    state.pushAudioStallTime0 += audio.time[0];
    state.pushAudioStallTime2 += audio.time[2];
    state.pushVideoStallTime0 += video.time[0];
    state.pushVideoStallTime1 += video.time[1];
    state.pushVideoStallTime2 += video.time[2];
    if (qos.has("push_retry_stall")) state.pushRetryStall += stallTime;

    const TesselJSONArray retries = shortList(qos, "push_retry_stall");
    const int64_t playTime = timeBetween(s.play.firstFrameTimestamp, now);
    TesselJSONObject figures;
    figures.put("audio_stall_time_2", audio.time[2]).put("video_stall_time_2", video.time[2]);
    if (audio.time[2] != 0 || video.time[2] != 0) {
        s.emit(events::makePushStall(s.sources(), "push_stall", figures, retries));
        s.play.series.pushStalls.add(playTime);
    }

    if (!hadRenderStall || (audio.kinds().empty() && video.kinds().empty())) return;
    figures.put("audio_stall_time_0", audio.time[0]).put("video_stall_time_0", video.time[0]);
    figures.put("video_stall_time_1", video.time[1]);
    s.emit(events::makePushStall(s.sources(), "push_render_stall", figures, retries));
    if (!audio.kinds().empty())
        s.play.series.pushAudioStalls.add(std::to_string(playTime) + ":" + audio.kinds());
    if (!video.kinds().empty())
        s.play.series.pushVideoStalls.add(std::to_string(playTime) + ":" + video.kinds());
}

}  // namespace

void TesselLiveLoggerV2::updateSeiSources(const std::string& source) {
    const auto s = lock();
    auto& sources = s->play.sei.sources;
    if (std::ranges::find(sources, source) == sources.end()) sources.push_back(source);
}

void TesselLiveLoggerV2::onUpdateSeiInfo(const TesselJSONObject& sei) {
    if (sei.empty()) return;
    const auto s = lock();
    const int64_t now = s->now();
    updateDelay(*s, sei, now);
    updateSource(*s, sei);

    if (sei.has("real_bitrate")) s->log.pushClientBitrate = sei.optInt("real_bitrate", 0);
    if (sei.has("real_video_framerate")) s->log.pushClientFps = sei.optInt("real_video_framerate", 0);
    s->play.sei.hasTransInfo |= sei.has("real_bitrate") || sei.has("real_video_framerate");
    checkTransInfo(*s, sei.optJSONObject(sei.has("trans_info") ? "trans_info" : "tans_info"));
    explainStalls(*s, sei.optJSONObject("push_qos"), now);
    if (s->play.sei.enableCheck && sei.has("sei_index")) s->seiIndexes.onIndex(sei.optInt("sei_index", 0));
    if (sei.has("cae_category")) s->play.sei.caeCategory = sei.optInt("cae_category", -1);
}

void TesselLiveLoggerV2::onPacketDidReceive(int32_t mediaType, int64_t dts, int64_t pts) {
    if (mediaType != kVideo) return;
    const auto s = lock();
    s->transInfo.addFrameDts(dts);
    s->frameDelays.onPacketDidReceive(pts);
}

void TesselLiveLoggerV2::onFrameWillRender(int32_t mediaType, int64_t pts) {
    if (mediaType == kVideo) lock()->frameDelays.onFrameWillRender(pts);
}

void TesselLiveLoggerV2::onSeiDataParsed(int64_t pts, int64_t seiType, const std::string& sei) {
    lock()->frameDelays.onSeiDataParsed(pts, seiType, sei);
}

}  // namespace tesselplayer::module
