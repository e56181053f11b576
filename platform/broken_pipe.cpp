#include "platform/broken_pipe.h"

#include <cerrno>
#include <ctime>

namespace platform {

BrokenPipeGuard::BrokenPipeGuard() {
    sigemptyset(&mSignal);
    sigaddset(&mSignal, SIGPIPE);
    sigset_t before;
    pthread_sigmask(SIG_BLOCK, &mSignal, &before);
    mWasBlocked = sigismember(&before, SIGPIPE) == 1;
}

BrokenPipeGuard::~BrokenPipeGuard() {
    if (mWasBlocked) return;
    const int error = errno;  // of the write
    const timespec noWait{};
    while (sigtimedwait(&mSignal, nullptr, &noWait) < 0 && errno == EINTR) {
    }
    pthread_sigmask(SIG_UNBLOCK, &mSignal, nullptr);
    errno = error;
}

}  // namespace platform
