/*
 * Keeps integer settings in an array of atomics indexed by key, with isKnown() guarding each
 * access from outside. The free functions at the end forward to the one instance.
 */
#include "runtime/engine/QxGlobalConfig.h"

#include <algorithm>

#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "qx_global_config";
constexpr int32_t kDefaultExpireIntervalMs = 30000;

}  // namespace

QxGlobalConfig::QxGlobalConfig() {
    mInts[kHostValue] = 32;
    mInts[kVoicePoolSize] = 1;
}

bool QxGlobalConfig::isKnown(int32_t key) {
    constexpr int32_t kWithoutSlot[] = {4, 10, 11, 12, 13, 15, 24, 25, 32};
    // The range check also keeps the array index in bounds: 0 and 72 are refused, 71 is the last
    // key.
    return key >= 1 && key <= kLastKey && std::ranges::count(kWithoutSlot, key) == 0;
}

int32_t QxGlobalConfig::getIntValue(int32_t key, int32_t defaultValue) const {
    // Relaxed is enough for a value read on its own; it orders no other memory. A known key that
    // was never set answers its starting value, not defaultValue.
    return isKnown(key) ? mInts[key].load(std::memory_order_relaxed) : defaultValue;
}

int32_t QxGlobalConfig::expireIntervalMs() const {
    // An interval of 0 or less would keep the daemon busy with checks that are always due.
    const int32_t configured = getIntValue(kExpireIntervalMs, 0);
    return configured > 0 ? configured : kDefaultExpireIntervalMs;
}

void QxGlobalConfig::setIntValue(int32_t key, int32_t value) {
    if (!isKnown(key)) return;
    if (key == kThreadFlags) {
        int32_t unset = 0;
        // Only the first value other than 0 sticks: after 1, a later 8 is dropped. The exchange
        // decides this atomically when threads race.
        mInts[key].compare_exchange_strong(unset, value);
        return;
    }
    mInts[key] = value;
    switch (key) {
        case kGlobalMute: AV_LOGW(this, "playerConfig sGlobalMute:%d", value); break;
        case kTestDeviceAfterPause: AV_LOGW(this, "playerConfig sTestDeviceAfterPause:%d", value); break;
        case kOptimizeMemory: AV_LOGI(this, "GbKeyEnableOptimizeMemorySI:%d", value); break;
        case kLoggerRefactor: av_set_logger_enable_refactor(value == 1); break;
    }
}

void setGlobalIntValue(int32_t key, int32_t value) { QxGlobalConfig::instance().setIntValue(key, value); }

int32_t getGlobalIntValue(int32_t key, int32_t defaultValue) {
    return QxGlobalConfig::instance().getIntValue(key, defaultValue);
}

}  // namespace com::zq::qxm
