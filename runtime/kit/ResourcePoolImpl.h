// The bookkeeping of a ResourcePool.
#pragma once

#include <unordered_set>

#include "runtime/kit/Mutex.h"
#include "runtime/kit/ResourcePool.h"

namespace com::zq::plinthkit {

class ResourcePoolImpl {
public:
    using Time = TimePoint<Clock::Steady>;

    explicit ResourcePoolImpl(Time now) : mLastMetric(now), mIdle(now), mBusy(now) {}

    void setMaxSize(int maxSize);
    void onItemCreate(const void* item, Time now);
    void onItemAcquire(const void* item, Time now);
    void onItemRecycle(const void* item, Time now);
    void onItemDestroy(const void* item, Time now);

    void readStatus(PoolStatus& out);
    void takeMetric(PoolMetric& out, Time now);

private:
    // The items in one state and the time they have spent in it.
    class ItemSet {
    public:
        explicit ItemSet(Time now) : mSince(now) {}
        bool insert(const void* item, Time now);
        bool erase(const void* item, Time now);
        int size() const { return static_cast<int>(mItems.size()); }
        int takeWholeSeconds();

    private:
        void addTime(Time now);

        std::unordered_set<const void*> mItems;
        Time mSince;  // the last change
        int64_t mItemNs = 0;
    };

    Mutex mMutex;  // guards all members
    Time mLastMetric;
    int mMaxSize = 0;
    int mReuseCount = 0;
    int mAcquireCount = 0;
    ItemSet mIdle, mBusy;
};

}  // namespace com::zq::plinthkit
