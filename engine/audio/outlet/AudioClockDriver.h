// Works out what the audio outlet's clock is to say after each frame that went to the voice.
#pragma once

#include <optional>

#include "engine/audio/outlet/HeardPosition.h"
#include "engine/audio/voice/AVVoice.h"
#include "engine/player/AVClock.h"
#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

// Belongs to the outlet's thread, except for latencyMs().
class AudioClockDriver {
public:
    using Position = PlayedTimeline::Position;

    AudioClockDriver(AVNode& outlet, AVClock& clock);

    void reset();    // a new voice: its latency is to be read
    void restart();  // the stream goes on elsewhere: earlier frames say nothing about the next ones

    // What is heard now; nothing when the clock is to run on as it is.
    std::optional<Position> update(const WrittenFrame& frame, AVVoice& voice);

    int32_t latencyMs() const { return mReportedLatencyMs; }

private:
    // The other types set the clock only at the start and at a new speed.
    enum Calibration { kOff = -1, kEven = 0 };

    int32_t refreshLatency(const WrittenFrame& frame, AVVoice& voice);
    std::optional<Position> calibrate(const WrittenFrame& frame, int32_t latencyMs);
    bool passesStartGate(const WrittenFrame& frame, int64_t timeMs);

    AVClock& mClock;
    const struct Settings {
        bool readLatencyOnce;
        int32_t latencyIntervalMs;  // between two reads
        int32_t latencyPercent;     // this and the next two: negative when unused
        int32_t latencyPercentUntilPts;
        int32_t maxLatencyMs;
        bool reportLatencyBySpeed;
        bool followsVoicePosition;
        int32_t calibration;
        int32_t startCoefficientPercent;
    } mSettings;

    PlayedTimeline mTimeline;
    CalibratedPosition mCalibrated;
    float mCalibratedSpeed = 1;
    int32_t mLatencyMs = 0;
    int64_t mLatencyReadTimeMs = 0, mWrittenTimeMs = 0;
    bool mStartCoefficientSet = false;
    std::atomic<int32_t> mReportedLatencyMs{0};
};

}  // namespace com::zq::qxm::player
