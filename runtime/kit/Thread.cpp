#include "runtime/kit/Thread.h"

#include <cstdio>
#include <utility>

#include "platform/thread.h"
#include "runtime/kit/String.h"
#include "runtime/kit/UnExpected.h"

namespace com::zq::plinthkit {

namespace {

constexpr TimeDelta kHangsAfter = TimeDelta::fromSeconds(10);

thread_local Thread* tCurrent = nullptr;

}  // namespace

ThreadAttr::ThreadAttr(int stackSize, const char* threadName, const ThreadFlags& flags)
    : stackSize(stackSize), flags(flags) {
    StringView(threadName ? threadName : "plk").copy(name, sizeof name - 1);
}

Thread::Thread(const RefPtr<Block>& block, const ThreadAttr& attr, const RefPtr<ThreadEnv>& environment)
    : mAttr(attr), mBlock(block), mEnvironment(environment) {}

RefPtr<Thread> Thread::current() { return RefPtr<Thread>(tCurrent); }

bool Thread::isCurrentThread() const { return tCurrent == this; }

uint32_t currentThreadId() { return platform::currentThreadId(); }

int Thread::start() {
    const auto entry = [](void* self) -> void* {
        RefPtr<Thread>::adopt(static_cast<Thread*>(self))->run();
        return nullptr;
    };
    incRef();  // the new thread's own
    const int error = platform::startDetachedThread(mAttr.stackSize, entry, this);
    if (error == 0) return 0;

    std::printf("Failed to create thread. Error code: %d\n", error);
    // The block may hold whoever holds this thread.
    mBlock.reset();
    mEnvironment.reset();
    mFinished.signalAll();
    decRef();
    return -1;
}

void Thread::run() {
    tCurrent = this;
    mThreadId.store(currentThreadId(), std::memory_order_relaxed);
    platform::setCurrentThreadName(mAttr.name);

    auto block = std::move(mBlock);
    auto environment = std::move(mEnvironment);
    if (environment) environment->onStart();
    if (block) block->run();
    block.reset();
    if (environment) environment->onStop();
    environment.reset();

    mFinished.signalAll();
    tCurrent = nullptr;
}

void Thread::join() {
    if (mAttr.flags.isReportHangs()) {
        UnExpected::reportIfTimeout(RefPtr<Thread>(this), kHangsAfter);
    }
    if (!isCurrentThread()) mFinished.wait();
}

bool Thread::tryJoin(TimeDelta limit) { return !mFinished.waitTimeout(limit); }

int Thread::call(int type, void* in, void* out) {
    if (type == kTimedJoin) *static_cast<bool*>(out) = !tryJoin(*static_cast<const TimeDelta*>(in));
    return 0;
}

int ThreadHelper::startThread(RefPtr<Thread>& out, const RefPtr<Block>& block, const ThreadAttr& attr,
                              const RefPtr<ThreadEnv>& environment) {
    if (out) out->join();
    out = RefPtr<Thread>::adopt(::new Thread(block, attr, environment));
    return out->start();
}

void ThreadHelper::runBlk(const RefPtr<Block>& block) {
    RefPtr<Thread> thread;
    startThread(thread, block);
}

}  // namespace com::zq::plinthkit
