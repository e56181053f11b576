// Turns a host's table of functions into the trait that the nodes call.
#pragma once

#include "engine/player/PlayerTraits.h"

namespace com::zq::qxm::player {

// Takes over the native trait. Null, with the native trait released, for a type that has no table.
plinthkit::RefPtr<TraitObject> wrapNativeTrait(int32_t type, nimbrel::qxplayer::QxNativeTrait* native);

}  // namespace com::zq::qxm::player
