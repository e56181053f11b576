/*
 * Tests the wait events and the mutex and condition under them with real threads and real time.
 * The time-outs of 30 ms are meant to run out; those of 60 s only end a test that would otherwise
 * hang. Threads are joined by the destructor of std::jthread, so a waiter that is never let
 * through would block its test.
 */
#include "runtime/kit/WaitEvent.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace com::zq::plinthkit {
namespace {

constexpr TimeDelta kLong = TimeDelta::fromSeconds(60), kShort = TimeDelta::fromMilliseconds(30);

TEST(AutoWaitEvent, LetsOneWaiterThroughForEachSignal) {
    constexpr int kWaiters = 4, kSignals = 1000;
    AutoWaitEvent request, reply;
    std::atomic<int> passed = 0;
    std::atomic<bool> quit = false;
    // Declared after the events and counters, so it is destroyed first and joins the threads while
    // these still exist.
    std::vector<std::jthread> waiters;
    for (int i = 0; i < kWaiters; ++i) {
        waiters.emplace_back([&, timed = i % 2 == 0] {
            for (;;) {
                if (!timed) {
                    request.wait();
                } else if (request.waitTimeout(kShort)) {
                    continue;
                }
                // One signal lets one waiter through, so the single signal after quit reaches all
                // four only when each leaving thread sends another.
                if (quit) return request.signal();  // hand the signal on to the next one
                ++passed;
                reply.signal();
            }
        });
    }
    for (int i = 1; i <= kSignals; ++i) {
        request.signal();
        // A signal that let two waiters through would make the count i + 1.
        if (reply.waitTimeout(kLong) || passed != i) {
            ADD_FAILURE() << "after signal " << i;
            break;
        }
    }
    quit = true;
    request.signal();
}

TEST(ManualWaitEvent, StaysSetUntilReset) {
    ManualWaitEvent event;
    std::vector<std::jthread> waiters;
    for (int i = 0; i < 3; ++i) waiters.emplace_back([&] { event.wait(); });
    event.signalAll();
    // Joins the three threads. One that starts after signalAll() passes too, as the flag stays
    // set.
    waiters.clear();
    // A set flag counts even when the time has run out before the call.
    EXPECT_FALSE(event.waitTimeout(TimeDelta::fromSeconds(-1)));
    event.reset();
    EXPECT_TRUE(event.waitTimeout(TimeDelta::zero()));
}

TEST(WaitEvent, TimesOutNeitherEarlyNorNever) {
    AutoWaitEvent event;
    const auto start = TimePoint<Clock::Steady>::now();
    EXPECT_TRUE(event.waitTimeout(kShort));
    EXPECT_GE(TimePoint<Clock::Steady>::now() - start, kShort);

    // A time-out beyond the clock's range must not wrap into the past.
    std::jthread signaller([&] { event.signal(); });
    EXPECT_FALSE(event.waitTimeout(TimePoint<Clock::Steady>::max() - TimePoint<Clock::Steady>()));
}

TEST(CondVar, CountsWholeMilliseconds) {
    const struct {
        int64_t timeoutNs, atLeastNs;
    } cases[] = {{-2'000'000, 0}, {-500'000, 0}, {0, 0}, {20'900'000, 20'000'000}};
    Mutex mutex;
    CondVar condition;
    ScopedLock lock(mutex);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.timeoutNs);
        const auto start = TimePoint<Clock::Steady>::now();
        // Repeats after a wake-up without a time-out.
        while (!condition.waitTimeout(mutex, TimeDelta::fromNanoseconds(c.timeoutNs))) {
        }
        EXPECT_GE((TimePoint<Clock::Steady>::now() - start).toNanoseconds(), c.atLeastNs);
    }
}

TEST(Mutex, IsReentrant) {
    Mutex mutex;
    const auto freeForOthers = [&] {
        bool taken = false;
        // Another thread has to try, since the owner itself could lock again.
        std::jthread([&] {
            taken = mutex.tryLock();
            if (taken) mutex.unlock();
        }).join();
        return taken;
    };
    ScopedLock outer(mutex);
    {
        ScopedLock inner(mutex);
        ScopedABLock none(mutex, false);
    }
    EXPECT_FALSE(freeForOthers());
    outer.drop();
    EXPECT_TRUE(freeForOthers());
}

}  // namespace
}  // namespace com::zq::plinthkit
