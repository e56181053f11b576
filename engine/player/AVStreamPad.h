// The ends of the links between pipeline nodes. Nodes never call each other directly: data, control packs and
// value requests all travel through a pair of pads to the responder on the other side.
#pragma once

#include <mutex>

#include "runtime/engine/AVSource.h"

namespace com::zq::qxm {

class AVStreamResponder;

// Any thread may call a pad; no lock is held while the other side runs. A link keeps both pads and both of
// their nodes alive until it is undone. What nobody answers gives -1, the caller's default, null or no text.
class AVStreamPad : public virtual plinthkit::BaseRef, public AVValue {
public:
    using Ref = plinthkit::RefPtr<AVStreamPad>;

    enum Direction : int32_t { kInput = 0, kOutput = 1, kMiddle = 2, kInternal = 3 };
    static constexpr int32_t kMainIndex = -1;

    // The kind is a media kind. Only a dynamic pad can be removed from its responder again.
    AVStreamPad(AVStreamResponder* owner, int32_t kind, Direction direction, int32_t index, bool dynamic);
    ~AVStreamPad() override;

    virtual int32_t write(AVBuffer* buffer) = 0;  // pushes data downstream
    // Pull data from upstream; see readKey().
    virtual int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) = 0;
    virtual int32_t read(AVBuffer** out, uint32_t key) = 0;

    // Answered by the node on the other side. A getter's key grows by kKeyForwardStep with each pad.
    int setFloatValue(uint32_t key, const void* data, size_t size) override;
    int setIntValue(uint32_t key, int32_t value) override;
    int setInt64Value(uint32_t key, int64_t value) override;
    int setPtrValue(uint32_t key, void* value) override;
    int setStringValue(uint32_t key, const Strong<RefStr>& value) override;
    int setRefValue(uint32_t key, RefDyn& value) override;
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;
    int getRefValue(uint32_t key, RefDyn* out) override;
    plinthkit::String getStrConfigValue(uint32_t key) override;

    int32_t writeLinked(AVBuffer* buffer);  // a control pack, in either direction; it stays the writer's
    int32_t queryLinked(uint32_t key, int32_t defaultValue);
    int32_t processLinked();

    // Who answers what arrives here: set while another pad is linked to this one.
    virtual Strong<AVStreamResponder> getResponder();
    virtual int32_t activate();
    virtual int32_t deactivate();

    // One direction of a link each.
    int32_t link(const Ref& peer);  // -1 when already linked
    int32_t relink(const Ref& peer, bool keepOld);
    int32_t unlink();
    static int32_t linkPads(const Ref& a, const Ref& b);
    static int32_t unlinkPads(const Ref& a, const Ref& b);

    bool isLinked() const { return static_cast<bool>(getLinkedPad()); }
    Ref getLinkedPad() const;

    AVStreamResponder* owner() const { return mOwner; }
    int32_t kind() const { return mKind; }
    Direction direction() const { return mDirection; }
    int32_t index() const { return mIndex; }
    bool isDynamic() const { return mDynamic; }

protected:
    void setResponder(AVStreamResponder* responder);

private:
    template <class Result, class... Parameters, class... Arguments>
    Result tell(std::type_identity_t<Result> unanswered,
                Result (AVStreamResponder::*operation)(const Ref&, Parameters...), Arguments&&... arguments);
    template <class Result, class... Parameters, class... Arguments>
    Result ask(std::type_identity_t<Result> unanswered,
               Result (AVStreamResponder::*operation)(const Ref&, uint32_t, Parameters...), uint32_t key,
               Arguments&&... arguments);

    AVStreamResponder* const mOwner;
    const int32_t mKind;
    const Direction mDirection;
    const int32_t mIndex;
    const bool mDynamic;

    mutable std::mutex mMutex;  // guards the members below
    Ref mLinkedPad;
    Strong<AVStreamResponder> mResponder;
};

// The key of a read: the stream, and how long to wait in ms (0 without limit, or utils::kNoWait).
constexpr uint32_t readKey(int32_t stream, int32_t waitMs = 0) { return stream << 16 | waitMs; }

class AVStreamInputPad final : public AVStreamPad {
public:
    AVStreamInputPad(AVStreamResponder* owner, int32_t kind, int32_t index, bool dynamic)
        : AVStreamPad(owner, kind, kInput, index, dynamic) {}

    int32_t write(AVBuffer* buffer) override;
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) override;
    int32_t read(AVBuffer** out, uint32_t key) override;
};

class AVStreamOutputPad final : public AVStreamPad {
public:
    AVStreamOutputPad(AVStreamResponder* owner, int32_t kind, int32_t index, bool dynamic)
        : AVStreamPad(owner, kind, kOutput, index, dynamic) {}

    int32_t write(AVBuffer* buffer) override;
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) override;
    int32_t read(AVBuffer** out, uint32_t key) override;
};

// The inner half of a middle pad.
class AVStreamInternalPad final : public AVStreamPad {
public:
    AVStreamInternalPad(AVStreamPad* middlePad, int32_t kind, int32_t index)
        : AVStreamPad(nullptr, kind, kInternal, index, false), mMiddlePad(middlePad) {}

    int32_t write(AVBuffer* buffer) override;
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) override;
    int32_t read(AVBuffer** out, uint32_t key) override;
    int32_t activate() override;
    int32_t deactivate() override;

private:
    Ref backLink();
    void setBackLink(Ref pad);

    AVStreamPad* const mMiddlePad;
    std::mutex mBackLinkMutex;
    Ref mBackLink;  // the middle pad, while this one is activated
};

// A junction: what arrives from the linked pad goes on to the pad that is linked inside, and the other way
// round. Requests from inside are answered by the middle pad's own node.
class AVStreamMiddlePad final : public AVStreamPad {
public:
    AVStreamMiddlePad(AVStreamResponder* owner, int32_t kind, int32_t index);
    ~AVStreamMiddlePad() override;

    int32_t write(AVBuffer* buffer) override { return mInternalPad->write(buffer); }
    int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) override;
    int32_t read(AVBuffer** out, uint32_t key) override;
    Strong<AVStreamResponder> getResponder() override;

    int32_t linkInternal(const Ref& pad);
    int32_t unlinkInternal();
    bool isInternalLinked() const { return mInternalPad->isLinked(); }

private:
    const Ref mInternalPad;
};

}  // namespace com::zq::qxm
