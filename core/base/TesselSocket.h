// An IPv4 socket that reports to one callback. The socket poller reads a non-blocking one and passes on what
// arrives.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "platform/mutex.h"

namespace tesselplayer::base {

// Owned through a shared pointer; the poller holds a weak one.
class TesselSocket : public std::enable_shared_from_this<TesselSocket> {
public:
    enum class Type : int32_t { Tcp, Udp };
    enum Status : int32_t { Created, Closed, Connecting, Connected, Disconnecting, Disconnected };

    // Called one at a time, under the socket's lock: a callback may use the socket, and must not wait for a
    // thread that does. The poller makes the second and third call, on its own thread.
    struct Callback {
        virtual ~Callback() = default;
        virtual void onStatusChanged(TesselSocket* socket, int32_t status) = 0;
        virtual void onDataReceived(TesselSocket* socket, const char* data, size_t length,
                                    const std::string& ip, int32_t port) = 0;
        // A closed stream reports 0 and "socket closed". After an error a TCP socket is left alone until its
        // callback is set again.
        virtual void onError(TesselSocket* socket, int32_t errorCode, const std::string& errorMessage) = 0;
    };

    TesselSocket() = default;
    ~TesselSocket();  // tells the callback, which must outlive the socket or be taken away before
    TesselSocket(const TesselSocket&) = delete;
    TesselSocket& operator=(const TesselSocket&) = delete;

    void create(Type type, bool blocking, Callback* callback);  // closes an earlier system socket
    void setCallback(Callback* callback);                       // tells it the status; null ends the reading
    void setReceiveTimeout(int64_t timeoutMs);
    void setSendTimeout(int64_t timeoutMs);
    // UDP only. The host is an IPv4 literal. Returns the bytes sent, 0 on failure.
    int sendTo(const std::string& host, int32_t port, const char* data, size_t length);

    int getFd() const;
    void receive();  // for the poller: reads once and tells the callback

    static const char* statusName(int32_t status);

private:
    void setStatus(Status status);
    void close();
    void setTimeout(int option, const char* optionName, int64_t timeoutMs);

    mutable platform::RecursiveMutex
        mMutex;  // guards the members below, sends and the calls into the callback
    int mFd = -1;
    Type mType = Type::Tcp;
    bool mBlocking = true;
    Status mStatus = Closed;
    Callback* mCallback = nullptr;
};

}  // namespace tesselplayer::base
