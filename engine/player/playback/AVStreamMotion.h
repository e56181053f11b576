// The motions decide when playback may begin, when it must stop to buffer and when it goes on. They only look
// at the figures that they are given; times are monotonic milliseconds.
#pragma once

#include <cstdint>
#include <optional>

namespace com::zq::qxm {

// Sound doesn't start, or go on, beside fewer decoded pictures.
inline constexpr int64_t kPicturesInHandMs = 100;

struct StreamLevel {
    bool isActive = false;    // the stream exists, is wanted and has not ended
    bool hasFrame = false;    // one is ready to be passed on
    int64_t cachedMs = 0;     // from the formater to the base player
    bool isToFollow = false;  // dry, but behind the other stream in the segment that is being loaded
};

struct PipelineLevels {
    StreamLevel video, audio;
    bool inputIsDone = false;  // full or at its end: waiting brings no more
    bool inputHasEnded = false;
};

enum class MotionResult { kWait, kGo, kTimedOut, kNothingLeft };

// Holds back all but the first picture until both streams can start together.
class AVStreamPreRenderMotion {
public:
    struct Settings {
        int64_t audioThresholdMs = 0;  // of cached sound
        int64_t audioWaitMs = 0;       // at most that long
        int64_t timeoutMs = 0;         // for anything to be decoded; 0: none
    };

    AVStreamPreRenderMotion(const Settings& settings, int64_t nowMs) : mSettings(settings), mBeginMs(nowMs) {}

    MotionResult check(const PipelineLevels& levels, bool firstPicturePassed, bool firstPictureShown,
                       int64_t nowMs);

private:
    Settings mSettings;
    int64_t mBeginMs;
    std::optional<int64_t> mFirstFrameMs;
};

// How much longer an empty stream plays before it counts as dry: the device still holds some of the sound,
// and a picture may be a little late.
int64_t msUntilDry(bool isAudio, int64_t lastPtsMs, int64_t frameDurationMs, int64_t clockMs);

// Where the publisher's clock is slower than the device's, the reserve is used up one day. From then on sound
// is late again and again, by so little that it never counts as dry, and only a buffering ends that.
class GapSeries {
public:
    // The count of all gaps so far. True when there have been too many lately.
    bool add(int32_t count, int64_t nowMs);

private:
    std::optional<int32_t> mCount;
    int32_t mLength = 0;
    int64_t mLastMs = 0;
};

// One buffering, from the moment that playback has stopped.
class AVStreamBufferingMotion {
public:
    struct Settings {
        int64_t targetMs = 0;  // of cached media
        bool ignoreVideo = false;
        int64_t timeoutMs = 0;  // 0: none
        bool soundRanDry = true;
    };
    // With that much of one stream, playback doesn't wait for the other.
    static constexpr int64_t kEnoughAloneMs = 2000;
    static constexpr int64_t kShortestPlayMs = 300;

    AVStreamBufferingMotion(const Settings& settings, int64_t nowMs)
        : mSettings(settings), mBeginMs(nowMs), mTimeoutFromMs(nowMs) {}

    // The load control's word, where there is one, takes the place of the target. kNothingLeft: the input has
    // ended and playing doesn't go on.
    MotionResult check(const PipelineLevels& levels, std::optional<bool> loadControl, int64_t nowMs) const;
    void restartTimeout(int64_t nowMs) { mTimeoutFromMs = nowMs; }
    int64_t elapsedMs(int64_t nowMs) const { return nowMs - mBeginMs; }

private:
    bool hasEnough(const PipelineLevels& levels, int64_t nowMs) const;
    bool playsOnAtTheEnd(const PipelineLevels& levels) const;

    Settings mSettings;
    int64_t mBeginMs;
    int64_t mTimeoutFromMs;
};

}  // namespace com::zq::qxm
