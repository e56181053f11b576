// The engine options as constants: MEDIA_PLAYER_OPTION_CATCHUP_SPEED and some 500 more.
#pragma once

#include "module/config/TesselOptionKey.h"

namespace tesselplayer::module {

#define OPTION(type, method, id, name, qxName)                                                               \
    inline constexpr TesselOptionKey name(TesselOptionKey::Method::method, TesselOptionKey::ValueType::type, \
                                          id, #name, qxName);
#include "module/config/TesselOptionKeys.def"
#undef OPTION

}  // namespace tesselplayer::module
