#include "module/config/TesselCorvelConfig.h"

#include <cstdlib>
#include <memory>

#include "api/include/ILiveSettingBundle.h"
#include "core/base/TesselLogLine.h"
#include "core/json/TesselJSON.h"
#include "platform/library_call.h"

namespace tesselplayer::module {

namespace {

std::string readText(orvane::ILiveSettingBundle& bundle, const char* key) {
    const std::unique_ptr<char, decltype(&std::free)> text(bundle.getString(key, ""), std::free);
    return text ? text.get() : "";
}

void read(orvane::ILiveSettingBundle& bundle, const char* key, int32_t& value) {
    value = bundle.getInt(key, value);
}
void read(orvane::ILiveSettingBundle& bundle, const char* key, bool& value) {
    value = bundle.getBool(key, value);
}
void read(orvane::ILiveSettingBundle& bundle, const char* key, float& value) {
    value = bundle.getFloat(key, value);
}

void read(orvane::ILiveSettingBundle& bundle, const char* key, std::string& value) {
    if (std::string text = readText(bundle, key); !text.empty()) value = std::move(text);
}

void read(orvane::ILiveSettingBundle& bundle, const char* key, TesselCorvelConfig::TextList& value) {
    const std::string text = readText(bundle, key);
    if (text.empty()) return;
    if (const base::TesselJSONArray array(text); !array.empty()) value = array.toStringList();
}

}  // namespace

std::string TesselCorvelConfig::update(orvane::ILiveSettingBundle* bundle, bool withTransport) {
    if (!bundle) {
        TESSEL_LOGW(this, "bundle is nullptr");
        return {};
    }
    const auto load = [bundle](auto& setting, const char* key) {
        setting.setKey(key);
        read(*bundle, key, setting.value);
    };
    platform::callHost([&] {
#define SETTING(type, name, key, ...) load(name, key);
#define TRANSPORT_SETTING(type, name, key, ...) \
    if (withTransport) load(name, key);
#include "module/config/TesselCorvelConfig.def"
#undef TRANSPORT_SETTING
#undef SETTING
    });

    std::string changed;
    for (const BaseValue* value = values(); value; value = value->next()) {
        if (value->isDefault()) continue;
        if (!changed.empty()) changed += ' ';
        changed += std::string(value->key() ? value->key() : value->name()) + ":" + value->toString();
    }
    return changed;
}

void TesselCorvelConfig::applyChanges(const TesselCorvelConfig& from, const TesselCorvelConfig& to) {
    const auto apply = [](auto& setting, const auto& before, const auto& after) {
        if (after.key()) setting.setKey(after.key());
        if (after.value != before.value) setting.value = after.value;
    };
#define SETTING(type, name, key, ...) apply(name, from.name, to.name);
#define TRANSPORT_SETTING SETTING
#include "module/config/TesselCorvelConfig.def"
#undef TRANSPORT_SETTING
#undef SETTING
}

}  // namespace tesselplayer::module
