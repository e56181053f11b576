// The process's one reader of non-blocking sockets. It waits for all of them on the thread "Vq.Poller" and
// lets each ready one read and report.
#pragma once

#include <memory>
#include <mutex>
#include <unordered_map>

#include "platform/socket_wait.h"

namespace tesselplayer::base {

class TesselSocket;

class TesselSocketPoller {
public:
    static TesselSocketPoller& getInstance();  // never destroyed

    // Sockets call these under their own lock; the poller never holds its lock while it calls a socket.
    void addSocket(const std::shared_ptr<TesselSocket>& socket);
    void removeSocket(int fd);

private:
    TesselSocketPoller();
    void run();
    std::shared_ptr<TesselSocket> find(int fd);

    platform::SocketWait mWait;
    std::mutex mMutex;  // guards mSockets
    std::unordered_map<int, std::weak_ptr<TesselSocket>> mSockets;
};

}  // namespace tesselplayer::base
