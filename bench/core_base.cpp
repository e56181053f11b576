// What a message through a looper costs, next to the least that any hand-over between threads needs.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <thread>

#include "core/base/TesselCppLooper.h"
#include "core/base/TesselHandler.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"

namespace {

using namespace tesselplayer::base;

// A mutex, a queue and a signal: nothing can be left out.
class BareThread {
public:
    // Posts an empty function as the stop mark. It goes through the same queue as the tasks, so
    // those posted earlier still run before the join returns.
    ~BareThread() {
        post(nullptr);
        mThread.join();
    }
    void post(std::function<void()> task) {
        {
            std::lock_guard lock(mMutex);
            mTasks.push_back(std::move(task));
        }
        // Signals after the lock is gone, so the woken thread does not run straight into a held
        // mutex.
        mSignal.notify_one();
    }
    // The promise is shared because std::function needs a callable that can be copied, and a
    // promise cannot be. Call it from another thread only: on its own, the wait would block the
    // very thread that has to run the task.
    void send(std::function<void()> task) {
        const auto done = std::make_shared<std::promise<void>>();
        post([=] {
            task();
            done->set_value();
        });
        done->get_future().wait();
    }

private:
    void run() {
        while (true) {
            std::unique_lock lock(mMutex);
            // The condition covers a task posted before the wait began, for which no signal comes
            // any more, and wake-ups without cause.
            mSignal.wait(lock, [this] { return !mTasks.empty(); });
            // Moved out before the pop destroys the entry. The lock is then dropped, so others can
            // post while the task runs, and so can the task itself.
            const auto task = std::move(mTasks.front());
            mTasks.pop_front();
            lock.unlock();
            if (!task) return;
            task();
        }
    }

    std::mutex mMutex;
    std::condition_variable mSignal;
    std::deque<std::function<void()>> mTasks;
    // Stays the last member: the thread starts in its initializer and uses the mutex, the signal
    // and the queue at once.
    std::thread mThread{[this] { run(); }};
};

// Offers the same post and send as BareThread, so that the templates below take either.
class Looper {
public:
    void post(std::function<void()> task) { mHandler->post(std::move(task)); }
    void postDelayed(int64_t delayMs, std::function<void()> task) {
        mHandler->postDelayed(delayMs, std::move(task));
    }
    void send(std::function<void()> task) { mHandler->send(std::move(task)); }

private:
    std::shared_ptr<TesselCppLooper> mLooper = std::make_shared<TesselCppLooper>("bench");
    std::shared_ptr<TesselHandler> mHandler = std::make_shared<TesselHandler>(mLooper, nullptr, "bench");
};

// Posts in bursts, as a player does when it starts, and waits for the last message of each.
template <typename Target>
void post(benchmark::State& state) {
    constexpr int kBurst = 100;
    Target target;
    int64_t sum = 0;
    for (auto _ : state) {
        // 99 posts and the send make the 100 items that are counted. The sum is touched on the
        // target's thread alone until the send returns; a burst adds 1 + ... + 99 = 4950.
        for (int i = 1; i < kBurst; ++i) target.post([&sum, i] { sum += i; });
        target.send([] {});
    }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations() * kBurst);
}
BENCHMARK(post<BareThread>)->UseRealTime();
BENCHMARK(post<Looper>)->UseRealTime();

// The poster's share alone: the looper is busy meanwhile.
template <typename Target>
void postToBusyThread(benchmark::State& state) {
    constexpr int kBurst = 100;
    Target target;
    for (auto _ : state) {
        state.PauseTiming();
        std::promise<void> release;
        // Keeps the thread waiting while the burst is posted. It holds the promise by reference,
        // so the promise has to outlive it.
        target.post([&] { release.get_future().wait(); });
        state.ResumeTiming();
        for (int i = 0; i < kBurst; ++i) target.post([] {});
        state.PauseTiming();
        release.set_value();
        // Empties the queue off the clock, and makes sure that the blocking task is done with the
        // promise before the iteration ends.
        target.send([] {});
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kBurst);
}
BENCHMARK(postToBusyThread<BareThread>)->UseRealTime();
BENCHMARK(postToBusyThread<Looper>)->UseRealTime();

// The usual case: the thread sleeps and has to be woken.
template <typename Target>
void postToSleepingThread(benchmark::State& state) {
    Target target;
    for (auto _ : state) {
        target.send([] {});
        // Time for the thread to go back to its wait after the send.
        std::this_thread::sleep_for(std::chrono::microseconds(100));
        const int64_t start = TesselTime::nowNs();
        target.post([] {});
        state.SetIterationTime(static_cast<double>(TesselTime::nowNs() - start) / 1e9);
    }
}
// The count is fixed because only the short post is reported: a count chosen from that time would
// be huge, with a sleep of 100 us in each round.
BENCHMARK(postToSleepingThread<BareThread>)->UseManualTime()->Iterations(2000);
BENCHMARK(postToSleepingThread<Looper>)->UseManualTime()->Iterations(2000);

template <typename Target>
void send(benchmark::State& state) {
    Target target;
    for (auto _ : state) target.send([] {});
}
BENCHMARK(send<BareThread>)->UseRealTime();
BENCHMARK(send<Looper>)->UseRealTime();

void sendFromOwnThread(benchmark::State& state) {
    Looper looper;
    // The whole loop runs as one task of the looper, so the inner send targets the thread it is
    // called from.
    looper.send([&] {
        for (auto _ : state) looper.send([] {});
    });
}
BENCHMARK(sendFromOwnThread);

// How long after its due time a delayed task runs.
void latenessOfDelayedTask(benchmark::State& state) {
    constexpr int64_t kDelayMs = 5;
    Looper looper;
    for (auto _ : state) {
        const auto ran = std::make_shared<std::promise<int64_t>>();
        // Taken before the post, so the cost of posting counts as lateness. A task that runs 5.2
        // ms after this start reports 0.0002 s.
        const int64_t dueNs = TesselTime::nowNs() + kDelayMs * 1'000'000;
        looper.postDelayed(kDelayMs, [ran] { ran->set_value(TesselTime::nowNs()); });
        state.SetIterationTime(static_cast<double>(ran->get_future().get() - dueNs) / 1e9);
    }
}
BENCHMARK(latenessOfDelayedTask)->UseManualTime()->Iterations(200);

void unwantedLogLine(benchmark::State& state) {
    for (auto _ : state) TESSEL_LOGD(&state, "play url: %s, retry: %d", "https://example.com/live.flv", 3);
}
BENCHMARK(unwantedLogLine);

void wantedLogLine(benchmark::State& state) {
    struct Ignore : TesselLog::Callback {
        void onLog(const TesselLog::LogLevel&, const char*, const char*, const char*, int32_t, const char*,
                   int32_t, int64_t) override {}
    };
    const auto callback = std::make_shared<Ignore>();
    TesselLog::addCallback(callback, TesselLog::LogLevel::Debug);
    for (auto _ : state) TESSEL_LOGD(&state, "play url: %s, retry: %d", "https://example.com/live.flv", 3);
    // Removed again so that benchmarks which run later do not log into it.
    TesselLog::removeCallback(callback.get());
}
BENCHMARK(wantedLogLine);

}  // namespace
