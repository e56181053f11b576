// Owns the nodes of one player, drives them, and turns the messages that they post into notifications.
#pragma once

#include <array>
#include <atomic>

#include "engine/player/AVPlayerHolder.h"
#include "engine/player/AVSetting.h"
#include "engine/player/core/PipelineBuilder.h"
#include "engine/player/core/PipelineNodes.h"
#include "engine/player/core/PlayerLoop.h"

namespace com::zq::qxm::player {

// The base of QxPlayer. Everything runs on the player's loop, except where said. AVPlayerWraper.cpp has the
// commands, AVPlayerWraperMessages.cpp what comes back.
class AVPlayerWraper : public AVSetting, public AVStreamResponder {
public:
    // Further states. kOpened lasts while the pipeline is being built, and kStarted while it plays or is
    // paused.
    static constexpr int32_t kPreparing = 1, kPrepared = 4;

    int32_t open() override;   // makes the base player and the formater
    int32_t start() override;  // starts the formater; the other nodes follow by themselves
    int32_t stop() override;   // the nodes stay, and can start again
    int32_t close() override;

    int32_t settingInputer() override { return mBuilder.settingInputer(); }
    int32_t createPipelineLayer(int32_t index) override { return mBuilder.createPipelineLayer(index); }
    int32_t linkPlayerWithFirstPart(int32_t index) override {
        return mBuilder.linkPlayerWithFirstPart(index);
    }
    int32_t createPads() override;

    // Any thread.
    int32_t checkPlayState() const;  // 0 while it plays, else -1
    AVInteractionPanel& panel() const { return *mPanel; }

protected:
    explicit AVPlayerWraper(plinthkit::RefPtr<AVInteractionPanel> panel);

    virtual int32_t prepare() = 0;
    virtual bool isPlayEnd() = 0;
    virtual void notify(int32_t what, int32_t code = 0, const char* info = nullptr) = 0;
    virtual void pause() = 0;
    virtual void resume() = 0;

    virtual void reset();
    void pauseModules();
    void resumeModules();
    void seekNodes(int32_t positionMs, bool atLoopEnd = false, int32_t flag = 0);
    void switchStream(int32_t bitrate, int32_t streamType, int32_t cacheTimeMs, int32_t infoId);

    virtual int32_t handleOperations(AVMessage& message);
    virtual void handleMessage(AVMessage& message);  // MessageKind::kNotify on any thread
    virtual void handleSeekCompleted(int32_t code) { notify(notice::kSeekComplete, code); }

    // Any thread.
    int32_t configInt(uint32_t key, int32_t defaultValue = 0) const {
        return mPanel->config().getIntValue(key, defaultValue);
    }
    void sendHolderEvent(AVPlayerHolder::Event event, int64_t value1 = 0, int64_t value2 = 0);
    void setHolderState(AVPlayerHolder::PlaybackState state);

    const plinthkit::RefPtr<AVInteractionPanel> mPanel;
    PlayerLoop mLoop;
    PipelineNodes mNodes;
    PipelineBuilder mBuilder;

    std::atomic<bool> mLooping{false};
    std::atomic<bool> mPaused{false};  // what the host wants, also before it plays
    std::atomic<int32_t> mSeekSerial{0};
    std::array<std::atomic<bool>, 2> mRenderStarted{};  // by stream

private:
    // Pause and close jump the queue, so an operation may run after a newer one that contradicts it.
    struct LastOperationIds {
        int32_t start = -1, pause = -1, resume = -1, stop = -1, reset = -1, close = -1;
    };

    void handleNotify(AVMessage& message);
    void forwardPayload(const AVMessage& message);
    void handleOpenDeviceFail(int32_t stream);
    void handleVideoSizeChanged(const AVMessage& message);
    void handleRenderStart();
    void handleAudioRenderStart();
    void handleDecoderBuffering(const AVMessage& message);
    void notifyFirstAVSync();
    void handlePlayEnd(const AVMessage& message);
    void handleOneStreamEnd(int32_t stream);
    void completePlay(bool loopsOn, bool stops);
    void handleLoopEnd(const AVMessage& message);
    bool countLoop();
    void saveBuffersContext();
    void buildErrorContext();

    LastOperationIds mLastIds;
    int32_t mLoopedCount = 0;
    bool mLiveStarted = false;
    bool mEndHandled = false;  // both outlets may report the end of one run
    int32_t mEndError = 0;     // with which one stream has ended, kept until the other has too
};

}  // namespace com::zq::qxm::player
