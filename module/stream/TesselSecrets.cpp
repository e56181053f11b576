#include "module/stream/TesselSecrets.h"

#include <optional>
#include <string_view>
#include <utility>

#include "core/base/TesselUtils.h"
#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONArray;
using base::TesselJSONObject;

constexpr int kCompact = -1;

bool isSecret(std::string_view parent, std::string_view key) {
    return key == "secret_key" || key == "AccessKey" || (parent == "common" && key == "header");
}

bool mentionsSecret(std::string_view text) {
    const auto has = [&](std::string_view word) { return text.find(word) != text.npos; };
    return has("secret_key") || has("AccessKey") || (has("common") && has("header"));
}

// The name is that of the member which holds the text.
bool hideIn(std::string& text, std::string_view name, int indent);

std::optional<std::string> hide(std::string_view owner, std::string_view name, const std::string* text) {
    if (isSecret(owner, name)) return "***";
    std::string inner = text ? *text : "";
    return hideIn(inner, name, kCompact) ? std::optional(std::move(inner)) : std::nullopt;
}

bool hideIn(std::string& text, std::string_view name, int indent) {
    constexpr size_t kMinJson = 6;  // shorter ones hold no member
    const bool isMeantAsJson =
        name.ends_with("sdk_params") || text.find_first_of("{}\"") != text.npos || mentionsSecret(text);
    if (text.size() < kMinJson || !isMeantAsJson) return false;

    // A secret may also stand in a member that a later one has replaced.
    const auto rewrite = [&](auto json) {
        if (json.empty())
            text = TesselJSONObject::describeFault(text);
        else if (json.replaceInside(name, hide) || mentionsSecret(text))
            text = json.toString(indent);
        else
            return false;
        return true;
    };
    return base::TesselUtils::firstNonSpace(text) == '[' ? rewrite(TesselJSONArray(text))
                                                         : rewrite(TesselJSONObject(text));
}

}  // namespace

std::string hideSecrets(std::string text, int indent) {
    hideIn(text, "", indent);
    return text;
}

std::string textForLog(const std::string& text) {
    std::string line = hideCredentials(hideSecrets(text, kCompact));
    for (char& c : line)
        if (base::TesselUtils::hasControlBytes({&c, 1})) c = ' ';
    return line;
}

std::string jsonForLog(const std::string& text) {
    const bool isReadable = text.empty() || !TesselJSONObject(text).empty();
    return isReadable ? textForLog(text) : TesselJSONObject::describeFault(text);
}

std::string hideCredentials(std::string text) {
    constexpr size_t kNoColon = 3;
    constexpr size_t kNowhere = std::string::npos;
    size_t slashes = kNoColon;  // since a colon, if nothing else has followed it
    size_t authority = kNowhere;
    size_t kept = 0;  // one pass: the text may be an outsider's, and full of "@"
    for (const char c : text) {
        if (c == '@' && authority != kNowhere) {
            kept = authority;
            slashes = 2;
            continue;
        }
        text[kept++] = c;
        switch (c) {
            case ':':
                slashes = 0;
                break;
            case '\\':  // the slashes may be escaped any number of times in JSON inside JSON
                break;
            case '/':
                authority = ++slashes == 2 ? kept : kNowhere;
                break;
            case '?':
            case '#':
            case '"':
            case ' ':
            case '\n':
                authority = kNowhere;
                [[fallthrough]];
            default:
                slashes = kNoColon;
        }
    }
    text.resize(kept);
    return text;
}

}  // namespace tesselplayer::module
