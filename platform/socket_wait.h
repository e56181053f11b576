// Waits for sockets that have something to read. Any thread can end the wait.
#pragma once

#include <vector>

namespace platform {

class SocketWait {
public:
    SocketWait();  // check isOpen: the system may have no descriptor left
    ~SocketWait();
    SocketWait(const SocketWait&) = delete;
    SocketWait& operator=(const SocketWait&) = delete;

    bool isOpen() const { return mWakeUp >= 0; }

    // Blocks until wake() or until a socket has data, an error or a hang-up; returns those sockets.
    std::vector<int> wait(const std::vector<int>& sockets);
    void wake();  // also ends a wait that begins later

private:
    const int mWakeUp;
};

}  // namespace platform
