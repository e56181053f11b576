// What is posted, and when again, is tested from above, in report/TesselEventLogTest.cpp.
#include "platform/beaconry.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <semaphore>

#include "tests/support/LiveOrigin.h"
#include "tests/support/StuckResolver.h"

namespace beaconry {
namespace {

TEST(Beaconry, PostsOverHttpsToAVerifiedPeerOnly) {
    static std::counting_semaphore<> losses(0);
    test::LiveOrigin origin({.tls = true});
    origin.setAnswer("/", {.status = 200});
    const auto post = [&] {
        const std::string addressWithoutScheme = "127.0.0.1:" + std::to_string(origin.port()) + "/events";
        BeaconryInit(addressWithoutScheme, [](const std::string&) { losses.release(); });
        TickvaneSend(Kind::kEvent, "event");
    };

    post();
    losses.acquire();
    EXPECT_TRUE(origin.requests().empty());

    setenv("SSL_CERT_FILE", origin.certificateFile().c_str(), 1);
    post();
    ASSERT_TRUE(origin.awaitRequests(1));
    EXPECT_EQ(origin.requests()[0].target, "/events");
    BeaconryDestroy();
    unsetenv("SSL_CERT_FILE");
}

// Another thread may be inside the TLS library while the process forks.
TEST(Beaconry, LeavesItsConnectionToTheParentOfAForkedChild) {
    test::LiveOrigin origin({.tls = true});
    origin.setAnswer("/", {.status = 200});
    setenv("SSL_CERT_FILE", origin.certificateFile().c_str(), 1);
    BeaconryInit(origin.url("/"), nullptr);
    TickvaneSend(Kind::kEvent, "event");
    ASSERT_TRUE(origin.awaitRequests(1));
    const auto useInChild = [] {
        alarm(60);
        TickvaneSend(Kind::kEvent, "event");
        BeaconryDestroy();
        _exit(0);
    };
    EXPECT_EXIT(useInChild(), testing::ExitedWithCode(0), "");
    TickvaneSend(Kind::kEvent, "event");
    BeaconryDestroy();
    EXPECT_EQ(origin.requests().size(), 2u);
}

TEST(Beaconry, StopsReadingAnEndlessAnswer) {
    static std::counting_semaphore<> losses(0);
    test::LiveOrigin origin;
    origin.setAnswer("/", {.raw = "HTTP/1.1 200 OK\r\n\r\n", .repeated = std::string(100000, 'x')});
    BeaconryInit(origin.url("/"), [](const std::string&) { losses.release(); });
    TickvaneSend(Kind::kEvent, "event");
    ASSERT_TRUE(origin.awaitRequests(1));
    EXPECT_TRUE(origin.awaitNoClients());
    BeaconryDestroy();
    EXPECT_FALSE(losses.try_acquire());
    EXPECT_EQ(origin.requests().size(), 1u);
}

TEST(Beaconry, LeavesAReceiverAloneForAsLongAsItAsks) {
    test::LiveOrigin origin;
    origin.setAnswer("/", {.raw = "HTTP/1.1 429 Later\r\nRetry-After: 1\r\nContent-Length: 0\r\n\r\n"});
    BeaconryInit(origin.url("/"), nullptr);
    TickvaneSend(Kind::kEvent, "event");
    ASSERT_TRUE(origin.awaitRequests(2));
    EXPECT_GE(origin.requests()[1].time - origin.requests()[0].time, std::chrono::seconds(1));
    BeaconryDestroy();
}

TEST(Beaconry, OutlastsADeadNameServer) {
    constexpr std::chrono::milliseconds kUntilTheNextIsAsked{5000};
    const test::KnownHost host({"127.0.0.1"}, kUntilTheNextIsAsked);
    test::LiveOrigin origin;
    origin.setAnswer("/", {.status = 200});
    BeaconryInit("http://" + host.name() + ":" + std::to_string(origin.port()), nullptr);
    TickvaneSend(Kind::kEvent, "event");
    EXPECT_TRUE(origin.awaitRequests(1));
    BeaconryDestroy();
}

}  // namespace
}  // namespace beaconry
