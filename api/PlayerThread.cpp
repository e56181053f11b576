#include "api/PlayerThread.h"

#include <string>
#include <utility>

#include "api/AwaitedCall.h"
#include "core/base/TesselCppLooperPools.h"
#include "core/base/TesselLogLine.h"
#include "module/config/TesselConfig.h"

namespace tesselplayer::orvane {

using base::TesselCppLooper;
using base::TesselCppLooperPools;
using module::TesselConfig;

namespace {

constexpr const char* kTaskNames[] = {
    "DO_AUDIO_METRIC",
    "DO_STATISTICS",
    "DO_TALLYX_FLUSH",
    "DO_MUTE_ISSUE_MONITORING",
    "TEXTURE_RENDER_FIRST_FRAME",
    "DO_STATUS_CHANGED",
    "DO_DETECT_SILENCE_VOICE",
    "DO_PREIO_TIMEOUT",
    "DO_STALL_DELAY_RECOVERY",
    "DO_SOUND_ALONE",
    "DO_PLAYS_ON",
};
static_assert(std::size(kTaskNames) == static_cast<size_t>(Task::kCount));

std::shared_ptr<TesselCppLooper> makeLooper(bool isPooled) {
    static std::atomic<int32_t> playerCount = 0;
    const std::string name = "Live" + std::to_string(playerCount++);
    TesselCppLooperPools& pool = TesselCppLooperPools::getInstance();
    pool.setMaxSize(TesselConfig::getGlobalCorvelConfig()->mMaxThreadPoolsSize.value);
    return isPooled ? pool.obtain(name) : std::make_shared<TesselCppLooper>(name);
}

}  // namespace

PlayerThread::PlayerThread(int32_t playerId)
    : mPlayerId(playerId),
      mIsPooled(TesselConfig::getGlobalCorvelConfig()->mEnableUseCppLooperPools.value == 1),
      mLooper(makeLooper(mIsPooled)) {}

PlayerThread::~PlayerThread() {
    if (mIsPooled) TesselCppLooperPools::getInstance().recycle(std::move(mLooper));
}

std::shared_ptr<base::TesselHandler> PlayerThread::makeHandler(const char* name) {
    return std::make_shared<base::TesselHandler>(mLooper, static_cast<Callback*>(this), name);
}

void PlayerThread::post(Work call) {
    mApiHandle->post(isCurrent() ? countPosted(std::move(call)) : std::move(call));
}

void PlayerThread::postFirst(Work call) {
    auto message = mApiHandle->obtainMessage(0, 0, 0, std::make_shared<Work>(countPosted(std::move(call))));
    mLooper->deliver(std::move(message), {.highPriority = true, .sender = mApiHandle.get()});
}

PlayerThread::Work PlayerThread::countPosted(Work call) {
    ++mCallsPostedFromNotices;
    return [this, call = std::move(call)] {
        --mCallsPostedFromNotices;
        call();
    };
}

void PlayerThread::run(Work call) {
    if (runsInPlace()) return call();
    post(std::move(call));
}

void PlayerThread::send(Work call) {
    if (isCurrent()) return call();
    const auto awaited = std::make_shared<AwaitedCall>(mLooper, std::move(call));
    postAwaited(awaited, [awaited] { awaited->run(); });
}

void PlayerThread::postAndWait(Work call) {
    if (isCurrent()) return post(std::move(call));
    // Players that wait for each other end only the wait: the call isn't for the middle of a notice.
    postAwaited(std::make_shared<AwaitedCall>(mLooper, [] {}), std::move(call));
}

// The wait ends when the call has run, and also when the player drops it.
void PlayerThread::postAwaited(const std::shared_ptr<AwaitedCall>& awaited, Work call) {
    const auto end = [awaited](AwaitedCall*) { awaited->end(); };
    mApiHandle->post(
        [call = std::move(call), last = std::shared_ptr<AwaitedCall>(awaited.get(), end)] { call(); });
    awaited->wait();
}

void PlayerThread::define(Task task, Work work) { mTasks[static_cast<size_t>(task)] = std::move(work); }

void PlayerThread::schedule(Task task, int64_t delayMs) {
    cancel(task);
    mTaskHandle->postEmptyMessageDelayed(static_cast<int32_t>(task), delayMs);
}

void PlayerThread::runNow(Task task) {
    cancel(task);
    if (!mClosed) mTaskHandle->sendEmptyMessage(static_cast<int32_t>(task));
}

void PlayerThread::cancel(Task task) { mTaskHandle->removeMessages(static_cast<int32_t>(task)); }

void PlayerThread::postTask(Work work, int64_t delayMs) {
    mTaskHandle->postDelayed(delayMs, std::move(work));
}

void PlayerThread::cancelTasks() { mTaskHandle->removeCallbacksAndMessages(false); }

void PlayerThread::handleMessage(const base::TesselMessage& message) {
    if (const auto* first = static_cast<const Work*>(message.obj().get())) {
        if (!mClosed) (*first)();  // which close() can't remove
        return;
    }
    const auto task = static_cast<size_t>(message.what());
    TESSEL_LOGD(mPlayerId, "%s", kTaskNames[task]);
    mTasks[task]();
}

void PlayerThread::close(Work lastStep) {
    mClosed = true;
    for (const auto& handler : {mTaskHandle, mApiHandle}) {
        handler->close();
        handler->removeCallbacksAndMessages(true);
    }
    mCloseHandle->send(std::move(lastStep));
}

void PlayerThread::drain() {
    // An engine that is late may still hold this handler when the looper serves the next player.
    mQxPlayerHandle->close();
    if (!mIsPooled) return mLooper->stop();
    mLooper->disallowNewTasks();
    mLooper->removeCallbacksAndMessages(nullptr);
    mLooper->waitAllMessagesHandled();
}

}  // namespace tesselplayer::orvane
