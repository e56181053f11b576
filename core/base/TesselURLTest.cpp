/*
 * Checks the URL parts, the text built from them and the merging of queries, mostly with tables of
 * inputs and results. Most cases are odd or broken texts, because the parser reports no errors and
 * its handling of them is part of what callers see. The merging tests also read the log, where a
 * replaced value has to leave a line.
 */
#include "core/base/TesselURL.h"

#include <gmock/gmock.h>

#include "core/base/TesselLogCapture.h"

namespace tesselplayer::base {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

// Besides the plain form, the cases fix what happens at the limits: a port above 65535 or with a
// sign stays in the host, an unclosed bracket or a line break empties the host, and a text without
// "://" may still have a scheme.
TEST(URL, SplitsIntoItsParts) {
    const struct {
        std::string url;
        std::vector<std::string> parts;  // scheme, user, password, host, port, path, query, fragment
    } cases[] = {
        {"s://u:p:q@h:1/p/x?q=1?#f#g", {"s", "u", "p:q", "h", "1", "/p/x", "q=1?", "f#g"}},
        {"s://a@b@h/", {"s", "a@b", "", "h", "", "/", "", ""}},
        {"s://[::1]:80/a", {"s", "", "", "::1", "80", "/a", "", ""}},
        {"s://[::1]x/", {"s", "", "", "::1", "", "/", "", ""}},
        {"s://[::1/", {"s", "", "", "", "", "/", "", ""}},
        {"s://h:abc/x", {"s", "", "", "h:abc", "", "/x", "", ""}},
        {"s://h:65536", {"s", "", "", "h:65536", "", "", "", ""}},
        {"s://h:-1", {"s", "", "", "h:-1", "", "", "", ""}},
        {"s://h:+1", {"s", "", "", "h:+1", "", "", "", ""}},
        {"s://h?q#f", {"s", "", "", "h", "", "", "q", "f"}},
        {"h/x?y", {"", "", "", "h", "", "/x", "y", ""}},
        {"h:8080", {"h", "", "", "8080", "", "", "", ""}},
        {"://h", {"", "", "", "h", "", "", "", ""}},
        {"s://h\r\nX-Evil: 1/x", {"s", "", "", "", "", "/x", "", ""}},
        {"", {"", "", "", "", "", "", "", ""}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        TesselURL url(c.url);
        const std::vector<std::string> parts = {url.scheme, url.user, url.password, url.host,
                                                url.port,   url.path, url.query,    url.fragment};
        EXPECT_EQ(parts, c.parts);
        EXPECT_EQ(url.isValid(), !c.parts[3].empty());
        // Holds even for unusable texts, since a URL without changes returns the text it was given
        // and builds nothing.
        EXPECT_EQ(url.toString(true, true, true), c.url);
    }
}

TEST(URL, IsBuiltAgainFromItsParts) {
    TesselURL url("s://u:p@[::1]:80/a?q=1#f");
    EXPECT_EQ(url.origin(), "s://u:p@[::1]:80");
    url.setHost("::2");
    url.setScheme("t");
    EXPECT_EQ(url.toString(true, true, true), "t://u:p@[::2]:80/a?q=1#f");
    EXPECT_EQ(url.toString(true, false, true), "t://u:p@[::2]/a?q=1#f");
    // Leaving out the query leaves out the fragment too, and the user info stays although the
    // scheme goes.
    EXPECT_EQ(url.toString(false, false, false), "u:p@[::2]/a");
    EXPECT_EQ(url.toString(true, true, true), "t://u:p@[::2]:80/a?q=1#f") << "not the partial text before";
    EXPECT_EQ(TesselURL::escape("a b/~"), "a%20b%2F~");
}

TEST(URL, MergesQueries) {
    EXPECT_THAT(TesselURL("s://h?a=1&b=2&a=3&c=x=y").parseQuery(),
                UnorderedElementsAre(Pair("a", "3"), Pair("b", "2"), Pair("c", "x=y")));
    // "tail" has no "=" after it, so it is missing from the map; the cases below show that it
    // still survives a merge.
    EXPECT_THAT(TesselURL("s://h?flag&x=1&tail").parseQuery(), ElementsAre(Pair("flag&x", "1")));

    TesselLogCapture log;
    TesselURL url("s://h?a=1");
    // The same value again is no replacement and must not be logged.
    TesselURLManager::appendQuery(url, {{"a", "1"}});
    EXPECT_THAT(log.take(), IsEmpty());
    TesselURLManager::appendQuery(url, {{"a", "2"}});
    EXPECT_THAT(log.take(), ElementsAre("Replacing existing query parameter: a, from 1 to 2"));
    EXPECT_EQ(url.toString(true, true, true), "s://h?a=2");

    // An empty query or a trailing "&" must not leave a stray separator, and pieces without "="
    // move behind the parameters.
    const std::pair<const char*, const char*> cases[] = {
        {"s://h", "s://h?a=2"},
        {"s://h?", "s://h?a=2"},
        {"s://h?a=1&", "s://h?a=2"},
        {"s://h?t", "s://h?a=2&t"},
        {"s://h?a=1&t&u", "s://h?a=2&t&u"},
    };
    for (const auto& [before, after] : cases) {
        TesselURL merged(before);
        TesselURLManager::appendQuery(merged, {{"a", "2"}});
        EXPECT_EQ(merged.toString(true, true, true), after);
    }
}

}  // namespace
}  // namespace tesselplayer::base
