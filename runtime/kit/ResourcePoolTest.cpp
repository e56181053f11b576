#include "runtime/kit/ResourcePool.h"

#include <gtest/gtest.h>

#include "runtime/kit/ResourcePoolImpl.h"

namespace com::zq::plinthkit {
namespace {

constexpr auto after = TimeDelta::fromMilliseconds;

TEST(ResourcePool, CountsItemsReuseAndTime) {
    const ResourcePoolImpl::Time start;
    ResourcePoolImpl pool(start);
    int a = 0, b = 0;
    const auto status = [&] {
        PoolStatus status;
        pool.readStatus(status);
        return std::pair(status.idleItems, status.busyItems);
    };
    const auto expectMetric = [&](int64_t atMs, std::array<int, 5> expected) {
        PoolMetric metric;
        pool.takeMetric(metric, start + after(atMs));
        EXPECT_EQ((std::array{metric.reuseCount, metric.acquireCount, metric.idleSeconds, metric.totalSeconds,
                              static_cast<int>(metric.period.toMillisecondsF())}),
                  expected);
    };

    pool.onItemCreate(&a, start);
    pool.onItemAcquire(&a, start + after(2000));
    expectMetric(5000, {1, 1, 2, 2, 5000});
    pool.onItemAcquire(&a, start + after(6000));  // busy already
    pool.onItemAcquire(&b, start + after(6500));  // never created
    EXPECT_EQ(status(), std::pair(0, 2));
    pool.onItemRecycle(&a, start + after(7700));  // after 5.7 s, and 1.2 s of b
    pool.onItemAcquire(&a, start + after(8000));
    expectMetric(9000, {1, 2, 0, 7, 4000});       // 0.3 s more of b, 0.2 s are left over
    pool.onItemDestroy(&a, start + after(8900));  // 0.9 s of each
    expectMetric(9000, {0, 0, 0, 2, 0});
    pool.onItemDestroy(&a, start + after(9000));
    EXPECT_EQ(status(), std::pair(0, 1));
    pool.onItemRecycle(&b, start + after(9000));
    pool.onItemDestroy(&b, start + after(9000));
    EXPECT_EQ(status(), std::pair(0, 0));
}

TEST(ResourcePool, FillsOnlyRecordsItKnows) {
    struct Pool : ResourcePool {
        Pool() { setMaxSize(3); }
        int64_t getTypeWord() const override { return 0x0002000000000000; }
        bool setConfig(int, int64_t, int) override { return false; }
    } pool;
    int item = 0;
    EXPECT_EQ(pool.getType(), ResourcePool::kThreadPool);
    pool.onItemAcquire(&item);
    PoolStatus status;
    EXPECT_EQ(pool.getPoolStatus(&status), 1);
    EXPECT_EQ(status.maxSize, 3);
    EXPECT_EQ(status.busyItems, 1);
    status.version = 0;
    EXPECT_EQ(pool.getPoolStatus(&status), 0);
    EXPECT_EQ(pool.getPoolStatus(nullptr), 0);

    PoolMetric metric;
    metric.version = 0;
    EXPECT_EQ(pool.getPoolMetric(&metric), 0);
    metric.version = 1;
    EXPECT_EQ(pool.getPoolMetric(&metric), 1);
    EXPECT_EQ(metric.acquireCount, 0);  // the refused record has taken it
}

}  // namespace
}  // namespace com::zq::plinthkit
