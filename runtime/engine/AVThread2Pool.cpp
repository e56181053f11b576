/*
 * Keeps engine threads alive between two pieces of work. getReusedThread takes an idle thread of
 * the wanted stack size or starts a new one; pushThreadBack files a thread as idle or quits it.
 * One mutex guards the idle lists and their count, while reusing, starting and quitting happen
 * outside it. AVThread2Pool can add a check on the daemon that quits threads idle for too long and
 * then posts itself again.
 */
#include "runtime/engine/AVThread2Pool.h"

#include <utility>

#include "platform/per_process.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/QxGlobalConfig.h"
#include "runtime/kit/MsgLoop.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "av_thread2_pool";
constexpr int32_t kDefaultPoolSize = 3;

using SteadyTime = plinthkit::TimePoint<plinthkit::Clock::Steady>;

}  // namespace

IdleThreadPool::IdleThreadPool(const char* logPrefix)
    : mLogPrefix(logPrefix), mPoolSize(getGlobalIntValue(QxGlobalConfig::kThreadPoolSize, 0)) {
    // A negative size stays and makes isFull true from the start, so that no thread is kept.
    if (mPoolSize == 0) mPoolSize = kDefaultPoolSize;
}

IdleThreadPool::~IdleThreadPool() {
    for (auto& [stackSize, entries] : mIdle) {
        for (auto& entry : entries) entry.thread->quit();
    }
}

int32_t IdleThreadPool::getReusedThread(Strong<PThread2Ext>& out, Strong<AVBaseProcessor> processor,
                                        const Thread2Config& config) {
    Strong<PThread2Ext> thread;
    int32_t left = 0;
    {
        std::lock_guard lock(mMutex);
        // The size must match exactly: a request for 512 KiB doesn't get an idle thread of 1 MiB.
        const auto found = mIdle.find(config.stackSize);
        if (found != mIdle.end() && !found->second.empty()) {
            thread = std::move(found->second.back().thread);
            found->second.pop_back();
            left = --mIdleCount;
        }
    }
    // `out` belongs to the thread's work as soon as that runs.
    if (thread) {
        out = thread;
        onItemAcquire(thread.get());
        thread->reuse(std::move(processor), config);
        AV_LOGI(this, "%sgot a thread from pool: %p, current size: %d", mLogPrefix,
                static_cast<void*>(thread.get()), left);
        return PoolThread::kReused;
    }
    thread = makeStrong<PThread2Ext>(std::move(processor), config);
    out = thread;
    onItemAcquire(thread.get());
    AV_LOGI(this, "%sempty queue, create a new thread: %p", mLogPrefix, static_cast<void*>(thread.get()));
    const int32_t result = thread->start();
    // Balances the onItemAcquire above when the start fails.
    if (result != 0) onItemDestroy(thread.get());
    return result;
}

int32_t IdleThreadPool::pushThreadBack(const Strong<PThread2Ext>& thread, const Thread2Config& config) {
    if (!thread) return -1;
    // Must come before addIdle: once the lock is released, another caller may take the thread and
    // give it work.
    thread->enterIdle();
    int32_t count = 0;
    {
        std::lock_guard lock(mMutex);
        if (isFull()) {
            onItemDestroy(thread.get());
        } else {
            onItemRecycle(thread.get());
            addIdle(thread, config.stackSize);
            // At least 1 after addIdle, so 0 below means that the pool was full, as for a fourth
            // thread with a size of 3.
            count = mIdleCount;
        }
    }
    if (count == 0) {
        thread->quit();
    } else {
        AV_LOGI(this, "%spush a new thread: %p, current size: %d", mLogPrefix,
                static_cast<void*>(thread.get()), count);
    }
    return 0;
}

void IdleThreadPool::addIdle(const Strong<PThread2Ext>& thread, int32_t stackSize) {
    // Appending with the present time keeps each list sorted by age, on which takeExpired and
    // takeOldestOfEach rely.
    mIdle[stackSize].push_back({thread, SteadyTime::now()});
    ++mIdleCount;
}

void IdleThreadPool::takeOldestOfEach(Threads& taken) {
    for (auto& [stackSize, entries] : mIdle) {
        if (entries.empty()) continue;
        taken.push_back(std::move(entries.front().thread));
        entries.pop_front();
        --mIdleCount;
    }
}

void IdleThreadPool::takeExpired(plinthkit::TimeDelta age, Threads& taken) {
    const SteadyTime now = SteadyTime::now();
    for (auto& [stackSize, entries] : mIdle) {
        // Stops at the first entry that is young enough, as those behind it are younger still.
        while (!entries.empty() && now - entries.front().pushedAt > age) {
            taken.push_back(std::move(entries.front().thread));
            entries.pop_front();
            --mIdleCount;
        }
    }
}

// The threads must already be out of the idle lists, or getReusedThread could hand one out while
// it quits.
void IdleThreadPool::quitThreads(const Threads& threads, const char* reason) {
    for (const auto& thread : threads) {
        onItemDestroy(thread.get());
        thread->quit();
        AV_LOGI(this, "%s%s thread: %p", mLogPrefix, reason, static_cast<void*>(thread.get()));
    }
}

plinthkit::RefPtr<AVThread2Pool> AVThread2Pool::instance() {
    return plinthkit::RefPtr(&platform::onePerProcess<[] { return ::new AVThread2Pool; }>());
}

AVThread2Pool::AVThread2Pool()
    : IdleThreadPool("thread2 pool log: "),
      mExpireInterval(plinthkit::TimeDelta::fromMilliseconds(QxGlobalConfig::instance().expireIntervalMs())) {
    const bool needCheckExpire =
        getGlobalIntValue(QxGlobalConfig::kThreadFlags, 0) & QxGlobalConfig::kExpirePooledThreads;
    AV_LOGI(this, "%smPoolSize: %d, needCheckExpire: %d, checkIntervalMs: %d", mLogPrefix, mPoolSize,
            needCheckExpire, QxGlobalConfig::instance().expireIntervalMs());
    if (needCheckExpire) scheduleCheck();
}

void AVThread2Pool::scheduleCheck() {
    // The interval is both the age limit and the pause between checks. With 1000 ms, a thread
    // returned 1 ms after a check is 999 ms old at the next one and goes at the one after. The
    // captured reference keeps the pool alive while a check is pending.
    plinthkit::Daemon::instance().postTask(
        [self = plinthkit::RefPtr(this)] { self->checkExpireThreadPeriod(); }, mExpireInterval);
}

void AVThread2Pool::checkExpireThreadPeriod() {
    Threads expired;
    int32_t left = 0;
    {
        std::lock_guard lock(mMutex);
        takeExpired(mExpireInterval, expired);
        left = mIdleCount;
    }
    AV_LOGI(this, "%sexist threads after check expire: %d", mLogPrefix, left);
    quitThreads(expired, "expire");
    // Posted last, so that two checks don't overlap.
    scheduleCheck();
}

}  // namespace com::zq::qxm
