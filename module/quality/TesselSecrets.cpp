#include "module/quality/TesselSecrets.h"

#include <algorithm>
#include <string_view>

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONArray;
using base::TesselJSONObject;

constexpr int kCompact = -1;

bool isSecret(std::string_view parent, std::string_view key) {
    return key == "secret_key" || key == "AccessKey" || (parent == "common" && key == "header");
}

// These answer whether they changed anything.
bool hideIn(TesselJSONObject& object, std::string_view name);

bool hideIn(TesselJSONArray& array) {
    bool changed = false;
    for (size_t i = 0; i < array.size(); ++i) {
        if (TesselJSONObject element = array.optJSONObject(i); hideIn(element, ""))
            changed |= array.set(i, std::move(element));
    }
    return changed;
}

bool hideIn(TesselJSONObject& object, std::string_view name) {
    bool changed = false;
    const auto replace = [&](const std::string& key, const auto& value) {
        object.put(key, value);
        changed = true;
    };
    for (const std::string& key : object.keys()) {
        if (isSecret(name, key)) {
            replace(key, "***");
        } else if (object.isArray(key)) {
            if (TesselJSONArray array = object.optJSONArray(key); hideIn(array)) replace(key, array);
        } else if (object.isObject(key)) {
            if (TesselJSONObject child = object.optJSONObject(key); hideIn(child, key)) replace(key, child);
        } else if (TesselJSONObject nested; object.isString(key) && object.isNestedJSON(key, nested)) {
            if (hideIn(nested, key)) replace(key, nested.toString(kCompact));
        }
    }
    return changed;
}

}  // namespace

std::string hideSecrets(const std::string& json, int indent) {
    TesselJSONObject object(json);
    return hideIn(object, "") ? object.toString(indent) : json;
}

std::string hideCredentials(std::string text) {
    for (size_t at = text.find('@'); at != std::string::npos; at = text.find('@', at + 1)) {
        // An authority begins after "://", whose slashes may be escaped any number of times in JSON inside
        // JSON.
        const size_t slash = text.find_last_of("/?#\" \n", at);
        if (slash == std::string::npos || text[slash] != '/') continue;
        const size_t colon = text.find_last_not_of("/\\", slash);
        if (colon == std::string::npos || text[colon] != ':') continue;
        if (std::count(&text[colon], &text[slash + 1], '/') != 2) continue;
        text.erase(slash + 1, at - slash);
        at = slash;
    }
    return text;
}

}  // namespace tesselplayer::module
