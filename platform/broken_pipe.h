// Keeps a write to a closed connection from ending the process.
#pragma once

#include <csignal>

namespace platform {

// While it lives, such a write on this thread only fails. For code that can't pass MSG_NOSIGNAL, like the TLS
// library; the host's handling of SIGPIPE stays as it is.
class BrokenPipeGuard {
public:
    BrokenPipeGuard();
    ~BrokenPipeGuard();
    BrokenPipeGuard(const BrokenPipeGuard&) = delete;
    BrokenPipeGuard& operator=(const BrokenPipeGuard&) = delete;

private:
    sigset_t mSignal;
    bool mWasBlocked;  // then a pending signal is the business of whoever blocked it
};

}  // namespace platform
