// Threads that share the CTU rows of a picture in wavefront decoding.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

class ROW_POOL {
public:
    explicit ROW_POOL(int threads);  // throws std::system_error when the system has no thread left
    ~ROW_POOL();

    // Calls decode_row(0) to decode_row(rows - 1) and returns when all are done. Rows start in order, so a
    // row may wait for the ones above it.
    void run(int rows, const std::function<void(int)>& decode_row);

    std::vector<long> thread_ids();

private:
    void work();
    void stop();

    std::mutex mLock;  // guards the members below
    std::condition_variable mWorkAvailable, mWorkFinished;
    const std::function<void(int)>* mDecodeRow = nullptr;
    int mRows = 0, mNextRow = 0, mFinishedRows = 0;
    bool mExit = false;
    std::vector<long> mThreadIds;
    std::vector<std::thread> mThreads;
};
