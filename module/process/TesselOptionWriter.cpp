/*
 * Turns settings from several sources into typed engine options in the once-config. A write first
 * tests the setting's condition, then converts the value to the type its key asks for and stores
 * it, and last copies it to a report member if the caller named one. writeFirst() builds on this
 * by trying choices in order until one passes its condition.
 */
#include "module/process/TesselOptionWriter.h"

#include <algorithm>
#include <limits>
#include <type_traits>

#include "core/base/TesselLogLine.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "module/stream/TesselSecrets.h"

namespace tesselplayer::module {

namespace {

// For a text the number compared is its length, so kIfNotNegative and kIfSet hold for a text even
// when it is empty.
bool applies(const TesselSetting& setting, TesselOptionWriter::When when) {
    using enum TesselOptionWriter::When;
    const double number = setting.number();
    switch (when) {
        case kAlways:
            return true;
        case kIfOn:
            return number == 1;
        case kIfNotZero:
            return number != 0;
        case kIfPositive:
            // The small threshold keeps a fraction that is practically zero, such as 1e-12, from
            // counting as positive.
            return number >= 1e-9;
        case kIfNotNegative:
            return number >= 0;
        case kIfSet:
            return number != -1;
        case kIfGiven:
            return setting.isGiven;
    }
    return false;
}

// Settings come from outside, so one that doesn't fit becomes the nearest that does.
template <class T>
T as(const TesselSetting& setting) {
    if constexpr (std::is_floating_point_v<T>) {
        return static_cast<T>(setting.number());
    } else {
        const auto* whole = std::get_if<int64_t>(&setting.value);
        // Only a whole number carries over; a float or a text gives 0. Clamping happens in 64 bits
        // before narrowing, so 3000000000 for an int32_t ends as 2147483647 instead of wrapping.
        return static_cast<T>(std::clamp<int64_t>(whole ? *whole : 0, std::numeric_limits<T>::min(),
                                                  std::numeric_limits<T>::max()));
    }
}

std::string textOf(const TesselSetting& setting) {
    if (const auto* text = std::get_if<std::string>(&setting.value)) return *text;
    if (const auto* whole = std::get_if<int64_t>(&setting.value)) return std::to_string(*whole);
    return std::to_string(setting.number());
}

// The key, not the setting, decides which type is stored. The result is the setter's own, and
// write() logs only when it is true.
bool store(TesselPlayerOnceConfig& options, const TesselOptionKey& key, const TesselSetting& setting) {
    constexpr int32_t kPriority = TesselPlayerOnceConfig::kPriority;
    switch (key.valueType()) {
        case TesselOptionKey::ValueType::kInt:
            return options.setIntOption(key, as<int32_t>(setting), kPriority);
        case TesselOptionKey::ValueType::kLong:
            return options.setLongOption(key, as<int64_t>(setting), kPriority);
        case TesselOptionKey::ValueType::kFloat:
            return options.setFloatOption(key, as<float>(setting), kPriority);
        default:
            return options.setStringOption(key, textOf(setting), kPriority);
    }
}

}  // namespace

TesselSetting::TesselSetting(const char* source, int32_t number, bool isGiven)
    : TesselSetting(source, int64_t{number}, isGiven) {}
TesselSetting::TesselSetting(const char* source, int64_t number, bool isGiven)
    : source(source), value(number), isGiven(isGiven) {}
TesselSetting::TesselSetting(const char* source, float number, bool isGiven)
    : source(source), value(number), isGiven(isGiven) {}
TesselSetting::TesselSetting(const char* source, const std::string& text, bool isGiven)
    : source(source), value(text), isGiven(isGiven) {}
TesselSetting::TesselSetting(const TesselSetting& other) = default;
TesselSetting::~TesselSetting() = default;

double TesselSetting::number() const {
    if (const auto* whole = std::get_if<int64_t>(&value)) return static_cast<double>(*whole);
    if (const auto* fraction = std::get_if<float>(&value)) return *fraction;
    return static_cast<double>(std::get<std::string>(value).size());
}

// mSdk and mRemote are declared before the references into them, so they are initialised first,
// and they keep both objects alive as long as the writer. config isn't owned and must outlive it.
TesselOptionWriter::TesselOptionWriter(TesselConfig& config, int32_t id)
    : mSdk(config.getCurrentSDKParam()),
      mRemote(config.getCorvelConfig()),
      id(id),
      config(config),
      sdk(*mSdk),
      remote(*mRemote),
      properties(*config.getPropertyConfig()) {}

void TesselOptionWriter::write(std::initializer_list<Row> rows) const {
    for (const Row& row : rows) write(row.key, row.setting, row.when, row.reported);
}

// True means that the condition held, even if the setter returned false; writeFirst() then stops
// at this choice.
bool TesselOptionWriter::write(const TesselOptionKey& key, const TesselSetting& setting, When when,
                               Reported reported) const {
    if (!applies(setting, when)) return false;
    if (store(*config.getOnceConfig(), key, setting)) {
        // The decryption key must not reach the log, so its value is masked.
        const bool isSecret = key.key() == MEDIA_PLAYER_DECRYPTION_KEY.key();
        TESSEL_LOGD(id, "%s %s: %s", setting.source, key.liveName(),
                    isSecret ? "***" : textForLog(textOf(setting)).c_str());
    }
    // This runs whatever store() returned. The value is converted again, to the member's own type,
    // so it can be clamped for an int32_t option and still be whole in an int64_t report. A
    // pointer given here must not be null.
    std::visit(
        [&]<class Member>(Member member) {
            if constexpr (std::is_pointer_v<Member>) *member = as<std::remove_pointer_t<Member>>(setting);
        },
        reported);
    return true;
}

bool TesselOptionWriter::writeFirst(const TesselOptionKey& key, std::initializer_list<Choice> choices,
                                    Reported reported) const {
    for (const Choice& choice : choices)
        if (write(key, choice.setting, choice.when, reported)) return true;
    return false;
}

// isGiven comes from the properties themselves, so kIfGiven can tell a 0 that was set from the 0
// that intProperty() falls back to.
TesselSetting TesselOptionWriter::property(const char* name) const {
    return {"property", intProperty(name), properties.isIntSet(name)};
}

}  // namespace tesselplayer::module
