/*
 * Runs lookups on numeric literals and on hosts that must fail, and compares the returned list,
 * the error code and the captured log lines.
 */
#include "core/base/TesselInetAddress.h"

#include <gmock/gmock.h>
#include <netdb.h>

#include "core/base/TesselLogCapture.h"

namespace tesselplayer::base {
namespace {

using ::testing::Contains;
using ::testing::StartsWith;

// Family 2 matches neither constant and so accepts both kinds, while "::1" under family 0 must
// give nothing because only IPv4 is asked for.
TEST(InetAddress, LiteralsResolveWithoutANetwork) {
    const struct {
        const char* host;
        int32_t family;
        const char* ip;  // empty when it can't be resolved
    } cases[] = {
        {"127.0.0.1", 0, "127.0.0.1"},     {"127.0.0.1", 2, "127.0.0.1"}, {"::1", 1, "::1"}, {"::1", 0, ""},
        {"203.0.113.7", 0, "203.0.113.7"},
    };
    for (const auto& c : cases) {
        // Starts nonzero, so a success that didn't store 0 would fail the check below.
        int32_t error = -1;
        const auto addresses = TesselInetAddress::resolve(c.host, c.family, &error);
        ASSERT_EQ(addresses.size(), *c.ip ? 1u : 0u) << c.host << " " << gai_strerror(error);
        EXPECT_EQ(error == 0, addresses.size() == 1);
        if (addresses.empty()) continue;
        EXPECT_EQ(addresses[0].ip, c.ip);
        EXPECT_EQ(addresses[0].hostName, c.host);
        EXPECT_EQ(addresses[0].isIPv4(), c.family != 1);
    }
}

TEST(InetAddress, LogsWhatCannotBeResolved) {
    TesselLogCapture log;
    for (const std::string host : {"no such name", "", "[::1"}) {
        // Starts at 0 for the opposite reason: the failure has to write its code.
        int32_t error = 0;
        EXPECT_TRUE(TesselInetAddress::posixGetAddressInfo(host, 0, true, &error).empty());
        EXPECT_NE(error, 0);
        // The timer logs when the call's scope ends, so its line is already there; an empty host
        // leaves out the bracketed label.
        const auto lines = log.take();
        EXPECT_THAT(lines, Contains("getaddrinfo '" + host + "' fail: " + gai_strerror(error)));
        EXPECT_THAT(lines, Contains(StartsWith(host.empty() ? "Scope time " : "Scope [" + host + "] time ")));
    }
}

}  // namespace
}  // namespace tesselplayer::base
