/*
 * Compares the times of picture and sound with a limit from the configuration and reports only the
 * changes between in sync and out of sync. check() keeps its last verdict in mOutOfSync, so a
 * lasting gap gives one message and one log line until the two meet again.
 */
#include "engine/audio/SyncMonitor.h"

#include <cstdlib>

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sync_monitor";
constexpr int32_t kDefaultMaxDifferenceMs = 200;

}  // namespace

SyncMonitor::SyncMonitor(AVNode& node, const char* place, int32_t partedNotice, int32_t metNotice)
    : mNode(node),
      mPlace(place),
      mPartedNotice(partedNotice),
      mMetNotice(metNotice),
      mEnabled(node.configInt(option::kMonitorAvSync) != 0),
      mMaxDifferenceMs(node.configInt(option::kAvsyncMonitorDiff, kDefaultMaxDifferenceMs)) {}

void SyncMonitor::check(int64_t videoMs, int64_t audioMs) {
    if (videoMs <= 0 || audioMs <= 0) return;
    const int64_t difference = videoMs - audioMs;
    // With the default limit a gap of 200 ms still counts as in sync, 201 ms in either direction
    // doesn't.
    const bool parted = std::abs(difference) > mMaxDifferenceMs;
    if (std::exchange(mOutOfSync, parted) == parted) return;
    mNode.post(MessageKind::kSyncTrace, parted ? mPartedNotice : mMetNotice);
    if (parted) {
        AV_LOGI(&mNode, "[sync_out_trace] %s video_pts:%ld, audio_pts:%ld, diff=%ld", mPlace, videoMs,
                audioMs, difference);
    } else {
        AV_LOGI(&mNode, "[sync_out_trace] %s in av sync state(v:%ld, a:%ld, diff:%ld)", mPlace, videoMs,
                audioMs, difference);
    }
}

}  // namespace com::zq::qxm::player
