// The trait by which a host decides itself when a buffering ends. Without one, the object that it has
// given to the player holder (key::kHostObject) is asked.
#pragma once

#include "engine/player/QxNativeTrait.h"

namespace com::zq::qxm::player {

class AVLoadControl : public nimbrel::qxplayer::TraitObject {
public:
    static constexpr int32_t kType = 5;

    // Asked again and again during a buffering, on the base player's thread.
    virtual bool shouldStartPlayback(int64_t cachedMs, float speed, bool rebuffering) = 0;
};

}  // namespace com::zq::qxm::player
