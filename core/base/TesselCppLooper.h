// A looper with a thread of its own. Timed messages run in the order in which they are due, and in posting
// order when due at the same time; high-priority messages run before them.
#pragma once

#include <memory>
#include <string>

#include "core/base/TesselLooper.h"

namespace tesselplayer::base {

class ORVANE_EXPORT TesselCppLooper : public TesselLooper,
                                      public std::enable_shared_from_this<TesselCppLooper> {
public:
    enum class Priority : int32_t { Default = -1 };  // others change nothing

    // Starts the thread. Without a limit (0 or less) any number of timed messages may wait.
    explicit TesselCppLooper(const std::string& name, int32_t maxMessageCount = 0,
                             Priority priority = Priority::Default, bool logFlag = true);
    // Stops. On the looper's own thread it returns at once, and the thread ends later.
    ~TesselCppLooper() override;

    static std::shared_ptr<TesselCppLooper> getMainLooper();  // "Vq.Main", never stopped
    static std::string getCurrentThreadName();                // "Thread-" and the calling thread's id

    // Takes no more messages, drops the timed ones, runs the high-priority ones and waits for the thread to
    // end, unless this is called on that thread. Blocked senders of dropped messages return.
    void stop();

    void setName(const std::string& name);
    void disallowNewTasks();  // from now on posts return false, and sends return without running
    void allowNewTasks();
    bool canAcceptNewTasks() const;

    bool isMaxMessageCountReached() const;
    int32_t getMaxMessageCount() const;
    void setMaxMessageCount(int32_t count);

    // How often a pool took this looper back.
    void increaseReuseCount();
    int32_t getReuseCount() const;

    uint32_t getThreadId() const;  // 0 while it doesn't run
    bool isCurrentThread() const override;
    bool deliver(TesselMessage&& message, const Delivery& delivery) override;
    bool hasMessages(const TesselMessage& message) const override;
    bool hasMessages(const TesselHandler& handler, int32_t what) const override;
    uint64_t removeMessages(const TesselMessage& message) override;
    uint64_t removeMessages(const TesselHandler& handler, int32_t what) override;
    uint64_t removeCallbacksAndMessages(const TesselHandler* handler) override;
    void waitAllMessagesHandled(const TesselHandler* handler = nullptr) override;
    uint64_t size(const TesselHandler* handler) const override;

private:
    struct Core;
    const std::shared_ptr<Core> mCore;  // shared with the thread, which may outlive this object
};

}  // namespace tesselplayer::base
