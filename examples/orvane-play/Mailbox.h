// What the observer, on the player's thread, leaves for the main thread.
#pragma once

#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <latch>

struct Mailbox {
    struct Size {
        int width = 0;
        int height = 0;
    };

    ~Mailbox() { close(bell); }
    void ring() const { eventfd_write(bell, 1); }

    const int bell = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);  // readable when something is new
    std::atomic<Size> videoSize = Size();
    std::atomic<bool> hasPlayed = false;
    std::atomic<bool> hasGivenUp = false;
    std::latch playerGone{1};
};
