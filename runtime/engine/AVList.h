// The blocking queue between the engine's threads.
#pragma once

#include <cassert>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <cstdlib>
#include <list>
#include <mutex>
#include <utility>

#include "platform/lock_check.h"
#include "runtime/engine/AVConfig.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::utils {

// Time-outs in milliseconds: 0 waits without limit, and this value doesn't wait at all.
constexpr int kNoWait = 0x7FFF;

// How a list ends an item that it still holds; other item types bring an overload of their own.
inline void disposeItem(char* text) { std::free(text); }

// Holds pointers and owns their objects: a push that succeeds sets the caller's pointer to null.
//
// Before start() and after stop() readers don't wait, while items can still be pushed and popped. The
// operations marked "locked" expect the caller to hold the list's lock; std::lock_guard works on the list
// itself.
template <class T>
class AVList {
public:
    using Position = typename std::list<T>::iterator;

    AVList() {
        static const auto& function =
            *new std::string(std::string("com::zq::qxm::utils::AVList<") + loggedTypeName<T>() + ">::AVList");
        AVLogger::GetInstance().log("av_list", __LINE__, function.c_str(), 2, this, "mEnableAVListStop2:%d",
                                    mEnableAVListStop2);
    }
    ~AVList() { clear(); }
    AVList(const AVList&) = delete;
    AVList& operator=(const AVList&) = delete;

    // The number of nodes to allocate in advance and the limit of pushFrontLimited. Any mode allows several
    // readers.
    int init(int count, int /*mode*/) {
        setMaxCount(count);
        return 0;
    }
    void setMaxCount(int count) {
        {
            std::lock_guard lock(mMutex);
            mMaxCount = count;
        }
        preallocate(count);
    }
    void preallocate(int count) {  // does nothing while the list holds items
        std::lock_guard lock(mMutex);
        if (mItems.empty() && count > static_cast<int>(mSpareNodes.size())) mSpareNodes.resize(count);
    }
    // Above 0 the list reads as empty until it holds more items than that.
    void setThreshold(int threshold) {
        std::lock_guard lock(mMutex);
        mThreshold = threshold;
    }

    void start() {
        std::lock_guard lock(mMutex);
        mStopped = false;
    }
    // Wakes one waiting reader, or all of them when the engine is configured so.
    void stop() {
        std::lock_guard lock(mMutex);
        mStopped = true;
        mEnableAVListStop2 ? mCondition.notify_all() : mCondition.notify_one();
    }
    void stopAll() {
        std::lock_guard lock(mMutex);
        mStopped = true;
        mCondition.notify_all();
    }

    void lock() { mMutex.lock(); }
    void unlock() { mMutex.unlock(); }

    // Answer null when nothing came in time, the list was stopped or signalReader() ended the wait.
    T popTimed(int timeoutMs) {
        std::unique_lock lock(mMutex);
        return waitForItems(lock, timeoutMs) ? popFront() : nullptr;
    }
    T popBackTimed(int timeoutMs) {
        std::unique_lock lock(mMutex);
        return waitForItems(lock, timeoutMs) ? popBack() : nullptr;
    }
    T popBackLocked(int timeoutMs) {  // locked
        std::unique_lock lock(mMutex, std::adopt_lock);
        T item = waitForItems(lock, timeoutMs) ? popBack() : nullptr;
        lock.release();
        return item;
    }
    T waitAndPopLocked(int timeoutMs) { return popBackLocked(timeoutMs); }  // locked

    // All answer 0, or -1 when the item is null and nothing changes.
    int pushBackAndSignal(T& item) {
        std::lock_guard lock(mMutex);
        const int result = pushBack(item);
        if (result == 0) signalWaiting();
        return result;
    }
    int pushFrontAndSignal(T& item) {
        std::lock_guard lock(mMutex);
        const int result = pushFront(item);
        if (result == 0) signalWaiting();
        return result;
    }
    // A list above its limit answers -1 too, and ends the item when asked to.
    int pushFrontLimitedAndSignal(T& item, bool destroyWhenFull) {
        int result = 0;
        {
            std::lock_guard lock(mMutex);
            result = pushFrontLimited(item, false);
            signalWaiting();
        }
        if (result != 0 && item && destroyWhenFull) disposeItem(std::exchange(item, nullptr));
        return result;
    }
    int pushFrontLimited(T& item, bool destroyWhenFull) {  // locked
        if (!item) return -1;
        if (mMaxCount == -1 || count() <= mMaxCount) return pushFront(item);
        if (destroyWhenFull) disposeItem(std::exchange(item, nullptr));
        return -1;
    }

    int pushBack(T& item) { return insert(mItems.end(), item); }     // locked
    int pushFront(T& item) { return insert(mItems.begin(), item); }  // locked
    int insertAfter(Position position, T& item) {                    // locked
        return position == mItems.end() ? -1 : insert(std::next(position), item);
    }
    T popFront() { return mItems.empty() ? nullptr : take(mItems.begin()); }          // locked
    T popBack() { return mItems.empty() ? nullptr : take(std::prev(mItems.end())); }  // locked
    T front() { return mItems.empty() ? nullptr : mItems.front(); }                   // locked
    Position begin() { return mItems.begin(); }                                       // locked
    Position end() { return mItems.end(); }                                           // locked

    // Whether a reader would find nothing.
    bool isEmpty() const { return count() == 0 || (mThreshold > 0 && count() <= mThreshold); }  // locked
    int64_t count() const {                                                                     // locked
        assert(platform::isHeld(mMutex));
        return static_cast<int64_t>(mItems.size());
    }

    // Wakes a reader even when nothing has come.
    void signalReader(bool takeLock) {
        std::unique_lock lock(mMutex, std::defer_lock);
        if (takeLock) lock.lock();
        if (mWaiters > 0) mForceWake = true;
        mCondition.notify_one();
    }
    bool signalWaiting() {  // locked; whether a reader waits for the next item
        if (mWaiters == 0) return false;
        mCondition.notify_one();
        return true;
    }

    // Ends every item, or hands it to the function. They are unlinked first: both may lead back to this list.
    void clear() {
        clear([](T item) { disposeItem(item); });
    }
    template <class Function>
    void clear(Function end) {
        std::list<T> removed;
        {
            std::lock_guard lock(mMutex);
            removed.swap(mItems);
        }
        for (T item : removed) end(item);
        std::lock_guard lock(mMutex);
        mSpareNodes.splice(mSpareNodes.begin(), removed);
    }
    void flush() { clear(); }

private:
    bool waitForItems(std::unique_lock<std::mutex>& lock, int timeoutMs) {
        if (!isEmpty()) return true;
        if (timeoutMs == kNoWait || mStopped) return false;
        const auto ready = [this] { return !isEmpty() || mStopped || mForceWake; };
        ++mWaiters;
        if (timeoutMs > 0) {
            mCondition.wait_for(lock, std::chrono::milliseconds(timeoutMs), ready);
        } else {
            mCondition.wait(lock, ready);
        }
        --mWaiters;
        mForceWake = false;
        return !isEmpty();
    }

    // Nodes are kept, so that a list in steady use allocates nothing.
    int insert(Position next, T& item) {
        assert(platform::isHeld(mMutex));
        if (!item) return -1;
        if (mSpareNodes.empty()) mSpareNodes.emplace_back();
        mSpareNodes.front() = std::exchange(item, nullptr);
        mItems.splice(next, mSpareNodes, mSpareNodes.begin());
        return 0;
    }
    T take(Position position) {
        assert(platform::isHeld(mMutex));
        T item = *position;
        mSpareNodes.splice(mSpareNodes.begin(), mItems, position);
        return item;
    }

    static constexpr int32_t kStopWakesAll = 4;
    const bool mEnableAVListStop2 = AVConfig::getGlobalInt(option::kListStopWakesAll, 0) == kStopWakesAll;

    std::mutex mMutex;  // guards all below
    std::condition_variable mCondition;
    std::list<T> mItems;
    std::list<T> mSpareNodes;
    int mMaxCount = -1;
    int mThreshold = 0;
    int mWaiters = 0;
    bool mStopped = true;
    bool mForceWake = false;
};

}  // namespace com::zq::qxm::utils
