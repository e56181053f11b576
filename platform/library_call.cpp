#include "platform/library_call.h"

#include <openssl/crypto.h>
#include <pthread.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/per_process.h"

namespace platform {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Most calls end within milliseconds; the first start of OpenGL can take hundreds, and seconds on a busy
// machine. A thread that doesn't even use the processor waits for something that may never come.
constexpr std::chrono::milliseconds kLongestWait = 10s, kLongestIdleness = 250ms, kLookEvery = 10ms;
constexpr std::chrono::milliseconds kLongestRelease = 500ms;

struct Process {
    std::mutex mutex;  // guards the members below
    std::condition_variable callEnded;
    std::vector<const LibraryCall*> calls;
    std::vector<void (*)()> lastWork;
    std::condition_variable releaseEnded;
    std::vector<const HostRelease*> releases;
    bool isEnding = false;
};

Process& process() {
    return onePerProcess<[] { return new Process; }>();
}

std::chrono::nanoseconds processorTime(pthread_t thread) {
    clockid_t clock;
    timespec time{};
    if (pthread_getcpuclockid(thread, &clock) == 0) clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace

struct LibraryCall::Exit {
    static void endCalls() {
        Process& process = platform::process();
        std::unique_lock lock(process.mutex);
        const auto isOfThisThread = [](const HostRelease* release) {
            return release->mThread == pthread_self();
        };
        if (!process.isEnding)
            process.releaseEnded.wait_for(
                lock, kLongestRelease, [&] { return std::ranges::all_of(process.releases, isOfThisThread); });
        while (!process.lastWork.empty()) {
            const auto work = process.lastWork.back();
            process.lastWork.pop_back();
            lock.unlock();
            work();
            lock.lock();
        }
        if (std::exchange(process.isEnding, true)) return;
        for (const LibraryCall* call : process.calls)
            if (call->mInterrupt) call->mInterrupt();

        const auto start = Clock::now();
        auto lastUse = start;
        for (std::chrono::nanoseconds used{};
             Clock::now() < std::min(start + kLongestWait, lastUse + kLongestIdleness);
             process.callEnded.wait_for(lock, kLookEvery)) {
            std::chrono::nanoseconds usedNow{};
            bool isAnyInside = false;
            for (const LibraryCall* call : process.calls) {
                if (call->mThread == pthread_self())
                    continue;  // it may exit in a log line that a call has led to
                isAnyInside = true;
                usedNow += processorTime(call->mThread);
            }
            if (!isAnyInside) return;
            if (std::exchange(used, usedNow) != usedNow) lastUse = Clock::now();
        }
    }

    static void prepare() {
        [[maybe_unused]] static const int prepared = [] {
            // Registers the TLS library's own exit handler, which must not come after ours.
            OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
            return std::atexit(endCalls);
        }();
    }
};

LibraryCall::LibraryCall(std::function<void()> interrupt)
    : mInterrupt(std::move(interrupt)), mThread(pthread_self()), mIsAllowed(enter()) {
    if (mIsAllowed) Exit::prepare();
}

LibraryCall::~LibraryCall() {
    if (!mIsAllowed) return;
    std::lock_guard lock(process().mutex);
    std::erase(process().calls, this);
    process().callEnded.notify_all();
}

bool LibraryCall::enter() const {
    std::lock_guard lock(process().mutex);
    if (process().isEnding) return false;
    process().calls.push_back(this);
    return true;
}

bool LibraryCall::isThreadInside() {
    std::lock_guard lock(process().mutex);
    return std::ranges::any_of(process().calls, [](const LibraryCall* call) {
        return pthread_equal(call->mThread, pthread_self());
    });
}

void runBeforeExit(void (*function)()) {
    LibraryCall::Exit::prepare();
    std::lock_guard lock(process().mutex);
    process().lastWork.push_back(function);
}

namespace {

// At exit a thread's own objects go before any handler runs.
void prepareMainThread() {
    if (gettid() != getpid()) return;  // others come and go, and a handler stays for good
    struct Last {
        ~Last() { precedeExitHandlers(); }
    };
    thread_local const Last last;
}

// While the library is loaded: the host may call it on other threads only.
[[maybe_unused]] const bool isMainThreadPrepared = (prepareMainThread(), true);

}  // namespace

void prepareExit() {
    LibraryCall::Exit::prepare();
    prepareMainThread();
}

void precedeExitHandlers() {
    // The C library has a lock for its handlers. It would stay locked in a child that is forked meanwhile.
    static constinit std::mutex mutex;
    [[maybe_unused]] static const int once =
        pthread_atfork([] { mutex.lock(); }, [] { mutex.unlock(); }, [] { mutex.unlock(); });
    std::lock_guard lock(mutex);
    std::atexit(LibraryCall::Exit::endCalls);
}

void sleepForEver() {
    for (;;) pause();
}

HostRelease::HostRelease() {
    std::lock_guard lock(process().mutex);
    process().releases.push_back(this);
}

HostRelease::~HostRelease() {
    std::lock_guard lock(process().mutex);
    std::erase(process().releases, this);
    process().releaseEnded.notify_all();
}

void HostRelease::endHere() {
    std::lock_guard lock(process().mutex);
    mThread = pthread_self();
}

}  // namespace platform
