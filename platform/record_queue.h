// Takes records from threads that must not wait, and delivers them in order on a thread of its own.
#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "platform/shared_wait.h"

namespace platform {

// What can't be delivered stays and is tried again after a growing pause. Only when too much has gathered,
// the oldest records are dropped. Trouble is logged once, until it is over. A forked child has a queue of its
// own, without the records of its parent. Any thread.
class RecordQueue {
public:
    using Records = std::deque<std::string>;
    // Gets all that has gathered and removes what it has delivered, and what it never can. Answers what the
    // trouble is, or nothing. Gives up when isCancelled is set.
    using Deliver = std::function<std::string(Records& records, const std::atomic<bool>& isCancelled)>;
    using Log = std::function<void(const std::string& line)>;
    // Whether a record only introduces later ones. Such a record isn't dropped, and leaves together with
    // them.
    using IsPreface = bool (*)(const std::string& record);
    // A disk may never answer, and nothing interrupts that. Then the thread is left behind, with the
    // functions, so these own what they use. Only one that surely gives up is awaited all the same.
    enum class End { kLeftBehind, kAwaited };

    static constexpr size_t kMostBytes = 2 << 20;
    static constexpr std::chrono::milliseconds kFirstPause{250};
    static constexpr std::chrono::milliseconds kLongestPause{10000};
    static constexpr std::chrono::milliseconds kLongestWait = SharedWait::kLongest;

    RecordQueue(
        const std::string& threadName, Deliver deliver, Log log,
        IsPreface isPreface = [](const std::string&) { return false; },
        End whileDelivering = End::kLeftBehind);
    ~RecordQueue();  // flushes

    // False while the system refuses the thread. Then records gather, and each asks for it again, as this
    // does.
    bool hasThread();
    void push(std::string record);
    // Tries at once. Returns when all that was pushed is delivered or can't be now, or after that time, which
    // is spent but once on an attempt that hangs.
    void flush(std::chrono::milliseconds longest = kLongestWait);

private:
    class Work;
    struct Process;

    const End mEndWhileDelivering;
    std::shared_ptr<Work> mWork;
};

}  // namespace platform
