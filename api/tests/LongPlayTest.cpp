// What a day of playing brings, reached by starting close to it or by hurrying it on.
#include <gmock/gmock.h>

#include <filesystem>
#include <future>

#include "api/tests/TestHost.h"
#include "engine/front/TestPlay.h"

namespace tesselplayer::orvane {
namespace {

using nimbrel::qxplayer::eventually;
using testing::IsEmpty;

constexpr char kCatchUp[] = R"({"NetworkAdapt": {"Enabled": 1, "HurryMillisecond": 1500}})";

ptrdiff_t entriesOf(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

class LongPlay : public PlayerTest {
protected:
    void play(const std::string& url) {
        OrvaneStream stream(url.c_str());
        stream.setExtraParams(kCatchUp);
        player->setConfig(config);
        player->setPlayStreamData(OrvaneStreamData(&stream, 1, nullptr, 0));
        player->play();
    }

    bool playsOn(int pictures) {
        const int wanted = journal->pictures + pictures;
        return eventually([&] { return journal->pictures >= wanted; });
    }
};

struct Source {
    const char* name;
    test::OriginOptions options;

    friend void PrintTo(const Source& source, std::ostream* out) { *out << source.name; }
};

class OddSource : public LongPlay, public testing::WithParamInterface<Source> {};

TEST_P(OddSource, PlaysOnWithoutAReconnect) {
    const test::LiveOrigin odd(GetParam().options);
    play(odd.url("/live/") + kSample);
    EXPECT_TRUE(playsOn(100));
    EXPECT_EQ(odd.requests().size(), 1u);
    EXPECT_THAT(journal->lines("error"), IsEmpty());
    release();
}

// The clocks are fifty times as wrong as real ones, so that seconds stand for minutes.
INSTANTIATE_TEST_SUITE_P(
    LongPlay, OddSource,
    testing::Values(
        Source{"TimeStampsPass31Bits", {.joinAfterMs = 1500, .firstTimestampMs = (1LL << 31) - 2000}},
        Source{"TimeStampsPass32Bits", {.joinAfterMs = 1500, .firstTimestampMs = (1LL << 32) - 2000}},
        Source{"ClockRunsFast", {.joinAfterMs = 1500, .clockRate = 1.05}},
        Source{"ClockRunsSlow", {.clockRate = 0.95}}),
    [](const auto& info) { return info.param.name; });

class OldPublisher : public PlayerTest, public testing::WithParamInterface<int64_t> {};

TEST_P(OldPublisher, PlaysAndIsReportedAsAYoungOne) {
    origin.shiftTimestamps(GetParam());
    const auto cameraIsOff = [](const test::FlvTag& tag) {
        return tag.type != tag.kVideo || tag.isConfiguration();
    };
    origin.setEdit(cameraIsOff);
    playSample(R"({"PlayingIntervalMs": 2000})");
    ASSERT_TRUE(await({"audio true", "Playing"}));
    origin.setEdit([](test::FlvTag&) { return true; });
    ASSERT_TRUE(await({"video true", "event playing", "event playing"}));
    EXPECT_GT(journal->events("playing").back().getLong("video_rate"), 0);
}

INSTANTIATE_TEST_SUITE_P(LongPlay, OldPublisher,
                         testing::Values((1LL << 31) - 2000, 1LL << 31, (1LL << 32) - 2000));

TEST_F(LongPlay, CountsBytesBeyond32Bits) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "takes minutes with a sanitizer";
#endif
    struct StopEvent final : OrvaneObserver {
        void onMonitorLog(Orvane*, const char* content, const char*) override {
            const Json event(content);
            if (event.optString("event_key", "") == "play_stop")
                bytes.set_value(event.optLong("total_download_size", 0));
        }
        std::promise<int64_t> bytes;
    };
    auto* stopEvent = new StopEvent;
    std::future<int64_t> bytes = stopEvent->bytes.get_future();
    player->setObserver(stopEvent);

    // Key frames, and a gigabyte a second that the player passes over.
    test::FlvFile file = test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/h264_aac.flv"));
    std::erase_if(file.tags,
                  [](const test::FlvTag& tag) { return tag.type != tag.kVideo || tag.timeMs > 0; });
    const test::FlvTag keyFrame = file.tags[1];
    file.tags.insert(file.tags.end(), 400, {test::FlvTag::kScript, 0, std::string(100'000, 0)});
    file.tags.push_back({keyFrame.type, 20, keyFrame.body});
    origin.addFile("heavy.flv", file.bytes());
    play(origin.url("/live/heavy.flv"));

    constexpr int64_t kBorder = int64_t{1} << 32, kOnTheirWay = 300'000'000;
    for (const int64_t quarter : {1, 2, 3, 4})
        ASSERT_TRUE(eventually([&] { return origin.bodyBytesSent() > kBorder / 4 * quarter + kOnTheirWay; }));
    player->stop();
    const int64_t reported = bytes.get();
    EXPECT_THAT(reported, testing::AllOf(testing::Gt(kBorder), testing::Le(origin.bodyBytesSent())));
    player->setObserver(newObserver(journal));
}

// The short form of bench/soak.py.
TEST_F(LongPlay, ThreadsAndDescriptorsStayLevelThroughAllTroubles) {
    bool isSmall = false;
    const std::function<void()> reopenings[] = {
        [&] { origin.dropClients(); },
        [&] { origin.endClients(); },
        [&] { origin.sendGarbage(); },
        [&] {
            isSmall = !isSmall;
            player->switchResolution(isSmall ? OrvaneResolutionSD : OrvaneResolutionHD,
                                     OrvaneResolutionSwitchMethodReplay);
        },
        [&] {
            player->stop();
            player->play();
        },
    };
    const auto round = [&] {
        for (const auto& reopen : reopenings) {
            reopen();
            ASSERT_TRUE(await({"video"}));
            ASSERT_TRUE(playsOn(5));
        }
        origin.shiftTimestamps(3'600'000);
        player->pause();
        Orvane* guest = Orvane::create();
        guest->setPlayUrl(origin.url("/live/audio_only.flv").c_str());
        guest->play();
        EXPECT_TRUE(eventually([&] { return guest->getPlayerStatus() == OrvaneStatusPlaying; }));
        Orvane::release(guest);
        player->play();
        ASSERT_TRUE(playsOn(5));
    };

    playDescription(describe({"hd", "sd"}, kCatchUp));
    ASSERT_TRUE(await({"video true"}));
    round();  // fills the pools
    const ptrdiff_t threads = entriesOf("/proc/self/task"), descriptors = entriesOf("/proc/self/fd");
    for (int i = 0; i < 3; ++i) round();
    // The test origin's are among them, and the sound device may have been between two openings.
    EXPECT_TRUE(eventually([&] { return entriesOf("/proc/self/task") <= threads + 2; }));
    EXPECT_TRUE(eventually([&] { return entriesOf("/proc/self/fd") <= descriptors + 2; }));
}

}  // namespace
}  // namespace tesselplayer::orvane
