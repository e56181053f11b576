#include "runtime/kit/ResourcePool.h"

#include <utility>

#include "runtime/kit/MsgLoop.h"
#include "runtime/kit/ResourcePoolImpl.h"

namespace com::zq::plinthkit {

void ResourcePoolImpl::ItemSet::addTime(Time now) {
    mItemNs += size() * (now - mSince).toNanoseconds();
    mSince = now;
}

bool ResourcePoolImpl::ItemSet::insert(const void* item, Time now) {
    if (mItems.contains(item)) return false;
    addTime(now);
    mItems.insert(item);
    return true;
}

bool ResourcePoolImpl::ItemSet::erase(const void* item, Time now) {
    if (!mItems.contains(item)) return false;
    addTime(now);
    mItems.erase(item);
    return true;
}

int ResourcePoolImpl::ItemSet::takeWholeSeconds() {
    constexpr int64_t kSecond = 1'000'000'000;
    const int64_t itemNs = std::exchange(mItemNs, mItemNs % kSecond);
    return static_cast<int>(itemNs / kSecond);
}

void ResourcePoolImpl::setMaxSize(int maxSize) {
    ScopedLock lock(mMutex);
    mMaxSize = maxSize;
}

void ResourcePoolImpl::onItemCreate(const void* item, Time now) {
    ScopedLock lock(mMutex);
    mIdle.insert(item, now);
}

void ResourcePoolImpl::onItemAcquire(const void* item, Time now) {
    ScopedLock lock(mMutex);
    if (mIdle.erase(item, now)) ++mReuseCount;
    if (mBusy.insert(item, now)) ++mAcquireCount;
}

void ResourcePoolImpl::onItemRecycle(const void* item, Time now) {
    ScopedLock lock(mMutex);
    mBusy.erase(item, now);
    mIdle.insert(item, now);
}

void ResourcePoolImpl::onItemDestroy(const void* item, Time now) {
    ScopedLock lock(mMutex);
    if (!mBusy.erase(item, now)) mIdle.erase(item, now);
}

void ResourcePoolImpl::readStatus(PoolStatus& out) {
    ScopedLock lock(mMutex);
    out.maxSize = mMaxSize;
    out.busyItems = mBusy.size();
    out.idleItems = mIdle.size();
}

void ResourcePoolImpl::takeMetric(PoolMetric& out, Time now) {
    ScopedLock lock(mMutex);
    out.reuseCount = std::exchange(mReuseCount, 0);
    out.acquireCount = std::exchange(mAcquireCount, 0);
    out.idleSeconds = mIdle.takeWholeSeconds();
    out.totalSeconds = out.idleSeconds + mBusy.takeWholeSeconds();
    out.period = now - std::exchange(mLastMetric, now);
}

ResourcePool::ResourcePool() : mImpl(std::make_unique<ResourcePoolImpl>(TimePoint<Clock::Steady>::now())) {}
ResourcePool::~ResourcePool() = default;

int64_t ResourcePool::getPoolConfig(int) const { return 0; }
void ResourcePool::setMaxSize(int maxSize) { mImpl->setMaxSize(maxSize); }

void ResourcePool::onItemCreate(void* item) { mImpl->onItemCreate(item, TimePoint<Clock::Steady>::now()); }
void ResourcePool::onItemAcquire(void* item) { mImpl->onItemAcquire(item, TimePoint<Clock::Steady>::now()); }
void ResourcePool::onItemRecycle(void* item) { mImpl->onItemRecycle(item, TimePoint<Clock::Steady>::now()); }
void ResourcePool::onItemDestroy(void* item) { mImpl->onItemDestroy(item, TimePoint<Clock::Steady>::now()); }

int ResourcePool::getPoolStatus(PoolStatus* out) const {
    if (!out || out->version <= 0) return 0;
    mImpl->readStatus(*out);
    return 1;
}

int ResourcePool::getPoolMetric(PoolMetric* out) {
    if (!out) return 0;
    PoolMetric metric;
    mImpl->takeMetric(metric, TimePoint<Clock::Steady>::now());
    if (out->version <= 0) return 0;
    // The record keeps the version and size that the caller gave it.
    metric.version = out->version;
    metric.size = out->size;
    *out = metric;
    return 1;
}

void ResourcePool::postTask(const Function<void()>& task, TimeDelta delay) {
    Daemon::instance().postTask(task, delay);
}

}  // namespace com::zq::plinthkit
