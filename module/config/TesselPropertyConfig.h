// The properties of a player: named values that the host sets and reads with the public property calls.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

// Holds a fixed set of keys, each with its type and default (the tables in the source). A call with a key
// that its type doesn't have changes nothing and is logged. Any thread: engine threads read for their reports
// while the host sets. Values outlive stops and further plays.
class TesselPropertyConfig {
public:
    // The values of one type, sorted by key.
    template <class T>
    class Properties {
    public:
        struct Property {
            std::string_view key;
            T value;
            bool isSet = false;  // since the host or the player set it, also to the same value
        };

        explicit Properties(std::vector<Property> properties);
        // Neither the keys nor their places change, so only what is found needs the lock.
        Property* find(std::string_view key);
        const Property* find(std::string_view key) const { return const_cast<Properties*>(this)->find(key); }

        mutable std::mutex mutex;  // guards value and isSet of all properties

    private:
        std::vector<Property> mProperties;
    };

    // What the player writes and the host reads: the keys named "SarnexKeyGet...".
    class GetterTable {
    public:
        GetterTable();

        void setInt(std::string_view key, int32_t value);
        void setString(std::string_view key, const std::string& value);
        void forgetStream();  // sets what comes from one back to its default

        // A key that was never set has a default of its own; the caller's is for unknown keys.
        int32_t getInt(std::string_view key, int32_t defaultValue) const;
        float getFloat(std::string_view key, float defaultValue) const;
        std::string getString(std::string_view key, const std::string& defaultValue) const;

    private:
        Properties<int32_t> mInts;
        Properties<std::string> mStrings;
    };

    TesselPropertyConfig();

    // What the host writes and the player reads.
    void setInt(std::string_view key, int32_t value);
    void setFloat(std::string_view key, float value);
    void setString(std::string_view key, const std::string& value);  // also for the JSON properties
    // Merges an object's text into the stored object; "" or a text without members empties it.
    void setJSON(std::string_view key, const std::string& text);

    int32_t getInt(std::string_view key, int32_t defaultValue) const;
    float getFloat(std::string_view key, float defaultValue) const;
    std::string getString(std::string_view key, const std::string& defaultValue) const;
    base::TesselJSONObject getJSON(std::string_view key) const;

    bool isIntSet(std::string_view key) const;
    bool isStringSet(std::string_view key) const;

    GetterTable getters;

private:
    Properties<int32_t> mInts;
    Properties<float> mFloats;
    Properties<std::string> mStrings;
    Properties<base::TesselJSONObject> mObjects;
};

}  // namespace tesselplayer::module
