// A host that runs out of threads: thread_limit_host COUNT URL [notice]
// After so many have been started the system refuses more. The play either works or ends in an error, and the
// host then releases the player, inside that notice if told so.
#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <latch>
#include <string_view>

#include "api/include/Orvane.h"

using namespace tesselplayer::orvane;

namespace {

std::atomic<int> threadsLeft = 0;
std::latch outcome(1), gone(1);
Orvane* player = nullptr;
bool releasesInNotice = false;

struct Viewer final : OrvaneObserver {
    ~Viewer() override { gone.count_down(); }
    void onError(Orvane*, const OrvaneError&) override { tell(); }
    void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame&) override { tell(); }
    void tell() {
        if (mHasTold.exchange(true)) return;
        if (releasesInNotice) Orvane::release(player);
        outcome.count_down();
    }

    std::atomic<bool> mHasTold = false;
};

}  // namespace

// Has the time asked for.
struct Settings final : ILiveSettingBundle {
    int32_t getInt(const char* key, int32_t otherwise) override {
        return key == std::string_view("plovik_enable_ntp_by_sdk") ? 1 : otherwise;
    }
    char* getString(const char* key, const char* otherwise) override {
        return strdup(key == std::string_view("plovik_ntp_servers") ? "127.0.0.1" : otherwise);
    }
    int64_t getLong(const char*, int64_t otherwise) override { return otherwise; }
    float getFloat(const char*, float otherwise) override { return otherwise; }
    bool getBool(const char*, bool otherwise) override { return otherwise; }
};

// In place of the system's, for every library of the process.
extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t* thread,
                                                             const pthread_attr_t* attributes,
                                                             void* (*function)(void*),
                                                             void* argument) noexcept {
    static const auto create =
        reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return threadsLeft-- > 0 ? create(thread, attributes, function, argument) : EAGAIN;
}

int main(int count, char** arguments) {
    threadsLeft = std::atoi(arguments[1]);
    releasesInNotice = count > 3;
    Orvane::setGlobalSettingsBundle(new Settings);
    Orvane::startNodeOptimize(OrvaneNetworkClient::defaultNetworkClient(), false);
    player = Orvane::create();
    player->setObserver(new Viewer);
    OrvaneConfiguration config;
    config.enableLiveDNS = true;
    player->setConfig(config);
    player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteBuffer);
    player->setPlayUrl(arguments[2]);
    player->play();
    outcome.wait();
    if (releasesInNotice) {  // the player may have to wait for a thread, which the next one finds
        threadsLeft = 100;
        player = Orvane::create();
    }
    Orvane::release(player);
    gone.wait();
}
