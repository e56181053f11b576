// The node that shows the pictures, each at its time, and reports how that goes.
#pragma once

#include <optional>

#include "engine/player/AVOutlet.h"
#include "engine/player/StallCounter.h"
#include "engine/video/RenderController.h"
#include "runtime/engine/LogQuota.h"

namespace com::zq::qxm::player {

class RenderTargets;

// It fetches the player's windows itself (key::kWindowOrSet): when it starts, and when key::kWindowChanged is
// set. Without a window it plays and reports all the same.
class VideoOutlet final : public AVOutlet, public AVBufferCallback {
public:
    explicit VideoOutlet(const NodeContext& context);

    int32_t write(AVBuffer* buffer) override;
    int setIntValue(uint32_t key, int32_t value) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    void* getPtrValue(uint32_t key) override;  // a text lasts until the calling thread asks for the next

    void onBufferEvent(int32_t, int32_t) override { wakeUp(); }
    int process() override;

private:
    RenderController::Settings pacingSettings() const;
    void openDevice(RenderTargets& targets);
    void idle(RenderTargets& targets, int64_t limitMs);
    void takeFormat();

    void play(AVBuffer& frame, RenderController& controller, RenderTargets& targets);
    bool waitUntilDue(AVBuffer& frame, RenderController& controller, RenderTargets& targets);
    void logPicture(int64_t pts, bool isShown, int64_t lateMs);
    double shareToShow(double framesPerSecond) const;
    void checkWindows(const RenderTargets& targets);
    void reportSize(AVBuffer& frame);
    RenderController::Successor successor();
    void reportShown(int64_t pts, int64_t stepMs);
    void reportSync(const RenderController& controller, int64_t pts);
    void noteOffset(int64_t offsetMs, bool isFirst);
    void countStall(StallCounter& counter, uint32_t enableKey, int32_t notice, bool isGapExcused);
    void checkLoopEnd(int64_t pts);
    bool isSilencedBy(uint32_t backgroundKey);

    // From start to stop, on the node's thread.
    struct {
        std::optional<int32_t> serial;   // of the last picture
        std::optional<int64_t> lastPts;  // shown or not; none where some were left out
        int32_t size = 0;
        int64_t lastShownMs = 0;    // or of the start
        int64_t lastWatchedMs = 0;  // likewise, by watchedMs()
        bool isGapExcused = false;  // the next picture follows a start, a seek or radio mode
        std::optional<int64_t> windowLackedSinceMs;
        int64_t countedSinceMs = 0;
        int32_t countedPictures = 0;
        bool outOfSync = false;
        int64_t offsetNotedMs = 0;
        bool loopEndReported = false;
        utils::LogQuota logQuota;
    } mRun;
    int32_t mSampleShape = 1 + (1 << 16);  // as the host knows it
    StallCounter mSyncStalls, mRenderStalls;

    // Any thread.
    std::atomic<bool> mHoldsPicture{false};
    std::atomic<bool> mFirstPictureShown{false};  // since the start or the last seek
    std::atomic<bool> mTooFarOutOfSync{false};
    std::atomic<int32_t> mDroppedPictures{0};
    std::atomic<int64_t> mPts{-1};
    std::atomic<float> mContainerFps{0}, mRenderFps{-1};  // -1: not known yet
    std::atomic<int64_t> mWindowFoundTimeMs{0};           // wall clock

    std::mutex mOffsetsMutex;
    std::string mOffsets;  // key::kAVPtsDiffList
};

}  // namespace com::zq::qxm::player
