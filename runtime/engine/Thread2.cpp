/*
 * Carries a processor over to a thread, runs it there and wakes those who wait for its end. start
 * calls the subclass's startThread; the thread then enters process, which takes the processor out
 * of the object under mMutex and runs it unlocked. A PoolThread is itself the processor that a
 * PThread2Ext runs, so its process is nested in that thread's loop, and detach hands the thread
 * back from inside it.
 */
#include "runtime/engine/Thread2.h"

#include <utility>

#include "platform/thread.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "thread2";

}  // namespace

Thread2::Thread2(Strong<AVBaseProcessor> processor, const Thread2Config& config,
                 plinthkit::RefPtr<Thread2Env> environment)
    : mProcessor(std::move(processor)),
      mConfig(config),
      mEnvironment(std::move(environment)),
      mFlags(getGlobalIntValue(QxGlobalConfig::kThreadFlags, 0)) {
    // Waiting never polls here, whatever the first flag says.
    AV_LOGI(this, "mWaitNoPolling:%d, mSetThreadPriorityOpt:%d",
            (mFlags & QxGlobalConfig::kWaitNoPolling) != 0,
            (mFlags & QxGlobalConfig::kThreadPriorityOpt) != 0);
}

int32_t Thread2::start() {
    if (mStarted.exchange(true)) return -1;
    const int32_t result = startThread();
    if (result == 0 || result == PoolThread::kReused) return result;
    // The processor is often the node that holds this thread: keeping it would keep both for ever.
    Strong<AVBaseProcessor> processor;
    // Declared before the lock and so destroyed after it: the last reference may delete the node,
    // whose destructor must not run under mMutex.
    plinthkit::RefPtr<Thread2Env> environment;
    std::lock_guard lock(mMutex);
    processor.swap(mProcessor);
    environment.swap(mEnvironment);
    mFinished = true;
    mFinishedChanged.notify_all();
    return result;
}

void Thread2::waitFinished() {
    if (isCurrentThread()) return;
    std::unique_lock lock(mMutex);
    // Needs a start before it, since only a failed start or the end of process sets mFinished.
    mFinishedChanged.wait(lock, [this] { return mFinished; });
}

int Thread2::process() {
    mRunningOn = pthread_self();
    Strong<AVBaseProcessor> processor;
    plinthkit::RefPtr<Thread2Env> environment;
    {
        std::lock_guard lock(mMutex);
        processor.swap(mProcessor);
        environment.swap(mEnvironment);
    }
    if (processor) {
        if (environment) environment->onThreadStart(mConfig);
        processor->process();
        // Dropped before the waiters are told, so that this thread holds no reference to the node
        // once waitFinished returns.
        processor.reset();
        if (environment) environment->onThreadEnd(mConfig);
        environment.reset();
    }
    // Before the waiters go on: the node's next thread may then be this one.
    detach();
    // A pooled thread goes on to other work; its id left here would make isCurrentThread true
    // during that work.
    mRunningOn = pthread_t{};
    std::lock_guard lock(mMutex);
    mFinished = true;
    mFinishedChanged.notify_all();
    return 0;
}

void Thread2::applyConfig(const Thread2Config& config) {
    av_set_thread_name(config.name.c_str());
    // With the flag, -1 becomes 1 while 3 stays 3; without it -1 stays and setPriority isn't
    // called.
    const int32_t priority =
        config.priority == -1 && mFlags & QxGlobalConfig::kThreadPriorityOpt ? 1 : config.priority;
    if (priority != -1) setPriority(priority);
    if (config.bindType != 0) setBindType(config.bindType);
}

int PThread2::process() {
    applyConfig(mConfig);
    return Thread2::process();
}

int32_t PThread2::startThread() {
    if (mConfig.stackSize > 0) AV_LOGI(this, "%s, stack size:%d.", mConfig.name.c_str(), mConfig.stackSize);
    Strong<PThread2> self(this);  // belongs to the thread once it runs
    const int error = platform::startDetachedThread(mConfig.stackSize, threadMain, this);
    if (error == 0) {
        // The thread may have ended already and given this reference back, so the holder only
        // forgets the pointer and doesn't touch the count.
        static_cast<void>(self.detach());
    } else {
        AV_LOGI(this, "%s, open thread error.", mConfig.name.c_str());
    }
    return error;
}

void* PThread2::threadMain(void* self) {
    Strong<PThread2>::adopt(static_cast<PThread2*>(self))->process();
    return nullptr;
}

PThread2Ext::PThread2Ext(Strong<AVBaseProcessor> processor, const Thread2Config& config)
    : PThread2(std::move(processor), config, nullptr) {}

void PThread2Ext::reuse(Strong<AVBaseProcessor> processor, const Thread2Config& config) {
    std::lock_guard lock(mMutex);
    mProcessor.swap(processor);
    mConfig = config;
    mWorkChanged.notify_one();
}

void PThread2Ext::enterIdle() {
    av_set_thread_name(kIdleName);
    std::unique_lock lock(mMutex);
    const int32_t bindType = mConfig.resetBindType;
    lock.unlock();
    if (bindType != 0) setBindType(bindType);
}

void PThread2Ext::quit() {
    std::lock_guard lock(mMutex);
    mQuit = true;
    mWorkChanged.notify_one();
}

int PThread2Ext::process() {
    av_set_thread_name(kIdleName);
    std::unique_lock lock(mMutex);
    for (;;) {
        mWorkChanged.wait(lock, [this] { return mProcessor || mQuit; });
        Strong<AVBaseProcessor> processor = std::move(mProcessor);
        if (!processor) return 0;
        // Copied under the lock, since reuse may store the next config while this work is still
        // returning. The work must run unlocked, because enterIdle takes the same mutex on this
        // thread.
        const Thread2Config config = mConfig;
        lock.unlock();
        applyConfig(config);
        processor->process();
        processor.reset();
        lock.lock();
    }
}

PoolThread::PoolThread(Strong<AVBaseProcessor> processor, const Thread2Config& config,
                       plinthkit::RefPtr<Thread2Env> environment, plinthkit::RefPtr<ThreadPoolInterface> pool)
    : Thread2(std::move(processor), config, std::move(environment)), mPool(std::move(pool)) {}

int32_t PoolThread::startThread() {
    if (!mPool) return -1;
    return mPool->getReusedThread(mRealThread, Strong<AVBaseProcessor>(this), mConfig);
}

void PoolThread::detach() {
    // Moved out first: the thread holds this object as its processor, and the member would close a
    // circle of references.
    const Strong<PThread2Ext> thread = std::move(mRealThread);
    mPool->pushThreadBack(thread, mConfig);
}

}  // namespace com::zq::qxm
