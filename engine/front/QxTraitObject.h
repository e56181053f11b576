// The envelope in which a trait goes to a player.
#pragma once

#include "engine/player/QxNativeTrait.h"

namespace nimbrel::qxplayer {

// It can be handed over several times, also to different players; an empty one removes the type's trait.
class ORVANE_EXPORT QxTraitObject {
public:
    QxTraitObject(int32_t type, QxNativeTrait* native) : mType(type), mNative(native) {}  // takes it over
    QxTraitObject(int32_t type, com::zq::plinthkit::RefPtr<TraitObject> ready)
        : mType(type), mRecycled(std::move(ready)) {}
    QxTraitObject(QxTraitObject&& other) noexcept { *this = std::move(other); }
    QxTraitObject& operator=(QxTraitObject&& other) noexcept;
    ~QxTraitObject() { releaseObj(); }

    int32_t type() const { return mType; }
    bool valid() const { return mNative || mRecycled; }

private:
    friend class PlayerImpl;
    void releaseObj();
    QxNativeTrait* takeNativeObj() { return std::exchange(mNative, nullptr); }
    void saveRecycleObj(com::zq::plinthkit::RefPtr<TraitObject> trait) { mRecycled = std::move(trait); }
    com::zq::plinthkit::RefPtr<TraitObject> getRecycleObj() const { return mRecycled; }

    int32_t mType = 0;
    QxNativeTrait* mNative = nullptr;
    com::zq::plinthkit::RefPtr<TraitObject> mRecycled;  // the engine's form of the native trait
};

}  // namespace nimbrel::qxplayer
