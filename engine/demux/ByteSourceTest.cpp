/*
 * Opens addresses on local test servers and checks what comes back: the content, or the code of
 * the error. Each test tells a LiveOrigin how to answer, sets the HTTP options in the context of a
 * TestInput, and lets fetch() open and read in one go. Where headers matter, it then looks at the
 * last request that the server noted. The certificate file is named by an environment variable,
 * which the whole process shares, so the tests that set it unset it at their end.
 */
#include <gtest/gtest.h>

#include <future>

#include "engine/demux/TestInput.h"
#include "runtime/engine/AVNumbers.h"
#include "tests/support/LiveOrigin.h"

namespace com::zq::qxm::player {
namespace {

using test::LiveOrigin;

// The whole content, or the error as a text.
std::string fetch(TestInput& input, const std::string& url) {
    input.context.http.origin = url;
    std::unique_ptr<ByteSource> source;
    int64_t result = ByteSource::open(url, input.context, &source);
    std::vector<uint8_t> content(1000);
    if (result == 0) result = source->readFully(content);
    // A result of 0 or more is the number of bytes read, so an answer of more than 1000 bytes
    // comes back cut. A negative one becomes its decimal text, which the tests compare with
    // std::to_string of the code.
    return result < 0 ? std::to_string(result) : std::string(content.begin(), content.begin() + result);
}

TEST(ByteSource, EachFailureOfAServerHasItsCode) {
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    const struct {
        const char* name;
        LiveOrigin::Answer answer;
        int32_t error;
    } cases[] = {
        {"400", {.status = 400}, error::kHttpBadRequest},
        {"401", {.status = 401}, error::kHttpUnauthorized},
        {"403", {.status = 403}, error::kHttpForbidden},
        {"404", {.status = 404}, error::kHttpNotFound},
        {"429", {.status = 429}, error::kHttpOtherClientError},
        {"503", {.status = 503}, error::kHttpServerError},
        {"redirect loop", {302, "/again"}, error::kHttpTooManyRedirects},
        {"redirect to a local file", {302, "file:///etc/passwd"}, error::kProtocolNotFound},
        {"no answer", {}, error::kReceiveFailed},
        {"no HTTP", {.raw = "FLV\1\5"}, error::kReceiveFailed},
        {"huge status line", {.raw = "HTTP/1.1 200 " + std::string(500'000, 'x')}, error::kReceiveFailed},
        {"body cut short", {.raw = ok + "Content-Length: 9\r\n\r\nabc"}, error::kReceiveFailed},
        {"chunks cut short",
         {.raw = ok + "Transfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n"},
         error::kReceiveFailed},
        {"silent before the headers", {.staysOpen = true}, error::kReadTimeout},
        {"silent in the body", {.raw = ok + "\r\nabc", .staysOpen = true}, error::kReadTimeout},
    };
    LiveOrigin origin;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The answer for "/" also serves "/a" and "/again", so a redirect to "/again" meets the
        // same redirect each time.
        origin.setAnswer("/", c.answer);
        TestInput input;
        // Only the silent cases have to run into the timeout, so theirs is short. With a minute
        // for the others, a slow machine doesn't turn their error into kReadTimeout.
        input.context.http.timeout = std::chrono::milliseconds(c.answer.staysOpen ? 500 : 60'000);
        EXPECT_EQ(fetch(input, origin.url("/a")), std::to_string(c.error));
    }

    TestInput input;
    origin.setRefusing(true);
    EXPECT_EQ(fetch(input, origin.url("/a")), std::to_string(error::kSendFailed));
    EXPECT_EQ(fetch(input, "mem://a"), std::to_string(error::kProtocolNotFound));
}

TEST(ByteSource, PrivateHeadersStayWithTheFirstServer) {
    LiveOrigin first, second;
    second.addFile("a", "content");
    // The query has signs that a URL parser might rewrite, but it must arrive byte for byte.
    const std::string place = ':' + std::to_string(second.port()) + "/file/a?sign=a+b,c%2F";
    for (const std::string name : {"127.0.0.1", "localhost"}) {
        for (const bool keepsHost : {false, true}) {
            first.setAnswer("/", {302, "http://" + name + place});
            TestInput input;
            input.context.http.headers = {"Host: localhost:1", "Cookie: secret", "X-A: 1"};
            input.context.http.keepHost = keepsHost;
            EXPECT_EQ(fetch(input, first.url("/a")), "content");

            auto headers = first.requests().back().headers;
            EXPECT_EQ(headers["host"] + headers["cookie"] + headers["x-a"], "localhost:1secret1");
            headers = second.requests().back().headers;
            EXPECT_EQ(headers["host"] == "localhost:1", keepsHost);
            // A header that did not come reads as an empty string, so the sum is "1" only if the
            // cookie stayed behind.
            EXPECT_EQ(headers["cookie"] + headers["x-a"], "1");
            EXPECT_EQ(second.requests().back().target, "/file/a?sign=a+b,c%2F");
        }
    }
}

// Its address was chosen, and it calls itself by its name.
TEST(ByteSource, PrivateHeadersFollowARedirectToTheSameServer) {
    for (const bool tls : {false, true}) {
        LiveOrigin origin({.address = "127.0.0.2", .tls = tls});
        if (tls) setenv("SSL_CERT_FILE", origin.certificateFile().c_str(), 1);
        origin.addFile("a", "content");
        const std::string scheme = tls ? "https://" : "http://";
        const std::string place = ':' + std::to_string(origin.port()) + "/file/a";
        for (const std::string& location :
             {std::string("/file/a"), scheme + "localhost" + place, scheme + "LOCALHOST" + place}) {
            SCOPED_TRACE(location);
            origin.setAnswer("/old", {302, location});
            TestInput input;
            input.context.http.headers = {"Host: localhost", "Cookie: secret"};
            std::string url = origin.url("/old");
            // Puts user and password before the address; Basic authentication sends me:pw as
            // Base64, the text expected below.
            url.insert(url.find("127"), "me:pw@");
            EXPECT_EQ(fetch(input, url), "content");
            auto headers = origin.requests().back().headers;
            EXPECT_EQ(headers["authorization"] + headers["cookie"], "Basic bWU6cHc=secret");
        }
    }
    unsetenv("SSL_CERT_FILE");
}

TEST(ByteSource, VerifiesThePeerByTheNameOfTheHostHeader) {
    LiveOrigin origin({.address = "127.0.0.2", .tls = true});
    origin.addFile("a", "content");
    const auto fetchAs = [&](const std::string& host, bool verifies) {
        TestInput input;
        input.context.http.headers = {"Host: " + host};
        input.context.http.verifyPeer = verifies;
        return fetch(input, origin.url("/file/a"));
    };
    const std::string refused = std::to_string(error::kSendFailed);
    // The certificate's issuer is not known yet, so only an unverified connection gets through.
    EXPECT_EQ(fetchAs("live.test", true), refused);
    EXPECT_EQ(fetchAs("live.test", false), "content");

    setenv("SSL_CERT_FILE", origin.certificateFile().c_str(), 1);
    EXPECT_EQ(fetchAs("other.test", true), refused);
    // The port is no part of the name that is verified and sent in the TLS handshake.
    EXPECT_EQ(fetchAs("live.test:8443", true), "content");
    EXPECT_EQ(origin.requests().back().serverName, "live.test");
    unsetenv("SSL_CERT_FILE");
}

TEST(ByteSource, AnInterruptEndsTheWaitForASilentServer) {
    LiveOrigin origin;
    origin.setAnswer("/", {.staysOpen = true});
    TestInput input;
    // So long a timeout leaves the interrupt as the only thing that can end the wait in time.
    input.context.http.timeout = std::chrono::hours(1);
    auto result = std::async(std::launch::async, [&] { return fetch(input, origin.url("/a")); });
    // The interrupt must come when the request is out, or it would test the connecting instead of
    // the waiting.
    ASSERT_TRUE(origin.awaitRequests(1));
    input.interrupter.set();
    EXPECT_TRUE(result.get().starts_with('-'));
    EXPECT_TRUE(origin.awaitNoClients());
}

}  // namespace
}  // namespace com::zq::qxm::player
