// What a player is created from. Int options come in up to three layers: the user's, a page's and those of
// one play. A layer falls back on the one that it was made from, which can't be changed from then on.
#pragma once

#include "engine/front/QxKeys.h"
#include "platform/export.h"
#include "runtime/kit/RefPtr.h"
#include "runtime/kit/String.h"

namespace nimbrel::qxplayer {

class BaseConfigImpl;
class OnceConfigImpl;

class ORVANE_EXPORT BaseConfig {
public:
    virtual ~BaseConfig();
    BaseConfig& operator=(const BaseConfig&) = delete;

    int32_t getIntValue(int32_t key, int32_t defaultValue) const;
    void setIntValue(int32_t key, int32_t value);

protected:
    explicit BaseConfig(BaseConfigImpl* adopted);
    BaseConfig(BaseConfig&&) noexcept = default;
    static BaseConfigImpl& implOf(const BaseConfig& config);

private:
    com::zq::plinthkit::RefPtr<com::zq::plinthkit::BaseRef> mImpl;
};

class ORVANE_EXPORT QxUserConfig : public BaseConfig {
public:
    QxUserConfig();
    QxUserConfig copy() const { return QxUserConfig(*this); }
    void merge(const QxUserConfig& other);  // takes over the values that the other holds itself

private:
    QxUserConfig(const QxUserConfig& other);
};

class ORVANE_EXPORT QxPageConfig : public BaseConfig {
public:
    QxPageConfig();
    explicit QxPageConfig(const QxUserConfig& user);
    QxPageConfig copy() const { return QxPageConfig(*this); }

private:
    QxPageConfig(const QxPageConfig& other);
};

// The options of one player. QxFlexPlayer::create freezes it: setters have no effect afterwards. One thread
// at a time may use it.
class ORVANE_EXPORT QxOnceConfig : public BaseConfig {
public:
    using String = com::zq::plinthkit::String;

    QxOnceConfig();
    explicit QxOnceConfig(const QxUserConfig& user);
    explicit QxOnceConfig(const QxPageConfig& page);
    QxOnceConfig(QxOnceConfig&&) noexcept = default;           // the source may only be destroyed afterwards
    QxOnceConfig copy() const { return QxOnceConfig(*this); }  // without the legacy ints and the floats

    void setLegacyInt(LegacyIntKey key, int32_t value);  // ignores keys outside the family
    void setInt64Value(QxAVLongKey key, int64_t value);
    void setFloatValue(QxAVFloatKey key, float value);
    void setStringValue(QxAVStringKey key, const String& value);

    int32_t getLegacyInt(LegacyIntKey key, int32_t defaultValue) const;
    int64_t getInt64Value(QxAVLongKey key, int64_t defaultValue) const;
    float getFloatValue(QxAVFloatKey key, float defaultValue) const;
    String getStringValue(QxAVStringKey key) const;

private:
    friend class QxFlexPlayer;
    QxOnceConfig(const QxOnceConfig& other);
    OnceConfigImpl& impl() const;
};

}  // namespace nimbrel::qxplayer
