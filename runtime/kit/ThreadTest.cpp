#include "runtime/kit/Thread.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

namespace com::zq::plinthkit {
namespace {

RefPtr<Block> blockOf(const Function<void()>& function) { return makeRef<FunBlock>(function); }

TEST(Thread, RunsItsBlockAndReleasesIt) {
    struct Environment : ThreadEnv {
        explicit Environment(std::string* log) : mLog(log) {}
        ~Environment() override { *mLog += " gone"; }
        void onStart() override { *mLog += "start"; }
        void onStop() override { *mLog += " stop"; }
        std::string* const mLog;
    };
    struct Capture : BaseRef {
        explicit Capture(std::string* log) : mLog(log) {}
        ~Capture() override { *mLog += " released"; }
        std::string* const mLog;
    };
    std::string log, name(16, 0);
    RefPtr<Thread> thread, inside;
    ManualWaitEvent go;
    {
        const auto body = [&, capture = makeRef<Capture>(&log)] {
            go.wait();
            log += " run";
            inside = Thread::current();
            inside->join();  // on itself
            pthread_getname_np(pthread_self(), name.data(), name.size());
        };
        const ThreadAttr attr(4096, "a name of 20 letters", ThreadFlags().reportHangs());
        ASSERT_EQ(ThreadHelper::startThread(thread, blockOf(body), attr, makeRef<Environment>(&log)), 0);
    }
    EXPECT_FALSE(thread->tryJoin(TimeDelta::zero()));
    go.signalAll();
    std::vector<std::jthread> joiners;
    for (int i = 0; i < 3; ++i) joiners.emplace_back([&] { thread->join(); });
    joiners.clear();
    EXPECT_TRUE(thread->tryJoin(TimeDelta::zero()));
    EXPECT_EQ(log, "start run released stop gone");
    EXPECT_EQ(name.c_str(), std::string("a name of 20 le"));
    EXPECT_EQ(inside, thread);
    EXPECT_FALSE(Thread::current());
}

TEST(Thread, StartsAfterThePreviousOneOfItsHandle) {
    std::atomic<int> running = 0, overlaps = 0;
    RefPtr<Thread> thread;
    for (int i = 0; i < 200; ++i) {
        ThreadHelper::startThread(thread, blockOf([&] {
                                      if (running++ > 0) ++overlaps;
                                      --running;
                                  }));
    }
    thread->join();
    EXPECT_EQ(overlaps, 0);
}

TEST(ThreadFlags, ChangeInPlace) {
    ThreadFlags flags;
    flags.reportHangs();
    EXPECT_TRUE(flags.withPriority(kDefaultPriority).isReportHangs());
}

TEST(Thread, RefusedStartLetsJoinersGo) {
    std::atomic<bool> ran = false;
    struct Owner : BaseRef {
        RefPtr<Thread> mThread;
    };
    const auto owner = makeRef<Owner>();
    const auto body = blockOf([&ran, owner] { ran = true; });
    ThreadAttr attr;
    attr.stackSize = int64_t{1} << 60;
    EXPECT_EQ(ThreadHelper::startThread(owner->mThread, body, attr), -1);
    owner->mThread->join();
    EXPECT_FALSE(ran);
}

}  // namespace
}  // namespace com::zq::plinthkit
