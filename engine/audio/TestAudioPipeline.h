// The audio graph and the audio outlet between a stand-in for the base player and a voice of the test's
// choice.
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <functional>
#include <thread>

#include "engine/audio/AudioGraph.h"
#include "engine/audio/AudioOutlet.h"
#include "engine/audio/TestSound.h"
#include "engine/audio/voice/SDL2Voice.h"
#include "engine/player/AVFactory.h"
#include "runtime/engine/AVCtlPack.h"
#include "runtime/engine/AVHandler.h"
#include "runtime/engine/TestPlayer.h"

namespace com::zq::qxm::test {

using namespace player;

// What the pipeline's threads have done, for a test to wait for.
class Events final : public AVDispatcher {
public:
    struct Log {
        int count(int32_t what) const {
            return static_cast<int>(std::ranges::count(messages, what, &AVMessage::what));
        }

        std::vector<AVMessage> messages;
        std::vector<Sound> sounds;        // one for each voice that was opened
        std::vector<int32_t> lastLevels;  // of the last frame's channels, in percent
        std::vector<int64_t> times;
        int openAttempts = 0;
    };

    // Every write to the log goes through here, so that no waiting test misses a change.
    void change(const std::function<void(Log&)>& edit) {
        std::lock_guard lock(mMutex);
        edit(mLog);
        mChanged.notify_all();
    }
    // The condition runs with the mutex held, so it must look only at the log it is given and not
    // call back into this object. After 60 s the result is false, so that a stuck pipeline fails
    // its test instead of blocking the run.
    bool await(const std::function<bool(const Log&)>& condition) {
        std::unique_lock lock(mMutex);
        return mChanged.wait_for(lock, std::chrono::seconds(60), [&] { return condition(mLog); });
    }
    bool awaitMessage(int32_t what) {
        return await([&](const Log& log) { return log.count(what) > 0; });
    }
    bool awaitFrames(size_t count) {
        return await([&](const Log& log) { return log.times.size() >= count; });
    }
    Log log() {
        std::lock_guard lock(mMutex);
        return mLog;
    }
    void dispatchMessage(AVMessage* message) override {
        change([&](Log& log) { log.messages.push_back(*message); });
    }

private:
    std::mutex mMutex;
    std::condition_variable mChanged;
    Log mLog;
};

// How a test's voices behave.
struct VoiceScript {
    bool usesSdl = false;  // the rest has no effect then
    // Voices refer to the script and don't copy it, so a test can change these two while the
    // pipeline runs. The plain fields below have no such protection and have to be set before a
    // voice uses them.
    std::atomic<bool> opens{true};
    std::atomic<int> openingMs{0};
    int32_t latencyMs = 0;
    std::function<int32_t()> answer = [] { return AVVoice::kDone; };
};

// Takes frames as fast as they come.
class RecordingVoice final : public AVVoice {
public:
    RecordingVoice(int32_t kind, AVValue* outlet, Events& events, VoiceScript& script)
        : AVVoice(kind, outlet), mEvents(events), mScript(script) {}

    // An attempt is counted after the delay, whether it succeeds or not. A sound is added only on
    // success, and writeFrame() relies on that when it appends to the last one.
    int32_t open() override {
        std::this_thread::sleep_for(std::chrono::milliseconds(mScript.openingMs));
        const bool opens = mScript.opens && AVVoice::open() == 0;
        mEvents.change([&](Events::Log& log) {
            ++log.openAttempts;
            if (opens) log.sounds.emplace_back();
        });
        return opens ? 0 : -1;
    }
    int32_t getDelay() override { return mScript.latencyMs; }

private:
    int32_t writeFrame(AVBuffer& frame) override {
        // Any other answer goes back with nothing recorded, so a frame that is offered again later
        // isn't logged twice.
        if (const int32_t answer = mScript.answer(); answer != kDone) return answer;
        mEvents.change([&](Events::Log& log) {
            log.sounds.back().append(frame);
            // The levels are those of the first sample of each channel, read as interleaved 16-bit
            // values: 16384 / 327.68 gives 50 percent.
            const AVFrame& samples = *audioFrameOf(frame);
            log.lastLevels.clear();
            for (int32_t channel = 0; channel < samples.ch_layout.nb_channels; ++channel)
                log.lastLevels.push_back(static_cast<int32_t>(
                    std::lround(reinterpret_cast<int16_t*>(samples.data[0])[channel] / 327.68)));
            log.times.push_back(frame.getInt64Value(key::kPts, -1));
        });
        return kDone;
    }

    Events& mEvents;
    VoiceScript& mScript;
};

// Buffers pushed by the test go through the source's queue to the graph, the outlet and a voice
// made by Factory, and messages come back through the looper into events. Call set() before
// start(), and start() before anything is pushed or told.
class TestAudioPipeline {
public:
    TestAudioPipeline() {
        panel->setIntField(option::kTargetVoiceType, node::kSdl2Voice);
        panel->setIntField(option::kNoAudioEndWait, 1);
        // The factory is found through the panel, which is how the outlet comes to use the voices
        // of the test's choice.
        panel->attach(key::kModuleFactory, plinthkit::makeRef<Factory>(*this));
        mLooper->setOwner(mPlayer.get());
        mLooper->open(events.get(), "Test");
    }
    ~TestAudioPipeline() {
        // All nodes hear of the end before the first one closes. The looper closes last, since the
        // nodes' handler posts to it.
        AVCtlPack0 signal(pack::kWillClose);
        for (const auto& node : mNodes) node->write(&signal);
        for (const auto& node : mNodes) node->close();
        mLooper->close(true);
    }

    // An option of whichever store has it; before start().
    void set(uint32_t option, int32_t value) {
        panel->config().setIntValue(static_cast<int32_t>(option), value);
        panel->setIntField(option, value);
    }

    // Builds the chain from the source on, because each node is made with the one before it. The
    // source needs its output pad by then.
    void start() {
        const NodeContext context{.owner = mPlayer.get(), .panel = panel};
        mSource = makeStrong<Source>(context);
        mSource->createPads();
        graph = makeNode<AudioGraph>(mSource, context);
        outlet = makeNode<AudioOutlet>(graph, context);
        mNodes = {mSource, graph, outlet};
        const auto handler = plinthkit::makeRef<AVHandler>(mLooper);
        for (const auto& node : mNodes) {
            // Set before open(), so that messages sent while opening reach events too.
            node->setHandler(handler);
            node->open();
            node->start();
        }
    }

    // These go along with the stream.
    void push(AVBuffer* buffer) { mSource->queue.pushBackAndSignal(buffer); }
    void play(int frames) {
        // The tone carries on from call to call, so play(10) twice gives the same frames as
        // play(20) once.
        for (int i = 0; i < frames; ++i) push(tone.next().release());
    }
    void pushSpeed(float speed) { push(new AVFloat1Pack(pack::kSpeed, key::kSpeed, speed)); }
    // Ends the stream and waits for the outlet to say so.
    Events::Log finish() {
        push(new AVCtlPack1(pack::kEnd, key::kEndCode, 0));
        EXPECT_TRUE(events->awaitMessage(MessageKind::kEofStream));
        return events->log();
    }

    // Waits until the outlet has dealt with all that was pushed.
    void settle() {
        // Ends from earlier calls stay in the log. Without this count a second settle() would
        // return at once.
        const int ends = events->log().count(MessageKind::kEofStream);
        push(new AVCtlPack1(pack::kEnd, key::kEndCode, AVOutlet::kEndOfLoop));
        EXPECT_TRUE(events->await([&](auto& log) { return log.count(MessageKind::kEofStream) > ends; }));
    }

    // May be called while the nodes run, as the value is atomic. Until the first call the source
    // answers -1.
    void showPicture(int64_t ptsMs) { mSource->videoPts = ptsMs; }
    void tell(AVBuffer&& pack) {
        // The same pack goes to each node directly, past whatever is still queued in the stream.
        // It belongs to the caller and is gone after the call.
        for (const auto& node : mNodes) node->write(&pack);
    }
    plinthkit::RefPtr<AVClock> clock() { return panel->ref<AVClock>(key::kAudioClock); }

    const plinthkit::RefPtr<AVInteractionPanel> panel = plinthkit::makeRef<AVInteractionPanel>();
    const Strong<Events> events = makeStrong<Events>();
    VoiceScript script;
    Tone tone;
    Strong<AudioGraph> graph;
    Strong<AudioOutlet> outlet;

private:
    struct Source final : AVNode {
        explicit Source(const NodeContext& context) : AVNode(node::kBasePlayer, kPlayer, "Source", context) {
            queue.start();
        }
        int32_t createPads() override { return createOutputPad(kAudio) ? 0 : -1; }
        int process() override { return 0; }
        int32_t write(AVBuffer* pack) override {
            // Sends a wake-up on down the stream as a new pack, because the one passed in may be a
            // temporary from tell() and must not be queued.
            AVBuffer* echo = packCode(*pack) == pack::kWakeUp ? new AVCtlPack0(pack::kWakeUp) : nullptr;
            return echo ? queue.pushBackAndSignal(echo) : AVNode::write(pack);
        }
        int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
            return keyId(key) == key::kLooping ? 1 : AVNode::getIntValue(key, defaultValue);
        }
        int64_t getInt64Value(uint32_t key, int64_t defaultValue) override {
            return keyId(key) == key::kVideoPts ? videoPts.load() : AVNode::getInt64Value(key, defaultValue);
        }
        void interrupt() override { queue.stopAll(); }
        // An empty queue gives a null buffer and -1.
        int32_t read(AVBuffer** out, uint32_t) override { return (*out = queue.popTimed(0)) ? 0 : -1; }

        StreamBufferList queue;
        std::atomic<int64_t> videoPts{-1};
    };
    struct Factory final : AVFactory {
        explicit Factory(TestAudioPipeline& owner) : pipeline(owner) {}
        // The stream carries frames that are already decoded, so neither a decoder nor a renderer
        // is offered.
        int createCodecer(int32_t, AVSource*, Strong<AVCodecer>&, int32_t) override { return -1; }
        void createRender(Strong<AVRender>&, int32_t, AVSource*, nimbrel::qxplayer::AVWindow*) override {}
        int createVoicer(int32_t kind, AVValue* outlet, Strong<AVVoice>& out) override {
            // Looked up each time a voice is made, so usesSdl has to be set before the outlet asks
            // for its first one.
            if (pipeline.script.usesSdl) {
                out = makeStrong<SDL2Voice>(outlet);
            } else {
                out = makeStrong<RecordingVoice>(kind, outlet, *pipeline.events, pipeline.script);
            }
            return 0;
        }

        TestAudioPipeline& pipeline;
    };

    const Strong<TestPlayer> mPlayer = makeStrong<TestPlayer>();
    const Strong<AVLooper> mLooper = makeStrong<AVLooper>(false);
    Strong<Source> mSource;
    std::vector<Strong<AVNode>> mNodes;
};

}  // namespace com::zq::qxm::test
