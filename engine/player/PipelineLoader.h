// Starts a pipeline stage by stage (key::kPipelineLoader). A stage starts when it has been asked for and the
// stage before it has reported that it is prepared, in either order, on the thread that comes second.
#pragma once

#include <functional>
#include <mutex>

#include "runtime/kit/RefPtr.h"

namespace com::zq::qxm::player {

class PipelineLoader : public plinthkit::BaseRef {
public:
    using Step = std::function<void()>;

    // What the player does at each gate. They run outside the loader's locks.
    struct Steps {
        Step startFormater, startDecoders, startVideoOutlet, startAudioOutlet, play, resume, pause;
    };
    // A set flag keeps its stage and all later ones from being asked for.
    struct StartFlags {
        bool enableStartFormaterBlocker = false;
        bool enableStartDecoderBlocker = false;
        bool enableStartOutletBlocker = false;
    };

    explicit PipelineLoader(Steps steps);

    // What the host asks for.
    int load(const StartFlags& flags);
    int play();
    int resume();
    int pause();
    void reset();  // forgets all requests and reports

    // What the player and its nodes report.
    void onPlayerOpen();
    void onFormaterPrepared();
    void onDecoderPrepared(int32_t stream);  // 0 video, 1 audio
    void onPlayerPrepared();

private:
    // The request stays, so that each later report runs the step again.
    class Blocker {
    public:
        explicit Blocker(Step step) : mStep(std::move(step)) {}
        void request() { raise(mRequested); }
        void signal() { raise(mReady); }
        void reset();

    private:
        void raise(bool& flag);

        const Step mStep;
        std::mutex mMutex;  // guards the flags
        bool mRequested = false;
        bool mReady = false;
    };

    Blocker mFormaterGate, mDecoderGate, mVideoOutletGate, mAudioOutletGate, mPlayGate;
    const Step mResume, mPause;
};

}  // namespace com::zq::qxm::player
