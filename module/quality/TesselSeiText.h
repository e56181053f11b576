// The JSON of an SEI message, before which some encoders put a word of their own.
#pragma once

#include <string>
#include <string_view>

namespace tesselplayer::module {

inline std::string seiJson(std::string_view message) {
    constexpr std::string_view kPrefix = "JSON";
    if (message.starts_with(kPrefix)) message.remove_prefix(kPrefix.size());
    return std::string(message);
}

}  // namespace tesselplayer::module
