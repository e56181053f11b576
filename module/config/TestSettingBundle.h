// For tests: the settings of a host, written as texts.
#pragma once

#include <cstring>
#include <initializer_list>
#include <map>
#include <string>
#include <utility>

#include "api/include/ILiveSettingBundle.h"

namespace tesselplayer::module {

struct TestSettingBundle : orvane::ILiveSettingBundle {
    using Values = std::map<std::string, std::string>;

    explicit TestSettingBundle(Values values) : values(std::move(values)) {}
    TestSettingBundle(std::initializer_list<Values::value_type> values) : values(values) {}

    char* getString(const char* key, const char* defaultValue) override {
        const auto found = values.find(key);
        return strdup(found == values.end() ? defaultValue : found->second.c_str());
    }
    float getFloat(const char* key, float defaultValue) override {
        const auto found = values.find(key);
        return found == values.end() ? defaultValue : std::stof(found->second);
    }
    int64_t getLong(const char* key, int64_t defaultValue) override {
        const auto found = values.find(key);
        return found == values.end() ? defaultValue : std::stoll(found->second);
    }
    int32_t getInt(const char* key, int32_t defaultValue) override {
        return static_cast<int32_t>(getLong(key, defaultValue));
    }
    bool getBool(const char* key, bool defaultValue) override { return getLong(key, defaultValue) != 0; }

    const Values values;
};

}  // namespace tesselplayer::module
