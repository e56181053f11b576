// A host that ends while its player is busy: ending_host WAY DELAY_MS URL [WINDOW]
// The way is "return", "exit" (on another thread), "notice" (inside the next one) or "python" (from the end
// on the host's functions end the library's threads). The status is to be 42.
//
// ending_host player|engine THREAD WAY URL
// The functions that it gives its player use a static object. The player is made on the "main" thread or on
// "another", and the way is "return", "exit" or "release" (right before it returns).
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <semaphore>
#include <string>
#include <thread>

#include "api/include/Orvane.h"
#include "core/base/TesselLog.h"
#include "engine/front/QxFlexPlayer.h"
#include "module/config/TestSettingBundle.h"
#include "module/net/TestNetworkClient.h"

using namespace tesselplayer;
using namespace tesselplayer::orvane;
using namespace std::chrono_literals;

namespace {

constexpr int kStatus = 42;

[[noreturn]] void endOnAnotherThread() {
    std::thread([] { std::exit(kStatus); }).detach();
    for (;;) pause();
}

// ---- A host without anything to lose

std::atomic<bool> endsInNotice = false, endsThreads = false;

void endThread() {
    if (endsThreads && gettid() != getpid()) pthread_exit(nullptr);
}

struct Viewer final : OrvaneObserver {
    void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame&) override {
        if (endsInNotice.exchange(false)) std::exit(kStatus);
        endThread();
    }
    void onPlayerStatusUpdate(Orvane*, const OrvaneStatus&) override { endThread(); }
};

struct Log final : base::TesselLog::Callback {
    void onLog(const base::TesselLog::LogLevel&, const char*, const char*, const char*, int32_t, const char*,
               int32_t, int64_t) override {
        endThread();
    }
};

int endBusyPlayer(const std::string& way, int delayMs, const char* url, const char* window) {
    Orvane* player = Orvane::create();
    player->setObserver(new Viewer);
    if (window) player->setSurface(reinterpret_cast<void*>(std::stoul(window)));
    if (way == "python")
        base::TesselLog::addCallback(std::make_shared<Log>(), base::TesselLog::LogLevel::Verbose);
    if (way == "notice" || way == "python")
        player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteBuffer);
    player->setPlayUrl(url);
    player->play();
    std::this_thread::sleep_for(std::chrono::milliseconds(delayMs));
    if (way == "return") return kStatus;
    if (way == "exit") endOnAnotherThread();
    if (way == "python") {
        endsThreads = true;
        player->stop();
        std::this_thread::sleep_for(100ms);
        return kStatus;
    }
    endsInNotice = way == "notice";
    for (;;) pause();
}

// ---- A host whose functions use a static object

struct Play {
    virtual ~Play() = default;
    virtual std::string text() = 0;  // one that the library keeps for the thread
    virtual void useLate() = 0;      // does what would lead to calls of the host
    virtual void release() = 0;      // the farewells follow

    static constexpr auto kSomePictures = 200ms;
};

constinit std::atomic<Play*> play = nullptr;
constinit std::atomic<bool> isGone = false, isFaulty = false, isReleasing = false;
constinit std::atomic<int> pictures = 0;
constexpr int kPicturesBeforeObject = 2;  // so that no first call makes it
std::counting_semaphore<> farewells(0);
const std::string* textBefore = nullptr;
std::chrono::steady_clock::time_point endOfWait;  // the exit waits so long for a farewell

void reportFault(const char* fault) {
    std::fprintf(stderr, "ending_host: %s\n", fault);
    isFaulty = true;
}

// Goes before all that was made earlier, and the process lasts on for a while.
struct StaticObject {
    ~StaticObject() {
        isGone = true;
        if (Play* left = play.exchange(nullptr)) {
            if (left->text() != *textBefore) reportFault("the text was spoilt");
            left->useLate();
            isReleasing = true;
            left->release();
        }
        farewells.acquire();  // never refused
        if (isFaulty) _exit(1);
    }
};

void use(const char* function) {
    if (isGone) reportFault((function + std::string(" came when the static object had gone")).c_str());
}

void takePicture(const char* function) {
    use(function);
    if (pictures == kPicturesBeforeObject) static const StaticObject object;
    ++pictures;
}

void sayFarewell(const char* function) {
    if (std::chrono::steady_clock::now() < endOfWait) use(function);
    farewells.release();
}

class PlayerPlay final : public Play {
public:
    explicit PlayerPlay(const char* url) : mPlayer(Orvane::create()) {
        mPlayer->setObserver(new Observer);
        mPlayer->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteBuffer);
        mPlayer->setAppInfoFetcher(new AppInfo);
        mPlayer->setLiveEnsure(new Ensurer);
        mPlayer->setNetworkClient(new Client("{}"));
        static constexpr TesselNativeAudioProcessor kProcessor = {
            .onOpen = [](void*, int32_t, int32_t, int32_t) { use("onOpen"); },
            .onProcess = [](void*, TesselNativeAudioProcessor::Frame*, uint32_t,
                            int64_t) { use("onProcess"); },
            .onClose = nullptr,
            .reserved = nullptr,
            .userData = nullptr,
        };
        mPlayer->setProperty("SarnexKeySetNativeAudioProcessor", reinterpret_cast<int64_t>(&kProcessor));
        OrvaneStream stream(url);
        stream.setExtraParams(R"({"EnableNoReachCrash": 1, "NoReachCrashStr": "mark", "UseRedirected": 1,
                                  "LumetLiveBalanceConfig": {"Enable": 1, "ModelName": "m"}})");
        mPlayer->setPlayStreamData(OrvaneStreamData(&stream, 1, nullptr, 0));
        mPlayer->play();
    }

    std::string text() override { return OrvaneConfiguration().toString(); }
    void useLate() override {
        std::this_thread::sleep_for(kSomePictures);
        mPlayer->setSettingsBundle(new Settings({}));
        mPlayer->stop();
        mPlayer->play();
        mPlayer->setStreamDataInfo("", false);  // waits for the calls before
    }
    void release() override { Orvane::release(mPlayer); }

private:
    struct Observer final : OrvaneObserver {
        ~Observer() override { sayFarewell("~OrvaneObserver"); }
        void onPlayerStatusUpdate(Orvane*, const OrvaneStatus&) override { use("onPlayerStatusUpdate"); }
        void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame&) override {
            takePicture("onRenderVideoFrame");
        }
    };
    struct AppInfo final : IAppInfoFetcher {
        char* fetchAppInfo() override {
            use("fetchAppInfo");
            return strdup(R"({"app_id": "7", "app_version": "1", "did": "9", "uid": "8"})");
        }
        char* fetchInfo(const int32_t&, const std::string&) override {
            use("fetchInfo");
            return nullptr;
        }
    };
    struct Ensurer final : ILiveEnsurerListener {
        void ensureNotReachHere(const char*) override { use("ensureNotReachHere"); }
    };
    struct Client final : module::TestNetworkClient {
        using TestNetworkClient::TestNetworkClient;
        void doPost(const char* url, const char* host, const char* body, Callback* callback,
                    void* userData) override {
            use("doPost");
            TestNetworkClient::doPost(url, host, body, callback, userData);
        }
    };
    struct Settings final : module::TestSettingBundle {
        using TestSettingBundle::TestSettingBundle;
        int32_t getInt(const char* key, int32_t value) override {
            use("getInt");
            return TestSettingBundle::getInt(key, value);
        }
    };

    Orvane* mPlayer;
};

using namespace nimbrel::qxplayer;
using com::zq::plinthkit::makeRef;
using com::zq::plinthkit::RefPtr;
using com::zq::plinthkit::String;

class EnginePlay final : public Play {
public:
    explicit EnginePlay(const char* url)
        : mWindow(QxWindowFactory::fromVideoFrameCallback(
              this, [](void*, const QxVideoFrame&) { takePicture("the frame callback"); })) {
        QxOnceConfig config;
        mPlayer = QxFlexPlayer::create(config, new Notifier, nullptr);
        mPlayer->setListener(makeRef<Listener>());
        static constexpr AudioProxyFunctions kSound = {
            .open = [](QxNativeTrait*, const AudioFormatRecord*) { use("open"); },
            .process = [](QxNativeTrait*, AudioFrameRecord*) { use("process"); },
            .close = nullptr,
        };
        QxTraitObject sound(kAudioProxyTrait, new Trait(kAudioProxyTrait, 0, &kSound));
        mPlayer->setTraitObject(kAudioProxyTrait, sound);
        mWindow.bindPlayer(mPlayer);
        mPlayer->setDataSource(String::fromChars(url));
        mPlayer->play();
    }

    std::string text() override {
        return mPlayer->getQuery().getDynamicString(StringDynamicKey(option::kMetaDataInfo)).toStdString();
    }
    void useLate() override {
        std::this_thread::sleep_for(kSomePictures);
        mPlayer->pause();
        std::this_thread::sleep_for(kSomePictures);
    }
    void release() override { mPlayer->release(); }

private:
    struct Notifier final : QxNotifier {
        void notify(const com::zq::plinthkit::Function<void()>& task, int64_t) override {
            if (!isReleasing) use("notify");
            task();
        }
    };
    struct Listener final : NotifyListener {
        void onNotify(RefPtr<QxFlexPlayer>&, int32_t, int64_t, String&) override { use("onNotify"); }
        void onReleased(RefPtr<QxFlexPlayer>&, QxAVQuery&) override { sayFarewell("onReleased"); }
    };
    struct Trait final : QxNativeTrait {
        using QxNativeTrait::QxNativeTrait;
    };

    const QxWindowClient mWindow;
    RefPtr<QxFlexPlayer> mPlayer;
};

int endWithStaticObject(const std::string& kind, const std::string& thread, const std::string& way,
                        const char* url) {
    const auto makePlay = [&] {
        play = kind == "player" ? static_cast<Play*>(new PlayerPlay(url)) : new EnginePlay(url);
    };
    thread == "main" ? makePlay() : std::thread(makePlay).join();
    // Where another thread exits, the library gets ahead of the object in a later call only.
    const int wanted = kPicturesBeforeObject + (way == "exit" ? 3 : 1);
    while (pictures < wanted) std::this_thread::sleep_for(1ms);
    textBefore = new std::string(play.load()->text());
    if (way == "exit") endOnAnotherThread();
    if (way == "release") {
        isReleasing = true;
        endOfWait = std::chrono::steady_clock::now() + 500ms;
        play.exchange(nullptr)->release();
    }
    return kStatus;
}

}  // namespace

int main(int count, char** arguments) {
    const std::string first = arguments[1];
    if (first == "player" || first == "engine")
        return endWithStaticObject(first, arguments[2], arguments[3], arguments[4]);
    return endBusyPlayer(first, std::stoi(arguments[2]), arguments[3], count > 4 ? arguments[4] : nullptr);
}
