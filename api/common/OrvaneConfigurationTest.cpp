#include "api/include/OrvaneConfiguration.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

namespace tesselplayer::orvane {
namespace {

TEST(OrvaneConfiguration, CopiesAndComparesWhatItHolds) {
    OrvaneConfiguration a(std::string(70, 'k').c_str());
    EXPECT_EQ(a.projectKey, std::string(63, 'k'));
    OrvaneConfiguration b = a;
    EXPECT_EQ(a, b);
    b.enableBinarySei = true;
    EXPECT_NE(a, b);
    b = a;
    b.setProjectKey("k").setProjectKey(b.projectKey);
    EXPECT_STREQ(b.projectKey, "k");
    EXPECT_NE(a, b);

    // What lies behind the terminator doesn't count.
    OrvaneConfiguration c("k");
    EXPECT_EQ(b, c);
}

TEST(OrvaneConfiguration, KeepsItsTextForEachThread) {
    const char* text = OrvaneConfiguration("key").toString();
    std::thread([] { OrvaneConfiguration("other").toString(); }).join();
    EXPECT_STREQ(text,
                 "SarnexConfiguration{ enableSei:0,enableHardwareDecode:1,networkTimeoutMs:5000,"
                 "retryIntervalTimeMs:5000,retryMaxCount:5,enableLiveDNS:0,enableStatisticsCallback:0,"
                 "statisticsCallbackInterval:5,projectKey:key,stallRetryTimeout:60000,"
                 "enablePlaySpiltStream:0 }");
}

}  // namespace
}  // namespace tesselplayer::orvane
