// Puts messages and tasks into a looper and receives them on the looper's thread.
//
// A handler is owned through a shared pointer; with any other, whatever makes a message throws
// std::bad_weak_ptr. It keeps neither its looper nor its callback alive. Before the owner drops a handler
// whose messages use the owner, it calls close() and removeCallbacksAndMessages(true): after that no message
// runs or comes in, save those that a closed handler still takes. The destructor alone can't wait for a
// running message.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "core/base/TesselMessage.h"
#include "platform/export.h"

namespace tesselplayer::base {

class TesselLooper;

class ORVANE_EXPORT TesselHandler : public std::enable_shared_from_this<TesselHandler> {
public:
    class ORVANE_EXPORT Callback {
    public:
        virtual ~Callback();
        virtual void handleMessage(const TesselMessage& message) = 0;  // on the looper's thread
    };

    // Without a looper the messages run on the main looper.
    TesselHandler(const std::shared_ptr<TesselLooper>& looper, Callback* callback, const std::string& name,
                  bool logFlag = true);
    TesselHandler(Callback* callback, const std::string& name, bool logFlag = true);
    ~TesselHandler();

    static std::shared_ptr<TesselHandler> getCppMain();  // runs tasks on the main looper; never destroyed
    static std::shared_ptr<TesselHandler> getJsMain();   // always empty on this system

    int32_t getThizId() const { return mThizId; }
    std::shared_ptr<TesselLooper> getLooper() const { return mLooper.lock(); }

    // Tasks. send returns when the task has run, was removed or was refused; on the looper's own thread it
    // runs the task at once. Delays below 1 count as 0.
    void post(std::function<void()> task);
    void postDelayed(int64_t delayMs, std::function<void()> task);
    void send(std::function<void()> task);
    void postRunnable(std::shared_ptr<TesselRunnable> runnable);
    void postRunnableDelayed(int64_t delayMs, std::shared_ptr<TesselRunnable> runnable);
    void sendRunnable(std::shared_ptr<TesselRunnable> runnable);

    // Messages for the callback.
    TesselMessage obtainMessage(int32_t what, int32_t arg1 = 0, int32_t arg2 = 0,
                                std::shared_ptr<void> obj = nullptr);
    void postMessage(TesselMessage message);
    void postMessageDelayed(TesselMessage message, int64_t delayMs);
    void sendMessage(TesselMessage message);
    void postEmptyMessage(int32_t what);
    void postEmptyMessageDelayed(int32_t what, int64_t delayMs);

    // These reach the looper even when the handler is closed.
    void postMessageHighPriority(TesselMessage message);
    void sendMessageHighPriority(TesselMessage message);
    void postEmptyMessageAtFront(int32_t what);
    void sendEmptyMessage(int32_t what);

    // These look at the messages with this code, whatever their arguments. They miss high-priority ones.
    bool hasMessages(int32_t what) const;
    void removeMessages(int32_t what);

    uint64_t size() const;  // queued and running messages
    bool empty() const { return size() == 0; }

    void close();  // refuses what comes in from now on; what is queued still runs
    // Removes what is queued, and with wait returns when no message of this handler runs any more, except on
    // the looper's own thread. While a thread waits in here or in the next one, the handler refuses messages.
    void removeCallbacksAndMessages(bool wait);
    // Also waits for delayed messages. False, without waiting, on the looper's own thread.
    bool waitAllMessagesHandled();

private:
    friend class TesselCppLooper;

    bool refusesMessages() const { return mClosed || mWaiters > 0; }
    void handleMessage(const TesselMessage& message) const;
    // Hands the message to the looper unless this handler refuses it. The operation's name is for the log.
    void deliver(const char* operation, TesselMessage&& message, int64_t delayMs, bool blocking);
    void waitForMessages(TesselLooper& looper);
    TesselMessage makeTask(std::function<void()>&& task);
    TesselMessage makeTask(std::shared_ptr<TesselRunnable> runnable);

    const int32_t mThizId;
    const std::weak_ptr<TesselLooper> mLooper;
    Callback* const mCallback;
    const bool mLogFlag;
    std::atomic<int32_t> mNextIndex = 0;
    std::atomic<int32_t> mWaiters = 0;
    std::atomic<bool> mClosed = false;
};

}  // namespace tesselplayer::base
