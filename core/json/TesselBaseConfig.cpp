#include "core/json/TesselBaseConfig.h"

#include "core/base/TesselUtils.h"

namespace tesselplayer::module {
namespace {

using base::TesselUtils;

std::string print(int32_t value, const char*) { return std::to_string(value); }
std::string print(float value, const char*) {
    return TesselUtils::printDouble(value, std::chars_format::fixed, 6);
}
std::string print(const std::string& value, const char*) { return value; }
std::string print(const std::vector<std::string>& values, const char* separator) {
    return std::string("[") + TesselUtils::join(values, separator) + "]";
}

}  // namespace

void TesselBaseConfig::resetAll() {
    for (BaseValue* value = mValues; value; value = value->mNext) value->reset();
}

template <class T>
bool TesselBaseConfig::Value<T>::isDefault() const {
    if constexpr (std::is_same_v<T, std::vector<std::string>>)
        return value.size() == defaultValue.size();
    else
        return value == defaultValue;
}

template <class T>
std::string TesselBaseConfig::Value<T>::toString() const {
    return print(value, ",");
}

template <class T>
std::string TesselBaseConfig::Value<T>::describe() const {
    return std::string(ownerName()) + "." + name() + ": " + print(value, ", ");
}

template class TesselBaseConfig::Value<int32_t>;
template class TesselBaseConfig::Value<bool>;
template class TesselBaseConfig::Value<float>;
template class TesselBaseConfig::Value<std::string>;
template class TesselBaseConfig::Value<std::vector<std::string>>;

}  // namespace tesselplayer::module
