// The threads that run the engine's work. Each object runs one AVBaseProcessor once and tells its waiters
// when that has ended.
//
// PThread2 has an operating-system thread of its own. A PoolThread borrows that of a PThread2Ext, which its
// pool keeps for the next borrower.
#pragma once

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>

#include "runtime/engine/Strong.h"
#include "runtime/kit/RefPtr.h"

namespace com::zq::qxm {

// A piece of work for an engine thread.
class AVBaseProcessor : public virtual BaseRef {
public:
    virtual int process() = 0;
};

struct Thread2Config {
    int32_t stackSize = 0;      // bytes; 0 or less: the platform's default
    int32_t priority = -1;      // -1 leaves it alone, 0 to 4 request a level
    int32_t bindType = 0;       // 1 to 3 request a binding to processors
    int32_t resetBindType = 0;  // requested when a pooled thread goes idle
    std::string name;
};

// Called on the thread right before and after the work.
class Thread2Env : public plinthkit::BaseRef {
public:
    virtual void onThreadStart(const Thread2Config& config) = 0;
    virtual void onThreadEnd(const Thread2Config& config) = 0;
};

class Thread2 : public AVBaseProcessor {
public:
    Thread2(Strong<AVBaseProcessor> processor, const Thread2Config& config,
            plinthkit::RefPtr<Thread2Env> environment);

    // 0, or 20 when the thread came from a pool. Any other answer is an error: the work has been dropped and
    // counts as finished. An object starts once, later calls answer -1.
    int32_t start();

    // Blocks until the work has ended; returns at once on the thread that runs it.
    void waitFinished();
    bool isCurrentThread() const { return pthread_equal(mRunningOn, pthread_self()); }

    // Requests that change nothing on this platform.
    virtual int32_t setPriority(int32_t /*level*/) { return 0; }
    virtual int32_t setBindType(int32_t /*type*/) { return -1; }

    int process() override;  // the thread's side of the run

protected:
    virtual int32_t startThread() = 0;
    virtual void detach() {}  // on the thread, after the work

    // Names the calling thread and passes the requests on.
    void applyConfig(const Thread2Config& config);

    std::mutex mMutex;  // guards the members below
    Strong<AVBaseProcessor> mProcessor;
    Thread2Config mConfig;  // changes in PThread2Ext only

private:
    plinthkit::RefPtr<Thread2Env> mEnvironment;
    bool mFinished = false;
    std::condition_variable mFinishedChanged;

    const int32_t mFlags;  // QxGlobalConfig::ThreadFlag bits
    std::atomic<bool> mStarted = false;
    std::atomic<pthread_t> mRunningOn{};
};

class PThread2 : public Thread2 {
public:
    using Thread2::Thread2;

    int process() override;

protected:
    int32_t startThread() override;

private:
    static void* threadMain(void* self);
};

// Runs one processor after the other until it is told to quit. Only pools make these.
class PThread2Ext : public PThread2 {
public:
    static constexpr char kIdleName[] = "qxmp-idle";

    // The processor may be null: the thread then starts idle.
    PThread2Ext(Strong<AVBaseProcessor> processor, const Thread2Config& config);

    void reuse(Strong<AVBaseProcessor> processor, const Thread2Config& config);  // for an idle thread
    void enterIdle();  // on the thread itself, at the end of its work
    void quit();       // work that is pending still runs

    int process() override;

private:
    std::condition_variable mWorkChanged;
    bool mQuit = false;
};

class ThreadPoolInterface : public plinthkit::BaseRef {
public:
    // Stores the thread before it runs the processor. 20: it was idle; else the answer of its start.
    virtual int32_t getReusedThread(Strong<PThread2Ext>& out, Strong<AVBaseProcessor> processor,
                                    const Thread2Config& config) = 0;
    // On the thread itself. -1 for null.
    virtual int32_t pushThreadBack(const Strong<PThread2Ext>& thread, const Thread2Config& config) = 0;
};

class PoolThread final : public Thread2 {
public:
    static constexpr int32_t kReused = 20;

    PoolThread(Strong<AVBaseProcessor> processor, const Thread2Config& config,
               plinthkit::RefPtr<Thread2Env> environment, plinthkit::RefPtr<ThreadPoolInterface> pool);

protected:
    int32_t startThread() override;
    void detach() override;

private:
    const plinthkit::RefPtr<ThreadPoolInterface> mPool;
    Strong<PThread2Ext> mRealThread;  // while it runs this object
};

}  // namespace com::zq::qxm
