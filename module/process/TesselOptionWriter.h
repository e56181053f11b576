// Copies settings into engine options, a row for each:
//
//   writer.write({
//       {MEDIA_PLAYER_OPTION_UDP_REAL_SPEED, writer.sdk.UdpRealSpeed},
//       {MEDIA_PLAYER_OPTION_HURRY_INTERVAL, adapt.HurryInterval, kIfPositive, &report.interval},
//   });
//
// A line's settings are read over the stream's common ones. A group that the line gives as {} keeps the
// common values but is no longer valid, which is how a line switches it off.
//
// Every write logs the option, its value and where that came from, so a log tells why a play ran as it did.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <variant>

#include "module/config/TesselConfig.h"
#include "module/config/TesselOptionKeys.h"
#include "module/quality/TesselQualityLogger.h"

namespace tesselplayer::module {

// A value with its source.
struct TesselSetting {
    using Value = std::variant<int64_t, float, std::string>;

    template <class T>
    TesselSetting(const base::TesselJSONClass::JSONValue<T>& setting)
        : TesselSetting("sdkParam", setting.value(), setting.hasValue()) {}
    template <class T>
    TesselSetting(const TesselBaseConfig::Value<T>& setting) : TesselSetting("corvel", setting.value) {}
    TesselSetting(int32_t constant) : TesselSetting("default", constant) {}
    TesselSetting(const char* source, int32_t number, bool isGiven = true);
    TesselSetting(const char* source, int64_t number, bool isGiven = true);
    TesselSetting(const char* source, float number, bool isGiven = true);
    TesselSetting(const char* source, const std::string& text, bool isGiven = true);
    // Not inline: there are hundreds of rows.
    TesselSetting(const TesselSetting& other);
    ~TesselSetting();

    double number() const;  // of a text: its length

    const char* source;
    Value value;
    bool isGiven;  // as opposed to left at its default
};

// For values that were worked out from what a source says.
TesselSetting fromProperty(const auto& value) { return {"property", value}; }
TesselSetting fromConfiguration(const auto& value) { return {"playerConfig", value}; }
TesselSetting fromStream(const auto& value) { return {"sdkParam", value}; }
TesselSetting fromRemote(const auto& value) { return {"corvel", value}; }
TesselSetting fromStrategy(const auto& value) { return {"strategy", value}; }

// On the player's thread, for one stage's choices. A later write replaces an earlier one.
class TesselOptionWriter {
public:
    // When a value is written.
    enum When {
        kAlways,
        kIfOn,       // it is 1
        kIfNotZero,  // a text: it isn't empty
        kIfPositive,
        kIfNotNegative,
        kIfSet,  // it isn't -1
        kIfGiven,
    };
    // The member of the reports that gets a written value too.
    using Reported = std::variant<std::monostate, int32_t*, int64_t*, float*>;

    struct Row {
        const TesselOptionKey& key;
        TesselSetting setting;
        When when = kAlways;
        Reported reported = {};
    };
    struct Choice {
        TesselSetting setting;
        When when = kAlways;
    };

    TesselOptionWriter(TesselConfig& config, int32_t id);

    void write(std::initializer_list<Row> rows) const;
    bool write(const TesselOptionKey& key, const TesselSetting& setting, When when = kAlways,
               Reported reported = {}) const;
    // The first choice that applies wins. False when none does.
    bool writeFirst(const TesselOptionKey& key, std::initializer_list<Choice> choices,
                    Reported reported = {}) const;

    // The host's properties.
    TesselSetting property(const char* name) const;
    int32_t intProperty(const char* name) const { return properties.getInt(name, 0); }
    std::string textProperty(const char* name) const { return properties.getString(name, ""); }

    TesselLocked<TesselLoggerPropertyBundle> lockReport() const {
        return config.getLoggerService().getPropertyBundle();
    }

private:
    const std::shared_ptr<const StreamDataResolutionLevelSDKParam> mSdk;
    const std::shared_ptr<const TesselCorvelConfig> mRemote;

public:
    const int32_t id;  // for log lines
    TesselConfig& config;
    const StreamDataResolutionLevelSDKParam& sdk;  // the current line's settings
    const TesselCorvelConfig& remote;
    const TesselPropertyConfig& properties;
};

}  // namespace tesselplayer::module
