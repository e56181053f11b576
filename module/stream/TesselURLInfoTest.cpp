#include "module/stream/TesselURLInfo.h"

#include <gmock/gmock.h>

#include "core/base/TesselLogCapture.h"

namespace tesselplayer::module {
namespace {

using ::testing::ElementsAre;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

TEST(URLInfo, BuildsWithTheChosenParts) {
    const std::string plain = "http://user:pw@cdn.example.com/live/a.flv?k=1#top";
    const struct {
        const char* ip;
        const char* scheme;
        const char* port;
        bool useIp, withQuery, withPort;
        const char* url;
    } cases[] = {
        {"", "", "", true, true, true, "http://user:pw@cdn.example.com:80/live/a.flv?k=1#top"},
        {"", "", "", true, true, false, "http://user:pw@cdn.example.com/live/a.flv?k=1#top"},
        {"192.0.2.7", "https", "443", true, false, true, "https://user:pw@192.0.2.7:443/live/a.flv"},
        {"192.0.2.7", "", "", false, true, false, "http://user:pw@cdn.example.com/live/a.flv?k=1#top"},
        {"2001:db8::1", "", "8080", true, false, true, "http://user:pw@[2001:db8::1]:8080/live/a.flv"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        TesselURLInfo info;
        info.setUrl(plain);
        info.setIp(c.ip);
        info.setScheme(c.scheme);
        info.setPort(c.port);
        EXPECT_EQ(info.buildUrl(c.useIp, c.withQuery, c.withPort), c.url);
        EXPECT_EQ(info.getHeaders().contains("Host"), *c.ip != '\0');
        EXPECT_EQ(info.getOriginUrl(), plain);
        info.reset();
        EXPECT_EQ(info.buildUrl(true, true, true), "");
    }
}

TEST(URLInfo, MergesQueryParameters) {
    TesselURLInfo info;
    info.setUrl("http://h/a?a=1");
    info.setUrl("http://h/b?b=2");
    info.appendQuery("=&flag&c=x=y&==d=4&e=&=&b=9", false);
    EXPECT_THAT(info.getQueries(), UnorderedElementsAre(Pair("a", "1"), Pair("b", "2"), Pair("c", "x=y"),
                                                        Pair("d", "4"), Pair("e", "")));

    base::TesselLogCapture log(base::TesselLog::LogLevel::Debug);
    info.appendQuery("b", "3", false);
    info.removeQuery("none");
    EXPECT_THAT(log.take(), ElementsAre("key b already exists", "key none not found"));

    info.clearQueries();
    info.appendQuery("b", "3", true);
    EXPECT_EQ(info.buildUrl(true, true, false), "http://h/b?b=3");

    // A value as long as this once took as many nested calls to split.
    const std::string value(1'000'000, 'v');
    info.appendQuery("long=" + value, true);
    EXPECT_EQ(info.getQueries().at("long"), value);
}

}  // namespace
}  // namespace tesselplayer::module
