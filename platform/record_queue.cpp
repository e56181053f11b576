#include "platform/record_queue.h"

#include <pthread.h>

#include <algorithm>
#include <condition_variable>
#include <iterator>
#include <mutex>
#include <new>
#include <set>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/thread.h"

namespace platform {

// Belongs to the queue and its thread.
class RecordQueue::Work : public std::enable_shared_from_this<Work> {
public:
    Work(const std::string& threadName, Deliver deliver, Log log, IsPreface isPreface)
        : mThreadName(threadName),
          mDeliver(std::move(deliver)),
          mLog(std::move(log)),
          mIsPreface(isPreface) {}
    // Without the thread and the records.
    Work(const Work& other) : Work(other.mThreadName, other.mDeliver, other.mLog, other.mIsPreface) {}

    bool startThread();  // any thread, as often as it likes
    void push(std::string record);
    void flush(std::chrono::milliseconds longest);
    void end(End whileDelivering);

private:
    enum Trouble { kNone, kDelay, kLoss };

    void run();
    void makeRoom();
    bool hasWork() const;
    bool isDelivering() const { return mEndedAttempts != mBegunAttempts; }
    void tell(std::unique_lock<std::mutex>& lock, Trouble trouble);

    const std::string mThreadName;
    const Deliver mDeliver;
    const Log mLog;
    const IsPreface mIsPreface;
    std::mutex mStart;  // held to start the thread
    std::atomic<bool> mHasThread = false;
    std::atomic<bool> mIsCancelled = false;

    std::mutex mMutex;                      // guards the members below
    std::condition_variable mChanged;       // for the thread
    std::condition_variable mAttemptEnded;  // for those that wait, whom no new record wakes
    Records mRecords;
    size_t mBytes = 0;
    bool mHasDropped = false;
    bool mIsUrgent = false;  // a flush waits
    uint64_t mBegunAttempts = 0;
    uint64_t mEndedAttempts = 0;
    std::chrono::milliseconds mVainWait{0};  // for the attempt that runs
    Trouble mTold = kNone;
    std::string mReason;  // of the last attempt's trouble
};

// A forked child has none of the threads, and one of them may have held a lock. So its queues begin anew,
// without the records, which the parent delivers.
struct RecordQueue::Process {
    Process() {
        pthread_atfork([] { get().mutex.lock(); }, [] { get().mutex.unlock(); },
                       [] {
                           for (RecordQueue* queue : get().queues)
                               new (&queue->mWork) std::shared_ptr(std::make_shared<Work>(*queue->mWork));
                           get().mutex.unlock();
                       });
    }
    static Process& get() {
        static auto& process = *new Process;  // queues may end while the process exits
        return process;
    }

    std::mutex mutex;  // guards queues
    std::set<RecordQueue*> queues;
};

RecordQueue::RecordQueue(const std::string& threadName, Deliver deliver, Log log, IsPreface isPreface,
                         End whileDelivering)
    : mEndWhileDelivering(whileDelivering),
      mWork(std::make_shared<Work>(threadName, std::move(deliver), log, isPreface)) {
    {
        std::lock_guard lock(Process::get().mutex);
        Process::get().queues.insert(this);
    }
    if (!hasThread() && log) log("no thread delivers the events yet");
}

RecordQueue::~RecordQueue() {
    {
        std::lock_guard lock(Process::get().mutex);
        Process::get().queues.erase(this);
    }
    mWork->flush(kLongestWait);
    mWork->end(mEndWhileDelivering);
}

bool RecordQueue::hasThread() { return mWork->startThread(); }

void RecordQueue::push(std::string record) {
    mWork->startThread();
    mWork->push(std::move(record));
}

void RecordQueue::flush(std::chrono::milliseconds longest) { mWork->flush(longest); }

bool RecordQueue::Work::startThread() {
    const std::unique_lock lock(mStart, std::try_to_lock);
    if (!lock || mHasThread) return mHasThread;
    try {
        // Detached: it may be in the host's log callback, which may wait for whoever ends the queue.
        std::thread([work = shared_from_this()] {
            leaveSignalsToHost();
            setCurrentThreadName(work->mThreadName);
            work->run();
        }).detach();
        mHasThread = true;
    } catch (const std::system_error&) {
    }
    return mHasThread;
}

void RecordQueue::Work::push(std::string record) {
    {
        std::lock_guard lock(mMutex);
        mBytes += record.size();
        makeRoom();
        mRecords.push_back(std::move(record));
    }
    mChanged.notify_one();
}

void RecordQueue::Work::flush(std::chrono::milliseconds longest) {
    std::unique_lock lock(mMutex);
    const auto isDone = [this] { return !hasWork() && !isDelivering(); };
    if (isDone() || !startThread()) return;
    mIsUrgent = true;
    mChanged.notify_one();
    const uint64_t next = mBegunAttempts + 1;  // one that runs already lacks what came after it began
    const auto hasTried = [&] { return isDone() || mEndedAttempts >= next; };
    if (!mAttemptEnded.wait_for(lock, SharedWait::limit(longest) - mVainWait, hasTried))
        mVainWait = std::max(mVainWait, longest);
}

void RecordQueue::Work::end(End whileDelivering) {
    if (!mHasThread) return;
    std::unique_lock lock(mMutex);
    mIsCancelled = true;
    mChanged.notify_one();
    if (whileDelivering == End::kAwaited) mAttemptEnded.wait(lock, [this] { return !isDelivering(); });
    if (hasWork() && !isDelivering()) tell(lock, kLoss);
}

// With the lock released, and nobody waits for it.
void RecordQueue::Work::tell(std::unique_lock<std::mutex>& lock, Trouble trouble) {
    const bool isNews = trouble > mTold;
    mTold = trouble == kNone ? kNone : std::max(trouble, mTold);
    if (!isNews || !mLog) return;
    const std::string line = (trouble == kLoss ? "events are lost: " : "events have to wait: ") + mReason;
    lock.unlock();
    mLog(line);
    lock.lock();
}

void RecordQueue::Work::makeRoom() {
    while (mBytes > kMostBytes && !mRecords.empty()) {
        auto oldest = std::ranges::find_if_not(mRecords, mIsPreface);
        if (oldest == mRecords.end()) oldest = mRecords.begin();
        mBytes -= oldest->size();
        mRecords.erase(oldest);
        mHasDropped = true;
    }
}

bool RecordQueue::Work::hasWork() const { return !std::ranges::all_of(mRecords, mIsPreface); }

void RecordQueue::Work::run() {
    std::chrono::milliseconds pause{0};
    std::unique_lock lock(mMutex);
    while (true) {
        mChanged.wait_for(lock, pause, [this] { return mIsCancelled || mIsUrgent; });
        mChanged.wait(lock, [this] { return mIsCancelled || hasWork(); });
        if (mIsCancelled) break;
        Records records = std::exchange(mRecords, {});
        mBytes = 0;
        mIsUrgent = false;
        const bool hasDropped = std::exchange(mHasDropped, false);
        ++mBegunAttempts;
        lock.unlock();
        std::string reason = mDeliver(records, mIsCancelled);
        lock.lock();

        const bool isDelayed = !std::ranges::all_of(records, mIsPreface);
        for (const std::string& record : records) mBytes += record.size();
        mRecords.insert(mRecords.begin(), std::make_move_iterator(records.begin()),
                        std::make_move_iterator(records.end()));
        makeRoom();
        pause = reason.empty() ? pause.zero() : std::clamp(pause * 2, kFirstPause, kLongestPause);
        ++mEndedAttempts;
        mVainWait = mVainWait.zero();
        mAttemptEnded.notify_all();

        if (hasDropped && reason.empty()) reason = "they come faster than they leave";
        mReason = reason;
        tell(lock, reason.empty() ? kNone : hasDropped || !isDelayed ? kLoss : kDelay);
    }
    if (hasWork()) tell(lock, kLoss);
}

}  // namespace platform
