#include "module/stream/TesselSecrets.h"

#include <string_view>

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

// These answer whether they changed anything. The name is that of the member which holds the value.
bool hideIn(TesselJSONObject& object, std::string_view name);
bool hideIn(TesselJSONArray& array, std::string_view name);

bool hideIn(std::string& text, std::string_view name, int indent) {
    constexpr size_t kMinJson = 6;  // shorter ones hold no member
    const bool isMeantAsJson =
        name.ends_with("sdk_params") || text.find_first_of("{}\"") != text.npos || mentionsSecret(text);
    if (text.size() < kMinJson || !isMeantAsJson) return false;

    const auto hide = [&](auto json) {
        if (json.empty())
            text = TesselJSONObject::describeFault(text);
        else if (hideIn(json, name) || mentionsSecret(text))  // also in a member that a later one replaced
            text = json.toString(indent);
        else
            return false;
        return true;
    };
    return base::TesselUtils::firstNonSpace(text) == '[' ? hide(TesselJSONArray(text))
                                                         : hide(TesselJSONObject(text));
}

bool hideIn(TesselJSONArray& array, std::string_view name) {
    bool changed = false;
    const auto hide = [&](size_t i, auto value, auto... indent) {
        if (hideIn(value, name, indent...)) changed |= array.set(i, std::move(value));
    };
    for (size_t i = 0; i < array.size(); ++i) {
        if (array.isArray(i))
            hide(i, array.optJSONArray(i));
        else if (array.isObject(i))
            hide(i, array.optJSONObject(i));
        else if (array.isString(i))
            hide(i, array.optString(i, ""), kCompact);
    }
    return changed;
}

bool hideIn(TesselJSONObject& object, std::string_view name) {
    bool changed = false;
    const auto hide = [&](const std::string& key, auto value, auto... indent) {
        if (!hideIn(value, key, indent...)) return;
        object.put(key, std::move(value));
        changed = true;
    };
    for (const std::string& key : object.keys()) {
        if (isSecret(name, key)) {
            object.put(key, "***");
            changed = true;
        } else if (object.isArray(key)) {
            hide(key, object.optJSONArray(key));
        } else if (object.isObject(key)) {
            hide(key, object.optJSONObject(key));
        } else if (object.isString(key)) {
            hide(key, object.optString(key, ""), kCompact);
        }
    }
    return changed;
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
