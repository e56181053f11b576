// Which server a play goes to.
#include <gmock/gmock.h>

#include "api/tests/TestHost.h"
#include "module/net/TestNetworkClient.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using std::to_string;

class Address : public PlayerTest {
protected:
    Address() { config.retryIntervalTimeMs = 30000; }  // a stall on a busy machine isn't retried
    ~Address() override { release(); }

    static std::string urlOn(const std::string& host, int port) {
        return "http://" + host + ":" + to_string(port) + "/live/" + kSample;
    }

    void play(const std::string& url, const std::string& settings = "{}", const std::string& common = "{}") {
        const Json line = Json().put("flv", url).put("sdk_params", settings);
        const Json data = Json().put("hd", Json().put("main", line));
        playDescription(Json().put("common", Json(common)).put("data", data).toString());
    }

    // The stream's own server answers every request so.
    void redirect(const std::string& ip, int port) {
        const Json answer = Json().put("ip", ip).put("port", port).put("new_args", "k=v");
        const std::string body = Json().put(urlOn("127.0.0.1", origin.port()), answer).toString();
        origin.setAnswer(
            "/", {.raw = "HTTP/1.1 200 OK\r\nContent-Length: " + to_string(body.size()) + "\r\n\r\n" + body});
    }

    test::LiveOrigin edge{{.address = "127.0.0.2", .joinAfterMs = 1500}};
};

TEST_F(Address, TakesThePortOfTheStreamDataAndTheHostsIp) {
    player->setUrlHostIP(R"({"live.test": ["127.0.0.2"]})");
    player->setProperty("SarnexKeySetBizSessionId", "b");
    play(urlOn("live.test", origin.port()) + "?z=1&t_id=7&a=2", "{}",
         R"({"http_ports": {"main": {"tcp": )" + to_string(edge.port()) + "}}}");
    ASSERT_TRUE(await({"Playing"}));
    auto request = edge.requests().at(0);
    EXPECT_EQ(request.headers["host"], "live.test");
    EXPECT_THAT(request.target, MatchesRegex(R"(.*\?z=1&a=2&_session_id=[^&]+&biz_session_id=b)"));
}

TEST_F(Address, ChecksATlsServerUnlessToldNotTo) {
    test::LiveOrigin secure({.tls = true});
    const std::string url = "HTTPS://live.test:" + to_string(secure.port()) + "/live/" + kSample;
    player->setUrlHostIP(R"({"live.test": ["127.0.0.1"]})");
    config.retryMaxCount = 0;
    play(url);
    ASSERT_TRUE(await({"error -103"}));
    EXPECT_THAT(secure.requests(), IsEmpty());

    player->stop();
    play(url, R"({"EnableCertVerify": 0})");
    ASSERT_TRUE(await({"Playing"}));

    player->stop();
    setenv("SSL_CERT_FILE", secure.certificateFile().c_str(), 1);
    play(url);
    ASSERT_TRUE(await({"Stopped", "Playing"}));
    EXPECT_EQ(secure.requests().back().serverName, "live.test");
    release();  // before the server goes
}

TEST_F(Address, FollowsThePreRedirectAndAsksAgainWhenThatServerIsDead) {
    test::LiveOrigin dead({.address = "127.0.0.3"});
    dead.setAnswer("/", {.status = 503});
    redirect("127.0.0.3", dead.port());
    journal->on("stall start", [this](Orvane*) { redirect("127.0.0.2", edge.port()); });
    config.retryIntervalTimeMs = 200;
    player->setNetworkClient(OrvaneNetworkClient::defaultNetworkClient());
    play(urlOn("127.0.0.1", origin.port()), R"({"UseRedirected": 1, "EnableClosePlayRetry": 1})");

    ASSERT_TRUE(await({"Playing"}));
    EXPECT_EQ(dead.requests().size(), 4u);
    EXPECT_THAT(edge.requests().at(0).target, HasSubstr("k=v"));
    EXPECT_THAT(origin.requests(),
                Each(Field(&test::LiveOrigin::Request::target, EndsWith("?cdn_type=dispatch"))));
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
