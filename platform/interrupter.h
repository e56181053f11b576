// Lets any thread break another thread's blocking input.
#pragma once

#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <mutex>

namespace platform {

// Stays set until it is reset. Input either polls isSet() or waits for the descriptor along with its own.
class Interrupter {
public:
    Interrupter() = default;
    ~Interrupter() { ::close(mDescriptor); }
    Interrupter(const Interrupter&) = delete;
    Interrupter& operator=(const Interrupter&) = delete;

    void set() {
        std::lock_guard lock(mMutex);
        mIsSet = true;
        eventfd_write(mDescriptor, 1);
    }
    void reset() {
        std::lock_guard lock(mMutex);
        eventfd_t count;
        eventfd_read(mDescriptor, &count);
        mIsSet = false;
    }

    bool isSet() const { return mIsSet; }
    int descriptor() const { return mDescriptor; }  // readable while set; -1 when the system had none left

private:
    const int mDescriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    // Keeps flag and descriptor alike: a wait would spin on a descriptor that is set alone.
    std::mutex mMutex;
    std::atomic<bool> mIsSet = false;
};

}  // namespace platform
