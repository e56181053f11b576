/*
 * Implements the loop as a map of tasks sorted by due time, which one thread empties from the
 * front. Posting, trimming and ending change the map or the quit flag under the mutex and wake the
 * thread where needed. Once the flag is set it stays set: new tasks are dropped, those already due
 * run, and the rest are released.
 */
#include "runtime/kit/MsgLoop.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/per_process.h"
#include "runtime/kit/Mutex.h"

namespace com::zq::plinthkit {

namespace {

class MsgLoopImpl final : public MsgLoop {
public:
    void start(const char* name);

    void postTaskImpl(Function<void()> task, TimeDelta delay, int type) override;
    void doTerminal() override;
    void trimTasks(int maxCount) override;
    void removeTasks(int type) override;
    int threadCall(int type, void* in, void* out) override { return mThread->call(type, in, out); }

private:
    struct Task {
        Function<void()> run;
        int type;
    };
    using Lock = std::unique_lock<Mutex>;
    static constexpr int kEndTask = INT_MIN;  // no host's kind

    void end();
    void run();
    void runFirst(Lock& lock);
    template <class Predicate>
    void removeIf(Predicate predicate, size_t whenMoreThan);

    RefPtr<Thread> mThread;

    // Guards the members below. Tasks run and are released outside it, since they may come back here.
    Mutex mMutex;
    CondVar mChanged;
    std::multimap<TimePoint<Clock::Steady>, Task> mTasks;  // equal keys keep the order of posting
    bool mQuit = false;

    // Atomic because doTerminal() reads it without the mutex.
    std::atomic<uint32_t> mThreadId = 0;  // of the running loop
};

void MsgLoopImpl::start(const char* name) {
    // The closure holds a reference, so the loop outlives its other holders while it runs.
    const auto body = [self = RefPtr<MsgLoopImpl>(this)] { self->run(); };
    // Without a thread the tasks would wait for ever.
    if (ThreadHelper::startThread(mThread, makeRef<FunBlock>(body), ThreadAttr(0, name)) != 0) end();
}

void MsgLoopImpl::postTaskImpl(Function<void()> task, TimeDelta delay, int type) {
    const auto due = deadlineAfter(delay);
    ScopedLock lock(mMutex);
    if (mQuit) return;
    const auto added = mTasks.emplace(due, Task{std::move(task), type});
    // Only a new first task shortens the wait. If the loop sleeps until 50 ms, a task due at 80
    // needs no signal, one due at 10 does.
    if (added == mTasks.begin()) mChanged.signal();
}

// From outside, the end takes its turn among the tasks: what is posted before it comes still runs.
void MsgLoopImpl::doTerminal() {
    // A task that ends its own loop takes effect as soon as it returns, ahead of others waiting.
    if (mThreadId == currentThreadId()) return end();
    postTaskImpl([self = RefPtr<MsgLoopImpl>(this)] { self->end(); }, TimeDelta::zero(), kEndTask);
}

void MsgLoopImpl::end() {
    ScopedLock lock(mMutex);
    mQuit = true;
    mChanged.signal();
}

template <class Predicate>
void MsgLoopImpl::removeIf(Predicate predicate, size_t whenMoreThan) {
    // Declared before the lock and so destroyed after it: the closures are released with the mutex
    // free.
    std::vector<Function<void()>> removed;
    ScopedLock lock(mMutex);
    if (mTasks.size() <= whenMoreThan) return;
    for (auto task = mTasks.begin(); task != mTasks.end();) {
        if (predicate(task->second.type)) {
            removed.push_back(std::move(task->second.run));
            task = mTasks.erase(task);
        } else {
            ++task;
        }
    }
}

void MsgLoopImpl::trimTasks(int maxCount) {
    // The limit is a trigger, not a target: with maxCount 10, 10 tasks stay, but of 11 only the
    // kept ones do. The end task is spared, or a requested end would be lost. A negative count
    // acts as 0, where a plain conversion to size_t would give a huge limit.
    removeIf([](int type) { return type != kKeptTask && type != kEndTask; }, std::max(maxCount, 0));
}

void MsgLoopImpl::removeTasks(int type) {
    removeIf([=](int taskType) { return taskType == type; }, 0);
}

void MsgLoopImpl::run() {
    Lock lock(mMutex);
    mThreadId = currentThreadId();
    // Each wait is followed by a fresh look at flag and map, so a needless wake-up does no harm.
    while (!mQuit) {
        if (mTasks.empty()) {
            mChanged.wait(mMutex);
        } else if (const auto due = mTasks.begin()->first; due > TimePoint<Clock::Steady>::now()) {
            mChanged.waitUntil(mMutex, due);
        } else {
            runFirst(lock);
        }
    }
    // Read once, so tasks falling due during the final round don't prolong it.
    const auto end = TimePoint<Clock::Steady>::now();
    while (!mTasks.empty() && mTasks.begin()->first <= end) runFirst(lock);
    const auto unrun = std::exchange(mTasks, {});
    // Without this, unrun would be destroyed before the lock, with the mutex still held.
    lock.unlock();
}

void MsgLoopImpl::runFirst(Lock& lock) {
    // Out of the map before it runs, the task can't be removed midway.
    auto task = mTasks.extract(mTasks.begin());
    lock.unlock();
    task.mapped().run();
    // Releases the captures before the mutex is taken again.
    task = {};
    lock.lock();
}

}  // namespace

RefPtr<MsgLoop> MsgLoop::spawn(const char* name) {
    auto loop = makeRef<MsgLoopImpl>();
    loop->start(name);
    return loop;
}

Daemon& Daemon::instance() {
    return platform::onePerProcess<[] { return new Daemon; }>();
}

}  // namespace com::zq::plinthkit
