/*
 * Sorts options into the engine's stores by the number of their id and the type of their value.
 * makeEngineConfig() writes defaults first, then the direct ints, the keyed options and the
 * headers, so that a later source replaces an earlier one. After creation, sendEvent() picks the
 * engine's call by the value's type alone, while readValue() goes by the default's type and the
 * id's range. The ranges are also checked against the option table at compile time.
 */
#include "player/TesselEngineOptions.h"

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselPlayerOnceConfig.h"

namespace tesselplayer::module {

namespace {

using com::zq::plinthkit::String;
using namespace nimbrel::qxplayer;
using Value = TesselPlayer::Value;

// Both ends belong to the range: 25001 and 30000 are legacy ints, 25000 and 30001 are not.
struct Ids {
    int32_t first;
    int32_t last;

    constexpr bool contain(int32_t id) const { return id >= first && id <= last; }
};

constexpr Ids kIntMetrics{10000, 11999};
constexpr Ids kFloatMetrics{12000, 13499};
constexpr Ids kLongMetrics{13500, 14999};
constexpr Ids kStringMetrics{15000, 16999};
constexpr Ids kStyledStrings{17800, 17999};
constexpr Ids kRunningInts{18000, 18999};
constexpr Ids kRunningFloats{19000, 19999};
constexpr Ids kRunningLongs{20000, 20999};
constexpr Ids kRunningStrings{21000, 21999};
constexpr Ids kLegacyIntOptions{25001, 30000};
constexpr Ids kStringOptions{30001, 34000};
constexpr Ids kLongOptions{34001, 37000};
constexpr Ids kFloatOptions{37001, 40000};
// These ids aren't tied to a type, so pass() lets them through in every family, and the list that
// an option came in decides its setter.
constexpr Ids kAnyOptions{40001, INT32_MAX};

// An option of the live layer outside its family's range would stay there without a word.
// clang-format off
#define QX_INT_OPTION(id, name, initial, rights, ...) __VA_OPT__(static_assert(kLegacyIntOptions.contain(id));)
// Int options are checked only when something follows their rights; the rows from here on are
// checked whatever else they hold. An id out of range stops the build.
#define QX_TEXT_OPTION(id, ...) static_assert(kStringOptions.contain(id));
#define QX_LONG_OPTION(id, ...) static_assert(kLongOptions.contain(id));
#define QX_FLOAT_OPTION(id, ...) static_assert(kFloatOptions.contain(id));
#define QX_CONFIG_OPTION(id, ...) static_assert(kAnyOptions.contain(id));
#define QX_INT_METRIC(id, ...) static_assert(kIntMetrics.contain(id));
#define QX_LONG_METRIC(id, ...) static_assert(kLongMetrics.contain(id));
#define QX_TEXT_METRIC(id, ...) static_assert(kStringMetrics.contain(id));
#define QX_INT_VALUE(id, ...) static_assert(kRunningInts.contain(id));
#define QX_FLOAT_VALUE(id, ...) static_assert(kRunningFloats.contain(id));
#define QX_LONG_VALUE(id, ...) static_assert(kRunningLongs.contain(id));
#define QX_TEXT_VALUE(id, ...) static_assert(kRunningStrings.contain(id));
#include "runtime/engine/numbers/Options.def"
// clang-format on

constexpr int32_t kDefaultBufferingTimeoutMs = 10000;

// Joins several lambdas into one object with an overload for each, from which std::visit picks by
// the type that the variant holds.
template <class... Calls>
struct Overloaded : Calls... {
    using Calls::operator()...;
};
template <class... Calls>
Overloaded(Calls...) -> Overloaded<Calls...>;

std::string headerLines(const TesselPlayer::Headers& headers, int32_t logId) {
    std::string lines;
    // The map puts the lines in order of name, so the text doesn't depend on the order in which
    // the headers are stored.
    for (const auto& [name, value] : std::map(headers.begin(), headers.end())) {
        if (name.empty() || base::TesselUtils::hasControlBytes(name + value))
            TESSEL_LOGW(logId, "a header without a name or with a control byte is left out");
        else
            lines += name + ": " + value + "\r\n";
    }
    return lines;
}

struct Family {
    Ids ids;
    const char* name;  // in the log
};

// Hands on the options whose id fits the family or is open to all types. A key of -1 is logged and
// then dropped by the range check, as no range holds it. An id of another family is dropped
// without a log line: 30500 among the longs, for example, is neither in 34001 to 37000 nor above
// 40000.
template <class T, class Set>
void pass(const TesselPlayerOnceConfig::Options<T>& options, Family family, int32_t logId, Set set) {
    for (const auto& [key, value] : options) {
        if (key.key() == -1) TESSEL_LOGW(logId, "unsupported %s %s", family.name, key.toString().c_str());
        if (family.ids.contain(key.key()) || kAnyOptions.contain(key.key())) set(key.key(), value);
    }
}

}  // namespace

QxOnceConfig makeEngineConfig(const TesselPlayerOnceConfig& options, const TesselPlayer::Headers& headers,
                              int32_t logId) {
    QxOnceConfig config;
    config.setLegacyInt(LegacyIntKey(option::kVodPlayer), 0);
    config.setLegacyInt(LegacyIntKey(option::kBufferingTimeout), kDefaultBufferingTimeoutMs);
    config.setIntValue(option::kOutletFetchesWindow, 1);
    config.setIntValue(option::kBusinessType, 0);

    // These ids are taken without a range check. They go in before the keyed options, so a keyed
    // int with the same id wins.
    for (const auto& [id, value] : options.getDirectIntOptions()) config.setIntValue(id, value);
    // Ints have two stores: 26000 goes to the legacy one, 45000 to the one that the direct ints
    // use.
    pass(options.getIntOptions(), {kLegacyIntOptions, "int key:"}, logId, [&](int32_t id, int32_t value) {
        if (kLegacyIntOptions.contain(id))
            config.setLegacyInt(LegacyIntKey(id), value);
        else
            config.setIntValue(id, value);
    });
    pass(options.getLongOptions(), {kLongOptions, "long key"}, logId,
         [&](int32_t id, int64_t value) { config.setInt64Value(QxAVLongKey(id), value); });
    pass(options.getFloatOptions(), {kFloatOptions, "float key"}, logId,
         [&](int32_t id, float value) { config.setFloatValue(QxAVFloatKey(id), value); });
    pass(options.getStringOptions(), {kStringOptions, "string key"}, logId,
         [&](int32_t id, const std::string& value) {
             config.setStringValue(QxAVStringKey(id), String::fromStd(value));
         });

    // Comes after the string options, so header lines replace a string set there under the same
    // id. Without any line left, that string stays.
    if (const std::string lines = headerLines(headers, logId); !lines.empty())
        config.setStringValue(QxAVStringKey(option::kHttpHeaders), String::fromStd(lines));
    return config;
}

// The id isn't checked here. The engine's answer 0 counts as success.
bool sendEvent(const StatelessCtrl& control, int32_t id, const Value& value) {
    const auto key = DynEventKey(id);
    const Overloaded send{
        [&](int32_t number) { return control.dynIntEvent(key, number); },
        [&](int64_t number) { return control.dynLongEvent(key, number); },
        [&](float number) { return control.dynFloatEvent(key, number); },
        [&](const std::string& text) { return control.dynStringEvent(key, String::fromStd(text)); },
        [&](const TesselPlayer::Data& data) { return control.dynDataEvent(key, data); },
    };
    return std::visit(send, value) == 0;
}

// The type of the default has to match the id's range: 18005 with an int32_t default is read as a
// running int, with a float default it gives none. The string getters take no default, so for
// strings the engine's answer is returned as it is.
std::optional<Value> readValue(const QxAVQuery& query, int32_t id, const Value& defaultValue) {
    if (const auto* number = std::get_if<int32_t>(&defaultValue)) {
        if (kIntMetrics.contain(id)) return query.getIntMetric(IntMetricKey(id), *number);
        if (kRunningInts.contain(id)) return query.getDynamicInt(IntDynamicKey(id), *number);
    } else if (const auto* number = std::get_if<int64_t>(&defaultValue)) {
        if (kLongMetrics.contain(id)) return query.getInt64Metric(Int64MetricKey(id), *number);
        if (kRunningLongs.contain(id)) return query.getDynamicInt64(Int64DynamicKey(id), *number);
    } else if (const auto* number = std::get_if<float>(&defaultValue)) {
        if (kFloatMetrics.contain(id)) return query.getFloatMetric(FloatMetricKey(id), *number);
        if (kRunningFloats.contain(id)) return query.getDynamicFloat(FloatDynamicKey(id), *number);
    } else if (std::holds_alternative<std::string>(defaultValue)) {
        if (kStringMetrics.contain(id)) return query.getStringMetric(StringMetricKey(id)).toStdString();
        if (kRunningStrings.contain(id)) return query.getDynamicString(StringDynamicKey(id)).toStdString();
        if (kStyledStrings.contain(id)) return query.getStyledString(StyledStringKey(id)).toStdString();
    }
    return {};
}

}  // namespace tesselplayer::module
