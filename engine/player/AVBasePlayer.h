// The node in the middle of the pipeline. It has the other nodes built, starts and stops them, and stands
// between the decoders and the outputs, where it decides when frames may pass.
#pragma once

#include "engine/player/AVClock.h"
#include "engine/player/AVNode.h"
#include "engine/player/AVSetting.h"
#include "engine/player/playback/ModuleList.h"
#include "engine/player/playback/PipelineBuild.h"
#include "engine/player/playback/StreamLane.h"
#include "platform/mutex.h"

namespace com::zq::qxm::player {

// This class is the side that the player's loop and the neighbours call. What the node's thread does is
// PlaybackLoop.
class AVBasePlayer final : public AVNode, public AVBufferCallback {
public:
    // The context's owner is an AVSetting. Make it with makeNode, below the player's responder.
    explicit AVBasePlayer(const NodeContext& context);
    ~AVBasePlayer() override;

    int32_t open() override;   // has the formater made and opens it
    int32_t start() override;  // starts the formater; the rest follows as the nodes report
    int32_t stop() override;   // all nodes
    int32_t close() override;  // all nodes, and lets go of them

    // Starts the thread, once the player is prepared. With `preRenderOnly` it shows the first picture and
    // waits for a second call.
    int32_t play(bool preRenderOnly);
    bool isPreRenderOnly() const { return mPreRenderOnly; }
    bool isPaused() const { return mPaused; }  // by the host
    int64_t getCurrentPosition();              // ms

    // Takes messages about prepared nodes and subtitles, and control packs. -1 for a pause that comes too
    // late.
    int32_t write(AVBuffer* buffer) override;

    // The player registers each node that it makes.
    void addModule(AVSource* node) { mModules.add(node); }
    ModuleList& modules() { return mModules; }
    bool hasStream(int32_t mediaKind) const { return inputPad(mediaKind)->isLinked(); }

    int32_t read(AVBuffer** out, uint32_t key) override;
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;

    int32_t createPads() override;
    int32_t linkTargetResponder(const Strong<AVStreamResponder>& player) override;
    int32_t respondGetIntValue(const Pad& pad, uint32_t key, int32_t defaultValue) override;
    void onBufferEvent(int32_t, int32_t) override { wakeUp(); }
    int process() override;

private:
    friend class PlaybackLoop;
    friend class BufferingControl;

    void interrupt() override;
    void handleMessage(AVBuffer& message);
    int32_t pause();
    void resume();
    void seek(AVBuffer& pack);
    void restartEndedOutputs();
    void haltWithOthers(AVSource& node);
    // The outlets and the clock stand while the host has paused or the node buffers.
    void setBuffering(bool buffering);
    void holdSound(bool hold);  // it stands, and the pictures go on
    void writeToOutputs(int32_t code, bool subtitlesToo);

    const Pad& inputPad(int32_t stream) const { return stream == kVideo ? mVideoInputPad : mAudioInputPad; }
    StreamLane& lane(int32_t stream) { return stream == kVideo ? mVideo : mAudio; }

    AVSetting& mPlayer;
    ModuleList mModules;
    PipelineBuild mBuild;
    const plinthkit::RefPtr<AVClock> mClock = plinthkit::makeRef<AVClock>();
    const plinthkit::RefPtr<AVClock> mWatchClock = plinthkit::makeRef<AVClock>();
    StreamLane mVideo, mAudio;
    Pad mInputerPad, mSubtitlePad, mAudioOutletPad;

    std::atomic<bool> mPreRenderOnly{false};
    std::atomic<bool> mHasNewTrack{false};  // its nodes run, and the thread has yet to read from them
    std::atomic<int32_t> mSeekPosition{0};  // the position until the clock is set

    platform::Mutex mHaltMutex;  // orders the changes of the flags with the packs that they cause
    std::atomic<bool> mPaused{false};
    bool mBuffering = false, mHoldsSound = false;

    // For the statistics; wall clock.
    std::atomic<int64_t> mLastPassedTime[2] = {-1, -1};
    std::atomic<int64_t> mVideoParameterSentTime{0}, mFirstPictureSentTime{0}, mWaitAfterFirstPictureMs{0};
    std::atomic<int32_t> mStartBufferMs{-1};  // how long the first pre-render has waited for data
};

}  // namespace com::zq::qxm::player
