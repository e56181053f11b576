// A player's thread, and the ways onto it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "core/base/TesselCppLooper.h"
#include "core/base/TesselHandler.h"

namespace tesselplayer::orvane {

class AwaitedCall;

inline constexpr int64_t kMsPerSecond = 1000;

// Work that waits for its time. At most one of each is pending.
enum class Task : int32_t {
    kAudioMetric,
    kStatistics,
    kTallyxFlush,
    kMuteIssueMonitoring,
    kTextureRenderFirstFrame,
    kStatusChanged,
    kDetectSilenceVoice,
    kPreIOTimeout,
    kStallDelayRecovery,
    kSoundAlone,
    kPlaysOn,
    kCount,
};

// Closures may hold plain pointers into the player: close() and drain() see to it that none runs afterwards.
class PlayerThread final : private base::TesselHandler::Callback {
public:
    using Work = std::function<void()>;

    explicit PlayerThread(int32_t playerId);  // with a looper from the pool, unless the settings forbid that
    ~PlayerThread() override;                 // hands it back

    bool isCurrent() const { return mLooper->isCurrentThread(); }
    bool isPooled() const { return mIsPooled; }
    const std::shared_ptr<base::TesselCppLooper>& looper() const { return mLooper; }
    const std::shared_ptr<base::TesselHandler>& engineHandler() const { return mQxPlayerHandle; }
    int32_t taskHandlerId() const { return mTaskHandle->getThizId(); }
    int32_t apiHandlerId() const { return mApiHandle->getThizId(); }

    // The host's calls, from any thread. On the player's own thread they come from inside a notice, in the
    // middle of the player's work: what could upset that work is posted even there.
    void post(Work call);
    void run(Work call);  // in place where runsInPlace(), else posted
    // On the player's thread: ahead of all that is posted, so that nothing changes the player before.
    void postFirst(Work call);
    // Waits for it; in place on the player's thread. The host may hold that thread up in a notice, so the
    // wait ends after two seconds, and the call runs later. It may thus outlive what the caller has on its
    // stack.
    void send(Work call);
    // Posts it and waits as long, unless this is the player's thread. A notice that the call leads to may
    // release the player: whoever waits for it touches nothing of the player afterwards.
    void postAndWait(Work call);
    // On the player's thread, unless the call would overtake one that was posted from there.
    bool runsInPlace() const { return isCurrent() && mCallsPostedFromNotices == 0 && !mClosed; }

    // What belongs to one opening of the stream: timed tasks, and closures from the engine's threads.
    void define(Task task, Work work);  // before the first use
    void schedule(Task task, int64_t delayMs);
    void runNow(Task task);
    void cancel(Task task);
    void postTask(Work work, int64_t delayMs = 0);  // any thread
    void cancelTasks();

    // The end, on another thread. close() drops all calls and tasks and waits for the last step, while the
    // engine's notifications still arrive. After drain() the thread runs nothing any more.
    void close(Work lastStep);
    void drain();

private:
    void handleMessage(const base::TesselMessage& message) override;
    Work countPosted(Work call);
    void postAwaited(const std::shared_ptr<AwaitedCall>& awaited, Work call);
    std::shared_ptr<base::TesselHandler> makeHandler(const char* name);

    const int32_t mPlayerId;
    const bool mIsPooled;
    std::shared_ptr<base::TesselCppLooper> mLooper;
    const std::shared_ptr<base::TesselHandler> mTaskHandle = makeHandler("Vq.Task");
    const std::shared_ptr<base::TesselHandler> mApiHandle = makeHandler("Vq.Media");
    const std::shared_ptr<base::TesselHandler> mQxPlayerHandle = makeHandler("Vq.QxPlayer");
    const std::shared_ptr<base::TesselHandler> mCloseHandle = makeHandler("Vq.Close");

    std::array<Work, static_cast<size_t>(Task::kCount)> mTasks;
    int32_t mCallsPostedFromNotices = 0;  // that haven't run yet; the player's thread only
    std::atomic<bool> mClosed = false;
};

}  // namespace tesselplayer::orvane
