/*
 * Decoding threads raise the counters and wake whoever sleeps; a reader takes the lock only when
 * its line isn't there yet.
 */
#include "codec/common/progress.h"

#include <climits>
#include <new>

bool PROGRESS::allocate(int counters) {
    mLines.reset(new (std::nothrow) std::atomic<int>[counters]);
    mCount = mLines ? counters : 0;
    return mLines != nullptr;
}

void PROGRESS::restart() {
    for (int i = 0; i < mCount; ++i) mLines[i].store(-1, std::memory_order_relaxed);
}

void PROGRESS::publish(int first_counter, int end_counter, int line) {
    {
        // block tests the counter under this lock, so no store can slip in between its test and
        // its sleep.
        std::lock_guard lock(mLock);
        for (int i = first_counter; i < end_counter; ++i)
            if (mLines[i].load(std::memory_order_relaxed) < line)
                mLines[i].store(line, std::memory_order_release);
    }
    mChanged.notify_all();
}

void PROGRESS::finish() { publish(0, mCount, INT_MAX); }

void PROGRESS::block(int counter, int line) const {
    std::unique_lock lock(mLock);
    mChanged.wait(lock, [&] { return reached(counter, line); });
}
