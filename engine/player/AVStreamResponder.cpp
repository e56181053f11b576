/*
 * Keeps the pads of a node in lists, pairs them with those of other nodes and passes on the
 * requests that the node does not answer itself. A request enters through one pad and leaves
 * through the main pad of the opposite direction, whose peer belongs to the next node. Pads must
 * be created before nodes are linked, and links undone before the lists are cleared. The lists
 * have no lock here, so only one thread at a time may change them.
 */
#include "engine/player/AVStreamResponder.h"

#include <algorithm>

#include "runtime/engine/AVConfig.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm {

namespace {

using Pad = AVStreamResponder::Pad;
using MiddlePad = AVStreamResponder::MiddlePad;

constexpr char kLogFile[] = "av_stream_responder";
constexpr int32_t kAutoForwardingOn = 4;

bool isBusy(const Pad& pad) { return pad->isLinked(); }
bool isBusy(const MiddlePad& pad) { return pad->isLinked() || pad->isInternalLinked(); }

void detach(const Pad& pad) { AVStreamResponder::unlinkBoth(pad); }
// A middle pad has an inner and an outer link, and both must go, since either one alone keeps
// nodes alive.
void detach(const MiddlePad& pad) {
    pad->unlinkInternal();
    AVStreamResponder::unlinkBoth(pad);
}

template <class PadRef>
PadRef find(const std::vector<PadRef>& pads, int32_t kind, int32_t index, bool skipBusy) {
    for (const PadRef& pad : pads) {
        if (pad->kind() == kind && pad->index() == index && !(skipBusy && isBusy(pad))) return pad;
    }
    return nullptr;
}

// Keeps at most one pad for a kind and index in the list. Adding the same pad again changes
// nothing and leaves its link in place.
template <class PadRef>
int32_t add(std::vector<PadRef>& pads, const PadRef& pad) {
    if (!pad) return -1;
    // A counted copy, not a reference into the list: it keeps the old pad alive through detach and
    // still names it while its element is overwritten.
    const PadRef old = find(pads, pad->kind(), pad->index(), false);
    if (!old) {
        pads.push_back(pad);
    } else if (old != pad) {
        detach(old);
        std::ranges::replace(pads, old, pad);
    }
    return 0;
}

// Takes the pad by value because the caller's reference may be an element of this very list, which
// erase would overwrite before detach. The erase comes last in the condition, so a permanent pad
// is refused with -1 and stays listed.
int32_t remove(std::vector<Pad>& pads, Pad pad) {
    if (!pad || !pad->isDynamic() || std::erase(pads, pad) == 0) return -1;
    detach(pad);
    return 0;
}

}  // namespace

// The option is read once for each node, so a later change affects only nodes made afterwards.
// Only the value 4 turns forwarding on.
AVStreamResponder::AVStreamResponder()
    : mEnableAutoForwarding(AVConfig::getGlobalInt(option::kAutoForwarding, 0) == kAutoForwardingOn) {
    AV_LOGI(this, "mEnableAutoForwarding: %d", mEnableAutoForwarding);
}

// Picks the way on from the pad of arrival. In a chain A, B, C a request from C reaches B through
// B's output pad and leaves through mUpstreamPad to A. A middle pad matches neither case, so its
// requests end at nobody, as they do at the end of the chain.
AVValue& AVStreamResponder::nextFor(const Pad& pad) const {
    static AVValue& nobody = *new AVValue;  // never destroyed: players may outlive main()
    if (pad->direction() == AVStreamPad::kOutput && mUpstreamPad) return *mUpstreamPad;
    if (pad->direction() == AVStreamPad::kInput && mDownstreamPad) return *mDownstreamPad;
    return nobody;
}

// With forwarding off the caller gets -1, the same as when nobody answers.
int AVStreamResponder::respondSetFloatValue(const Pad& pad, uint32_t key, const void* data, size_t size) {
    return mEnableAutoForwarding ? nextFor(pad).setFloatValue(key, data, size) : -1;
}
int AVStreamResponder::respondSetIntValue(const Pad& pad, uint32_t key, int32_t value) {
    return mEnableAutoForwarding ? nextFor(pad).setIntValue(key, value) : -1;
}
int AVStreamResponder::respondSetInt64Value(const Pad& pad, uint32_t key, int64_t value) {
    return mEnableAutoForwarding ? nextFor(pad).setInt64Value(key, value) : -1;
}
int AVStreamResponder::respondSetPtrValue(const Pad& pad, uint32_t key, void* value) {
    return nextFor(pad).setPtrValue(key, value);
}
int AVStreamResponder::respondSetStringValue(const Pad& pad, uint32_t key, const Strong<RefStr>& value) {
    return nextFor(pad).setStringValue(key, value);
}
int AVStreamResponder::respondSetRefValue(const Pad& pad, uint32_t key, AVValue::RefDyn& value) {
    return nextFor(pad).setRefValue(key, value);
}
int AVStreamResponder::respondGetFloatValue(const Pad& pad, uint32_t key, void* out, size_t size) {
    return nextFor(pad).getFloatValue(key, out, size);
}
// The default travels along so that the last stop can return it. The key is passed on unchanged,
// because the pad it leaves through does the counting that ends a long journey.
int32_t AVStreamResponder::respondGetIntValue(const Pad& pad, uint32_t key, int32_t defaultValue) {
    return nextFor(pad).getIntValue(key, defaultValue);
}
int64_t AVStreamResponder::respondGetInt64Value(const Pad& pad, uint32_t key, int64_t defaultValue) {
    return nextFor(pad).getInt64Value(key, defaultValue);
}
void* AVStreamResponder::respondGetPtrValue(const Pad& pad, uint32_t key) {
    return nextFor(pad).getPtrValue(key);
}
int AVStreamResponder::respondGetStringValue(const Pad& pad, uint32_t key, Strong<RefStr>* out) {
    return nextFor(pad).getStringValue(key, out);
}
int AVStreamResponder::respondGetRefValue(const Pad& pad, uint32_t key, AVValue::RefDyn* out) {
    return nextFor(pad).getRefValue(key, out);
}
plinthkit::String AVStreamResponder::respondGetStrConfigValue(const Pad& pad, uint32_t key) {
    return nextFor(pad).getStrConfigValue(key);
}

int32_t AVStreamResponder::linkTargetResponder(const Strong<AVStreamResponder>& target) {
    if (!target) return -1;
    // The roles swap here: data flows down from the target, so its output pads are matched with
    // this node's inputs.
    const int32_t result = target->linkTo(Strong<AVStreamResponder>(this));
    if (result != 0) {
        AV_LOGI(this, "-------------- error ! link to target AVStreamResponder error.-----------");
    }
    return result;
}

int32_t AVStreamResponder::releasePads() {
    const Strong<AVStreamResponder> self(this);  // the links may be its last holders
    for (Pad* named : {&mAudioInputPad, &mAudioOutputPad, &mVideoInputPad, &mVideoOutputPad, &mUpstreamPad,
                       &mDownstreamPad}) {
        named->reset();
    }
    // Must run before the lists are cleared, because it finds the links through them.
    unlinkAll();
    mInputPads.clear();
    mOutputPads.clear();
    mMiddlePads.clear();
    return 0;
}

Pad AVStreamResponder::findInputPad(int32_t kind, int32_t index, bool skipLinked) const {
    return find(mInputPads, kind, index, skipLinked);
}
Pad AVStreamResponder::findOutputPad(int32_t kind, int32_t index, bool skipLinked) const {
    return find(mOutputPads, kind, index, skipLinked);
}
MiddlePad AVStreamResponder::findMiddlePad(int32_t kind, int32_t index, bool skipBusy) const {
    return find(mMiddlePads, kind, index, skipBusy);
}

int32_t AVStreamResponder::addInputPad(const Pad& pad) { return add(mInputPads, pad); }
int32_t AVStreamResponder::addOutputPad(const Pad& pad) { return add(mOutputPads, pad); }
int32_t AVStreamResponder::addMiddlePad(const MiddlePad& pad) { return add(mMiddlePads, pad); }
int32_t AVStreamResponder::removeInputPad(const Pad& pad) { return remove(mInputPads, pad); }
int32_t AVStreamResponder::removeOutputPad(const Pad& pad) { return remove(mOutputPads, pad); }

Pad AVStreamResponder::createInputPad(int32_t kind, int32_t index) {
    const Pad pad = plinthkit::makeRef<AVStreamInputPad>(this, kind, index, false);
    addInputPad(pad);
    // Pads with another index are found only through the list. Of the main pads, any kind other
    // than video takes the audio name.
    if (index != AVStreamPad::kMainIndex) return pad;
    (kind == AVSource::kVideo ? mVideoInputPad : mAudioInputPad) = pad;
    // The order of creation decides: if the audio pad is made first, requests for video nodes
    // above also leave through it.
    if (!mUpstreamPad) mUpstreamPad = pad;
    return pad;
}

Pad AVStreamResponder::createOutputPad(int32_t kind, int32_t index) {
    const Pad pad = plinthkit::makeRef<AVStreamOutputPad>(this, kind, index, false);
    addOutputPad(pad);
    if (index != AVStreamPad::kMainIndex) return pad;
    (kind == AVSource::kVideo ? mVideoOutputPad : mAudioOutputPad) = pad;
    if (!mDownstreamPad) mDownstreamPad = pad;
    return pad;
}

int32_t AVStreamResponder::linkTo(const Strong<AVStreamResponder>& target) {
    if (!target) {
        AV_LOGI(this, "failed to link stream pad: empty target source");
        return -1;
    }
    // An output whose kind the target cannot take is passed over: with video and audio outputs and
    // an audio-only target, the second one is linked. The search ends at the first pair, so a
    // further kind needs another call.
    for (const Pad& output : mOutputPads) {
        if (output->isLinked()) continue;
        if (const Pad input = target->findInputPad(output->kind(), AVStreamPad::kMainIndex, true)) {
            return AVStreamPad::linkPads(output, input);
        }
    }
    return -1;
}

int32_t AVStreamResponder::unlinkAll() {
    for (const Pad& pad : mInputPads) detach(pad);
    for (const Pad& pad : mOutputPads) detach(pad);
    for (const MiddlePad& pad : mMiddlePads) detach(pad);
    return 0;
}

// The peer is fetched before anything is undone, since each pad stores only its own direction of
// the link. A null pad counts as already unlinked and gives 0.
int32_t AVStreamResponder::unlinkBoth(const Pad& pad) {
    return pad ? AVStreamPad::unlinkPads(pad, pad->getLinkedPad()) : 0;
}

}  // namespace com::zq::qxm
