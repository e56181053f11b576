// Which late frames the audio outlet leaves out: at the start of a play, and after a device has stood still.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

// Belongs to the outlet's thread, except for report() and dropCount().
class AudioDropPolicy {
public:
    struct Settings {
        static Settings of(AVNode& outlet);

        bool enabled = false;
        bool adaptive = false;  // a phase is limited by time instead of by frames
        bool forced = false;    // frames are dropped whether they are late or not
        bool atStart = true, afterSeek = false, afterLoop = false;
        int32_t maxFrames = 0x7FFF;
        int32_t maxTimeMs = 200, safeMarginMs = 20;  // adaptive
        int32_t maxTimeouts = 30, maxExpiredSkips = 0;
    };
    // All in ms.
    struct Timing {
        int64_t pts, duration, latency, clock, now;
    };

    explicit AudioDropPolicy(const Settings& settings)
        : mSettings(settings), mPhase{.isOpen = settings.atStart} {}

    // Each may open a phase, in which late frames are dropped until one is in time or the limit is reached.
    void onStop();
    void onSeek();
    void onLoop();
    bool dropsInPhase(const Timing& frame);

    // The device has taken nothing in time. True: the frame is to replace the oldest one in the voice; false:
    // that has been tried often enough.
    bool onTimeout(const Timing& frame, int64_t waitedMs);
    bool skipsExpired(const Timing& frame);  // after a time-out; true means the same
    void onOpened(int64_t tookMs);           // a device, which has taken nothing meanwhile
    void onWritten(int64_t waitedMs);
    void onPause() { mStandstill.reset(); }

    int32_t dropCount() const { return mDropCount; }  // by time-outs and expiry
    std::string report() const;                       // JSON; empty unless the dropping is adaptive

private:
    bool dropsAdaptively(const Timing& frame);
    bool makesUp(const Timing& frame);

    const Settings mSettings;
    struct Phase {
        bool isOpen = false;
        int32_t frames = 0;
        int64_t droppedMs = 0;
    } mPhase;
    struct Skip {
        bool isOn = false;
        int32_t frames = 0, timeouts = 0;
    } mSkip;
    // What a device doesn't play while it stands still is left out, or the sound would stay as late. Only the
    // time in which the outlet waits for it counts: near the live edge no sound gathers in between.
    struct Standstill {
        int64_t missedMs = 0, madeUpMs = 0;
        bool isOver = false;
    };
    std::optional<Standstill> mStandstill;
    std::atomic<int32_t> mDropCount{0};

    mutable std::mutex mMutex;  // guards mTotals
    struct {
        int64_t latencyMs = 0, startMs = -1, elapsedMs = 0, endMs = -1, droppedMs = 0;
        int32_t frames = 0;
    } mTotals;
};

}  // namespace com::zq::qxm::player
