// Base of pools whose items outside monitors observe: which are idle or busy, for how long, how many are
// reused.
#pragma once

#include <cstdint>
#include <memory>

#include "runtime/kit/Function.h"
#include "runtime/kit/Time.h"

namespace com::zq::plinthkit {

// Records begin with their version and size; one with a version below 1 is not filled.
struct alignas(8) PoolStatus {
    int32_t version = 1;
    int32_t size = 24;
    int32_t maxSize = 0;
    int32_t busyItems = 0;
    int32_t idleItems = 0;
};

// What happened since the metric was last asked for. Times count up to the last change of each set.
struct PoolMetric {
    int32_t version = 1;
    int32_t size = 32;
    int32_t reuseCount = 0;
    int32_t acquireCount = 0;
    int32_t idleSeconds = 0;   // summed over the items
    int32_t totalSeconds = 0;  // idle and busy
    TimeDelta period;
};

static_assert(sizeof(PoolStatus) == 24 && sizeof(PoolMetric) == 32);

class ORVANE_EXPORT ResourcePool {
public:
    enum Type : int { kThreadPool = 2 };

    virtual int64_t getTypeWord() const = 0;  // the type in the top 16 bits
    virtual bool setConfig(int key, int64_t value, int flag) = 0;
    virtual int64_t getPoolConfig(int key) const;

    Type getType() const { return static_cast<Type>(getTypeWord() >> 48); }
    bool setPoolConfig(int key, int value) { return setConfig(key, value, 0); }

    // 1 when the record was filled, else 0. The metric starts anew either way.
    int getPoolStatus(PoolStatus* out) const;
    int getPoolMetric(PoolMetric* out);

    // Any thread may report what happens to an item.
    void onItemCreate(void* item);
    void onItemAcquire(void* item);
    void onItemRecycle(void* item);
    void onItemDestroy(void* item);

    void postTask(const Function<void()>& task, TimeDelta delay);  // on the daemon

protected:
    ResourcePool();
    virtual ~ResourcePool();
    ResourcePool(const ResourcePool&) = delete;
    ResourcePool& operator=(const ResourcePool&) = delete;

    void setMaxSize(int maxSize);

private:
    const std::unique_ptr<class ResourcePoolImpl> mImpl;
};

// What a pool hands to PlinthRegistry::addPlugin. It lies inside the pool.
struct ResourcePoolPlugin {
    uint64_t header = 0x0018000178B4C489;  // tag, version 1, size 24
    ResourcePool* pool = nullptr;
    uint64_t reserved = 0;
};

}  // namespace com::zq::plinthkit
