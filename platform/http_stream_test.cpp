// Positions, redirects and the steps of a request. Failures, private headers and TLS are tested with the
// error codes that they give, in engine/demux/ByteSourceTest.cpp.
#include "platform/http_stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/LiveOrigin.h"
#include "tests/support/StuckResolver.h"

namespace platform {
namespace {

using namespace std::string_literals;

class HttpStreamTest : public testing::Test, public HttpObserver {
protected:
    HttpStreamTest() { settings.timeout = settings.resolveTimeout = std::chrono::minutes(1); }

    std::string fetch(const std::string& path, int64_t position = 0) {
        return fetchUrl(origin.url(path), position);
    }
    std::string fetchUrl(const std::string& url, int64_t position = 0) {
        if (!stream.open(url, position)) return "refused";
        std::string body;
        uint8_t bytes[2];
        while (const int64_t count = stream.read(bytes)) {
            if (count < 0) return "broken";
            body.append(bytes, bytes + count);
        }
        return body;
    }

    test::LiveOrigin origin;
    HttpSettings settings;
    Interrupter interrupter;
    HttpStream stream{settings, interrupter, *this};
    std::vector<Step> steps;
    size_t bytesReported = 0;

private:
    void onHttpStep(Step step, const std::string&) override { steps.push_back(step); }
    void onHttpBytes(size_t count) override { bytesReported += count; }
};

TEST_F(HttpStreamTest, BeginsAtThePositionWhereverTheServerBegins) {
    const auto partial = [](const std::string& range, const std::string& body) {
        return "HTTP/1.1 206 Partial\r\nContent-Range: bytes " + range +
               "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    };
    const struct {
        const char* name;
        std::string answer;
        const char* expected;
    } cases[] = {
        {"as asked", partial("3-5/6", "def"), "def"},
        {"earlier", partial("1-5/6", "bcdef"), "def"},
        {"later", partial("4-5/6", "ef"), "refused"},
        {"before the start", partial("-4-5/6", "abcdef"), "refused"},
        {"ranges ignored", "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nabcdef", "def"},
        {"after an interim answer", "HTTP/1.1 103 Early Hints\r\n\r\n" + partial("3-5/6", "def"), "def"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        origin.setAnswer("/", {.raw = c.answer});
        EXPECT_EQ(fetch("/a", 3), c.expected);
        EXPECT_EQ(origin.requests().back().headers["range"], "bytes=3-");
        EXPECT_EQ(stream.size(), 6);
    }
}

TEST_F(HttpStreamTest, DecompressesWhatWasNeverToBeCompressed) {
    const std::string hello = "\xcb\x48\xcd\xc9\xc9\x07\0"s;
    const std::string gzipped = "\x1f\x8b\x08\0\0\0\0\0\0\x03"s + hello + "\x86\xa6\x10\x36\5\0\0\0"s;
    // Each byte of 0 becomes 1032.
    const std::string bomb = "\x1f\x8b\x08\0\0\0\0\0\2\3\xec\xc1\1\1\0\0\0\x80\x90\xfe\xaf\xee\x08\x0a"s +
                             std::string(1 << 20, '\0');
    const struct {
        const char* encoding;
        std::string body, expected;
        int64_t size = -1;
    } cases[] = {
        {"gzip", gzipped, "hello"},
        {"X-GZIP", gzipped, "hello"},
        {"deflate", "\x78\x9c" + hello + "\x06\x2c\x02\x15", "hello"},
        {"deflate", hello, "hello"},
        {"gzip", "hello", "broken"},
        {"gzip", bomb, "broken"},
        {"made-up", "hello", "hello", 5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.encoding);
        origin.setAnswer(
            "/", {.raw = "HTTP/1.1 200 OK\r\nContent-Encoding: " + std::string(c.encoding) +
                         "\r\nContent-Length: " + std::to_string(c.body.size()) + "\r\n\r\n" + c.body});
        EXPECT_EQ(fetch("/a"), c.expected);
        EXPECT_EQ(stream.size(), c.size);
    }
}

TEST_F(HttpStreamTest, FollowsARelativeRedirectAndReportsTheStepsOfBothRequests) {
    origin.addFile("a", "content");
    origin.setAnswer("/old/", {302, "../file/a?b=c d"});

    EXPECT_EQ(fetch("/old/a"), "content");
    EXPECT_THAT(origin.requests().back().target, testing::MatchesRegex(R"(/file/a\?b=c(\+|%20)d)"));
    EXPECT_THAT(stream.url(), testing::StartsWith(origin.url("/file/a?")));
    EXPECT_EQ(bytesReported, 7u);

    const std::vector request = {Step::kResolving,   Step::kResolved,  Step::kSocketMade, Step::kConnected,
                                 Step::kRequestSent, Step::kFirstByte, Step::kHeadersRead};
    std::vector expected = request;
    expected.push_back(Step::kRedirected);
    std::ranges::copy(request, std::back_inserter(expected));
    EXPECT_EQ(steps, expected);
}

TEST_F(HttpStreamTest, LeavesTheSocketWhatItsReaderDoesNotNeedYet) {
    origin.addFile("a", std::string(64 << 20, 'a'));
    ASSERT_TRUE(stream.open(origin.url("/file/a")));
    std::vector<uint8_t> bytes(16 << 20);
    int64_t most = 0;
    while (const int64_t count = stream.read(bytes)) {
        ASSERT_GT(count, 0);
        most = std::max(most, count);
    }
    EXPECT_LE(most, 64 << 10);
}

TEST_F(HttpStreamTest, FindsTheAddressOfAHostThatIsAlive) {
    const std::string silent = "127.0.0.8", alsoSilent = "127.0.0.9", refusing = "127.0.0.10";
    const test::BlackHole holes[] = {{silent, origin.port()}, {alsoSilent, origin.port()}};
    origin.addFile("a", "content");
    const std::vector<std::string> cases[] = {
        {silent, "127.0.0.1"},
        {"127.0.0.1", silent},
        {refusing, silent, "::1", alsoSilent, "127.0.0.1"},
    };
    for (const std::vector<std::string>& ips : cases) {
        SCOPED_TRACE(testing::PrintToString(ips));
        const test::KnownHost host(ips);
        EXPECT_EQ(fetchUrl("http://" + host.name() + ":" + std::to_string(origin.port()) + "/file/a"),
                  "content");
    }

    settings.timeout = std::chrono::milliseconds(100);
    const test::KnownHost host({silent, alsoSilent});
    EXPECT_EQ(fetchUrl("http://" + host.name() + ":" + std::to_string(origin.port())), "refused");
    EXPECT_EQ(stream.failure(), HttpFailure::kConnect);
}

TEST_F(HttpStreamTest, TriesOnlyTheFirstFewOfManyAddresses) {
    const std::string silent = "127.0.0.8";
    const test::BlackHole hole(silent, origin.port());
    const test::KnownHost host(std::vector<std::string>(100, silent));
    settings.timeout = std::chrono::milliseconds(100);
    EXPECT_EQ(fetchUrl("http://" + host.name() + ":" + std::to_string(origin.port())), "refused");
    EXPECT_THAT(std::ranges::count(steps, Step::kSocketMade),
                testing::AllOf(testing::Ge(2), testing::Le(10)));
}

TEST_F(HttpStreamTest, LeavesAServerThatIsOfNoUseForTheNextOfItsName) {
    using std::chrono::milliseconds;
    const milliseconds longTime = std::chrono::minutes(1), shortTime(500);
    const struct {
        const char* name;
        test::LiveOrigin::Answer answer;
        bool isLeft;
        milliseconds timeout, interruptAfter;
    } cases[] = {
        {"in trouble", {.status = 503}, true, longTime, longTime},
        {"without the resource", {.status = 404}, false, longTime, longTime},
        {"closes the connection", {}, true, longTime, longTime},
        {"closes it after much",
         {.raw = "HTTP/1.1 200 OK\r\nContent-Length: 200000\r\n\r\n" + std::string(100000, 'a')},
         false,
         longTime,
         longTime},
        {"silent", {.staysOpen = true}, true, shortTime, longTime},
        {"silent until the reader gives up", {.staysOpen = true}, true, longTime, milliseconds(1500)},
        {"silent after a small packet",
         {.raw = "HTTP/1.1 200 OK\r\n\r\nFLV", .staysOpen = true},
         true,
         shortTime,
         longTime},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::vector<std::string> ips = {test::newIp(), test::newIp()};
        test::LiveOrigin first({.address = ips[0]});
        test::LiveOrigin second({.address = ips[1], .port = first.port()});
        for (test::LiveOrigin* server : {&first, &second}) server->setAnswer("/", c.answer);
        const test::KnownHost host(ips);
        settings.timeout = c.timeout;
        // Once both have failed, it is the first one's turn again.
        for (test::LiveOrigin* server : {&first, c.isLeft ? &second : &first, &first}) {
            const size_t before = server->requests().size();
            interrupter.setAfter(c.interruptAfter);
            fetchUrl("http://" + host.name() + ":" + std::to_string(first.port()));
            interrupter.reset();
            EXPECT_TRUE(server->awaitRequests(before + 1));
        }
    }
}

TEST_F(HttpStreamTest, WorksAgainAfterAnInterruptWasReset) {
    origin.addFile("a", "content");
    interrupter.set();
    EXPECT_EQ(fetch("/file/a"), "refused");
    EXPECT_EQ(stream.failure(), HttpFailure::kInterrupted);
    interrupter.reset();
    EXPECT_EQ(fetch("/file/a"), "content");
}

}  // namespace
}  // namespace platform
