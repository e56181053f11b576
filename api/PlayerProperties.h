// The properties that a player acts on or answers itself. All others are kept by TesselPropertyConfig.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "api/PlayerContext.h"

namespace tesselplayer::orvane {

// A key is recognised by its end, so a host may put a prefix of its own before it.
bool isKey(std::string_view key, std::string_view name);

// On the player's thread.
void setProperty(PlayerContext& player, const std::string& key, int32_t value);
void setProperty(PlayerContext& player, const std::string& key, const std::string& value);

// Any thread.
int32_t getIntProperty(PlayerContext& player, std::string_view key, int32_t defaultValue);
std::string getStringProperty(PlayerContext& player, const std::string& key, const std::string& defaultValue);

}  // namespace tesselplayer::orvane
