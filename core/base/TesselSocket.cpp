#include "core/base/TesselSocket.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselSocketPoller.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::base {

TesselSocket::~TesselSocket() { close(); }

void TesselSocket::create(Type type, bool blocking, Callback* callback) {
    std::lock_guard lock(mMutex);
    close();
    mType = type;
    mBlocking = blocking;
    const bool isUdp = type == Type::Udp;
    mFd = socket(AF_INET, (isUdp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC | (blocking ? 0 : SOCK_NONBLOCK),
                 0);
    if (mFd < 0) {
        TESSEL_LOGE(this, "create '%s' socket failed", isUdp ? "udp" : "tcp");
        return;
    }
    if (callback) mCallback = callback;
    if (mCallback) setCallback(mCallback);
    setStatus(Created);
}

void TesselSocket::close() {
    std::lock_guard lock(mMutex);
    if (mFd < 0) return;
    if (!mBlocking) TesselSocketPoller::getInstance().removeSocket(mFd);
    setStatus(Closed);
    ::close(mFd);
    mFd = -1;
}

void TesselSocket::setStatus(Status status) {
    if (mStatus != status && mCallback) mCallback->onStatusChanged(this, status);
    mStatus = status;
}

void TesselSocket::setCallback(Callback* callback) {
    std::lock_guard lock(mMutex);
    mCallback = callback;
    if (callback) callback->onStatusChanged(this, mStatus);
    if (mBlocking) return;
    if (callback)
        TesselSocketPoller::getInstance().addSocket(shared_from_this());
    else
        TesselSocketPoller::getInstance().removeSocket(mFd);
}

void TesselSocket::setReceiveTimeout(int64_t timeoutMs) { setTimeout(SO_RCVTIMEO, "receive", timeoutMs); }
void TesselSocket::setSendTimeout(int64_t timeoutMs) { setTimeout(SO_SNDTIMEO, "send", timeoutMs); }

void TesselSocket::setTimeout(int option, const char* optionName, int64_t timeoutMs) {
    if (timeoutMs < 1) {
        TESSEL_LOGE(this, "timeoutMs is invalid");
        return;
    }
    TESSEL_LOGD(this, "timeoutMs: %lld", static_cast<long long>(timeoutMs));
    std::lock_guard lock(mMutex);
    if (mType == Type::Tcp && mStatus == Created) {
        TESSEL_LOGE(this, "TCP socket is not started");
        return;
    }
    const timeval timeout{timeoutMs / 1000, timeoutMs % 1000 * 1000};
    if (setsockopt(mFd, SOL_SOCKET, option, &timeout, sizeof timeout) == 0) return;
    const int error = errno;
    TESSEL_LOGE(this, "set %s timeout failed: %d(%s)", optionName, error, strerror(error));
}

int TesselSocket::sendTo(const std::string& host, int32_t port, const char* data, size_t length) {
    const auto refuse = [this](const char* reason) {
        TESSEL_LOGE(this, "%s", reason);
        return 0;
    };
    if (!data || length == 0) return refuse("data is null or len is invalid");
    if (port <= 0 || port > UINT16_MAX || host.empty()) return refuse("host or port is invalid");
    std::string_view ip = host;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    if (inet_pton(AF_INET, std::string(TesselUtils::trimView(ip)).c_str(), &address.sin_addr) != 1) {
        TESSEL_LOGE(this, "host '%s' is not ip address", host.c_str());
        return 0;
    }
    std::lock_guard lock(mMutex);
    if (mType != Type::Udp) return refuse("only support udp socket");
    if (mStatus != Created) return refuse("socket is not connected");
    const auto sent =
        sendto(mFd, data, length, 0, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    return static_cast<int>(std::max<ssize_t>(sent, 0));
}

int TesselSocket::getFd() const {
    std::lock_guard lock(mMutex);
    return mFd;
}

// Never waits: since the poller looked, create() may have put another system socket in this one's place.
void TesselSocket::receive() {
    constexpr size_t kLongestRead = 2048;
    std::lock_guard lock(mMutex);
    if (!mCallback) return;
    char data[kLongestRead];
    sockaddr_in from{};
    socklen_t fromLength = sizeof from;
    const ssize_t length =
        recvfrom(mFd, data, sizeof data, MSG_DONTWAIT, reinterpret_cast<sockaddr*>(&from), &fromLength);
    const int error = length < 0 ? errno : 0;
    if (length > 0) {
        char ip[INET_ADDRSTRLEN] = "";
        if (fromLength > 0) inet_ntop(AF_INET, &from.sin_addr, ip, sizeof ip);  // a stream names no sender
        mCallback->onDataReceived(this, data, static_cast<size_t>(length), ip, ntohs(from.sin_port));
        return;
    }
    const bool isEmptyDatagram = length == 0 && mType == Type::Udp;
    if (isEmptyDatagram || error == EAGAIN || error == EINTR) return;
    // A stream that ended stays readable: without this the poller would come back at once for ever.
    if (mType == Type::Tcp) TesselSocketPoller::getInstance().removeSocket(mFd);
    mCallback->onError(this, error, error == 0 ? "socket closed" : strerror(error));
}

const char* TesselSocket::statusName(int32_t status) {
    constexpr const char* kNames[] = {"created",   "closed",        "connecting",
                                      "connected", "disconnecting", "disconnected"};
    return status >= Created && status <= Disconnected ? kNames[status] : "";
}

}  // namespace tesselplayer::base
