// A node's queue of the buffers of one stream. A reader that finds it empty can leave a callback, which the
// next push calls instead of waking a thread.
#pragma once

#include <utility>

#include "runtime/engine/AVBuffer.h"
#include "runtime/engine/AVList.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

// Counted for each buffer of a queue, so that a flood of tiny ones fills it too.
constexpr int64_t kBufferOverheadBytes = 512;
// A queue that is measured in frames is full as well when its packs take this much.
constexpr int64_t kMostPackBytes = 1 << 20;

class StreamBufferList : public utils::AVList<AVBuffer*> {
public:
    // The next buffer, or null; the callback is then called once with the argument when a buffer arrives. It
    // runs with the list locked and must not use it. `retain` and `useHeld` both keep a reference to it until
    // then; without one its owner cancels it before it goes.
    AVBuffer* readOrWait(AVBufferCallback* callback, int32_t argument, bool retain, bool useHeld) {
        Strong<AVBufferCallback> hold(retain || useHeld ? callback : nullptr);
        std::lock_guard lock(*this);
        if (!isEmpty()) return popFront();
        mCallback = callback;
        mArgument = argument;
        mHold.swap(hold);
        return nullptr;
    }

    // When this returns the callback isn't running and won't be called.
    void cancelCallback() {
        Strong<AVBufferCallback> hold;
        std::lock_guard lock(*this);
        mCallback = nullptr;
        mHold.swap(hold);
    }

    int pushBackAndSignal(AVBuffer*& item) {
        Strong<AVBufferCallback> hold;
        std::lock_guard lock(*this);
        const int result = pushBack(item);
        if (!signalWaiting() && mCallback) {
            mHold.swap(hold);
            std::exchange(mCallback, nullptr)->onBufferEvent(AVBufferCallback::kDataArrived, mArgument);
        }
        return result;
    }

private:
    AVBufferCallback* mCallback = nullptr;  // guarded by the list's lock, as all here
    int32_t mArgument = 0;
    Strong<AVBufferCallback> mHold;
};

}  // namespace com::zq::qxm::player
