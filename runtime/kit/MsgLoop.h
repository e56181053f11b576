// Loops that run posted tasks on a thread of their own, in the order in which they fall due, and the daemon:
// the process-wide loop for housekeeping.
#pragma once

#include "runtime/kit/Function.h"
#include "runtime/kit/Thread.h"
#include "runtime/kit/Time.h"

namespace com::zq::plinthkit {

// Every operation may be called from any thread. A host may bring a loop of its own.
class ORVANE_EXPORT MsgLoop : public BaseRef, public AnyCall {
public:
    enum MessageTaskType : int {
        kOrdinaryTask = 1,
        kKeptTask = 2,  // survives trimTasks
    };
    enum MessageLoopType : int { kDefaultLoop = 0 };  // all loops are alike

    // The loop runs until doTerminal(), whoever holds it.
    static RefPtr<MsgLoop> spawn(const char* name);
    static RefPtr<MsgLoop> spawn(MessageLoopType, const char* name) { return spawn(name); }

    void postTask(const Function<void()>& task, TimeDelta delay) { postTaskImpl(task, delay, kOrdinaryTask); }
    void postTask(const Function<void()>& task, MessageTaskType type, TimeDelta delay) {
        postTaskImpl(task, delay, type);
    }

    // Tasks due at the same time run in the order of posting. An ended loop drops new tasks.
    virtual void postTaskImpl(Function<void()> task, TimeDelta delay, int type) = 0;
    // Ends the loop once the tasks before it have run: what is due by then still runs, the rest is released.
    virtual void doTerminal() = 0;
    // When more than maxCount tasks wait, removes all but the kept ones.
    virtual void trimTasks(int maxCount) = 0;
    virtual void removeTasks(int type) = 0;
    // AnyCall::call of the loop's thread.
    virtual int threadCall(int type, void* in, void* out) = 0;

    int call(int, void*, void*) override { return 0; }
};

class ORVANE_EXPORT Daemon {
public:
    static Daemon& instance();
    void postTask(const Function<void()>& task, TimeDelta delay) { mLoop->postTask(task, delay); }

private:
    Daemon() : mLoop(MsgLoop::spawn("plinthkit-daemon")) {}

    const RefPtr<MsgLoop> mLoop;
};

}  // namespace com::zq::plinthkit
