// A map of texts that any thread may read and write.
#pragma once

#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "runtime/kit/RefPtr.h"
#include "runtime/kit/String.h"

namespace com::zq::qxm {

class StrConfig : public plinthkit::BaseRef {
public:
    StrConfig() = default;
    StrConfig(const StrConfig& other) : BaseRef() {
        std::shared_lock lock(other.mMutex);
        mValues = other.mValues;
    }

    void setStringValue(int32_t key, const plinthkit::String& value) {
        std::lock_guard lock(mMutex);
        mValues.insert_or_assign(key, value);
    }
    plinthkit::String getStringValue(int32_t key) const {  // empty when the key is absent
        std::shared_lock lock(mMutex);
        const auto found = mValues.find(key);
        return found == mValues.end() ? plinthkit::String() : found->second;
    }

    // Without `all` the texts that describe the host's installation stay: model paths, effect settings.
    void reset(bool all);

private:
    mutable std::shared_mutex mMutex;
    std::unordered_map<int32_t, plinthkit::String> mValues;
};

}  // namespace com::zq::qxm
