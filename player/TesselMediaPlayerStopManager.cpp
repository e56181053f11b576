/*
 * Holds the media players that are still on their way out and lets another thread wait for the
 * last of them. A player stays in the list until its own release call takes it out, and each
 * removal wakes the waiting thread. The mutex covers the list alone, so the owner and the players
 * are called with it unlocked.
 */
#include "player/TesselMediaPlayerStopManager.h"

#include <algorithm>
#include <chrono>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

TesselMediaPlayerStopManager::TesselMediaPlayerStopManager(int32_t instanceId,
                                                           TesselMediaPlayer::StopCallback* owner)
    : mInstanceId(instanceId), mOwner(owner) {}

TesselMediaPlayerStopManager::~TesselMediaPlayerStopManager() {
    TESSEL_LOGD(mInstanceId, "~TesselMediaPlayerStopManager");
}

void TesselMediaPlayerStopManager::addMediaPlayer(std::shared_ptr<TesselMediaPlayer> player) {
    TESSEL_LOGD(mInstanceId, "add stopping player: %p", base::logId(player->getInstanceId()));
    std::lock_guard lock(mMutex);
    // Adding the same player again changes nothing, so one entry stands for one expected release.
    if (std::ranges::count(mPlayers, player) == 0) mPlayers.push_back(std::move(player));
}

void TesselMediaPlayerStopManager::onMediaPlayerRelease(TesselMediaPlayer* player) {
    // This reference keeps the player alive to the end of the call, as the list may hold the last
    // other one and gives it up below.
    const auto kept = player->shared_from_this();
    std::unique_lock lock(mMutex);
    const bool isFound = std::ranges::count(mPlayers, kept) > 0;
    lock.unlock();
    TESSEL_LOGD(mInstanceId, "%s stopping player: %p", isFound ? "found" : "not found",
                base::logId(player->getInstanceId()));
    if (!isFound) return;

    // Unlocked: the owner sends its last events from here, and the host may answer them with a play. The
    // player leaves the list afterwards, so that an owner that waits for it outlives this call.
    if (mOwner) mOwner->onMediaPlayerRelease(player);
    lock.lock();
    std::erase(mPlayers, kept);
    mRemoved.notify_all();
}

bool TesselMediaPlayerStopManager::waitAllMediaPlayerStopedWithTimeoutMs(int32_t timeoutMs) {
    std::unique_lock lock(mMutex);
    const auto areGone = [this] { return mPlayers.empty(); };
    // The condition is tested before sleeping, so an empty list returns at once even without a
    // limit.
    if (timeoutMs < 1)
        mRemoved.wait(lock, areGone);
    else
        mRemoved.wait_for(lock, std::chrono::milliseconds(timeoutMs), areGone);
    // The copy keeps the remaining players alive for the calls made after unlocking.
    const auto left = mPlayers;
    lock.unlock();

    TESSEL_LOGD(mInstanceId, "wait all stopping players stoped: %d, players size: %zu", left.empty(),
                left.size());
    if (left.empty()) return true;
    TESSEL_LOGW(mInstanceId, "wait timeout");
    // They stay in the list, so a later wait counts them again unless they get the manager back
    // and their release arrives.
    for (const auto& player : left) player->setStopCallback(nullptr);
    return false;
}

}  // namespace tesselplayer::module
