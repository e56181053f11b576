// The decisions and switches of adaptive bitrate.
#include "report/logger/TesselLoggerState.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONObject;
using Snapshot = TesselLogBundle::Snapshot;

void finishSwitch(TesselLoggerState& s, const char* name, TesselJSONObject event, bool report) {
    s.play.abr.pendingSwitch = {};
    s.play.abr.useExpectBitrate = s.play.abr.externalSmoothSwitch = 0;
    if (!report) return;
    TESSEL_LOGD(s.id, "%s switch log: %s", name, event.optString("abr_switch_info", "").c_str());
    s.emit(std::move(event));
}

}  // namespace

void TesselLiveLoggerV2::setAbrTimingOn() {
    const auto s = lock();
    if (auto& pending = s->play.abr.pendingSwitch; pending.startTime == 0) pending.startTime = s->now();
}

void TesselLiveLoggerV2::setAbrTimingOff() { lock()->play.abr.pendingSwitch = {}; }

void TesselLiveLoggerV2::onAbrSwitch(int64_t predictBitrate, const std::string& targetResolution,
                                     bool autoSwitch, bool report) {
    const auto s = lock();
    s->snapshot(Snapshot::kAbrSwitch);
    finishSwitch(*s, "abr", events::makeAbrSwitch(s->sources(), predictBitrate, targetResolution, autoSwitch),
                 report);
}

void TesselLiveLoggerV2::onBrevanSwitch(const TesselJSONObject& info, bool report) {
    const auto s = lock();
    s->snapshot(Snapshot::kAbrSwitch);
    finishSwitch(*s, "brevan", events::makeBrevanSwitch(s->sources(), info), report);
}

void TesselLiveLoggerV2::onAbrInfo(int64_t timeOffset, const std::string& info) {
    const TesselJSONObject decision(info);
    if (decision.empty()) return;
    const auto s = lock();
    auto& series = s->play.abr.decisions;
    const auto add = [&](TesselSeries<int64_t>& to, const char* key) {
        if (decision.has(key)) to.add(decision.optLong(key, 0));
    };
    series.timeOffset.add(timeOffset);
    add(series.curBandwidth, "current_download_speed");
    add(series.curBitrate, "current_bitrate");
    add(series.predictBitrate, "predict_bitrate");
    add(series.predictBandwidth, "probe_bandwidth");
    if (decision.has("is_buffering")) series.stallStatus.add(decision.optInt("is_buffering", 0) == 1);
    if (decision.has("buffer_len")) series.playerBuffer.add(decision.optDouble("buffer_len", 0));
}

void TesselLiveLoggerV2::onAbrSession(bool isLast) {
    enum StartupType { kAfterSwitchUp = 3, kAfterSwitchDown = 4 };
    const auto s = lock();
    auto& abr = s->play.abr;
    if (abr.switchCost > 0)
        abr.startupType = abr.previousBitrate >= abr.currentBitrate ? kAfterSwitchDown : kAfterSwitchUp;
    s->emit(events::makeAbrSession(s->sources(), isLast));
    abr.pendingSwitch = {};
    abr.sessionStalls = {};
    abr.sessionStart = s->now();
}

}  // namespace tesselplayer::module
