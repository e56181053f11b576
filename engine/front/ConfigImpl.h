// What stands behind the exported configurations.
#pragma once

#include <map>

#include "runtime/engine/AVConfig.h"
#include "runtime/engine/StrConfig.h"

namespace nimbrel::qxplayer {

class BaseConfigImpl : public com::zq::qxm::AVConfig {
public:
    using AVConfig::AVConfig;
    BaseConfigImpl(const BaseConfigImpl& other) : AVConfig(other) {}

    std::atomic<bool> frozen{false};  // for the host; its player goes on writing
};

// Its ints are the live option store of its player. The maps are replayed onto the player when it is made.
class OnceConfigImpl final : public BaseConfigImpl {
public:
    using BaseConfigImpl::BaseConfigImpl;
    OnceConfigImpl(const OnceConfigImpl& other)
        : BaseConfigImpl(other),
          int64s(other.int64s),
          strings(com::zq::plinthkit::makeRef<com::zq::qxm::StrConfig>(*other.strings)) {}

    std::map<int32_t, int64_t> int64s;
    std::map<int32_t, int32_t> legacyInts;
    std::map<int32_t, float> floats;
    const com::zq::plinthkit::RefPtr<com::zq::qxm::StrConfig> strings =
        com::zq::plinthkit::makeRef<com::zq::qxm::StrConfig>();
};

template <class Value, class Key>
Value valueOr(const std::map<int32_t, Value>& values, Key key, Value defaultValue) {
    const auto found = values.find(static_cast<int32_t>(key));
    return found == values.end() ? defaultValue : found->second;
}

}  // namespace nimbrel::qxplayer
