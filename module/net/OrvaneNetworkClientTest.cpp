/*
 * Runs the network client over real sockets against a local server that plays back canned answers,
 * then compares what the callback was told with what the server saw. Most tests go through get(),
 * which makes one request with a fresh client and returns what the callback wrote down. Where a
 * test needs its own method, body, time limit or size limit it runs a TesselHttpExchange directly.
 * The last two tests let a child process exit, since their subject is what a request does while
 * the process ends.
 */
#include "api/include/OrvaneNetworkClient.h"

#include <gmock/gmock.h>
#include <netinet/in.h>

#include <thread>

#include "core/base/TesselLogCapture.h"
#include "module/net/TesselHttpExchange.h"
#include "platform/broken_pipe.h"
#include "platform/library_call.h"
#include "tests/support/LiveOrigin.h"

namespace tesselplayer::module {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using base::TesselURL;
using orvane::OrvaneNetworkClient;
using test::LiveOrigin;
using testing::HasSubstr;

// Text is appended, not assigned, so a second callback for one request would show up in the
// comparison.
struct Outcome : OrvaneNetworkClient::Callback {
    void onNetworkClientSuccess(int32_t status, const char* lines, const char* body, void*) override {
        text += "success " + std::to_string(status) + " " + body;
        headers = lines;
    }
    void onNetworkClientError(int32_t status, const char* message, void*) override {
        text += "error " + std::to_string(status) + " " + message;
    }

    std::string text;
    std::string headers;
};

// The outcome is a local and the client is deleted at the end of the statement, so this counts on
// the callback having run before doRequest() returns.
Outcome get(const std::string& url, const char* host = nullptr) {
    Outcome outcome;
    std::unique_ptr<OrvaneNetworkClient>(OrvaneNetworkClient::defaultNetworkClient())
        ->doRequest(url.c_str(), host, &outcome, nullptr);
    return outcome;
}

TEST(NetworkClient, SucceedsOnlyWithStatus200) {
    // The s suffix keeps the zero bytes. Without it the string would end after three bytes instead
    // of the 25 that the Content-Length below announces.
    const std::string gzippedHello =
        "\x1f\x8b\x08\0\0\0\0\0\0\x03\xcb\x48\xcd\xc9\xc9\x07\0\x86\xa6\x10\x36\x05\0\0\0"s;
    // A status other than 200 is an error that carries the reason phrase, and a 302 is reported
    // rather than followed. The code -1 stands for an answer that could not be taken in: 3 of 9
    // promised bytes, a status line of 60000 characters, or a body of 2 MiB.
    const struct {
        std::string response;
        const char* outcome;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi", "success 200 hi"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n", "success 200 "},
        {"HTTP/1.1 200 OK\r\n\r\nuntil the end", "success 200 until the end"},
        {"HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 25\r\n\r\n" + gzippedHello,
         "success 200 hello"},
        {"HTTP/1.1 200 OK\r\nContent-Encoding: br\r\n\r\n\x0b\2\x80hello\3", "success 200 hello"},
        {"HTTP/1.1 200 OK\r\nContent-Encoding: made-up\r\n\r\nhi", "success 200 hi"},  // asked for twice
        {"HTTP/1.1 204 No Content\r\n\r\n", "error 204 No Content"},
        {"HTTP/1.1 302 Found\r\nLocation: /file/h264_aac.flv\r\nContent-Length: 0\r\n\r\n",
         "error 302 Found"},
        {"HTTP/1.1 404 Not Found\r\nContent-Length: 1\r\n\r\n?", "error 404 Not Found"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\ncut", "error -1 network error"},
        {"HTTP/1.1 200 " + std::string(60000, 'K') + "\r\n\r\n", "error -1 network error"},
        {"HTTP/1.1 100 Go\r\n\r\nHTTP/1.1 200 " + std::string(60000, 'K') + "\r\n\r\n",
         "error -1 network error"},
        {"HTTP/1.1 200 OK\r\n\r\n" + std::string(2 << 20, 'x'), "error -1 network error"},
    };
    LiveOrigin origin;
    for (const auto& c : cases) {
        // Some answers are up to 2 MiB long, so the trace shows just their start.
        SCOPED_TRACE(c.response.substr(0, 40));
        origin.setAnswer("/", {.raw = c.response});
        EXPECT_EQ(get(origin.url("/x")).text, c.outcome);
    }
    // 13 cases make 14 requests: the unknown encoding accounts for the additional one. This also
    // shows that neither the redirect nor the failed answers cause another request.
    EXPECT_EQ(origin.requests().size(), std::size(cases) + 1);

    origin.setRefusing(true);
    EXPECT_EQ(get(origin.url("/x")).text, "error -1 network error");
    EXPECT_EQ(get("ftp://127.0.0.1/x").text, "error -1 invalid request url");
}

TEST(NetworkClient, SendsTheAddressAsItWasGiven) {
    LiveOrigin origin;
    origin.setAnswer("/", {.raw = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"});
    const std::string server = "127.0.0.1:" + std::to_string(origin.port());
    base::TesselLogCapture log;

    // The two calls hand over header lines with different ends, "\r\n" from doRequest() and "\n"
    // from doPost(), and both forms are pinned here.
    EXPECT_EQ(get("http://m%40e:pw@" + server + "?sign=a+b,c;d e\r\n#top", "live.test").headers,
              "Content-Length: 0\r\n");
    Outcome posted;
    std::unique_ptr<OrvaneNetworkClient>(OrvaneNetworkClient::defaultNetworkClient())
        ->doPost(origin.url("/p").c_str(), "a\r\nb: c", "", &posted, nullptr);
    EXPECT_EQ(posted.headers, "Content-Length: 0\n");

    auto requests = origin.requests();
    ASSERT_EQ(requests.size(), 2u);
    // The space and the line break are escaped, since raw they would end the target or the line.
    // The signs + , ; stay as given, the fragment is dropped, and a missing path becomes "/".
    EXPECT_EQ(requests[0].target, "/?sign=a+b,c;d%20e%0D%0A");
    EXPECT_EQ(requests[0].headers["host"], "live.test");
    EXPECT_EQ(requests[0].headers["authorization"], "Basic bSU0MGU6cHc=");
    // The host given to doPost() holds a line break, so the server of the URL is named instead and
    // no header "b" comes of it.
    EXPECT_EQ(requests[1].headers["host"], server);
    EXPECT_FALSE(requests[1].headers.contains("b"));
    EXPECT_EQ(requests[1].headers["content-type"], "application/json; charset=utf-8");
    EXPECT_THAT(log.take(), Each(Not(HasSubstr("pw"))));
}

TEST(NetworkClient, ChecksATlsPeerAgainstTheHostName) {
    LiveOrigin origin({.tls = true});
    origin.addFile("a", "secure");
    const std::string url = "https://127.0.0.1:" + std::to_string(origin.port()) + "/file/a";
    EXPECT_EQ(get(url, "localhost").text, "error -1 network error");

    // The first request must come before this line: the host name fits there, and what fails is a
    // certificate that nobody vouches for. From here on just the name can be at fault.
    setenv("SSL_CERT_FILE", origin.certificateFile().c_str(), 1);
    EXPECT_EQ(get(url, "other.test").text, "error -1 network error");
    EXPECT_EQ(get(url, "localhost").text, "success 200 secure");
    // The two refused handshakes never got as far as a request, so the server counts one. Its
    // server name is the host passed in, not the IP in the URL.
    ASSERT_EQ(origin.requests().size(), 1u);
    EXPECT_EQ(origin.requests()[0].serverName, "localhost");
}

TEST(NetworkClient, TakesNoOtherNameForThatOfTheHost) {
    // The alternative name decides: with "live.test" in the first string but DNS:other.test in the
    // second, live.test is refused. A wildcard stands for one label, so *.live.test covers
    // a.live.test but not a.b.live.test. Case and port of the host do not matter, and with an
    // empty host the certificate has to name the IP.
    const struct {
        test::TlsNames names;
        const char* host;
        bool isAccepted;
    } cases[] = {
        {{"live.test", "DNS:other.test"}, "live.test", false},
        {{"live.test", "DNS:*.*"}, "live.test", false},
        {{"live.test", "DNS:*.live.test"}, "a.b.live.test", false},
        {{"live.test", "DNS:live.test"}, "", false},  // by its IP
        {{"live.test", "IP:127.0.0.1"}, "", true},
        {{"other.test", "DNS:live.test"}, "LIVE.Test:8443", true},
        {{"other.test", "DNS:*.live.test"}, "a.live.test", true},
    };
    for (const auto& [names, host, isAccepted] : cases) {
        SCOPED_TRACE(names.alternative + " for " + host);
        LiveOrigin origin({.tls = true, .tlsNames = names});
        origin.addFile("a", "secure");
        setenv("SSL_CERT_FILE", origin.certificateFile().c_str(), 1);
        EXPECT_EQ(get(origin.url("/file/a"), host).text,
                  isAccepted ? "success 200 secure" : "error -1 network error");
    }
}

TEST(NetworkClient, SurvivesATlsServerThatHangsUpOnAPost) {
    const test::TlsIdentity identity;
    setenv("SSL_CERT_FILE", identity.certificateFile().c_str(), 1);
    // The default action of SIGPIPE ends the process, so the test survives only if the exchange
    // itself deals with writing to a closed connection.
    signal(SIGPIPE, SIG_DFL);
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    // Port 0 lets the system pick a free one, which getsockname() reads back below.
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof address;
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    // The socket listens before the thread starts, so the client can connect whichever runs first.
    // The thread is joined on leaving the test, before the identity it uses is destroyed.
    std::jthread server([&] {
        const platform::BrokenPipeGuard guard;
        test::Connection connection(accept(listener, nullptr, nullptr));
        EXPECT_TRUE(connection.acceptTls(identity));
        connection.finish();
        close(listener);
    });

    TesselHttpExchange exchange;
    exchange.method = "POST";
    // 32 MiB is meant to exceed what the socket buffers take, so that the client is still writing
    // when the server hangs up.
    exchange.body.assign(32 << 20, 'x');
    EXPECT_FALSE(exchange.run(TesselURL("https://127.0.0.1:" + std::to_string(ntohs(address.sin_port)))));
}

TEST(NetworkClient, GivesUpOnAStreamThatNeverEnds) {
    LiveOrigin origin;
    TesselHttpExchange exchange;
    exchange.totalTimeout = 300ms;
    // The size limit is out of reach, which leaves the 300 ms as the limit that ends the run.
    exchange.maxBodyBytes = SIZE_MAX / 2;
    EXPECT_FALSE(exchange.run(TesselURL(origin.url("/live/audio_only.flv"))));
}

TEST(NetworkClient, AnswersNobodyOnceTheProcessEnds) {
    // Either callback would turn the exit code into 1, where the test expects 0.
    struct Host : OrvaneNetworkClient::Callback {
        void onNetworkClientSuccess(int32_t, const char*, const char*, void*) override { _exit(1); }
        void onNetworkClientError(int32_t, const char*, void*) override { _exit(1); }
    };
    const auto exitMeanwhile = [] {
        // Static, because a handler for atexit() cannot capture. The handler is registered after
        // it and thus runs before its destructor, which would terminate the process if the thread
        // were still unjoined.
        static std::thread request;
        std::atexit([] {
            request.join();
            _exit(0);
        });
        // std::exit() does not destroy locals, so the server goes on sending while the exit
        // handlers run.
        LiveOrigin origin;
        request = std::thread([url = origin.url("/live/audio_only.flv")] {
            Host host;
            std::unique_ptr<OrvaneNetworkClient>(OrvaneNetworkClient::defaultNetworkClient())
                ->doRequest(url.c_str(), "", &host, nullptr);
        });
        while (origin.requests().empty()) std::this_thread::sleep_for(1ms);
        std::exit(0);
    };
    EXPECT_EXIT(exitMeanwhile(), testing::ExitedWithCode(0), "");
}

TEST(NetworkClient, AsksNobodyOnceTheProcessEnds) {
    LiveOrigin origin;
    static const std::string url = origin.url("/file/audio_only.flv");
    const auto askAtExit = [] {
        std::atexit([] {
            TesselHttpExchange exchange;
            // With an hour to spare, a prompt end shows that the exchange gave up because the
            // process is exiting, not because its time ran out.
            exchange.totalTimeout = 1h;
            _exit(exchange.run(TesselURL(url)) ? 1 : 0);
        });
        platform::prepareExit();
        std::exit(0);
    };
    EXPECT_EXIT(askAtExit(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace tesselplayer::module
