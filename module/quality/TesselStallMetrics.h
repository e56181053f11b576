// How long the stages of the engine's pipeline went without progress.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tesselplayer::module {

// One stage and medium. It learns of stalls in two ways: the engine notifies those that have ended, and each
// playing report measures the one that may be running.
class TesselStallMetrics {
public:
    void reset(int32_t thresholdMs);  // a negative threshold turns measuring off

    // updateTime is when the stage last made progress, -1 when unknown. True when it stalls now.
    bool measure(int64_t updateTime, int64_t now);
    void update(int32_t stallMs);  // a notified stall; what was measured of it doesn't count again

    int64_t takeTotal();  // ms since the last call; -1 when nothing was measured since the reset
    int64_t takeMax();
    bool isMaxFromNotify() const { return mMaxFromNotify; }
    int32_t count() const { return mCount; }  // of notified stalls

private:
    int32_t mThresholdMs = -1;
    int64_t mLastStart = -1;  // the span that the last measurement saw
    int64_t mLastEnd = -1;
    int64_t mTotalMs = 0;
    int32_t mCount = 0;
    int64_t mMaxMs = 0;
    bool mMaxFromNotify = true;
};

enum class TesselStallMetric : size_t {
    kDownload,
    kAudioDemux,
    kVideoDemux,
    kAudioDecode,
    kVideoDecode,
    kAudioBufferControl,
    kVideoBufferControl,
    kVideoSync,
    kAudioEffectProcess,
    kVideoEffectProcess,
    kAudioRender,
    kVideoRender,
    kCount,
};

}  // namespace tesselplayer::module
