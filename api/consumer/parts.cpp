// What a host can use without a live player: the base kit, the engine's facade and settings, the VVC decoder.
// consumer_parts URL
#include <orvane/OrvaneAnalytics.h>
#include <orvane/codec/vvc/vvrixdec.h>
#include <orvane/core/base/TesselBuildInfo.h>
#include <orvane/core/base/TesselCppLooperPools.h>
#include <orvane/core/base/TesselRecursiveMutex.h>
#include <orvane/engine/front/QxFlexPlayer.h>
#include <orvane/runtime/engine/QxGlobalSettings.h>
#include <orvane/runtime/kit/Logger.h>
#include <orvane/runtime/kit/Md5.h>

#include "check.h"

using namespace com::zq::plinthkit;
using namespace nimbrel::qxplayer;

namespace {

bool runsABlockOfItsOwn() {
    struct Work : Block {
        void run() override { hasRun = true; }
        bool hasRun = false;
    };
    const auto work = makeRef<Work>();
    RefPtr<Thread> thread;
    if (ThreadHelper::startThread(thread, work) != 0) return false;
    thread->join();
    return work->hasRun;
}

// Until its sound starts or it fails. The listener is called on a loop of the host's.
bool engineStarts(const char* url) {
    struct Listener : NotifyListener {
        void onNotify(RefPtr<QxFlexPlayer>&, int32_t what, int64_t, String&) override {
            if (what == notice::kAudioRenderStart) hasStarted = true;
            if (what == notice::kAudioRenderStart || what == notice::kError) decided.signalAll();
        }
        void onReleased(RefPtr<QxFlexPlayer>&, QxAVQuery&) override { released.signalAll(); }

        std::atomic<bool> hasStarted = false;
        ManualWaitEvent decided, released;
    };
    const auto listener = makeRef<Listener>();
    const auto loop = MsgLoop::spawn("Host");
    QxOnceConfig config;
    const auto player = QxFlexPlayer::create(config, loop, nullptr);
    player->setListener(listener);
    player->setDataSource(String::fromChars(url));
    player->play();
    listener->decided.wait();
    const bool isAccepted =
        player->getStatelessCtrl().dynIntEvent(DynEventKey::BACKGROUND_STATUS_INT, 0) == 0;
    player->release();
    listener->released.wait();
    loop->doTerminal();
    return listener->hasStarted && isAccepted;
}

bool makesAVvcDecoder() {
    vvrixdec_param* param = vvrixdec_get_default_param();
    vvrixdec_handle* decoder = vvrixdec_create(param);
    vvrixdec_release_param(param);
    if (!decoder) return false;
    vvrixdec_destroy(decoder);
    return true;
}

}  // namespace

int main(int, char** arguments) {
    using namespace com::zq::qxm;
    using namespace tesselplayer;

    bool passed = check(runsABlockOfItsOwn(), "a thread of the kit");
    passed &= check(Md5().hexDigest().starts_with("d41d8cd9"), "a digest");
    passed &=
        check(plinthkit_logf(com::zq::plinthkit::kLogInfo, "Consumer", nullptr, nullptr, 0, "%d", 1) > 0,
              "a line of the kit");

    setGlobalIntValue(QxGlobalKeys::kThreadFlags, QxGlobalKeys::kPoolThreads);
    passed &= check(getGlobalIntValue(QxGlobalKeys::kThreadFlags, 0) != 0, "a global setting");
    passed &= check(engineStarts(arguments[1]), "a play through the facade");
    passed &= check(makesAVvcDecoder(), "a VVC decoder");

    base::TesselRecursiveMutex mutex;
    const std::lock_guard lock(mutex);
    auto& loopers = base::TesselCppLooperPools::getInstance();
    passed &= check(loopers.recycle(loopers.obtain("Pooled")), "a pooled looper");
    passed &= check(common::TesselBuildInfo::isRelease(), "the build's description");

    Tallyx_Flush();
    passed &= check(getDeviceId() == 0, "the analytics service before its start");
    return passed ? 0 : 1;
}
