/*
 * Runs the client against UDP servers on loopback addresses, which TimeServer plays on the test's
 * own thread. awaitRequest() has to come before any reply, because it records the client's
 * address. Timeouts of an hour keep the client's check out of a test, and short ones bring it on
 * quickly.
 */
#include "module/net/TesselNTPClient.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "core/base/TesselLogCapture.h"
#include "core/base/TesselTime.h"

namespace tesselplayer::module {
namespace {

constexpr int64_t kHourMs = 3600000;

class TimeServer {
public:
    TimeServer(const char* ip, uint16_t port) {
        sockaddr_in address{AF_INET, htons(port), {inet_addr(ip)}, {}};
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(mSocket, reinterpret_cast<sockaddr*>(&address), size), 0);
        // Port 0 lets the system choose, so the real number is read back.
        getsockname(mSocket, reinterpret_cast<sockaddr*>(&address), &size);
        mPort = ntohs(address.sin_port);
    }
    ~TimeServer() { close(mSocket); }

    uint16_t port() const { return mPort; }

    void awaitRequest() {
        char request[64];
        // The buffer is larger than a request, so that one that is too long would be noticed.
        socklen_t size = sizeof mClient;
        ASSERT_EQ(recvfrom(mSocket, request, sizeof request, 0, reinterpret_cast<sockaddr*>(&mClient), &size),
                  48);
        EXPECT_EQ(request[0], 0x1B);
    }

    // A time of 0 sends the zero stamp.
    void reply(int64_t timeMs, uint8_t stratum = 2, size_t size = 48) {
        // The first byte, 0x1C, means version 3 and mode 4, a server; the second is the stratum.
        uint32_t packet[12] = {htonl(0x1C000000 | stratum << 16)};
        if (timeMs != 0) {
            // Words 8 and 10 are bytes 32 and 40, the receive and transmit stamps. The cast wraps
            // the seconds after 2036, as the protocol does.
            packet[8] = packet[10] = htonl(static_cast<uint32_t>(timeMs / 1000 + 2208988800));
            packet[9] = packet[11] = htonl(static_cast<uint32_t>((timeMs % 1000 << 32) / 1000));
        }
        sendto(mSocket, packet, size, 0, reinterpret_cast<sockaddr*>(&mClient), sizeof mClient);
    }

    // Sends on until the client's socket is gone.
    void floodUntilRefused() {
        // Only a connected UDP socket is sure to learn from send() that the client's port is
        // closed.
        connect(mSocket, reinterpret_cast<sockaddr*>(&mClient), sizeof mClient);
        while (send(mSocket, "x", 1, 0) >= 0) std::this_thread::yield();
        EXPECT_EQ(errno, ECONNREFUSED);
    }

private:
    const int mSocket = socket(AF_INET, SOCK_DGRAM, 0);
    uint16_t mPort;
    sockaddr_in mClient{};
};

TEST(NTPClient, TakesTheFirstReplyThatHasATime) {
    // The second lies beyond the wrap of the protocol's seconds.
    for (const int64_t offsetMs : {-5 * kHourMs, 20 * 365 * 24 * kHourMs}) {
        TimeServer server("127.0.0.1", 0);
        TesselNTPClient client(
            {.port = server.port(), .replyTimeoutMs = kHourMs, .updateIntervalMs = kHourMs});
        EXPECT_FALSE(client.start());
        // A name, so that the lookup is tested too; the address it gives must match the sender of
        // the reply.
        client.setNtpServers({"localhost"});
        const int64_t startMs = base::TesselTime::currentTimeMs();
        ASSERT_TRUE(client.start());
        server.awaitRequest();
        EXPECT_EQ(client.getOffset(), 0);

        const int64_t nowMs = base::TesselTime::currentTimeMs();
        // Three packets to be refused: too short, of stratum 0 and without a time. The first two
        // are an hour off, so that accepting one would show in the result.
        server.reply(nowMs + kHourMs, 2, 47);
        server.reply(nowMs + kHourMs, 0);
        server.reply(0);
        server.reply(nowMs + offsetMs);
        while (client.getOffset() == 0) std::this_thread::yield();
        // The tolerance is the time the test took, plus 2 ms for rounding: a fraction of 1 ms is
        // read back as 0.
        EXPECT_NEAR(client.getOffset(), offsetMs, base::TesselTime::currentTimeMs() - startMs + 2);
    }
}

TEST(NTPClient, StopsListeningToAServerThatNeverEnds) {
    TimeServer server("127.0.0.1", 0);
    TesselNTPClient client({.port = server.port(), .replyTimeoutMs = 200});
    client.setNtpServers({"127.0.0.1"});
    base::TesselLogCapture log;
    client.start();
    server.awaitRequest();
    for (int i = 0; i < 100; ++i) server.reply(0);
    // A good reply still counts after a hundred refusals, which together leave one line in the
    // log.
    server.reply(base::TesselTime::currentTimeMs() + kHourMs);
    server.floodUntilRefused();
    EXPECT_NE(client.getOffset(), 0);
    EXPECT_EQ(std::ranges::count(log.take(), "NTP packet has no time"), 1);
}

TEST(NTPClient, GoesRoundTheListWhileServersAreSilent) {
    TimeServer first("127.0.0.1", 0);
    // On the same port as the first, since the client has one port for all its servers.
    TimeServer second("127.0.0.2", first.port());
    TesselNTPClient client(
        {.port = first.port(), .replyTimeoutMs = 20, .pauseAfterSilenceMs = 1, .pauseAfterFailureMs = 1});
    client.setNtpServers({"::1", "127.0.0.1", "127.0.0.2"});  // nothing can be sent to the first
    client.start();
    // The third request shows that the client went past the end of the list and over the
    // unreachable entry again.
    for (TimeServer* server : {&first, &second, &first}) server->awaitRequest();
}

}  // namespace
}  // namespace tesselplayer::module
