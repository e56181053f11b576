/*
 * Checks the looper and its pool from outside: order and timing, blocking sends, removal,
 * stopping, limits, and work without a thread. Several tests hold the looper with block, queue
 * what they need and then set the promise, so that the order doesn't depend on chance. Codes and
 * closures write into one list, which shows what ran and when. Others let threads race over many
 * rounds, or have threads refused through test::refusedThreads.
 */
#include "core/base/TesselCppLooper.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <future>
#include <latch>
#include <thread>

#include "core/base/TesselCppLooperPools.h"
#include "core/base/TesselHandler.h"
#include "core/base/TesselTime.h"
#include "platform/mutex.h"
#include "tests/support/ThreadShortage.h"

namespace tesselplayer::base {
namespace {

using ::testing::ElementsAre;

// A looper with one handler. Codes that reach the callback are kept in order.
struct LooperTest : ::testing::Test, TesselHandler::Callback {
    ~LooperTest() override { looper->stop(); }
    void handleMessage(const TesselMessage& message) override { codes.push_back(message.what()); }

    std::function<void()> add(int code) {
        return [this, code] { codes.push_back(code); };
    }
    // Keeps the looper busy until the returned promise is set.
    std::promise<void> block() {
        // The call returns once the blocker runs, so what is posted next stays queued. A future
        // can't be copied; the shared_ptr around it keeps the closure copyable.
        std::promise<void> release, entered;
        auto running = entered.get_future();
        handler->post([&entered, released = std::make_shared<std::future<void>>(release.get_future())] {
            entered.set_value();
            released->wait();
        });
        running.wait();
        return release;
    }

    std::vector<int> codes;
    std::shared_ptr<TesselCppLooper> looper = std::make_shared<TesselCppLooper>("test");
    std::shared_ptr<TesselHandler> handler = std::make_shared<TesselHandler>(looper, this, "handler");
};

// Posted as 6, 5, 2, 3, 4, 0, 1. Front messages run first and in posting order, then those without
// delay, then 300 ms before 500 ms. The delay of -5 has to count as none: 4 stays behind 2 and 3.
TEST_F(LooperTest, RunsInOrder) {
    auto busy = block();
    handler->postDelayed(500, add(6));
    handler->postEmptyMessageDelayed(5, 300);
    handler->post(add(2));
    handler->postEmptyMessage(3);
    handler->postDelayed(-5, add(4));
    handler->postEmptyMessageAtFront(0);
    handler->postEmptyMessageAtFront(1);
    busy.set_value();
    EXPECT_TRUE(handler->waitAllMessagesHandled());
    EXPECT_THAT(codes, ElementsAre(0, 1, 2, 3, 4, 5, 6));
}

// Follows the looper's saving on the clock. Message 2 is due after the last reading, so posting 3
// reads the clock anew and, 3 ms on, lands behind it. Posting 4 then finds 3 due at that same
// reading and takes over its time, and posting order puts it behind 3.
TEST_F(LooperTest, PostsRunBehindWhatIsDue) {
    auto busy = block();
    handler->post(add(1));
    handler->postDelayed(1, add(2));
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
    handler->post(add(3));
    handler->post(add(4));
    busy.set_value();
    EXPECT_TRUE(handler->waitAllMessagesHandled());
    EXPECT_THAT(codes, ElementsAre(1, 2, 3, 4));
}

// The looper first sleeps towards a minute from now; 40 ms and then 20 ms each move to the front
// and must wake it. Only lower bounds are checked, since a busy machine may be late. INT64_MAX has
// to stay far ahead instead of overflowing into the past.
TEST_F(LooperTest, DelayedMessagesRunWhenDue) {
    handler->postDelayed(60'000, add(3));
    std::promise<int64_t> first, second;
    const int64_t start = TesselTime::nowNs();
    handler->postDelayed(40, [&] { second.set_value(TesselTime::nowNs()); });
    handler->postDelayed(20, [&] { first.set_value(TesselTime::nowNs()); });
    EXPECT_GE(first.get_future().get() - start, 20'000'000);
    EXPECT_GE(second.get_future().get() - start, 40'000'000);
    handler->postDelayed(INT64_MAX, add(4));
    handler->send([] {});
    EXPECT_THAT(codes, ElementsAre());
}

// Eight threads with 200 rounds give 1600 of each kind. The closure refers to ran, a local, which
// works only because send returns after it has run.
TEST_F(LooperTest, SendReturnsAfterTheMessageHasRun) {
    std::atomic<int> handled = 0;
    int plain = 0;  // one message at a time: needs no lock
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int n = 0; n < 200; ++n) {
                bool ran = false;
                handler->send([&] {
                    ran = true;
                    ++plain;
                });
                EXPECT_TRUE(ran);
                handler->post([&] { ++handled; });
            }
        });
    for (auto& thread : threads) thread.join();
    handler->waitAllMessagesHandled();
    EXPECT_EQ(plain, 1600);
    EXPECT_EQ(handled, 1600);
}

// A nested send can't wait for its own thread, so it runs in place and overtakes the 3 posted
// before it. The 3 is then removed. Nothing is pending when the outer send returns, because a
// message leaves the running list before its sender is released.
TEST_F(LooperTest, SendFromOwnThreadRunsAtOnce) {
    handler->send([&] {
        handler->post(add(3));
        handler->send([&] {
            codes.push_back(1);
            handler->sendEmptyMessage(2);
        });
        EXPECT_THAT(codes, ElementsAre(1, 2));
        EXPECT_FALSE(handler->waitAllMessagesHandled());
        handler->removeCallbacksAndMessages(true);
    });
    EXPECT_TRUE(handler->empty());
    EXPECT_THAT(codes, ElementsAre(1, 2));
}

// Whatever becomes of a message, its sender must not wait for ever.
TEST_F(LooperTest, SendersAreReleasedWhenTheirMessageCannotRun) {
    // The order of the cases matters: the fourth stops the looper, and the last needs it stopped.
    // That stop gets its own thread, since it returns only after the blocker has ended.
    const struct {
        const char* name;
        std::function<void()> end;
    } cases[] = {
        {"removed with its handler", [&] { handler->removeCallbacksAndMessages(false); }},
        {"removed with all others", [&] { looper->removeCallbacksAndMessages(nullptr); }},
        {"removed by its code", [&] { handler->removeMessages(7); }},
        {"dropped at the stop", [&] { std::thread([own = looper] { own->stop(); }).detach(); }},
        {"refused after the stop", [] {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const bool isRunning = looper->postMessage(handler->obtainMessage(1));
        // False once the looper has stopped, when there is nothing to hold. Otherwise the size to
        // wait for is 4: the running blocker and three queued senders.
        std::promise<void> busy = isRunning ? block() : std::promise<void>();
        std::vector<std::thread> senders;
        for (int i = 0; i < 3; ++i)
            senders.emplace_back([&, i] { handler->sendMessage(handler->obtainMessage(7, i)); });
        while (isRunning && handler->size() < 1 + senders.size()) std::this_thread::yield();
        c.end();
        for (auto& sender : senders) sender.join();
        EXPECT_THAT(codes, ::testing::Not(::testing::Contains(7)));
        busy.set_value();
    }
}

// Odd threads send and even ones post until the stop refuses them. taken rises before the closure
// is handed over, so ran can't exceed it, and dropped closures make it smaller. A sender left
// waiting would hang the join.
TEST_F(LooperTest, StopRacesWithSenders) {
    for (int round = 0; round < 20; ++round) {
        const auto stopping = std::make_shared<TesselCppLooper>("stopping");
        std::atomic<int> ran = 0, taken = 0;
        std::vector<std::thread> senders;
        for (int i = 0; i < 4; ++i)
            senders.emplace_back([&, i] {
                const auto own = std::make_shared<TesselHandler>(stopping, nullptr, "own");
                while (stopping->postMessageHighPriority(own->obtainMessage(1))) {
                    ++taken;
                    i % 2 ? own->send([&] { ++ran; }) : own->post([&] { ++ran; });
                }
            });
        while (taken < 100) std::this_thread::yield();
        stopping->stop();
        for (auto& sender : senders) sender.join();
        EXPECT_LE(ran, taken);
        EXPECT_EQ(stopping->size(nullptr), 0u);
    }
}

// A player closes its handler and removes its messages; then it is deleted, whoever still posts.
TEST_F(LooperTest, NothingRunsAfterCloseAndRemove) {
    for (int round = 0; round < 20; ++round) {
        auto closing = std::make_shared<TesselHandler>(looper, this, "closing");
        std::atomic<bool> closed = false, done = false;
        std::vector<std::thread> posters;
        // Counts down after each poster's first task, so the handler is closed in the midst of
        // posting. A task that races with this must be refused or removed; one that ran later
        // would find closed set.
        std::latch started(3);
        for (int i = 0; i < 3; ++i)
            posters.emplace_back([&, i] {
                for (int n = 0; !done; ++n) {
                    const auto task = [&] { EXPECT_FALSE(closed); };
                    i == 0 ? closing->send(task) : closing->postDelayed(n % 2, task);
                    if (n == 0) started.count_down();
                }
            });
        started.wait();
        closing->close();
        closing->removeCallbacksAndMessages(true);
        closed = true;
        EXPECT_TRUE(closing->empty());
        done = true;
        for (auto& poster : posters) poster.join();
        looper->waitAllMessagesHandled();
    }
}

// The nested send ends while its outer message still runs and must not make the handler look idle.
// The removal has to last through the 20 ms of the outer message and the 5 ms of its capture's
// deleter.
TEST_F(LooperTest, WaitingIncludesTheOuterMessageAndItsCaptures) {
    std::atomic<bool> ended = false, released = false;
    std::promise<void> nested;
    auto capture = std::shared_ptr<void>(nullptr, [&](void*) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        released = true;
    });
    handler->post([&, held = std::move(capture)] {
        handler->send([] {});
        nested.set_value();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ended = true;
    });
    nested.get_future().wait();
    handler->removeCallbacksAndMessages(true);
    EXPECT_TRUE(ended);
    EXPECT_TRUE(released);
}

// The deleters post and ask for the size, and both lock the looper's mutex, so a capture destroyed
// under that lock would deadlock. Each of the three ways to drop a message is tried once.
TEST_F(LooperTest, DroppedCapturesMayUseTheLooper) {
    const auto usesLooper = [&](int code) {
        return std::shared_ptr<void>(nullptr, [this, code](void*) {
            handler->post([] {});
            looper->size(nullptr);
            codes.push_back(code);
        });
    };
    auto busy = block();
    handler->post([held = usesLooper(1)] {});
    handler->removeCallbacksAndMessages(false);
    handler->post([held = usesLooper(2)] {});
    looper->removeCallbacksAndMessages(nullptr);
    handler->post([held = usesLooper(3)] {});
    std::thread stopping([&] { looper->stop(); });
    while (looper->postMessage(handler->obtainMessage(9))) std::this_thread::yield();
    busy.set_value();
    stopping.join();
    EXPECT_THAT(codes, ElementsAre(1, 2, 3));
}

// Each run posts the closure again, so the queue doesn't empty by itself until the stop refuses
// the next post. Two stops at once must both return. Message 1 has high priority and runs whether
// or not the stop comes first.
TEST_F(LooperTest, StopEndsAMessageThatRepostsItself) {
    std::function<void()> again = [&] { handler->post(again); };
    again();
    handler->postEmptyMessageAtFront(1);
    std::thread other([&] { looper->stop(); });
    looper->stop();
    other.join();
    EXPECT_THAT(codes, ElementsAre(1));
    EXPECT_FALSE(looper->postMessageHighPriority(handler->obtainMessage(2)));
    handler->sendEmptyMessage(3);
    looper->waitAllMessagesHandled();
    EXPECT_THAT(codes, ElementsAre(1));
}

// go holds the message until the test has dropped its own reference, so last is the final one and
// stop runs on the looper's thread. The message posted to the front just before must still run, on
// the detached thread.
TEST(LooperLifetime, LastReferenceMayGoOnItsOwnThread) {
    struct Ending : TesselHandler::Callback {
        void handleMessage(const TesselMessage&) override { ended.set_value(); }
        std::promise<void> ended;
    } ending;
    auto looper = std::make_shared<TesselCppLooper>("own");
    const auto handler = std::make_shared<TesselHandler>(looper, &ending, "own");
    std::promise<void> go;
    handler->post([&, last = looper]() mutable {
        go.get_future().wait();
        handler->postEmptyMessageAtFront(1);
        last.reset();  // stops the looper, which still runs the message above
        EXPECT_EQ(handler->getLooper(), nullptr);
    });
    looper.reset();
    go.set_value();
    ending.ended.get_future().wait();
}

TEST(LooperLifetime, AThreadThatComesLateIsTheOnlyOne) {
    constexpr int kTries = 100;  // it may always come before the lock is released
    for (int i = 0; i < kTries && !testing::Test::HasFailure(); ++i) {
        test::refusedThreads = 2;  // the first, and that for the first message
        const auto looper = std::make_shared<TesselCppLooper>("late");
        const auto handler = std::make_shared<TesselHandler>(looper, nullptr, "handler");
        const auto poster = std::this_thread::get_id();
        {
            const platform::HostWaits lock;
            // If the poster ran this although the thread has come, it would stay in the loop until
            // the thread had stored its own id. runDue would then set that id to 0, and the send
            // at the end would find isCurrentThread false.
            handler->post([&] {
                while (std::this_thread::get_id() == poster && looper->isCurrentThread())
                    std::this_thread::yield();
            });
            handler->post([] {});
        }
        handler->send([&] { EXPECT_TRUE(looper->isCurrentThread()); });
    }
}

// Two timed messages fill the queue; the running blocker and the high-priority 1 don't count. Once
// it is full, even a high-priority 4 is refused. The limit would let the 5 through, as it is a
// send, so disallowNewTasks is what stops it.
TEST_F(LooperTest, RefusesWhatExceedsItsLimit) {
    auto busy = block();
    looper->setMaxMessageCount(2);
    const auto post = [&](int code) { return looper->postMessage(handler->obtainMessage(code)); };
    EXPECT_TRUE(looper->postMessageHighPriority(handler->obtainMessage(1)));
    EXPECT_TRUE(post(2));
    EXPECT_TRUE(post(3));
    EXPECT_FALSE(post(4));
    EXPECT_FALSE(looper->postMessageHighPriority(handler->obtainMessage(4)));
    looper->disallowNewTasks();
    handler->sendEmptyMessage(5);
    busy.set_value();
    handler->waitAllMessagesHandled();
    looper->allowNewTasks();
    EXPECT_TRUE(post(6));
    handler->waitAllMessagesHandled();
    EXPECT_THAT(codes, ElementsAre(1, 2, 3, 6));
}

// Both handlers post a 5 and only one loses it, which leaves 7, 6 and the other's 5. The use count
// of 1 shows that the removed message is destroyed by the time the call returns.
TEST_F(LooperTest, FindsMessagesByCodeWhateverTheirArguments) {
    auto busy = block();
    const auto other = std::make_shared<TesselHandler>(looper, this, "other");
    const auto host = std::make_shared<std::string>("host");
    handler->postMessage(handler->obtainMessage(5, 1, 2, host));
    handler->postEmptyMessage(6);
    handler->postEmptyMessageAtFront(7);
    other->postEmptyMessage(5);
    EXPECT_TRUE(handler->hasMessages(5));
    EXPECT_FALSE(handler->hasMessages(7)) << "high-priority messages are not searched";
    EXPECT_TRUE(looper->hasMessages(handler->obtainMessage(5, 1, 2, host)));
    EXPECT_FALSE(looper->hasMessages(handler->obtainMessage(5)));
    handler->removeMessages(5);
    EXPECT_FALSE(handler->hasMessages(5));
    EXPECT_EQ(host.use_count(), 1);
    busy.set_value();
    looper->waitAllMessagesHandled();
    EXPECT_THAT(codes, ElementsAre(7, 6, 5));
}

TEST_F(LooperTest, MessagesPrintTheirFields) {
    const auto id = [&] {
        std::ostringstream text;
        text << std::hex << handler->getThizId();
        return text.str();
    }();
    EXPECT_EQ(handler->obtainMessage(5, -1, 2, handler).toString(),
              "{ what:5,arg1:-1,arg2:2,obj:set,handler:0x" + id + ",async:1,index:0 }");
}

TEST(MainLooper, RunsHandlersWithoutALooper) {
    const auto handler = std::make_shared<TesselHandler>(nullptr, "lost");
    EXPECT_EQ(handler->getLooper(), TesselCppLooper::getMainLooper());
    uint32_t first = 0, second = 1;
    handler->send([&] { first = TesselLooper::currentThreadId(); });
    TesselHandler::getCppMain()->send([&] { second = TesselLooper::currentThreadId(); });
    EXPECT_EQ(first, second);
    EXPECT_EQ(TesselHandler::getJsMain(), nullptr);
}

// Nobody posts after the one message, so it depends on the main looper's look about a second
// later, although it is due after 1 ms. The 30 s only turn a hang into a failure.
TEST(LooperWithoutAThread, StillRunsWhatIsDueLater) {
    TesselHandler::getCppMain()->send([] {});  // it has been there for long
    for (const bool isLasting : {false, true}) {
        std::promise<void> hasRun;
        test::refusedThreads = test::kAllThreads;
        const auto looper = std::make_shared<TesselCppLooper>("test");
        const auto handler = std::make_shared<TesselHandler>(looper, nullptr, "handler");
        handler->postDelayed(1, [&] { hasRun.set_value(); });
        if (!isLasting) test::refusedThreads = 0;
        EXPECT_EQ(hasRun.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
        looper->stop();
        test::refusedThreads = 0;
    }
}

// The poster runs the closure itself, so stop finds no thread to join and must wait for 50 ms of
// work on another one.
TEST(LooperWithoutAThread, StopsWhenWhoeverWorksForItIsDone) {
    std::promise<void> begun, posting;
    std::atomic<bool> isDone = false;
    std::shared_ptr<TesselHandler> handler;
    std::thread poster([&] {
        posting.get_future().wait();
        handler->post([&] {
            begun.set_value();
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            isDone = true;
        });
    });
    test::refusedThreads = test::kAllThreads;
    const auto looper = std::make_shared<TesselCppLooper>("test");
    handler = std::make_shared<TesselHandler>(looper, nullptr, "handler");
    posting.set_value();
    begun.get_future().wait();
    looper->stop();
    EXPECT_TRUE(isDone);
    test::refusedThreads = 0;
    poster.join();
}

// A ring of waits: the running closure waits for the sender, the sender for its queued message,
// and stop for the closure. Dropping the message first breaks it. Two refusals are needed, one for
// the looper's start and one for the poster's post.
TEST(LooperWithoutAThread, ReleasesSendersBeforeItWaits) {
    std::promise<void> begun, released;
    test::refusedThreads = 1;
    const auto looper = std::make_shared<TesselCppLooper>("test");
    const auto handler = std::make_shared<TesselHandler>(looper, nullptr, "handler");
    std::thread poster([&] {
        test::refusedThreads = 1;
        handler->post([&] {
            begun.set_value();
            released.get_future().wait();
        });
    });
    begun.get_future().wait();
    std::thread sender([&] {
        handler->send([] {});
        released.set_value();
    });
    while (looper->size(nullptr) == 0) std::this_thread::yield();
    looper->stop();
    sender.join();
    poster.join();
}

// With a limit of 2, a and b are kept and c is stopped. The next obtain gets a, idle longest,
// which takes tasks again. The pool outlives the test, so the reuse count is compared with an
// earlier one.
TEST(LooperPools, ReusesTheLongestIdleLooper) {
    auto& pools = TesselCppLooperPools::getInstance();
    auto a = pools.obtain("a"), b = pools.obtain("b"), c = pools.obtain("c");
    auto* const first = a.get();
    const int reuseCount = first->getReuseCount();
    pools.setMaxSize(2);
    a->disallowNewTasks();
    EXPECT_TRUE(pools.recycle(std::move(a)));
    EXPECT_TRUE(pools.recycle(std::move(b)));
    EXPECT_FALSE(pools.recycle(std::move(c)));
    EXPECT_FALSE(pools.recycle(nullptr));
    EXPECT_EQ(pools.size(), 2);

    const auto again = pools.obtain("renamed");
    EXPECT_EQ(again.get(), first);
    EXPECT_EQ(again->getReuseCount(), reuseCount + 1);
    std::string name(16, '\0');
    std::make_shared<TesselHandler>(again, nullptr, "handler")->send([&] {
        pthread_getname_np(pthread_self(), name.data(), name.size());
    });
    EXPECT_STREQ(name.c_str(), "renamed");
}

}  // namespace
}  // namespace tesselplayer::base
