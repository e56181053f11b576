/*
 * Tests message order, time-outs, dropping, closing under load, direct notifications and the life
 * of a loop's owner. The fixture holds an unopened loop; its open() starts it with a dispatcher
 * that keeps two message numbers for itself and passes the rest to the test. blockLoop() parks the
 * loop thread in a gate so that the test can fill the queue undisturbed, mGate.open() lets it go
 * on, and waitUntilHandled() waits until it has caught up. Handler names and thread binding come
 * at the end.
 */
#include "runtime/engine/AVLooper.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <semaphore>
#include <thread>
#include <vector>

#include "runtime/engine/AVHandler.h"
#include "runtime/engine/TestPlayer.h"

namespace com::zq::qxm {
namespace {

using Dispatch = std::function<void(AVMessage*)>;

// Counts the living payloads, so that one leaked or still queued keeps the counter above 0.
struct CountedBuffer : AVBuffer {
    explicit CountedBuffer(std::atomic<int>& alive) : mAlive(alive) { ++mAlive; }
    ~CountedBuffer() override { --mAlive; }
    std::atomic<int>& mAlive;
};

struct Dispatcher : AVDispatcher {
    explicit Dispatcher(Dispatch function) : mFunction(std::move(function)) {}
    void dispatchMessage(AVMessage* message) override { mFunction(message); }
    const Dispatch mFunction;
};

// Keeps the loop inside a message until the test lets it go on.
class Gate {
public:
    // Works once per gate: a promise hands out its future and takes its value a single time, and
    // throws at the second try.
    void pass() {  // on the loop thread
        mEntered.set_value();
        mOpened.get_future().wait();
    }
    void waitUntilEntered() { mEntered.get_future().wait(); }
    void open() { mOpened.set_value(); }

private:
    std::promise<void> mEntered, mOpened;
};

// The fixture's dispatcher swallows both, so they don't show up in what a test records.
constexpr int32_t kGateMessage = 1000, kMarker = 1001;
// keepsTimeout() names 3 as awaited to the end, but not 17.
constexpr int32_t kTimedCode = 17, kUntimedCode = 3;

class LooperTest : public testing::Test {
protected:
    void open(Dispatch dispatch) {
        mDispatcher = makeStrong<Dispatcher>([this, dispatch](AVMessage* message) {
            if (message->what == kGateMessage) {
                mGate.pass();
            } else if (message->what == kMarker) {
                mMarkers.release();
            } else {
                dispatch(message);
            }
        });
        mLooper->setOwner(mPlayer.get());
        ASSERT_EQ(mLooper->open(mDispatcher.get(), nullptr), 0);
    }
    // Runs after the test body has returned. A dispatch function that refers to locals of the test
    // must therefore have handled its last message before that.
    void TearDown() override { mLooper->close(true); }

    int32_t post(int32_t what, int32_t flags = 0, AVBuffer* payload = nullptr) {
        AVMessage message;
        message.what = what;
        message.payload = payload;
        const int32_t result = mHandler->postMessage(&message, flags);
        // Frees what the call left here: the payload of a refused message or of a notification. A
        // queued message has taken its payload along.
        message.releaseObject();
        return result;
    }
    int32_t send(int32_t what, int32_t code, int32_t timeoutMs = 0, bool force = false) {
        AVMessage message;
        message.what = what;
        message.code = code;
        return mHandler->sendMessageEx(&message, timeoutMs, force);
    }
    void blockLoop() {
        post(kGateMessage);
        mGate.waitUntilEntered();
    }
    void waitUntilHandled() {
        // Goes to the back of the queue: when the marker is handled, what was queued before it has
        // been handled too.
        post(kMarker);
        mMarkers.acquire();
    }

    Gate mGate;
    std::counting_semaphore<> mMarkers{0};
    const Strong<TestPlayer> mPlayer = makeStrong<TestPlayer>();
    const Strong<AVLooper> mLooper = makeStrong<AVLooper>(false);
    const plinthkit::RefPtr<AVHandler> mHandler = plinthkit::makeRef<AVHandler>(mLooper);
    Strong<Dispatcher> mDispatcher;
};

TEST_F(LooperTest, UrgentAndSentMessagesOvertakePostedOnes) {
    std::vector<int32_t> order;
    open([&](AVMessage* message) { order.push_back(message->what); });
    blockLoop();
    post(1);
    post(2);
    post(3, AVLooper::kUrgent);
    EXPECT_EQ(send(4, kTimedCode, 1), -1);  // its sender has given up, the message stays
    mGate.open();
    waitUntilHandled();
    // Urgent and sent messages go to the very front, so of 3 and 4 the later one comes first,
    // while 1 and 2 keep their order.
    EXPECT_EQ(order, (std::vector<int32_t>{4, 3, 1, 2}));
}

TEST_F(LooperTest, SendKeepsToTheTimeoutThatTheCodeAllows) {
    open([](AVMessage*) {});
    blockLoop();
    const struct {
        int32_t code;
        bool force;
    } timed[] = {{1, false}, {15, false}, {kTimedCode, false}, {-1, false}, {kUntimedCode, true}};
    // Codes 1, 15, 17 and -1 are not among those awaited to the end, and force brings 3 under the
    // time-out as well. The loop is parked but still accepts messages, so each -1 comes from the
    // time-out.
    for (const auto& c : timed) {
        SCOPED_TRACE(c.code);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(send(1, c.code, 20, c.force), -1);
        EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(20));
    }
    // Holds the turn until the gate opens; 100 ms without an answer show that its 20 ms are not
    // applied.
    auto untimed = std::async(std::launch::async, [&] { return send(1, kUntimedCode, 20); });
    EXPECT_EQ(untimed.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    // The others keep to their time while they wait for their turn, too.
    EXPECT_EQ(send(1, kTimedCode, 20), -1);
    mGate.open();
    EXPECT_EQ(untimed.get(), 0);
}

TEST_F(LooperTest, LateEndOfATimedOutMessageDoesNotAnswerTheNextSender) {
    std::atomic<bool> handled = false;
    open([&](AVMessage* message) {
        if (message->what != 2) return;
        // Leaves time for a premature answer to reach the sender while handled is still false,
        // which would fail the test.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        handled = true;
    });
    blockLoop();
    EXPECT_EQ(send(1, kTimedCode, 1), -1);
    auto next = std::async(std::launch::async, [&] {
        const int32_t result = send(2, kUntimedCode);
        return result == 0 && handled;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // usually enough for it to be queued
    mGate.open();
    EXPECT_TRUE(next.get());
}

TEST_F(LooperTest, DroppedMessagesWakeTheirSendersAndReleaseTheirPayload) {
    // Once with removeAllMessage() and once with close(). Each round has its own loop and gate, as
    // neither can be used a second time.
    for (const bool close : {false, true}) {
        SCOPED_TRACE(close);
        const Strong<AVLooper> looper = makeStrong<AVLooper>(false);
        looper->setOwner(mPlayer.get());
        Gate gate;
        std::atomic<int> alive = 0, delivered = 0;
        const auto dispatcher = makeStrong<Dispatcher>([&](AVMessage*) {
            ++delivered;
            gate.pass();
        });
        ASSERT_EQ(looper->open(dispatcher.get(), nullptr), 0);
        AVMessage first;
        // The flag alone makes removeAllMessage() leave a quit message behind. That ends the loop
        // without being dispatched, so delivered stays at 1.
        ASSERT_EQ(looper->postMessage(&first, AVLooper::kExit), 0);
        gate.waitUntilEntered();
        AVMessage posted;
        posted.payload = new CountedBuffer(alive);
        ASSERT_EQ(looper->postMessage(&posted, 0), 0);

        std::vector<std::future<int32_t>> senders;
        for (int i = 0; i < 4; ++i) {
            senders.push_back(std::async(std::launch::async, [&] {
                AVMessage message;
                return looper->sendMessage_l(&message, 0, false);
            }));
        }
        // All but the first of them wait for their turn, so that each pass frees one.
        for (auto& sender : senders) {
            while (sender.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
                close ? looper->close(false) : looper->removeAllMessage();
            }
            EXPECT_EQ(sender.get(), -1);
        }
        // The loop thread is still in the gate, so it was the dropping itself that released the
        // payload.
        EXPECT_EQ(alive, 0);
        // Has to come before the close, which waits for the loop thread and would hang while that
        // is parked.
        gate.open();
        looper->close(true);
        EXPECT_EQ(delivered, 1);
        EXPECT_EQ(looper->postMessage(&first, 0), -1);
    }
}

TEST_F(LooperTest, ClosingWhileOthersPostAndSendEndsForEverybody) {
    for (int round = 0; round < 20; ++round) {
        const Strong<AVLooper> looper = makeStrong<AVLooper>(false);
        looper->setOwner(mPlayer.get());
        std::atomic<int> alive = 0;
        const auto dispatcher = makeStrong<Dispatcher>([](AVMessage*) {});
        ASSERT_EQ(looper->open(dispatcher.get(), nullptr), 0);
        std::vector<std::thread> users;
        for (int i = 0; i < 4; ++i) {
            // Each thread goes on until a call is refused. Whether it sends is worked out here and
            // copied, as i changes while the threads run.
            users.emplace_back([&, sends = i % 2 == 0] {
                int32_t result = 0;
                while (result == 0) {
                    AVMessage message;
                    message.payload = new CountedBuffer(alive);
                    result =
                        sends ? looper->sendMessage_l(&message, 0, false) : looper->postMessage(&message, 0);
                    // Needed for the refused message, which keeps its payload; a queued one has
                    // none left here.
                    message.releaseObject();
                }
            });
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(round % 5));
        looper->close(round % 2 == 0);
        for (std::thread& user : users) user.join();
        // In odd rounds the first close() did not wait. The loop thread must have ended before the
        // payloads are counted, as it may still be releasing one.
        looper->close(true);
        EXPECT_EQ(alive, 0);
    }
}

TEST_F(LooperTest, NotificationsAreDispatchedOnTheCallingThreadAndMayNest) {
    std::vector<std::thread::id> threads;
    open([&](AVMessage* message) {
        threads.push_back(std::this_thread::get_id());
        AVMessage nested = *message;
        // Nests once: the second dispatch finds two entries and posts nothing more.
        if (threads.size() == 1) {
            EXPECT_EQ(mHandler->postMessage(&nested, 0), 0);
        }
    });
    EXPECT_EQ(post(AVMessage::kNotify), 0);
    EXPECT_EQ(threads, std::vector(2, std::this_thread::get_id()));
    mLooper->close(true);
    // A notification to a closed loop still returns 0 but reaches no dispatcher, so the count
    // stays at 2.
    EXPECT_EQ(post(AVMessage::kNotify), 0);
    EXPECT_EQ(threads.size(), 2u);
}

// As a player does: it opens its loop while it is constructed and closes it when it is destroyed, which
// happens on the loop thread when that holds it last.
struct LoopOwner : AVDispatcher {
    LoopOwner(AVSource* node, std::promise<int32_t>& opened, std::promise<void>& destroyed)
        : mDestroyed(destroyed) {
        // Without this count the object could be deleted half built, if the thread let go of its
        // hold before the constructor returns.
        incRef();
        mLooper->setOwner(node);
        opened.set_value(mLooper->open(this, "Owner"));
        decRef(false);
    }
    ~LoopOwner() override {
        // Waits for the thread unless it runs on that thread itself. The promise is kept
        // afterwards, when the loop no longer accepts messages.
        mLooper->close(true);
        mDestroyed.set_value();
    }
    void dispatchMessage(AVMessage*) override {}

    const Strong<AVLooper> mLooper = makeStrong<AVLooper>(false);
    std::promise<void>& mDestroyed;
};

TEST_F(LooperTest, OwnerIsDestroyedOnItsLoopThread) {
    std::promise<int32_t> opened;
    std::promise<void> destroyed;
    auto owner = makeStrong<LoopOwner>(mPlayer.get(), opened, destroyed);
    EXPECT_EQ(opened.get_future().get(), 0);
    const Strong<AVLooper> looper = owner->mLooper;
    // Leaves the loop's hold as the last one. The separate reference keeps the loop usable after
    // its owner is gone.
    owner.reset();
    AVMessage quit;
    quit.what = AVMessage::kQuit;
    looper->postMessage(&quit, AVLooper::kExit);
    looper->removeAllMessage();  // must not take the end of the loop away
    destroyed.get_future().wait();
    // The owner's own close() ran on the loop thread and couldn't wait for its end; this one does.
    looper->close(true);
}

TEST_F(LooperTest, FailedOpenLeavesTheOwnerAlone) {
    std::promise<int32_t> opened;
    std::promise<void> destroyed;
    AVSource withoutFactory(1, 1, -1, nullptr);
    auto owner = makeStrong<LoopOwner>(&withoutFactory, opened, destroyed);
    EXPECT_EQ(opened.get_future().get(), -1);
    AVMessage message;
    // Returns at once although no time limit is given, because the failed open() has stopped the
    // loop from accepting messages.
    EXPECT_EQ(owner->mLooper->sendMessage_l(&message, 0, false), -1);
    owner.reset();
    // Ready without any waiting: the failed open() kept no count, so the reset destroys the owner
    // on this thread.
    EXPECT_EQ(destroyed.get_future().wait_for(std::chrono::seconds(0)), std::future_status::ready);
}

TEST(Handler, FormatsNodeNames) {
    const struct {
        const char* name;
        int32_t kind;
        const char* tag;
        const char* expected;  // with the id 1
    } cases[] = {
        {"Player", 0, "", "Player-L1"},
        {"VDecod", 1, "ab", "VDecod-V1ab"},
        {"VDecod", 2, "a\n", "VDecod-R1"},
        {"Outlet", -3, "", "Outlet-N1"},
        {"AVeryLongNodeName", 0, "", "AVeryLongNodeNa"},
    };
    // Kinds 0, 1 and 2 give L, V and R, and -3 gives N. The tag with the line break is left out
    // whole, its "a" included, and the long name is cut to the 15 characters that fit before the
    // terminator.
    for (const auto& c : cases) {
        const auto handler = plinthkit::makeRef<AVHandler>(nullptr);
        handler->setLoopKind(c.kind);
        if (*c.tag) handler->setTag(c.tag[0], c.tag[1]);
        char name[16];
        handler->formatName(name, c.name);
        std::string expected = c.expected;
        // The handler's real id replaces the 1 of the table; the cut name contains none and is
        // compared as it stands.
        const size_t id = expected.find("1");
        if (id != expected.npos) expected.replace(id, 1, std::to_string(handler->id()));
        EXPECT_EQ(name, expected);
    }
}

TEST(Handler, BoundHandlerRefusesOtherThreads) {
    const auto handler = plinthkit::makeRef<AVHandler>(makeStrong<AVLooper>(false));
    AVMessage notification;
    notification.what = AVMessage::kNotify;
    handler->bindCurrentThread();
    // The loop was never opened, yet a notification returns 0 here, so the -1 on the other thread
    // comes from the binding.
    EXPECT_EQ(handler->postMessage(&notification, 0), 0);
    std::thread([&] { EXPECT_EQ(handler->postMessage(&notification, 0), -1); }).join();
}

}  // namespace
}  // namespace com::zq::qxm
