#include "core/json/TesselJSON.h"

#include <algorithm>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "core/json/TesselJSONAccess.h"
#include "core/json/TesselJSONValueConvert.h"

namespace tesselplayer::base {
namespace {

using Convert = TesselJSONValueConvert;

constexpr size_t kMinObjectText = 6;

const Json& nullValue() {
    static const auto* value = new Json;
    return *value;
}
const Json& emptyObject() {
    static const auto* value = new Json(Json::object());
    return *value;
}
const Json& emptyArray() {
    static const auto* value = new Json(Json::array());
    return *value;
}

// For "%.*s", whose length is an int; log lines are far shorter.
int logLength(std::string_view text) { return static_cast<int>(std::min<size_t>(text.size(), INT32_MAX)); }

bool checkKey(std::string_view key) {
    if (TesselUtils::isValidUtf8(key)) return true;
    TESSEL_CHECK_FAILED_MSG("false", "invalid utf8 key of %zu bytes", key.size());
    return false;
}

bool arrayExceededCheck(uint64_t index, uint64_t size) {
    if (index < size) return true;
    TESSEL_CHECK_FAILED_MSG("false", "Array size is exceeded: maximum size is '%ju', index is '%ju'",
                            static_cast<uintmax_t>(size), static_cast<uintmax_t>(index));
    return false;
}

const Json* find(const TesselJSONObject& object, std::string_view key) {
    const Json& value = TesselJSONAccess::read(object);
    if (!value.is_object()) return nullptr;
    const auto& members = value.get_ref<const Json::object_t&>();
    const auto it = members.find(key);
    return it == members.end() ? nullptr : &it->second;
}

const Json* find(const TesselJSONArray& array, uint64_t index) {
    const Json& value = TesselJSONAccess::read(array);
    return value.is_array() && index < value.size() ? &value[index] : nullptr;
}

// For the type tests by index, which report an index past the end.
const Json* findChecked(const TesselJSONArray& array, uint64_t index) {
    return arrayExceededCheck(index, array.size()) ? find(array, index) : nullptr;
}

template <class T>
bool convert(const TesselJSONValue&, const Json& value, bool (*to)(const Json&, T&), T& out) {
    return to(value, out);
}
template <class T>
bool convert(const TesselJSONValue& holder, const Json& value,
             bool (*to)(const TesselJSONValue&, const Json&, T&), T& out) {
    return to(holder, value, out);
}

void typeMismatch(std::string_view key, const char* expected, const char* found) {
    TESSEL_CHECK_FAILED_MSG("false", "Type mismatch for key '%.*s': expected '%s', but found '%s'",
                            logLength(key), key.data(), expected, found);
}
void typeMismatch(uint64_t index, const char* expected, const char* found) {
    TESSEL_CHECK_FAILED_MSG("false", "Type mismatch for index '%ju': expected '%s', but found '%s'",
                            static_cast<uintmax_t>(index), expected, found);
}

// The strict getters: place is a key of an object or an index of an array.
template <class T, class Holder, class Place, class Conversion>
T get(const Holder& holder, Place place, Conversion to, const char* expected) {
    const Json* value = find(holder, place);
    T result{};
    if (value && convert(holder, *value, to, result)) return result;
    typeMismatch(place, expected, value ? value->type_name() : "nothing");
    return T{};
}

template <class T, class Holder, class Place, class Conversion>
T opt(const Holder& holder, Place place, Conversion to, T defaultValue) {
    const Json* value = find(holder, place);
    T result{};
    return value && convert(holder, *value, to, result) ? result : defaultValue;
}

bool is(bool (Json::*kind)() const, const Json* value) { return value && (value->*kind)(); }

// The member to write to, made when missing; null when it must stay as it is.
Json* slot(TesselJSONObject& object, std::string_view key, bool overwrite) {
    if (!checkKey(key) || (!overwrite && object.has(key))) return nullptr;
    Json& value = TesselJSONAccess::write(object);
    if (!value.is_object()) value = Json::object();
    auto& members = value.get_ref<Json::object_t&>();
    const auto it = members.lower_bound(key);
    return it != members.end() && it->first == key ? &it->second
                                                   : &members.emplace_hint(it, key, nullptr)->second;
}

template <class T>
TesselJSONObject& store(TesselJSONObject& object, std::string_view key, const T& value, bool overwrite) {
    if (Json* member = slot(object, key, overwrite)) *member = value;
    return object;
}

// What a text constructor kept in place of an array counts as an array without elements.
Json::array_t& elements(TesselJSONArray& array) {
    Json& value = TesselJSONAccess::write(array);
    if (!value.is_array()) value = Json::array();
    return value.get_ref<Json::array_t&>();
}

void fillIn(Json& target, const Json& source) {
    for (const auto& [name, value] : source.get_ref<const Json::object_t&>()) {
        const auto [member, isNew] = target.get_ref<Json::object_t&>().try_emplace(name, value);
        if (!isNew && member->second.is_object() && value.is_object()) fillIn(member->second, value);
    }
}

bool replaceIn(Json& value, std::string_view ownName, const TesselJSONValue::Replace& replace) {
    bool hasReplaced = false;
    const auto visit = [&](std::string_view owner, std::string_view name, Json& inner) {
        auto text = replace(owner, name, inner.get_ptr<const std::string*>());
        hasReplaced |= text || replaceIn(inner, name, replace);
        if (text) inner = std::move(*text);
    };
    if (auto* members = value.get_ptr<Json::object_t*>())
        for (auto& [name, member] : *members) visit(ownName, name, member);
    if (auto* elements = value.get_ptr<Json::array_t*>())
        for (Json& element : *elements) visit("", ownName, element);
    return hasReplaced;
}

}  // namespace

Json& TesselJSONAccess::write(TesselJSONValue& value) {
    // Acquire: what another thread read before it dropped its share must have happened before we write.
    if (!value.mDocument || value.mDocument->references.load(std::memory_order_acquire) != 1)
        value = make<TesselJSONObject>(read(value));
    return *static_cast<Json*>(const_cast<void*>(value.mNode));
}

Json TesselJSONAccess::take(TesselJSONValue&& value) {
    Json taken = std::move(write(value));
    value = TesselJSONValue(nullptr, &nullValue());
    return taken;
}

// --- What objects and arrays share

TesselJSONValue::TesselJSONValue(const TesselJSONValue& other) noexcept
    : mDocument(other.mDocument), mNode(other.mNode) {
    if (mDocument) mDocument->references.fetch_add(1, std::memory_order_relaxed);
}

TesselJSONValue::TesselJSONValue(TesselJSONValue&& other) noexcept
    : mDocument(std::exchange(other.mDocument, nullptr)), mNode(std::exchange(other.mNode, &nullValue())) {}

TesselJSONValue& TesselJSONValue::operator=(const TesselJSONValue& other) noexcept {
    return *this = TesselJSONValue(other);
}

TesselJSONValue& TesselJSONValue::operator=(TesselJSONValue&& other) noexcept {
    TesselJSONValue taken(std::move(other));
    std::swap(mDocument, taken.mDocument);
    std::swap(mNode, taken.mNode);
    return *this;
}

TesselJSONValue::~TesselJSONValue() {
    if (mDocument && mDocument->references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete mDocument;
}

size_t TesselJSONValue::size() const { return TesselJSONAccess::read(*this).size(); }

bool TesselJSONValue::empty() const { return TesselJSONAccess::read(*this).empty(); }

void TesselJSONValue::clear() {
    const Json& value = TesselJSONAccess::read(*this);
    if (value.is_object())
        *this = TesselJSONValue(nullptr, &emptyObject());
    else if (value.is_array())
        *this = TesselJSONValue(nullptr, &emptyArray());
    else
        TesselJSONAccess::write(*this).clear();
}

bool TesselJSONValue::replaceInside(std::string_view ownName, const Replace& replace) {
    return replaceIn(TesselJSONAccess::write(*this), ownName, replace);
}

// --- Objects

TesselJSONObject::TesselJSONObject() : TesselJSONValue(nullptr, &emptyObject()) {}

TesselJSONObject::TesselJSONObject(std::string_view text) : TesselJSONObject() {
    if (text.size() < kMinObjectText || TesselUtils::firstNonSpace(text) != '{' ||
        TesselUtils::lastNonSpace(text) != '}')
        return;
    Json value;
    std::string fault;
    if (TesselJSONAccess::parse(text, value, fault))
        *this = TesselJSONAccess::make<TesselJSONObject>(std::move(value));
    else
        TESSEL_LOGW(this, "Failed to parse JSON string: %s", fault.c_str());
}

std::string TesselJSONObject::describeFault(std::string_view text) {
    Json value;
    std::string fault;
    if (!TesselJSONAccess::parse(text, value, fault)) return fault;
    return std::to_string(text.size()) + (value.empty() ? " bytes, an empty JSON " : " bytes, a JSON ") +
           value.type_name();
}

const TesselJSONObject& TesselJSONObject::EMPTY() {
    static const auto* empty = new TesselJSONObject;
    return *empty;
}

TesselJSONObject& TesselJSONObject::put(std::string_view key, std::string_view value, bool overwrite) {
    if (!overwrite && has(key)) return *this;
    if (TesselUtils::isValidUtf8(value)) return store(*this, key, value, overwrite);
    TESSEL_LOGW(this, "invalid utf8 value of %zu bytes", value.size());
    return *this;
}

TesselJSONObject& TesselJSONObject::put(std::string_view key, const TesselJSONValue& value, bool overwrite) {
    return put(key, TesselJSONAccess::share<TesselJSONObject>(value), overwrite);
}

TesselJSONObject& TesselJSONObject::put(std::string_view key, TesselJSONValue&& value, bool overwrite) {
    if (!checkKey(key) || (!overwrite && has(key))) return *this;
    Json taken = TesselJSONAccess::take(std::move(value));
    *slot(*this, key, true) = std::move(taken);
    return *this;
}

TesselJSONObject& TesselJSONObject::putDouble(std::string_view key, double value, bool overwrite) {
    return store(*this, key, value, overwrite);
}
TesselJSONObject& TesselJSONObject::put(std::string_view key, const std::vector<int32_t>& values,
                                        bool overwrite) {
    return store(*this, key, values, overwrite);
}
TesselJSONObject& TesselJSONObject::put(std::string_view key, const std::vector<int64_t>& values,
                                        bool overwrite) {
    return store(*this, key, values, overwrite);
}
TesselJSONObject& TesselJSONObject::put(std::string_view key, const std::vector<double>& values,
                                        bool overwrite) {
    return store(*this, key, values, overwrite);
}
TesselJSONObject& TesselJSONObject::put(std::string_view key, const std::vector<std::string>& values,
                                        bool overwrite) {
    return store(*this, key, values, overwrite);
}
TesselJSONObject& TesselJSONObject::putBool(std::string_view key, bool value, bool overwrite) {
    return store(*this, key, value, overwrite);
}
TesselJSONObject& TesselJSONObject::putSigned(std::string_view key, int64_t value, bool overwrite) {
    return store(*this, key, value, overwrite);
}
TesselJSONObject& TesselJSONObject::putUnsigned(std::string_view key, uint64_t value, bool overwrite) {
    return store(*this, key, value, overwrite);
}

TesselJSONObject& TesselJSONObject::put(std::string_view key, const TesselJSONObject& other,
                                        std::string_view otherKey, bool overwrite) {
    if (const Json* member = find(other, otherKey))
        put(key, TesselJSONAccess::share<TesselJSONObject>(other, *member), overwrite);
    return *this;
}

bool TesselJSONObject::has(std::string_view key) const { return find(*this, key) != nullptr; }

std::vector<std::string> TesselJSONObject::keys() const {
    std::vector<std::string> names;
    if (const Json& value = TesselJSONAccess::read(*this); value.is_object()) {
        names.reserve(value.size());
        for (const auto& member : value.get_ref<const Json::object_t&>()) names.push_back(member.first);
    }
    return names;
}

void TesselJSONObject::remove(std::string_view key) {
    if (!has(key)) return;
    auto& members = TesselJSONAccess::write(*this).get_ref<Json::object_t&>();
    members.erase(members.find(key));
}

void TesselJSONObject::merge(const TesselJSONObject& other, bool overwrite) {
    const TesselJSONObject held = other;  // it may be this object itself
    const Json& source = TesselJSONAccess::read(held);
    if (overwrite) {
        TesselJSONAccess::write(*this).merge_patch(source);
    } else if (source.is_object()) {
        Json& target = TesselJSONAccess::write(*this);
        if (!target.is_object()) target = Json::object();
        fillIn(target, source);
    }
}

std::string TesselJSONObject::toString(int32_t indent) const {
    return empty() ? "{}" : TesselJSONAccess::print(TesselJSONAccess::read(*this), indent);
}

bool TesselJSONObject::isNestedJSON(std::string_view key, TesselJSONObject& out) const {
    const Json* value = find(*this, key);
    return value && value->is_string() && Convert::toObject(*this, *value, out);
}

// --- Arrays

TesselJSONArray::TesselJSONArray() : TesselJSONValue(nullptr, &emptyArray()) {}

TesselJSONArray::TesselJSONArray(std::string_view text) : TesselJSONArray() {
    Json value;
    std::string fault = "it is empty";
    if (TesselJSONAccess::parse(text, value, fault) && !value.empty())
        *this = TesselJSONAccess::make<TesselJSONArray>(std::move(value));
    else
        TESSEL_LOGW(this, "Failed to parse JSON string: %s", fault.c_str());
}

TesselJSONArray::TesselJSONArray(const std::vector<std::string>& texts)
    : TesselJSONArray(TesselJSONAccess::make<TesselJSONArray>(texts)) {}

TesselJSONArray& TesselJSONArray::EMPTY() {
    static auto* empty = new TesselJSONArray;
    return *empty;
}

TesselJSONArray& TesselJSONArray::add(const TesselJSONValue& value) {
    return add(TesselJSONAccess::share<TesselJSONObject>(value));
}

TesselJSONArray& TesselJSONArray::add(TesselJSONValue&& value) {
    Json taken = TesselJSONAccess::take(std::move(value));
    elements(*this).push_back(std::move(taken));
    return *this;
}

TesselJSONArray& TesselJSONArray::add(const std::vector<std::string>& texts) {
    return add(TesselJSONArray(texts));
}

TesselJSONArray& TesselJSONArray::addSigned(int64_t value) {
    elements(*this).emplace_back(value);
    return *this;
}

bool TesselJSONArray::set(uint64_t index, std::string_view value) {
    return set(index, TesselJSONAccess::make<TesselJSONObject>(value));
}

bool TesselJSONArray::set(uint64_t index, const TesselJSONValue& value) {
    return set(index, TesselJSONAccess::share<TesselJSONObject>(value));
}

bool TesselJSONArray::set(uint64_t index, TesselJSONValue&& value) {
    if (!findChecked(*this, index)) return false;
    Json taken = TesselJSONAccess::take(std::move(value));
    elements(*this)[index] = std::move(taken);
    return true;
}

void TesselJSONArray::remove(uint64_t index) {
    if (!findChecked(*this, index)) return;
    auto& values = elements(*this);
    values.erase(values.begin() + static_cast<ptrdiff_t>(index));
}

std::string TesselJSONArray::toString(int32_t indent) const {
    const Json& value = TesselJSONAccess::read(*this);
    return value.is_array() && !value.empty() ? TesselJSONAccess::print(value, indent) : "[]";
}

std::vector<std::string> TesselJSONArray::toStringList() const {
    std::vector<std::string> texts;
    if (const Json& value = TesselJSONAccess::read(*this); value.is_array()) {
        texts.resize(value.size());
        for (size_t i = 0; i < texts.size(); ++i) Convert::toString(value[i], texts[i]);
    }
    return texts;
}

// --- Typed access

bool TesselJSONObject::getBool(std::string_view key) const {
    return get<bool>(*this, key, Convert::toBool, "Boolean");
}
double TesselJSONObject::getDouble(std::string_view key) const {
    return get<double>(*this, key, Convert::toDouble, "Double");
}
float TesselJSONObject::getFloat(std::string_view key) const {
    return get<float>(*this, key, Convert::toFloat, "Float");
}
int32_t TesselJSONObject::getInt(std::string_view key) const {
    return get<int32_t>(*this, key, Convert::toInt, "Int");
}
int64_t TesselJSONObject::getLong(std::string_view key) const {
    return get<int64_t>(*this, key, Convert::toLong, "Long");
}
std::string TesselJSONObject::getString(std::string_view key) const {
    return get<std::string>(*this, key, Convert::toString, "String");
}
TesselJSONArray TesselJSONObject::getJSONArray(std::string_view key) const {
    return get<TesselJSONArray>(*this, key, Convert::toArray, "JSONArray");
}
TesselJSONObject TesselJSONObject::getJSONObject(std::string_view key) const {
    return get<TesselJSONObject>(*this, key, Convert::toObject, "JSONObject");
}

bool TesselJSONObject::optBool(std::string_view key, bool defaultValue) const {
    return opt<bool>(*this, key, Convert::toBool, defaultValue);
}
double TesselJSONObject::optDouble(std::string_view key, double defaultValue) const {
    return opt<double>(*this, key, Convert::toDouble, defaultValue);
}
float TesselJSONObject::optFloat(std::string_view key, float defaultValue) const {
    return opt<float>(*this, key, Convert::toFloat, defaultValue);
}
int32_t TesselJSONObject::optInt(std::string_view key, int32_t defaultValue) const {
    return opt<int32_t>(*this, key, Convert::toInt, defaultValue);
}
int64_t TesselJSONObject::optLong(std::string_view key, int64_t defaultValue) const {
    return opt<int64_t>(*this, key, Convert::toLong, defaultValue);
}
std::string TesselJSONObject::optString(std::string_view key, std::string defaultValue) const {
    return opt<std::string>(*this, key, Convert::toString, std::move(defaultValue));
}
TesselJSONArray TesselJSONObject::optJSONArray(std::string_view key) const {
    return opt<TesselJSONArray>(*this, key, Convert::toArray, TesselJSONArray());
}
TesselJSONObject TesselJSONObject::optJSONObject(std::string_view key) const {
    return opt<TesselJSONObject>(*this, key, Convert::toObject, TesselJSONObject());
}

bool TesselJSONObject::isNull(std::string_view key) const { return is(&Json::is_null, find(*this, key)); }
bool TesselJSONObject::isBoolean(std::string_view key) const {
    return is(&Json::is_boolean, find(*this, key));
}
bool TesselJSONObject::isNumber(std::string_view key) const { return is(&Json::is_number, find(*this, key)); }
bool TesselJSONObject::isInteger(std::string_view key) const {
    return is(&Json::is_number_integer, find(*this, key));
}
bool TesselJSONObject::isFloat(std::string_view key) const {
    return is(&Json::is_number_float, find(*this, key));
}
bool TesselJSONObject::isString(std::string_view key) const { return is(&Json::is_string, find(*this, key)); }
bool TesselJSONObject::isArray(std::string_view key) const { return is(&Json::is_array, find(*this, key)); }
bool TesselJSONObject::isObject(std::string_view key) const { return is(&Json::is_object, find(*this, key)); }

bool TesselJSONArray::getBool(uint64_t index) const {
    return get<bool>(*this, index, Convert::toBool, "boolean");
}
double TesselJSONArray::getDouble(uint64_t index) const {
    return get<double>(*this, index, Convert::toDouble, "double");
}
float TesselJSONArray::getFloat(uint64_t index) const {
    return get<float>(*this, index, Convert::toFloat, "float");
}
int32_t TesselJSONArray::getInt(uint64_t index) const {
    return get<int32_t>(*this, index, Convert::toInt, "integer");
}
int64_t TesselJSONArray::getLong(uint64_t index) const {
    return get<int64_t>(*this, index, Convert::toLong, "long");
}
std::string TesselJSONArray::getString(uint64_t index) const {
    return get<std::string>(*this, index, Convert::toString, "string");
}
TesselJSONArray TesselJSONArray::getJSONArray(uint64_t index) const {
    return get<TesselJSONArray>(*this, index, Convert::toArray, "TesselJSONArray");
}
TesselJSONObject TesselJSONArray::getJSONObject(uint64_t index) const {
    return get<TesselJSONObject>(*this, index, Convert::toObject, "TesselJSONObject");
}

bool TesselJSONArray::optBool(uint64_t index, bool defaultValue) const {
    return opt<bool>(*this, index, Convert::toBool, defaultValue);
}
double TesselJSONArray::optDouble(uint64_t index, double defaultValue) const {
    return opt<double>(*this, index, Convert::toDouble, defaultValue);
}
float TesselJSONArray::optFloat(uint64_t index, float defaultValue) const {
    return opt<float>(*this, index, Convert::toFloat, defaultValue);
}
int32_t TesselJSONArray::optInt(uint64_t index, int32_t defaultValue) const {
    return opt<int32_t>(*this, index, Convert::toInt, defaultValue);
}
int64_t TesselJSONArray::optLong(uint64_t index, int64_t defaultValue) const {
    return opt<int64_t>(*this, index, Convert::toLong, defaultValue);
}
std::string TesselJSONArray::optString(uint64_t index, std::string defaultValue) const {
    return opt<std::string>(*this, index, Convert::toString, std::move(defaultValue));
}
TesselJSONArray TesselJSONArray::optJSONArray(uint64_t index) const {
    return opt<TesselJSONArray>(*this, index, Convert::toArray, TesselJSONArray());
}
TesselJSONObject TesselJSONArray::optJSONObject(uint64_t index) const {
    const Json* value = find(*this, index);
    return value && value->is_object() ? TesselJSONAccess::share<TesselJSONObject>(*this, *value)
                                       : TesselJSONObject();
}

bool TesselJSONArray::isBoolean(uint64_t index) const {
    return is(&Json::is_boolean, findChecked(*this, index));
}
bool TesselJSONArray::isNumber(uint64_t index) const {
    return is(&Json::is_number, findChecked(*this, index));
}
bool TesselJSONArray::isInteger(uint64_t index) const {
    return is(&Json::is_number_integer, findChecked(*this, index));
}
bool TesselJSONArray::isFloat(uint64_t index) const {
    return is(&Json::is_number_float, findChecked(*this, index));
}
bool TesselJSONArray::isString(uint64_t index) const {
    return is(&Json::is_string, findChecked(*this, index));
}
bool TesselJSONArray::isArray(uint64_t index) const { return is(&Json::is_array, findChecked(*this, index)); }
bool TesselJSONArray::isObject(uint64_t index) const {
    return is(&Json::is_object, findChecked(*this, index));
}

}  // namespace tesselplayer::base
