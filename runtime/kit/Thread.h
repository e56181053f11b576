// Threads that run a block of work once, and the starting of them.
#pragma once

#include <atomic>
#include <cstdint>

#include "runtime/kit/Function.h"
#include "runtime/kit/RefPtr.h"
#include "runtime/kit/WaitEvent.h"

namespace com::zq::plinthkit {

class ORVANE_EXPORT Block : public virtual BaseRef {
public:
    virtual void run() = 0;
};

class FunBlock final : public Block {
public:
    explicit FunBlock(Function<void()> function) : mFunction(std::move(function)) {}
    void run() override { mFunction(); }

private:
    const Function<void()> mFunction;
};

// Called on the new thread before its block runs and after the block has been released.
class ORVANE_EXPORT ThreadEnv : public BaseRef {
public:
    virtual void onStart() = 0;
    virtual void onStop() = 0;
};

// Untyped requests. One that the receiver doesn't know does nothing and answers 0.
class ORVANE_EXPORT AnyCall {
public:
    virtual int call(int type, void* in, void* out) = 0;

protected:
    ~AnyCall() = default;
};

enum ThreadPriority : int { kDefaultPriority = 0 };

// Priority and JNI attachment are carried as requests and change nothing here.
class ThreadFlags {
public:
    // These change the flags, and return them for chaining.
    ThreadFlags& withPriority(ThreadPriority priority) {
        mBits &= ~kPriorityMask;
        return set(priority & kPriorityMask);
    }
    ThreadFlags& autoJniEnv() { return set(kAutoJniEnv); }
    ThreadFlags& reportHangs() { return set(kReportHangs); }  // a join() checks on the thread later

    bool isReportHangs() const { return mBits & kReportHangs; }

private:
    static constexpr uint64_t kPriorityMask = 0xF, kAutoJniEnv = 0x10, kReportHangs = 0x20;

    ThreadFlags& set(uint64_t bits) {
        mBits |= bits;
        return *this;
    }

    uint64_t mBits = 0;
};

struct ORVANE_EXPORT ThreadAttr {
    ThreadAttr() : ThreadAttr(0, nullptr) {}
    // Stack size 0 is the platform's default. A name keeps 15 bytes, null gives "plk".
    ThreadAttr(int stackSize, const char* name, const ThreadFlags& flags = {});

    int64_t stackSize;
    ThreadFlags flags;
    char name[16] = {};
};

class ORVANE_EXPORT Thread final : public Block, public AnyCall {
public:
    using Priority = ThreadPriority;

    enum CallType : int {
        kTimedJoin = 1,    // waits at most *in (TimeDelta); *out (bool) tells whether the time ran out
        kSetPriority = 2,  // *in (int)
    };

    // The kit thread that runs the caller, or empty.
    static RefPtr<Thread> current();

    bool isCurrentThread() const;
    uint32_t threadId() const { return mThreadId.load(std::memory_order_relaxed); }  // 0 before it runs
    void join();                    // returns at once on the thread itself
    bool tryJoin(TimeDelta limit);  // true when the thread has ended in that time
    void setPriority(Priority priority) { call(kSetPriority, &priority, nullptr); }
    int call(int type, void* in, void* out) override;

private:
    friend class ThreadHelper;

    Thread(const RefPtr<Block>& block, const ThreadAttr& attr, const RefPtr<ThreadEnv>& environment);
    int start();
    void run() override;

    const ThreadAttr mAttr;
    ManualWaitEvent mFinished;  // set when block and environment have been released
    std::atomic<uint32_t> mThreadId = 0;

    // Belong to the new thread as soon as it has started.
    RefPtr<Block> mBlock;
    RefPtr<ThreadEnv> mEnvironment;
};

// The id of the thread that calls.
ORVANE_EXPORT uint32_t currentThreadId();

class ORVANE_EXPORT ThreadHelper {
public:
    // Joins the thread that `out` holds, then starts the new one there. Returns 0, or -1 when the system
    // refuses.
    static int startThread(RefPtr<Thread>& out, const RefPtr<Block>& block, const ThreadAttr& attr = {},
                           const RefPtr<ThreadEnv>& environment = {});

    // Nobody waits for these threads.
    static void runBlk(const RefPtr<Block>& block);
    static void runBlk(const Function<void()>& function) { runBlk(makeRef<FunBlock>(function)); }
};

}  // namespace com::zq::plinthkit
