// A player's message loop: one thread that hands queued messages to the player one at a time.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "runtime/engine/AVList.h"
#include "runtime/engine/AVMessage.h"
#include "runtime/engine/AVSlicePool.h"
#include "runtime/engine/AVThread2Factory.h"

namespace com::zq::qxm {

class AVDispatcher : public virtual BaseRef {
public:
    virtual void dispatchMessage(AVMessage* message) = 0;
};

// Opened once; close() must come before the last reference is dropped. Any thread may post and send.
class AVLooper final : public AVBaseProcessor {
public:
    enum PostFlag : int32_t {
        kUrgent = 1,  // ahead of everything queued
        kExit = 2,    // for the quit message: removeAllMessage() leaves one behind then
    };

    explicit AVLooper(bool directSend);
    ~AVLooper() override;

    // Set before open(). The owner is the node that the thread belongs to.
    void setOwner(AVSource* owner) { mOwner = owner; }
    void setMessageNameFunction(const char* (*function)(int32_t what)) { mMessageName = function; }
    const char* messageName(int32_t what) const;

    // Starts the thread, which holds the dispatcher until it ends, so that the dispatcher is usually
    // destroyed there. A dispatcher that opens its loop while it is constructed must hold a count of its own
    // meanwhile. 0, or the error of the start; the dispatcher is then only let go, never deleted.
    int32_t open(AVDispatcher* dispatcher, const char* name);

    // Ends the loop: what is queued is dropped, waiting senders return, later messages are refused. Only a
    // message that the loop has already taken is still handled; `wait` waits for that and for the thread's
    // end, except on that thread itself.
    void close(bool wait);

    // 0 when queued. A refused message keeps its payload.
    int32_t postMessage(AVMessage* message, int32_t flags);

    // Queues the message ahead of all others and waits until it has been handled: 0. One sender has its turn
    // after the other. -1 when the message was refused or dropped, or the time ran out, in which case it may
    // still be handled later. Only some codes keep to the time-out, unless it is forced; 0 waits without
    // limit.
    int32_t sendMessage_l(AVMessage* message, int32_t timeoutMs, bool forceTimeout);

    // Dispatches at once, on the calling thread. The message and its payload stay the caller's.
    void notifyDirect(AVMessage* message);

    void removeAllMessage();

    int32_t setThreadPriority(int32_t packed) { return mThread.setPriority(mOwner, packed); }
    int32_t setThreadBindType(int32_t packed) { return mThread.setBindType(mOwner, packed); }
    bool isLoopThread() const { return mThread.isCurrentThread(); }
    void setStopMarker(int32_t step);
    int32_t stopMarker() const { return mStopMarker; }

    int process() override;

private:
    static constexpr size_t kRecordsPerSlice = 10;

    // The serial given to the message, or -1 when it was refused.
    int32_t deliverMessage(AVMessage* message, bool async, int32_t flags);
    bool enqueue(AVMessage* record, bool urgent);
    void stopAccepting();
    void dropQueued();
    void finish(AVMessage* record, int32_t result);
    Strong<AVDispatcher> takeDispatcherHold();

    AVSource* mOwner = nullptr;
    const char* (*mMessageName)(int32_t what) = nullptr;
    ThreadHandle mThread;
    std::atomic<int32_t> mStopMarker{0};

    utils::AVSliceCache<AVMessage> mRecords{kRecordsPerSlice};
    std::atomic<uint32_t> mNextSerial{0};
    std::atomic<bool> mExitPosted = false;

    // Its lock also guards mRunning: nothing is queued after the loop has ended.
    utils::AVList<AVMessage*> mQueue;
    std::atomic<bool> mRunning = false;

    std::mutex mSendMutex;  // guards the sender's members; taken before the queue's lock
    std::condition_variable mSendChanged;
    bool mSending = false;        // a sender has its turn
    int32_t mAwaitedSerial = -1;  // -1 as soon as the message is finished
    int32_t mSendResult = 0;

    // Held shared while a message is dispatched directly, which may nest.
    plinthkit::SharedMutex mDispatcherMutex;
    AVDispatcher* mDispatcher = nullptr;
    Strong<AVDispatcher> mDispatcherHold;  // until the thread takes it
};

}  // namespace com::zq::qxm
