/*
 * A detached thread loops over the registered sockets: it copies their descriptors under the lock,
 * waits with the lock released, then looks each ready descriptor up again before its socket may
 * receive. Adding or removing a socket wakes the wait, so that the next round works with the new
 * list. The map holds weak pointers, so being registered doesn't keep a socket alive.
 */
#include "core/base/TesselSocketPoller.h"

#include <cerrno>
#include <vector>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselSocket.h"
#include "platform/mutex.h"
#include "platform/per_process.h"
#include "platform/thread.h"

namespace tesselplayer::base {

TesselSocketPoller& TesselSocketPoller::getInstance() {
    const platform::HostWaits untilItIsThere;
    return platform::onePerProcess<[] { return new TesselSocketPoller; }>();
}

TesselSocketPoller::TesselSocketPoller() {
    // mWait is constructed before this body runs, so errno has to be read first, before a later
    // call can overwrite it.
    const int error = errno;
    if (!mWait.isOpen())
        TESSEL_LOGE(this, "socket error: %d", error);
    else if (!platform::startDetachedThread([this] { run(); }))
        TESSEL_LOGE(this, "no thread for the sockets");
}

void TesselSocketPoller::addSocket(const std::shared_ptr<TesselSocket>& socket) {
    const int fd = socket->getFd();
    if (fd < 0) return;
    std::lock_guard lock(mMutex);
    mSockets[fd] = socket;
    mWait.wake();
}

void TesselSocketPoller::removeSocket(int fd) {
    std::lock_guard lock(mMutex);
    if (mSockets.erase(fd) > 0) mWait.wake();
}

void TesselSocketPoller::run() {
    platform::setCurrentThreadName("Vq.Poller");
    while (true) {
        std::vector<int> sockets;
        {
            std::lock_guard lock(mMutex);
            for (const auto& [fd, socket] : mSockets) sockets.push_back(fd);
        }
        for (const int fd : mWait.wait(sockets))
            if (const auto socket = find(fd)) socket->receive();
    }
}

// Empty when the socket was removed during the wait.
std::shared_ptr<TesselSocket> TesselSocketPoller::find(int fd) {
    std::lock_guard lock(mMutex);
    const auto found = mSockets.find(fd);
    return found == mSockets.end() ? nullptr : found->second.lock();
}

}  // namespace tesselplayer::base
