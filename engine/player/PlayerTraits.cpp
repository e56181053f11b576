/*
 * Keeps one shared object per type number, under a lock.
 */
#include "engine/player/PlayerTraits.h"

namespace com::zq::qxm::player {

int PlayerTraits::setTrait(int32_t type, plinthkit::RefPtr<TraitObject> trait) {
    std::lock_guard lock(mMutex);
    // The former trait moves into the parameter and is released after the lock.
    mTraits[type].swap(trait);
    return 0;
}

plinthkit::RefPtr<TraitObject> PlayerTraits::getTrait(int32_t type) const {
    std::lock_guard lock(mMutex);
    const auto found = mTraits.find(type);
    return found == mTraits.end() ? nullptr : found->second;
}

void PlayerTraits::clearTraits() {
    // Declared before the lock, so the old traits are destroyed after it is released.
    decltype(mTraits) old;
    std::lock_guard lock(mMutex);
    mTraits.swap(old);
}

}  // namespace com::zq::qxm::player
