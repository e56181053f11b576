#include "core/json/TesselJSONClass.h"

#include <algorithm>
#include <ranges>
#include <type_traits>

#include "core/base/TesselUtils.h"
#include "core/json/TesselJSONValueConvert.h"

namespace tesselplayer::base {
namespace {

using Convert = TesselJSONValueConvert;

// Many switches are numbers, and their writers may say true and false all the same.
template <class Number>
bool convertNumber(const Json& value, bool (*to)(const Json&, Number&), Number& out) {
    if (!value.is_boolean()) return to(value, out);
    out = value.get<bool>();
    return true;
}

bool convert(const Json& value, bool& out) { return Convert::toBool(value, out); }
bool convert(const Json& value, int32_t& out) { return convertNumber(value, Convert::toInt, out); }
bool convert(const Json& value, int64_t& out) { return convertNumber(value, Convert::toLong, out); }
bool convert(const Json& value, float& out) { return convertNumber(value, Convert::toFloat, out); }
bool convert(const Json& value, double& out) { return convertNumber(value, Convert::toDouble, out); }
bool convert(const Json& value, std::string& out) { return Convert::toString(value, out); }

// Elements that don't convert are 0 or empty. A single value makes a list of one for texts, not for numbers.
template <class T>
bool convert(const Json& value, std::vector<T>& out) {
    out.clear();
    if (value.is_array()) {
        for (const Json& element : value) convert(element, out.emplace_back());
    } else if (std::is_same_v<T, std::string> && !value.is_null()) {
        convert(value, out.emplace_back());
    }
    return true;
}

std::string print(bool value) { return value ? "1" : "0"; }
std::string print(int32_t value) { return std::to_string(value); }
std::string print(int64_t value) { return std::to_string(value); }
std::string print(double value) { return TesselUtils::printDouble(value, std::chars_format::fixed, 6); }
std::string print(const std::string& value) { return value; }

template <class T>
std::string print(const std::vector<T>& values) {
    std::vector<std::string> texts;
    for (const T& value : values) {
        if constexpr (std::is_same_v<T, double>)
            texts.push_back(TesselUtils::printDouble(value, std::chars_format::general, 6));
        else
            texts.push_back(print(value));
    }
    return std::string("[") + TesselUtils::join(texts, ", ") + "]";
}

}  // namespace

void TesselJSONLayout::close(const TesselJSONClass* defaults) {
    for (const Member& member : mMembers) mByKey.push_back(&member);
    std::ranges::sort(mByKey, {}, &Member::key);
    mDefaults = defaults;
}

template <class Part, class Record>
auto& TesselJSONLayout::partAt(Record& record, uint32_t offset) {
    if constexpr (std::is_const_v<Record>)
        return *reinterpret_cast<const Part*>(reinterpret_cast<const char*>(&record) + offset);
    else
        return *reinterpret_cast<Part*>(reinterpret_cast<char*>(&record) + offset);
}

template <class Record, class Visitor>
void TesselJSONLayout::visit(Record& record, const Member& member, Visitor&& visitor) {
    const auto as = [&]<class T>(std::type_identity<T>) {
        visitor(partAt<TesselJSONClass::JSONValue<T>>(record, member.offset));
    };
    switch (member.type) {
        case Type::Bool:
            return as(std::type_identity<bool>());
        case Type::Int:
            return as(std::type_identity<int32_t>());
        case Type::Long:
            return as(std::type_identity<int64_t>());
        case Type::Float:
            return as(std::type_identity<float>());
        case Type::Double:
            return as(std::type_identity<double>());
        case Type::String:
            return as(std::type_identity<std::string>());
        case Type::IntList:
            return as(std::type_identity<std::vector<int32_t>>());
        case Type::DoubleList:
            return as(std::type_identity<std::vector<double>>());
        case Type::StringList:
            return as(std::type_identity<std::vector<std::string>>());
    }
}

TesselJSONClass::TesselJSONClass(TesselJSONClass* parent, const char* name)
    : TesselJSONClass(TesselJSONLayout::of<TesselJSONClass>(), parent, name) {}

TesselJSONClass::TesselJSONClass(TesselJSONLayout& layout, TesselJSONClass* parent, const char* name)
    : mLayout(&layout), mName(name) {
    if (parent && parent->mLayout->isOpen()) parent->mLayout->addChild(parent, name ? name : "", this);
}

int64_t TesselJSONClass::readMembers(const TesselJSONObject& object) {
    mObject = object;
    const Json& json = TesselJSONAccess::read(mObject);
    if (!json.is_object()) return 0;
    int64_t count = 0;
    for (const auto& [key, value] : json.get_ref<const Json::object_t&>()) {
        for (const auto* member :
             std::ranges::equal_range(mLayout->mByKey, key, {}, &TesselJSONLayout::Member::key)) {
            TesselJSONLayout::visit(*this, *member, [&](auto& target) {
                target.mFound = true;
                if (!convert(value, target.mValue))
                    target.mValue = mLayout->defaultOf(*member, target).mValue;
            });
            ++count;
        }
    }
    return count;
}

int64_t TesselJSONClass::fromJSON(const TesselJSONObject& object) {
    int64_t count = readMembers(object);
    for (const auto& child : mLayout->mChildren) {
        if (mObject.has(child.key))
            count += TesselJSONLayout::childOf(*this, child).fromJSON(mObject.optJSONObject(child.key));
    }
    return count;
}

TesselJSONObject& TesselJSONClass::writeMembers(bool onlyAssigned) {
    for (const auto& member : mLayout->mMembers) {
        TesselJSONLayout::visit(*this, member, [&](const auto& value) {
            if (value.mAssigned || !onlyAssigned) mObject.put(member.key, value.mValue);
        });
    }
    return mObject;
}

TesselJSONObject& TesselJSONClass::toJSON(bool onlyAssigned) {
    writeMembers(onlyAssigned);
    for (const auto& child : mLayout->mChildren) {
        const TesselJSONObject& object = TesselJSONLayout::childOf(*this, child).toJSON(onlyAssigned);
        if (!onlyAssigned || !object.empty()) mObject.put(child.key, object);
    }
    return mObject;
}

void TesselJSONClass::clear() {
    mObject.clear();
    for (const auto& member : mLayout->mMembers) {
        TesselJSONLayout::visit(*this, member,
                                [&](auto& value) { value = mLayout->defaultOf(member, value); });
    }
    for (const auto& child : mLayout->mChildren) TesselJSONLayout::childOf(*this, child).clear();
}

std::string TesselJSONClass::toString(const std::string& prefix) const {
    const std::string path = prefix.empty() ? name() : prefix + "." + name();
    std::string text;
    // The newest comes first.
    for (const auto& member : mLayout->mMembers | std::views::reverse) {
        TesselJSONLayout::visit(*this, member, [&](const auto& value) {
            text.append(path).append(".").append(member.key);
            text.append(": ").append(print(value.mValue)).append("\n");
        });
    }
    for (const auto& child : mLayout->mChildren | std::views::reverse)
        text += TesselJSONLayout::childOf(*this, child).toString(path) + "\n";
    return text;
}

}  // namespace tesselplayer::base
