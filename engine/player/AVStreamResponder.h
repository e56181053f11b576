// The pipeline side of a node: owns its pads, links them and answers what arrives through them.
#pragma once

#include <vector>

#include "engine/player/AVStreamPad.h"

namespace com::zq::qxm {

// Pads are added and linked by one thread at a time; requests may arrive on any thread meanwhile. Linked pads
// keep their nodes alive, so a node is linked only once somebody holds it, and unlinks when it closes.
class AVStreamResponder : public virtual BaseRef {
public:
    using Pad = AVStreamPad::Ref;  // as an argument: this node's pad through which the call arrives
    using MiddlePad = plinthkit::RefPtr<AVStreamMiddlePad>;

    AVStreamResponder();

    virtual int32_t removeSelfFromPipeline() { return -1; }
    virtual int32_t dataPushed(const Pad&, AVBuffer*) { return -1; }
    // Never blocks: 0 with a buffer, else the callback is called once when one arrives.
    virtual int32_t streamReadOrWait(const Pad&, AVBuffer** /*out*/, AVBufferCallback*, uint32_t /*key*/) {
        return -1;
    }
    virtual int32_t streamRead(const Pad&, AVBuffer** /*out*/, uint32_t /*key*/) { return -1; }
    virtual int32_t streamProcess(const Pad&) { return -1; }
    virtual int32_t streamWrite(const Pad&, AVBuffer*) { return -1; }
    virtual int32_t streamQuery(const Pad&, uint32_t /*key*/, int32_t defaultValue) { return defaultValue; }
    virtual int32_t onPadLinked(const Pad&) { return -1; }
    virtual int32_t onPadUnlinked(const Pad&) { return -1; }

    // The base passes a request on in the direction in which it travels; the first three only with automatic
    // forwarding.
    virtual int respondSetFloatValue(const Pad& pad, uint32_t key, const void* data, size_t size);
    virtual int respondSetIntValue(const Pad& pad, uint32_t key, int32_t value);
    virtual int respondSetInt64Value(const Pad& pad, uint32_t key, int64_t value);
    virtual int respondSetPtrValue(const Pad& pad, uint32_t key, void* value);
    virtual int respondSetStringValue(const Pad& pad, uint32_t key, const Strong<RefStr>& value);
    virtual int respondSetRefValue(const Pad& pad, uint32_t key, AVValue::RefDyn& value);
    virtual int respondGetFloatValue(const Pad& pad, uint32_t key, void* out, size_t size);
    virtual int32_t respondGetIntValue(const Pad& pad, uint32_t key, int32_t defaultValue);
    virtual int64_t respondGetInt64Value(const Pad& pad, uint32_t key, int64_t defaultValue);
    virtual void* respondGetPtrValue(const Pad& pad, uint32_t key);
    virtual int respondGetStringValue(const Pad& pad, uint32_t key, Strong<RefStr>* out);
    virtual int respondGetRefValue(const Pad& pad, uint32_t key, AVValue::RefDyn* out);
    virtual plinthkit::String respondGetStrConfigValue(const Pad& pad, uint32_t key);

    virtual int32_t createPads() { return -1; }
    // Links this node below the target.
    virtual int32_t linkTargetResponder(const Strong<AVStreamResponder>& target);
    virtual int32_t releasePads();  // only while nothing else uses the node

    // The first pad of that kind and index, or null.
    Pad findInputPad(int32_t kind, int32_t index, bool skipLinked) const;
    Pad findOutputPad(int32_t kind, int32_t index, bool skipLinked) const;
    MiddlePad findMiddlePad(int32_t kind, int32_t index, bool skipBusy) const;

    // A pad of the same kind and index is unlinked and replaced.
    int32_t addInputPad(const Pad& pad);
    int32_t addOutputPad(const Pad& pad);
    int32_t addMiddlePad(const MiddlePad& pad);
    int32_t removeInputPad(const Pad& pad);
    int32_t removeOutputPad(const Pad& pad);

    // Links one pair: this node's first free output pad for whose kind the target has a free main input pad.
    int32_t linkTo(const Strong<AVStreamResponder>& target);
    int32_t unlinkAll();
    static int32_t unlinkBoth(const Pad& pad);

protected:
    // For createPads: make a permanent pad and add it. A main pad is also stored under its name below, and
    // the first of each direction becomes the one that requests are passed on through.
    Pad createInputPad(int32_t kind, int32_t index = AVStreamPad::kMainIndex);
    Pad createOutputPad(int32_t kind, int32_t index = AVStreamPad::kMainIndex);

    Pad mAudioInputPad, mAudioOutputPad;
    Pad mVideoInputPad, mVideoOutputPad;
    Pad mUpstreamPad;    // takes the requests that arrive through an output pad
    Pad mDownstreamPad;  // and those that arrive through an input pad

private:
    AVValue& nextFor(const Pad& pad) const;

    const bool mEnableAutoForwarding;
    std::vector<Pad> mInputPads, mOutputPads;
    std::vector<MiddlePad> mMiddlePads;
};

}  // namespace com::zq::qxm
