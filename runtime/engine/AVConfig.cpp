#include "runtime/engine/AVConfig.h"

#include <mutex>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVValue.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "av_config";
constexpr int32_t kFirstKey = 49001, kLastKey = 49099;

std::atomic<int32_t> gFloors[kLastKey - kFirstKey + 1];

bool hasFloor(int32_t key) { return key >= kFirstKey && key <= kLastKey; }
bool passesFloor(int32_t value, int32_t floor) { return value == 1 || value >= floor; }

}  // namespace

AVConfig::AVConfig() {
    AV_LOGI(this, "config new");
    writeRootValues();
}

AVConfig::AVConfig(plinthkit::RefPtr<AVConfig> parent) : mParent(std::move(parent)) {
    AV_LOGI(this, "config chain, cfg:%p", mParent.get());
    mParent ? mParent->commit() : writeRootValues();
}

AVConfig::AVConfig(const AVConfig& other) : BaseRef(), mValues(other.ownValues()), mParent(other.parent()) {}

void AVConfig::writeRootValues() {
    mValues = {{option::kSubtitleCpuProtectionMs, 99},
               {option::kVolumeFadeTime, 600},
               {option::kStagedStartMode, 3}};
    for (int32_t key = kFirstKey; key <= kLastKey; ++key) {
        if (const int32_t floor = getGlobalInt(key, 0); floor > 0) mValues[key] = floor;
    }
}

int AVConfig::setIntValue(int32_t key, int32_t value) {
    const bool hasNext = static_cast<bool>(parent());
    if (mCommitted) {
        AV_LOGI(this, "cc2n hasNext:%d k:%d v:%d ignored when committed", hasNext, key, value);
        return -1;
    }
    const bool isProcessWide = hasFloor(key) && value >= kProcessWide;
    const int32_t stored = isProcessWide ? value & (kProcessWide - 1) : value;
    if (hasFloor(key) && !passesFloor(stored, getGlobalInt(key, 0))) return 0;
    if (isProcessWide) setGlobalInt(key, stored);
    {
        std::lock_guard lock(mMutex);
        mValues[key] = stored;
    }
    AV_LOGI(this, "cc2n hasNext:%d k:%d v:%d%s", hasNext, key, value, isProcessWide ? " G" : "");
    return 0;
}

int32_t AVConfig::getIntValue(int32_t key, int32_t defaultValue) const {
    std::shared_lock lock(mMutex);
    if (const auto found = mValues.find(keyId(key)); found != mValues.end()) return found->second;
    return mParent ? mParent->getIntValue(key, defaultValue) : defaultValue;
}

AVConfig::IntMap AVConfig::ownValues() const {
    std::shared_lock lock(mMutex);
    return mValues;
}

plinthkit::RefPtr<AVConfig> AVConfig::parent() const {
    std::shared_lock lock(mMutex);
    return mParent;
}

void AVConfig::flat() {
    AV_LOGI(this, "flat: next:%p", parent().get());
    std::lock_guard lock(mMutex);
    if (!mParent) return;
    // merge() keeps what is there: the nearer store wins.
    mValues.merge(mParent->ownValues());
    if (const auto grandparent = mParent->parent()) mValues.merge(grandparent->ownValues());
    mParent.reset();
}

int32_t AVConfig::getGlobalInt(int32_t key, int32_t defaultValue) {
    return hasFloor(key) ? gFloors[key - kFirstKey].load() : defaultValue;
}

void AVConfig::setGlobalInt(int32_t key, int32_t value) {
    if (!hasFloor(key)) return;
    std::atomic<int32_t>& floor = gFloors[key - kFirstKey];
    int32_t present = floor;
    while (passesFloor(value, present) && !floor.compare_exchange_weak(present, value)) {
    }
}

}  // namespace com::zq::qxm
