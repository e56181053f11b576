/*
 * Checks which address the DNS code picks, and what it reports, from tables of server answers and
 * settings. The first test feeds the redirect cache through a fake network client, and the second
 * puts the nodes into the stream data and the wish into the player's properties.
 */
#include "module/net/TesselDNS.h"

#include <gtest/gtest.h>

#include "module/net/TesselNodeRedirect.h"
#include "module/net/TestNetworkClient.h"
#include "tests/support/TestConfig.h"

namespace tesselplayer::module {
namespace {

TEST(DNS, UsesAPreRedirectWithAnIPv4Address) {
    const struct {
        const char* answer;
        TesselProtocol protocol;
        const char* ip;
        const char* port;
        // The code in the report: 1 for an address that is used, 8 for one that is turned down
        // because it is no IPv4 address.
        int32_t reported;
    } cases[] = {
        {R"("ip": "192.0.2.1", "port": 8080)", TesselProtocol::TCP, "192.0.2.1", "8080", 1},
        {R"("ip": "192.0.2.1")", TesselProtocol::TCP, "192.0.2.1", "80", 1},
        {R"("ip": "192.0.2.1")", TesselProtocol::TLS, "192.0.2.1", "", 1},
        {R"("ip": "evil.test")", TesselProtocol::TCP, "", "", 8},
    };
    const std::string url = "http://dns.test/a.flv";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer);
        TestNetworkClient server("{\"" + url + R"(": {"new_args": "k=v", )" + c.answer + "}}");
        // The cache is shared by the whole process and must be filled before the player asks. All
        // cases use the same URL, so each relies on its answer replacing the one before.
        TesselNodeRedirect::getInstance().doPreRedirect(&server, url, "");
        TestConfig player;
        player.setStream(url, R"({"UseRedirected": 1})");
        player.config.setProtocol(c.protocol, true);

        const auto result = player.config.getDNS().requestNodeOptimizer(url, "dns.test");
        EXPECT_EQ(result.ip, c.ip);
        EXPECT_EQ(result.port, c.port);
        // Without an address the new parameters must be left out too.
        EXPECT_EQ(result.newArgs, *c.ip ? "k=v" : "");
        const auto report = player.config.getLoggerService().getPropertyBundle();
        EXPECT_EQ(report->play.address.useRedirectedIp, c.reported);
        // The report names a port exactly when the redirect is used, even in the TLS case, where
        // the result's own port is empty.
        EXPECT_EQ(report->play.address.redirectedPort != "none", c.reported == 1);
    }
}

TEST(DNS, WeighsTheHostsAddressAgainstTheStreamsNodes) {
    constexpr const char* kOn = R"({"EnablePreNodeSelection": 1})";
    // The node list knows a.test alone, so b.test shows what happens when the stream has nothing
    // to offer.
    const struct {
        const char* host;
        const char* settings;
        const char* wish;
        const char* ip;
        const char* reason;
    } cases[] = {
        {"a.test", "{}", "{}", "", "toggle_off"},
        {"a.test", kOn, "{}", "192.0.2.1", "used"},
        {"b.test", kOn, "{}", "", "no_result"},
        {"a.test", R"({"EnablePreNodeSelection": 1, "PreNodeSelectionTTL": 60})", "{}", "", "over_ttl"},
        {"a.test", kOn, R"({"cdn_ip_flv": "192.0.2.2"})", "192.0.2.1", "used"},
        {"b.test", kOn, R"({"cdn_ip_flv": "192.0.2.2"})", "192.0.2.2", "real_time_ip_flv"},
        {"a.test", kOn, R"({"cdn_ip_flv": "192.0.2.2", "use_real_time_firstly": 1})", "192.0.2.2",
         "real_time_ip_flv"},
        {"b.test", kOn, R"({"cdn_ip_flv": "192.0.2.2", "check_validity": 1})", "", "no_result"},
        {"b.test", kOn, R"({"cdn_ip_flv": "name.test", "cdn_ip_tavro": "192.0.2.3"})", "", "no_result"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.host) + c.settings + c.wish);
        TestConfig player;
        // Second 1000 is long past, so the nodes expire in the case that sets a limit of 60. The
        // entry "no.ip" in front shows that texts which are no address are skipped.
        player.setStream("http://a.test/a.flv", c.settings, R"({"pre_node_selection":
            {"resolve_time": 1000, "node_infos": {"a.test": ["no.ip", "192.0.2.1"]}}})");
        // The format makes the FLV address the one to use, so cdn_ip_tavro must have no effect in
        // the last case.
        player.config.setFormat(TesselFormat::FLV, true);
        player.config.getPropertyConfig()->setString("SarnexKeySetRealtimeIP", c.wish);
        EXPECT_EQ(player.config.getDNS().getRealtimeIP(c.host), c.ip);
        EXPECT_EQ(player.config.getLoggerService().getPropertyBundle()->play.dns.preNodeSelection, c.reason);
    }
}

}  // namespace
}  // namespace tesselplayer::module
