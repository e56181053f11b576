// Which server a play goes to.
#include <gmock/gmock.h>

#include "api/tests/TestHost.h"
#include "module/net/TestNetworkClient.h"
#include "tests/support/StuckResolver.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using std::to_string;

// Fixture for plays with more than one possible server. The two servers listen on different
// loopback addresses, so a test learns where a play went from the requests that each one recorded.
class Address : public PlayerTest {
protected:
    Address() { config.retryIntervalTimeMs = 30000; }  // a stall on a busy machine isn't retried
    // The player must be gone before edge is. Members of this class are destroyed before the base
    // class's destructor runs, so leaving the release to the base would be too late.
    ~Address() override { release(); }

    static std::string urlOn(const std::string& host, int port) {
        return "http://" + host + ":" + to_string(port) + "/live/" + kSample;
    }

    // Offers one FLV address, in HD and on the main line only. With no backup line to change to, a
    // play that recovers has done so by choosing another server for the same address. The settings
    // go in as text, while common goes in as a JSON object.
    void play(const std::string& url, const std::string& settings = "{}", const std::string& common = "{}") {
        const Json line = Json().put("flv", url).put("sdk_params", settings);
        const Json data = Json().put("hd", Json().put("main", line));
        playDescription(Json().put("common", Json(common)).put("data", data).toString());
    }

    // The stream's own server answers every request so.
    void redirect(const std::string& ip, int port) {
        // The answer is filed under the full address of the sample on origin, so it suits only a
        // play of exactly that address.
        const Json answer = Json().put("ip", ip).put("port", port).put("new_args", "k=v");
        const std::string body = Json().put(urlOn("127.0.0.1", origin.port()), answer).toString();
        origin.setAnswer(
            "/", {.raw = "HTTP/1.1 200 OK\r\nContent-Length: " + to_string(body.size()) + "\r\n\r\n" + body});
    }

    test::LiveOrigin edge{{.address = "127.0.0.2", .joinAfterMs = 1500}};
};

// The name live.test has no public address and the URL carries origin's port. Reaching edge
// therefore takes both the host's IP and the port from the stream data.
TEST_F(Address, TakesThePortOfTheStreamDataAndTheHostsIp) {
    player->setUrlHostIP(R"({"live.test": ["127.0.0.2"]})");
    player->setProperty("SarnexKeySetBizSessionId", "b");
    play(urlOn("live.test", origin.port()) + "?z=1&t_id=7&a=2", "{}",
         R"({"http_ports": {"main": {"tcp": )" + to_string(edge.port()) + "}}}");
    ASSERT_TRUE(await({"Playing"}));
    auto request = edge.requests().at(0);
    EXPECT_EQ(request.headers["host"], "live.test:" + to_string(edge.port()));
    // The parameter t_id is dropped, the others keep their order, and the two session ids are
    // appended: ?z=1&t_id=7&a=2 becomes ?z=1&a=2 and then the ids.
    EXPECT_THAT(request.target, MatchesRegex(R"(.*\?z=1&a=2&_session_id=[^&]+&biz_session_id=b)"));
}

// Plays one address four times: with a certificate that the system doesn't know, with a missing
// certificate file, with checking turned off, and with the server's own certificate as the trusted
// one. The variable changes between plays of one player, so it has to be read anew for each.
TEST_F(Address, ChecksATlsServerUnlessToldNotTo) {
    test::LiveOrigin secure({.tls = true});
    const std::string url = "HTTPS://live.test:" + to_string(secure.port()) + "/live/" + kSample;
    player->setUrlHostIP(R"({"live.test": ["127.0.0.1"]})");
    // Without retries the first failure is followed at once by error -103, which ends each refused
    // play.
    config.retryMaxCount = 0;
    play(url);
    ASSERT_TRUE(await({"error -999 SSL certificate problem", "error -103"}));
    player->stop();
    setenv("SSL_CERT_FILE", "/no/such/file", 1);
    play(url);
    ASSERT_TRUE(await({"error -999 error setting certificate", "error -103"}));
    // A refused certificate ends the handshake, so no HTTP request may have got through in the
    // first two plays.
    EXPECT_THAT(secure.requests(), IsEmpty());

    player->stop();
    // SSL_CERT_FILE still names the missing file here, which must not matter once checking is off.
    play(url, R"({"EnableCertVerify": 0})");
    ASSERT_TRUE(await({"Playing"}));

    player->stop();
    setenv("SSL_CERT_FILE", secure.certificateFile().c_str(), 1);
    play(url);
    ASSERT_TRUE(await({"Stopped", "Playing"}));
    // The connection goes to an IP, but the TLS handshake must still name the host from the URL.
    EXPECT_EQ(secure.requests().back().serverName, "live.test");
    release();  // before the server goes
}

TEST_F(Address, FollowsThePreRedirectAndAsksAgainWhenThatServerIsDead) {
    test::LiveOrigin dead({.address = "127.0.0.3"});
    dead.setAnswer("/", {.status = 503});
    redirect("127.0.0.3", dead.port());
    // The stall begins before the retry, so the new answer is in place when the player asks origin
    // again.
    journal->on("stall start", [this](Orvane*) { redirect("127.0.0.2", edge.port()); });
    config.retryIntervalTimeMs = 200;
    player->setNetworkClient(OrvaneNetworkClient::defaultNetworkClient());
    play(urlOn("127.0.0.1", origin.port()), R"({"UseRedirected": 1, "EnableClosePlayRetry": 1})");

    ASSERT_TRUE(await({"Playing"}));
    // One request only: the retry used the fresh answer and did not go back to the first one.
    EXPECT_EQ(dead.requests().size(), 1u);
    EXPECT_THAT(edge.requests().at(0).target, HasSubstr("k=v"));
    EXPECT_THAT(origin.requests(),
                Each(Field(&test::LiveOrigin::Request::target, EndsWith("?cdn_type=dispatch"))));
}

// Where an address comes from. Each source first names servers that are gone, more than there are retries.
struct Source {
    const char* name;
    // The word IPS in settings or common is replaced by a JSON object that maps the host's name to
    // the addresses.
    const char* settings = "{}";
    const char* common = "{}";
    void (*set)(Orvane&, const std::string& ips) = [](Orvane&, const std::string&) {};
    bool isSingle = false;  // it names one address, so the host's name has the live one
};

class DeadAddress : public Address, public WithParamInterface<Source> {};

TEST_P(DeadAddress, IsNeverTheEnd) {
    const std::string dead = "127.0.0.9", alive = "127.0.0.2";
    std::string allDead = '"' + dead + '"';
    for (const char* ip : {"10", "11", "12", "13", "14"}) allDead += ", \"127.0.0." + std::string(ip) + '"';
    const Source& source = GetParam();
    for (const bool isNamed : {true, false}) {
        if (isNamed && source.isSingle) continue;
        SCOPED_TRACE(isNamed);
        const test::KnownHost host({isNamed ? dead : alive});
        const std::string ips = isNamed ? allDead + ", \"" + alive + '"' : allDead;
        const std::string hostsIps = "{\"" + host.name() + "\": [" + ips + "]}";
        const auto fill = [&](std::string text) {
            if (const size_t at = text.find("IPS"); at != text.npos) text.replace(at, 3, hostsIps);
            return text;
        };
        source.set(*player, hostsIps);
        play(urlOn(host.name(), edge.port()), fill(source.settings), fill(source.common));
        // The failed connection shows that the source was really used, and the picture that the
        // player got past it.
        EXPECT_TRUE(await({line::kConnectFailed, "video true"}));
        player->stop();
    }
    // This table is shared by all players, so it is emptied for the tests that follow.
    Orvane::setHttpDNSHostIP("{}");
}

const Source kSources[] = {
    {.name = "OfAllPlayers",
     .set = [](Orvane&, const std::string& ips) { Orvane::setHttpDNSHostIP(ips.c_str()); }},
    {.name = "OfThisPlayer",
     .set = [](Orvane& player, const std::string& ips) { player.setUrlHostIP(ips.c_str()); }},
    {.name = "InTheStreamData",
     .settings = R"({"EnablePreNodeSelection": 1})",
     .common = R"({"pre_node_selection": {"node_infos": IPS}})"},
    {.name = "AtPlayTime",
     .set =
         [](Orvane& player, const std::string&) {
             player.setProperty("SarnexKeySetRealtimeIP", R"({"cdn_ip_flv": "127.0.0.9"})");
         },
     .isSingle = true},
};

INSTANTIATE_TEST_SUITE_P(Sources, DeadAddress, ValuesIn(kSources),
                         [](const auto& info) { return info.param.name; });

TEST_F(Address, PassesOverADeadNodeAndADeadRedirect) {
    const test::KnownHost host({"127.0.0.2"});
    auto* service = new module::TestNetworkClient(R"({"Result": {"NodeInfos": {")" + host.name() +
                                                  R"(": [{"IP": "127.0.0.9"}, {"IP": "127.0.0.2"}]}}})");
    const auto posts = service->journal;
    Orvane::setNodeOptimizeService("nodes.test", "7");
    Orvane::startNodeOptimize(service, false);
    // The play must not start ahead of the service's answer, or it would go straight to the name's
    // address and no connection would fail.
    posts->await(2);
    play(urlOn(host.name(), edge.port()), R"({"UseNodeOptimizer": 1})");
    EXPECT_TRUE(await({line::kConnectFailed, "video true"}));
    // Ends the node service, so that the second half depends on the redirect alone.
    Orvane::stopNodeOptimize();
    player->stop();

    const Json answer = Json().put("ip", "127.0.0.9").put("port", edge.port()).put("new_args", "k=v");
    const std::string url = urlOn(host.name(), edge.port());
    player->setNetworkClient(new module::TestNetworkClient(Json().put(url, answer).toString()));
    play(url, R"({"UseRedirected": 1})");
    EXPECT_TRUE(await({line::kConnectFailed, "video true"}));
}

TEST_F(Address, GoesToTheStreamsOwnServerWhereTheRedirectedOneLacksTheStream) {
    test::LiveOrigin lacking({.address = "127.0.0.3"});
    lacking.setAnswer("/", {.status = 404});
    const std::string url = urlOn("127.0.0.2", edge.port());
    const Json answer = Json().put("ip", "127.0.0.3").put("port", lacking.port()).put("new_args", "k=v");
    player->setNetworkClient(new module::TestNetworkClient(Json().put(url, answer).toString()));
    play(url, R"({"UseRedirected": 1})");
    EXPECT_TRUE(await({line::kNotFound, "video true"}));
    EXPECT_EQ(lacking.requests().size(), 1u);
}

// The parameter: whether the player looks the name up, or leaves that to the engine.
class AddressOfAName : public Address, public WithParamInterface<bool> {
protected:
    AddressOfAName() { config.enableLiveDNS = GetParam(); }
};

// A server that fails is left for the name's other address, but a 404 speaks of the stream and not
// of the server, so the player asks the same one again.
TEST_P(AddressOfAName, IsLeftWhereItFailsButNotForWhatItSaysOfTheStream) {
    const struct {
        const char* name;
        test::LiveOrigin::Answer answer;
        bool isLeft = true;
    } cases[] = {
        {"in trouble", {.status = 503}},
        {"closes the connection", {}},
        {"silent", {.staysOpen = true}},
        {"without the stream", {.status = 404}, false},
    };
    config.networkTimeoutMs = 500;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Fresh addresses for each case, because what the player learns about a server outlasts a
        // play and would sway the next case.
        const std::vector<std::string> ips = {test::newIp(), test::newIp()};
        test::LiveOrigin first({.address = ips[0], .joinAfterMs = 1500});
        // Both share a port, since one URL has to lead to either.
        test::LiveOrigin second({.address = ips[1], .port = first.port(), .joinAfterMs = 1500});
        first.setAnswer("/", c.answer);
        const test::KnownHost host(ips);
        play(urlOn(host.name(), first.port()), R"({"LocalDNSWaitTimeoutMs": -1})");
        ASSERT_TRUE(await({"error"}));
        // The player stays with this server, so the picture can come only if it begins to serve
        // the stream.
        if (!c.isLeft) first.clearAnswers();
        EXPECT_TRUE(await({"video true"}));
        EXPECT_EQ(second.requests().size(), c.isLeft ? 1u : 0u);
        player->stop();

        // The next play begins with the server that was of use, and stays there when that lacks the stream.
        const size_t before = first.requests().size();
        if (c.isLeft) second.setAnswer("/", {.status = 404});
        play(urlOn(host.name(), first.port()), R"({"LocalDNSWaitTimeoutMs": -1})");
        if (c.isLeft) {
            ASSERT_TRUE(await({line::kNotFound}));
        }
        second.clearAnswers();
        EXPECT_TRUE(await({"video true"}));
        EXPECT_EQ(first.requests().size() - before, c.isLeft ? 0u : 1u);
        player->stop();
    }
}

TEST_P(AddressOfAName, IsLeftWhereItFallsSilentForGood) {
    const std::vector<std::string> ips = {test::newIp(), test::newIp()};
    test::LiveOrigin first({.address = ips[0], .joinAfterMs = 1500});
    test::LiveOrigin second({.address = ips[1], .port = first.port(), .joinAfterMs = 1500});
    const test::KnownHost host(ips);
    config.retryIntervalTimeMs = 1500;
    // Far longer than the retry interval of 1.5 s, so it is not the network timeout that ends the
    // silence.
    config.networkTimeoutMs = 60000;
    play(urlOn(host.name(), first.port()), R"({"LocalDNSWaitTimeoutMs": -1})");
    ASSERT_TRUE(await({"video true"}));
    // New connections are to meet silence too; otherwise a retry could succeed on the first
    // server.
    first.setAnswer("/", {.staysOpen = true});
    first.silenceClients();
    EXPECT_TRUE(await({"stall start", "video false"}));
}

INSTANTIATE_TEST_SUITE_P(LiveDns, AddressOfAName, Bool());

TEST_F(Address, StaysWithTheFixedAddressesThatCanBeReached) {
    using Set = void (*)(const std::string& ips, Orvane&);
    const struct {
        const char* name;
        test::LiveOrigin::Answer answer;
        Set set = [](const std::string&, Orvane&) {};
        const char* settings = "{}";
    } cases[] = {
        {"of all players, in trouble",
         {.status = 503},
         [](const std::string& ips, Orvane&) { Orvane::setHttpDNSHostIP(ips.c_str()); }},
        {"of this player, closes the connection",
         {},
         [](const std::string& ips, Orvane& player) { player.setUrlHostIP(ips.c_str()); }},
        {"in the stream data, silent",
         {.staysOpen = true},
         [](const std::string&, Orvane&) {},
         R"({"DesignatedNodeInfoMap": {"HOST": {"ip": "127.0.0.3", "ips": ["127.0.0.4", "127.0.0.9"]}}})"},
    };
    config.networkTimeoutMs = 500;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        test::LiveOrigin first({.address = "127.0.0.3", .port = edge.port(), .joinAfterMs = 1500});
        test::LiveOrigin second({.address = "127.0.0.4", .port = edge.port()});
        for (test::LiveOrigin* server : {&first, &second}) server->setAnswer("/", c.answer);
        const test::KnownHost host({"127.0.0.2"});
        c.set(R"({")" + host.name() + R"(": ["127.0.0.3", "127.0.0.4", "127.0.0.9"]})", *player);
        std::string settings = c.settings;
        if (const size_t at = settings.find("HOST"); at != settings.npos)
            settings.replace(at, 4, host.name());
        play(urlOn(host.name(), edge.port()), settings);
        // Once the second has been asked, both have failed. Only the first recovers, so the
        // picture requires a return to it.
        EXPECT_TRUE(second.awaitRequests(1));
        first.clearAnswers();
        EXPECT_TRUE(await({"video true"}));
        player->stop();
        Orvane::setHttpDNSHostIP("{}");
    }
    EXPECT_THAT(edge.requests(), IsEmpty());
}

TEST_F(Address, WaitsOnlyAMomentForAServerThatDoesNotKnowThePreRedirect) {
    player->setNetworkClient(OrvaneNetworkClient::defaultNetworkClient());
    play(urlOn("127.0.0.1", origin.port()), R"({"UseRedirected": 1})");
    ASSERT_TRUE(await({"video true"}));
    const auto requests = origin.requests();
    ASSERT_EQ(requests.size(), 2u);
    constexpr std::chrono::seconds kLongestAnswer(10);
    // The default client gives up after 10 s in all, so a gap below 8 s shows that the player did
    // not wait for that.
    EXPECT_LT(requests[1].time - requests[0].time, kLongestAnswer - std::chrono::seconds(2));
}

TEST_F(Address, TakesTheNodeThatTheServiceChose) {
    auto* service =
        new module::TestNetworkClient(R"({"Result": {"NodeInfos": {"localhost": [{"IP": "127.0.0.2"}]}}})");
    const auto posts = service->journal;
    Orvane::setNodeOptimizeService("nodes.test", "7");
    Orvane::startNodeOptimize(service, false);
    posts->await(2);

    play(urlOn("localhost", edge.port()), R"({"UseNodeOptimizer": 1})");
    EXPECT_TRUE(await({"Playing"}));
    Orvane::stopNodeOptimize();
}

}  // namespace
}  // namespace tesselplayer::orvane
