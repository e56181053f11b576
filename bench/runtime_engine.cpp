// What it costs to pass buffers and messages between the engine's threads, and whether its pools pay.
#include <benchmark/benchmark.h>

#include <cstring>
#include <semaphore>
#include <thread>

#include "runtime/engine/AVHandler.h"
#include "runtime/engine/AVMemoryPool.h"
#include "runtime/engine/AVThread2Pool.h"
#include "runtime/engine/FFAVFrameBufferPool.h"
#include "runtime/engine/StreamBufferList.h"
#include "runtime/engine/TestPlayer.h"

namespace com::zq::qxm {
namespace {

using utils::AVList;
using utils::kNoWait;

// Push and pop on one thread: the list holds the buffer when popTimed() is called, so nothing ever
// has to wait.
void ListPushAndPop(benchmark::State& state) {
    AVList<AVBuffer*> list;
    auto* buffer = new AVBuffer;
    for (auto _ : state) {
        list.pushBackAndSignal(buffer);
        buffer = list.popTimed(0);
    }
    // The last pop has handed the buffer back, so it is deleted here and not by the list.
    delete buffer;
}
BENCHMARK(ListPushAndPop);

// A fixed number of buffers goes to another thread and back through a second list: one iteration is one
// buffer's round. With a single one every push wakes a sleeping reader.
void ListRoundBetweenThreads(benchmark::State& state) {
    AVList<AVBuffer*> forward, back;
    forward.start();
    back.start();
    // The loop ends at the first null. It therefore counts on popTimed(0) waiting for a buffer
    // instead of giving up on an empty list, and on null coming once the list is stopped.
    std::thread reader([&] {
        while (AVBuffer* buffer = forward.popTimed(0)) back.pushBackAndSignal(buffer);
    });
    // The argument is the number of buffers in circulation. It stays the same during the
    // measurement, since each one popped from back is pushed to forward again.
    for (int64_t i = 0; i < state.range(0); ++i) {
        auto* buffer = new AVBuffer;
        forward.pushBackAndSignal(buffer);
    }
    for (auto _ : state) {
        AVBuffer* buffer = back.popTimed(0);
        forward.pushBackAndSignal(buffer);
    }
    // Has to come before join(): the reader may be waiting in popTimed() and would never return.
    forward.stopAll();
    reader.join();
}
BENCHMARK(ListRoundBetweenThreads)->Arg(1)->Arg(16)->Arg(64)->UseRealTime();

// Called on the looper's side while the benchmark waits on its own thread. The semaphore counts,
// so a delivery that comes before the matching acquire() isn't lost.
struct CountingDispatcher : AVDispatcher {
    void dispatchMessage(AVMessage*) override { delivered.release(); }
    std::counting_semaphore<> delivered{0};
};

// A looper with all that it needs. The members are initialized in the order of their declaration,
// before the constructor's body, so the handler can be made from the looper. They are destroyed in
// reverse, after the destructor's body has closed the looper.
struct Loop {
    Loop() {
        // Player and dispatcher are passed as plain pointers; the Strong members below keep both
        // alive until the looper is closed.
        looper->setOwner(player.get());
        looper->open(dispatcher.get(), nullptr);
    }
    ~Loop() { looper->close(true); }

    void post() {
        // Lives on the stack until post() returns, so postMessage() must not hold on to its
        // address.
        AVMessage message;
        handler->postMessage(&message, 0);
    }

    const Strong<TestPlayer> player = makeStrong<TestPlayer>();
    const Strong<CountingDispatcher> dispatcher = makeStrong<CountingDispatcher>();
    const Strong<AVLooper> looper = makeStrong<AVLooper>(false);
    const plinthkit::RefPtr<AVHandler> handler = plinthkit::makeRef<AVHandler>(looper);
};

void MessagePostToDelivery(benchmark::State& state) {
    Loop loop;
    for (auto _ : state) {
        loop.post();
        // Waiting after each post keeps a single message under way, so an iteration includes
        // waking the looper's thread and waking this one.
        loop.dispatcher->delivered.acquire();
    }
}
// Real time, because much of the work happens on another thread, which this thread's CPU time
// would leave out.
BENCHMARK(MessagePostToDelivery)->UseRealTime();

void MessagePostToDeliveryInBatches(benchmark::State& state) {
    constexpr int kBatch = 50;
    Loop loop;
    for (auto _ : state) {
        // The whole batch is posted before the first wait, so the looper can find several messages
        // at one wake-up.
        for (int i = 0; i < kBatch; ++i) loop.post();
        // Takes as many deliveries as were posted; otherwise the next iteration would start with
        // some of this one's.
        for (int i = 0; i < kBatch; ++i) loop.dispatcher->delivered.acquire();
    }
    // Makes the rate count messages, not batches: 1000 iterations are 50000 items.
    state.SetItemsProcessed(state.iterations() * kBatch);
}
BENCHMARK(MessagePostToDeliveryInBatches)->UseRealTime();

void MessageSend(benchmark::State& state) {
    Loop loop;
    for (auto _ : state) {
        AVMessage message;
        // Timed up to its return; the semaphore isn't waited for here.
        loop.handler->sendMessage(&message);
    }
}
BENCHMARK(MessageSend)->UseRealTime();

// Records are taken on one thread and given back on another. `Source` is the pool or the heap.
template <class Source>
void RecordBetweenThreads(benchmark::State& state) {
    // Used by both threads, so take() and give() must bear running at the same time. It is
    // declared before the reader, which is joined before it goes.
    Source source;
    AVList<AVMessage*> list;
    list.init(100, 0);
    list.start();
    std::thread reader([&] {
        while (AVMessage* record = list.popTimed(0)) source.give(record);
    });
    for (auto _ : state) {
        AVMessage* record = source.take();
        list.pushBackAndSignal(record);
    }
    list.stopAll();
    reader.join();
}

struct PooledRecords {
    PooledRecords() {
        cache.setMax(100);
        cache.reserve(20);
    }
    AVMessage* take() {
        // Null when the cache has nothing ready. The heap then steps in, so the taking thread
        // doesn't wait for the reader, and such a record also ends up in the cache through give().
        AVMessage* record = cache.take(kNoWait);
        return record ? record : new AVMessage;
    }
    void give(AVMessage* record) { cache.give(record, true); }
    utils::AVSliceCache<AVMessage> cache{10};
};

struct HeapRecords {
    AVMessage* take() { return new AVMessage; }
    void give(AVMessage* record) { delete record; }
};
BENCHMARK(RecordBetweenThreads<PooledRecords>)->UseRealTime();
BENCHMARK(RecordBetweenThreads<HeapRecords>)->UseRealTime();

// The memory of packets, a few of which are alive at a time.
template <class Alloc, class Free>
void packets(benchmark::State& state, Alloc alloc, Free free) {
    // Empty slots at first, so the first 16 calls of free get null, which both ways of freeing
    // have to accept.
    void* alive[16] = {};
    size_t i = 0;
    for (auto _ : state) {
        // Frees what was allocated 16 iterations ago, so at most 16 packets are alive.
        void*& packet = alive[i++ % 16];
        free(packet);
        // Adds 0 to 600 bytes in turn. i has already been incremented: for 1500 the first packet
        // has 1600 bytes, the seventh 1500. As 16 isn't a multiple of 7, a slot's new packet never
        // has the size of the one just freed: slot 0 gets 1600, then 1800.
        packet = alloc(state.range(0) + i % 7 * 100);
        benchmark::DoNotOptimize(packet);
    }
    // Done here, while the caller's pool still exists.
    for (void* packet : alive) free(packet);
}

void PacketMemoryPooled(benchmark::State& state) {
    AVMemoryPool pool(5 * 1024 * 1024);
    packets(
        state, [&](size_t size) { return pool.alloc(size); }, [&](void* p) { pool.free(p); });
}
BENCHMARK(PacketMemoryPooled)->Arg(1500)->Arg(60000);

void PacketMemoryFromHeap(benchmark::State& state) { packets(state, malloc, free); }
BENCHMARK(PacketMemoryFromHeap)->Arg(1500)->Arg(60000);

// The memory of 1080p pictures, written once, with four of them alive.
template <class Make, class End>
void pictures(benchmark::State& state, Make make, End end) {
    std::unique_ptr<ffmpeg::FFVideoFrameBuffer> alive[4];
    size_t i = 0;
    for (auto _ : state) {
        auto& picture = alive[i++ % 4];
        // A slot is empty in the first four iterations. Moving the picture out leaves the slot
        // null before the new one is made.
        if (picture) end(std::move(picture));
        picture = make();
        // One write per 4096 bytes touches each page, so that memory fresh from the system is
        // really mapped and its page faults are counted. It takes the planes to lie in one block
        // behind plane 0.
        for (size_t offset = 0; offset < picture->capacity(); offset += 4096) picture->plane(0)[offset] = 1;
    }
}

constexpr auto kLayout = ffmpeg::FFAVFrameBuffer::kYuv420;

void PictureMemoryPooled(benchmark::State& state) {
    ffmpeg::FFAVFrameBufferPool pool(true);
    pictures(
        state, [&] { return pool.createVideoBuffer(1920, 1088, kLayout); },
        [&](ffmpeg::FFAVFrameBufferPool::Handle picture) { pool.returnFrameBuffer(picture); });
}
BENCHMARK(PictureMemoryPooled);

// The lambda that ends a picture has an empty body: it takes the handle by value, and the
// parameter's destruction frees the picture.
void PictureMemoryFromHeap(benchmark::State& state) {
    pictures(
        state, [] { return std::make_unique<ffmpeg::FFVideoFrameBuffer>(1920, 1088, kLayout); },
        [](ffmpeg::FFAVFrameBufferPool::Handle) {});
}
BENCHMARK(PictureMemoryFromHeap);

// The start of a node's thread and the wait for its end.
struct NoWork : AVBaseProcessor {
    int process() override { return 0; }
};

template <class Thread, class... Pool>
void nodeThread(benchmark::State& state, Pool... pool) {
    // One processor for all iterations, so only the thread object is made anew.
    const Strong<AVBaseProcessor> work = makeStrong<NoWork>();
    for (auto _ : state) {
        // The pack is empty for PThread2 and holds the pool for PoolThread, so one template builds
        // both.
        const auto thread = makeStrong<Thread>(work, Thread2Config(), nullptr, pool...);
        thread->start();
        thread->waitFinished();
    }
}

void NodeThreadNew(benchmark::State& state) { nodeThread<PThread2>(state); }
BENCHMARK(NodeThreadNew)->UseRealTime();

void NodeThreadPooled(benchmark::State& state) { nodeThread<PoolThread>(state, AVThread2Pool::instance()); }
BENCHMARK(NodeThreadPooled)->UseRealTime();

}  // namespace
}  // namespace com::zq::qxm
