// Plays with every optional pool switched on. A program of its own, since some settings stay for the process.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

#include "engine/front/TestPlay.h"
#include "runtime/engine/QxGlobalSettings.h"
#include "runtime/kit/PlinthRegistry.h"
#include "runtime/kit/ResourcePool.h"

namespace nimbrel::qxplayer {
namespace {

namespace kit = com::zq::plinthkit;
using com::zq::qxm::setGlobalIntValue;
using Keys = com::zq::qxm::QxGlobalKeys;

// What two plays are compared by: a hash for each picture, in the order shown, and how often a
// thread was reused.
struct Played {
    std::vector<size_t> pictures;
    int32_t reusedThreads = 0;
};

// Waits for the release before it reads the record, because the last query comes with it. Frames
// must not be dropped, or the hashes of two plays at triple speed could differ.
Played playToTheEnd(const char* sample) {
    TestPlay play(mediaPath(sample), {{option::kSetFramesDrop, 0}});
    play->setSpeed(3);
    EXPECT_TRUE(play.start().await(notice::kPlayCompleted));
    play->release();
    EXPECT_TRUE(play.awaitReleased());

    const TestPlay::Record record = play.record();
    EXPECT_THAT(record.codes(notice::kError), testing::IsEmpty());
    EXPECT_EQ(record.count(notice::kAudioRenderStart), 1u);
    Played played;
    for (const auto& picture : record.pictures) played.pictures.push_back(picture.hash);
    played.reusedThreads = record.lastQuery->getIntMetric(IntMetricKey(option::kThreadReuseCount), 0);
    return played;
}

TEST(GlobalSettings, PlayersShareThePoolsThatTheHostSwitchesOn) {
    // Set before the first player exists, so that its threads already come from the pool. The
    // interval of 600,000 ms is ten minutes, far longer than the test, so idle threads are still
    // there for the second play.
    const std::pair<int32_t, int32_t> settings[] = {
        {Keys::kThreadFlags, Keys::kPoolThreads | Keys::kExpirePooledThreads},
        {Keys::kThreadPoolKind, Keys::kObservableThreadPool},
        {Keys::kThreadPoolSize, 16},
        {Keys::kUseFallbackStackSize, 1},
        {Keys::kFallbackStackSize, 64 * 1024},
        {Keys::kExpireIntervalMs, 600'000},
        {Keys::kEnableSlicePool, Keys::kPoolMessages},
        {Keys::kMessageSlicePoolSize, 4},
        {Keys::kEnableMemoryPool, 1},
        {Keys::kEnableBufferReuse, 1},
        {Keys::kEnableRegisterCache, 1},
        {Keys::kSampleFilterPooling, 2},
    };
    for (const auto& [key, value] : settings) setGlobalIntValue(key, value);
    // Static, since the lambda below captures nothing and still has to store the pool here.
    static std::atomic<kit::ResourcePool*> threads;
    kit::PlinthRegistry::addRegistry(kit::kResourcePoolPlugins, [](kit::StaticMemGuard guard) {
        threads = reinterpret_cast<kit::ResourcePoolPlugin*>(guard.words[1])->pool;
    });
    // Asking for idle threads as well rules out a pool that nobody has used.
    const auto allThreadsAreBack = [] {
        kit::PoolStatus status;
        return threads.load()->getPoolStatus(&status) && status.busyItems == 0 && status.idleItems > 0;
    };

    const Played first = playToTheEnd("resolution_change.flv");
    ASSERT_TRUE(threads);
    // Threads that are still busy couldn't be reused by the second play.
    ASSERT_TRUE(eventually(allThreadsAreBack));
    const Played second = playToTheEnd("resolution_change.flv");
    EXPECT_TRUE(eventually(allThreadsAreBack));

    EXPECT_EQ(first.pictures.size(), 275u);
    // Reused buffers must not show in the pictures.
    EXPECT_EQ(second.pictures, first.pictures);
    EXPECT_GT(second.reusedThreads, first.reusedThreads);
}

}  // namespace
}  // namespace nimbrel::qxplayer
