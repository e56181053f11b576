#include "runtime/engine/ThreadPool.h"

#include <algorithm>

#include "platform/per_process.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVThread2Factory.h"
#include "runtime/engine/QxGlobalConfig.h"
#include "runtime/kit/PlinthRegistry.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "thread_pool";

}  // namespace

plinthkit::RefPtr<ThreadPool> ThreadPool::instance() {
    return plinthkit::RefPtr(&platform::onePerProcess<[] { return ::new ThreadPool; }>());
}

ThreadPool::ThreadPool()
    : IdleThreadPool(""), mConfigExpireInterval(QxGlobalConfig::instance().expireIntervalMs()) {
    setMaxSize(mPoolSize);
    AV_LOGI(this, "mPoolSize: %d, mConfigExpireInterval: %d", mPoolSize, mConfigExpireInterval);
    armCheck();
    mPlugin.pool = this;
    plinthkit::PlinthRegistry::addPlugin(plinthkit::kResourcePoolPlugins,
                                         {{0, reinterpret_cast<uint64_t>(&mPlugin)}});
}

bool ThreadPool::setConfig(int key, int64_t value, int /*flag*/) {
    const auto number = static_cast<int32_t>(value);
    switch (key) {
        case kPoolSize: setPoolSize(number); return true;
        case kExpireInterval: setExpireInterval(number); return true;
        case kFill: {
            Thread2Config config;
            config.stackSize = AVThread2Factory::threadStackSize(nullptr);
            config.name = PThread2Ext::kIdleName;
            fillThreads(number, config);
            return true;
        }
        case kShrink: shrinkThreads(number); return true;
        default: return false;
    }
}

void ThreadPool::setPoolSize(int32_t size) {
    Threads removed;
    int32_t before = 0;
    {
        std::lock_guard lock(mMutex);
        before = mIdleCount;
        mPoolSize = size;
        setMaxSize(size);
        while (mPoolSize < mIdleCount && mIdleCount > 0) takeOldestOfEach(removed);
    }
    AV_LOGI(this, "setPoolSize, current size:%d, pool size:%d", before, size);
    quitThreads(removed, "shrink");
}

void ThreadPool::shrinkThreads(int32_t count) {
    Threads removed;
    int32_t before = 0, left = 0;
    {
        std::lock_guard lock(mMutex);
        before = mIdleCount;
        while (mIdleCount > 0 && static_cast<int32_t>(removed.size()) < count) takeOldestOfEach(removed);
        left = mIdleCount;
    }
    AV_LOGI(this, "shrinkThreads shrink size:%d, origin size:%d, current size:%d", count, before, left);
    quitThreads(removed, "shrink");
}

void ThreadPool::fillThreads(int32_t count, const Thread2Config& config) {
    AV_LOGI(this, "fillThreads size:%d, stack_size:%d", count, config.stackSize);
    for (; count > 0; --count) {
        {
            std::lock_guard lock(mMutex);
            if (isFull()) break;
        }
        const auto thread = makeStrong<PThread2Ext>(nullptr, config);
        if (const int32_t error = thread->start()) {
            AV_LOGI(this, "fillThreads start error: %d", error);
            continue;
        }
        std::unique_lock lock(mMutex);
        if (isFull()) {
            lock.unlock();
            thread->quit();
            break;
        }
        onItemCreate(thread.get());
        addIdle(thread, config.stackSize);
        const int32_t size = mIdleCount;
        lock.unlock();
        AV_LOGI(this, "fill a new thread: %p, current size: %d", static_cast<void*>(thread.get()), size);
    }
    if (count > 0) AV_LOGI(this, "fillThreads full, left size:%d", count);
}

void ThreadPool::setExpireInterval(int32_t intervalMs) {
    AV_LOGI(this, "expire interval:%d", intervalMs);
    std::lock_guard lock(mMutex);
    mConfigExpireInterval = intervalMs;
    // A check that is on its way picks the new interval up.
    if (mExpireThreshold == plinthkit::TimeDelta::zero()) armCheck();
}

void ThreadPool::armCheck() {
    mExpireThreshold = plinthkit::TimeDelta::fromMilliseconds(std::max(mConfigExpireInterval, 0));
    if (mConfigExpireInterval <= 0) return;
    postTask([self = plinthkit::RefPtr(this)] { self->checkExpireThreadPeriod(); }, mExpireThreshold);
}

void ThreadPool::checkExpireThreadPeriod() {
    Threads expired;
    int32_t left = 0, nextInterval = 0;
    {
        std::lock_guard lock(mMutex);
        takeExpired(mExpireThreshold, expired);
        left = mIdleCount;
    }
    quitThreads(expired, "expire");
    {
        std::lock_guard lock(mMutex);
        armCheck();
        nextInterval = mConfigExpireInterval;
    }
    AV_LOGI(this, "exist threads after check expire: %d, next interval: %d", left, nextInterval);
}

}  // namespace com::zq::qxm
