// Records that are read from and written to JSON objects. A record lists its members, one a line:
//
//   struct AVSyncCheck : TesselJSONRecord<AVSyncCheck> {
//       using TesselJSONRecord::TesselJSONRecord;
//       JSONValue<bool> enabled{this, "Enabled", false};
//       JSONVectorValue<std::string> hosts{this, "Hosts"};
//       Limits limits{this, "Limits"};  // another record, read from the object under "Limits"
//   };
//
// An instance holds only its values. Keys, types and defaults lie in one table for each record class, made
// when the class is first used, so records with hundreds of members are cheap to make, copy and read.
#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/json/TesselJSON.h"

namespace tesselplayer::base {

class TesselJSONLayout;

// A record is used by one thread at a time; whoever shares it guards it.
class TesselJSONClass {
public:
    template <class T>
    class JSONValue;
    template <class T>
    using JSONVectorValue = JSONValue<std::vector<T>>;

    // A record without members keeps just its object. The parent reads and writes it under its name.
    explicit TesselJSONClass(TesselJSONClass* parent = nullptr, const char* name = nullptr);
    virtual ~TesselJSONClass() = default;

    // A copy takes the name too; assigning leaves a record where it hangs and takes the object and all
    // values.
    TesselJSONClass(const TesselJSONClass&) = default;
    TesselJSONClass& operator=(const TesselJSONClass& other) {
        mObject = other.mObject;
        return *this;
    }

    // True after a non-empty object was read, whatever its keys.
    virtual bool isValid() const { return !empty(); }

    // Answers how many keys were found, child records included. What the object lacks keeps its value; what
    // doesn't convert takes its default. For a number true is 1 and false 0.
    virtual int64_t fromJSON(const TesselJSONObject& object);

    // Writes into the object that was read last, so that unknown keys pass through, and answers that object.
    // With onlyAssigned it writes only members that were assigned and child records that aren't empty then.
    virtual TesselJSONObject& toJSON(bool onlyAssigned);

    virtual void clear();  // back to the defaults and an empty object, child records too

    // A line for each member: prefix, record and key, value.
    virtual std::string toString(const std::string& prefix = {}) const;

    bool empty() const { return mObject.empty(); }
    std::string name() const { return mName ? mName : ""; }
    const TesselJSONObject& object() const { return mObject; }  // what was read last

protected:
    TesselJSONClass(TesselJSONLayout& layout, TesselJSONClass* parent, const char* name);

    // fromJSON and toJSON without the child records, for records that treat these in their own way.
    int64_t readMembers(const TesselJSONObject& object);
    TesselJSONObject& writeMembers(bool onlyAssigned);

private:
    friend class TesselJSONLayout;

    TesselJSONLayout* mLayout;
    const char* mName;
    TesselJSONObject mObject;
};

struct BaseJSONValue {
    bool hasValue() const { return mFound; }  // the key was there, even if its value didn't convert

protected:
    friend class TesselJSONClass;

    bool mFound = false;
    bool mAssigned = false;
};

// The table of one record class.
class TesselJSONLayout {
public:
    template <class Record>
    static TesselJSONLayout& of() {
        static TesselJSONLayout* const layout = [] {
            auto* open = new TesselJSONLayout;
            open->close(new Record(*open, nullptr, nullptr));
            return open;
        }();
        return *layout;
    }

    // Only the first instance of a record class describes itself. It stays and holds the defaults.
    bool isOpen() const { return !mDefaults; }
    template <class T>
    void addMember(const TesselJSONClass* owner, const char* key,
                   const TesselJSONClass::JSONValue<T>* member) {
        mMembers.push_back({key, typeOf<T>(), distance(owner, member)});
    }
    void addChild(const TesselJSONClass* owner, const char* key, const TesselJSONClass* child) {
        mChildren.push_back({key, distance(owner, child)});
    }

private:
    friend class TesselJSONClass;

    enum class Type : uint8_t { Bool, Int, Long, Float, Double, String, IntList, DoubleList, StringList };
    struct Member {
        std::string_view key;
        Type type;
        uint32_t offset;  // in bytes from the record's TesselJSONClass
    };
    struct Child {
        std::string_view key;
        uint32_t offset;
    };

    template <class T>
    static consteval Type typeOf() {
        if (std::same_as<T, bool>) return Type::Bool;
        if (std::same_as<T, int32_t>) return Type::Int;
        if (std::same_as<T, int64_t>) return Type::Long;
        if (std::same_as<T, float>) return Type::Float;
        if (std::same_as<T, double>) return Type::Double;
        if (std::same_as<T, std::string>) return Type::String;
        if (std::same_as<T, std::vector<int32_t>>) return Type::IntList;
        if (std::same_as<T, std::vector<double>>) return Type::DoubleList;
        if (std::same_as<T, std::vector<std::string>>) return Type::StringList;
        throw "no type of a record member";
    }
    static uint32_t distance(const void* owner, const void* part) {
        return static_cast<uint32_t>(static_cast<const char*>(part) - static_cast<const char*>(owner));
    }
    void close(const TesselJSONClass* defaults);

    // The part of a record that lies at the offset; const when the record is.
    template <class Part, class Record>
    static auto& partAt(Record& record, uint32_t offset);
    template <class Record>
    static auto& childOf(Record& record, const Child& child) {
        return partAt<TesselJSONClass>(record, child.offset);
    }
    template <class T>
    const TesselJSONClass::JSONValue<T>& defaultOf(const Member& member,
                                                   const TesselJSONClass::JSONValue<T>&) const {
        return partAt<TesselJSONClass::JSONValue<T>>(*mDefaults, member.offset);
    }
    // Hands the member to the visitor as the JSONValue<T> that it is.
    template <class Record, class Visitor>
    static void visit(Record& record, const Member& member, Visitor&& visitor);

    std::vector<Member> mMembers;  // in order of declaration, as the child records
    std::vector<Child> mChildren;
    std::vector<const Member*> mByKey;
    const TesselJSONClass* mDefaults = nullptr;
};

template <class Record>
class TesselJSONRecord : public TesselJSONClass {
public:
    explicit TesselJSONRecord(TesselJSONClass* parent = nullptr, const char* name = nullptr)
        : TesselJSONClass(TesselJSONLayout::of<Record>(), parent, name) {}
    TesselJSONRecord(TesselJSONLayout& layout, TesselJSONClass* parent, const char* name)
        : TesselJSONClass(layout, parent, name) {}
};

// One value of a record; T is bool, int32_t, int64_t, float, double, std::string or a vector of int32_t,
// double or std::string. It reads like a T. Assigning a T marks it as assigned, which toJSON(true) goes by.
template <class T>
class TesselJSONClass::JSONValue : public BaseJSONValue {
public:
    template <class Record>
    requires std::derived_from<Record, TesselJSONRecord<Record>> JSONValue(Record* owner, const char* key,
                                                                           T defaultValue = {})
        : mValue(std::move(defaultValue)) {
        TesselJSONClass* record = owner;
        if (record->mLayout->isOpen()) [[unlikely]]
            record->mLayout->addMember(record, key, this);
    }

    JSONValue& operator=(T value) {
        mValue = std::move(value);
        mAssigned = true;
        return *this;
    }
    const T& value() const { return mValue; }
    operator const T&() const { return mValue; }

private:
    friend class TesselJSONClass;
    T mValue;
};

}  // namespace tesselplayer::base

// A record's member that is called like its key: TESSEL_VALUE(int32_t, Threshold, 200);
#define TESSEL_VALUE(type, key, ...) \
    JSONValue<type> key { this, #key __VA_OPT__(, ) __VA_ARGS__ }
