#include "module/net/TesselFerrio.h"

#include <gmock/gmock.h>

#include <future>

#include "api/include/OrvaneGlobalObserver.h"
#include "module/config/TesselOptionSource.h"
#include "module/net/FerrioCallbackImpl.h"
#include "tests/support/TestConfig.h"

namespace tesselplayer::module {
namespace {

TEST(Ferrio, PutsTheStreamsAddressIntoItsOwn) {
    EXPECT_EQ(TesselFerrio::getLocalPlayUrl("http://h-1.tv/a_b~c.flv?k=\xC3\xA9&x=1 2"),
              "live://127.0.0.1?u0=http%3A%2F%2Fh-1.tv%2Fa_b~c.flv%3Fk%3D%C3%A9%26x%3D1%202");
}

TEST(Ferrio, ReportsEventsToTheHostWhileItListens) {
    struct Observer : orvane::OrvaneGlobalObserver {
        void onGlobalEvent(const char* event, void* context) override {
            events += event;
            *static_cast<int*>(context) += 1;
            callback->setGlobalObserver(nullptr);  // a host may stop listening from here
        }
        std::string events;
        FerrioCallbackImpl* callback = nullptr;
    };
    FerrioCallbackImpl callback;
    const auto observer = std::make_shared<Observer>();
    observer->callback = &callback;
    int calls = 0;
    callback.onEvent(&calls, "a");
    callback.setGlobalObserver(observer);
    callback.onEvent(&calls, "b");
    callback.onEvent(&calls, "c");
    callback.setGlobalObserver(std::make_shared<Observer>());  // gone at once
    callback.onEvent(&calls, "d");
    EXPECT_EQ(observer->events, "b");
    EXPECT_EQ(calls, 1);
}

struct Proxy : FerrioWrapper {
    bool isAvailable() override { return true; }
    int64_t getInteger(int32_t) override { return 1; }
    int64_t getSessionInteger(const std::string&, int32_t command) override { return command; }
    void setSessionInteger(const std::string&, int32_t command, int64_t value) override {
        if (command == kAudioBufferMs && !std::exchange(hasBuffer, true)) bufferMs.set_value(value);
    }
    void stopSession(const std::string& session) override { stopped = session; }

    bool hasBuffer = false;
    std::promise<int64_t> bufferMs;
    std::string stopped;
};

bool acceptProtocol(int64_t) { return true; }

TEST(Ferrio, StaysOffWithoutAProxy) {
    TestConfig player;
    player.setStream("http://a.test/a.flv", R"({"FerrioConfig": {"EnableFerrio": 1}})");
    TesselFerrio& ferrio = *player.config.getFerrio();
    EXPECT_EQ(TesselFerrio::open(acceptProtocol), -999);
    EXPECT_FALSE(ferrio.process());
    EXPECT_FALSE(ferrio.prepare(true, "s", {}, -1, true, -1));
    EXPECT_FALSE(ferrio.start(nullptr));
    EXPECT_EQ(ferrio.getLogInfo().getTcpConnectTimestamp(), -1);
}

TEST(Ferrio, DecidesByTheStreamsSettings) {
    using enum TesselProtocol;
    const struct {
        const char* settings;
        TesselProtocol protocol;
        const char* obstacle;
        bool usesP2P;
    } cases[] = {
        {"{}", TCP, "ferrio not enable", false},
        {R"({"FerrioConfig": {"EnableFerrio": 1}})", TCP, "", false},
        {R"({"FerrioConfig": {"EnableFerrio": 1}})", TLS, "ferrio not support transport", false},
        {R"({"FerrioConfig": {"EnableFerrio": 1, "EnableTLS": 1}})", TLS, "", false},
        {R"({"FerrioConfig": {"EnablePcdnSchedule": 1}, "PCDNUploadEnabled": true})", TCP, "", true},
        {R"({"FerrioConfig": {"EnableFerrio": 1, "EnableP2P": 1}, "SVCEnabled": 1, "SVCOverP2P": 1})", TCP,
         "", false},
        {R"({"FerrioConfig": {"EnableFerrio": 1, "EnableP2P": 1, "FerrioNetLevelFilter": "2,-1"}})", TCP,
         "not support net type:-1", false},
    };
    Proxy proxy;
    ASSERT_EQ(TesselFerrio::open(acceptProtocol, proxy), 0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        TestConfig player;
        player.setStream("http://a.test/a.flv", c.settings);
        player.config.setFormat(TesselFormat::FLV, true);
        player.config.setProtocol(c.protocol, true);
        TesselFerrio ferrio(player.looper, &player.config, proxy);
        ferrio.setSVCEnabled(true);
        EXPECT_TRUE(ferrio.process());
        EXPECT_EQ(ferrio.isEnabled(), *c.obstacle == '\0');
        EXPECT_EQ(ferrio.isP2PEnabled(), c.usesP2P);
        EXPECT_THAT(player.config.getLoggerService().getPropertyBundle()->play.ferrio.errorMsg,
                    testing::HasSubstr(c.obstacle));
    }
    TesselFerrio::close(proxy);
}

TEST(Ferrio, TellsTheProxyTheBufferDuringASession) {
    struct Player : TesselOptionSource {
        int32_t getIntOption(const TesselOptionKey&, int32_t) const override { return 0; }
        int64_t getLongOption(const TesselOptionKey&, int64_t) const override { return 100; }
        float getFloatOption(const TesselOptionKey&, float) const override { return 0; }
        std::string getStringOption(const TesselOptionKey&, const std::string&) const override { return {}; }
    };
    const auto engine = std::make_shared<Player>();
    Proxy proxy;
    ASSERT_EQ(TesselFerrio::open(acceptProtocol, proxy), 0);
    TestConfig player;
    player.setStream("http://a.test/a.flv", R"({"FerrioConfig": {"EnableFerrio": 1}})");
    player.config.setFormat(TesselFormat::FLV, true);
    TesselFerrio ferrio(player.looper, &player.config, proxy);

    player.onPlayerThread([&] {
        EXPECT_TRUE(ferrio.process() && ferrio.prepare(true, "s", {}, -1, true, -1) && ferrio.start(engine));
    });
    EXPECT_EQ(proxy.bufferMs.get_future().get(), 300);
    EXPECT_EQ(ferrio.getLogInfo().getRaceResult(), FerrioWrapper::kRaceResult);
    player.onPlayerThread([&] { ferrio.stop(); });
    EXPECT_EQ(proxy.stopped, "s");
    EXPECT_FALSE(ferrio.isStarted());
    TesselFerrio::close(proxy);
}

}  // namespace
}  // namespace tesselplayer::module
