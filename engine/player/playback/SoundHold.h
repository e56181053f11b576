// Keeps sound and pictures together where one of them begins later than the other, pauses or lags behind.
#pragma once

#include <functional>

#include "engine/player/AVClock.h"
#include "engine/player/playback/CatchUp.h"

namespace com::zq::qxm::player {

inline constexpr int64_t kSoundLeadMs = 50;  // sound takes at least that long to be heard

// Near the live edge the next pictures of a stream that is late have yet to come. So the sound stands once
// until they have got there: what has been passed on of it halts, and the clock goes back to them.
class SoundHold {
public:
    using Verdict = SkipManager::Verdict;

    // What there is beside the frame that is judged.
    struct Streams {
        std::optional<int64_t> lastSoundPts, lastPicturePts;  // passed on
        std::optional<int64_t> nextPicturePts;                // or the last one's; none while none are wanted
        int64_t newestPts = 0, newestSoundPts = 0;            // received: of the frame's stream, of the sound
        int64_t reachedPts = 0;                               // by all of them
        int64_t soundCachedMs = 0, picturesCachedMs = 0;      // not passed on
        bool picturesCanCome = false, inputIsDone = false;
        bool soundDrives = false;            // the clock
        std::optional<int64_t> unrelatedMs;  // the distance of other times; none: nothing is to keep step
        bool mayDropPictures = false;
    };

    // Halts the sound for so long, and lets it go on at 0.
    using Halt = std::function<void(int64_t forMs)>;

    SoundHold(AVClock& clock, Halt halt) : mClock(clock), mHalt(std::move(halt)) {}

    Verdict judgeSound(int64_t pts, const Streams& streams);
    Verdict judgePicture(int64_t pts, const Streams& streams, int64_t nowMs);
    // Whether pictures come before it that have yet to be shown.
    bool isEarly(int64_t pts, const Streams& streams) const;

    bool isHolding() const { return mRun.heldAtPts.has_value(); }
    int64_t leftMs(int64_t newestSoundPts) const;  // 0 when it is over
    void release();
    void restart();  // after a seek

private:
    bool isRelated(int64_t pts, const Streams& streams) const;
    bool isSoundStray(const Streams& streams) const;
    int64_t picturesInHandMs(int64_t pts, const Streams& streams) const;
    bool hasWaited(int64_t pts, const Streams& streams);
    Verdict joinPictures(int64_t pts, const Streams& streams);
    bool isLateForGood(int64_t pts, const Streams& streams, int64_t nowMs);
    void hold(int64_t pts, const Streams& streams);

    AVClock& mClock;
    const Halt mHalt;

    struct EarlySound {
        int64_t pts, sinceMs, untilMs;  // the last two by the clock
    };
    struct {
        std::optional<int64_t> heldAtPts;  // until the pictures have got there
        int64_t heldForMs = 0;
        std::optional<int64_t> heldForPts;           // the picture that the sound has last stood for
        std::optional<int64_t> picturesLateSinceMs;  // all have come after their sound
        std::optional<EarlySound> early;             // that waits for its pictures
    } mRun;
};

}  // namespace com::zq::qxm::player
