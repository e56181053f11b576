// The media time of a playback: set now and then, it runs on by itself in between.
#pragma once

#include <mutex>

#include "runtime/kit/RefPtr.h"
#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

// After the sound's last word the clock counts as driven by it for that long.
inline constexpr int64_t kSoundDrivesForMs = 500;
// A later picture is left out for the next one, where the settings don't say otherwise.
inline constexpr int64_t kLatePictureMs = 40;
// From one picture to the next. A longer step is a jump of the time stamps, and no time that plays.
inline constexpr int64_t kLongestStepMs = 5000;

// Any thread may use it. Times are milliseconds; `nowMs` is monotonic.
class AVClock : public plinthkit::BaseRef {
public:
    enum Kind { kNormal, kNoBack };  // the second never falls between two resets

    explicit AVClock(Kind kind = kNormal) : mKind(kind) {}

    // What is heard or seen now: the time that was set, run on at the speed. 0 until the clock is set.
    int64_t getTime(int64_t nowMs = av_gettime_ms());
    void setTime(int64_t ptsMs, int64_t nowMs = av_gettime_ms());
    // Takes over another clock's time and speed. Small differences come from a sound device's blocks or
    // from a few lost packets: they are evened out, so that no picture paced by this clock is lost with them.
    void follow(AVClock& leader, int64_t nowMs = av_gettime_ms());
    bool isFollowing(int64_t withinMs, int64_t nowMs = av_gettime_ms()) const;
    bool isSet() const;
    int64_t anchorPts() const;  // the time that was set last
    void reset();               // forgets the time; a pause holds

    void pause(int64_t nowMs = av_gettime_ms());
    void resume(int64_t nowMs = av_gettime_ms());
    bool isPaused() const;

    void setSpeed(float speed, int64_t nowMs = av_gettime_ms());
    float speed() const;
    // A further factor on the speed, by which a clock starts slowly instead of being set back.
    void setStartCoefficient(float coefficient, int64_t nowMs = av_gettime_ms());
    float startCoefficient() const;

private:
    double runningTime_l(int64_t nowMs) const;
    void anchor_l(int64_t nowMs);  // before the rate changes

    const Kind mKind;

    mutable std::mutex mMutex;  // guards the members below
    struct Position {
        bool isSet = false;
        int64_t lastSetMs = 0;
        double timeMs = 0;  // at atMs
        int64_t atMs = 0;
        int64_t highestMs = INT64_MIN;
        int64_t followedAtMs = -1;
    } mPosition;
    bool mPaused = false;
    float mSpeed = 1;
    float mStartCoefficient = 1;
};

}  // namespace com::zq::qxm::player
