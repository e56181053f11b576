#include "module/net/TesselHttpExchange.h"

#include <httplib.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "core/base/TesselUtils.h"
#include "platform/broken_pipe.h"
#include "platform/host_connection.h"
#include "platform/library_call.h"

namespace tesselplayer::module {

namespace {

using base::TesselURL;
using base::TesselUtils;

constexpr int32_t kHttpPort = 80;
constexpr int32_t kHttpsPort = 443;
constexpr size_t kMaxStatusLineBytes = 1024;
constexpr size_t kMaxFramingBytes = 256 << 10;  // headers and chunk marks

bool isHttps(const TesselURL& url) { return TesselUtils::equalsIgnoreCase(url.scheme, "https"); }

std::string requestTarget(const TesselURL& url) {
    return TesselURL::escapeForRequest((url.path.empty() ? "/" : url.path) + (url.query.empty() ? "" : "?") +
                                       url.query);
}

std::string authorityOf(const TesselURL& url) {
    const bool isIpv6 = url.host.find(':') != url.host.npos;
    return (isIpv6 ? '[' + url.host + ']' : url.host) + (url.port.empty() ? "" : ':' + url.port);
}

// The library's own streams read lines of any length, and it matches a status line with a recursive regular
// expression, which a long one makes overflow the stack. The socket blocks, with a time-out.
class BoundedStream final : public httplib::Stream {
public:
    BoundedStream(socket_t socket, SSL* ssl, size_t maxBytes)
        : mSocket(socket), mSsl(ssl), mBytesLeft(maxBytes) {}

    ssize_t read(char* data, size_t size) override {
        if (mBytesLeft == 0) return -1;
        const auto wanted = static_cast<int>(std::min(size, mBytesLeft));
        const ssize_t count = uninterrupted(
            [&] { return mSsl ? SSL_read(mSsl, data, wanted) : recv(mSocket, data, wanted, 0); });
        if (count <= 0) return count;
        mBytesLeft -= count;
        if (size > 1 || *data == '\n')  // lines are read byte by byte
            mLine.clear();
        else
            mLine += *data;
        return mLine.size() > kMaxStatusLineBytes && mLine.starts_with("HTTP/") ? -1 : count;
    }

    ssize_t write(const char* data, size_t size) override {
        const auto count = static_cast<int>(std::min<size_t>(size, INT_MAX));
        return uninterrupted(
            [&] { return mSsl ? SSL_write(mSsl, data, count) : send(mSocket, data, count, 0); });
    }

    bool is_readable() const override { return true; }
    bool is_writable() const override { return true; }
    void get_remote_ip_and_port(std::string&, int&) const override {}
    void get_local_ip_and_port(std::string&, int&) const override {}
    socket_t socket() const override { return mSocket; }

private:
    template <class Call>
    static ssize_t uninterrupted(Call call) {
        ssize_t result = 0;
        do {
            errno = 0;
            result = call();
        } while (result < 0 && errno == EINTR);
        return result;
    }

    const socket_t mSocket;
    SSL* const mSsl;
    size_t mBytesLeft;
    std::string mLine;
};

// Cuts the connection when the time is over, in whichever step it is: the time-outs start anew with every
// byte.
class Deadline {
public:
    explicit Deadline(std::chrono::milliseconds timeout) : mThread([this, timeout] { wait(timeout); }) {}

    ~Deadline() {
        std::unique_lock lock(mMutex);
        mIsDone = true;
        lock.unlock();
        mDone.notify_one();
        mThread.join();
        if (mSocket >= 0) close(mSocket);
    }

    void watch(socket_t socket) {
        std::lock_guard lock(mMutex);
        if (mSocket >= 0) close(mSocket);
        mSocket = fcntl(socket, F_DUPFD_CLOEXEC, 0);  // ours: the library's number may be closed and reused
        if (hasPassed()) shutdown(mSocket, SHUT_RDWR);
    }

    void pass() {
        std::lock_guard lock(mMutex);
        pass_l();
    }

    bool hasPassed() const { return mInterrupter.isSet(); }
    const platform::Interrupter& interrupter() const { return mInterrupter; }

private:
    void wait(std::chrono::milliseconds timeout) {
        std::unique_lock lock(mMutex);
        if (!mDone.wait_for(lock, timeout, [this] { return mIsDone; })) pass_l();
    }

    void pass_l() {
        mInterrupter.set();
        if (mSocket >= 0) shutdown(mSocket, SHUT_RDWR);
    }

    platform::Interrupter mInterrupter;
    std::mutex mMutex;  // guards mSocket and mIsDone
    std::condition_variable mDone;
    socket_t mSocket = -1;
    bool mIsDone = false;
    std::thread mThread;
};

template <auto destroy>
struct Destroy {
    void operator()(auto* object) const { destroy(object); }
};
using Tls = std::unique_ptr<SSL, Destroy<SSL_free>>;

// Null when the server can't prove its name, which may be an IP.
Tls startTls(socket_t socket, const std::string& name) {
    const std::unique_ptr<SSL_CTX, Destroy<SSL_CTX_free>> context(SSL_CTX_new(TLS_client_method()));
    if (!context || SSL_CTX_set_default_verify_paths(context.get()) != 1) return nullptr;
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    Tls tls(SSL_new(context.get()));
    if (!tls || SSL_set1_host(tls.get(), name.c_str()) != 1) return nullptr;
    SSL_set_hostflags(tls.get(), X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    if (!TesselUtils::isIP(name)) SSL_set_tlsext_host_name(tls.get(), name.c_str());
    return SSL_set_fd(tls.get(), socket) == 1 && SSL_connect(tls.get()) == 1 ? std::move(tls) : nullptr;
}

// The library's client on a connection of our own. For the library it is always a plain one.
class BoundedClient final : public httplib::ClientImpl {
public:
    struct Server {
        std::string host;  // to connect to
        int32_t port;
        std::string tlsName;  // what it has to prove; empty for HTTP
    };

    BoundedClient(Server server, std::chrono::milliseconds stepTimeout, size_t maxBytes, Deadline& deadline)
        : ClientImpl(server.host, server.port),
          mServer(std::move(server)),
          mStepTimeout(stepTimeout),
          mMaxBytes(maxBytes),
          mDeadline(deadline) {}

private:
    bool create_and_connect_socket(Socket& socket, httplib::Error& error) override {
        const platform::Interrupter& interrupter = mDeadline.interrupter();
        const auto addresses =
            platform::findHost(mServer.host, std::to_string(mServer.port), mStepTimeout, interrupter);
        socket.sock = platform::connectToHost(addresses, mStepTimeout, interrupter).socket;
        error = httplib::Error::Connection;
        if (!socket.is_open()) return false;
        mDeadline.watch(socket.sock);
        makeBlocking(socket.sock);
        if (mServer.tlsName.empty()) return true;
        mCall.emplace([this] { mDeadline.pass(); });
        if (!*mCall) return false;
        error = httplib::Error::SSLConnection;
        return (mTls = startTls(socket.sock, mServer.tlsName)) != nullptr;
    }

    void makeBlocking(socket_t socket) const {
        fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) & ~O_NONBLOCK);
        const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(mStepTimeout);
        const std::chrono::microseconds rest = mStepTimeout - seconds;
        const timeval timeout = {seconds.count(), rest.count()};
        for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
            setsockopt(socket, SOL_SOCKET, option, &timeout, sizeof(timeout));
    }

    bool process_socket(const Socket& socket, std::function<bool(httplib::Stream&)> exchange) override {
        BoundedStream stream(socket.sock, mTls.get(), mMaxBytes);
        const bool isDone = exchange(stream);
        if (isDone && mTls) SSL_shutdown(mTls.get());
        return isDone;
    }

    const Server mServer;
    const std::chrono::milliseconds mStepTimeout;
    const size_t mMaxBytes;
    Deadline& mDeadline;
    std::optional<platform::LibraryCall> mCall;  // to the TLS library, from the handshake to the end
    Tls mTls;
};

}  // namespace

bool TesselHttpExchange::supports(const TesselURL& url) {
    return url.isValid() && (isHttps(url) || TesselUtils::equalsIgnoreCase(url.scheme, "http"));
}

std::optional<TesselHttpExchange::Response> TesselHttpExchange::run(const TesselURL& url) const try {
    const platform::BrokenPipeGuard guard;  // the TLS library writes without MSG_NOSIGNAL
    Deadline deadline(totalTimeout);
    const bool isSecure = isHttps(url);
    const int32_t port = TesselUtils::toInt(url.port, isSecure ? kHttpsPort : kHttpPort);
    const bool isNamedByHost = !host.empty() && TesselUtils::isIP(url.host);
    const std::string name = isNamedByHost ? TesselURL("https://" + host).host : url.host;
    BoundedClient client({url.host, port, isSecure ? name : ""}, stepTimeout, maxBodyBytes + kMaxFramingBytes,
                         deadline);
    client.set_url_encode(false);
    if (!url.user.empty()) client.set_basic_auth(url.user, url.password);

    httplib::Request request;
    request.method = method;
    request.path = requestTarget(url);
    request.body = body;
    request.set_header("Host", host.empty() ? authorityOf(url) : host);
    for (const auto& [name, value] : headers) request.set_header(name, value);

    std::optional<Response> response;
    request.response_handler = [&](const httplib::Response& head) {
        response = Response{head.status, head.reason, {head.headers.begin(), head.headers.end()}, {}};
        return head.status == kOk;
    };
    request.content_receiver = [&](const char* data, size_t size, uint64_t, uint64_t) {
        return response->body.append(data, size).size() <= maxBodyBytes;
    };

    const httplib::Result result = client.send(request);
    if (result && !response)
        request.response_handler(*result);  // the library skips it where no body can come
    if (response && response->status != kOk) return response;
    return result && !deadline.hasPassed() ? response : std::nullopt;
} catch (const std::system_error&) {  // the system has no thread for the deadline
    return {};
}

}  // namespace tesselplayer::module
