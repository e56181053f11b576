// The pool of idle engine threads that the host can observe and configure.
#pragma once

#include "runtime/engine/AVThread2Pool.h"
#include "runtime/kit/ResourcePool.h"

namespace com::zq::qxm {

// Announces itself to the plugin registry when it is made. That keeps its address: it must not go before the
// process ends.
class ThreadPool final : public plinthkit::ResourcePool, public IdleThreadPool {
public:
    // Keys of setPoolConfig.
    enum ConfigKey : int {
        kPoolSize = 1001,
        kExpireInterval = 1002,  // milliseconds; 0 or less ends the checks
        kFill = 1003,            // a number of idle threads to add
        kShrink = 1004,          // a number of idle threads to quit
    };

    static plinthkit::RefPtr<ThreadPool> instance();

    ThreadPool();

    int64_t getTypeWord() const override { return int64_t{kThreadPool} << 48; }
    bool setConfig(int key, int64_t value, int flag) override;

    void setPoolSize(int32_t size);
    void setExpireInterval(int32_t intervalMs);
    void fillThreads(int32_t count, const Thread2Config& config);
    void shrinkThreads(int32_t count);
    void checkExpireThreadPeriod();  // on the daemon

private:
    void onItemAcquire(void* thread) override { ResourcePool::onItemAcquire(thread); }
    void onItemRecycle(void* thread) override { ResourcePool::onItemRecycle(thread); }
    void onItemDestroy(void* thread) override { ResourcePool::onItemDestroy(thread); }
    void armCheck();  // locked

    plinthkit::ResourcePoolPlugin mPlugin;
    int32_t mConfigExpireInterval;          // milliseconds
    plinthkit::TimeDelta mExpireThreshold;  // zero: no check is on its way
};

}  // namespace com::zq::qxm
