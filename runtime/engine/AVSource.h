// The base of every node of a player's pipeline, and the interfaces through which nodes call each other.
#pragma once

#include <atomic>

#include "runtime/engine/AVValue.h"
#include "runtime/kit/Mutex.h"

namespace com::zq::qxm {

class AVBuffer;
class AVHandler;

namespace utils {

// A node's state word. Nodes may store further values of their own.
class AVState {
public:
    static constexpr int32_t kClosed = 0, kOpened = 2, kStarted = 3, kStopped = 6;

    virtual ~AVState() = default;
    virtual int32_t getState() const { return mState.load(); }
    int32_t setState(int32_t state) { return mState = state; }

protected:
    int32_t exchangeState(int32_t state) { return mState.exchange(state); }

private:
    std::atomic<int32_t> mState{kClosed};
};

}  // namespace utils

// Registered by a reader that found a stream empty; called once when data arrives.
class AVBufferCallback : public virtual BaseRef {
public:
    static constexpr int32_t kDataArrived = 1;

    virtual void onBufferEvent(int32_t event, int32_t value) = 0;
};

// Nodes are held through Strong. The owner, the handler and the name are set before the node's thread runs.
class AVSource : public AVValue, public virtual BaseRef, public virtual utils::AVState {
public:
    enum NodeClass : int32_t {
        kFormater = 1,
        kCodec = 3,
        kPlayer = 4,
        kAudioGraph = 5,
        kOutlet = 6,
        kVoice = 7,
        kRender = 8,
        kDemuxer = 10,
        kSubStream = 12,
    };
    enum MediaKind : int32_t { kVideo = 0, kAudio = 1, kSubtitle = 2 };

    // The owner answers the queries that this node doesn't; it must outlive the node or be replaced.
    AVSource(int32_t sourceId, int32_t nodeClass, int32_t parentId, AVValue* owner);
    ~AVSource() override;

    // A setter that the node doesn't know ends here for the plain kinds and goes to the owner for the others.
    int setPtrValue(uint32_t key, void* value) override;
    int setStringValue(uint32_t key, const Strong<RefStr>& value) override;
    int setRefValue(uint32_t key, RefDyn& value) override;

    // Getters go to the owner, at most eight steps far.
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;
    int getRefValue(uint32_t key, RefDyn* out) override;
    plinthkit::String getStrConfigValue(uint32_t key) override;

    virtual int32_t getMediaKind() const;
    virtual bool isEnabled() const { return mEnabled; }

    // Any order of calls is accepted. close and stop return the state before.
    virtual int32_t open();
    virtual int32_t close();
    virtual int32_t start();
    virtual int32_t stop();

    // The base reads nothing and takes nothing: null and -1.
    virtual int32_t readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key);
    virtual int32_t read(AVBuffer** out, uint32_t key);
    virtual int32_t write(AVBuffer* buffer);

    virtual int32_t setNotifyer(AVValue* owner);
    virtual int32_t setHandler(const plinthkit::RefPtr<AVHandler>& handler);

    void setName(const char* name);  // null keeps the name
    bool isVideoKind() const { return mSourceId < kAudioIds; }
    bool isAudioKind() const { return mSourceId > kAudioIds && mSourceId < kSubtitleIds; }
    int32_t sourceId() const { return mSourceId; }
    int32_t nodeClass() const { return mNodeClass; }
    int32_t parentId() const { return mParentId; }
    const plinthkit::String& name() const { return mName; }

protected:
    // Lets a running node keep its owner alive; null lets go.
    void holdOwner(Strong<BaseRef> owner);

    bool mEnabled = true;
    AVValue* mOwner;
    plinthkit::Mutex mNodeMutex;  // guards mOwnerHold
    plinthkit::RefPtr<AVHandler> mHandler;
    plinthkit::RefPtr<plinthkit::BaseRef> mAttachment;  // a derived node's own

private:
    // The ids of the nodes of one kind of media lie between two of these; those for video below the first.
    static constexpr int32_t kAudioIds = 200, kSubtitleIds = 400, kOtherIds = 600;

    AVValue* forwardTarget(uint32_t key) const { return key & kKeyLocalOnly ? nullptr : mOwner; }

    const int32_t mSourceId;
    const int32_t mNodeClass;
    const int32_t mParentId;
    plinthkit::String mName;
    Strong<BaseRef> mOwnerHold;
};

}  // namespace com::zq::qxm
