/*
 * Moves and frees the envelope's content: assignment gives up its own trait before it takes the
 * other's, so assigning to itself must return first.
 */
#include "engine/front/QxTraitObject.h"

namespace nimbrel::qxplayer {

QxTraitObject& QxTraitObject::operator=(QxTraitObject&& other) noexcept {
    if (this == &other) return *this;
    releaseObj();
    mType = std::exchange(other.mType, 0);
    mNative = other.takeNativeObj();
    mRecycled = std::move(other.mRecycled);
    return *this;
}

void QxTraitObject::releaseObj() {
    mRecycled.reset();
    if (QxNativeTrait* native = takeNativeObj()) native->releaseNativeObj();
}

}  // namespace nimbrel::qxplayer
