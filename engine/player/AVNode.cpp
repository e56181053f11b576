/*
 * Gives a pipeline node its value lookup, its life cycle and its messages. A getter asks the
 * option panel first, then upstream; queries arriving through a pad come in with the local-only
 * bit, so they stop at the node's own keys and then pass to the stream responder. start() takes
 * the life id and serial before the thread exists, and stop() changes the state before it wakes
 * and joins that thread. Messages carry the life id of the run, while control packs reach the
 * thread through write(), which updates state or serial and then wakes it.
 */
#include "engine/player/AVNode.h"

#include <cassert>
#include <limits>

#include "engine/player/AVClock.h"
#include "runtime/engine/AVHandler.h"

namespace com::zq::qxm::player {

namespace {

// A default that no node answers, which tells "unknown key" from an answer that equals the caller's default.
template <class Value>
constexpr Value kUnanswered = std::numeric_limits<Value>::min() + 1;

// Marks a query so that the getters below give up after the node's own keys instead of going on to
// panel and upstream.
uint32_t local(uint32_t key) { return key | kKeyLocalOnly; }

uint32_t readKeyFor(const AVStreamPad& pad, uint32_t key) { return readKey(pad.kind(), keyId(key)); }

}  // namespace

// The panel must not be null: config and metrics are fetched from it here, which works because
// mPanel is declared before them.
AVNode::AVNode(int32_t id, NodeClass nodeClass, const char* threadName, const NodeContext& context)
    : AVSource(id, nodeClass, context.ownerKind, context.owner),
      mPanel(context.panel),
      mConfig(refValue<AVConfig>(*mPanel, key::kConfig)),
      mMetrics(refValue<AVMetrics>(*mPanel, key::kMetrics)) {
    setName(threadName);
}

AVNode::~AVNode() = default;

// A pad linked by linkToPlayer() wins over the owner; the panel is the last resort, so the result
// is always usable as a reference.
AVValue& AVNode::upstream() {
    if (mUpstreamPad) return *mUpstreamPad;
    return mOwner ? *mOwner : *mPanel;
}

int AVNode::getFloatValue(uint32_t key, void* out, size_t size) {
    if (key & kKeyLocalOnly) return -1;
    return mPanel->getFloatValue(key, out, size) == 0 ? 0 : upstream().getFloatValue(key, out, size);
}

int32_t AVNode::getIntValue(uint32_t key, int32_t defaultValue) {
    // State and serial come before the local-only test, so a query through a pad gets them too.
    if (keyId(key) == key::kNodeState) return getState();
    if (keyId(key) == key::kSerial) return mSerial;
    if (key & kKeyLocalOnly) return defaultValue;
    // Asking with the caller's default would hide a real answer: if the panel holds 0 and the
    // default is 0, the 0 counts as found. Only -2147483647 sends the query upstream.
    const int32_t value = mPanel->getIntValue(key, kUnanswered<int32_t>);
    return value != kUnanswered<int32_t> ? value : upstream().getIntValue(key, defaultValue);
}

int64_t AVNode::getInt64Value(uint32_t key, int64_t defaultValue) {
    if (key & kKeyLocalOnly) return defaultValue;
    const int64_t value = mPanel->getInt64Value(key, kUnanswered<int64_t>);
    return value != kUnanswered<int64_t> ? value : upstream().getInt64Value(key, defaultValue);
}

void* AVNode::getPtrValue(uint32_t key) {
    if (key & kKeyLocalOnly) return nullptr;
    // Null means unanswered here, so a pointer the panel holds as null is still looked for
    // upstream.
    void* value = mPanel->getPtrValue(key);
    return value ? value : upstream().getPtrValue(key);
}

int AVNode::getStringValue(uint32_t key, Strong<RefStr>* out) {
    if (key & kKeyLocalOnly) return -1;
    return mPanel->getStringValue(key, out) == 0 ? 0 : upstream().getStringValue(key, out);
}

// Shared objects belong to the panel or to the player, so the nodes between aren't asked.
int AVNode::getRefValue(uint32_t key, RefDyn* out) {
    if (key & kKeyLocalOnly) return -1;
    return mPanel->getRefValue(key, out) == 0 ? 0 : AVSource::getRefValue(key, out);
}

plinthkit::String AVNode::getStrConfigValue(uint32_t key) { return mPanel->getStrConfigValue(key); }

int32_t AVNode::start() {
    if (isRunning()) return 0;
    // A node whose stream has ended isn't running, yet its old thread may not have finished; it
    // must be gone before serial and state change.
    waitForThread();
    beginRun();
    // Set before the thread is created, so that process() finds the node running from its first
    // check.
    setState(kStarted);
    return startThread();
}

void AVNode::beginRun() {
    mLifeId = panelInt(key::kLifeId, -1);
    // The base class is called by name because this class's own getIntValue() would just return
    // the old mSerial.
    mSerial = AVSource::getIntValue(key::kSerial, 0);
}

int32_t AVNode::startThread() { return mThread.create(this, Strong<AVBaseProcessor>(this), name().c_str()); }

int32_t AVNode::stop() {
    // Without the lock a stream that ends at this moment would undo the stop.
    plinthkit::ScopedLock lock(mNodeMutex);
    const int32_t before = AVSource::stop();
    // Must come before the wait: a thread that needs this mutex to end its stream could otherwise
    // never finish.
    lock.drop();
    interrupt();
    waitForThread();
    setState(kStopped);  // the thread may have ended its stream meanwhile
    return before;
}

int32_t AVNode::close() {
    const int32_t before = getState();
    if (before != kClosed && before != kStopped) stop();
    setState(kClosed);
    // Comes last, when stop() has already waited for the thread that may be using the pads.
    unlinkAll();
    return before;
}

int32_t AVNode::write(AVBuffer* buffer) {
    switch (packCode(*buffer)) {
        case pack::kSeek:
            // A pack without a serial leaves the current one in place. The wake-up follows the
            // store, so the woken thread sees the new serial.
            mSerial = buffer->getIntValue(key::kSerial, mSerial);
            wakeUp();
            break;
        case pack::kWillClose:
            // Only a live state turns into kSignalled; an ended or stopped node keeps its state,
            // though its waits are interrupted all the same.
            if (getState() == kStarted || getState() == kWaitingForPlay) setState(kSignalled);
            interrupt();
            break;
        case pack::kThreadPriority:
            mThread.setPriority(this, buffer->getIntValue(option::kThreadPriority, 0));
            break;
        case pack::kThreadBinding:
            mThread.setBindType(this, buffer->getIntValue(option::kThreadBindTypes, 0));
            break;
    }
    return 0;
}

void AVNode::waitForWake(int64_t limitMs) {
    assert(mThread.isCurrentThread());
    plinthkit::ScopedLock lock(mSleep.mutex());
    mSleep.sleepLocked(limitMs);
}

int64_t AVNode::watchedMs() const {
    // The local reference holds the clock during the call, even if another thread replaces it in
    // the panel.
    const auto clock = mPanel->ref<AVClock>(key::kWatchClock);
    return clock ? clock->getTime() : av_gettime_ms();
}

int32_t AVNode::post(int32_t what, int32_t code, int32_t parameter, AVBuffer* payload) {
    return postTo(node::kPlayer, what, code, parameter, payload);
}

int32_t AVNode::postToBasePlayer(int32_t what) { return postTo(node::kBasePlayer, what, 0, 0, nullptr); }

int32_t AVNode::postTo(int32_t target, int32_t what, int32_t code, int32_t parameter, AVBuffer* payload) {
    AVMessage message{.lifeId = mLifeId,
                      .what = what,
                      .from = sourceId(),
                      .to = target,
                      .code = code,
                      .parameter = parameter,
                      .payload = payload};
    const int32_t result = mHandler ? mHandler->postMessage(&message, 0) : -1;
    // Runs whether or not a handler took the message, so callers must not touch the payload after
    // posting, even when the result is -1.
    message.releaseObject();
    return result;
}

int32_t AVNode::linkToPlayer(const Strong<AVStreamResponder>& player, int32_t index, const Pad& pad) {
    const MiddlePad middle = player ? player->findMiddlePad(kVideo, index, false) : nullptr;
    if (!middle || middle->linkInternal(pad) != 0) return -1;
    // Set only once the link has succeeded; after a failure, queries keep going to the previous
    // upstream.
    mUpstreamPad = pad;
    return 0;
}

int32_t AVNode::streamRead(const Pad& pad, AVBuffer** out, uint32_t key) {
    return read(out, readKeyFor(*pad, key));
}

int32_t AVNode::streamReadOrWait(const Pad& pad, AVBuffer** out, AVBufferCallback* callback, uint32_t key) {
    return readOrWait(out, callback, readKeyFor(*pad, key));
}

int AVNode::respondSetFloatValue(const Pad& pad, uint32_t key, const void* data, size_t size) {
    // A result other than 0 means the node didn't take the value, and the responder gets its turn
    // with the same key.
    if (setFloatValue(key, data, size) == 0) return 0;
    return AVStreamResponder::respondSetFloatValue(pad, key, data, size);
}

int AVNode::respondSetIntValue(const Pad& pad, uint32_t key, int32_t value) {
    return setIntValue(key, value) == 0 ? 0 : AVStreamResponder::respondSetIntValue(pad, key, value);
}

int AVNode::respondSetInt64Value(const Pad& pad, uint32_t key, int64_t value) {
    return setInt64Value(key, value) == 0 ? 0 : AVStreamResponder::respondSetInt64Value(pad, key, value);
}

int AVNode::respondGetFloatValue(const Pad& pad, uint32_t key, void* out, size_t size) {
    // Without the local bit the panel or upstream could answer before the responder. The responder
    // itself gets the key as it came.
    if (getFloatValue(local(key), out, size) == 0) return 0;
    return AVStreamResponder::respondGetFloatValue(pad, key, out, size);
}

int32_t AVNode::respondGetIntValue(const Pad& pad, uint32_t key, int32_t defaultValue) {
    // With a default of 0, a node that answers 0 is believed, while an unknown key comes back as
    // -2147483647 and goes on to the responder with the 0.
    const int32_t value = getIntValue(local(key), kUnanswered<int32_t>);
    if (value != kUnanswered<int32_t>) return value;
    return AVStreamResponder::respondGetIntValue(pad, key, defaultValue);
}

int64_t AVNode::respondGetInt64Value(const Pad& pad, uint32_t key, int64_t defaultValue) {
    const int64_t value = getInt64Value(local(key), kUnanswered<int64_t>);
    if (value != kUnanswered<int64_t>) return value;
    return AVStreamResponder::respondGetInt64Value(pad, key, defaultValue);
}

void* AVNode::respondGetPtrValue(const Pad& pad, uint32_t key) {
    void* value = getPtrValue(local(key));
    return value ? value : AVStreamResponder::respondGetPtrValue(pad, key);
}

int AVNode::respondGetStringValue(const Pad& pad, uint32_t key, Strong<RefStr>* out) {
    return getStringValue(local(key), out) == 0 ? 0 : AVStreamResponder::respondGetStringValue(pad, key, out);
}

}  // namespace com::zq::qxm::player
