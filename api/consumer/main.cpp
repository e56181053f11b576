// What a host does with the installed library: a looper, a log, a JSON document, a request, and a play.
// consumer LOG_FILE STREAM_URL FILE_URL
#include <orvane/Orvane.h>
#include <orvane/core/base/TesselCppLooper.h>
#include <orvane/core/base/TesselHandler.h>
#include <orvane/core/base/TesselLog.h>
#include <orvane/core/json/TesselJSON.h>
#include <orvane/module/net/TesselNodeOptimize.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <future>
#include <memory>
#include <string>

#include "check.h"

using namespace tesselplayer::base;
using namespace tesselplayer::orvane;

// Many programs include cpp-httplib, in some version. The linker prefers a program's functions, so the
// library has to do without it.
namespace httplib {
struct ClientImpl {
    ClientImpl(const std::string& host, int port);
};
ClientImpl::ClientImpl(const std::string&, int) { std::abort(); }
}  // namespace httplib

namespace {

struct CountLines : TesselLog::Callback {
    void onLog(const TesselLog::LogLevel&, const char*, const char*, const char*, int32_t,
               const char* message, int32_t, int64_t) override {
        if (std::string(message).find("hello 42") != std::string::npos) ++lines;
    }
    std::atomic<int> lines = 0;
};

bool downloads(const char* url) {
    struct Outcome : OrvaneNetworkClient::Callback {
        void onNetworkClientSuccess(int32_t, const char*, const char*, void*) override { isGood = true; }
        void onNetworkClientError(int32_t, const char*, void*) override {}
        bool isGood = false;
    } outcome;
    const std::unique_ptr<OrvaneNetworkClient> client(OrvaneNetworkClient::defaultNetworkClient());
    client->doRequest(url, nullptr, &outcome, nullptr);
    return outcome.isGood;
}

// Until its first picture, or until the player gives up.
bool plays(const char* url) {
    struct Observer : OrvaneObserver {
        ~Observer() override { gone.set_value(); }
        void onFirstVideoFrameRender(Orvane*, bool isFirstFrame) override {
            if (isFirstFrame) outcome.set_value(true);
        }
        void onError(Orvane*, const OrvaneError& error) override {
            if (error.errorCode == OrvaneErrorCodeGivenUp) outcome.set_value(false);
        }
        std::promise<bool> outcome;
        std::promise<void> gone;
    };
    auto* observer = new Observer;
    std::future<bool> outcome = observer->outcome.get_future();
    const std::future<void> gone = observer->gone.get_future();

    Orvane* player = Orvane::create();
    player->setObserver(observer);
    player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
    player->setPlayUrl(url);
    player->play();
    const bool hasPlayed = outcome.get();
    Orvane::release(player);
    gone.wait();
    return hasPlayed;
}

}  // namespace

int main(int, char** arguments) {
    const auto looper = std::make_shared<TesselCppLooper>("Consumer");
    const auto handler = std::make_shared<TesselHandler>(looper, nullptr, "Consumer");

    std::string order;
    std::promise<void> delayed;
    handler->post([&] { order += "a"; });
    handler->send([&] { order += "b"; });
    bool passed = check(order == "ab", "a sent task runs after a posted one, before send returns");
    const auto start = std::chrono::steady_clock::now();
    handler->postDelayed(20, [&] { delayed.set_value(); });
    delayed.get_future().wait();
    passed &=
        check(std::chrono::steady_clock::now() - start >= std::chrono::milliseconds(20), "a delayed task");
    looper->stop();

    const auto counter = std::make_shared<CountLines>();
    TesselLog::addCallback(counter, TesselLog::LogLevel::Info);
    TesselLog::setFile(arguments[1]);
    TesselLog::printf(TesselLog::LogLevel::Info, "Consumer", "hello %d", 42);
    TesselLog::flushFile();
    std::string line;
    std::getline(std::ifstream(arguments[1]), line);
    passed &= check(counter->lines == 1, "a line in the callback");
    passed &= check(line.find("hello 42") != std::string::npos, "a line in the file");

    const TesselJSONObject document(R"({"data": {"hd": {"main": {"flv": "http://host/live.flv"}}}})");
    const std::string url =
        document.getJSONObject("data").getJSONObject("hd").getJSONObject("main").getString("flv");
    passed &= check(url == "http://host/live.flv", "reading JSON");

    using tesselplayer::module::NetFamily;
    using tesselplayer::module::TesselNodeOptimize;
    const auto node = TesselNodeOptimize::getInstance().getOptimizeIp("unknown.test", NetFamily::IPV4);
    passed &= check(node.toString().find("ip=''") != std::string::npos, "asking the node optimizer");

    const OrvaneConfiguration configuration("key");
    passed &= check(std::string(configuration.toString()).find("projectKey:key") != std::string::npos,
                    "a configuration's text");
    passed &= check(downloads(arguments[3]), "a request of the library's own");
    passed &= check(plays(arguments[2]), "a play");
    return passed ? 0 : 1;
}
