/*
 * Splits a session's play time between http and p2p, using the segments reported for it.
 * calibratePlayTime adds up the segments and scales the split to the session's play time;
 * createDefaultFlowInfo fills the same keys without segments. The sums, the longest segment and
 * the exception code stay in the object, so a second calibration adds to the first.
 */
#include "report/logger/TesselFlowAccount.h"

#include <cstdlib>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONObject;

constexpr int64_t kLargestTimeDifferenceMs = 1000;

constexpr const char* kSummed[] = {"http_flow_size", "p2p_flow_size", "p2p_mobile_flow_size",
                                   "buffer_not_satify_p2p_times"};
// Values that can't be added up are taken from the longest segment; the number is sent when that
// segment lacks the key.
constexpr std::pair<const char*, int64_t> kOfLongest[] = {
    {"group_id", -1},
    {"group_reason", -1},
    {"group_enter_reason", -1},
    {"p2p_onlines", -1},
    {"buffer_not_satify_p2p_value", 0},
    {"first_time_h2p_buffer", 0},
};

}  // namespace

TesselJSONObject TesselFlowAccount::calibratePlayTime(const base::TesselJSONArray& segments,
                                                      int64_t sessionPlayTime) {
    int64_t httpTime = 0;
    int64_t p2pTime = 0;
    int64_t longestTime = 0;
    for (size_t i = 0; i < segments.size(); ++i) {
        const TesselJSONObject segment = segments.optJSONObject(i);
        if (segment.empty()) continue;
        mExceptionCode = segment.optInt("exception_code", mExceptionCode);
        // Neither this segment nor those after it are counted.
        if (mExceptionCode == kProxyFailed) break;
        for (const char* key : kSummed) mSums.put(key, mSums.optLong(key, 0) + segment.optLong(key, 0));
        const int64_t http = segment.optInt("httpio_play_time", 0);
        const int64_t p2p = segment.optInt("p2pio_play_time", 0);
        httpTime += http;
        p2pTime += p2p;
        // On a tie the earlier segment stays.
        if (http + p2p > longestTime) {
            longestTime = http + p2p;
            mLongest = segment;
        }
    }

    const int64_t totalTime = httpTime + p2pTime;
    const int64_t difference = sessionPlayTime - totalTime;
    TESSEL_LOGD(this, "sessionPlayTime:%ld totaliotime:%ld diff:%ld", sessionPlayTime, totalTime, difference);
    if (sessionPlayTime > 0 && totalTime > 0 && std::abs(difference) <= kLargestTimeDifferenceMs) {
        // With http 6000, p2p 3600 and a session of 10000, the difference is 400: http gains 6000
        // * 400 / 9600 = 250, and p2p gets the remaining 3750. Taking the remainder keeps the sum
        // exact despite rounding.
        httpTime += httpTime * difference / totalTime;
        p2pTime = sessionPlayTime - httpTime;
    } else {
        mExceptionCode = kTimesDiffer;
    }

    TesselJSONObject info;
    info.put("exception_code", mExceptionCode)
        .put("httpio_play_time", httpTime)
        .put("p2pio_play_time", p2pTime);
    for (const char* key : kSummed) info.put(key, mSums.optLong(key, 0));
    for (const auto& [key, unknown] : kOfLongest) info.put(key, mLongest.optLong(key, unknown));
    return info;
}

// Credits the whole time and size to http.
TesselJSONObject TesselFlowAccount::createDefaultFlowInfo(int64_t playTime, int64_t downloadSize) const {
    TesselJSONObject info;
    for (const char* key : kSummed) info.put(key, 0);
    for (const auto& row : kOfLongest) info.put(row.first, 0);
    info.put("p2pio_play_time", 0).put("http_patch_dts_size", 0).put("http_substream_size", 0);
    info.put("exception_code", mExceptionCode == kProxyFailed ? kProxyFailed : kNoStatistics);
    info.put("httpio_play_time", playTime).put("http_flow_size", downloadSize);
    return info;
}

}  // namespace tesselplayer::module
