// What a host may do in the functions that it hands to the library, and while one of its threads is in them.
#include <gmock/gmock.h>

#include <cstring>
#include <latch>

#include "api/tests/HeldLocks.h"
#include "api/tests/TestHost.h"
#include "core/base/TesselLog.h"
#include "module/config/TestSettingBundle.h"
#include "module/net/TestNetworkClient.h"
#include "tests/support/TemporaryFolder.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using test::HostFunction;
using Level = base::TesselLog::LogLevel;

class HostFunctions : public PlayerTest {
protected:
    // Makes a player that reports to the fixture's journal and hands out its pictures. Tests call
    // it after releasing the fixture's own player, when the new one should meet other settings or
    // a log that is held up.
    void makePlayer() {
        player = Orvane::create();
        player->setObserver(newObserver(journal));
        player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
    }
};

// ---- None runs under a lock. The fixture watches the observer and the log in every test.

struct Settings final : module::TestSettingBundle {
    using TestSettingBundle::TestSettingBundle;
    // The check happens as the body begins, so it covers whichever thread and call lets go of the
    // object. The other host classes below do the same.
    ~Settings() override { const HostFunction running("~ILiveSettingBundle"); }
    char* getString(const char* key, const char* value) override {
        // The key serves as the name, so a failure tells which setting was read under a lock. The
        // object lives until the base class has answered.
        const HostFunction running(key);
        return TestSettingBundle::getString(key, value);
    }
    float getFloat(const char* key, float value) override {
        const HostFunction running(key);
        return TestSettingBundle::getFloat(key, value);
    }
    int32_t getInt(const char* key, int32_t value) override {
        const HostFunction running(key);
        return TestSettingBundle::getInt(key, value);
    }
    bool getBool(const char* key, bool value) override {
        const HostFunction running(key);
        return TestSettingBundle::getBool(key, value);
    }
};

struct AppInfo final : IAppInfoFetcher {
    ~AppInfo() override { const HostFunction running("~IAppInfoFetcher"); }
    char* fetchAppInfo() override {
        const HostFunction running("fetchAppInfo");
        // Each call hands out a fresh copy on the heap, not the literal itself.
        return strdup(R"({"app_id": "7", "app_version": "1", "did": "9", "uid": "8"})");
    }
    char* fetchInfo(const int32_t&, const std::string&) override {
        const HostFunction running("fetchInfo");
        return strdup(R"({"status": 1, "path": "/none"})");
    }
};

struct Ensurer final : ILiveEnsurerListener {
    ~Ensurer() override { const HostFunction running("~ILiveEnsurerListener"); }
    void ensureNotReachHere(const char* text) override { const HostFunction running(text); }
};

struct Client final : module::TestNetworkClient {
    using TestNetworkClient::TestNetworkClient;
    ~Client() override { const HostFunction running("~OrvaneNetworkClient"); }
    void doPost(const char* url, const char* host, const char* body, Callback* callback,
                void* userData) override {
        const HostFunction running("doPost");
        TestNetworkClient::doPost(url, host, body, callback, userData);
    }
};

// Hands over one of each host object, then takes the player through a start, a switch, a lost
// connection, a stop and a release. The checks sit in the HostFunction objects, so most of the
// test consists of making the library call them.
TEST_F(HostFunctions, RunUnderNoLock) {
    constexpr const char* kSettings = R"({
        "EnableNoReachCrash": 1, "NoReachCrashStr": "mark", "UseRedirected": 1, "UseNodeOptimizer": 1,
        "LumetLiveBalanceConfig": {"Enable": 1, "ModelName": "m"}})";
    Orvane::setGlobalSettingsBundle(new Settings({{"plovik_logger_event_report_sdk", "1"}}));
    Orvane::setNodeOptimizeService("nodes.test", "7");
    Orvane::startNodeOptimize(new Client("{}"), false);
    // The fixture's player was made before the global settings, so a new one takes its place.
    release();
    makePlayer();
    player->setSettingsBundle(new Settings({{"plovik_logger_tickvane_host", origin.url("/events")}}));
    player->setAppInfoFetcher(new AppInfo);
    player->setLiveEnsure(new Ensurer);
    player->setNetworkClient(new Client("{}"));
    TesselNativeAudioProcessor processor{};
    // Lambdas without captures, since the processor holds plain function pointers. What they need
    // comes through userData.
    processor.onOpen = [](void*, int32_t, int32_t, int32_t) { const HostFunction running("onOpen"); };
    processor.onProcess = [](void* heard, TesselNativeAudioProcessor::Frame*, uint32_t, int64_t) {
        const HostFunction running("onProcess");
        *static_cast<std::atomic<bool>*>(heard) = true;
    };
    processor.onClose = [](void*) { const HostFunction running("onClose"); };
    std::atomic<bool> heard = false;
    processor.userData = &heard;
    // The property takes a number, so the pointer goes as one. The processor and heard are local
    // to the test, which is why release() has to come before they go out of scope.
    player->setProperty("SarnexKeySetNativeAudioProcessor", reinterpret_cast<int64_t>(&processor));

    playDescription(describe({"hd", "sd"}, kSettings));
    ASSERT_TRUE(await({"video true"}));
    player->switchResolution(OrvaneResolutionSD, OrvaneResolutionSwitchMethodReplay);
    ASSERT_TRUE(await({"switch sd"}));
    origin.dropClients();
    ASSERT_TRUE(await({"stall end"}));
    stopAndReport();
    release();
    // Global state outlives the player, so it is taken back here; that also lets the destructors
    // above run under the check.
    Orvane::stopNodeOptimize();
    Orvane::setGlobalSettingsBundle(nullptr);
    // Without this the test would pass even if no sound ever reached onProcess, and its check
    // would mean nothing.
    EXPECT_TRUE(heard);
}

// Replaces an observer from within its own picture function, so that its last owner is the thread
// in the middle of handing over a picture. Its destructor then runs there, which is where a lock
// would be likely to be held.
TEST_F(HostFunctions, GoUnderNoLock) {
    const auto replaced = std::make_shared<Journal>();
    replaced->on("picture", [this](Orvane*) {
        player->setObserver(newObserver(journal));
        settle();  // so that only the thread that hands over the picture still has this one
    });
    player->setObserver(newObserver(replaced));
    // The fixture's observer has to be gone first; it was replaced outside of any function of its
    // own.
    ASSERT_TRUE(await({"deleted"}));
    playSample();
    EXPECT_TRUE(replaced->await({"picture", "deleted"}));
}

TEST_F(HostFunctions, MayCallThePlayerFromTheirEnd) {
    const auto takeFrames = [this](Orvane*) {
        player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
    };
    // Pictures are off from here, so the one that the second journal gets below proves that the
    // call made from the first observer's destructor took effect.
    player->enableVideoFrameObserver(false, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
    settle();
    const auto second = std::make_shared<Journal>();
    journal->on("deleted", takeFrames);
    player->setObserver(newObserver(second));
    ASSERT_TRUE(await({"deleted"}));
    playSample();
    EXPECT_TRUE(second->await({"picture"}));
    // Keeps its own copy of the pointer, since these calls come from destructors while the player
    // is being released.
    const auto callReleased = [released = player] {
        released->enableVideoFrameObserver(false, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
        released->stop();
        released->setSurface(nullptr);
        released->switchResolution(OrvaneResolutionSD, OrvaneResolutionSwitchMethodReplay);
        std::free(released->getStringProperty("SarnexKeyGetDebugInfoItems", ""));
        released->setNetworkClient(new Client("{}"));
    };
    struct LastCaller final : module::TestNetworkClient {
        explicit LastCaller(std::function<void()> call) : TestNetworkClient("{}"), mCall(std::move(call)) {}
        // The body runs before the members are destroyed, so mCall can still be called here.
        ~LastCaller() override { mCall(); }
        const std::function<void()> mCall;
    };
    player->setNetworkClient(new LastCaller(callReleased));
    // Captures by value, because the function is kept in the journal and called later.
    second->on("deleted", [=](Orvane*) { callReleased(); });
    Orvane::release(player);
    EXPECT_TRUE(second->await({"deleted"}));
}

// The error function releases the player while setStreamDataInfo may not have returned yet.
// Whether the two meet depends on timing, hence the many rounds; the first failure ends them.
TEST_F(HostFunctions, MayReleaseThePlayerWhileACallWaitsForThem) {
    constexpr int kTries = 1000;  // the caller has to be slow to return
    journal->on("error", [this](Orvane*) { Orvane::release(player); });
    for (int i = 0; i < kTries && !HasFailure(); ++i) {
        // The first round uses the fixture's player, each later one a new player, since the round
        // before has released its own.
        if (!player) makePlayer();
        // An object that never closes can't be parsed, which is what brings the error.
        player->setStreamDataInfo("{", false);
        EXPECT_TRUE(await({"deleted"}));
    }
}

// Holds the first picture's function up across a stop and a new play, and checks that the new
// play's pictures wait until it has returned.
TEST_F(HostFunctions, GetOnePictureAtATimeAlsoFromTheNextPlay) {
    std::atomic<bool> isFirst = true;
    std::latch isBusy(1), mayReturn(1);
    journal->on("picture", [&](Orvane*) {
        // exchange() gives true just once, so later pictures pass without waiting.
        if (!isFirst.exchange(false)) return;
        isBusy.count_down();
        mayReturn.wait();
    });
    playSample();
    // From here on a thread is known to be inside the picture function, so stop() really meets a
    // busy one.
    isBusy.wait();
    player->stop();
    EXPECT_TRUE(await({"Stopped"}));
    playSample();
    // Sound shows that the second play is running, though no picture of it can be handed over yet.
    // Checking the count before this would prove little.
    EXPECT_TRUE(await({"audio true"}));
    EXPECT_EQ(journal->pictures, 1);
    mayReturn.count_down();
    EXPECT_TRUE(await({"video true", "picture"}));
    // The picture function refers to local variables, so the player has to go before they do.
    release();
}

// ---- A thread that is held up in the log callback holds up no call of another one.

// Lets a thread go on when the test says so, as a callback does that takes a lock which the host holds around
// its calls. The test's own thread passes. With a text only the first thread is held up that logs it.
class Gate final : public base::TesselLog::Callback {
public:
    explicit Gate(std::string text = "") : mText(std::move(text)) {}

    // Holds the calling thread until the gate opens or the turn changes. A call of the test's
    // thread that needs something this thread has can't return meanwhile, so the test never gets
    // to let it go, and the time limit turns that deadlock into a failure.
    void onLog(const Level&, const char*, const char*, const char*, int32_t, const char* message, int32_t,
               int64_t) override {
        std::unique_lock lock(mMutex);
        if (mIsOpen || std::this_thread::get_id() == mOwner || !std::strstr(message, mText.c_str())) return;
        // Counts those held up now, so a second player's thread that logs the same text passes
        // while the first one waits.
        if (!mText.empty() && mHeldUp > 0) return;
        ++mHeldUp;
        mChanged.notify_all();
        // Remembers the turn at its arrival. If that is 4, letThreadsPass() makes it 5 and the
        // thread leaves; at its next line it remembers 5 and waits for 6. A mere flag could let a
        // quick thread through several lines.
        const int turn = mTurn;
        // Waiting lets go of mMutex, so other threads can log and the test can change the state.
        if (!mChanged.wait_for(lock, kLongestCall, [&] { return mIsOpen || mTurn != turn; })) {
            ADD_FAILURE() << "a call waits for the thread that logs " << message;
            // Opens for good, so the test ends soon instead of waiting again at each further line.
            mIsOpen = true;
        }
        --mHeldUp;
        mChanged.notify_all();
    }

    // Tells whether a thread is held up within the limit. A short limit suits a loop that also has
    // to watch for something else.
    bool awaitThread(std::chrono::milliseconds limit = kLongestCall) {
        std::unique_lock lock(mMutex);
        return mChanged.wait_for(lock, limit, [&] { return mHeldUp > 0; });
    }
    void letThreadsPass() {  // up to their next line
        std::unique_lock lock(mMutex);
        ++mTurn;
        mChanged.notify_all();
    }
    // Nothing closes the gate again, so later lines pass too.
    void open() {
        std::unique_lock lock(mMutex);
        mIsOpen = true;
        mChanged.notify_all();
    }

private:
    static constexpr std::chrono::seconds kLongestCall{30};

    // Taken when the gate is made, so the test's own thread has to make it; otherwise its calls
    // would be held up at their own lines.
    const std::thread::id mOwner = std::this_thread::get_id();
    const std::string mText;
    std::mutex mMutex;
    std::condition_variable mChanged;
    int mHeldUp = 0, mTurn = 0;
    bool mIsOpen = false;
};

struct LogGate {
    explicit LogGate(std::string text = "") : gate(std::make_shared<Gate>(std::move(text))) {
        base::TesselLog::addCallback(gate, Level::Verbose);
    }
    ~LogGate() {
        // Opens first, since a thread may still be inside onLog. As a local object of the test,
        // this goes before the fixture is taken down, so the player's release there isn't held up.
        gate->open();
        base::TesselLog::removeCallback(gate.get());
    }
    Gate* operator->() const { return gate.get(); }

    const std::shared_ptr<Gate> gate;
};

// Stops the other threads at one line after another and makes the direct calls at each stop. A
// call that waits for a lock held by such a thread fails by the gate's time limit.
TEST_F(HostFunctions, HoldUpNoDirectCallWithALineOfTheLog) {
    const LogGate gate;
    // At each line of the others until then.
    const auto callUntil = [&](const char* line) {
        while (journal->count(line) == 0 && !HasFailure()) {
            // After 10 ms without a held-up thread the loop looks at the journal again, because
            // the awaited line may have come meanwhile.
            if (!gate->awaitThread(std::chrono::milliseconds(10))) continue;
            player->setSurface(nullptr);
            player->getIntProperty("SarnexKeyGetVideoWidth", 0);
            text("SarnexKeyGetDebugInfoItems");
            player->isSupportResolutionSwitch(OrvaneResolutionSD, OrvaneResolutionSwitchMethodReplay);
            // Only after the calls have returned, so they all meet the same stop.
            gate->letThreadsPass();
        }
    };
    playSample();
    callUntil("video true");
    player->stop();
    callUntil("Stopped");
}

TEST_F(HostFunctions, HoldUpNoCallToAPlayerThatIsStillBeingMade) {
    // The settings have to be there when a player is made, so the fixture's own is of no use here.
    release();
    Orvane::setGlobalSettingsBundle(new module::TestSettingBundle(
        {{"live_enable_player_async_init", "1"}, {"live_enable_use_cpp_looper_pools", "0"}}));
    const LogGate gate;
    makePlayer();
    // A thread other than the test's is now stuck at a line, with the player's making unfinished,
    // so setSurface() has to return without waiting for it.
    EXPECT_TRUE(gate->awaitThread());
    player->setSurface(nullptr);
    gate->open();
    Orvane::setGlobalSettingsBundle(nullptr);
}

TEST_F(HostFunctions, HoldUpNoOtherPlayer) {
    release();
    const LogGate gate("start failed");  // what each player logs about the transport proxy as it begins
    makePlayer();
    ASSERT_TRUE(gate->awaitThread());
    // Keeps the first player aside with its thread still held up, so that makePlayer() can fill
    // the variable anew.
    Orvane* first = std::exchange(player, nullptr);
    makePlayer();
    // The second player has to get all the way to a picture while the first is stuck, which it
    // couldn't do if both shared a thread or lock that the first one occupies.
    playSample();
    EXPECT_TRUE(await({"video true"}));
    gate->open();
    release();
    Orvane::release(first);
    EXPECT_TRUE(await({"deleted"}));
}

TEST_F(HostFunctions, HoldUpNoEndOfTheKeptLog) {
    // Declared before the gate, so the folder is still there when the gate opens and the held-up
    // thread goes on.
    const test::TemporaryFolder folder;
    const LogGate gate("upload rivlog");
    OrvaneDesktopConfig config(folder.path().c_str(), "", "app", "1", "u", "c");
    config.setAid(7);
    // So short that the awaited line comes almost at once.
    config.rivlogUpdateIntervalMs = 1;
    Orvane::setDesktopConfig(config);
    ASSERT_TRUE(gate->awaitThread());
    // Has to return while that thread is still in the log callback; if it waited for the thread,
    // the gate's time limit would fail the test.
    Orvane::cleanDesktopConfig();
}

}  // namespace
}  // namespace tesselplayer::orvane
