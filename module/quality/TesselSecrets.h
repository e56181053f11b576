// Keeps what a host hands in for playing from leaving the process in reports.
#pragma once

#include <string>

namespace tesselplayer::module {

// Stream data or settings with "***" for the decryption key, the request headers and every access key, also
// in the JSON texts inside. A text without any comes back as it is; another is written anew with the indent.
std::string hideSecrets(const std::string& json, int indent);

// Any text with "user:password@" taken out of its addresses.
std::string hideCredentials(std::string text);

}  // namespace tesselplayer::module
