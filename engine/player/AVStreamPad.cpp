/*
 * Connects the nodes of a pipeline through pads that are linked in pairs. Keys and queries go to
 * the responder of the linked pad. Pushed data runs from an output pad to the linked input pad and
 * on to that one's responder, while a read runs the other way, from the input pad to the responder
 * of the output pad. A middle pad carries both across the border of a group of nodes, with an
 * internal pad as its inner side. Links and responders are copied out under a lock and used after
 * it is left, so a pad can be relinked while data flows.
 */
#include "engine/player/AVStreamPad.h"

#include "engine/player/AVStreamResponder.h"

namespace com::zq::qxm {

using Responder = AVStreamResponder;

AVStreamPad::AVStreamPad(Responder* owner, int32_t kind, Direction direction, int32_t index, bool dynamic)
    : mOwner(owner), mKind(kind), mDirection(direction), mIndex(index), mDynamic(dynamic) {}

AVStreamPad::~AVStreamPad() = default;

// Calls the given operation on the peer's responder and names the peer, so the responder knows
// which of its pads is meant. The two references keep both alive during the call. Without a peer,
// or with one that is not active, the result is the given fallback. type_identity_t leaves Result
// to be deduced from the operation alone, so that -1 or nullptr can be passed as the fallback.
template <class Result, class... Parameters, class... Arguments>
Result AVStreamPad::tell(std::type_identity_t<Result> unanswered,
                         Result (Responder::*operation)(const Ref&, Parameters...),
                         Arguments&&... arguments) {
    const Ref peer = getLinkedPad();
    const Strong<Responder> responder = peer ? peer->getResponder() : nullptr;
    return responder ? (*responder.*operation)(peer, std::forward<Arguments>(arguments)...) : unanswered;
}

// The way of the getters: a local key is not sent on, and each pad passed adds kKeyForwardStep to
// the key, so the responder sees how the key has been raised. Setters use tell() directly and send
// their key unchanged.
template <class Result, class... Parameters, class... Arguments>
Result AVStreamPad::ask(std::type_identity_t<Result> unanswered,
                        Result (Responder::*operation)(const Ref&, uint32_t, Parameters...), uint32_t key,
                        Arguments&&... arguments) {
    if (key & kKeyLocalOnly) return unanswered;
    return tell(unanswered, operation, key + kKeyForwardStep, std::forward<Arguments>(arguments)...);
}

int AVStreamPad::setFloatValue(uint32_t key, const void* data, size_t size) {
    return tell(-1, &Responder::respondSetFloatValue, key, data, size);
}
int AVStreamPad::setIntValue(uint32_t key, int32_t value) {
    return tell(-1, &Responder::respondSetIntValue, key, value);
}
int AVStreamPad::setInt64Value(uint32_t key, int64_t value) {
    return tell(-1, &Responder::respondSetInt64Value, key, value);
}
int AVStreamPad::setPtrValue(uint32_t key, void* value) {
    return tell(-1, &Responder::respondSetPtrValue, key, value);
}
int AVStreamPad::setStringValue(uint32_t key, const Strong<RefStr>& value) {
    return tell(-1, &Responder::respondSetStringValue, key, value);
}
int AVStreamPad::setRefValue(uint32_t key, RefDyn& value) {
    return tell(-1, &Responder::respondSetRefValue, key, value);
}

int AVStreamPad::getFloatValue(uint32_t key, void* out, size_t size) {
    return ask(-1, &Responder::respondGetFloatValue, key, out, size);
}
int32_t AVStreamPad::getIntValue(uint32_t key, int32_t defaultValue) {
    return ask(defaultValue, &Responder::respondGetIntValue, key, defaultValue);
}
int64_t AVStreamPad::getInt64Value(uint32_t key, int64_t defaultValue) {
    return ask(defaultValue, &Responder::respondGetInt64Value, key, defaultValue);
}
void* AVStreamPad::getPtrValue(uint32_t key) { return ask(nullptr, &Responder::respondGetPtrValue, key); }
int AVStreamPad::getStringValue(uint32_t key, Strong<RefStr>* out) {
    return ask(-1, &Responder::respondGetStringValue, key, out);
}
int AVStreamPad::getRefValue(uint32_t key, RefDyn* out) {
    return ask(-1, &Responder::respondGetRefValue, key, out);
}
plinthkit::String AVStreamPad::getStrConfigValue(uint32_t key) {
    // Makes the test for local keys itself, because this request goes on without the added step.
    if (key & kKeyLocalOnly) return {};
    return tell({}, &Responder::respondGetStrConfigValue, key);
}

// If there is nobody to take the buffer, the answer is -1 and nothing here releases it.
int32_t AVStreamPad::writeLinked(AVBuffer* buffer) { return tell(-1, &Responder::streamWrite, buffer); }
int32_t AVStreamPad::queryLinked(uint32_t key, int32_t defaultValue) {
    return tell(-1, &Responder::streamQuery, key, defaultValue);
}
int32_t AVStreamPad::processLinked() { return tell(-1, &Responder::streamProcess); }

Strong<Responder> AVStreamPad::getResponder() {
    std::lock_guard lock(mMutex);
    return mResponder;
}

void AVStreamPad::setResponder(Responder* responder) {
    Strong<Responder> other(responder);  // the old one may end with it, after the lock is left
    std::lock_guard lock(mMutex);
    mResponder.swap(other);
}

int32_t AVStreamPad::activate() {
    // Set before the owner is told, so that onPadLinked() finds the pad ready to answer.
    setResponder(mOwner);
    if (mOwner) mOwner->onPadLinked(Ref(this));
    return 0;
}

int32_t AVStreamPad::deactivate() {
    // The reverse order of activate(): the responder hears of it while it is still set. The call
    // is qualified because a middle pad overrides getResponder() to answer with the inner node,
    // not with the one stored here.
    if (const Strong<Responder> responder = AVStreamPad::getResponder()) responder->onPadUnlinked(Ref(this));
    setResponder(nullptr);
    return 0;
}

AVStreamPad::Ref AVStreamPad::getLinkedPad() const {
    std::lock_guard lock(mMutex);
    return mLinkedPad;
}

// Makes one half of a link: this pad remembers the peer and the peer becomes active. A pad that is
// already linked refuses; relink() is there to replace a peer.
int32_t AVStreamPad::link(const Ref& peer) {
    {
        std::lock_guard lock(mMutex);
        if (!peer || mLinkedPad) return -1;
        mLinkedPad = peer;
    }
    // Outside the lock, since activate() calls into the peer's owner, which may ask this pad for
    // its link.
    return peer->activate();
}

int32_t AVStreamPad::relink(const Ref& peer, bool keepOld) {
    if (!peer) return -1;
    // The new peer is active before the swap, so a reader that finds it also finds its responder.
    // The old one is deactivated after the swap, when new readers can no longer get to it.
    peer->activate();
    Ref old = peer;
    {
        std::lock_guard lock(mMutex);
        mLinkedPad.swap(old);
    }
    // Relinking to the same pad must not switch it off again, hence the comparison.
    if (old && old != peer && !keepOld) old->deactivate();
    return 0;
}

// Deactivates the peer, not this pad, which stays active until its own peer is unlinked. A second
// call finds no link and returns 0.
int32_t AVStreamPad::unlink() {
    Ref old;
    {
        std::lock_guard lock(mMutex);
        mLinkedPad.swap(old);
    }
    return old ? old->deactivate() : 0;
}

// Each call activates the other pad, so both are active after the two halves. A null b is refused
// by link(), and when the second half fails both pads are unlinked.
int32_t AVStreamPad::linkPads(const Ref& a, const Ref& b) {
    if (!a || a->link(b) != 0) return -1;
    if (b->link(a) == 0) return 0;
    unlinkPads(a, b);
    return -1;
}

int32_t AVStreamPad::unlinkPads(const Ref& a, const Ref& b) {
    if (a) a->unlink();
    if (b) b->unlink();
    return 0;
}

int32_t AVStreamInputPad::write(AVBuffer* buffer) {
    const Strong<Responder> responder = getResponder();
    return responder ? responder->dataPushed(Ref(this), buffer) : -1;
}
int32_t AVStreamInputPad::readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) {
    const Ref peer = getLinkedPad();
    return peer ? peer->readOrWait(out, callback, key) : -1;
}
int32_t AVStreamInputPad::read(AVBuffer** out, uint32_t key) {
    int32_t result = -1;
    // Tries again as long as a failed read finds another peer in place. If A fails and B has taken
    // over, B is read; if B fails too and is still linked, its result is returned. The comparison
    // with the last peer keeps a plain failure from looping.
    for (Ref peer = getLinkedPad(), last; peer && peer != last; peer = getLinkedPad()) {
        result = peer->read(out, key);
        if (result == 0) break;
        last = std::move(peer);  // one that was replaced meanwhile has failed only because of that
    }
    return result;
}

int32_t AVStreamOutputPad::write(AVBuffer* buffer) {
    const Ref peer = getLinkedPad();
    return peer ? peer->write(buffer) : -1;
}
// An output pad is where a read ends: its own responder supplies the buffer.
int32_t AVStreamOutputPad::readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) {
    const Strong<Responder> responder = getResponder();
    return responder ? responder->streamReadOrWait(Ref(this), out, callback, key) : -1;
}
int32_t AVStreamOutputPad::read(AVBuffer** out, uint32_t key) {
    const Strong<Responder> responder = getResponder();
    return responder ? responder->streamRead(Ref(this), out, key) : -1;
}

int32_t AVStreamInternalPad::write(AVBuffer* buffer) {
    const Ref peer = getLinkedPad();
    // An output pad is refused because its write() would send the buffer to its linked pad, which
    // is this one, and so on without end.
    return peer && peer->direction() != kOutput ? peer->write(buffer) : -1;
}
// Leads a read out of the group: an inner input pad reads this pad, this one the middle pad, and
// that one its outer peer.
int32_t AVStreamInternalPad::readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) {
    const Ref middle = backLink();
    return middle ? middle->readOrWait(out, callback, key) : -1;
}
int32_t AVStreamInternalPad::read(AVBuffer** out, uint32_t key) {
    const Ref middle = backLink();
    return middle ? middle->read(out, key) : -1;
}

// Takes the middle pad's owner as responder, without telling it through onPadLinked(). The back
// link exists just while an inner pad is linked; after deactivate() reads here give -1.
int32_t AVStreamInternalPad::activate() {
    setResponder(mMiddlePad->owner());
    setBackLink(Ref(mMiddlePad));
    return 0;
}

int32_t AVStreamInternalPad::deactivate() {
    setResponder(nullptr);
    setBackLink(nullptr);
    return 0;
}

AVStreamPad::Ref AVStreamInternalPad::backLink() {
    std::lock_guard lock(mBackLinkMutex);
    return mBackLink;
}

void AVStreamInternalPad::setBackLink(Ref pad) {
    std::lock_guard lock(mBackLinkMutex);
    // The swap leaves the old reference in the parameter, which ends after the lock is left.
    mBackLink.swap(pad);
}

AVStreamMiddlePad::AVStreamMiddlePad(Responder* owner, int32_t kind, int32_t index)
    : AVStreamPad(owner, kind, kMiddle, index, false),
      mInternalPad(plinthkit::makeRef<AVStreamInternalPad>(this, kind, index)) {}

AVStreamMiddlePad::~AVStreamMiddlePad() { unlinkInternal(); }

int32_t AVStreamMiddlePad::readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) {
    const Ref peer = getLinkedPad();
    // An input pad is refused, as its read would come straight back to this pad.
    return peer && peer->direction() != kInput ? peer->readOrWait(out, callback, key) : -1;
}
int32_t AVStreamMiddlePad::read(AVBuffer** out, uint32_t key) {
    const Ref peer = getLinkedPad();
    return peer && peer->direction() != kInput ? peer->read(out, key) : -1;
}

// What is asked of a middle pad is answered by the node behind it, not by the owner. Until
// linkInternal() has joined an inner pad there is no responder, and requests get their fallback.
Strong<Responder> AVStreamMiddlePad::getResponder() {
    const Ref inner = mInternalPad->getLinkedPad();
    return inner ? inner->getResponder() : nullptr;
}

int32_t AVStreamMiddlePad::linkInternal(const Ref& pad) {
    // Tested first, so that a pad linked elsewhere is turned away before linkPads(), which would
    // unlink both pads on a refusal.
    return pad && !pad->isLinked() ? linkPads(mInternalPad, pad) : -1;
}

int32_t AVStreamMiddlePad::unlinkInternal() { return Responder::unlinkBoth(mInternalPad); }

}  // namespace com::zq::qxm
