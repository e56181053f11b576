/*
 * Puts questions to the one process-wide TesselNodeRedirect and reads back what it kept.
 * TestNetworkClient answers before doPreRedirect returns, so the tests need no waiting. The cache
 * isn't emptied between tests, so they replace, remove or push out answers instead of relying on
 * an empty start.
 */
#include "module/net/TesselNodeRedirect.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "core/base/TesselLogCapture.h"
#include "module/net/TestNetworkClient.h"

namespace tesselplayer::module {
namespace {

using enum TesselNodeRedirect::Outcome;

void answer(const std::string& url, const std::string& json) {
    TestNetworkClient server("{\"" + url + "\": " + json + "}");
    ASSERT_TRUE(TesselNodeRedirect::getInstance().doPreRedirect(&server, url, ""));
    EXPECT_EQ(server.journal->requests.at(0).url, url + "?cdn_type=dispatch");
}

TEST(NodeRedirect, JudgesAnswers) {
    const struct {
        std::string json;
        int64_t ageSeconds;
        TesselNodeRedirect::Outcome outcome;
        int32_t port;
    } cases[] = {
        {R"({"ip": "192.0.2.1", "new_args": "k=v"})", 0, kUsable, 80},
        {R"({"ip": "192.0.2.1", "new_args": "k=v"})", 300, kExpired, 80},
        {R"({"ip": "192.0.2.1"})", 0, kNoRedirect, 80},
        {R"({"ip": "192.0.2.1", "new_args": ")" + std::string(10000, 'a') + "\"}", 0, kNoRedirect, 80},
        {R"({"redirect": true})", 0, kNoIp, 80},
        {R"({"redirect": true, "ip": ")" + std::string(10000, '1') + "\"}", 0, kNoIp, 80},
        {R"({"redirect": true, "ip": "192.0.2.1", "port": 0, "ttl": 0})", 0, kUsable, 80},
        {R"({"redirect": true, "ip": "192.0.2.1", "port": 81, "ttl": 2147483647})", 86400, kUsable, 81},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.json);
        answer("http://live.test/app/a.flv", c.json);
        // This address differs from the asked one in scheme, port, extension and query and has an
        // IP for a host, so only live.test and the path lead to the answer. The age moves the
        // clock that is passed in: 300 becomes 300000 ms from now.
        const auto info = TesselNodeRedirect::getInstance().getRedirectInfo(
            "https://192.0.2.7:8080/app/a.m3u8?x=1", "live.test", false, false,
            base::TesselTime::nowMs() + c.ageSeconds * 1000);
        EXPECT_EQ(info.useRedirectedIp, c.outcome);
        EXPECT_EQ(info.port, c.port);
    }
}

TEST(NodeRedirect, AServerSpeaksForItsOwnHostOnly) {
    const struct {
        const char* url;
        bool isKept;
    } cases[] = {
        {"http://mine.test/app/a.flv", true},
        {"https://MINE.test:8443/app/b.flv", true},
        {"http://other.test/app/a.flv", false},
        {"http://mine.test@other.test/app/b.flv", false},
        {"http://mine.test.other.test/app/a.flv", false},
    };
    for (const auto& [url, isKept] : cases) {
        SCOPED_TRACE(url);
        TestNetworkClient server("{\"" + std::string(url) + R"(": {"redirect": true, "ip": "192.0.2.1"}})");
        TesselNodeRedirect& redirects = TesselNodeRedirect::getInstance();
        redirects.doPreRedirect(&server, "http://192.0.2.7/app/a.flv", "mine.test");
        EXPECT_EQ(redirects.removeRedirectInfo(url, isKept ? "mine.test" : ""), isKept);
    }
}

TEST(NodeRedirect, ANestedAnswerDoesNotFillTheMemory) {
    // A high-water mark, so the difference shows only growth beyond the earlier peak.
    const auto peakKb = [] {
        rusage usage = {};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    // 400 levels around about 1 MB of text: a copy held for each level would take some 400 MB and
    // break the limit below.
    std::string nested(400, '[');
    for (int i = 0; i < 500'000; ++i) nested += "0,";
    nested += '0' + std::string(400, ']');
    const base::TesselLogCapture log;
    const auto beforeKb = peakKb();
    answer("http://live.test/app/a.flv", nested);
    EXPECT_LT(peakKb() - beforeKb, 300'000);
}

// Answers 0 to 49 fill the cache. Asking 0 again makes it the newest, so 50 pushes out 1, and 0
// and 2 stay.
TEST(NodeRedirect, ForgetsTheOldestAnswerFirst) {
    const auto url = [](int number) { return "http://order.test/" + std::to_string(number); };
    for (int i = 0; i < 50; ++i) answer(url(i), "{}");
    answer(url(0), "{}");
    answer(url(50), "{}");
    EXPECT_TRUE(TesselNodeRedirect::getInstance().removeRedirectInfo(url(0), ""));
    EXPECT_FALSE(TesselNodeRedirect::getInstance().removeRedirectInfo(url(1), ""));
    EXPECT_TRUE(TesselNodeRedirect::getInstance().removeRedirectInfo(url(2), ""));
}

}  // namespace
}  // namespace tesselplayer::module
