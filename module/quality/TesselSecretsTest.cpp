#include "module/quality/TesselSecrets.h"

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
    };
    for (const auto& [text, hidden] : cases) EXPECT_EQ(hideSecrets(text, -1), hidden);
}

TEST(Secrets, AddressesLoseTheirUsers) {
    const std::pair<const char*, const char*> cases[] = {
        {"http://me:p@ss@host/a@b?c=d@e", "http://host/a@b?c=d@e"},
        {R"({"a":"rtmp:\\/\\/me:pw@host","b":"https://you@there"})",
         R"({"a":"rtmp:\\/\\/host","b":"https://there"})"},
        {R"({"url":"http://host","mail":"me@host"})", R"({"url":"http://host","mail":"me@host"})"},
        {"@//@:/@", "@//@:/@"},
    };
    for (const auto& [text, hidden] : cases) EXPECT_EQ(hideCredentials(text), hidden);
}

}  // namespace
}  // namespace tesselplayer::module
