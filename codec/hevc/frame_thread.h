// Decodes the picture of a frame context, on a thread of its own in frame-parallel decoding.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "codec/hevc/frame_context.h"

class FRAME_THREAD {
public:
    // threaded: start() returns at once. Throws std::system_error when the system has no thread left.
    FRAME_THREAD(const HEVRIX_LOG_CONTEXT* log, bool threaded, bool stats_mode, int wpp_threads);
    ~FRAME_THREAD();  // after the picture in hand

    FRAME_CONTEXT frame;          // the caller's while no picture is in hand
    PICTURE_REF output;           // due for output once this picture and those before it are decoded
    int result = 0;               // of the access unit's headers
    bool picture_failed = false;  // in its slice data
    int seq_id = 0;               // the sequence that it belongs to

    void start();  // decodes frame.picture, if there is one
    bool busy();
    void wait();
    long thread_id() const { return mThreadId; }  // 0 without a thread of its own

private:
    void run();
    void decode();

    std::mutex mLock;  // guards the two flags
    std::condition_variable mChanged;
    bool mBusy = false;
    bool mExit = false;
    std::atomic<long> mThreadId = 0;
    std::thread mThread;
};
