// Describes one option of the media engine as the live layer sees it.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::module {

// A small value: the texts are constants and outlive every copy.
// Options are ordered by engine id alone, so two keys with one id share an entry in a map.
class TesselOptionKey {
public:
    enum class ValueType : int32_t { kInt, kFloat, kLong, kString, kData };
    enum class Method : int32_t { kGet, kSet, kAll };  // what the live layer may do

    static const char* nameOf(ValueType type);

    constexpr TesselOptionKey(Method method, ValueType valueType, int32_t key, const char* liveName,
                              const char* qxName, bool mayChangeInPlay = false)
        : mValueType(valueType),
          mMethod(method),
          mMayChangeInPlay(mayChangeInPlay),
          mKey(key),
          mLiveName(liveName),
          mQxName(qxName) {}

    constexpr ValueType valueType() const { return mValueType; }
    constexpr int32_t key() const { return mKey; }  // -1: this engine doesn't support the option
    constexpr const char* liveName() const { return mLiveName; }
    constexpr const char* qxName() const { return mQxName; }
    constexpr int32_t priority() const { return mPriority; }
    constexpr void setPriority(int32_t priority) { mPriority = priority; }  // of this copy
    constexpr bool canGet() const { return mMethod != Method::kSet; }
    constexpr bool canSet() const { return mMethod != Method::kGet; }
    constexpr bool mayChangeInPlay() const { return mMayChangeInPlay; }  // an event for the engine

    constexpr bool operator<(const TesselOptionKey& other) const { return mKey < other.mKey; }

    std::string toString() const;

private:
    ValueType mValueType;
    Method mMethod;
    bool mMayChangeInPlay;
    int32_t mKey;
    const char* mLiveName;
    const char* mQxName;
    int32_t mPriority = 0;
};

}  // namespace tesselplayer::module
