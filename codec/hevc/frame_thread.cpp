/*
 * Decodes one picture at a time, either inside start() or on a thread that sleeps until start()
 * hands it work. mBusy passes the frame context back and forth under mLock: the caller fills it
 * and calls start(), then leaves it alone until wait() returns or busy() gives false. Both ways
 * end in decode(), which releases the picture.
 */
#include "codec/hevc/frame_thread.h"

#include <unistd.h>

#include <exception>

#include "codec/hevc/context.h"

FRAME_THREAD::FRAME_THREAD(const HEVRIX_LOG_CONTEXT* log, bool threaded, bool stats_mode, int wpp_threads)
    : frame{} {
    frame.log = log;
    frame.frame_parallel = threaded;
    frame.stats_mode = stats_mode;
    frame.context = std::make_unique<HEVRIX_CONTEXT>();
    if (wpp_threads > 0) frame.row_pool = std::make_unique<ROW_POOL>(wpp_threads);
    if (threaded) mThread = std::thread(&FRAME_THREAD::run, this);
}

FRAME_THREAD::~FRAME_THREAD() {
    if (!mThread.joinable()) return;
    {
        std::lock_guard lock(mLock);
        mExit = true;
    }
    mChanged.notify_all();
    mThread.join();
}

void FRAME_THREAD::start() {
    picture_failed = false;
    if (!frame.picture) {
        frame.rps = {};
        return;
    }
    if (!mThread.joinable()) {
        decode();
        return;
    }
    {
        std::lock_guard lock(mLock);
        mBusy = true;
    }
    mChanged.notify_all();
}

bool FRAME_THREAD::busy() {
    std::lock_guard lock(mLock);
    return mBusy;
}

void FRAME_THREAD::wait() {
    std::unique_lock lock(mLock);
    mChanged.wait(lock, [this] { return !mBusy; });
}

void FRAME_THREAD::run() {
    mThreadId = gettid();
    std::unique_lock lock(mLock);
    for (;;) {
        mChanged.wait(lock, [this] { return mBusy || mExit; });
        // mBusy is looked at first, so a picture handed over just before the destructor set mExit
        // is still decoded.
        if (!mBusy) return;
        lock.unlock();
        decode();
        lock.lock();
        mBusy = false;
        mChanged.notify_all();
    }
}

void FRAME_THREAD::decode() {
    // Stays true if an exception cuts the decoding short. The catch keeps a std::exception from
    // leaving the thread, which would end the process.
    picture_failed = true;
    try {
        picture_failed = hevrix_decode_frame_data(&frame) != 0;
    } catch (const std::exception& problem) {  // memory is short
        hevrix_fail(frame.log, "%s\n", problem.what());
    }
    // Set before progress_finish wakes those that wait for the picture, so that they can see it.
    frame.picture->failed = picture_failed;
    // Whatever happened, nobody may wait for this picture any longer.
    progress_finish(frame.picture.get());
    frame.picture.reset();
    frame.rps = {};
}
