#include "platform/socket_wait.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>

namespace platform {

SocketWait::SocketWait() : mWakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

SocketWait::~SocketWait() {
    if (isOpen()) close(mWakeUp);
}

std::vector<int> SocketWait::wait(const std::vector<int>& sockets) {
    std::vector<pollfd> entries{{mWakeUp, POLLIN, 0}};
    for (const int socket : sockets) entries.push_back({socket, POLLIN, 0});
    while (poll(entries.data(), entries.size(), -1) < 0 && errno == EINTR) {
    }

    eventfd_t ignored;
    if (entries[0].revents != 0) eventfd_read(mWakeUp, &ignored);
    std::vector<int> ready;
    for (size_t i = 1; i < entries.size(); ++i)
        if (entries[i].revents != 0) ready.push_back(entries[i].fd);
    return ready;
}

void SocketWait::wake() { eventfd_write(mWakeUp, 1); }

}  // namespace platform
