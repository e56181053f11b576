// What the base kit costs on the way of every packet, frame and message, next to what it replaces.
#include <benchmark/benchmark.h>

#include <memory>
#include <string>

#include "runtime/kit/Logger.h"
#include "runtime/kit/MsgLoop.h"
#include "runtime/kit/String.h"
#include "runtime/kit/WeakPtr.h"

namespace {

using namespace com::zq::plinthkit;

// Carries what both kinds of pointer need: the count in BaseRef for RefPtr, and the holder, given
// the object's own address, from which lockWeakPtr takes its WeakPtr.
struct Object : BaseRef {
    WeakHolder<Object> mWeakHolder{this};
};

void copyRefPtr(benchmark::State& state) {
    // Static, so that all threads change the count of the same object; an object for each thread
    // would show no contention.
    static const auto object = makeRef<Object>();
    for (auto _ : state) benchmark::DoNotOptimize(RefPtr<Object>(object));
}
// Runs with 1, 2 and 4 threads.
BENCHMARK(copyRefPtr)->ThreadRange(1, 4);

void copySharedPtr(benchmark::State& state) {
    static const auto object = std::make_shared<Object>();
    for (auto _ : state) benchmark::DoNotOptimize(std::shared_ptr<Object>(object));
}
BENCHMARK(copySharedPtr)->ThreadRange(1, 4);

void lockWeakPtr(benchmark::State& state) {
    // Held for the whole benchmark, so lock() succeeds each time, and the reference it returns is
    // dropped again within the iteration.
    const auto object = makeRef<Object>();
    const WeakPtr<Object> weak = object->mWeakHolder;
    for (auto _ : state) benchmark::DoNotOptimize(weak.lock());
}
BENCHMARK(lockWeakPtr);

void lockStdWeakPtr(benchmark::State& state) {
    const auto object = std::make_shared<int>();
    const std::weak_ptr weak = object;
    for (auto _ : state) benchmark::DoNotOptimize(weak.lock());
}
BENCHMARK(lockStdWeakPtr);

template <class Text>
void copyText(benchmark::State& state) {
    const std::string characters(state.range(0), 'x');
    // Built from pointer and length, which both text types accept. The original stays alive, so a
    // type that shares its characters can do so.
    const Text text(characters.data(), characters.size());
    for (auto _ : state) {
        Text copy = text;
        benchmark::DoNotOptimize(copy);
    }
}
BENCHMARK(copyText<String>)->Arg(20)->Arg(50)->Arg(500);
BENCHMARK(copyText<std::string>)->Arg(20)->Arg(50)->Arg(500);

void lockMutex(benchmark::State& state) {
    Mutex mutex;
    // The lock lasts for one pass of the loop: one locking and one unlocking, with no other thread
    // competing.
    for (auto _ : state) ScopedLock lock(mutex);
}
BENCHMARK(lockMutex);

void dropLogLine(benchmark::State& state) {
    // Set up once before the loop, so only the call of log() is timed.
    Logger logger("bench");
    logger.setEnableRivlog(true);
    logger.setRivlogLevel(4);
    for (auto _ : state)
        logger.log(__FILE__, __LINE__, __func__, com::zq::plinthkit::kLogInfo, &logger, "packet %d", 1);
}
BENCHMARK(dropLogLine);

// From posting on one thread to running on the loop, and back.
void roundTripThroughLoop(benchmark::State& state) {
    const auto loop = MsgLoop::spawn("bench");
    // One event serves all iterations, so each wait() has to use up its signal. postToLoop has a
    // ManualWaitEvent and makes a new one each time instead.
    AutoWaitEvent done;
    for (auto _ : state) {
        // The task refers to the local event, which is sound because wait() returns only after the
        // task has signalled.
        loop->postTask([&] { done.signal(); }, TimeDelta::zero());
        done.wait();
    }
    loop->doTerminal();
}
BENCHMARK(roundTripThroughLoop)->UseRealTime();

// Posting alone, the loop keeping up: one wake-up serves many tasks.
void postToLoop(benchmark::State& state) {
    const auto loop = MsgLoop::spawn("bench");
    for (auto _ : state) {
        ManualWaitEvent done;
        // Starts at 1: 999 empty tasks and the signalling one make the 1000 that are reported as
        // items.
        for (int i = 1; i < 1000; ++i) loop->postTask([] {}, TimeDelta::zero());
        // Only the last task signals, so a single wait stands for the whole batch as long as the
        // loop runs tasks in the order of posting.
        loop->postTask([&] { done.signal(); }, TimeDelta::zero());
        done.wait();
    }
    state.SetItemsProcessed(state.iterations() * 1000);
    loop->doTerminal();
}
BENCHMARK(postToLoop)->UseRealTime();

void startThread(benchmark::State& state) {
    const auto block = makeRef<FunBlock>([] {});
    for (auto _ : state) {
        // Empty at first and filled by startThread(). Being local, it makes the release of the
        // thread part of the iteration.
        RefPtr<Thread> thread;
        ThreadHelper::startThread(thread, block);
        // Ends this thread before the next one starts, so two never run side by side.
        thread->join();
    }
}
BENCHMARK(startThread)->UseRealTime();

}  // namespace
