#include "platform/record_queue.h"

#include <utility>

#include "platform/thread.h"

namespace platform {

RecordQueue::RecordQueue(const std::string& threadName, Deliver deliver, Log log)
    : mDeliver(std::move(deliver)), mLog(std::move(log)), mThread([this, threadName] {
          setCurrentThreadName(threadName);
          run();
      }) {}

RecordQueue::~RecordQueue() {
    flush();
    {
        std::lock_guard lock(mMutex);
        mIsCancelled = true;
    }
    mChanged.notify_all();
    mThread.join();
}

void RecordQueue::push(std::string record) {
    {
        std::lock_guard lock(mMutex);
        for (mBytes += record.size(); mBytes > kMostBytes && !mRecords.empty(); mRecords.pop_front()) {
            mBytes -= mRecords.front().size();
            mHasDropped = true;
        }
        mRecords.push_back(std::move(record));
    }
    mChanged.notify_all();
}

void RecordQueue::flush() {
    std::unique_lock lock(mMutex);
    mChanged.wait_for(lock, kLongestWait, [this] { return mRecords.empty() && !mIsDelivering; });
}

void RecordQueue::run() {
    bool wasInTrouble = false;
    std::unique_lock lock(mMutex);
    while (true) {
        mChanged.wait(lock, [this] { return mIsCancelled || !mRecords.empty(); });
        if (mIsCancelled) return;
        const Records records = std::exchange(mRecords, {});
        const bool hasDropped = std::exchange(mHasDropped, false);
        mBytes = 0;
        mIsDelivering = true;
        lock.unlock();

        std::string trouble = mDeliver(records, mIsCancelled);
        if (trouble.empty() && hasDropped) trouble = "they come faster than they leave";
        if (!trouble.empty() && !wasInTrouble && mLog) mLog("events are lost: " + trouble);
        wasInTrouble = !trouble.empty();

        lock.lock();
        mIsDelivering = false;
        mChanged.notify_all();
    }
}

}  // namespace platform
