/*
 * Checks single-run threads, the handles that restart them, the pools and the factory's decoding,
 * mostly by running small lambdas wrapped in Work. The lambdas capture locals by reference, so a
 * test has to wait for its work before those locals go. Promises and waitFinished fix the order
 * where a check depends on it. setGlobal changes settings that the tests share and none of them
 * restores, so a test that depends on one must set it itself.
 */
#include "runtime/engine/Thread2.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <future>
#include <thread>
#include <vector>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/QxGlobalConfig.h"
#include "runtime/engine/TestPlayer.h"
#include "runtime/engine/ThreadPool.h"

namespace com::zq::qxm {
namespace {

struct Work : AVBaseProcessor {
    explicit Work(std::function<void()> function) : mFunction(std::move(function)) {}
    int process() override {
        mFunction();
        return 0;
    }
    const std::function<void()> mFunction;
};

Strong<AVBaseProcessor> work(std::function<void()> function) { return makeStrong<Work>(std::move(function)); }

// Linux keeps at most 15 characters and the closing zero of a thread's name, so 16 bytes hold any
// answer.
std::string currentThreadName() {
    char name[16] = {};
    pthread_getname_np(pthread_self(), name, sizeof(name));
    return name;
}

void setGlobal(int32_t key, int32_t value) { QxGlobalConfig::instance().setIntValue(key, value); }

TEST(Threads, RunTheirWorkOnceAndKnowTheirEnd) {
    std::atomic<int> runs = 0;
    Strong<PThread2> thread;
    // Holds the work back until the main thread has tried the second start and seen that it isn't
    // the running thread.
    std::promise<void> started;
    Thread2Config config;
    config.name = "a name that is too long";
    config.stackSize = 4096;  // gets what the libraries need
    thread = makeStrong<PThread2>(work([&] {
                                      started.get_future().wait();
                                      // Clearing 128 KiB touches far more than the 4096 bytes
                                      // asked for and would overrun a stack of that size.
                                      char stack[128 * 1024] = {};
                                      EXPECT_EQ(strlen(stack), 0u);
                                      EXPECT_EQ(currentThreadName(), "a name that is ");
                                      EXPECT_TRUE(thread->isCurrentThread());
                                      thread->waitFinished();  // doesn't wait for itself
                                      ++runs;
                                  }),
                                  config, nullptr);
    EXPECT_EQ(thread->start(), 0);
    EXPECT_EQ(thread->start(), -1);
    EXPECT_FALSE(thread->isCurrentThread());
    started.set_value();
    // Waits from another thread while the work may still run, then again after its end, when
    // mFinished is still set.
    std::thread([&] { thread->waitFinished(); }).join();
    thread->waitFinished();
    EXPECT_EQ(runs, 1);
}

TEST(Threads, FailedStartDropsTheWork) {
    const auto owner = work([] {});
    const auto thread = makeStrong<PoolThread>(owner, Thread2Config(), nullptr, nullptr);
    EXPECT_EQ(thread->start(), -1);
    thread->waitFinished();
    // incRef answers the new count: 2 means that `owner` was the only holder left, 3 would mean
    // that the thread had kept the work. The decRef puts the count back to 1.
    EXPECT_EQ(owner->incRef(), 2);
    owner->decRef();
}

TEST(ThreadHandle, NamesThreadsAfterThePlayerAndTellsThemItsWrapper) {
    const auto player = makeStrong<TestPlayer>();
    player->wrapper->playerNumber = 17;
    // The tag packs two letters, 97 << 8 | 98 = 24930, which the thread's name shows as `ab` after
    // the number 17.
    player->wrapper->tag = 'a' << 8 | 'b';
    ThreadHandle handle;
    EXPECT_EQ(handle.create(nullptr, work([] {}), "VDecod2"), -1);
    EXPECT_EQ(handle.create(player.get(), work([&] {
                                EXPECT_EQ(currentThreadName(), "VDecod2-L17ab");
                                EXPECT_EQ(av_tls_get_log_callback(), player->wrapper);
                            }),
                            "VDecod2"),
              0);
    handle.waitFinished();
    EXPECT_EQ(player->metrics->getIntValue(10014, -1), 1);
    EXPECT_EQ(player->wrapper->refCount(), 2);  // the player's and its factory's
}

class PoolTest : public testing::TestWithParam<int> {
protected:
    PoolTest() {
        setGlobal(QxGlobalConfig::kThreadFlags, QxGlobalConfig::kPoolThreads);
        setGlobal(QxGlobalConfig::kThreadPoolKind, GetParam());
        mPlayer = makeStrong<TestPlayer>();
    }
    Strong<TestPlayer> mPlayer;
};

TEST_P(PoolTest, RestartedNodesGetTheirThreadBack) {
    ThreadHandle handle;
    std::vector<std::thread::id> threads;
    for (int i = 0; i < 5; ++i) {
        ASSERT_EQ(handle.create(mPlayer.get(), work([&] { threads.push_back(std::this_thread::get_id()); }),
                                "Node"),
                  0);
    }
    handle.waitFinished();
    EXPECT_FALSE(handle.isCurrentThread());
    EXPECT_EQ(threads, std::vector(5, threads[0]));
    EXPECT_GE(mPlayer->metrics->getIntValue(10013, -1), 4);
    EXPECT_EQ(mPlayer->metrics->getIntValue(10014, -1), 5);
}

// Many nodes start and finish at once, as when players open and close.
TEST_P(PoolTest, EveryWorkRunsWhoeverRunsIt) {
    std::atomic<int> runs = 0;
    std::vector<std::thread> players;
    for (int i = 0; i < 6; ++i) {
        players.emplace_back([&] {
            const auto player = makeStrong<TestPlayer>();
            ThreadHandle handles[3];
            for (int round = 0; round < 20; ++round) {
                for (ThreadHandle& handle : handles) {
                    ASSERT_EQ(handle.create(player.get(), work([&] { ++runs; }), "Node"), 0);
                }
            }
            // The handles and the player end with this lambda, so the last works have to be over
            // first.
            for (ThreadHandle& handle : handles) handle.waitFinished();
        });
    }
    for (std::thread& player : players) player.join();
    EXPECT_EQ(runs, 6 * 20 * 3);
}

INSTANTIATE_TEST_SUITE_P(BothPools, PoolTest, testing::Values(0, 2));

int idleThreads(const ThreadPool& pool) {
    plinthkit::PoolStatus status;
    pool.getPoolStatus(&status);
    return status.idleItems;
}

TEST(ThreadPool, IsFilledShrunkAndResizedByItsHost) {
    const auto pool = plinthkit::makeRef<ThreadPool>();
    EXPECT_FALSE(pool->setPoolConfig(5, 1));
    EXPECT_TRUE(pool->setPoolConfig(ThreadPool::kFill, 4));
    EXPECT_EQ(idleThreads(*pool), 3);  // its size unless configured
    pool->setPoolConfig(ThreadPool::kShrink, 1);
    EXPECT_EQ(idleThreads(*pool), 2);
    Thread2Config large;
    large.stackSize = 2 << 20;
    pool->fillThreads(1, large);
    EXPECT_EQ(idleThreads(*pool), 3);
    // Two idle threads with the default stack and one with 2 MiB are there before this; afterwards
    // a single default one is left.
    pool->setPoolConfig(ThreadPool::kPoolSize, 2);  // takes one of each stack size
    EXPECT_EQ(idleThreads(*pool), 1);

    Strong<PThread2Ext> thread;
    std::promise<void> ran;
    // 0 and not 20: the idle thread that is left has the default stack, so a new one is started.
    EXPECT_EQ(pool->getReusedThread(thread, work([&] { ran.set_value(); }), large), 0);  // of another size
    ran.get_future().wait();
    // A plain Work doesn't push its thread back as PoolThread::detach does, so the thread would
    // wait for ever unless it is told to quit.
    thread->quit();
    pool->setPoolConfig(ThreadPool::kPoolSize, -1);
    EXPECT_EQ(idleThreads(*pool), 0);
}

TEST(ThreadPool, QuitsThreadsThatStayIdle) {
    setGlobal(QxGlobalConfig::kExpireIntervalMs, 10);
    const auto pool = plinthkit::makeRef<ThreadPool>();
    pool->setPoolConfig(ThreadPool::kFill, 3);
    while (idleThreads(*pool) > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // Checks that have ended start again with a positive interval.
    pool->setPoolConfig(ThreadPool::kExpireInterval, 0);
    // Three of the 10 ms intervals, so that a check already due can meet the 0 and end before the
    // next fill.
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    pool->setPoolConfig(ThreadPool::kFill, 1);
    pool->setPoolConfig(ThreadPool::kExpireInterval, 5);
    while (idleThreads(*pool) > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

TEST(ThreadFactory, CutsTheNodesFieldOutOfPackedValues) {
    // One hex digit per field, holding the level plus 1: the second digit, 1, gives node 402 level
    // 0, and the third, 5, gives node 700 level 4. The first, 6, would give node 800 level 5,
    // above the highest, and so counts as -1.
    constexpr uint32_t kPriorities = 0x61534213;  // from the player wrapper down to the audio outlet
    constexpr uint32_t kBindings = 0b11'01'10'11'00'10'01'11;
    // Node 310 has no field in either value and gets -1 and 0. `lite` takes the level away from
    // node 700 but not from node 2.
    const struct {
        int32_t sourceId, nodeClass, lite, priority, binding;
    } cases[] = {
        {800, AVSource::kPlayer, 0, -1, 3},    {402, AVSource::kFormater, 0, 0, 1},
        {700, AVSource::kPlayer, 0, 4, 2},     {700, AVSource::kPlayer, 1, -1, 2},
        {2, AVSource::kCodec, 1, 2, 3},        {203, AVSource::kCodec, 0, 3, 0},
        {202, AVSource::kAudioGraph, 0, 1, 2}, {101, AVSource::kOutlet, 0, 0, 1},
        {301, AVSource::kOutlet, 0, 2, 3},     {310, AVSource::kVoice, 0, -1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.sourceId);
        AVSource node(c.sourceId, c.nodeClass, -1, nullptr);
        EXPECT_EQ(AVThread2FactoryImpl::decodePriority(&node, kPriorities, c.lite), c.priority);
        EXPECT_EQ(AVThread2FactoryImpl::decodeBindType(&node, kBindings), c.binding);
    }
    EXPECT_EQ(AVThread2FactoryImpl::decodePriority(nullptr, kPriorities, 0), -1);
}

TEST(ThreadFactory, StackSizesDependOnNodeAndKindOfPlayer) {
    TestPlayer decoder(2, AVSource::kCodec);
    // Two sizes in KiB share the value: 128 in the low 12 bits, 256 above them. The low one counts
    // at first; a 0 under 25202 then selects the upper one.
    setGlobal(QxGlobalConfig::kVideoDecoderStack, 256 << 12 | 128);
    EXPECT_EQ(AVThread2Factory::threadStackSize(&decoder), 128 * 1024);
    decoder.ints[25202] = 0;
    EXPECT_EQ(AVThread2Factory::threadStackSize(&decoder), 256 * 1024);
    setGlobal(QxGlobalConfig::kVideoDecoderStack, 0);
    setGlobal(QxGlobalConfig::kFallbackStackSize, 1 << 20);
    EXPECT_EQ(AVThread2Factory::threadStackSize(&decoder), 0);
    setGlobal(QxGlobalConfig::kUseFallbackStackSize, 1);
    EXPECT_EQ(AVThread2Factory::threadStackSize(&decoder), 1 << 20);
    // Without a node the upper field counts: 64 << 12 gives 64 KiB, 65536 bytes.
    setGlobal(QxGlobalConfig::kOtherNodeStack, 64 << 12);
    EXPECT_EQ(AVThread2Factory::threadStackSize(nullptr), 64 * 1024);
}

}  // namespace
}  // namespace com::zq::qxm
