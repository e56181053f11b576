// What the base player's thread does from play to stop: it moves frames from the decoders to the outputs'
// queues, and holds them back or drops them where the start, a buffering or a catch-up asks for it.
#pragma once

#include "engine/player/StallCounter.h"
#include "engine/player/playback/BufferingControl.h"
#include "engine/player/playback/CatchUp.h"
#include "engine/player/playback/SoundHold.h"
#include "engine/player/playback/StreamLane.h"
#include "runtime/engine/LogQuota.h"

namespace com::zq::qxm::player {

class AVClock;

// The thread sleeps until a decoder has a frame, an output has taken one, or the next decision is due.
class PlaybackLoop {
public:
    explicit PlaybackLoop(AVBasePlayer& node);
    void run();

private:
    bool setupBeforePlaying();
    void dataFlowPreCheck();
    void beginPreRender(int64_t spentMs = 0);
    bool connect(StreamLane& lane);
    void connectNewTrack();

    void pump(StreamLane& lane);
    SkipManager::Verdict judge(StreamLane& lane, AVBuffer& frame);
    void logLeftOut(int64_t pts, const char* reason);
    bool repeatsLastPlayback(StreamLane& lane, AVBuffer& frame);
    void countRepeatedSound(int64_t dts, bool isDropped);
    void onFramePassed(StreamLane& lane, int64_t pts);
    void noteGap(int64_t pts);
    void makeUpForGap();

    SoundHold::Streams streamsBeside(StreamLane& lane);
    void haltSound(int64_t forMs);
    void checkSoundHeld();

    void checkPreRender();
    void checkBufferingNeeded();
    void checkBufferingEnd();
    void checkCatchUp();
    void changeSpeed(float speed);
    bool startSkip(int64_t lengthMs, const CatchUpSettings& settings);
    void checkSkipEnd();
    void reportPosition();

    PipelineLevels levels();
    bool isDry(StreamLane& lane);       // from the formater to the lane's queue
    bool isAbsent(StreamLane& lane);    // dry, and nothing that plays now is to come
    bool isToFollow(StreamLane& lane);  // dry, and the segment that is being loaded may bring it
    bool isLeftWithSound();
    bool isDrivenBySound();
    bool isSoundOftenLate();
    bool showsVideo();
    int64_t newestPts();
    int64_t lateDeviceMs();  // of the stream: no speed and no skip makes up for it
    int64_t newestSoundPts();
    void wakeWithin(int64_t ms) { mSleepMs = std::min(mSleepMs, std::max<int64_t>(ms, 1)); }

    AVBasePlayer& mNode;
    StreamLane& mVideo;
    StreamLane& mAudio;
    AVClock& mClock;
    BufferingControl mBuffering;
    SoundHold mSoundHold;
    StallCounter mStallCounters[2];
    const bool mCountStalls;

    int64_t mStartMs = 0, mNowMs = 0;
    int64_t mSleepMs = 0;  // after this pass
    float mCatchUpSpeed = 1;
    int64_t mLastPositionReportMs = 0;
    bool mMayRepeat[2] = {true, true};
    struct Repeat {
        int64_t dts, droppedAtMs;
    };
    std::optional<Repeat> mFirstRepeat;  // of the sound
    utils::LogQuota mLogQuota;

    // From the start or a seek to the next seek.
    struct AVPlayInfo {
        int32_t serial = 0;
        std::optional<AVStreamPreRenderMotion> preRender;  // until playback begins
        std::optional<SkipManager> skip;
        std::optional<int64_t> skippedToPts;  // until the clock has got there
        bool soundIsMissing = false;          // playback goes on by the pictures
        int64_t stoodMs = 0;                  // the clock, in bufferings since the last picture
        std::optional<int64_t> gapEndPts;     // of the pictures, until playback goes on there
        int64_t lastCatchUpMs = 0;
        GapSeries soundGaps;  // since the last buffering
    } mPlayInfo;
};

}  // namespace com::zq::qxm::player
