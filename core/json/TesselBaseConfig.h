// Settings records that a host's settings bundle fills: typed values that know their name and their default.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace tesselplayer::module {

// The base of such a record; its values are members of the derived record and list themselves here.
class TesselBaseConfig {
public:
    class BaseValue;
    template <class T>
    class Value;
    template <class T>
    using VectorValue = Value<std::vector<T>>;

    explicit TesselBaseConfig(const char* name) : mName(name) {}
    virtual ~TesselBaseConfig() = default;

    // Values copy themselves; the list goes on naming the record's own.
    TesselBaseConfig(const TesselBaseConfig&) = delete;
    TesselBaseConfig& operator=(const TesselBaseConfig& other) {
        mName = other.mName;
        return *this;
    }

    const char* name() const { return mName; }
    const BaseValue* values() const { return mValues; }  // the newest; BaseValue::next leads to the others
    void resetAll();

private:
    const char* mName;
    BaseValue* mValues = nullptr;
};

class TesselBaseConfig::BaseValue {
public:
    virtual ~BaseValue() = default;
    virtual void reset() = 0;
    virtual bool isDefault() const = 0;  // for a list: as many elements as the default
    virtual std::string toString() const = 0;
    virtual std::string describe() const = 0;  // "CorvelConfig.mMaxCacheSeconds: 10"

    const char* ownerName() const { return mOwnerName; }
    const char* name() const { return mName; }
    const char* key() const { return mKey; }  // null until a loader sets it
    void setKey(const char* key) { mKey = key; }
    const BaseValue* next() const { return mNext; }

protected:
    BaseValue(TesselBaseConfig& owner, const char* name)
        : mOwnerName(owner.mName), mName(name), mNext(std::exchange(owner.mValues, this)) {}
    BaseValue(const BaseValue&) = delete;
    BaseValue& operator=(const BaseValue& other) {
        mOwnerName = other.mOwnerName;
        mName = other.mName;
        mKey = other.mKey;
        return *this;
    }

private:
    friend class TesselBaseConfig;

    const char* mOwnerName;
    const char* mName;
    const char* mKey = nullptr;
    BaseValue* const mNext;
};

// T is int32_t, bool, float, std::string or a list of std::string.
template <class T>
class TesselBaseConfig::Value : public BaseValue {
public:
    Value(TesselBaseConfig* owner, const char* name, T defaultValue)
        : BaseValue(*owner, name), defaultValue(defaultValue), value(std::move(defaultValue)) {}

    void reset() override { value = defaultValue; }
    bool isDefault() const override;
    std::string toString() const override;
    std::string describe() const override;

    T defaultValue;
    T value;
};

extern template class TesselBaseConfig::Value<int32_t>;
extern template class TesselBaseConfig::Value<bool>;
extern template class TesselBaseConfig::Value<float>;
extern template class TesselBaseConfig::Value<std::string>;
extern template class TesselBaseConfig::Value<std::vector<std::string>>;

}  // namespace tesselplayer::module
