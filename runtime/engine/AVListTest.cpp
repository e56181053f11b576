#include "runtime/engine/AVList.h"

#include <gtest/gtest.h>

#include <cstring>
#include <future>
#include <thread>
#include <vector>

#include "runtime/engine/AVSlicePool.h"
#include "runtime/engine/StreamBufferList.h"

namespace com::zq::qxm {

namespace {

struct Item {
    explicit Item(int number = 0) : number(number) { ++alive; }
    ~Item() { --alive; }
    int number;
    static inline std::atomic<int> alive = 0;
};

void disposeItem(Item* item) { delete item; }

using utils::AVList;
using utils::kNoWait;

int push(AVList<Item*>& list, int number) {
    auto* item = new Item(number);
    return list.pushBackAndSignal(item);
}

int pop(AVList<Item*>& list, int timeoutMs = kNoWait) {
    const std::unique_ptr<Item> item(list.popTimed(timeoutMs));
    return item ? item->number : -1;
}

TEST(List, ReadersWaitOnlyBetweenStartAndStop) {
    AVList<Item*> list;
    EXPECT_EQ(pop(list, 0), -1);
    push(list, 1);
    EXPECT_EQ(pop(list, 0), 1);
    list.start();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(pop(list, 20), -1);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(20));
    auto reader = std::async(std::launch::async, [&] { return pop(list, 0); });
    push(list, 2);
    EXPECT_EQ(reader.get(), 2);
    list.stop();
    push(list, 3);
    EXPECT_EQ(pop(list, 0), 3);
    EXPECT_EQ(pop(list, 0), -1);
}

TEST(List, SignalReaderEndsOneWaitAndStopAllTheRest) {
    for (const bool stopWakesAll : {false, true}) {
        if (stopWakesAll) AVConfig::setGlobalInt(49040, 4);
        AVList<Item*> list;
        list.start();
        std::vector<std::future<int>> readers;
        for (int i = 0; i < 3; ++i) {
            readers.push_back(std::async(std::launch::async, [&] { return pop(list, 0); }));
        }
        const auto hasEnded = [](const std::future<int>& reader) {
            return reader.wait_for(std::chrono::milliseconds(1)) == std::future_status::ready;
        };
        while (std::none_of(readers.begin(), readers.end(), hasEnded)) list.signalReader(true);
        stopWakesAll ? list.stop() : list.stopAll();
        for (auto& reader : readers) EXPECT_EQ(reader.get(), -1);
    }
}

TEST(List, KeepsOrderLimitAndThreshold) {
    AVList<Item*> list;
    list.init(2, 0);
    Item* item = nullptr;
    EXPECT_EQ(list.pushBackAndSignal(item), -1);
    push(list, 1);
    push(list, 2);
    item = new Item(0);
    EXPECT_EQ(list.pushFrontLimitedAndSignal(item, true), 0);  // takes one above its limit
    item = new Item(9);
    EXPECT_EQ(list.pushFrontLimitedAndSignal(item, false), -1);
    ASSERT_NE(item, nullptr);
    EXPECT_EQ(list.pushFrontLimitedAndSignal(item, true), -1);
    EXPECT_EQ(item, nullptr);
    item = new Item(3);
    {
        std::lock_guard lock(list);
        EXPECT_EQ(list.insertAfter(list.begin(), item), 0);
        EXPECT_EQ(list.front()->number, 0);
    }
    list.setThreshold(4);
    EXPECT_EQ(pop(list), -1);
    push(list, 4);
    EXPECT_EQ(pop(list), 0);
    list.setThreshold(0);
    EXPECT_EQ(std::unique_ptr<Item>(list.popBackTimed(0))->number, 4);
    for (const int expected : {3, 1, 2, -1}) EXPECT_EQ(pop(list), expected);
    EXPECT_EQ(Item::alive, 0);
}

// Buffers go back to their producer, whose own list may be this one.
TEST(List, ClearReleasesBuffersOutsideTheLock) {
    struct Producer : AVRecycle {
        void recycle(AVBuffer* buffer) override { free.pushBackAndSignal(buffer); }
        AVList<AVBuffer*> free;
    };
    const auto producer = makeStrong<Producer>();
    auto* buffer = new AVBuffer;
    buffer->setLink(producer.get());
    producer->free.pushBackAndSignal(buffer);
    producer->free.clear();
    {
        std::lock_guard lock(producer->free);
        EXPECT_EQ(producer->free.count(), 1);
    }
    char* text = strdup("freed by the list");
    AVList<char*> texts;
    texts.pushBackAndSignal(text);
}

TEST(List, StoppingWhileOthersPushAndPopLosesNothing) {
    for (int round = 0; round < 20; ++round) {
        AVList<Item*> list;
        list.init(16, 1);
        list.start();
        std::atomic<bool> stopped = false;
        std::atomic<int> pushed = 0, popped = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < 2; ++i) {
            threads.emplace_back([&] {
                while (!stopped) {
                    push(list, 1);
                    ++pushed;
                }
            });
            threads.emplace_back([&, timeout = i * 5] {
                while (pop(list, timeout) != -1 || !stopped) ++popped;
            });
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        list.flush();
        stopped = true;
        list.stopAll();
        for (std::thread& thread : threads) thread.join();
        list.clear();
        EXPECT_EQ(Item::alive, 0);
    }
}

TEST(StreamBufferList, CallsAParkedReaderOnce) {
    struct Reader : AVBufferCallback {
        void onBufferEvent(int32_t event, int32_t value) override { calls.push_back({event, value}); }
        std::vector<std::pair<int32_t, int32_t>> calls;
    };
    for (const bool retain : {false, true}) {
        const auto reader = makeStrong<Reader>();
        player::StreamBufferList list;
        const auto pushOne = [&] {
            auto* buffer = new AVBuffer;
            list.pushBackAndSignal(buffer);
        };
        EXPECT_EQ(list.readOrWait(reader.get(), 7, retain, false), nullptr);
        EXPECT_EQ(reader->incRef(), retain ? 3 : 2);
        reader->decRef();
        pushOne();
        pushOne();
        EXPECT_EQ(reader->calls, (std::vector<std::pair<int32_t, int32_t>>{{1, 7}}));
        list.readOrWait(reader.get(), 7, retain, false)->release();
        list.clear();
        EXPECT_EQ(list.readOrWait(reader.get(), 8, false, retain), nullptr);
        list.cancelCallback();
        pushOne();
        EXPECT_EQ(reader->calls.size(), 1u);
        EXPECT_EQ(reader->incRef(), 2);
        reader->decRef();
    }
}

using Pool = utils::AVSlicePool<Item>;
using Cache = utils::AVSliceCache<Item>;

TEST(SlicePool, PassesFullSlicesOnAndFreesTheRest) {
    const auto pool = plinthkit::makeRef<Pool>();
    const auto makeCache = [&] {
        auto cache = std::make_unique<Cache>(10);
        cache->setPool(pool);
        cache->setMax(100);
        return cache;
    };
    auto first = makeCache();
    first->reserve(25);
    EXPECT_EQ(Item::alive, 25);
    first.reset();  // the pool keeps nothing yet
    EXPECT_EQ(Item::alive, 0);

    pool->setPoolSize(2);
    first = makeCache();
    first->reserve(35);
    first.reset();
    EXPECT_EQ(Item::alive, 20);
    auto second = makeCache();
    second->reserve(25);
    EXPECT_EQ(Item::alive, 25);
    second.reset();
    pool->setPoolSize(1);
    EXPECT_EQ(Item::alive, 10);
    pool->setPoolSize(0);
    EXPECT_EQ(Item::alive, 0);
}

TEST(SlicePool, FreesWhatNobodyHasTakenForTheInterval) {
    QxGlobalConfig::instance().setIntValue(QxGlobalConfig::kExpireIntervalMs, 20);
    const auto pool = plinthkit::makeRef<Pool>();
    pool->setPoolSize(5);
    Cache cache(10);
    cache.setPool(pool);
    cache.reserve(20);
    cache.clear();
    while (Item::alive > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

TEST(SliceCache, GivesAndTakesUpToItsMaximum) {
    Cache cache(10);
    cache.setMax(2);
    EXPECT_EQ(cache.take(0), nullptr);  // closed
    cache.open();
    auto taken = std::async(std::launch::async, [&] { return cache.take(0); });
    auto* item = new Item(5);
    EXPECT_EQ(cache.give(item, false), 0);
    EXPECT_EQ(taken.get(), item);
    EXPECT_EQ(cache.take(5), nullptr);
    EXPECT_EQ(cache.give(item, false), 0);
    EXPECT_EQ(cache.give(new Item, true), 0);
    EXPECT_EQ(cache.give(new Item, true), -1);
    EXPECT_EQ(Item::alive, 2);
    taken = std::async(std::launch::async, [&] {
        while (Item* record = cache.take(0)) delete record;
        return static_cast<Item*>(nullptr);
    });
    cache.close();
    taken.get();
}

}  // namespace
}  // namespace com::zq::qxm
