// Decides when each picture is shown, and which ones are left out.
#pragma once

#include <optional>

#include "engine/player/AVClock.h"

namespace com::zq::qxm::player {

// Pictures follow the player's clock. The outlet's own clock runs along with it, and takes over while the two
// streams don't fit together: for a moment after the time of one of them has jumped, or for good.
// Belongs to the outlet's thread; `nowMs` is monotonic.
class RenderController {
public:
    struct Settings {
        int64_t lateMs = 0;  // a later picture is dropped
        int32_t maxDropsInARow = 0;
        bool ignoreSound = false;
        int64_t unrelatedMs = 0;  // the streams don't belong together beyond it; 0: they always do
    };
    struct Decision {
        enum Action { kShow, kWait, kDrop } action = kShow;
        int64_t waitMs = 0;  // then ask again
        int64_t lateMs = 0;  // beyond what passes for in time; shown or dropped
    };

    RenderController(AVClock& playerClock, AVClock& ownClock, const Settings& settings)
        : mPlayerClock(playerClock), mOwnClock(ownClock), mSettings(settings) {}

    void restart() { mRun = {}; }  // the next picture is shown at once
    bool hasStarted() const { return mRun.lastPts.has_value(); }
    void noteGap() { mRun.followsGap = true; }  // pictures before the next one were left out
    // What the newest packets tell: whether the stamps of pictures and sound are one time that goes on
    // without a jump, and the time of the newest picture. While they agree, a picture may be late, or early
    // by a gap in the stream, but is not unrelated to the sound.
    void setReceived(bool timesAgree, int64_t newestPts) {
        mTimesAgree = timesAgree;
        mNewestPts = newestPts;
    }
    // A late picture is only dropped for a successor.
    enum Successor { kNone, kReceived, kDecoded };
    Decision decide(int64_t pts, Successor successor, int64_t nowMs);
    // How long the last picture has taken to show. Those that were due meanwhile may be left out.
    void setCost(int64_t costMs) { mRun.costMs = costMs; }

    // Whether the picture stays when only that share of them is to be shown.
    bool keeps(double share);
    double framesPerSecond() const { return mFrameDurationMs > 0 ? 1000 / mFrameDurationMs : 0; }

    // How far the last picture was ahead of the sound; none without sound, and while a jump passes.
    std::optional<int64_t> offsetToSoundMs() const { return mRun.offsetToSoundMs; }

private:
    bool isUnrelated(int64_t pts, int64_t playerTime) const;
    bool isOvertaken(int64_t pts, int64_t time) const;
    bool mayDrop(Successor successor) const;
    bool awaitsOtherJump(int64_t nowMs) const;
    bool followsPlayerClock(int64_t pts, int64_t nowMs);
    Decision finish(Decision::Action action, int64_t pts, int64_t nowMs);

    AVClock& mPlayerClock;
    AVClock& mOwnClock;
    const Settings mSettings;
    bool mTimesAgree = false;
    int64_t mNewestPts = 0;
    double mFrameDurationMs = 0;  // averaged
    double mKeepCredit = 0;

    struct {
        std::optional<int64_t> lastPts;
        std::optional<int64_t> jumpHandledForPts;
        std::optional<int64_t> apartSinceMs, clockAwaitedSinceMs;
        std::optional<int64_t> offsetToSoundMs;
        int32_t dropsInARow = 0;
        bool followsGap = false;
        int64_t costMs = 0;  // of the last picture shown
    } mRun;
};

}  // namespace com::zq::qxm::player
