// What every node of the pipeline has: the player's options, pads, a thread that can sleep, and a way to post
// messages.
#pragma once

#include <atomic>

#include "engine/player/AVInteractionPanel.h"
#include "engine/player/AVStreamResponder.h"
#include "runtime/engine/AVConfig.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVMetrics.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSleep.h"
#include "runtime/engine/AVThread2Factory.h"

namespace com::zq::qxm::player {

// Where a node stands.
struct NodeContext {
    int32_t ownerKind = node::kPlayer;
    AVValue* owner = nullptr;  // the player, which closes its nodes before it goes
    plinthkit::RefPtr<AVInteractionPanel> panel;
};

// The pads beside the main ones.
namespace pad_index {
enum : int32_t {
    kPlayerToBasePlayer = 1,    // video kind: the player's output and middle pad
    kFormaterToBasePlayer = 2,  // video kind, on both nodes
    kBasePlayerToSubtitles = 3,
    kBasePlayerToAudioOutlet = 4,
    kAudioOutletFromBasePlayer = 1,
};
}  // namespace pad_index

// The code of a control pack or parameter; -1 for any other buffer.
inline int32_t packCode(AVBuffer& buffer) {
    return buffer.kind() == AVBuffer::kControl ? buffer.getIntValue(key::kPackCode, -1) : -1;
}

// Options say "unset" with 0 or -1.
template <class Value>
Value positiveOr(std::type_identity_t<Value> value, Value fallback) {
    return value > 0 ? value : fallback;
}

inline float floatValue(AVValue& source, uint32_t key, float defaultValue) {
    float value = 0;
    return source.getFloatValue(key, &value, sizeof value) == 0 ? value : defaultValue;
}

template <class T>
plinthkit::RefPtr<T> refValue(AVValue& source, uint32_t key) {
    plinthkit::RefDyn<T> holder;
    source.getRefValue(key, &holder);
    return holder.ref();
}

inline const plinthkit::RefPtr<AVOsWrapper>* logCallbackOf(AVValue& source) {
    return static_cast<const plinthkit::RefPtr<AVOsWrapper>*>(source.getPtrValue(key::kLogCallback));
}

// Logs an error and hands the same line to the host's log callback. `source` points to anything whose queries
// reach the player; the second form is for the operations of such an object.
#define AV_ERROR_OF(source, ...)                                                                       \
    do {                                                                                               \
        AV_LOGE(source, __VA_ARGS__);                                                                  \
        av_log_to_callback(player::logCallbackOf(*(source)), AVOsWrapper::kErrorText, 0, __VA_ARGS__); \
    } while (0)
#define AV_NODE_ERROR(...) AV_ERROR_OF(this, __VA_ARGS__)

// A node overrides the AVValue operations for its own keys (compare keyId) and leaves the rest to this class.
// The pads reach the same operations, and write(). open, start, stop and close run on the player's loop, and
// process() on the node's thread between start and stop; a node can start again after it has stopped.
class AVNode : public AVSource, public AVStreamResponder, public AVBaseProcessor {
public:
    // Further states.
    static constexpr int32_t kWaitingForPlay = 4;
    static constexpr int32_t kSignalled = 5;  // a stop will follow
    static constexpr int32_t kEnded = 7;      // the stream has ended

    AVNode(int32_t id, NodeClass nodeClass, const char* threadName, const NodeContext& context);
    ~AVNode() override;

    // Keys that no class of the node knows are asked of the option panel, then upstream; with kKeyLocalOnly
    // of nobody. This class knows the state and the serial.
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;
    int getRefValue(uint32_t key, RefDyn* out) override;
    plinthkit::String getStrConfigValue(uint32_t key) override;

    int32_t start() override;  // beginRun() and startThread(); nothing when it runs already
    int32_t stop() override;   // calls interrupt() and waits for the thread
    int32_t close() override;  // stops, and unlinks the pads

    // Takes a seek's serial, the signal before a stop and the requests for the thread; ignores the rest.
    // Answers 0. The buffer stays the writer's.
    int32_t write(AVBuffer* buffer) override;

    // Any thread. Ends the thread's waitForWake(), or its next one.
    void wakeUp() { mSleep.wakeUp(); }

    // Any thread, with no lock held: a notification reaches the host before this returns. Takes the payload.
    int32_t post(int32_t what, int32_t code = 0, int32_t parameter = 0, AVBuffer* payload = nullptr);
    int32_t notify(int32_t notice, int32_t parameter = 0, AVBuffer* payload = nullptr) {
        return post(MessageKind::kNotify, notice, parameter, payload);
    }

    int32_t streamWrite(const Pad&, AVBuffer* buffer) override { return write(buffer); }
    int32_t streamRead(const Pad& pad, AVBuffer** out,
                       uint32_t key) override;  // read(), for the pad's stream
    int32_t streamReadOrWait(const Pad& pad, AVBuffer** out, AVBufferCallback* callback,
                             uint32_t key) override;

    int respondSetFloatValue(const Pad& pad, uint32_t key, const void* data, size_t size) override;
    int respondSetIntValue(const Pad& pad, uint32_t key, int32_t value) override;
    int respondSetInt64Value(const Pad& pad, uint32_t key, int64_t value) override;
    int respondGetFloatValue(const Pad& pad, uint32_t key, void* out, size_t size) override;
    int32_t respondGetIntValue(const Pad& pad, uint32_t key, int32_t defaultValue) override;
    int64_t respondGetInt64Value(const Pad& pad, uint32_t key, int64_t defaultValue) override;
    void* respondGetPtrValue(const Pad& pad, uint32_t key) override;
    int respondGetStringValue(const Pad& pad, uint32_t key, Strong<RefStr>* out) override;

    AVInteractionPanel& panel() const { return *mPanel; }
    int32_t panelInt(uint32_t key, int32_t defaultValue = 0) const {
        return mPanel->getIntValue(key, defaultValue);
    }
    int32_t configInt(uint32_t key, int32_t defaultValue = 0) const {
        return mConfig->getIntValue(key, defaultValue);
    }
    bool isRunning() const { return getState() == kStarted; }
    // The clock for stalls: monotonic, but it stands while the host pauses. A buffering is no pause.
    int64_t watchedMs() const;

protected:
    // Ends every wait of the node's thread and of its readers; the state has changed before. Any thread.
    virtual void interrupt() { wakeUp(); }

    void beginRun();  // takes the player's life id and serial
    int32_t startThread();
    void waitForThread() { mThread.waitFinished(); }
    // Sleeps until wakeUp(), at most that long (-1: no limit). Never misses a wake-up, but may end early.
    void waitForWake(int64_t limitMs = -1);

    // For the two nodes that hang on the player itself: links the pad inside the player's middle pad of that
    // index, and makes it the upstream pad.
    int32_t linkToPlayer(const Strong<AVStreamResponder>& player, int32_t index, const Pad& pad);
    // Tells the base player that this node is ready for the next layer of the pipeline.
    int32_t postToBasePlayer(int32_t what);

    const plinthkit::RefPtr<AVInteractionPanel> mPanel;
    const plinthkit::RefPtr<AVConfig> mConfig;
    const plinthkit::RefPtr<AVMetrics> mMetrics;
    utils::AVSleep mSleep;
    std::atomic<int32_t> mSerial{0};
    std::atomic<int32_t> mLifeId{-1};

private:
    AVValue& upstream();
    int32_t postTo(int32_t target, int32_t what, int32_t code, int32_t parameter, AVBuffer* payload);

    ThreadHandle mThread;
};

// Makes a node and links it below another one. Null when that fails.
template <class Node, class... Arguments>
Strong<Node> makeNode(const Strong<AVStreamResponder>& upstream, Arguments&&... arguments) {
    Strong<Node> node = makeStrong<Node>(std::forward<Arguments>(arguments)...);
    if (node->createPads() == 0 && node->linkTargetResponder(upstream) == 0) return node;
    node->unlinkAll();
    return nullptr;
}

}  // namespace com::zq::qxm::player
