// The engine options that a player's next open will use.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "module/config/TesselOptionKey.h"

namespace tesselplayer::module {

// The play-preparation stages write one option after the other, the media player takes copies of all maps
// when it prepares the engine. Callable from any thread.
class TesselPlayerOnceConfig {
public:
    template <class T>
    using Options = std::map<TesselOptionKey, T>;

    // Every writer uses it, so the last one wins.
    static constexpr int32_t kPriority = 3;

    TesselPlayerOnceConfig();
    int32_t getInstanceId() const { return mInstanceId; }

    // False, with a logged reason, for an option that can't be written, that the engine doesn't support or
    // that has another type. A lower priority than kPriority replaces a value only when it is above the
    // key's.
    bool setIntOption(const TesselOptionKey& key, int32_t value, int32_t priority);
    bool setLongOption(const TesselOptionKey& key, int64_t value, int32_t priority);
    bool setFloatOption(const TesselOptionKey& key, float value, int32_t priority);
    bool setStringOption(const TesselOptionKey& key, const std::string& value, int32_t priority);
    bool setDirectIntOption(int32_t engineId, int32_t value);  // for ids without a key
    void clearDirectIntOptions();

    int32_t getIntOption(const TesselOptionKey& key, int32_t defaultValue) const;
    std::string getStringOption(const TesselOptionKey& key, const std::string& defaultValue) const;

    Options<int32_t> getIntOptions() const { return copy(mIntOptions); }
    Options<int64_t> getLongOptions() const { return copy(mLongOptions); }
    Options<float> getFloatOptions() const { return copy(mFloatOptions); }
    Options<std::string> getStringOptions() const { return copy(mStringOptions); }
    std::map<int32_t, int32_t> getDirectIntOptions() const { return copy(mDirectIntOptions); }

    bool removeOption(const TesselOptionKey& key);
    size_t clear();  // keeps the direct options; returns how many others there were

private:
    template <class T>
    bool set(Options<T>& options, TesselOptionKey key, const T& value, int32_t priority,
             TesselOptionKey::ValueType type, const char* function);

    template <class Map>
    Map copy(const Map& map) const {
        std::lock_guard lock(mMutex);
        return map;
    }

    const int32_t mInstanceId;
    mutable std::mutex mMutex;  // guards the maps
    Options<int32_t> mIntOptions;
    Options<int64_t> mLongOptions;
    Options<float> mFloatOptions;
    Options<std::string> mStringOptions;
    std::map<int32_t, int32_t> mDirectIntOptions;
};

}  // namespace tesselplayer::module
