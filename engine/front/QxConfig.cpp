/*
 * Implements the configuration layers as thin handles on reference-counted implementation objects.
 * Building one layer from another passes the lower one's implementation on as the parent, so the
 * handle it came from may be destroyed while the values stay reachable. Ints go through the
 * implementation's own lookup, and a play's legacy ints, int64s, floats and strings sit in
 * separate containers without a parent being asked here. Each setter checks the frozen flag first
 * and silently does nothing once it is set.
 */
#include "engine/front/QxConfig.h"

#include "engine/front/ConfigImpl.h"

namespace nimbrel::qxplayer {

namespace {

using Parent = com::zq::plinthkit::RefPtr<com::zq::qxm::AVConfig>;

// Both ends belong to the family: 22000 and 30000 are accepted, 21999 and 30001 are dropped.
constexpr int32_t kFirstLegacyKey = 22000, kLastLegacyKey = 30000;
constexpr int32_t kOnDemandBusiness = 1;

}  // namespace

// Adopting takes over the reference that a new object starts with; a plain RefPtr would add a
// second one and the object would never be freed.
BaseConfig::BaseConfig(BaseConfigImpl* adopted) : mImpl(decltype(mImpl)::adopt(adopted)) {}

BaseConfig::~BaseConfig() = default;

BaseConfigImpl& BaseConfig::implOf(const BaseConfig& config) {
    return static_cast<BaseConfigImpl&>(*config.mImpl);
}

int32_t BaseConfig::getIntValue(int32_t key, int32_t defaultValue) const {
    return implOf(*this).getIntValue(key, defaultValue);
}

void BaseConfig::setIntValue(int32_t key, int32_t value) {
    if (!implOf(*this).frozen) implOf(*this).setIntValue(key, value);
}

QxUserConfig::QxUserConfig() : BaseConfig(::new BaseConfigImpl(Parent())) {}

QxUserConfig::QxUserConfig(const QxUserConfig& other) : BaseConfig(::new BaseConfigImpl(implOf(other))) {}

void QxUserConfig::merge(const QxUserConfig& other) {
    // Values that the other merely inherits are not copied. On a key that both hold, the other's
    // value wins, and a frozen target takes nothing.
    for (const auto& [key, value] : implOf(other).ownValues()) setIntValue(key, value);
}

QxPageConfig::QxPageConfig() : BaseConfig(::new BaseConfigImpl(Parent())) {}

QxPageConfig::QxPageConfig(const QxUserConfig& user)
    : BaseConfig(::new BaseConfigImpl(Parent(&implOf(user)))) {}

QxPageConfig::QxPageConfig(const QxPageConfig& other) : BaseConfig(::new BaseConfigImpl(implOf(other))) {}

QxOnceConfig::QxOnceConfig() : BaseConfig(::new OnceConfigImpl) {
    // Only a configuration made from nothing gets this value. One built on a user or page layer
    // leaves the key to its parents.
    setIntValue(option::kBusinessType, kOnDemandBusiness);
}

QxOnceConfig::QxOnceConfig(const QxUserConfig& user)
    : BaseConfig(::new OnceConfigImpl(Parent(&implOf(user)))) {}

QxOnceConfig::QxOnceConfig(const QxPageConfig& page)
    : BaseConfig(::new OnceConfigImpl(Parent(&implOf(page)))) {}

QxOnceConfig::QxOnceConfig(const QxOnceConfig& other) : BaseConfig(::new OnceConfigImpl(other.impl())) {}

// Valid because each constructor of QxOnceConfig creates a OnceConfigImpl.
OnceConfigImpl& QxOnceConfig::impl() const { return static_cast<OnceConfigImpl&>(implOf(*this)); }

void QxOnceConfig::setLegacyInt(LegacyIntKey key, int32_t value) {
    const auto id = static_cast<int32_t>(key);
    if (!impl().frozen && id >= kFirstLegacyKey && id <= kLastLegacyKey) impl().legacyInts[id] = value;
}

void QxOnceConfig::setInt64Value(QxAVLongKey key, int64_t value) {
    if (!impl().frozen) impl().int64s[static_cast<int32_t>(key)] = value;
}

void QxOnceConfig::setFloatValue(QxAVFloatKey key, float value) {
    if (!impl().frozen) impl().floats[static_cast<int32_t>(key)] = value;
}

void QxOnceConfig::setStringValue(QxAVStringKey key, const String& value) {
    if (!impl().frozen) impl().strings->setStringValue(static_cast<int32_t>(key), value);
}

int32_t QxOnceConfig::getLegacyInt(LegacyIntKey key, int32_t defaultValue) const {
    return valueOr(impl().legacyInts, key, defaultValue);
}

int64_t QxOnceConfig::getInt64Value(QxAVLongKey key, int64_t defaultValue) const {
    return valueOr(impl().int64s, key, defaultValue);
}

float QxOnceConfig::getFloatValue(QxAVFloatKey key, float defaultValue) const {
    return valueOr(impl().floats, key, defaultValue);
}

QxOnceConfig::String QxOnceConfig::getStringValue(QxAVStringKey key) const {
    return impl().strings->getStringValue(static_cast<int32_t>(key));
}

}  // namespace nimbrel::qxplayer
