// Recycling of records that the engine uses up at a high rate, in two levels: every consumer keeps a cache of
// single records, and whole slices of what it leaves behind go to a process-wide pool for the next consumer.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "runtime/engine/AVList.h"
#include "runtime/engine/QxGlobalConfig.h"
#include "runtime/kit/MsgLoop.h"
#include "runtime/kit/Time.h"

namespace com::zq::qxm::utils {

template <class T>
struct AVSlice {
    AVSlice() = default;
    AVSlice(const AVSlice&) = delete;
    AVSlice& operator=(const AVSlice&) = delete;
    ~AVSlice() {
        for (T* record : records) disposeItem(record);
    }

    std::vector<T*> records;
    plinthkit::TimePoint<plinthkit::Clock::Steady> returnedAt;
};

// Keeps nothing until it gets a size. Slices that nobody has taken for the configured interval are freed; the
// daemon checks for them, and holds the pool, until the process ends.
template <class T>
class AVSlicePool : public plinthkit::BaseRef {
public:
    using Slice = std::unique_ptr<AVSlice<T>>;

    AVSlicePool() {
        static const auto& function = *new std::string(std::string("com::zq::qxm::utils::AVSlicePool<") +
                                                       loggedTypeName<T>() + ">::AVSlicePool");
        const int32_t intervalMs = QxGlobalConfig::instance().expireIntervalMs();
        mInterval = plinthkit::TimeDelta::fromMilliseconds(intervalMs);
        AVLogger::GetInstance().log(kLogFile, __LINE__, function.c_str(), 2, this, "checkIntervalMs: %d",
                                    intervalMs);
        scheduleCheck();
    }

    void setPoolSize(uint64_t size) {
        std::deque<Slice> removed;
        size_t before = 0;
        {
            std::lock_guard lock(mMutex);
            mMax = size;
            before = mSlices.size();
            while (mSlices.size() > size) moveOldest(removed);
        }
        AV_LOGI(this, "setPoolSize, current size:%d, pool size:%zu", static_cast<int>(before),
                static_cast<size_t>(size));
        for (const Slice& slice : removed) AV_LOGI(this, "shrink slice:%p", static_cast<void*>(slice.get()));
    }

    // The slice that was given last; false when there is none.
    bool getSlice(Slice* out) {
        size_t left = 0;
        {
            std::lock_guard lock(mMutex);
            if (mSlices.empty()) return false;
            *out = std::move(mSlices.back());
            mSlices.pop_back();
            left = mSlices.size();
        }
        AV_LOGI(this, "getSlice:%p, current size:%zu", static_cast<void*>(out->get()), left);
        return true;
    }

    // Takes the slice over. A full pool frees it and answers false.
    bool putSlice(Slice slice) {
        const void* const address = slice.get();
        size_t count = 0;
        {
            std::lock_guard lock(mMutex);
            if (mSlices.size() < mMax) {
                slice->returnedAt = plinthkit::TimePoint<plinthkit::Clock::Steady>::now();
                mSlices.push_back(std::move(slice));
                count = mSlices.size();
            }
        }
        if (count == 0) return false;
        AV_LOGI(this, "putSlice:%p, current size:%zu", address, count);
        return true;
    }

    void checkExpireSlicePeriod() {
        std::deque<Slice> removed;
        size_t left = 0;
        {
            std::lock_guard lock(mMutex);
            const auto now = plinthkit::TimePoint<plinthkit::Clock::Steady>::now();
            while (!mSlices.empty() && now - mSlices.front()->returnedAt > mInterval) moveOldest(removed);
            left = mSlices.size();
        }
        AV_LOGI(this, "exist slices after check expire:%d", static_cast<int>(left));
        for (const Slice& slice : removed) AV_LOGI(this, "expire slice:%p", static_cast<void*>(slice.get()));
        scheduleCheck();
    }

private:
    static constexpr char kLogFile[] = "av_slice_pool";

    void scheduleCheck() {
        plinthkit::Daemon::instance().postTask(
            [self = plinthkit::RefPtr<AVSlicePool>(this)] { self->checkExpireSlicePeriod(); }, mInterval);
    }
    void moveOldest(std::deque<Slice>& removed) {
        removed.push_back(std::move(mSlices.front()));
        mSlices.pop_front();
    }

    plinthkit::TimeDelta mInterval;

    std::mutex mMutex;  // guards all below; slices are freed outside it
    size_t mMax = 0;
    std::deque<Slice> mSlices;  // oldest first
};

// The records of one consumer. Any of its threads may take and give.
template <class T>
class AVSliceCache {
public:
    explicit AVSliceCache(size_t sliceSize) : mSliceSize(sliceSize) {}
    ~AVSliceCache() { clear(); }
    AVSliceCache(const AVSliceCache&) = delete;
    AVSliceCache& operator=(const AVSliceCache&) = delete;

    // Set before use. A cache without a pool frees what it doesn't keep; one without a maximum keeps nothing.
    void setPool(plinthkit::RefPtr<AVSlicePool<T>> pool) { mPool = std::move(pool); }
    void setMax(size_t records) { mMax = records; }

    // Only an open cache lets callers wait for a record.
    void open() { setOpen(true); }
    void close() { setOpen(false); }

    // Makes n more records available, whole slices from the pool as far as it has them.
    void reserve(size_t n) {
        std::lock_guard lock(mMutex);
        while (n > 0) {
            typename AVSlicePool<T>::Slice slice;
            const bool wantsSlice = n >= mSliceSize && mRecords.size() % mSliceSize == 0;
            if (wantsSlice && mPool && mPool->getSlice(&slice)) {
                n -= std::min(n, slice->records.size());
                mRecords.insert(mRecords.end(), slice->records.begin(), slice->records.end());
                slice->records.clear();
            } else {
                mRecords.push_back(new T());
                --n;
            }
        }
    }

    // Null when there is no record in time, or the cache is closed and empty.
    T* take(int timeoutMs) {
        std::unique_lock lock(mMutex);
        if (mRecords.empty() && mOpen && timeoutMs != kNoWait) {
            const auto ready = [this] { return !mRecords.empty() || !mOpen; };
            ++mWaiters;
            if (timeoutMs > 0) {
                mCondition.wait_for(lock, std::chrono::milliseconds(timeoutMs), ready);
            } else {
                mCondition.wait(lock, ready);
            }
            --mWaiters;
        }
        if (mRecords.empty()) return nullptr;
        T* record = mRecords.back();
        mRecords.pop_back();
        return record;
    }

    // Answers 0 when the record is kept. A full cache answers -1, and ends the record when asked to.
    int give(T* record, bool destroyWhenFull) {
        if (!record) return -1;
        {
            std::lock_guard lock(mMutex);
            if (mRecords.size() < mMax) {
                mRecords.push_back(record);
                if (mWaiters > 0) mCondition.notify_one();
                return 0;
            }
        }
        if (destroyWhenFull) disposeItem(record);
        return -1;
    }

    // Full slices go to the pool, the rest is freed.
    void clear() {
        std::vector<T*> records;
        {
            std::lock_guard lock(mMutex);
            records.swap(mRecords);
        }
        while (!records.empty()) {
            auto slice = std::make_unique<AVSlice<T>>();
            const size_t size = std::min(mSliceSize, records.size());
            slice->records.assign(records.end() - size, records.end());
            records.resize(records.size() - size);
            if (size == mSliceSize && mPool) mPool->putSlice(std::move(slice));
        }
    }

private:
    void setOpen(bool open) {
        std::lock_guard lock(mMutex);
        mOpen = open;
        mCondition.notify_all();
    }

    const size_t mSliceSize;
    size_t mMax = 0;
    plinthkit::RefPtr<AVSlicePool<T>> mPool;

    std::mutex mMutex;  // guards all below
    std::condition_variable mCondition;
    std::vector<T*> mRecords;
    int mWaiters = 0;
    bool mOpen = false;
};

}  // namespace com::zq::qxm::utils
