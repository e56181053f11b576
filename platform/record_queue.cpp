#include "platform/record_queue.h"

#include <algorithm>
#include <iterator>
#include <system_error>
#include <utility>

#include "platform/thread.h"

namespace platform {

RecordQueue::RecordQueue(const std::string& threadName, Deliver deliver, Log log, IsPreface isPreface)
    : mDeliver(std::move(deliver)), mLog(std::move(log)), mIsPreface(isPreface) {
    try {
        mThread = std::thread([this, threadName] {
            setCurrentThreadName(threadName);
            run();
        });
    } catch (const std::system_error&) {
        if (mLog) mLog("events are lost: no thread");
    }
}

RecordQueue::~RecordQueue() {
    if (!mThread.joinable()) return;
    flush();
    {
        std::lock_guard lock(mMutex);
        mIsCancelled = true;
    }
    mChanged.notify_all();
    mThread.join();
}

void RecordQueue::push(std::string record) {
    if (!mThread.joinable()) return;
    {
        std::lock_guard lock(mMutex);
        mBytes += record.size();
        makeRoom();
        mRecords.push_back(std::move(record));
    }
    mChanged.notify_all();
}

void RecordQueue::flush() {
    std::unique_lock lock(mMutex);
    const auto isDone = [this] { return !hasWork() && mEndedAttempts == mBegunAttempts; };
    if (isDone()) return;
    mIsUrgent = true;
    mChanged.notify_all();
    const uint64_t next = mBegunAttempts + 1;  // one that runs already lacks what came after it began
    mChanged.wait_for(lock, kLongestWait, [&] { return isDone() || mEndedAttempts >= next; });
}

void RecordQueue::makeRoom() {
    while (mBytes > kMostBytes && !mRecords.empty()) {
        auto oldest = std::ranges::find_if_not(mRecords, mIsPreface);
        if (oldest == mRecords.end()) oldest = mRecords.begin();
        mBytes -= oldest->size();
        mRecords.erase(oldest);
        mHasDropped = true;
    }
}

bool RecordQueue::hasWork() const { return !std::ranges::all_of(mRecords, mIsPreface); }

void RecordQueue::run() {
    enum Trouble { kNone, kDelay, kLoss } logged = kNone;
    const auto log = [&](Trouble trouble, const std::string& reason) {
        if (trouble > logged && mLog)
            mLog((trouble == kLoss ? "events are lost: " : "events have to wait: ") + reason);
        logged = trouble == kNone ? kNone : std::max(trouble, logged);
    };
    std::chrono::milliseconds pause{0};
    std::string reason;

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
        reason = mDeliver(records, mIsCancelled);
        lock.lock();

        const bool isDelayed = !std::ranges::all_of(records, mIsPreface);
        for (const std::string& record : records) mBytes += record.size();
        mRecords.insert(mRecords.begin(), std::make_move_iterator(records.begin()),
                        std::make_move_iterator(records.end()));
        makeRoom();
        pause = reason.empty() ? pause.zero() : std::clamp(pause * 2, kFirstPause, kLongestPause);
        lock.unlock();
        if (hasDropped && reason.empty()) reason = "they come faster than they leave";
        log(reason.empty() ? kNone : hasDropped || !isDelayed ? kLoss : kDelay, reason);
        lock.lock();

        ++mEndedAttempts;
        mChanged.notify_all();
    }
    if (!hasWork()) return;
    lock.unlock();
    log(kLoss, reason);
}

}  // namespace platform
