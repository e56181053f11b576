// Keeps a live playback at its distance behind the newest data: by its speed, or by skipping.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "runtime/engine/AVValue.h"

namespace com::zq::qxm::player {

// Less is the unevenness of the network, or the cost of the last skip.
inline constexpr int64_t kShortestSkipMs = 200;

struct CatchUpSettings {
    enum Mode : int32_t { kOff = -1, kFaster = 0, kSkip = 1 };

    static CatchUpSettings read(AVValue& panel);

    // The lag is the time from what plays now to the newest data.
    float speedFor(int64_t lagMs) const;
    int64_t skipFor(int64_t lagMs) const;  // 0: none

    int32_t mode = kOff;
    int64_t hurryThresholdMs = 0, slowThresholdMs = 0, skipThresholdMs = 0;  // 0: off
    float hurrySpeed = 1, slowSpeed = 1;
    int64_t intervalMs = 0;
    int64_t longestSkipMs = 0;
    int64_t keptMs = 0;  // of the cache, after a skip
    int64_t longestSkipCostMs = 0;
};

// One skip: drops the frames of both streams between two times. The stream that gets there first waits for
// the other, so that they go on together.
class SkipManager {
public:
    enum Verdict { kPass, kDrop, kHold };

    SkipManager(int64_t fromPts, int64_t toPts, int64_t longestCostMs, int64_t nowMs)
        : mFromPts(fromPts), mToPts(toPts), mBeginMs(nowMs), mLongestCostMs(longestCostMs) {}

    Verdict update(int32_t stream, int64_t pts, int64_t nowMs);
    void releaseSound() { mWaitsWithSound = false; }  // it goes on without waiting
    bool hasArrived(int32_t stream) const { return mStreams[stream].arrivedMs.has_value(); }
    bool isOverdue(int64_t nowMs) const { return nowMs - mBeginMs >= mLongestCostMs; }

    int64_t reachedPts() const;
    std::string report(int64_t nowMs) const;  // JSON

private:
    struct Stream {
        std::optional<int64_t> pts;  // how far it has come
        std::optional<int64_t> arrivedMs;
    };

    int64_t mFromPts, mToPts;
    int64_t mBeginMs, mLongestCostMs;
    Stream mStreams[2];
    bool mWaitsWithSound = true;
};

}  // namespace com::zq::qxm::player
