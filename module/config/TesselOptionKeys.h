// The engine options as constants: MEDIA_PLAYER_OPTION_CATCHUP_SPEED and some 500 more.
#pragma once

#include "module/config/TesselOptionKey.h"
#include "runtime/engine/numbers/HostKeys.h"

namespace tesselplayer::module {

using namespace nimbrel::qxplayer;  // the keys' families

inline constexpr int32_t INVALID_VALUE = -1;

#define OPTION(type, method, key, name)                                                                      \
    inline constexpr TesselOptionKey name(TesselOptionKey::Method::method, TesselOptionKey::ValueType::type, \
                                          static_cast<int32_t>(key), #name, #key);
#include "module/config/TesselOptionKeys.def"
#undef OPTION

}  // namespace tesselplayer::module
