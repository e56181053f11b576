// Carries out a buffering: halts the outputs, tells the neighbours and the host, and ends it again.
#pragma once

#include <string>

#include "engine/player/playback/AVStreamMotion.h"

namespace com::zq::qxm::player {

class AVBasePlayer;

// Belongs to the base player's thread.
class BufferingControl {
public:
    enum class Cause { kRanDry, kSeek, kStartOfPlayback };

    explicit BufferingControl(AVBasePlayer& node);

    bool isBuffering() const { return mMotion.has_value(); }
    int64_t targetMs() const;  // what one gathers
    void prepareBuffering(Cause cause, int32_t dryStream, int64_t nowMs);
    struct End {
        int64_t lastedMs;
        bool playsOn;  // else the host's stall goes on into the error, or the end of the stream
    };
    std::optional<End> checkBufferingEnd(const PipelineLevels& levels, int64_t nowMs);
    // Owed once playing goes on, which a skip may delay. Nothing when the start was too short to be reported.
    void notifyEnd() { notifyBufferUpdateState(false); }

    void forgetEarlierBufferings() { mRebuffering = false; }
    void processBufferingTimeoutFailure();  // once

private:
    std::optional<bool> requestLoadControlResult();
    void notifyBufferUpdateState(bool start);
    void tellUpstream(int32_t code);
    void logDryPipeline();
    std::string describeQueues(int32_t stream);

    AVBasePlayer& mNode;
    std::optional<AVStreamBufferingMotion> mMotion;
    Cause mCause = Cause::kRanDry;
    bool mStartNotified = false;
    bool mRebuffering = false;
    bool mBufferingTimeoutReported = false;
};

}  // namespace com::zq::qxm::player
