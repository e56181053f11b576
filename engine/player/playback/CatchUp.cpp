#include "engine/player/playback/CatchUp.h"

#include <algorithm>

#include "engine/player/AVNode.h"
#include "engine/player/JsonText.h"

namespace com::zq::qxm::player {

namespace {

constexpr float kDefaultHurrySpeed = 1.2f, kDefaultSlowSpeed = 0.8f;
constexpr int64_t kDefaultIntervalMs = 1000;
constexpr int64_t kDefaultLongestSkipMs = 5000;
constexpr int64_t kDefaultKeptMs = 300;
constexpr int64_t kDefaultLongestSkipCostMs = 3000;

}  // namespace

CatchUpSettings CatchUpSettings::read(AVValue& panel) {
    const auto number = [&](uint32_t key) -> int64_t { return panel.getIntValue(key, 0); };
    const auto threshold = [&](uint32_t msKey, uint32_t secondsKey) {
        return std::clamp<int64_t>(positiveOr(number(msKey), number(secondsKey) * 1000), 0, INT32_MAX);
    };
    CatchUpSettings settings;
    settings.mode = panel.getIntValue(option::kHurryType, kOff);
    settings.hurryThresholdMs = threshold(option::kHurryMillisecond, option::kHurryTime);
    settings.slowThresholdMs = threshold(option::kSlowPlayMillisecond, option::kSlowPlayTime);
    if (settings.mode == kSkip || number(option::kHurryStartMs) > 0) {
        settings.skipThresholdMs = std::max(number(option::kHurryStartMs), settings.hurryThresholdMs);
    }
    settings.hurrySpeed = positiveOr(floatValue(panel, option::kCatchupSpeed, 0), kDefaultHurrySpeed);
    settings.slowSpeed = positiveOr(floatValue(panel, option::kSlowPlaySpeed, 0), kDefaultSlowSpeed);
    settings.intervalMs = positiveOr(number(option::kHurryInterval), kDefaultIntervalMs);
    settings.longestSkipMs = positiveOr(number(option::kHurryOnceMax), kDefaultLongestSkipMs);
    settings.keptMs = positiveOr(number(option::kMinBufferMsStopDrop), kDefaultKeptMs);
    settings.longestSkipCostMs = positiveOr(number(option::kMaxDropFrameCost), kDefaultLongestSkipCostMs);
    return settings;
}

float CatchUpSettings::speedFor(int64_t lagMs) const {
    if (mode != kFaster) return 1;
    if (hurryThresholdMs > 0 && lagMs > hurryThresholdMs) return hurrySpeed;
    return slowThresholdMs > 0 && lagMs < slowThresholdMs ? slowSpeed : 1;
}

int64_t CatchUpSettings::skipFor(int64_t lagMs) const {
    if (mode == kOff || skipThresholdMs == 0 || lagMs <= skipThresholdMs) return 0;
    const int64_t excessMs = lagMs - positiveOr(hurryThresholdMs, skipThresholdMs);
    return excessMs < kShortestSkipMs ? 0 : std::min(excessMs, longestSkipMs);
}

SkipManager::Verdict SkipManager::update(int32_t stream, int64_t pts, int64_t nowMs) {
    if (pts < mFromPts) return kPass;
    mStreams[stream].pts = pts;
    if (pts < mToPts) return kDrop;
    if (!hasArrived(stream)) mStreams[stream].arrivedMs = nowMs;
    return stream == AVSource::kVideo || mWaitsWithSound ? kHold : kPass;
}

int64_t SkipManager::reachedPts() const {
    return std::min(mToPts, std::max(mStreams[AVSource::kVideo].pts.value_or(mFromPts),
                                     mStreams[AVSource::kAudio].pts.value_or(mFromPts)));
}

std::string SkipManager::report(int64_t nowMs) const {
    const Stream& video = mStreams[AVSource::kVideo];
    const Stream& audio = mStreams[AVSource::kAudio];
    Json::Value root;
    root["skip_duraion"] = reachedPts() - mFromPts;
    root["skip_audio_time"] = audio.pts ? audio.arrivedMs.value_or(nowMs) - mBeginMs : 0;
    root["skip_video_time"] = video.pts ? video.arrivedMs.value_or(nowMs) - mBeginMs : 0;
    const bool both = audio.pts && video.pts;
    root["av_skip_end_diff"] = both ? video.arrivedMs.value_or(nowMs) - audio.arrivedMs.value_or(nowMs) : 0;
    root["av_skip_end_pts_diff"] = both ? *video.pts - *audio.pts : 0;
    return writeJson(root);
}

}  // namespace com::zq::qxm::player
