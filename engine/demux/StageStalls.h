// Reports the gaps between the packets that the formater reads, or the frames that a decoder makes, of one
// track.
#pragma once

#include "engine/player/AVNode.h"
#include "engine/player/StallCounter.h"

namespace com::zq::qxm::player {

// Used by the node's thread; lastStepTime() by any.
class StageStalls {
public:
    // A gap is reported in two ways, each with a switch, a threshold and a notification of its own.
    struct Report {
        uint32_t enableOption, thresholdOption;
        int32_t messageKind, notice;
    };

    StageStalls(Report stall, Report metric) : mReports{stall, metric} {}

    // The next step begins anew: what lies before it was no stall.
    void forgive() { mHasStepped = false; }

    // What the stream's own time has between two steps is no stall either.
    void step(AVNode& node, int64_t streamMs) {
        for (int i = 0; i < 2; ++i) {
            const Report& report = mReports[i];
            StallCounter& counter = mCounters[i];
            if (!mHasStepped) {
                const int32_t thresholdMs = node.panel().intField(report.thresholdOption);
                const bool isOn = node.panel().intField(report.enableOption) > 0 && thresholdMs > 0;
                counter.init(isOn ? thresholdMs : StallCounter::kOff);
                continue;
            }
            counter.restart();
            if (counter.hasStalled() && counter.gap() > 2 * streamMs)
                node.post(report.messageKind, report.notice, static_cast<int32_t>(counter.gap()));
        }
        mHasStepped = true;
    }

    int64_t lastStepTime() const { return mCounters[1].currentMark(); }  // wall clock; -1 before the first

private:
    const Report mReports[2];
    StallCounter mCounters[2];
    bool mHasStepped = false;
};

}  // namespace com::zq::qxm::player
