/*
 * Drives real sockets over the loopback interface and checks what they report. Reports stores what
 * the callbacks bring, some of it on the poller's thread, under a mutex, and the test thread waits
 * for a report by its text before it takes the next step. Those waits are what keeps the steps in
 * order: there are no sleeps and no timeouts, so a report that doesn't come leaves the test
 * waiting. Refused sends are checked by their return value and their log line instead.
 */
#include "core/base/TesselSocket.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <condition_variable>
#include <thread>

#include "core/base/TesselLogCapture.h"
#include "platform/thread.h"

namespace tesselplayer::base {
namespace {

using ::testing::ElementsAre;
using Type = TesselSocket::Type;

// Writes down what a socket reports: "status 0", "data abc", "error 0 socket closed".
struct Reports : TesselSocket::Callback {
    void onStatusChanged(TesselSocket*, int32_t status) override { add("status " + std::to_string(status)); }
    void onDataReceived(TesselSocket*, const char* data, size_t length, const std::string& ip,
                        int32_t port) override {
        pollerThread = platform::currentThreadId();
        // Written before add() takes the mutex, so a test that has waited for the "data" report
        // sees these values too.
        lastIp = ip;
        lastPort = port;
        add("data " + std::string(data, length));
    }
    void onError(TesselSocket*, int32_t code, const std::string& text) override {
        add("error " + std::to_string(code) + " " + text);
    }

    void add(std::string report) {
        std::lock_guard lock(mutex);
        reports.push_back(std::move(report));
        changed.notify_all();
    }
    // A report that is already stored ends the wait at once. Nothing is removed, so waiting for a
    // second report with the same text needs a take() in between.
    void waitFor(const std::string& report) {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return std::ranges::count(reports, report) > 0; });
    }
    std::vector<std::string> take() {
        std::lock_guard lock(mutex);
        return std::exchange(reports, {});
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> reports;
    std::atomic<uint32_t> pollerThread = 0;
    std::string lastIp;
    int32_t lastPort = 0;
};

sockaddr_in loopback(uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

int bindToLoopback(int fd) {
    // Port 0 lets the system choose a free port, and getsockname then reads back which one it was.
    sockaddr_in address = loopback(0);
    socklen_t length = sizeof address;
    EXPECT_EQ(bind(fd, reinterpret_cast<sockaddr*>(&address), length), 0);
    EXPECT_EQ(getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length), 0);
    return ntohs(address.sin_port);
}

int connectTo(int fd, int port) {
    const sockaddr_in address = loopback(static_cast<uint16_t>(port));
    return connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

struct SocketTest : ::testing::Test {
    Reports reports, senderReports;
    std::shared_ptr<TesselSocket> socket = std::make_shared<TesselSocket>();
    std::shared_ptr<TesselSocket> sender = std::make_shared<TesselSocket>();
    // The callbacks are cleared while both Reports objects still exist, because the poller can
    // hold a shared pointer of its own for a moment and so keep a socket alive beyond this
    // fixture.
    ~SocketTest() override {
        socket->setCallback(nullptr);
        sender->setCallback(nullptr);
    }
};

TEST_F(SocketTest, DatagramsReachTheCallback) {
    socket->create(Type::Udp, false, &reports);
    sender->create(Type::Udp, true, &senderReports);
    const int port = bindToLoopback(socket->getFd());
    const int senderPort = bindToLoopback(sender->getFd());

    EXPECT_EQ(sender->sendTo(" 127.0.0.1\n", port, "first", 5), 5);
    reports.waitFor("data first");
    EXPECT_EQ(reports.lastIp, "127.0.0.1");
    EXPECT_EQ(reports.lastPort, senderPort);

    // Neither an empty datagram nor an interrupted wait ends the reading.
    const sockaddr_in address = loopback(static_cast<uint16_t>(port));
    // sendTo refuses a length of 0, as the next test shows, so the empty datagram goes out through
    // the plain system call.
    sendto(sender->getFd(), "", 0, 0, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    // Without a handler SIGUSR1 would end the process. SA_RESTART isn't set, so the signal can
    // make a blocked wait return with EINTR.
    struct sigaction action {};
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);
    for (int i = 0; i < 20; ++i) tgkill(getpid(), static_cast<pid_t>(reports.pollerThread), SIGUSR1);
    sender->sendTo("127.0.0.1", port, "second", 6);
    reports.waitFor("data second");
    EXPECT_THAT(reports.take(), ElementsAre("status 1", "status 0", "data first", "data second"));

    // take() has emptied the list, so the "status 1" awaited here can't be the one from create; it
    // comes from the end of the socket.
    socket.reset();
    reports.waitFor("status 1");
    // The fixture's destructor goes through this pointer, so it must not stay null.
    socket = std::make_shared<TesselSocket>();
}

TEST_F(SocketTest, SendRefusesWhatItCannotSend) {
    // 0 and 65536 lie just outside the accepted ports on either side. "::1" is refused with the
    // same reason as a host name, since the address has to be IPv4.
    const struct {
        Type type;
        const char* host;
        int32_t port;
        const char* data;
        const char* reason;
    } cases[] = {
        {Type::Udp, "127.0.0.1", 9, "", "data is null or len is invalid"},
        {Type::Udp, "127.0.0.1", 0, "x", "host or port is invalid"},
        {Type::Udp, "127.0.0.1", 65536, "x", "host or port is invalid"},
        {Type::Udp, "", 9, "x", "host or port is invalid"},
        {Type::Udp, "localhost", 9, "x", "host 'localhost' is not ip address"},
        {Type::Udp, "::1", 9, "x", "host '::1' is not ip address"},
        {Type::Tcp, "127.0.0.1", 9, "x", "only support udp socket"},
    };
    TesselLogCapture log;
    for (const auto& c : cases) {
        sender->create(c.type, true, nullptr);
        EXPECT_EQ(sender->sendTo(c.host, c.port, c.data, strlen(c.data)), 0);
        EXPECT_THAT(log.take(), ElementsAre(c.reason));
    }
    const auto unused = std::make_shared<TesselSocket>();
    unused->setSendTimeout(0);
    EXPECT_THAT(log.take(), ElementsAre("timeoutMs is invalid"));
}

// However a stream ends, its owner hears of it once and the poller's thread goes back to sleep.
TEST_F(SocketTest, StreamsReportTheirEndOnce) {
    const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
    const int port = bindToLoopback(listener);
    ASSERT_EQ(listen(listener, 1), 0);

    socket->create(Type::Tcp, false, &reports);
    const std::string unconnected = "error " + std::to_string(ENOTCONN) + " " + strerror(ENOTCONN);
    // A stream without a connection reports ENOTCONN. Waiting for that here fixes its place in the
    // list that is compared below.
    reports.waitFor(unconnected);
    // The result needn't be looked at: accept blocks until the connection is there.
    connectTo(socket->getFd(), port);
    const int peer = accept(listener, nullptr, nullptr);
    socket->setCallback(&reports);
    ASSERT_EQ(write(peer, "abc", 3), 3);
    reports.waitFor("data abc");
    // Ends just the peer's sending direction. The reader sees the end of the stream, reported with
    // code 0, while the peer's descriptor stays open.
    shutdown(peer, SHUT_WR);
    reports.waitFor("error 0 socket closed");

    // Time for more reports, if there were any: another socket goes through the poller.
    sender->create(Type::Udp, false, &senderReports);
    const int senderPort = bindToLoopback(sender->getFd());
    sender->sendTo("127.0.0.1", senderPort, "x", 1);
    senderReports.waitFor("data x");
    // The second "status 0" comes from setting the callback again. The whole list is compared, so
    // an end reported twice would fail here.
    EXPECT_THAT(reports.take(), ElementsAre("status 1", "status 0", unconnected, "status 0", "data abc",
                                            "error 0 socket closed"));

    // With the listener gone, the next connection to this port is refused.
    close(listener);
    close(peer);
    // The list is empty again, so the wait below ends only because create with a null callback
    // keeps the one set before.
    socket->create(Type::Tcp, false, nullptr);
    reports.waitFor(unconnected);
    connectTo(socket->getFd(), port);
    socket->setCallback(&reports);
    reports.waitFor("error " + std::to_string(ECONNREFUSED) + " " + strerror(ECONNREFUSED));
}

}  // namespace
}  // namespace tesselplayer::base
