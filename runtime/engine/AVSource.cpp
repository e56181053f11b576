/*
 * Gives a node its default behaviour: state changes, reads and writes that fail, and values that
 * come from its owner. Setters hand the key to mOwner unchanged. Getters go through
 * forwardTarget() and raise the key by one step per hop, so a question that finds no further
 * target ends in the caller's default, -1, null or an empty string.
 */
#include "runtime/engine/AVSource.h"

#include "runtime/engine/AVHandler.h"

namespace com::zq::qxm {

AVSource::AVSource(int32_t sourceId, int32_t nodeClass, int32_t parentId, AVValue* owner)
    : mOwner(owner), mSourceId(sourceId), mNodeClass(nodeClass), mParentId(parentId) {}

AVSource::~AVSource() {
    // The owner goes last, so it is still held while the attachment and the handler are released.
    mAttachment.reset();
    mHandler.reset();
    holdOwner(nullptr);
}

int AVSource::setPtrValue(uint32_t key, void* value) { return mOwner ? mOwner->setPtrValue(key, value) : -1; }

int AVSource::setStringValue(uint32_t key, const Strong<RefStr>& value) {
    return mOwner ? mOwner->setStringValue(key, value) : -1;
}

int AVSource::setRefValue(uint32_t key, RefDyn& value) {
    return mOwner ? mOwner->setRefValue(key, value) : -1;
}

// The step is added, not set: the eighth one carries into kKeyLocalOnly and ends the chain.

int AVSource::getFloatValue(uint32_t key, void* out, size_t size) {
    // Without a target nothing is written to out, so the caller must look at the result first.
    AVValue* next = forwardTarget(key);
    return next ? next->getFloatValue(key + kKeyForwardStep, out, size) : -1;
}

// The default travels along with the key, so the end of the chain can answer what the first caller
// passed.
int32_t AVSource::getIntValue(uint32_t key, int32_t defaultValue) {
    AVValue* next = forwardTarget(key);
    return next ? next->getIntValue(key + kKeyForwardStep, defaultValue) : defaultValue;
}

int64_t AVSource::getInt64Value(uint32_t key, int64_t defaultValue) {
    AVValue* next = forwardTarget(key);
    return next ? next->getInt64Value(key + kKeyForwardStep, defaultValue) : defaultValue;
}

void* AVSource::getPtrValue(uint32_t key) {
    AVValue* next = forwardTarget(key);
    return next ? next->getPtrValue(key + kKeyForwardStep) : nullptr;
}

int AVSource::getStringValue(uint32_t key, Strong<RefStr>* out) {
    AVValue* next = forwardTarget(key);
    return next ? next->getStringValue(key + kKeyForwardStep, out) : -1;
}

int AVSource::getRefValue(uint32_t key, RefDyn* out) {
    AVValue* next = forwardTarget(key);
    return next ? next->getRefValue(key + kKeyForwardStep, out) : -1;
}

plinthkit::String AVSource::getStrConfigValue(uint32_t key) {
    AVValue* next = forwardTarget(key);
    return next ? next->getStrConfigValue(key + kKeyForwardStep) : plinthkit::String();
}

int32_t AVSource::getMediaKind() const {
    if (isAudioKind()) return kAudio;
    // Both bounds are exclusive, and an id that is neither audio nor subtitle counts as video,
    // even one from kOtherIds up.
    return mSourceId > kSubtitleIds && mSourceId < kOtherIds ? kSubtitle : kVideo;
}

int32_t AVSource::open() {
    setState(kOpened);
    return 0;
}

int32_t AVSource::close() { return exchangeState(kClosed); }

int32_t AVSource::start() {
    setState(kStarted);
    return 0;
}

int32_t AVSource::stop() { return exchangeState(kStopped); }

// Fails at once: it neither waits nor keeps the callback, so no call follows later.
int32_t AVSource::readOrWait(AVBuffer** out, AVBufferCallback* /*callback*/, uint32_t /*key*/) {
    *out = nullptr;
    return -1;
}

int32_t AVSource::read(AVBuffer** out, uint32_t /*key*/) {
    *out = nullptr;
    return -1;
}

int32_t AVSource::write(AVBuffer* /*buffer*/) { return -1; }

int32_t AVSource::setNotifyer(AVValue* owner) {
    // Leaves mOwnerHold alone; a reference that keeps an owner alive goes through holdOwner().
    mOwner = owner;
    return 0;
}

int32_t AVSource::setHandler(const plinthkit::RefPtr<AVHandler>& handler) {
    mHandler = handler;
    return 0;
}

void AVSource::setName(const char* name) {
    // Null keeps the earlier name.
    if (name) mName = plinthkit::String::fromChars(name);
}

void AVSource::holdOwner(Strong<BaseRef> owner) {
    plinthkit::ScopedLock lock(mNodeMutex);
    mOwnerHold.swap(owner);
    lock.drop();  // the old owner may be destroyed with `owner`
}

}  // namespace com::zq::qxm
