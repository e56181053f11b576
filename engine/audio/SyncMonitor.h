// Tells when sound and picture part, and when they meet again.
#pragma once

#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

// Watches at one place of the pipeline, on one thread.
class SyncMonitor {
public:
    SyncMonitor(AVNode& node, const char* place, int32_t partedNotice, int32_t metNotice);

    bool isEnabled() const { return mEnabled; }
    void check(int64_t videoMs, int64_t audioMs);  // times that aren't known yet are 0 or less

private:
    AVNode& mNode;
    const char* const mPlace;  // for the log
    const int32_t mPartedNotice, mMetNotice;
    const bool mEnabled;
    const int32_t mMaxDifferenceMs;
    bool mOutOfSync = false;
};

}  // namespace com::zq::qxm::player
