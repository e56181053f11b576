// Two ways to tell which moment of the stream is heard now, from the frames written and the voice's latency.
#pragma once

#include <cstdint>
#include <deque>

namespace com::zq::qxm::player {

// A frame as it went to the voice.
struct WrittenFrame {
    int64_t ptsMs = 0;
    double durationMs = 0;  // at the device; in the stream it is `speed` times as long
    float speed = 1;
};

// Walks back through the last frames by the latency. So the answer is right even while the voice holds frames
// of two speeds, or from both sides of a jump in the stream's time.
class PlayedTimeline {
public:
    struct Position {
        int64_t ptsMs;
        float speed;
    };

    void clear() { mFrames.clear(); }
    // Before its first frame the time is taken to run back evenly.
    Position add(const WrittenFrame& frame, double latencyMs);

private:
    std::deque<WrittenFrame> mFrames;
};

// Counts what has been written since the first frame and ignores all later time stamps, for streams whose
// stamps can't be trusted.
class CalibratedPosition {
public:
    void restart() { mIsStarted = false; }
    bool isStarted() const { return mIsStarted; }

    void add(const WrittenFrame& frame, double latencyMs, int64_t nowMs);
    int64_t counted() const;  // what the count and the last latency say
    int64_t even() const;     // runs with the system's clock, but never ahead of the count

private:
    bool mIsStarted = false;
    double mWrittenUntilMs = 0, mCountedMs = 0, mEvenMs = 0;
    int64_t mLastUpdateMs = 0;
};

}  // namespace com::zq::qxm::player
