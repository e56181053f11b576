// How far a viewer is behind the sender, measured from the times that the sender writes into SEI messages.
#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <string>

#include "core/base/TesselTime.h"

namespace tesselplayer::module {

// Any thread. Times are wall-clock milliseconds; the NTP offset, if there is one, is added here.
class TesselFrameDelayMetrics {
public:
    // From the sender's stamp to three moments in the life of a video frame.
    struct Delays {
        int64_t receiveMs = 0;
        int64_t seiParseMs = 0;
        int64_t renderMs = 0;
    };

    // The averages cover at most that many frames, and none older than the window. Below 1: ignored.
    void setMaxSampleCount(int32_t count);
    void setWindowMs(int32_t windowMs);

    void onPacketDidReceive(int64_t pts, int64_t nowMs = base::TesselTime::currentTimeMs());
    void onSeiDataParsed(int64_t pts, int64_t type, const std::string& content,
                         int64_t nowMs = base::TesselTime::currentTimeMs());
    void onFrameWillRender(int64_t pts, int64_t nowMs = base::TesselTime::currentTimeMs());

    // Answers the number of frames behind the averages; with none they are 0.
    int32_t getAverageDelay(Delays& average, int64_t nowMs = base::TesselTime::currentTimeMs()) const;
    void reset();

private:
    struct Frame {
        int64_t pts;
        int64_t receiveTimeMs;
        int64_t seiParseTimeMs = 0;
        int64_t senderTimeMs = 0;
    };
    struct Sample {
        int64_t timeMs;
        Delays delays;
    };

    Frame* find_l(int64_t pts);

    mutable std::mutex mMutex;  // guards the members below
    int32_t mMaxSampleCount = 20;
    int32_t mWindowMs = 30000;
    int64_t mLastRenderPts = -1;
    std::deque<Frame> mFrames;  // oldest first, as the samples
    std::deque<Sample> mSamples;
};

}  // namespace tesselplayer::module
