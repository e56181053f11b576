// Idle engine threads that wait for their next work, kept by stack size.
#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <vector>

#include "runtime/engine/Thread2.h"
#include "runtime/kit/Time.h"

namespace com::zq::qxm {

// What both pools share. A request takes the thread that was returned last, so that the rest ages and
// expires.
class IdleThreadPool : public ThreadPoolInterface {
public:
    int32_t getReusedThread(Strong<PThread2Ext>& out, Strong<AVBaseProcessor> processor,
                            const Thread2Config& config) final;
    // Quits the thread when the pool is full.
    int32_t pushThreadBack(const Strong<PThread2Ext>& thread, const Thread2Config& config) final;

protected:
    using Threads = std::vector<Strong<PThread2Ext>>;

    explicit IdleThreadPool(const char* logPrefix);
    ~IdleThreadPool() override;

    // For a pool that reports its items; onItemAcquire and most onItemDestroy calls come without the lock.
    virtual void onItemAcquire(void* /*thread*/) {}
    virtual void onItemRecycle(void* /*thread*/) {}
    virtual void onItemDestroy(void* /*thread*/) {}

    // "locked": the caller holds mMutex.
    void addIdle(const Strong<PThread2Ext>& thread, int32_t stackSize);  // locked
    bool isFull() const { return mIdleCount >= mPoolSize; }              // locked
    // One thread, the oldest, of every stack size that has any.
    void takeOldestOfEach(Threads& taken);                         // locked
    void takeExpired(plinthkit::TimeDelta age, Threads& taken);    // locked
    void quitThreads(const Threads& threads, const char* reason);  // without the lock

    const char* const mLogPrefix;

    std::mutex mMutex;  // guards all below
    int32_t mPoolSize;
    int32_t mIdleCount = 0;

private:
    struct IdleThreadEntry {
        Strong<PThread2Ext> thread;
        plinthkit::TimePoint<plinthkit::Clock::Steady> pushedAt;
    };

    std::map<int32_t, std::deque<IdleThreadEntry>> mIdle;  // by stack size; oldest first
};

// The plain pool. Its threads expire only when the engine is configured so.
class AVThread2Pool final : public IdleThreadPool {
public:
    static plinthkit::RefPtr<AVThread2Pool> instance();

    AVThread2Pool();
    void checkExpireThreadPeriod();  // on the daemon

private:
    void scheduleCheck();

    const plinthkit::TimeDelta mExpireInterval;
};

}  // namespace com::zq::qxm
