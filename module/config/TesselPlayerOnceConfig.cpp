#include "module/config/TesselPlayerOnceConfig.h"

#include <cmath>
#include <optional>

#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "module/config/TesselOptionKeys.h"
#include "module/stream/TesselSecrets.h"

namespace tesselplayer::module {

namespace {

using base::TesselLog;

bool isSame(float a, float b) { return std::fabs(a - b) < 1e-9f; }
bool isSame(const auto& a, const auto& b) { return a == b; }

std::string textOf(const std::string& value) { return textForLog(value); }
std::string textOf(auto value) { return std::to_string(value); }

}  // namespace

TesselPlayerOnceConfig::TesselPlayerOnceConfig() : mInstanceId(base::nextInstanceId()) {}

template <class T>
bool TesselPlayerOnceConfig::set(Options<T>& options, TesselOptionKey key, const T& value, int32_t priority,
                                 TesselOptionKey::ValueType type, const char* function) {
    const base::TesselLogInfo info{base::logId(mInstanceId), "TesselPlayerOnceConfig", function, __LINE__};
    const auto refuse = [&](const std::string& reason) {
        TesselLog::printf(TesselLog::LogLevel::Warning, info, "%s, option: %s", reason.c_str(),
                          key.toString().c_str());
        return false;
    };
    if (!key.canSet()) return refuse("Key can't set");
    if (key.key() == -1) return refuse("Invalid key");

    std::optional<T> replaced;
    bool hasLowerPriority = false;
    const bool hasRightType = key.valueType() == type;
    {
        std::lock_guard lock(mMutex);
        if (const auto found = options.find(key); found != options.end()) {
            if (isSame(found->second, value)) return true;
            hasLowerPriority = priority != kPriority && key.priority() >= priority;
            if (!hasLowerPriority) replaced = found->second;
        }
        if (!hasLowerPriority && hasRightType) {
            key.setPriority(priority);
            options.insert_or_assign(key, value);
        }
    }
    // Unlocked: a log callback of the host may wait for a thread that needs the options.
    if (hasLowerPriority) return refuse("Priority is lower");
    if (replaced && TesselLog::isWanted(TesselLog::LogLevel::Debug)) {
        const bool isSecret = key.key() == MEDIA_PLAYER_DECRYPTION_KEY.key();
        TesselLog::printf(TesselLog::LogLevel::Debug, info, "Cover %s option: %s -> %s", key.liveName(),
                          isSecret ? "***" : textOf(*replaced).c_str(),
                          isSecret ? "***" : textOf(value).c_str());
    }
    if (!hasRightType)
        return refuse(std::string("Invalid key type, value is '") + TesselOptionKey::nameOf(type) + "' type");
    return true;
}

bool TesselPlayerOnceConfig::setIntOption(const TesselOptionKey& key, int32_t value, int32_t priority) {
    return set(mIntOptions, key, value, priority, TesselOptionKey::ValueType::kInt, __func__);
}

bool TesselPlayerOnceConfig::setLongOption(const TesselOptionKey& key, int64_t value, int32_t priority) {
    return set(mLongOptions, key, value, priority, TesselOptionKey::ValueType::kLong, __func__);
}

bool TesselPlayerOnceConfig::setFloatOption(const TesselOptionKey& key, float value, int32_t priority) {
    return set(mFloatOptions, key, value, priority, TesselOptionKey::ValueType::kFloat, __func__);
}

bool TesselPlayerOnceConfig::setStringOption(const TesselOptionKey& key, const std::string& value,
                                             int32_t priority) {
    return set(mStringOptions, key, value, priority, TesselOptionKey::ValueType::kString, __func__);
}

bool TesselPlayerOnceConfig::setDirectIntOption(int32_t engineId, int32_t value) {
    std::lock_guard lock(mMutex);
    mDirectIntOptions[engineId] = value;
    return true;
}

void TesselPlayerOnceConfig::clearDirectIntOptions() {
    std::lock_guard lock(mMutex);
    mDirectIntOptions.clear();
}

int32_t TesselPlayerOnceConfig::getIntOption(const TesselOptionKey& key, int32_t defaultValue) const {
    std::lock_guard lock(mMutex);
    const auto found = mIntOptions.find(key);
    return found == mIntOptions.end() ? defaultValue : found->second;
}

std::string TesselPlayerOnceConfig::getStringOption(const TesselOptionKey& key,
                                                    const std::string& defaultValue) const {
    std::lock_guard lock(mMutex);
    const auto found = mStringOptions.find(key);
    return found == mStringOptions.end() ? defaultValue : found->second;
}

bool TesselPlayerOnceConfig::removeOption(const TesselOptionKey& key) {
    std::lock_guard lock(mMutex);
    switch (key.valueType()) {
        case TesselOptionKey::ValueType::kInt:
            mIntOptions.erase(key);
            return true;
        case TesselOptionKey::ValueType::kLong:
            mLongOptions.erase(key);
            return true;
        case TesselOptionKey::ValueType::kFloat:
            mFloatOptions.erase(key);
            return true;
        case TesselOptionKey::ValueType::kString:
            mStringOptions.erase(key);
            return true;
        default:
            return false;
    }
}

size_t TesselPlayerOnceConfig::clear() {
    std::lock_guard lock(mMutex);
    const size_t count =
        mIntOptions.size() + mLongOptions.size() + mFloatOptions.size() + mStringOptions.size();
    mIntOptions.clear();
    mLongOptions.clear();
    mFloatOptions.clear();
    mStringOptions.clear();
    return count;
}

}  // namespace tesselplayer::module
