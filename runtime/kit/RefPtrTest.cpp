#include "runtime/kit/RefPtr.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <thread>
#include <vector>

#include "runtime/kit/Function.h"
#include "runtime/kit/WeakPtr.h"

namespace com::zq::plinthkit {
namespace {

struct Node : virtual BaseRef {
    explicit Node(std::atomic<int>* destroyed) : mDestroyed(destroyed) {}
    ~Node() override { ++*mDestroyed; }

    std::atomic<int>* const mDestroyed;
    RefPtr<Node> mNext;
    WeakHolder<Node> mWeakHolder{this};
};

TEST(RefPtr, WalksAListWhoseHeadItDrops) {
    std::atomic<int> destroyed = 0;
    const auto list = [&] {
        auto first = makeRef<Node>(&destroyed);
        first->mNext = makeRef<Node>(&destroyed);
        return first;
    };
    auto copied = list(), moved = list();
    copied = copied->mNext;
    moved = std::move(moved->mNext);
    EXPECT_EQ(destroyed, 2);
    EXPECT_EQ(copied->refCount(), 1);
    EXPECT_EQ(moved->refCount(), 1);
    copied = nullptr;
    moved = nullptr;
    EXPECT_EQ(destroyed, 4);
}

TEST(RefPtr, CountsByHand) {
    std::atomic<int> destroyed = 0;
    BaseRef* object = makeRef<Node>(&destroyed).detach();
    UnSafe::incRef(object);
    EXPECT_EQ(UnSafe::decRefAndFetch(object), 1);
    EXPECT_EQ(UnSafe::decRefAndFetch(object), 0);
    EXPECT_EQ(destroyed, 1);
    EXPECT_EQ(UnSafe::decRefAndFetch(nullptr), 0);
}

// Threads turn weak references into strong ones and drop them while the owner lets go.
TEST(WeakPtr, RacesWithTheLastRelease) {
    constexpr int kThreads = 4, kRounds = 2000;
    std::atomic<int> destroyed = 0, badLocks = 0;
    std::vector<RefPtr<Node>> owners(kRounds);
    std::vector<WeakPtr<Node>> weak(kRounds);
    for (int i = 0; i < kRounds; ++i) {
        owners[i] = makeRef<Node>(&destroyed);
        weak[i] = owners[i]->mWeakHolder;
    }

    std::barrier start(kThreads + 1);
    std::vector<std::jthread> threads;
    for (int t = 0; t < kThreads; ++t) {
        threads.emplace_back([&] {
            start.arrive_and_wait();
            for (const auto& pointer : weak) {
                for (int again = 0; again < 3; ++again) {
                    const RefPtr<Node> locked = pointer.lock(), copy = locked;
                    if (copy && copy->refCount() < 2) ++badLocks;
                }
            }
        });
    }
    start.arrive_and_wait();
    for (auto& owner : owners) owner.reset();
    threads.clear();

    EXPECT_EQ(destroyed, kRounds);
    EXPECT_EQ(badLocks, 0);
}

TEST(WeakPtr, StaysEmptyWhileTheObjectIsDestroyed) {
    struct Dying : BaseRef {
        explicit Dying(bool* found) : mFound(found) {}
        ~Dying() override { *mFound = static_cast<bool>(WeakPtr<Dying>(mWeakHolder).lock()); }
        bool* const mFound;
        WeakHolder<Dying> mWeakHolder{this};
    };
    bool found = true;
    makeRef<Dying>(&found);
    EXPECT_FALSE(found);
}

TEST(Function, ReleasesCapturesWithTheLastCopy) {
    std::atomic<int> destroyed = 0, calls = 0;
    Function<void()> first = [&calls, node = makeRef<Node>(&destroyed)] { ++calls; };
    Function<void()> second = first;
    first = {};
    second();
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(destroyed, 0);
    second = {};
    EXPECT_EQ(destroyed, 1);
}

}  // namespace
}  // namespace com::zq::plinthkit
