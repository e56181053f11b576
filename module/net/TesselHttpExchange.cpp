#include "module/net/TesselHttpExchange.h"

#include <httplib.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "core/base/TesselUtils.h"
#include "platform/broken_pipe.h"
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

// The library's own streams read lines of any length, and it matches a status line with a recursive regular
// expression, which a long one makes overflow the stack. The socket blocks, with the library's time-outs.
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

template <class Client>
class BoundedClient final : public Client {
public:
    BoundedClient(const std::string& host, int32_t port, size_t maxBytes)
        : Client(host, port), mMaxBytes(maxBytes) {}

private:
    bool process_socket(const typename Client::Socket& socket,
                        std::function<bool(httplib::Stream&)> exchange) override {
        BoundedStream stream(socket.sock, socket.ssl, mMaxBytes);
        return exchange(stream);
    }

    const size_t mMaxBytes;
};

// Cuts the connection when the time is over, in whichever step it is: the library's time-outs start anew with
// every byte.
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
        if (mHasPassed) shutdown(mSocket, SHUT_RDWR);
    }

    void pass() {
        std::lock_guard lock(mMutex);
        mHasPassed = true;
        if (mSocket >= 0) shutdown(mSocket, SHUT_RDWR);
    }

    bool hasPassed() const { return mHasPassed; }

private:
    void wait(std::chrono::milliseconds timeout) {
        std::unique_lock lock(mMutex);
        mHasPassed = !mDone.wait_for(lock, timeout, [this] { return mIsDone; });
        if (mHasPassed && mSocket >= 0) shutdown(mSocket, SHUT_RDWR);
    }

    std::mutex mMutex;  // guards mSocket and mIsDone
    std::condition_variable mDone;
    socket_t mSocket = -1;
    bool mIsDone = false;
    std::atomic<bool> mHasPassed = false;
    std::thread mThread;
};

struct ProcessEnds {};

std::unique_ptr<httplib::ClientImpl> makeClient(const TesselURL& url, const std::string& host,
                                                size_t maxBytes) {
    const int32_t port = TesselUtils::toInt(url.port, isHttps(url) ? kHttpsPort : kHttpPort);
    if (!isHttps(url)) return std::make_unique<BoundedClient<httplib::ClientImpl>>(url.host, port, maxBytes);

    const bool isNamed = !host.empty() && TesselUtils::isIP(url.host);
    const std::string name = isNamed ? TesselURL("https://" + host).host : url.host;
    auto client = std::make_unique<BoundedClient<httplib::SSLClient>>(name, port, maxBytes);
    if (isNamed) client->set_hostname_addr_map({{name, url.host}});
    return client;
}

}  // namespace

bool TesselHttpExchange::supports(const TesselURL& url) {
    return url.isValid() && (isHttps(url) || TesselUtils::equalsIgnoreCase(url.scheme, "http"));
}

std::optional<TesselHttpExchange::Response> TesselHttpExchange::run(const TesselURL& url) const try {
    const platform::BrokenPipeGuard guard;  // the TLS library writes without MSG_NOSIGNAL
    Deadline deadline(totalTimeout);
    std::optional<platform::LibraryCall> call(std::in_place);
    if (!*call) return {};
    auto client = makeClient(url, host, maxBodyBytes + kMaxFramingBytes);
    if (!client->is_valid()) return {};
    client->set_connection_timeout(stepTimeout);
    client->set_read_timeout(stepTimeout);
    client->set_write_timeout(stepTimeout);
    client->set_socket_options([&](socket_t socket) {
        deadline.watch(socket);
        call.emplace([&] { deadline.pass(); });
        if (!*call) throw ProcessEnds();
    });
    client->set_url_encode(false);
    if (!url.user.empty()) client->set_basic_auth(url.user, url.password);

    httplib::Request request;
    request.method = method;
    request.path = requestTarget(url);
    request.body = body;
    if (!host.empty()) request.set_header("Host", host);
    for (const auto& [name, value] : headers) request.set_header(name, value);

    std::optional<Response> response;
    request.response_handler = [&](const httplib::Response& head) {
        response = Response{head.status, head.reason, {head.headers.begin(), head.headers.end()}, {}};
        return head.status == kOk;
    };
    request.content_receiver = [&](const char* data, size_t size, uint64_t, uint64_t) {
        return response->body.append(data, size).size() <= maxBodyBytes;
    };

    call.reset();  // until the name is resolved, which nothing can interrupt
    httplib::Result result(nullptr, httplib::Error::Canceled);
    try {
        result = client->send(request);
    } catch (const ProcessEnds&) {
    }
    if (!call) call.emplace();
    if (!*call) static_cast<void>(client.release());
    if (result && !response)
        request.response_handler(*result);  // the library skips it where no body can come
    if (response && response->status != kOk) return response;
    return result && !deadline.hasPassed() ? response : std::nullopt;
} catch (const std::system_error&) {  // the system has no thread for the deadline
    return {};
}

}  // namespace tesselplayer::module
