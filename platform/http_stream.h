// The body of an http(s) resource as a stream of bytes, fetched with libcurl on the reader's own thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/interrupter.h"

namespace platform {

struct HttpSettings {
    // Lines of "Name: value". Host, Authorization and Cookie go to the server of `origin` only, as do the
    // user and the password in that address. When it names the server by its IP, the Host line has the name
    // that the certificate must prove, and by which redirects and playlists may mean the same server.
    std::vector<std::string> headers;
    std::string origin;
    bool keepHost = false;  // send the Host line to other servers too
    bool verifyPeer = true;
    std::chrono::milliseconds resolveTimeout{5000};
    std::chrono::milliseconds timeout{5000};  // of connecting and of each wait for bytes
    int receiveBufferBytes = 0;               // 0: the system's choice
    std::optional<std::string> post;          // a body to send; without one it is a GET
    bool followsRedirects = true;
    bool asksForCompressed = false;
};

// Called on the reader's thread.
class HttpObserver {
public:
    enum class Step {
        kResolving,
        kResolved,    // with the first IP
        kSocketMade,  // for each IP that is tried
        kConnected,   // with that which answered
        kRequestSent,
        kFirstByte,
        kHeadersRead,         // with their text
        kRedirected,          // with the new address, without its credentials
        kCertificateRefused,  // with the reason
    };

    // What a connection was doing when the system reported an error.
    enum class SocketUse { kConnecting, kSending, kReceiving };

    virtual ~HttpObserver() = default;
    virtual void onHttpStep(Step step, const std::string& text) = 0;
    virtual void onHttpBytes(size_t count) = 0;
    virtual void onReceiveBuffer(int /*bytes*/) {}  // what the system has granted a new socket
    virtual void onSocketError(SocketUse /*use*/, int /*error*/) {}  // errno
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

// What the address means in a document from there; empty when that is no address.
std::string resolveUrl(const std::string& document, const std::string& address);
// What the system's resolver is asked for an address of any scheme; empty when that names no host.
std::string hostOf(const std::string& address);

// The transfer goes on only inside its operations: while nobody reads, TCP holds the server back. No proxy is
// used, and redirects lead to http(s) only. A body that the server has compressed has no size and no ranges.
class HttpStream {
public:
    // The arguments outlive the stream.
    HttpStream(const HttpSettings& settings, const Interrupter& interrupter, HttpObserver& observer);
    ~HttpStream();

    // Returns once the body begins, from that byte on. May be called again for another position.
    bool open(const std::string& url, int64_t position = 0);
    // The number of bytes, 0 at the end, -1 after a failure.
    int64_t read(std::span<uint8_t> out);

    int64_t size() const { return mSize; }             // -1 when the server tells none
    bool takesRanges() const { return mTakesRanges; }  // as far as the server has told
    const std::string& url() const { return mUrl; }    // after redirects

    HttpFailure failure() const { return mFailure; }
    long status() const { return mStatus; }

private:
    class Transfer;

    HttpFailure request(int64_t position);
    void prepare(int socket);
    bool fail(HttpFailure failure);
    bool beginBody(int64_t position);

    const HttpSettings& mSettings;
    const Interrupter& mInterrupter;
    HttpObserver& mObserver;

    std::unique_ptr<Transfer> mTransfer;
    std::string mUrl;
    int64_t mSize = -1;
    long mStatus = 0;
    bool mTakesRanges = false;
    bool mDecompresses = false;  // the server does it unasked
    HttpFailure mFailure = HttpFailure::kNone;
};

}  // namespace platform
