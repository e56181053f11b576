/*
 * Worker threads claim row numbers in ascending order under one lock and decode them outside it,
 * while run sleeps until the last row is finished.
 */
#include "codec/hevc/row_pool.h"

#include <unistd.h>

ROW_POOL::ROW_POOL(int threads) {
    mThreads.reserve(threads);
    mThreadIds.reserve(threads);
    try {
        for (int i = 0; i < threads; ++i) mThreads.emplace_back(&ROW_POOL::work, this);
    } catch (...) {  // the system has no thread left
        // ~ROW_POOL does not run when the constructor throws, and destroying a joinable
        // std::thread terminates the program, so the threads already started are joined here.
        stop();
        throw;
    }
}

ROW_POOL::~ROW_POOL() { stop(); }

void ROW_POOL::stop() {
    {
        std::lock_guard lock(mLock);
        mExit = true;
    }
    mWorkAvailable.notify_all();
    for (std::thread& thread : mThreads) thread.join();
}

void ROW_POOL::run(int rows, const std::function<void(int)>& decode_row) {
    std::unique_lock lock(mLock);
    // The pointer stays valid because run outlasts every call made through it.
    mDecodeRow = &decode_row;
    mRows = rows;
    mNextRow = mFinishedRows = 0;
    mWorkAvailable.notify_all();
    mWorkFinished.wait(lock, [&] { return mFinishedRows == mRows; });
    mRows = mNextRow = 0;
}

std::vector<long> ROW_POOL::thread_ids() {
    std::lock_guard lock(mLock);
    return mThreadIds;
}

void ROW_POOL::work() {
    std::unique_lock lock(mLock);
    mThreadIds.push_back(gettid());
    for (;;) {
        mWorkAvailable.wait(lock, [this] { return mNextRow < mRows || mExit; });
        if (mExit) return;
        const int row = mNextRow++;
        lock.unlock();
        (*mDecodeRow)(row);
        lock.lock();
        // Claimed is not finished: with 3 rows, mNextRow is already 3 while rows may still be
        // decoding.
        if (++mFinishedRows == mRows) mWorkFinished.notify_one();
    }
}
