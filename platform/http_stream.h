// The body of an http(s) resource as a stream of bytes, fetched with libcurl on the reader's own thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/interrupter.h"

namespace platform {

struct HttpSettings {
    // Lines of "Name: value". Host, Authorization and Cookie go to the server of `origin` only. When that
    // server is named by its IP, the Host line gives the name that its certificate must have.
    std::vector<std::string> headers;
    std::string origin;
    bool keepHost = false;  // send the Host line to other servers too
    bool verifyPeer = true;
    std::chrono::milliseconds resolveTimeout{5000};
    std::chrono::milliseconds timeout{5000};  // of connecting and of each wait for bytes
    int receiveBufferBytes = 0;               // 0: the system's choice
};

// Called on the reader's thread.
class HttpObserver {
public:
    enum class Step {
        kResolving,
        kResolved,  // with the IP
        kSocketMade,
        kConnected,
        kRequestSent,
        kFirstByte,
        kHeadersRead,         // with their text
        kRedirected,          // with the new address
        kCertificateRefused,  // with the reason
    };

    virtual ~HttpObserver() = default;
    virtual void onHttpStep(Step step, const std::string& text) = 0;
    virtual void onHttpBytes(size_t count) = 0;
    virtual void onReceiveBuffer(int /*bytes*/) {}  // what the system has granted a new socket
};

enum class HttpFailure {
    kNone,
    kInterrupted,
    kBadAddress,
    kNameNotResolved,
    kConnect,  // also the TLS handshake and sending
    kReceive,  // also a body that was cut short
    kTimeout,
    kTooManyRedirects,
    kStatus,  // an answer other than 2xx
};

// The transfer goes on only inside its operations: while nobody reads, TCP holds the server back. No proxy is
// used, and redirects lead to http(s) only.
class HttpStream {
public:
    // The arguments outlive the stream.
    HttpStream(const HttpSettings& settings, const Interrupter& interrupter, HttpObserver& observer);
    ~HttpStream();

    // Returns once the body begins, from that byte on. May be called again for another position.
    bool open(const std::string& url, int64_t position = 0);
    // The number of bytes, 0 at the end, -1 after a failure.
    int64_t read(std::span<uint8_t> out);

    int64_t size() const { return mSize; }           // -1 when the server tells none
    const std::string& url() const { return mUrl; }  // after redirects

    HttpFailure failure() const { return mFailure; }
    long status() const { return mStatus; }

private:
    class Transfer;

    bool fail(HttpFailure failure);
    bool beginBody(int64_t position);

    const HttpSettings& mSettings;
    const Interrupter& mInterrupter;
    HttpObserver& mObserver;

    std::unique_ptr<Transfer> mTransfer;
    std::string mUrl;
    int64_t mSize = -1;
    long mStatus = 0;
    HttpFailure mFailure = HttpFailure::kNone;
};

}  // namespace platform
