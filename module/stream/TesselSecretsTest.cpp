#include "module/stream/TesselSecrets.h"

#include <gtest/gtest.h>

namespace tesselplayer::module {
namespace {

TEST(Secrets, AreHiddenAtEveryDepth) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({ "header": "stays, as it is written" })", R"({ "header": "stays, as it is written" })"},
        {R"({"common":{"header":"Cookie: a","secret_key":"K"}})",
         R"({"common":{"header":"***","secret_key":"***"}})"},
        {R"({"common":"{\"header\":\"Cookie: a\"}"})", R"({"common":"{\"header\":\"***\"}"})"},
        {R"({"list":[1,{"sdk_params":"{\"SDR2HDR\":{\"AccessKey\":\"K\"}}"}]})",
         R"({"list":[1,{"sdk_params":"{\"SDR2HDR\":{\"AccessKey\":\"***\"}}"}]})"},
        {R"({"common":[{"header":"Cookie: a"}],"x":["{\"AccessKey\":\"K\"}"]})",
         R"({"common":[{"header":"***"}],"x":["{\"AccessKey\":\"***\"}"]})"},
        {R"({"common":{"secret_key":"K"},"common":{"ts":1}})", R"({"common":{"ts":1}})"},
        {R"([{"AccessKey":"K"}])", R"([{"AccessKey":"***"}])"},
        // What can't be read may be a secret as a whole.
        {R"({"AccessKey":"K",})", "18 bytes, error at byte 18"},
        {R"({"a":"{\"AccessKey\":\"K\"","b":"it's","c":"AccessKey=K"})",
         R"({"a":"16 bytes, error at byte 17","b":"it's","c":"11 bytes, error at byte 1"})"},
        {R"("{\"AccessKey\":\"K\"}")", "23 bytes, a JSON string"},
        {R"({"sdk_params":"token: K"})", R"({"sdk_params":"8 bytes, error at byte 2"})"},
    };
    for (const auto& [text, hidden] : cases) EXPECT_EQ(hideSecrets(text, -1), hidden);
}

TEST(Secrets, AreHiddenWhereNothingLooksLikeJson) {
    EXPECT_EQ(jsonForLog("token: K"), "8 bytes, error at byte 2");
    EXPECT_EQ(jsonForLog(R"({"a":"http://me:K@host"})"), R"({"a":"http://host"})");
}

TEST(Secrets, TextsOfOthersStayOnTheirLineOfTheLog) {
    EXPECT_EQ(textForLog("1.2.3.4\r\n12-27 E Orvane: \x1b[31mfake"), "1.2.3.4  12-27 E Orvane:  [31mfake");
}

TEST(Secrets, AddressesLoseTheirUsers) {
    const std::string manyAts(1 << 20, '@');  // of an outsider's text, which may not take longer for it
    const std::pair<std::string, std::string> cases[] = {
        {"http://me:p@ss@host/a@b?c=d@e", "http://host/a@b?c=d@e"},
        {R"({"a":"rtmp:\\/\\/me:pw@host","b":"https://you@there"})",
         R"({"a":"rtmp:\\/\\/host","b":"https://there"})"},
        {R"({"url":"http://host","mail":"me@host"})", R"({"url":"http://host","mail":"me@host"})"},
        {"@//@:/@", "@//@:/@"},
        {"a://b@/c@d", "a:///c@d"},
        {manyAts, manyAts},
        {"http://" + manyAts + "host", "http://host"},
    };
    for (const auto& [text, hidden] : cases) EXPECT_EQ(hideCredentials(text), hidden);
}

}  // namespace
}  // namespace tesselplayer::module
