#include "platform/mutex.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "platform/lock_check.h"

namespace platform {
namespace {

std::string told;

void tell(char what) {
    const auto doTell = [what] { told += what; };
    mustHostWait() ? runUnlocked(doTell) : doTell();
}

std::string takeTold() { return std::exchange(told, {}); }

TEST(Mutex, KeepsTheHostUncalledUntilTheLastUnlock) {
    Mutex outer;
    RecursiveMutex inner;
    {
        const std::lock_guard outerLock(outer);
        {
            const std::scoped_lock innerLocks(inner);
            const std::unique_lock again(inner, std::try_to_lock);
            tell('a');
            std::thread([] { tell('b'); }).join();  // this one holds nothing
        }
        tell('c');
        EXPECT_EQ(takeTold(), "b");
    }
    EXPECT_EQ(takeTold(), "ac");
    tell('d');
    EXPECT_EQ(takeTold(), "d");

    {
        const HostWaits hostWaits;
        tell('e');
        EXPECT_EQ(takeTold(), "");
    }
    EXPECT_EQ(takeTold(), "e");
}

TEST(Mutex, KeepsTheOrderOfWhatTheHostsFunctionsCause) {
    Mutex mutex;
    {
        const std::lock_guard lock(mutex);
        runUnlocked([&] {
            tell('c');
            const std::lock_guard free(mutex);  // fails unless it has been released
            tell('d');
            told += 'a';
        });
        tell('b');
    }
    EXPECT_EQ(takeTold(), "abcd");
}

TEST(Mutex, RunsWhatWaitsBeforeItsThreadSleeps) {
    Mutex mutex;
    Condition changed;
    bool isTold = false;
    std::unique_lock lock(mutex);
    runUnlocked([&] {
        const std::lock_guard free(mutex);
        isTold = true;
        changed.notify_all();
    });
    changed.wait(lock, [&] { return isTold; });
    EXPECT_TRUE(lock.owns_lock());
    EXPECT_FALSE(changed.wait_for(lock, std::chrono::milliseconds(1), [] { return false; }));
}

#ifndef NDEBUG
TEST(Mutex, KnowsWhoHoldsIt) {
    Mutex mutex, other;
    const std::lock_guard lock(mutex);
    EXPECT_TRUE(mutex.isHeld());
    EXPECT_FALSE(other.isHeld());
    std::thread([&] { EXPECT_FALSE(mutex.isHeld()); }).join();
}
#endif

// What the assertions rely on. The library's own mutexes answer by themselves.
TEST(LockCheck, TellsTheThreadThatHoldsAStandardMutex) {
    std::mutex mutex;
    std::condition_variable condition;
    EXPECT_FALSE(isHeld(mutex));
    std::unique_lock lock(mutex);
    EXPECT_TRUE(isHeld(mutex));
    std::thread([&] { EXPECT_FALSE(isHeld(mutex)); }).join();
    condition.wait_for(lock, std::chrono::milliseconds(1));
    EXPECT_TRUE(isHeld(mutex));
    lock.unlock();
    EXPECT_FALSE(isHeld(mutex));
}

}  // namespace
}  // namespace platform
