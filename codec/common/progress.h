// How far the decoding of a picture has come, for the threads that need a part of it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>

// Counters that only grow. Each holds the last finished luma line of some area: -1 at the start, INT_MAX when
// the picture is complete or has failed, so that nobody waits for ever.
class PROGRESS {
public:
    bool allocate(int counters);  // false when memory is short
    void restart();               // while no other thread uses it

    bool reached(int counter, int line) const {
        return mLines[counter].load(std::memory_order_acquire) >= line;
    }
    void wait(int counter, int line) const {
        if (!reached(counter, line)) block(counter, line);
    }

    void publish(int first_counter, int end_counter, int line);
    void finish();

private:
    void block(int counter, int line) const;

    int mCount = 0;
    std::unique_ptr<std::atomic<int>[]> mLines;
    mutable std::mutex mLock;
    mutable std::condition_variable mChanged;
};
