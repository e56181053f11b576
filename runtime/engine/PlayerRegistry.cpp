/*
 * Keeps the players in a map by id and asks them under one mutex whether any is audible. A player
 * must therefore not call the registry from playbackState().
 */
#include "runtime/engine/PlayerRegistry.h"

#include <algorithm>

namespace com::zq::qxm::player {

PlayerRegistry& PlayerRegistry::instance() {
    // Never destroyed, so players can still unregister while the process exits.
    static auto* const registry = new PlayerRegistry;
    return *registry;
}

int32_t PlayerRegistry::registerPlayer(Player* player, int muted) {
    if (!player) return -1;
    std::lock_guard lock(mMutex);
    mEntries[mNextId] = {player, muted};
    return mNextId++;
}

void PlayerRegistry::unregisterPlayer(int32_t id) {
    // Waits for a running allSilent(), so once this returns the registry no longer touches the
    // player.
    std::lock_guard lock(mMutex);
    mEntries.erase(id);
}

void PlayerRegistry::setMuted(int32_t id, int muted) {
    std::lock_guard lock(mMutex);
    if (const auto entry = mEntries.find(id); entry != mEntries.end()) entry->second.muted = muted;
}

void PlayerRegistry::setVolume(int32_t id, float left, float right) {
    std::lock_guard lock(mMutex);
    const auto entry = mEntries.find(id);
    if (entry == mEntries.end()) return;
    entry->second.left = left;
    entry->second.right = right;
}

bool PlayerRegistry::allSilent() {
    std::lock_guard lock(mMutex);
    // none_of is true for an empty map, hence the separate check.
    return !mEntries.empty() && std::none_of(mEntries.begin(), mEntries.end(),
                                             [](auto& entry) { return entry.second.isAudible(); });
}

}  // namespace com::zq::qxm::player
