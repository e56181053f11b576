// Which keys the option panel has: for each its place, its access and its default.
#pragma once

#include <cassert>
#include <span>
#include <unordered_map>

#include "runtime/engine/AVValue.h"

namespace com::zq::qxm::player {

// What nodes and hosts may do with a key.
enum FieldFlag : uint8_t {
    kNeither = 0,  // the player itself writes and reads it
    kRead = 1,
    kWrite = 2,
    kReadWrite = kRead | kWrite,
    kBool = 4,     // any value but 0 becomes 1
    kPerPlay = 8,  // goes back to its default when the player closes or resets
    kNoField = 16  // the panel doesn't keep it: the player or a node takes it
};

template <class T>
class FieldTable {
public:
    struct Field {
        size_t slot;  // counts from 0 without gaps
        int flags = 0;
        T initial{};
        T afterRelease{};
    };
    struct Row {
        KeyRange keys;
        T initial{};
        int flags = 0;
    };

    // Null unless the key has all the flags.
    const Field* find(uint32_t key, int flags = 0) const {
        const auto found = mFields.find(keyId(key));
        return found != mFields.end() && (found->second.flags & flags) == flags ? &found->second : nullptr;
    }
    const std::unordered_map<uint32_t, Field>& fields() const { return mFields; }

    // The flags are for all rows. No key may come twice.
    void add(std::span<const Row> rows, int flags = 0) {
        for (const Row& row : rows) {
            if (row.flags & kNoField) continue;
            for (uint32_t key = row.keys.first; key <= row.keys.last; ++key) {
                const Field field{mFields.size(), row.flags | flags, row.initial, row.initial};
                [[maybe_unused]] const bool isNew = mFields.emplace(key, field).second;
                assert(isNew);
            }
        }
    }
    void setReleaseValue(uint32_t key, T value) { mFields.at(key).afterRelease = value; }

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
