#include "report/Tallyx.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/base/TesselTime.h"

namespace tesselplayer::depend {
namespace {

// Every test runs in a process of its own, and the library starts once for a process.

TEST(Tallyx, AnswersAtOnceWithTheIdsItWasStartedWith) {
    EXPECT_FALSE(Tallyx().init());
    EXPECT_EQ(Tallyx::getDeviceId(), 0);
    EXPECT_TRUE((Tallyx{.appid = "1234", .auto_device_id = false, .device_id = 77}.init()));
    EXPECT_TRUE((Tallyx{.appid = "5678", .auto_device_id = false, .device_id = 88}.init()));
    EXPECT_EQ(Tallyx::getAppId(), 1234);
    EXPECT_EQ(Tallyx::getDeviceId(), 77);
}

TEST(Tallyx, WakesWhoeverWaitsForTheDeviceId) {
    Tallyx{.appid = "no number"}.init();
    std::thread library([] { Tallyx::onDeviceIDUpdate(99); });
    int64_t deviceId = 0;
    while (deviceId == 0) deviceId = Tallyx::getDeviceId();  // a busy machine may start the thread late
    EXPECT_EQ(deviceId, 99);
    EXPECT_EQ(Tallyx::getAppId(), 0);
    library.join();
}

// Players ask on their own thread: a library that never answers may delay the first one, but no other.
TEST(Tallyx, WaitsForASilentLibraryOnce) {
    Tallyx{.appid = "1234"}.init();
    EXPECT_EQ(Tallyx::getDeviceId(), 0);
    const int64_t start = base::TesselTime::nowMs();
    for (int i = 0; i < 100; ++i) EXPECT_EQ(Tallyx::getDeviceId(), 0);
    EXPECT_LT(base::TesselTime::nowMs() - start, 50'000);
    Tallyx::onDeviceIDUpdate(99);
    EXPECT_EQ(Tallyx::getDeviceId(), 99);
}

}  // namespace
}  // namespace tesselplayer::depend
