// Keeps what a host hands in for playing out of logs and reports.
#pragma once

#include <string>

namespace tesselplayer::module {

// Stream data, settings or any other text, with "***" for the decryption key, the request headers and every
// access key, also in the JSON texts inside. What was meant as JSON and can't be read may hold them anywhere:
// only its length and the place of its error are left. A text without any comes back as it is; another is
// written anew with the indent.
std::string hideSecrets(std::string text, int indent);

// Any text with "user:password@" taken out of its addresses.
std::string hideCredentials(std::string text);

// A text of the host or a server without either, for a log line, of which it can't make several. Where the
// text must be a JSON object, the second form shows nothing of any other.
std::string textForLog(const std::string& text);
std::string jsonForLog(const std::string& text);

}  // namespace tesselplayer::module
