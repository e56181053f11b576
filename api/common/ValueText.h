// What the public value classes share: text fields of a fixed size, and the form of toString().
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/kept_text.h"

namespace tesselplayer::orvane {

inline const char* orEmpty(const char* text) { return text ? text : ""; }

// Cuts the text to fit. It may be null, or lie in the field itself.
template <size_t N>
void storeText(char (&field)[N], const char* text) {
    const std::string_view kept = std::string_view(orEmpty(text)).substr(0, N - 1);
    std::memmove(field, kept.data(), kept.size());
    field[kept.size()] = '\0';
}

// A field as it is compared and written. A host may have filled a text field to its last byte.
template <size_t N>
std::string_view fieldValue(const char (&field)[N]) {
    return {field, strnlen(field, N)};
}
template <class T>
const T& fieldValue(const T& field) {
    return field;
}

// Builds "Header{ a:1,b:2 }".
class ValueText {
public:
    explicit ValueText(std::string_view header) : mText(header) {}

    // A comma, unless it is the first field, then "name:value".
    template <class T>
    ValueText& field(std::string_view name, const T& value) {
        if (mHasField) mText += ',';
        mHasField = true;
        return add(name).add(":").add(value);
    }
    template <size_t N>
    ValueText& quotedField(std::string_view name, const char (&text)[N]) {
        return field(name, "'").add(text).add("'");
    }

    template <class T>
    ValueText& add(const T& value) {
        if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
            mText += std::to_string(+value);
        } else {
            append(fieldValue(value));
        }
        return *this;
    }

    // Keeps the text until the next one of this class is made on this thread.
    template <class Value>
    const char* keptFor(const Value*, std::string_view end = " }") {
        std::string& kept = platform::keptText<Value>();
        kept = std::move(mText.append(end));
        return kept.c_str();
    }

private:
    void append(std::string_view text) { mText += text; }
    void append(float value);
    void append(const void* address);  // sixteen hexadecimal digits

    std::string mText;
    bool mHasField = false;
};

// A class lists its fields once, as a function that calls visit(name, member) for each. These two walk it.
template <class Value>
bool sameFields(const Value& a, const Value& b, auto forEachField) {
    bool same = true;
    forEachField([&](const char*, auto member) { same &= fieldValue(a.*member) == fieldValue(b.*member); });
    return same;
}

template <class Value>
const char* fieldsToString(std::string_view header, const Value& value, auto forEachField) {
    ValueText text(header);
    forEachField([&](const char* name, auto member) { text.field(name, value.*member); });
    return text.keptFor(&value);
}

#define VISIT_FIELD(name) visit(#name, &Value::name)

}  // namespace tesselplayer::orvane
