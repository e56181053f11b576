#include "runtime/engine/AVConfig.h"

#include <atomic>

namespace com::zq::qxm {

namespace {

constexpr int32_t kFirstKey = 49001, kLastKey = 49099;

std::atomic<int32_t> gEntries[kLastKey - kFirstKey + 1];

bool isGlobal(int32_t key) { return key >= kFirstKey && key <= kLastKey; }

}  // namespace

int32_t AVConfig::getGlobalInt(int32_t key, int32_t defaultValue) {
    return isGlobal(key) ? gEntries[key - kFirstKey].load() : defaultValue;
}

void AVConfig::setGlobalInt(int32_t key, int32_t value) {
    if (!isGlobal(key)) return;
    std::atomic<int32_t>& entry = gEntries[key - kFirstKey];
    int32_t present = entry;
    while ((value == 1 || value >= present) && !entry.compare_exchange_weak(present, value)) {
    }
}

}  // namespace com::zq::qxm
