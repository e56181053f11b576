// How long a text of a server, a publisher or the engine may be in the reports, where many events repeat it.
#pragma once

#include <cstddef>
#include <string>

namespace tesselplayer::module {

inline constexpr size_t kLongestReportText = 8192;  // most servers take no longer address

inline std::string unlessLong(std::string text) {
    return text.size() <= kLongestReportText ? text : std::string();
}

}  // namespace tesselplayer::module
