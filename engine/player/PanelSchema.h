// Which keys the option panel has: for each its place, its access and its default.
#pragma once

#include <span>
#include <unordered_map>

#include "runtime/engine/AVValue.h"

namespace com::zq::qxm::player {

enum FieldFlag : uint8_t { kRead = 1, kWrite = 2, kBool = 4, kPerPlay = 8 };

template <class T>
class FieldTable {
public:
    struct Field {
        size_t slot;  // counts from 0 without gaps
        int flags = 0;
        T initial{};
        T afterRelease{};
    };
    struct Value {
        uint32_t key;
        T value;
    };

    // Null unless the key has all the flags.
    const Field* find(uint32_t key, int flags = 0) const {
        const auto found = mFields.find(keyId(key));
        return found != mFields.end() && (found->second.flags & flags) == flags ? &found->second : nullptr;
    }
    const std::unordered_map<uint32_t, Field>& fields() const { return mFields; }

    // The flags of a key that is added again add up.
    void add(std::span<const KeyRange> ranges, int flags) {
        for (const KeyRange& range : ranges) {
            for (uint32_t key = range.first; key <= range.last; ++key) {
                mFields.try_emplace(key, Field{mFields.size()}).first->second.flags |= flags;
            }
        }
    }
    void setDefaults(std::span<const Value> values) {
        for (const auto& [key, value] : values) mFields.at(key).initial = value;
        setReleaseValues(values);
    }
    void setReleaseValues(std::span<const Value> values) {
        for (const auto& [key, value] : values) mFields.at(key).afterRelease = value;
    }

private:
    std::unordered_map<uint32_t, Field> mFields;
};

struct PanelSchema {
    static const PanelSchema& instance();
    PanelSchema();

    FieldTable<int32_t> ints;
    FieldTable<int64_t> int64s;
    FieldTable<float> floats;
    FieldTable<void*> pointers;
    FieldTable<const char*> texts;
};

}  // namespace com::zq::qxm::player
