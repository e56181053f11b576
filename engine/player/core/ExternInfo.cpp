#include "engine/player/core/ExternInfo.h"

#include <algorithm>
#include <cmath>

#include "engine/player/AVNode.h"
#include "engine/player/JsonText.h"
#include "engine/player/TextValues.h"

namespace com::zq::qxm::player {

namespace {

// The bits of option::kFrameRenderCallbackRenderInfo.
enum Detail : int32_t { kFrameInfo = 1, kStatistics = 2, kOriginalPts = 4 };

constexpr int32_t kDefaultStatisticsIntervalMs = 1000;
constexpr float kUnsetSpeed = 0.001f;  // or less

}  // namespace

void ExternInfo::deliver(AVBuffer& buffer, std::string_view input) {
    if (const auto live = mPanel.traits().get<AVLiveCallback>()) {
        live->onStreamText(&buffer, describe(buffer, input));
    } else if (const auto callback =
                   reinterpret_cast<ExternInfoCallback>(mPanel.getPtrValue(key::kExternInfoCallback))) {
        callback(&mPanel.osWrapper(), &buffer, describe(buffer, input).c_str());
    }
}

std::string ExternInfo::describe(AVBuffer& buffer, std::string_view input) {
    const int32_t details = mPanel.config().getIntValue(option::kFrameRenderCallbackRenderInfo, 0);
    if (details == 0) return {};
    Json::Value root;
    if (details & kFrameInfo) {
        root["PictType"] = buffer.getIntValue(key::kMediaType, -1);
        if (packCode(buffer) == pack::kSeiText && !textOf(buffer).empty()) {
            root["StreamExternInfo"] = std::string(textOf(buffer));
            root["SeiPayLoadType"] = buffer.getInt64Value(key::kSeiType, -1);
        }
    }
    if (details & kStatistics && statisticsAreDue()) root["StatisticsInfo"] = statistics();
    if (details & kOriginalPts && !input.empty()) {
        const Json::Value given = parseJson(input);
        if (given.isObject() && given["OriginalPts"].isInt64())
            root["OriginalPts"] = given["OriginalPts"].asInt64();
    }
    return writeJson(root);
}

bool ExternInfo::statisticsAreDue() {
    const int32_t intervalMs =
        mPanel.config().getIntValue(option::kStatisticsIntervalMs, kDefaultStatisticsIntervalMs);
    const int64_t nowMs = av_gettime_ms();
    int64_t lastMs = mLastStatisticsMs;
    // Both outlets ask; one of them gets them.
    return (lastMs < 0 || nowMs - lastMs >= intervalMs) &&
           mLastStatisticsMs.compare_exchange_strong(lastMs, nowMs);
}

Json::Value ExternInfo::statistics() const {
    const int64_t bufferedMs =
        mPlayer.getInt64Value(key::kNewestAudioPts, 0) - mPlayer.getInt64Value(key::kAudioPts, 0);
    const float speed = mPanel.floatField(key::kSpeed);
    Json::Value json;
    json["PreviousGOPBitrate"] = mPlayer.getInt64Value(key::kPreviousGopBitrate, 0);
    json["AudioBufferBasedPTS"] = std::clamp<int64_t>(bufferedMs, 0, INT32_MAX);
    json["PlaySpeed"] = std::abs(speed) <= kUnsetSpeed ? 1.0 : speed;
    json["VideoStreamAvailable"] = mPanel.intField(key::kVideoStreamAvailable);
    return json;
}

}  // namespace com::zq::qxm::player
