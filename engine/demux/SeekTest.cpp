// Times and seeks in files, whatever the container and wherever its tracks begin and end.
#include <gtest/gtest.h>

#include <climits>
#include <fstream>
#include <future>
#include <thread>

#include "engine/demux/LibraryObjects.h"
#include "engine/demux/TestInput.h"
#include "engine/demux/TestRemux.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"
#include "tests/support/FlvFile.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TemporaryFolder.h"

namespace com::zq::qxm::player {
namespace {

using namespace std::string_literals;

// The times expected below, such as the 10,000 ms and the groups of 2 s, rest on this sample.
const std::string kSample = TEST_MEDIA_DIR "/h264_aac.flv";  // 10 s, a key frame every 2 s

struct Container {
    const char* name;
    const char* format;
    const char* options;
};
constexpr Container kContainers[] = {
    {"a.flv", "flv", ""},
    {"a.mp4", "mp4", "movflags=faststart"},
    {"fragmented.mp4", "mp4", "movflags=frag_keyframe+empty_moov+default_base_moof"},
    {"a.ts", "mpegts", ""},
    {"ts.m3u8", "hls", "hls_time=2:hls_list_size=0"},
    {"mp4.m3u8", "hls", "hls_time=2:hls_list_size=0:hls_segment_type=fmp4"},
};

// The times start at the far ends, so a read without a single packet fails the comparisons.
// beginsWithKeyFrame stays empty when there are no pictures.
struct Heard {
    int64_t firstMs = INT64_MAX, lastMs = INT64_MIN;
    std::optional<bool> beginsWithKeyFrame;  // the pictures
    int32_t result = 0;
    int packets = 0;
};

// Reads on to the end or to an error, which is then in result. Results that are neither a packet,
// the end nor an error are passed over.
Heard readAll(Demuxer& demuxer) {
    Heard heard;
    const PacketPtr packet = makePacket();
    for (; heard.result >= 0 && heard.result != Demuxer::kEnd; av_packet_unref(packet.get())) {
        heard.result = demuxer.read(packet.get());
        if (heard.result != Demuxer::kPacket) continue;
        ++heard.packets;
        heard.firstMs = std::min(heard.firstMs, packet->dts);
        heard.lastMs = std::max(heard.lastMs, packet->dts);
        // The first picture alone decides; the later ones find the value set.
        if (packet->stream_index == AVSource::kVideo && !heard.beginsWithKeyFrame)
            heard.beginsWithKeyFrame = packet->flags & AV_PKT_FLAG_KEY;
    }
    return heard;
}

TEST(Seek, BeginsAtMostAGroupOfPicturesBeforeTheTarget) {
    constexpr int64_t kGroupMs = 2000, kSlackMs = 150;
    const struct {
        const char* name;
        int64_t offsetMs;
        Remux::Part pictures, sound;
        bool survivesSegments = true;  // else the muxer makes no sense of it
    } shapes[] = {
        {"plain", 0, {}, {}},
        {"from 100 s", 100'000, {}, {}},
        {"the sound ends early", 0, {}, {.toMs = 3000}},
        {"the sound begins late", 0, {}, {3930}, false},
        {"the pictures end early", 0, {.toMs = 3000}, {}, false},
        {"the pictures begin late", 0, {3930}, {}, false},
    };
    test::TemporaryFolder folder;
    for (const Container& container : kContainers) {
        for (const auto& shape : shapes) {
            // This container is left out of the shapes that don't survive, just as the hls ones
            // are.
            const bool losesDelays = std::string_view(container.name) == "fragmented.mp4";
            if (!shape.survivesSegments && (container.format == std::string_view("hls") || losesDelays))
                continue;
            SCOPED_TRACE(std::string(container.name) + ", " + shape.name);
            const std::string path = folder.path() / container.name;
            remux(kSample, path,
                  {container.format, container.options, shape.offsetMs, shape.pictures, shape.sound});
            TestInput input;
            ASSERT_EQ(input.open(path), 0);
            Demuxer& demuxer = *input.demuxer;
            const Heard whole = readAll(demuxer);
            EXPECT_EQ(whole.result, Demuxer::kEnd);
            // Holds for the shape from 100 s too: times count from where the file begins, not from
            // its own time stamps.
            EXPECT_NEAR(whole.firstMs, 0, kSlackMs);
            EXPECT_NEAR(demuxer.durationMs(), 10'000, kSlackMs);
            EXPECT_NEAR(whole.lastMs, demuxer.durationMs(), kSlackMs);

            // The first seek starts from the end of the file, where readAll() left off; the order
            // then goes backwards, forwards and back to 0.
            for (const int64_t targetMs : {7500, 2500, 5300, 0}) {
                SCOPED_TRACE(targetMs);
                ASSERT_EQ(demuxer.seek(targetMs), 0);
                const Heard rest = readAll(demuxer);
                EXPECT_EQ(rest.result, Demuxer::kEnd);
                // For a target of 5300 the first packet has to lie between 3150 and 5450: a group
                // of pictures earlier at most, with some slack on both sides.
                EXPECT_GE(rest.firstMs, targetMs - kGroupMs - kSlackMs);
                EXPECT_LE(rest.firstMs, targetMs + kSlackMs);
                EXPECT_NEAR(rest.lastMs, whole.lastMs, kSlackMs);
                // Where the pictures end at 3000, a seek to 7500 may bring sound alone, so no
                // picture at all is fine here.
                EXPECT_TRUE(rest.beginsWithKeyFrame.value_or(true));
            }
            // A seek to the very end succeeds, and the next read gives the end at once.
            ASSERT_EQ(demuxer.seek(demuxer.durationMs()), 0);
            EXPECT_EQ(demuxer.read(makePacket().get()), Demuxer::kEnd);
        }
    }
}

// The sound's frames in a row, as plain sound files have them.
std::string soundIn(const std::string& path) {
    // Keeps the payloads alone. The container and its time stamps are gone, so whoever opens the
    // result has to work out times from the frames.
    TestInput input;
    EXPECT_EQ(input.open(path), 0);
    std::string frames;
    const PacketPtr packet = makePacket();
    for (int32_t result; (result = input.demuxer->read(packet.get())) >= 0 && result != Demuxer::kEnd;
         av_packet_unref(packet.get()))
        if (result == Demuxer::kPacket && packet->stream_index == AVSource::kAudio)
            frames += asText(bytesOf(*packet));
    return frames;
}

TEST(Seek, PlainSoundGoesOnAtTheTarget) {
    constexpr int64_t kSlackMs = 150;
    test::LiveOrigin origin;
    for (const char* sample : {"hevc_aac.ts", "sound_mp3_24_khz.flv"}) {
        SCOPED_TRACE(sample);
        const std::string frames = soundIn(TEST_MEDIA_DIR "/" + std::string(sample));
        // Whole rounds are added until there are at least 2 MiB, so the targets lie far behind the
        // beginning.
        std::string file;
        while (file.size() < 2 << 20) file += frames;
        origin.addFile("sound", file);
        TestInput input;
        ASSERT_EQ(input.open(origin.url("/file/sound")), 0);
        Demuxer& demuxer = *input.demuxer;
        // Three quarters, one quarter and one half: one seek back and one forward after the first.
        for (const int64_t part : {3, 1, 2}) {
            const int64_t targetMs = demuxer.durationMs() * part / 4;
            ASSERT_EQ(demuxer.seek(targetMs), 0);
            const Heard rest = readAll(demuxer);
            EXPECT_EQ(rest.result, Demuxer::kEnd);
            EXPECT_NEAR(rest.firstMs, targetMs, kSlackMs);
            // The end may be off by a fiftieth of the duration, which is 2 s in 100 s.
            EXPECT_NEAR(rest.lastMs, demuxer.durationMs(), demuxer.durationMs() / 50);
        }
    }
}

constexpr int64_t kSampleMs = 10'000, kRepeats = 40;

// An FLV film of that many samples.
std::string longFilm(int64_t firstMs = 0) {
    // Strings the sample's tags together again and again, 40 times 10 s, so that the film runs for
    // 400 s.
    const test::FlvFile sample = test::FlvFile::parse(test::readFile(kSample));
    test::FlvFile film;
    // Takes the place of the sample's own script tags, which are left out below. It has a duration
    // but no list of key frames, so a seek can't look up its place there.
    film.tags.push_back({test::FlvTag::kScript, 0,
                         "\2\0\x0AonMetaData\x08\0\0\0\1\0\x08"
                         "duration\0\x40\x79\0\0\0\0\0\0\0\0\x09"s});  // 400 s
    for (int64_t i = 0; i < kRepeats; ++i)
        for (test::FlvTag tag : sample.tags) {
            // The decoder's configuration comes once, with the first round.
            if (tag.type == test::FlvTag::kScript || (i > 0 && tag.isConfiguration())) continue;
            // A tag at 2000 in the round with i = 3 gets 32,000, plus firstMs.
            tag.timeMs += firstMs + i * kSampleMs;
            // An end of sequence at each seam would cut the film into pieces.
            if (!tag.isEndOfSequence()) film.tags.push_back(tag);
        }
    return film.bytes();
}

TEST(Seek, AFarTargetInAnFlvFilmNeedsLittleOfWhatLiesBefore) {
    const std::string bytes = longFilm();
    const std::string old = longFilm((1LL << 32) - 200'000);  // its time stamps begin anew on the way

    // Serves the film from memory and takes ranges. What it hands out is added up in a variable of
    // the test, which is set to 0 before each seek.
    class Server final : public MemorySource {
    public:
        Server(std::string_view file, int64_t* bytesRead) : MemorySource(file), mBytesRead(*bytesRead) {}
        bool takesRanges() const override { return true; }

    private:
        int64_t readSome(std::span<uint8_t> out) override {
            const int64_t count = MemorySource::readSome(out);
            mBytesRead += count;
            return count;
        }
        int64_t& mBytesRead;
    };
    // These send all whatever they are asked for, and one says otherwise.
    const std::string head = "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(bytes.size());
    test::LiveOrigin origin;
    origin.setAnswer("/plain", {.raw = head + "\r\n\r\n" + bytes});
    // Announces ranges but sends the same whole answer, so a seek mustn't rely on the header
    // alone.
    origin.setAnswer("/liar", {.raw = head + "\r\nAccept-Ranges: bytes\r\n\r\n" + bytes});

    for (const auto& [path, film] :
         {std::pair("", &bytes), {"", &old}, {"/plain", &bytes}, {"/liar", &bytes}}) {
        SCOPED_TRACE(path);
        TestInput input;
        int64_t bytesRead = 0;
        // An empty path stands for the source in memory; the others go to the origin over HTTP.
        const bool sendsParts = path[0] == '\0';
        if (sendsParts) {
            input.context.openInstead = [&](const std::string&, std::unique_ptr<ByteSource>* out) {
                *out = std::make_unique<Server>(*film, &bytesRead);
                return 0;
            };
        }
        ASSERT_EQ(input.open(origin.url(path)), 0);
        ASSERT_GE(input.demuxer->read(makePacket().get()), 0);
        // Far ahead, far back, far ahead again and close to the beginning, all on the same
        // demuxer.
        for (const int64_t targetMs : {351'000, 103'000, 355'000, 1'000}) {
            SCOPED_TRACE(targetMs);
            bytesRead = 0;
            ASSERT_EQ(input.demuxer->seek(targetMs), 0);
            // A tenth of the film is about 40 s of it. The source in memory alone counts, so this
            // bears on the first two rounds.
            EXPECT_LT(bytesRead, std::ssize(bytes) / 10);
            const Heard rest = readAll(*input.demuxer);
            EXPECT_EQ(rest.result, Demuxer::kEnd);
            EXPECT_TRUE(rest.beginsWithKeyFrame.value_or(false));
            // Means from 2050 before the target to 50 after it: a target of 351,000 allows 348,950
            // to 351,050.
            EXPECT_NEAR(rest.firstMs, targetMs - 1000, 1050);
            EXPECT_NEAR(rest.lastMs, kRepeats * kSampleMs, 200);
        }
    }
}

// Its connection breaks after some reads and requests, as it does when a newer seek ends one that runs.
class BreakingServer final : public MemorySource {
public:
    // Stands before the path of a file and is cut off again to read it. As the address is an HTTP
    // one, a playlist resolves its segments to the same server, and they open in the same way.
    static constexpr std::string_view kAddress = "http://breaking";

    BreakingServer(const std::string& url, int* stepsLeft)
        : MemorySource(test::readFile(url.substr(kAddress.size())), url), mStepsLeft(*stepsLeft) {}
    bool takesRanges() const override { return true; }

private:
    int64_t readSome(std::span<uint8_t> out) override {
        // A read costs a step even when the connection is broken already. With two steps left, two
        // calls succeed and the third fails and leaves -1. Once broken it stays so until a seek
        // succeeds.
        mIsBroken |= mStepsLeft-- <= 0;
        // Small pieces make for more reads, and so for more places at which a seek can break off.
        constexpr size_t kStepBytes = 8192;
        if (mIsBroken) return error::kReceiveFailed;
        return MemorySource::readSome(out.first(std::min(out.size(), kStepBytes)));
    }
    int32_t seekTo(int64_t position) override {
        // Assigned, not added: a new request that succeeds mends the connection.
        mIsBroken = mStepsLeft-- <= 0;
        return mIsBroken ? error::kReceiveFailed : MemorySource::seekTo(position);
    }

    int& mStepsLeft;
    bool mIsBroken = false;
};

TEST(Seek, OneThatBreaksOffCostsTheNextNothing) {
    test::TemporaryFolder folder;
    std::vector<std::string> paths = {folder.path() / "a.aac"};
    std::ofstream(paths.front()) << soundIn(TEST_MEDIA_DIR "/hevc_aac.ts");
    for (const Container& container : kContainers) {
        paths.push_back(folder.path() / container.name);
        remux(kSample, paths.back(), {container.format, container.options});
    }
    for (const std::string& path : paths) {
        SCOPED_TRACE(path);
        std::optional<Heard> whole;
        bool breaks = true;
        // The round with -1 breaks nothing and gives the packets to compare with. From 0 on the
        // seek gets one step more each time, so it breaks at one place after another, until it
        // gets through.
        for (int steps = -1; breaks; ++steps) {
            SCOPED_TRACE(steps);
            // Enough for the open and the first read, which aren't meant to break.
            int stepsLeft = INT_MAX;
            TestInput input;
            input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
                *out = std::make_unique<BreakingServer>(url, &stepsLeft);
                return 0;
            };
            ASSERT_EQ(input.open(std::string(BreakingServer::kAddress) + path), 0);
            ASSERT_GE(input.demuxer->read(makePacket().get()), 0);
            if (steps >= 0) {
                stepsLeft = steps;
                input.demuxer->seek(7500);
                // Below 0 means that the seek asked for a step it didn't have. This has to be
                // noted before the steps are filled up again.
                breaks = stepsLeft < 0;
                stepsLeft = INT_MAX;
            }
            // The same demuxer goes on after the broken seek and must give as many packets as one
            // that was left alone.
            ASSERT_EQ(input.demuxer->seek(0), 0);
            const Heard heard = readAll(*input.demuxer);
            if (!whole) whole = heard;
            EXPECT_EQ(heard.result, Demuxer::kEnd);
            EXPECT_EQ(heard.packets, whole->packets);
        }
    }
}

TEST(Seek, GoesAsFarAsASlowServerLetsIt) {
    // Sends only the first quarter in any useful time.
    class SlowServer final : public MemorySource {
    public:
        using MemorySource::MemorySource;

    private:
        int64_t readSome(std::span<uint8_t> out) override {
            // 256 bytes in 20 ms are some 12.8 kB a second, so the last three quarters of 2 MiB
            // would take about two minutes.
            const bool isSlow = position() > size() / 4;
            if (isSlow) std::this_thread::sleep_for(std::chrono::milliseconds(20));
            return MemorySource::readSome(isSlow ? out.first(std::min<size_t>(out.size(), 256)) : out);
        }
    };
    const std::string frames = soundIn(TEST_MEDIA_DIR "/hevc_aac.ts");
    std::string sound;
    while (sound.size() < 2 << 20) sound += frames;
    // The two files are tried side by side, since both spend their time waiting. Each task has its
    // own copy of the file and its own input.
    std::vector<std::future<void>> seeks;
    for (const std::string& file : {sound, longFilm()})
        seeks.push_back(std::async(std::launch::async, [file] {
            TestInput input;
            input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
                *out = std::make_unique<SlowServer>(file, url);
                return 0;
            };
            ASSERT_EQ(input.open("http://slow/file"), 0);
            Demuxer& demuxer = *input.demuxer;
            const PacketPtr packet = makePacket();
            while (demuxer.read(packet.get()) != Demuxer::kPacket) continue;
            av_packet_unref(packet.get());
            const int64_t targetMs = demuxer.durationMs() / 2;
            ASSERT_EQ(demuxer.seek(targetMs), 0);
            ASSERT_EQ(demuxer.read(packet.get()), Demuxer::kPacket);
            // For the film of 400 s the target is 200 s and the packet has to lie between about 67
            // s and 200 s. The fast quarter reaches to about 100 s, so the seek must use most of
            // it without getting to the target.
            EXPECT_GT(packet->dts, targetMs / 3);
            EXPECT_LT(packet->dts, targetMs);
        }));
    // Waits for the task and passes on an exception from it.
    for (std::future<void>& seek : seeks) seek.get();
}

TEST(Seek, ACutFileEndsInAnError) {
    test::TemporaryFolder folder;
    test::LiveOrigin origin;
    for (const Container& container : kContainers) {
        // Leaves the plain and the fragmented MP4 file.
        if (container.format != std::string_view("mp4")) continue;
        const std::string path = folder.path() / container.name;
        remux(kSample, path, {container.format, container.options});
        const std::string whole = test::readFile(path);
        // The second cut of a fragmented file leaves a fragment's first bytes.
        const size_t lastFragment = whole.rfind("moof");
        // The first cut takes half of the file. The second takes one byte off a plain one; off a
        // fragmented one it leaves the last fragment's size and name, 8 bytes, as rfind() points
        // at the name.
        for (const size_t size :
             {whole.size() / 2, lastFragment == whole.npos ? whole.size() - 1 : lastFragment + 4}) {
            SCOPED_TRACE(std::string(container.name) + ' ' + std::to_string(size));
            origin.addFile(container.name, whole.substr(0, size));
            TestInput input;
            // A cut file still opens, because the options of both containers put the index, or an
            // empty one, at the front.
            ASSERT_EQ(input.open(origin.url("/file/" + std::string(container.name))), 0);
            EXPECT_EQ(readAll(*input.demuxer).result, error::kReceiveFailed);
            // The error isn't final: a seek after it succeeds, and reading runs into the cut once
            // more.
            ASSERT_EQ(input.demuxer->seek(9000), 0);
            EXPECT_EQ(readAll(*input.demuxer).result, error::kReceiveFailed);
        }
    }
}

}  // namespace
}  // namespace com::zq::qxm::player
