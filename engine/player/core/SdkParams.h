// Transport and demux parameters that a host gives as JSON texts.
#pragma once

#include <string_view>

#include "engine/player/AVInteractionPanel.h"

namespace com::zq::qxm::player {

// Turns the members of the text into options. The type is key::kQuicParams, kMirvParams, kHttpParams or
// kCmafParams. Members of the wrong type or out of range are skipped. -1 unless the text is an object with
// members.
int parseSDKParams(AVValue& player, AVInteractionPanel& panel, uint32_t type, std::string_view text);

}  // namespace com::zq::qxm::player
