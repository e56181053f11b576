#include "runtime/kit/PlinthRegistry.h"

#include <utility>
#include <vector>

#include "runtime/kit/Mutex.h"
#include "runtime/kit/Singleton.h"

namespace com::zq::plinthkit::PlinthRegistry {

namespace {

struct Slot {
    Callback* callback = nullptr;
    std::vector<StaticMemGuard> pending;
};

struct Registry {
    Mutex mutex;
    Slot slots[4];  // the first is shared by all targets without a slot of their own

    Slot& slotOf(PluginTarget target) { return slots[target >= 1 && target <= 3 ? target : 0]; }
};

}  // namespace

void addPlugin(PluginTarget target, StaticMemGuard guard) {
    auto& registry = Singleton<Registry>::GetInstance();
    ScopedLock lock(registry.mutex);
    Slot& slot = registry.slotOf(target);
    if (slot.callback) {
        slot.callback(guard);
    } else {
        slot.pending.push_back(guard);
    }
}

void addRegistry(PluginTarget target, Callback* callback) {
    auto& registry = Singleton<Registry>::GetInstance();
    ScopedLock lock(registry.mutex);
    Slot& slot = registry.slotOf(target);
    if (slot.callback || !callback) return;
    if (&slot != &registry.slots[0]) slot.callback = callback;
    // The callback may add further records.
    const auto pending = std::exchange(slot.pending, {});
    for (const auto& guard : pending) callback(guard);
}

}  // namespace com::zq::plinthkit::PlinthRegistry
