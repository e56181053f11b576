/*
 * Moves messages from the threads that post or send them to one loop thread. deliverMessage()
 * copies the caller's message into a recycled record and queues it, process() pops the records and
 * hands them to the dispatcher, and finish() answers a waiting sender and gives the record back.
 * Dropped records pass through finish() too, with -1, so that their senders don't wait on. The
 * queue's lock decides whether a message is still accepted; the send lock guards a sender's turn
 * and its answer.
 */
#include "runtime/engine/AVLooper.h"

#include <algorithm>
#include <cassert>
#include <chrono>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "av_looper";
constexpr size_t kQueueNodes = 100;
constexpr size_t kMaxRecords = 100;
constexpr size_t kReservedRecords = 20;

// Whether the operation that the code names keeps to its sender's time-out.
bool keepsTimeout(int32_t code) {
    // A sender of code 17 gives up after its time-out; one of code 3 waits to the end unless the
    // time-out is forced.
    constexpr int32_t kAwaitedToTheEnd[] = {0, 3, 8, 9, 11, 16};
    return std::ranges::count(kAwaitedToTheEnd, code) == 0;
}

}  // namespace

AVLooper::AVLooper(bool directSend) {
    const bool enableSlicePool =
        getGlobalIntValue(QxGlobalConfig::kEnableSlicePool, 0) & QxGlobalConfig::kPoolMessages;
    const int32_t poolSize = getGlobalIntValue(QxGlobalConfig::kMessageSlicePoolSize, 0);
    if (enableSlicePool) {
        // The pool is a singleton shared with other loops, so the size set here holds for them as
        // well.
        auto& pool = plinthkit::Singleton<utils::AVSlicePool<AVMessage>>::GetInstance();
        pool.setPoolSize(std::max(poolSize, 0));
        mRecords.setPool(plinthkit::RefPtr(&pool));
    }
    AV_LOGI(this, "enableSlicePool:%d, poolSize:%d, directSend:%d", enableSlicePool, poolSize, directSend);
}

AVLooper::~AVLooper() {
    assert(!mRunning);  // it was closed, or never opened
    AVTraceScope trace(AVTraceScope::kExit, AVTraceScope::kLifetime, 0, this, kLogFile,
                       "virtual com::zq::qxm::AVLooper::~AVLooper", __LINE__, nullptr);
}

const char* AVLooper::messageName(int32_t what) const {
    return mMessageName ? mMessageName(what) : "not set msg handler";
}

int32_t AVLooper::open(AVDispatcher* dispatcher, const char* name) {
    AV_TRACE("state:%d", mRunning.load());
    mRecords.setMax(kMaxRecords);
    mRecords.reserve(kReservedRecords);
    {
        std::lock_guard lock(mDispatcherMutex);
        mDispatcher = dispatcher;
        mDispatcherHold = Strong<AVDispatcher>(dispatcher);
    }
    mQueue.init(kQueueNodes, 0);
    mQueue.start();
    // Set before the thread starts, as process() ends at the first message that it pops while this
    // is false.
    mRunning = true;

    incRef();  // an owner may not have counted the loop yet
    const int32_t result = mThread.create(mOwner, Strong<AVBaseProcessor>(this), name ? name : "Looper");
    decRef(false);
    if (result != 0) {
        // Messages may have been queued since mRunning was set, and no thread will handle them:
        // their senders need the -1.
        stopAccepting();
        dropQueued();
        // The dispatcher may still be under construction, with no count but this one.
        if (AVDispatcher* released = takeDispatcherHold().detach()) released->decRef(false);
    }
    return result;
}

void AVLooper::close(bool wait) {
    AV_TRACE("state:%d", mRunning.load());
    stopAccepting();
    mQueue.stopAll();
    {
        std::lock_guard lock(mDispatcherMutex);
        mDispatcher = nullptr;
    }
    const Strong<AVDispatcher> released = takeDispatcherHold();  // last: it may own this loop
    dropQueued();
    mRecords.clear();
    if (wait) mThread.waitFinished();
}

Strong<AVDispatcher> AVLooper::takeDispatcherHold() {
    // Whoever comes first gets the hold, and later callers an empty one: when close() beats
    // process() to it, no message is dispatched by the loop.
    std::lock_guard lock(mDispatcherMutex);
    return std::move(mDispatcherHold);
}

void AVLooper::stopAccepting() {
    std::lock_guard lock(mQueue);
    mRunning = false;
}

void AVLooper::dropQueued() {
    mQueue.clear([this](AVMessage* record) { finish(record, -1); });
}

int32_t AVLooper::postMessage(AVMessage* message, int32_t flags) {
    // Set before queueing: removeAllMessage() on another thread may drop the quit message at once
    // and must then know to post a new one.
    if (flags & kExit) mExitPosted = true;
    return deliverMessage(message, true, flags) < 0 ? -1 : 0;
}

int32_t AVLooper::deliverMessage(AVMessage* message, bool async, int32_t flags) {
    AVMessage* record = mRecords.take(utils::kNoWait);
    if (!record) record = new AVMessage;
    *record = *message;
    record->async = async;
    // Never negative, which would read as a refusal.
    const auto serial = static_cast<int32_t>(mNextSerial++ & INT32_MAX);
    record->serial = serial;
    if (!enqueue(record, !async || flags & kUrgent)) {
        // The payload has one owner: a refused record gives it up to the caller's message, a
        // queued one takes it from there.
        record->payload = nullptr;
        mRecords.give(record, true);
        AV_LOGI(this, "drop message %s.what:%d,code:%d,parameter:%d", messageName(message->what),
                message->what, message->code, message->parameter);
        return -1;
    }
    message->payload = nullptr;
    // Taken from the local copy: a queued record belongs to the loop, which may have finished and
    // recycled it by now.
    return serial;
}

bool AVLooper::enqueue(AVMessage* record, bool urgent) {
    std::lock_guard lock(mQueue);
    // Checked under the lock that stopAccepting() takes, so no record slips in once that has
    // returned and the queue is emptied.
    if (!mRunning) return false;
    urgent ? mQueue.pushFront(record) : mQueue.pushBack(record);
    mQueue.signalWaiting();
    return true;
}

// Must not run on the loop thread, which would then wait for a message that it has to handle
// itself.
int32_t AVLooper::sendMessage_l(AVMessage* message, int32_t timeoutMs, bool forceTimeout) {
    const bool isTimed = timeoutMs > 0 && (forceTimeout || keepsTimeout(message->code));
    // One deadline covers both waits: of 20 ms, 15 spent waiting for the turn leave 5 for the
    // handling.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeoutMs);
    std::unique_lock lock(mSendMutex);
    const auto waitFor = [&](auto condition) {
        if (!isTimed) mSendChanged.wait(lock, condition);
        return !isTimed || mSendChanged.wait_until(lock, deadline, condition);
    };

    bool inTime = waitFor([this] { return !mSending; });
    int32_t result = -1;
    if (inTime) {
        mSending = true;
        // The loop can't finish the message before this thread waits: that takes the send lock.
        mAwaitedSerial = deliverMessage(message, false, 0);
        if (mAwaitedSerial != -1) {
            inTime = waitFor([this] { return mAwaitedSerial == -1; });
            if (inTime) result = mSendResult;
            mAwaitedSerial = -1;
        }
        mSending = false;
        // Senders waiting for their turn and the one waiting for its answer share this condition,
        // so waking a single thread could pick the wrong one.
        mSendChanged.notify_all();
    }
    lock.unlock();
    if (!inTime) AV_LOGW(this, "message is time out: %d", message->code);
    return result;
}

void AVLooper::notifyDirect(AVMessage* message) {
    // close() takes this lock exclusively to clear mDispatcher, so it waits for direct dispatches
    // under way, and later ones find null.
    mDispatcherMutex.lockShared();
    if (mDispatcher) mDispatcher->dispatchMessage(message);
    mDispatcherMutex.unlockShared();
}

void AVLooper::removeAllMessage() {
    AV_LOGI(this, "start clear message");
    dropQueued();
    const bool exitPosted = mExitPosted;
    AV_LOGI(this, "end clear message, exit:%d", exitPosted);
    if (!exitPosted) return;
    AVMessage quit;
    quit.what = AVMessage::kQuit;
    quit.to = AVMessage::kEveryNode;
    deliverMessage(&quit, true, 0);
}

void AVLooper::setStopMarker(int32_t step) {
    if (mRunning) mStopMarker = step;
}

int AVLooper::process() {
    AV_LOGI(this, "start");
    const Strong<AVDispatcher> dispatcher = takeDispatcherHold();
    while (dispatcher) {
        AVMessage* message = mQueue.popTimed(0);
        if (!message) break;
        // A quit message ends the loop without being dispatched, and so does a message popped
        // after close() has begun.
        if (message->what == AVMessage::kQuit || !mRunning) {
            finish(message, -1);
            break;
        }
        dispatcher->dispatchMessage(message);
        finish(message, 0);
    }
    stopAccepting();
    dropQueued();
    AV_LOGI(this, "end");
    return 0;
}

void AVLooper::finish(AVMessage* record, int32_t result) {
    if (!record->async) {
        std::lock_guard lock(mSendMutex);
        // A sender that gave up has left -1 here, or the next sender its own serial, so a late end
        // answers nobody.
        if (record->serial == mAwaitedSerial) {
            mAwaitedSerial = -1;
            mSendResult = result;
            mSendChanged.notify_all();
        }
    }
    record->releaseObject();
    mRecords.give(record, true);
}

}  // namespace com::zq::qxm
