// Where a player's pictures go: a window of the host, a callback of the host, or a set of these.
#pragma once

#include <atomic>
#include <map>
#include <vector>

#include "engine/player/QxFrameCallback.h"
#include "engine/player/WindowShare.h"
#include "platform/mutex.h"
#include "runtime/engine/Strong.h"
#include "runtime/kit/RefPtr.h"

struct AVFrame;

namespace nimbrel::qxplayer {

// A window knows its consumer, the player that may draw into it, by the id of that player's handler. Any
// thread may use it.
class AVWindow : public com::zq::plinthkit::BaseRef {
public:
    using Ref = com::zq::plinthkit::RefPtr<AVWindow>;
    enum Kind : int32_t { kNative = 5, kCallback = 7, kSet = 9 };

    virtual int32_t getViewWidth() const = 0;
    virtual int32_t getViewHeight() const = 0;
    virtual bool isValid() const = 0;
    virtual bool equals(const Ref& other) const = 0;
    virtual void reset() = 0;  // the callback is never called again
    virtual int32_t getWid() const { return mWid; }
    Kind kind() const { return mKind; }

    // Hands the window to another player, or with 0 back to the host. Waits for drawing, but not for a
    // callback.
    void removeConsumer(int32_t newId);
    virtual void signalConsumer(int32_t id);  // the player stops drawing but keeps its claim
    virtual void restartPlay(int32_t id);     // and goes on
    bool isConsumer(int32_t id) const;        // also when it has been signalled
    int32_t getConsumerId() const { return mConsumerId; }
    virtual void setTurnedTo(int64_t /*timeNs*/) {}  // see WindowShare

    // Runs the function if that player may draw now.
    template <class Function>
    void drawAs(int32_t id, Function draw) {
        std::lock_guard lock(mDrawMutex);
        if (mConsumerId == id) draw();
    }

    // The windows that are drawn into: this one, or the members of a set.
    virtual std::vector<Ref> members() { return {Ref(this)}; }

protected:
    explicit AVWindow(Kind kind, int32_t consumerId = 0);

    virtual void leaveToHost() {}  // mDrawMutex is held

    mutable platform::RecursiveMutex mDrawMutex;  // held while a picture is handed over

private:
    const Kind mKind;
    const int32_t mWid;
    std::atomic<int32_t> mConsumerId;  // negated once signalled
};

class AVMultiWindow final : public AVWindow {
public:
    explicit AVMultiWindow(int32_t consumerId) : AVWindow(kSet, consumerId) {}

    int32_t getViewWidth() const override { return 0; }
    int32_t getViewHeight() const override { return 0; }
    bool isValid() const override;                 // every member is
    bool equals(const Ref& other) const override;  // the other one is a member
    void reset() override;
    int32_t getWid() const override { return mVersion; }  // changes with the set
    void signalConsumer(int32_t id) override;
    void restartPlay(int32_t id) override;
    std::vector<Ref> members() override { return snapshot(); }

    void add(const Ref& window);
    int32_t remove(int32_t wid);  // -1 when it is no member
    int32_t count() const;
    void retainConsumer(int32_t id);  // removes the windows that others have claimed
    com::zq::plinthkit::RefPtr<AVMultiWindow> clone() const;

private:
    static constexpr int32_t kFirstVersion = 1000000;  // above the ids of single windows

    std::vector<Ref> snapshot() const;

    mutable std::mutex mMutex;  // guards mWindows
    std::map<int32_t, Ref> mWindows;
    std::atomic<int32_t> mVersion{kFirstVersion};
};

}  // namespace nimbrel::qxplayer

namespace com::zq::qxm::player {

using nimbrel::qxplayer::AVMultiWindow;
using nimbrel::qxplayer::AVWindow;

// Shows pictures in one window, from the outlet's thread.
class AVRender : public BaseRef {
public:
    virtual bool open() { return true; }
    virtual bool hasDisplay() const { return true; }  // false when it has never got a connection to one
    // Does the slow part ahead of the picture's time, so that present() is on time.
    virtual void prepare(const AVFrame& picture) = 0;
    virtual void present() = 0;
    // Whether the window has lost the last picture.
    virtual bool needsRedraw() { return false; }
    virtual bool awaitsWindow() const { return false; }  // it doesn't exist yet, and perhaps never will
    virtual bool hasLostWindow() { return false; }       // for good; another one may have its id
    virtual void endPlay() {}                            // the last picture stays in sight
    // Nothing of the render's is in the window any more, but for the last picture. Any thread.
    virtual void leaveWindow() {}
};

class ShellWindow final : public AVWindow {
public:
    // Null without a handle (an X11 window id) or callback. The window need not exist yet: the host's
    // connection may still hold back the request that makes it.
    static Ref fromHandle(void* handle, int32_t width, int32_t height);
    static Ref fromCallback(void* userData, nimbrel::qxplayer::VideoFrameCallback callback);

    int32_t getViewWidth() const override { return mWidth; }
    int32_t getViewHeight() const override { return mHeight; }
    bool isValid() const override { return mHandle || (mUserData && mCallback); }
    bool equals(const Ref& other) const override;
    void reset() override;
    void setTurnedTo(int64_t timeNs) override { mShare->setTurnedTo(timeNs); }

    void* handle() const { return mHandle; }
    const std::shared_ptr<WindowShare>& share() const { return mShare; }
    void deliver(const nimbrel::qxplayer::QxVideoFrame& frame);  // to the callback, while there is one

    // The one for all players that draw into this window in turn, so that the last picture of one stands
    // until the first of the next. A display may refuse a connection for a moment, though.
    template <class Make>
    Strong<AVRender> sharedRender(Make make) {
        std::lock_guard lock(mDrawMutex);
        if (!mRender || !mRender->hasDisplay()) mRender = make();
        return mRender;
    }

private:
    bool isGone() const;
    void leaveToHost() override {
        if (mRender) mRender->leaveWindow();
    }

    ShellWindow(Kind kind, void* handle, int32_t width, int32_t height)
        : AVWindow(kind),
          mHandle(handle),
          mWidth(width),
          mHeight(height),
          mShare(std::make_shared<WindowShare>(handle)) {}

    void* const mHandle;
    const int32_t mWidth, mHeight;
    const std::shared_ptr<WindowShare> mShare;  // a render may outlive the window
    Strong<AVRender> mRender;                   // guarded by mDrawMutex
    // Cleared under mDrawMutex.
    std::atomic<void*> mUserData{nullptr};
    std::atomic<nimbrel::qxplayer::VideoFrameCallback> mCallback{nullptr};
};

}  // namespace com::zq::qxm::player
