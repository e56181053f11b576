#include "runtime/kit/MsgLoop.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

namespace com::zq::plinthkit {
namespace {

constexpr auto ms = TimeDelta::fromMilliseconds;

// Ends the loop and waits for its thread.
void finish(const RefPtr<MsgLoop>& loop) {
    loop->doTerminal();
    TimeDelta limit = TimeDelta::fromSeconds(60);
    bool timedOut = true;
    loop->threadCall(1, &limit, &timedOut);
    ASSERT_FALSE(timedOut);
}

// Posts while the loop is busy, so that the order doesn't depend on when it wakes.
class MsgLoopTest : public testing::Test {
protected:
    void SetUp() override {
        ManualWaitEvent busy;
        mLoop->postTask(
            [&] {
                busy.signal();
                mGo.wait();
            },
            TimeDelta::zero());
        busy.wait();
    }
    Function<void()> note(char name) {
        return [this, name] { mLog += name; };
    }

    ManualWaitEvent mGo;
    std::string mLog;  // written on the loop
    const RefPtr<MsgLoop> mLoop = MsgLoop::spawn("test");
};

TEST_F(MsgLoopTest, RunsTasksAsTheyFallDue) {
    ManualWaitEvent last;
    mLoop->postTask(note('5'), ms(300));
    mLoop->postTask([&] { last.signal(); }, ms(450));
    mLoop->postTask(note('3'), ms(150));
    mLoop->postTask(note('4'), ms(150));
    mLoop->postTask(note('2'), TimeDelta::zero());
    mLoop->postTask(note('1'), ms(-1000));
    mGo.signalAll();
    last.wait();
    finish(mLoop);
    EXPECT_EQ(mLog, "12345");
}

TEST_F(MsgLoopTest, EndsWithWhatIsDue) {
    struct Capture : BaseRef {
        explicit Capture(std::atomic<int>* released) : mReleased(released) {}
        ~Capture() override { ++*mReleased; }
        std::atomic<int>* const mReleased;
    };
    std::atomic<int> released = 0;
    const auto post = [&](TimeDelta delay) {
        mLoop->postTask([this, loop = mLoop, capture = makeRef<Capture>(&released)] { mLog += 'x'; }, delay);
    };
    post(TimeDelta::zero());
    post(TimeDelta::fromSeconds(3600));
    mLoop->postTask([&] { mLoop->doTerminal(); }, ms(-1));
    post(TimeDelta::zero());
    mGo.signalAll();
    finish(mLoop);
    EXPECT_EQ(mLog, "xx");
    EXPECT_EQ(released, 3);
    post(TimeDelta::zero());
    EXPECT_EQ(released, 4);
    EXPECT_EQ(mLoop->refCount(), 1);
}

TEST_F(MsgLoopTest, RunsWhatIsPostedWhileItsEndStillWaits) {
    mLoop->doTerminal();
    mLoop->trimTasks(0);
    mLoop->postTask(Function<void()>(), TimeDelta::zero());  // is passed over
    mLoop->postTask(note('x'), TimeDelta::zero());
    mGo.signalAll();
    finish(mLoop);
    EXPECT_EQ(mLog, "x");
}

TEST_F(MsgLoopTest, RemovesTasksByKind) {
    const auto kind = [](int type) { return static_cast<MsgLoop::MessageTaskType>(type); };
    const auto soon = TimeDelta::zero();
    for (char name : {'a', 'b', 'c'}) mLoop->postTask(note(name), soon);
    mLoop->postTask(note('k'), MsgLoop::kKeptTask, soon);
    mLoop->trimTasks(4);
    mLoop->postTask(note('o'), kind(7), soon);
    mLoop->removeTasks(7);
    mLoop->trimTasks(4);  // four are left: nothing to trim
    mLoop->postTask(note('d'), soon);
    mLoop->trimTasks(4);
    mLoop->postTask(note('e'), soon);
    mGo.signalAll();
    finish(mLoop);
    EXPECT_EQ(mLog, "ke");
}

// A fresh task must never wait for the next one.
TEST(MsgLoop, WakesForEveryPost) {
    constexpr int kThreads = 4, kRounds = 300;
    const auto loop = MsgLoop::spawn("test");
    loop->postTask([] {}, TimeDelta::fromSeconds(3600));
    std::vector<std::jthread> threads;
    std::atomic<int> late = 0;
    for (int t = 0; t < kThreads; ++t) {
        threads.emplace_back([&] {
            AutoWaitEvent done;
            for (int i = 0; i < kRounds && late == 0; ++i) {
                loop->postTask([&] { done.signal(); }, TimeDelta::fromMicroseconds(i % 3));
                if (done.waitTimeout(TimeDelta::fromSeconds(30))) ++late;
            }
        });
    }
    threads.clear();
    EXPECT_EQ(late, 0);
    finish(loop);
}

TEST(Daemon, IsOneForAllThreads) {
    std::vector<std::jthread> threads;
    std::vector<uint32_t> ids(4);
    for (auto& id : ids) {
        threads.emplace_back([&] {
            AutoWaitEvent done;
            Daemon::instance().postTask(
                [&] {
                    id = currentThreadId();
                    done.signal();
                },
                TimeDelta::zero());
            done.wait();
        });
    }
    threads.clear();
    EXPECT_EQ(ids, std::vector<uint32_t>(4, ids[0]));
}

}  // namespace
}  // namespace com::zq::plinthkit
