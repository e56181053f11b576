// How the live layer's options travel to the engine and back. The engine keeps its options in families of
// ids, one for each type and use, and an option's id tells which way it takes.
#pragma once

#include <optional>
#include <string>

#include "engine/front/QxAVQuery.h"
#include "engine/front/QxConfig.h"
#include "player/TesselPlayer.h"

namespace tesselplayer::module {

// What a player is created from. A header with a control byte is left out: it would add lines to the request.
nimbrel::qxplayer::QxOnceConfig makeEngineConfig(const TesselPlayerOnceConfig& options,
                                                 const TesselPlayer::Headers& headers, int32_t logId);

// For options that may change in play: at any time after the player's creation.
bool sendEvent(const nimbrel::qxplayer::StatelessCtrl& control, int32_t id, const TesselPlayer::Value& value);

// None for an id that is no metric or running value of the default's type.
std::optional<TesselPlayer::Value> readValue(const nimbrel::qxplayer::QxAVQuery& query, int32_t id,
                                             const TesselPlayer::Value& defaultValue);

}  // namespace tesselplayer::module
