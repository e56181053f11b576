/*
 * Runs messages one at a time on a thread of their own, out of a queue sorted by due time. Posts
 * and sends go through deliver, which queues the message under the core's mutex and wakes the
 * thread; run takes out what is due, and dispatch runs it with the mutex released. The queue lives
 * in a core that looper and thread share, so the thread can finish after the looper is gone. Where
 * the system refuses a thread, those who post do the work in runDue, and the main looper looks
 * after what is due later.
 */
#include "core/base/TesselCppLooper.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "core/base/TesselHandler.h"
#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselScopeTimer.h"
#include "core/base/TesselTime.h"
#include "platform/mutex.h"
#include "platform/per_process.h"
#include "platform/thread.h"

namespace tesselplayer::base {
namespace {

// A thread blocked in a send. Each has its own, since several may wait for one looper.
class Sender {
public:
    void wait() {
        std::unique_lock lock(mMutex);
        mSignal.wait(lock, [this] { return mReleased; });
    }
    void release() {
        std::lock_guard lock(mMutex);
        mReleased = true;
        mSignal.notify_one();  // under the lock: the sender may be gone as soon as it is released
    }

private:
    std::mutex mMutex;
    std::condition_variable mSignal;
    bool mReleased = false;
};

struct ReleaseSender {
    void operator()(Sender* sender) const { sender->release(); }
};

// However a message ends (run, removed, dropped at the stop), its sender is released after it is gone.
struct QueuedMessage {
    // Declared first and therefore destroyed last: the sender wakes when the message and what it
    // captured are already gone.
    std::unique_ptr<Sender, ReleaseSender> sender;
    TesselMessage message;
};

// By due time in nanoseconds of the steady clock; messages due at the same time keep their posting order.
using Queue = std::multimap<int64_t, QueuedMessage>;
constexpr int64_t kHighPriority = INT64_MIN;  // the due time of high-priority messages, ahead of all others
constexpr size_t kMaxSpareNodes = 100;
constexpr int64_t kLookAgainAfterMs = 1000;
// A hundred years are about 3.15e12 ms or 3.15e18 ns, which leaves room below the 9.22e18 of an
// int64_t when the clock is added. The same bound on negative delays keeps due times above
// kHighPriority.
constexpr int64_t kLongestDelayMs = 100LL * 365 * 24 * 3600 * 1000;

void logFull() { TESSEL_CHECK_FAILED("curSize < (size_t)getMaxMessageCount()"); }

}  // namespace

TesselLooper::~TesselLooper() = default;

uint32_t TesselLooper::currentThreadId() { return platform::currentThreadId(); }

struct TesselCppLooper::Core : std::enable_shared_from_this<Core> {
    Core(const std::string& name, int32_t maxMessageCount, bool logFlag)
        : logs(logFlag), name(name), maxMessageCount(maxMessageCount) {}

    static void startThread_l(const std::shared_ptr<Core>& core);
    void run(const std::string& firstName);
    void runNext(std::unique_lock<std::mutex>& lock);
    void runDue(std::unique_lock<std::mutex>& lock);
    void lookAgainLater();
    void dispatch(std::unique_lock<std::mutex>& lock, TesselMessage&& message);
    void runMessage(TesselMessage message) const;

    bool accepts(const Delivery& delivery, bool ownThread) const;
    bool isPending(const TesselHandler* handler) const;
    int64_t dueTime(const Delivery& delivery);
    Queue::iterator insert(int64_t dueNs, QueuedMessage&& message);
    size_t timedCount() const { return queue.size() - queue.count(kHighPriority); }
    bool isFull() const {
        return maxMessageCount > 0 && timedCount() >= static_cast<size_t>(maxMessageCount);
    }

    // Takes messages out of the queue, for the caller to destroy once the lock is released.
    template <typename Matches>
    Queue take(Queue::iterator first, Matches matches);

    // These two lock.
    template <typename Matches>
    bool hasTimed(Matches matches);
    template <typename Matches>
    uint64_t removeTimed(Matches matches);

    const int32_t id = nextInstanceId();
    const bool logs;
    std::atomic<uint32_t> threadId = 0;  // 0 before the thread begins and after it ended
    std::atomic<bool> accepting = true;
    std::atomic<int32_t> reuseCount = 0;

    // Guards the members below. No message, closure or payload runs or dies while it is held.
    std::mutex mutex;
    std::condition_variable work;     // for the looper's thread
    std::condition_variable handled;  // for those who wait until messages are gone
    std::thread thread;
    std::string name;
    bool renamed = true;
    int32_t maxMessageCount;
    Queue queue;
    std::vector<Queue::node_type> spareNodes;  // emptied ones, for the next messages
    int64_t nowNs = 0;                         // the last reading of the clock
    std::vector<int32_t> running;  // handler ids of the messages that run: a task may send to its own thread
    bool quitting = false;
    bool lacksThread = false;    // the system has refused one
    bool isLookedAfter = false;  // while it lacks one: by the main looper, soon
};

bool TesselCppLooper::Core::accepts(const Delivery& delivery, bool ownThread) const {
    if (!accepting || (delivery.sender && delivery.sender->refusesMessages())) return false;
    // Once quitting, a message that posts itself again would keep the thread from ending.
    const bool runsNow = ownThread && delivery.blocking;
    return !quitting || runsNow;
}

bool TesselCppLooper::Core::isPending(const TesselHandler* handler) const {
    // A running message has left the queue already, so both places count; otherwise a wait could
    // end in the middle of one.
    if (!handler) return !queue.empty() || !running.empty();
    const int32_t id = handler->getThizId();
    return std::ranges::find(running, id) != running.end() ||
           std::ranges::any_of(queue,
                               [id](const auto& entry) { return entry.second.message.mHandlerId == id; });
}

// The last reading of the clock can serve again as due time if no queued message is due after it.
// With messages due at 10 and 20 and a last reading of 25, a post gets 25 and still goes last;
// with one due at 30, the clock is read anew.
int64_t TesselCppLooper::Core::dueTime(const Delivery& delivery) {
    if (delivery.highPriority) return kHighPriority;
    // Behind messages that are due already the exact time changes nothing, and reading it would be a third of
    // what a post costs.
    const bool runsLast = delivery.delayMs == 0 && !queue.empty() && queue.rbegin()->first <= nowNs;
    if (!runsLast) nowNs = TesselTime::nowNs();
    return nowNs + std::clamp(delivery.delayMs, -kLongestDelayMs, kLongestDelayMs) * 1'000'000;
}

// Reuses the memory of an emptied node if there is one. The hint at the end makes appending quick,
// and among equal due times it places the new message behind those already there.
Queue::iterator TesselCppLooper::Core::insert(int64_t dueNs, QueuedMessage&& message) {
    if (spareNodes.empty()) return queue.emplace_hint(queue.end(), dueNs, std::move(message));
    Queue::node_type node = std::move(spareNodes.back());
    spareNodes.pop_back();
    node.key() = dueNs;
    node.mapped() = std::move(message);
    return queue.insert(queue.end(), std::move(node));
}

template <typename Matches>
Queue TesselCppLooper::Core::take(Queue::iterator first, Matches matches) {
    Queue taken;
    while (first != queue.end()) {
        const auto next = std::next(first);
        if (matches(first->second.message)) taken.insert(taken.end(), queue.extract(first));
        first = next;
    }
    if (!taken.empty()) handled.notify_all();
    return taken;
}

template <typename Matches>
bool TesselCppLooper::Core::hasTimed(Matches matches) {
    std::lock_guard lock(mutex);
    return std::any_of(queue.upper_bound(kHighPriority), queue.end(),
                       [&](const auto& entry) { return matches(entry.second.message); });
}

template <typename Matches>
uint64_t TesselCppLooper::Core::removeTimed(Matches matches) {
    // Outlives the lock below, so the messages die and their senders are released with the mutex
    // free.
    Queue removed;
    {
        std::lock_guard lock(mutex);
        removed = take(queue.upper_bound(kHighPriority), matches);
    }
    return removed.size();
}

// Needs the mutex held, so that the new thread can't reach the queue before these members are set.
// The name is copied because run logs it before it locks. After a refusal, deliver and
// lookAgainLater try again.
void TesselCppLooper::Core::startThread_l(const std::shared_ptr<Core>& core) {
    try {
        core->thread = std::thread([core, name = core->name] { core->run(name); });
        core->lacksThread = false;
    } catch (const std::system_error&) {
        core->lacksThread = true;
    }
}

void TesselCppLooper::Core::run(const std::string& firstName) {
    threadId = platform::currentThreadId();
    if (logs) TESSEL_LOGD(id, "thread id: %d, name: %s", static_cast<int>(threadId), firstName.c_str());

    std::unique_lock lock(mutex);
    while (!quitting || !queue.empty()) {
        if (std::exchange(renamed, false)) platform::setCurrentThreadName(name);
        if (queue.empty()) {
            work.wait(lock);
            continue;
        }
        const int64_t dueNs = queue.begin()->first;
        // The clock is read only if the last reading doesn't show the message as due. After a wait
        // the loop starts over, since an earlier message, a new name or a stop may have ended it.
        if (dueNs > nowNs && dueNs > (nowNs = TesselTime::nowNs())) {
            work.wait_until(lock, std::chrono::steady_clock::time_point(std::chrono::nanoseconds(dueNs)));
            continue;
        }
        runNext(lock);
    }
    threadId = 0;
}

// The sender is released after dispatch has ended, so by then the message is destroyed and no
// longer counted as running. The emptied node joins the spares, up to kMaxSpareNodes.
void TesselCppLooper::Core::runNext(std::unique_lock<std::mutex>& lock) {
    auto next = queue.extract(queue.begin());
    dispatch(lock, std::move(next.mapped().message));
    if (next.mapped().sender) {
        lock.unlock();
        next.mapped().sender.reset();
        lock.lock();
    }
    if (spareNodes.size() < kMaxSpareNodes) spareNodes.push_back(std::move(next));
}

// For a looper without a thread: whoever posts does its work, one at a time.
void TesselCppLooper::Core::runDue(std::unique_lock<std::mutex>& lock) {
    // Someone is at work already: another poster, or this thread further up the stack. The loop
    // there looks at the queue after each message and finds the new one.
    if (threadId != 0) return;
    // Makes isCurrentThread true for the poster while it works, so its nested sends run at once
    // instead of waiting for themselves.
    threadId = platform::currentThreadId();
    while (!queue.empty() && queue.begin()->first <= (nowNs = TesselTime::nowNs())) runNext(lock);
    threadId = 0;
    if (queue.empty() || std::exchange(isLookedAfter, true)) return;
    // The main looper takes its own mutex in deliver, and it may be this very looper.
    lock.unlock();
    lookAgainLater();
    lock.lock();
}

// Nobody may post any more when the rest is due, such as a player's next attempt.
void TesselCppLooper::Core::lookAgainLater() {
    // A message can run late here: due in 1 ms with nobody posting after it, it waits about 1000
    // ms. The look first tries to get a thread and does the due work itself only if that fails;
    // runDue then arranges the next look if something is left.
    TesselHandler::getCppMain()->postDelayed(kLookAgainAfterMs, [weak = weak_from_this()] {
        const auto core = weak.lock();
        if (!core) return;
        std::unique_lock lock(core->mutex);
        core->isLookedAfter = false;
        if (core->quitting || core->queue.empty()) return;
        if (core->lacksThread && core->threadId == 0) startThread_l(core);
        if (core->lacksThread) core->runDue(lock);
    });
}

// Runs a message with the lock released. What it holds is gone before it counts as handled.
void TesselCppLooper::Core::dispatch(std::unique_lock<std::mutex>& lock, TesselMessage&& message) {
    // A nested send adds its id and takes it off before the outer message goes on, so the last
    // entry is this call's own: a handler 5 that sends to itself turns [5] into [5, 5] and back.
    running.push_back(message.mHandlerId);
    lock.unlock();
    runMessage(std::move(message));
    lock.lock();
    running.pop_back();
    handled.notify_all();
}

void TesselCppLooper::Core::runMessage(TesselMessage message) const {
    if (const auto handler = message.mHandler.lock())
        handler->handleMessage(message);
    else if (logs)
        TESSEL_LOGW(id, "handler is null, message '%s' will be discarded.", message.toString().c_str());
}

TesselCppLooper::TesselCppLooper(const std::string& name, int32_t maxMessageCount, Priority, bool logFlag)
    : mCore(std::make_shared<Core>(name, maxMessageCount, logFlag)) {
    if (logFlag) TesselScopeTimer(TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(this));
    std::lock_guard lock(mCore->mutex);
    Core::startThread_l(mCore);
}

TesselCppLooper::~TesselCppLooper() { stop(); }

std::shared_ptr<TesselCppLooper> TesselCppLooper::getMainLooper() {
    const platform::HostWaits untilItIsThere;
    return platform::onePerProcess<[] {
        return new std::shared_ptr<TesselCppLooper>(std::make_shared<TesselCppLooper>("Vq.Main"));
    }>();
}

std::string TesselCppLooper::getCurrentThreadName() { return "Thread-" + std::to_string(currentThreadId()); }

// The first call does the work; a second returns at once, even while the first still waits. Timed
// messages are taken out, high-priority ones stay to be run. Once quitting is set no thread is
// started any more, so the one moved out here is the last.
void TesselCppLooper::stop() {
    Core& core = *mCore;
    Queue dropped;
    std::thread thread;
    std::string name;
    {
        std::lock_guard lock(core.mutex);
        if (std::exchange(core.quitting, true)) return;
        dropped = core.take(core.queue.upper_bound(kHighPriority), [](const TesselMessage&) { return true; });
        thread = std::move(core.thread);
        name = core.name;
    }
    core.work.notify_one();
    if (core.logs)
        TESSEL_LOGD(core.id, "stop: name: %s, isRunning: %s, message count: %zu", name.c_str(),
                    core.threadId != 0 ? "true" : "false", dropped.size());
    // Before the waits below: the running message may itself wait for a sender whose message was
    // dropped here.
    dropped.clear();

    if (!thread.joinable()) {
        std::unique_lock lock(core.mutex);
        core.runDue(lock);
        // Another thread may have posted, and be at work for it.
        if (!isCurrentThread()) core.handled.wait(lock, [&] { return !core.isPending(nullptr); });
        return;
    }
    if (isCurrentThread()) {
        if (core.logs) TESSEL_LOG(Fatal, core.id, "stop called on worker thread; detach to avoid self-join");
        // A thread can't join itself, and destroying a joinable std::thread would end the process.
        // The detached thread keeps the core and leaves its loop once the queue is empty.
        thread.detach();
        return;
    }
    if (core.logs) TESSEL_LOGI(core.id, "waiting %s thread to finish...", name.c_str());
    thread.join();
    if (core.logs) TESSEL_LOGI(core.id, "thread %s finished.", name.c_str());
}

// The thread renames itself before its next message, and the notification wakes an idle one for
// that. Threads that work for a looper without its own keep their names.
void TesselCppLooper::setName(const std::string& name) {
    {
        std::lock_guard lock(mCore->mutex);
        mCore->name = name;
        mCore->renamed = true;
    }
    mCore->work.notify_one();
}

void TesselCppLooper::disallowNewTasks() { mCore->accepting = false; }
void TesselCppLooper::allowNewTasks() { mCore->accepting = true; }
bool TesselCppLooper::canAcceptNewTasks() const { return mCore->accepting; }

bool TesselCppLooper::isMaxMessageCountReached() const {
    {
        std::lock_guard lock(mCore->mutex);
        if (!mCore->isFull()) return false;
    }
    logFull();
    return true;
}

int32_t TesselCppLooper::getMaxMessageCount() const {
    std::lock_guard lock(mCore->mutex);
    return mCore->maxMessageCount;
}

void TesselCppLooper::setMaxMessageCount(int32_t count) {
    std::lock_guard lock(mCore->mutex);
    mCore->maxMessageCount = count;
}

void TesselCppLooper::increaseReuseCount() { ++mCore->reuseCount; }
int32_t TesselCppLooper::getReuseCount() const { return mCore->reuseCount; }
uint32_t TesselCppLooper::getThreadId() const { return mCore->threadId; }
bool TesselCppLooper::isCurrentThread() const { return mCore->threadId == currentThreadId(); }

// True means that the message was queued or run. A blocked send also gets true when its message
// was removed or dropped without running.
bool TesselCppLooper::deliver(TesselMessage&& message, const Delivery& delivery) {
    Core& core = *mCore;
    const bool ownThread = isCurrentThread();
    std::optional<Sender> sender;

    std::unique_lock lock(core.mutex);
    if (!core.accepts(delivery, ownThread)) return false;
    // The limit spares blocking sends but not high-priority posts, which are refused while timed
    // messages fill the queue.
    if (!delivery.blocking && core.isFull()) {
        lock.unlock();
        logFull();
        return false;
    }
    message.mAsync = !delivery.blocking;
    if (delivery.blocking && ownThread) {
        core.dispatch(lock, std::move(message));
        return true;
    }
    if (delivery.blocking) sender.emplace();
    // Goes into the queue with the message. Its deleter releases the sender and frees nothing,
    // since the Sender is on this call's stack, which the wait at the end keeps alive.
    std::unique_ptr<Sender, ReleaseSender> blocked(sender ? &*sender : nullptr);
    const auto place = core.insert(core.dueTime(delivery), {std::move(blocked), std::move(message)});
    // Only a new first message can require an earlier wake-up. Otherwise the thread is awake or
    // sleeps no longer than until an earlier message is due.
    const bool isNext = place == core.queue.begin();
    if (core.lacksThread && core.threadId == 0) Core::startThread_l(mCore);
    if (core.lacksThread && !delivery.blocking && platform::mustHostWait()) {
        // What is due may take a lock that this thread holds.
        platform::runUnlocked([core = mCore] {
            // This locks anew, so it must not run before the unlock below. The closure holds the
            // core itself and doesn't need the looper.
            std::unique_lock lock(core->mutex);
            if (core->lacksThread) core->runDue(lock);  // another post may have found one
        });
    } else if (core.lacksThread) {
        core.runDue(lock);
    }
    lock.unlock();

    if (isNext && !ownThread) core.work.notify_one();
    if (sender) sender->wait();
    return true;
}

bool TesselCppLooper::hasMessages(const TesselMessage& message) const {
    return mCore->hasTimed([&](const TesselMessage& queued) { return queued == message; });
}

bool TesselCppLooper::hasMessages(const TesselHandler& handler, int32_t what) const {
    return mCore->hasTimed([&](const TesselMessage& queued) { return queued.isFor(handler, what); });
}

uint64_t TesselCppLooper::removeMessages(const TesselMessage& message) {
    return mCore->removeTimed([&](const TesselMessage& queued) { return queued == message; });
}

uint64_t TesselCppLooper::removeMessages(const TesselHandler& handler, int32_t what) {
    return mCore->removeTimed([&](const TesselMessage& queued) { return queued.isFor(handler, what); });
}

uint64_t TesselCppLooper::removeCallbacksAndMessages(const TesselHandler* handler) {
    Queue removed;
    {
        std::lock_guard lock(mCore->mutex);
        // Starts at the very beginning of the queue, so high-priority messages go as well, unlike
        // in removeMessages. A message that runs already isn't stopped.
        removed = mCore->take(mCore->queue.begin(), [handler](const TesselMessage& queued) {
            return !handler || queued.mHandlerId == handler->getThizId();
        });
    }
    return removed.size();
}

void TesselCppLooper::waitAllMessagesHandled(const TesselHandler* handler) {
    if (isCurrentThread()) return;
    std::unique_lock lock(mCore->mutex);
    mCore->handled.wait(lock, [&] { return !mCore->isPending(handler); });
}

uint64_t TesselCppLooper::size(const TesselHandler* handler) const {
    std::lock_guard lock(mCore->mutex);
    // Without a handler only waiting timed messages count; with one, its high-priority and running
    // messages do as well. With one message running and one timed message waiting, both of the
    // same handler, the results are 1 and 2.
    if (!handler) return mCore->timedCount();
    const int32_t id = handler->getThizId();
    return std::ranges::count(mCore->running, id) +
           std::ranges::count(mCore->queue, id,
                              [](const auto& entry) { return entry.second.message.mHandlerId; });
}

}  // namespace tesselplayer::base
