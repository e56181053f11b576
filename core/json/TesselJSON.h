// JSON objects and arrays as plain values: every document of the live layer is read and written through them.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/export.h"

namespace tesselplayer::base {

class TesselJSONArray;
class TesselJSONObject;

// What objects and arrays share: one JSON value.
//
// Copies, and the parts that getters return, share one document in memory until one of them is changed; that
// one then gets its own. So copying and walking a document is cheap, and each instance still is a value of
// its own, on other threads too. Two consequences: a small part that outlives its document keeps all of it in
// memory, and changing a large document costs a copy of it while a part is held.
//
// Several threads may read one instance; whoever changes it must be alone with it. Nothing here throws for
// content: a call that can't do its work logs why and changes nothing.
class ORVANE_EXPORT TesselJSONValue {
public:
    size_t size() const;  // members or elements; 1 for a scalar
    size_t length() const { return size(); }
    bool empty() const;
    explicit operator bool() const { return !empty(); }
    void clear();

    // Offers all values inside, from the outside in, and puts the texts that are answered in their place. An
    // element goes by its array's name and has no owner. False when nothing was replaced.
    using Replace = std::function<std::optional<std::string>(std::string_view owner, std::string_view name,
                                                             const std::string* text)>;  // null: no text
    bool replaceInside(std::string_view ownName, const Replace& replace);

protected:
    struct Document;
    friend struct TesselJSONAccess;

    // A null document stands for one of the constants that live as long as the process.
    TesselJSONValue(Document* document, const void* node) : mDocument(document), mNode(node) {}
    TesselJSONValue(const TesselJSONValue& other) noexcept;
    TesselJSONValue(TesselJSONValue&& other) noexcept;  // leaves null, which counts as empty
    TesselJSONValue& operator=(const TesselJSONValue& other) noexcept;
    TesselJSONValue& operator=(TesselJSONValue&& other) noexcept;
    ~TesselJSONValue();

private:
    Document* mDocument;  // counted
    const void* mNode;    // this value inside the document
};

// Typed access comes in three families, by key here and by index in TesselJSONArray:
// - get...: for what must be there. Logs a mismatch and answers 0, false or empty.
// - opt...: for what may be there. Answers the given default silently.
// - is...: whether the value is of exactly that kind.
// Both getters convert leniently: "15" reads as 15, 1 as true, an object in a text as that object.
class ORVANE_EXPORT TesselJSONObject : public TesselJSONValue {
public:
    TesselJSONObject();
    explicit TesselJSONObject(std::string_view text);  // empty unless the text holds an object

    static const TesselJSONObject& EMPTY();

    // What a log line says of a text that gave no object: its length, and the place of the error or what it
    // holds instead. The text itself may hold secrets, so it never goes into a log.
    static std::string describeFault(std::string_view text);

    // Keys and texts that are no valid UTF-8 are refused. Without overwrite an existing member stays.
    TesselJSONObject& put(std::string_view key, std::string_view value, bool overwrite = true);
    TesselJSONObject& put(std::string_view key, const TesselJSONValue& value, bool overwrite = true);
    TesselJSONObject& put(std::string_view key, TesselJSONValue&& value, bool overwrite = true);
    TesselJSONObject& put(std::string_view key, const std::vector<int32_t>& values, bool overwrite = true);
    TesselJSONObject& put(std::string_view key, const std::vector<int64_t>& values, bool overwrite = true);
    TesselJSONObject& put(std::string_view key, const std::vector<double>& values, bool overwrite = true);
    TesselJSONObject& put(std::string_view key, const std::vector<std::string>& values,
                          bool overwrite = true);
    template <class T, class = std::enable_if_t<std::is_arithmetic_v<T> || std::is_enum_v<T>>>
    TesselJSONObject& put(std::string_view key, T value, bool overwrite = true) {
        if constexpr (std::is_enum_v<T>)
            return put(key, static_cast<std::underlying_type_t<T>>(value), overwrite);
        else if constexpr (std::same_as<T, bool>)
            return putBool(key, value, overwrite);
        else if constexpr (std::floating_point<T>)
            return putDouble(key, value, overwrite);
        else if constexpr (std::signed_integral<T>)
            return putSigned(key, value, overwrite);
        else
            return putUnsigned(key, value, overwrite);
    }
    // Copies a member of another object; nothing happens when that has none of this name.
    TesselJSONObject& put(std::string_view key, const TesselJSONObject& other, std::string_view otherKey,
                          bool overwrite = true);
    // Without this form, a literal for the other key would be taken for the flag.
    TesselJSONObject& put(std::string_view key, const TesselJSONObject& other, const char* otherKey,
                          bool overwrite = true) {
        return put(key, other, std::string_view(otherKey), overwrite);
    }

    bool has(std::string_view key) const;   // null counts too
    std::vector<std::string> keys() const;  // in ascending byte order
    void remove(std::string_view key);

    // With overwrite a JSON Merge Patch (RFC 7396): null removes, objects merge, all else replaces.
    // Without it only what is missing is filled in.
    void merge(const TesselJSONObject& other, bool overwrite);

    // A negative indent gives one compact line, others that many blanks per level.
    std::string toString(int32_t indent = -1) const;

    bool getBool(std::string_view key) const;
    double getDouble(std::string_view key) const;
    float getFloat(std::string_view key) const;
    int32_t getInt(std::string_view key) const;
    int64_t getLong(std::string_view key) const;
    std::string getString(std::string_view key) const;
    TesselJSONArray getJSONArray(std::string_view key) const;
    TesselJSONObject getJSONObject(std::string_view key) const;

    bool optBool(std::string_view key, bool defaultValue) const;
    double optDouble(std::string_view key, double defaultValue) const;
    float optFloat(std::string_view key, float defaultValue) const;
    int32_t optInt(std::string_view key, int32_t defaultValue) const;
    int64_t optLong(std::string_view key, int64_t defaultValue) const;
    std::string optString(std::string_view key, std::string defaultValue) const;
    TesselJSONArray optJSONArray(std::string_view key) const;  // wraps a single value
    TesselJSONObject optJSONObject(std::string_view key) const;

    bool isNull(std::string_view key) const;
    bool isBoolean(std::string_view key) const;
    bool isNumber(std::string_view key) const;
    bool isInteger(std::string_view key) const;
    bool isFloat(std::string_view key) const;
    bool isString(std::string_view key) const;
    bool isArray(std::string_view key) const;
    bool isObject(std::string_view key) const;

    // Reads the object that a text member holds; true when it has members.
    bool isNestedJSON(std::string_view key, TesselJSONObject& out) const;

private:
    TesselJSONObject& putBool(std::string_view key, bool value, bool overwrite);
    TesselJSONObject& putDouble(std::string_view key, double value, bool overwrite);
    TesselJSONObject& putSigned(std::string_view key, int64_t value, bool overwrite);
    TesselJSONObject& putUnsigned(std::string_view key, uint64_t value, bool overwrite);
};

// A text that holds some other JSON value than an array is kept, but then counts as an array without elements
// everywhere but in size() and empty(). The first add() replaces it.
class ORVANE_EXPORT TesselJSONArray : public TesselJSONValue {
public:
    TesselJSONArray();
    explicit TesselJSONArray(std::string_view text);
    explicit TesselJSONArray(const std::vector<std::string>& texts);

    static TesselJSONArray& EMPTY();  // for copying; never change it

    TesselJSONArray& add(const TesselJSONValue& value);  // an array becomes one nested element
    TesselJSONArray& add(TesselJSONValue&& value);
    template <std::signed_integral T>
    TesselJSONArray& add(T value) {
        return addSigned(value);
    }
    TesselJSONArray& add(const std::vector<std::string>& texts);  // one nested element
    template <std::derived_from<TesselJSONValue> T>
    TesselJSONArray& add(const std::vector<T>& values) {
        for (const T& value : values) add(value);
        return *this;
    }
    template <std::derived_from<TesselJSONValue> T>
    TesselJSONArray& add(std::vector<T>&& values) {
        for (T& value : values) add(std::move(value));
        return *this;
    }

    // All log an index that isn't below the length.
    bool set(uint64_t index, std::string_view value);
    bool set(uint64_t index, const TesselJSONValue& value);
    bool set(uint64_t index, TesselJSONValue&& value);
    void remove(uint64_t index);

    std::string toString(int32_t indent = -1) const;
    std::vector<std::string> toStringList() const;

    bool getBool(uint64_t index) const;
    double getDouble(uint64_t index) const;
    float getFloat(uint64_t index) const;
    int32_t getInt(uint64_t index) const;
    int64_t getLong(uint64_t index) const;
    std::string getString(uint64_t index) const;
    TesselJSONArray getJSONArray(uint64_t index) const;
    TesselJSONObject getJSONObject(uint64_t index) const;

    bool optBool(uint64_t index, bool defaultValue) const;
    double optDouble(uint64_t index, double defaultValue) const;
    float optFloat(uint64_t index, float defaultValue) const;
    int32_t optInt(uint64_t index, int32_t defaultValue) const;
    int64_t optLong(uint64_t index, int64_t defaultValue) const;
    std::string optString(uint64_t index, std::string defaultValue) const;
    TesselJSONArray optJSONArray(uint64_t index) const;
    TesselJSONObject optJSONObject(uint64_t index) const;  // only what is an object already, no text

    bool isBoolean(uint64_t index) const;
    bool isNumber(uint64_t index) const;
    bool isInteger(uint64_t index) const;
    bool isFloat(uint64_t index) const;
    bool isString(uint64_t index) const;
    bool isArray(uint64_t index) const;
    bool isObject(uint64_t index) const;

private:
    TesselJSONArray& addSigned(int64_t value);
};

}  // namespace tesselplayer::base
