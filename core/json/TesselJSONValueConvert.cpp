/*
 * Converts a JSON value to the type a caller asks for, reading numbers out of texts too, and
 * answers whether that worked. Conversions to bool and numbers leave out untouched on failure, so
 * a default put there survives; toString clears it, and toObject may replace it. Whole numbers run
 * through toInteger, which hands floats to truncate and texts to textToInteger, so the range is
 * checked before a cast.
 */
#include "core/json/TesselJSONValueConvert.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <utility>

#include "core/base/TesselUtils.h"

namespace tesselplayer::base {
namespace {

// The range test comes first, since converting a double beyond the target's range is undefined.
template <class Integer>
bool truncate(double number, Integer& out) {
    constexpr double kLowest = static_cast<double>(std::numeric_limits<Integer>::min());
    // The largest int64_t has no exact double and would round up to 2^63, so the 64-bit bound is
    // 2^63 itself, excluded. For int32_t the bound 2147483647 is exact and included, which refuses
    // 2147483647.5. NaN fails each comparison and is refused as well.
    const bool inRange = sizeof(Integer) == 8 ? number >= kLowest && number < -kLowest
                                              : number >= kLowest && number <= -kLowest - 1;
    if (inRange) out = static_cast<Integer>(number);
    return inRange;
}

template <class Integer>
bool textToInteger(const std::string& text, Integer& out) {
    if (TesselUtils::isInteger(text)) {
        const char* end = text.data() + text.size();
        Integer number{};
        const auto [stop, error] = std::from_chars(text.data(), end, number);
        // An integer text that from_chars refuses gets no second try as a double. So "2147483648"
        // fails for int32_t, and "+42" and " 42" fail because from_chars takes neither a plus sign
        // nor a leading blank.
        if (error != std::errc() || stop != end) return false;
        out = number;
        return true;
    }
    // A blank after the number is refused, one before it isn't.
    const double number = TesselUtils::toDouble(text, std::numeric_limits<double>::quiet_NaN());
    // Text that is no number arrives as NaN, which truncate refuses. "42.9" gives 42 and "1e3"
    // gives 1000.
    return truncate(number, out);
}

template <class Integer>
bool toInteger(const Json& value, Integer& out) {
    switch (value.type()) {
        case Json::value_t::number_integer:
        case Json::value_t::number_unsigned: {
            // The stored kind decides how the number is read: UINT64_MAX taken as int64_t would be
            // -1 and seem to fit.
            const bool fits = value.is_number_unsigned() ? std::in_range<Integer>(value.get<uint64_t>())
                                                         : std::in_range<Integer>(value.get<int64_t>());
            if (fits) out = value.get<Integer>();
            return fits;
        }
        case Json::value_t::number_float:
            return truncate(value.get<double>(), out);
        case Json::value_t::string:
            return textToInteger(value.get_ref<const std::string&>(), out);
        default:
            return false;
    }
}

// Blanks may stand before the number but not after it. Texts out of range give an infinity.
template <class Floating>
bool textToFloating(const std::string& text, Floating (*read)(const char*, char**), Floating& out) {
    char* end = nullptr;
    const Floating number = read(text.c_str(), &end);
    // The first test catches texts in which nothing was read, such as "". The second compares with
    // the full size, so it refuses "2.5 " and also a text with a zero byte inside, where reading
    // stops early.
    if (end == text.c_str() || end != text.c_str() + text.size()) return false;
    out = number;
    return true;
}

}  // namespace

bool TesselJSONValueConvert::toBool(const Json& value, bool& out) {
    switch (value.type()) {
        case Json::value_t::boolean:
            out = value.get<bool>();
            return true;
        case Json::value_t::number_integer:
        case Json::value_t::number_unsigned:
            // A negative number wraps to a large unsigned one, which is still not zero, so -1 is
            // true.
            out = value.get<uint64_t>() != 0;
            return true;
        case Json::value_t::number_float:
            out = std::abs(value.get<double>()) >= 1e-9;
            return true;
        case Json::value_t::string: {
            const auto& text = value.get_ref<const std::string&>();
            const bool isTrue = text == "1" || TesselUtils::equalsIgnoreCase(text, "true");
            if (!isTrue && text != "0" && !TesselUtils::equalsIgnoreCase(text, "false")) return false;
            out = isTrue;
            return true;
        }
        default:
            return false;
    }
}

bool TesselJSONValueConvert::toDouble(const Json& value, double& out) {
    if (value.is_string())
        return textToFloating(value.get_ref<const std::string&>(), TesselUtils::readDouble, out);
    if (value.is_number()) out = value.get<double>();
    return value.is_number();
}

bool TesselJSONValueConvert::toFloat(const Json& value, float& out) {
    if (value.is_string())
        return textToFloating(value.get_ref<const std::string&>(), TesselUtils::readFloat, out);
    if (!value.is_number() || (value.is_number_unsigned() && !std::in_range<int64_t>(value.get<uint64_t>())))
        return false;
    out = value.get<float>();
    return true;
}

bool TesselJSONValueConvert::toInt(const Json& value, int32_t& out) { return toInteger(value, out); }

bool TesselJSONValueConvert::toLong(const Json& value, int64_t& out) { return toInteger(value, out); }

bool TesselJSONValueConvert::toString(const Json& value, std::string& out) {
    switch (value.type()) {
        case Json::value_t::string:
            out = value.get_ref<const std::string&>();
            return true;
        case Json::value_t::number_float:
            // 17 significant digits are enough to get the same double back, at the price of 0.1
            // printing as 0.10000000000000001.
            out = TesselUtils::printDouble(value.get<double>(), std::chars_format::general, 17);
            return true;
        case Json::value_t::object:
        case Json::value_t::array:
            // An empty object or list counts as not convertible: out is cleared and the answer is
            // false.
            if (value.empty()) break;
            [[fallthrough]];
        case Json::value_t::null:
        case Json::value_t::boolean:
        case Json::value_t::number_integer:
        case Json::value_t::number_unsigned:
            out = TesselJSONAccess::print(value, -1);
            return true;
        default:
            break;
    }
    out.clear();
    return false;
}

bool TesselJSONValueConvert::toArray(const TesselJSONValue& holder, const Json& value, TesselJSONArray& out) {
    if (value.is_null()) return false;
    // A value that is no array becomes a list of one, so 5 gives [5]. It is added to what out
    // already holds, so out should come in empty.
    if (value.is_array())
        out = TesselJSONAccess::share<TesselJSONArray>(holder, value);
    else
        out.add(TesselJSONAccess::share<TesselJSONObject>(holder, value));
    return true;
}

bool TesselJSONValueConvert::toObject(const TesselJSONValue& holder, const Json& value,
                                      TesselJSONObject& out) {
    if (value.is_object()) {
        out = TesselJSONAccess::share<TesselJSONObject>(holder, value);
        return true;
    }
    if (!value.is_string()) return false;
    // out is replaced before the answer is known. A text that holds "{}" or no object leaves it
    // empty, and the answer is false.
    out = TesselJSONObject(value.get_ref<const std::string&>());
    return !out.empty();
}

}  // namespace tesselplayer::base
