/*
 * Drives the demuxers with whole, damaged and endless input, and checks packets, times, results
 * and memory. Media files are remuxed or patched byte by byte, and come from a path, a LiveOrigin
 * or a source in memory that openInstead hands over. FlvDemuxer, NalFraming and Timeline are also
 * tested on their own. The memory tests compare readings of the whole process before and after a
 * case, so work going on beside them would count too.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>

#include <deque>
#include <random>
#include <thread>

#include "engine/demux/FlvDemuxer.h"
#include "engine/demux/LibraryObjects.h"
#include "engine/demux/NalUnits.h"
#include "engine/demux/TestContent.h"
#include "engine/demux/TestInput.h"
#include "engine/demux/TestRemux.h"
#include "engine/demux/Timeline.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVOsWrapper.h"
#include "runtime/engine/AVSource.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TemporaryFolder.h"

namespace com::zq::qxm::player {
namespace {

using namespace std::string_literals;
using test::FlvFile;
using test::FlvTag;
using test::LiveOrigin;

// The s suffix keeps the zero bytes, at which the string would end without it. After 0x17, a key
// frame of H.264, the 0 marks a configuration, where picture() has a 1.
const FlvTag kConfiguration = {FlvTag::kVideo, 0, "\x17\0\0\0\0record"s};
// The literal is split before "duration" because a hex escape takes all hex digits that follow it:
// \x08 would swallow the d.
const FlvTag kDuration = {FlvTag::kScript, 0,
                          "\2\0\x0AonMetaData\x08\0\0\0\1\0\x08"
                          "duration\0\x40\x8F\x40\0\0\0\0\0\0\0\x09"s};  // 1000 s
FlvTag picture(int64_t timeMs) { return {FlvTag::kVideo, timeMs, "\x17\1\0\0\0picture"s}; }

TEST(Demuxer, SeeksToAKeyFrameNearTheTargetAndBack) {
    LiveOrigin origin;
    for (const char* name : {"h264_aac.flv", "vvc_aac.mp4", "hevc_aac.ts", "hls_ts/index.m3u8"}) {
        for (const std::string& url : {TEST_MEDIA_DIR "/"s + name, origin.url("/file/"s + name)}) {
            SCOPED_TRACE(url);
            TestInput input;
            ASSERT_EQ(input.open(url), 0);
            Demuxer& demuxer = *input.demuxer;
            ASSERT_GE(demuxer.read(makePacket().get()), 0);  // FLV tells its duration in a tag
            EXPECT_NEAR(demuxer.durationMs(), 10'000, 200);
            for (const int64_t targetMs : {6500, 2500}) {
                ASSERT_EQ(demuxer.seek(targetMs), 0);
                const Content content = readAll(demuxer);
                EXPECT_EQ(content.result, Demuxer::kEnd);
                // Without a key frame the -1 misses even the nearer target: it is 2501 away from
                // 2500, and 2000 is allowed.
                EXPECT_NEAR(content.firstKeyPts.value_or(-1), targetMs, 2000);
            }
        }
    }
}

TEST(Demuxer, AServerCannotMakeItReadALocalFile) {
    // This file can be played, as other tests show, so an error means that the address was refused
    // and not that the content was bad.
    const std::string local = TEST_MEDIA_DIR "/hevc_aac.ts";
    const std::string playlist = "#EXTM3U\n#EXT-X-TARGETDURATION:10\n";
    const std::string segment = "#EXTINF:10,\n", end = "\n#EXT-X-ENDLIST\n";
    const std::string answers[] = {
        playlist + segment + "file://" + local + end,
        playlist + segment + "file:" + local + end,
        playlist + segment + "crypto+file:" + local + end,
        playlist + segment + "concat:" + local + end,
        "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nfile://" TEST_MEDIA_DIR "/hls_ts/index.m3u8\n",
        "ffconcat version 1.0\nfile '" + local + "'\n",
    };
    LiveOrigin origin;
    for (const std::string& answer : answers) {
        origin.addFile("a.m3u8", answer);
        EXPECT_LT(TestInput().open(origin.url("/file/a.m3u8")), 0) << answer;
    }
}

TEST(Demuxer, RefusesAnEndlessPlaylistAndUnknownBytes) {
    LiveOrigin origin;
    // Lines of blanks hold no address, and the connection stays open after 5 MB, so the demuxer
    // has to refuse by the amount it has read, not at the end.
    std::string endless = "HTTP/1.1 200 OK\r\n\r\n#EXTM3U\n";
    while (endless.size() < 5'000'000) endless += std::string(1000, ' ') + '\n';
    origin.setAnswer("/endless", {.raw = endless, .staysOpen = true});
    origin.addFile("a.flv", "<html>Not here</html>");
    EXPECT_EQ(TestInput().open(origin.url("/endless")), error::kInvalidData);
    EXPECT_EQ(TestInput().open(origin.url("/file/a.flv")), error::kInvalidData);
}

TEST(Demuxer, PlaysTheWholeSoundBehindATag) {
    FlvDemuxer flv(std::make_unique<MemorySource>(test::readFile(TEST_MEDIA_DIR "/sound_mp3_24_khz.flv")));
    ASSERT_EQ(flv.open(), 0);
    // The tag tells its size as 16 bytes: 10 for the header of the TIT2 frame and 6 for its
    // content, which is one byte for the encoding and the five letters.
    std::string file = "ID3\4\0\0\0\0\0\x10TIT2\0\0\0\6\0\0\3Title"s;
    size_t frames = 0;
    const PacketPtr packet = makePacket();
    for (int32_t result; (result = flv.read(packet.get())) >= 0 && result != Demuxer::kEnd;
         av_packet_unref(packet.get())) {
        if (result != Demuxer::kPacket || packet->stream_index != AVSource::kAudio) continue;
        file += asText(bytesOf(*packet));
        ++frames;
    }
    LiveOrigin origin;
    origin.addFile("a.mp3", file);
    TestInput input;
    ASSERT_EQ(input.open(origin.url("/file/a.mp3")), 0);
    EXPECT_GT(frames, 40u);
    EXPECT_NEAR(readAll(*input.demuxer).dts[AVSource::kAudio].size(), frames, 2);
}

// Answers with the beginning, and then the same again and again.
class EndlessSource final : public ByteSource {
public:
    // The repeated part must not be empty, or readSome() would never fill its buffer.
    EndlessSource(std::string begin, std::string repeated, bool isFile)
        : mBegin(std::move(begin)), mRepeated(std::move(repeated)), mIsFile(isFile) {}

    int64_t size() const override { return mIsFile ? INT64_MAX : -1; }
    std::string url() const override { return "http://server/a"; }

private:
    int64_t readSome(std::span<uint8_t> out) override {
        while (mBytes.size() < out.size()) mBytes += mRepeated;
        mBytes.copy(reinterpret_cast<char*>(out.data()), out.size());
        mBytes.erase(0, out.size());
        return std::ssize(out);
    }
    // Behind the beginning, only the place within the repetition counts: with 10 bytes of
    // beginning and 4 repeated ones, position 17 is 7 behind, and 7 % 4 starts at the last of the
    // four.
    int32_t seekTo(int64_t position) override {
        const int64_t behind = position - std::ssize(mBegin);
        mBytes = behind < 0 ? mBegin.substr(position) : mRepeated.substr(behind % mRepeated.size());
        return mIsFile ? 0 : -1;
    }

    const std::string mBegin, mRepeated;
    // It copies mBegin, so it has to stay behind it: members are initialized in the order of their
    // declaration.
    std::string mBytes = mBegin;
    const bool mIsFile;
};

std::string bigEndian(uint32_t number) {
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
    return bytes;
}

#if defined(__SANITIZE_THREAD__)  // it keeps notes of all that is touched
constexpr int64_t kLittleMb = 1000;
#else
constexpr int64_t kLittleMb = 200;
#endif

// Linux counts ru_maxrss in kilobytes. The peak never falls, so the difference of two readings is
// what was added above all that came before.
int64_t peakMemoryMb() {
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

// What stands behind the name, counted in 32-bit fields.
std::string withField(std::string file, std::string_view name, size_t field, uint32_t value) {
    // The name takes 4 bytes and field 0 follows it with version and flags, so field 2 of stsz,
    // its number of samples, is 12 bytes behind the start of the name. The name must occur: npos
    // plus the offset would wrap to the beginning of the file.
    return file.replace(file.find(name) + 4 * (field + 1), 4, bigEndian(value));
}

TEST(Demuxer, AFewBytesDontTakeGigabytes) {
    test::TemporaryFolder folder;
    const std::string path = folder.path() / "a.mp4";
    remux(TEST_MEDIA_DIR "/h264_aac.flv", path, {"mp4", "movflags=faststart"});
    const std::string file = test::readFile(path);
    remux(TEST_MEDIA_DIR "/h264_aac.flv", path,
          {"mp4", "movflags=frag_keyframe+empty_moov+default_base_moof"});
    const std::string fragments = test::readFile(path);
    constexpr uint32_t kMany = 85'000'000;
    std::string longTable = fragments;
    const size_t table = longTable.find("trun");
    // A size of 1 says that the real one follows the name in 64 bits, here 24. The 24 bytes
    // replaced are exactly that header of 16, the flags and the number of samples, so nothing
    // behind them moves.
    longTable.replace(table - 4, 24,
                      bigEndian(1) + "trun" + bigEndian(0) + bigEndian(24) + bigEndian(0) + bigEndian(kMany));
    const std::string subtitle = "00:00.000 --> 00:01.000\na\n\n";
    std::string programs = "\x47\x40\0\x10\0\0\xB0\x0D\0\1\xC1\0\0\0\1\xE1\0\x76\x57\x8E\x5F"s;
    programs.resize(188, '\xFF');
    // The changed numbers promise far more than the bytes hold. For trun, flags of 1 leave only
    // the data offset: samples then have no fields of their own, so the box can claim millions of
    // them without growing.
    const struct {
        const char* name;
        std::string begin, repeated;
        bool wantsSubtitles = false, isFile = false;
    } cases[] = {
        {"a film of empty boxes", fragments,
         "\0\0\0\x08"
         "free"s,
         false, true},
        {"samples of one byte", withField(withField(file, "stsz", 1, 1), "stsz", 2, kMany), "\0"s},
        {"a table beyond its box", withField(file, "ctts", 1, kMany), "\0"s},
        {"edits", withField(file, "elst", 1, kMany), "\0"s},
        {"samples without a field of their own",
         withField(withField(fragments, "trun", 0, 1), "trun", 1, kMany), "\0"s},
        {"the same behind a long size", longTable, "\0"s},
        {"a box as large as the file",
         "\0\0\0\x08"
         "free\x7F\xFF\xFF\xFF"
         "moov"s,
         "\0"s},
        {"subtitles in place of a stream", "WEBVTT\n\n", subtitle},
        {"subtitles without an end", "WEBVTT\n\n", subtitle, true},
        {"programs without a stream", "", programs},
        {"a tag before the sound", "ID3\4\0\0\x7F\x7F\x7F\x7F"s, "TXXX\0\0\0\5\0\0\3a\0b\0"s},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const int64_t beforeMb = peakMemoryMb();
        TestInput input;
        input.context.wantsSubtitles = c.wantsSubtitles;
        input.context.openInstead = [&](const std::string&, std::unique_ptr<ByteSource>* out) {
            *out = std::make_unique<EndlessSource>(c.begin, c.repeated, c.isFile);
            return 0;
        };
        // A refusal at opening is as good as an error later, but an end can't be right: the source
        // has none.
        if (input.open("http://server/a") == 0) {
            const Content content = readAll(*input.demuxer);
            EXPECT_LT(content.result, 0);
        }
        EXPECT_LE(peakMemoryMb() - beforeMb, kLittleMb);
    }
}

std::string bigEndian(std::initializer_list<size_t> numbers) {
    std::string bytes;
    for (const size_t number : numbers) bytes += bigEndian(static_cast<uint32_t>(number));
    return bytes;
}

std::string box(const std::string& name, const std::string& content) {
    // The size counts its own 4 bytes and the 4 of the name, so an empty box says 8.
    return bigEndian(content.size() + 8) + name + content;
}

// With one more box at the beginning of moov, or of the first one with that name in it.
std::string withBox(std::string file, const std::string& name, const std::string& inner) {
    for (const std::string& outer : {"moov"s, name}) {
        const size_t at = file.find(outer);
        // Each box on the way grows by the inserted bytes, or a parser would end the outer one too
        // early. For "trak" that is first moov and then trak; for "moov" the first round inserts
        // at once.
        file.replace(at - 4, 4, bigEndian(ByteReader(toBytes(file).subspan(at - 4)).u32() + inner.size()));
        if (outer == name) return file.insert(at + 4, inner);
    }
    return file;
}

std::string repeat(const std::string& text, size_t times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

std::string remuxedToMp4(const std::string& options) {
    const test::TemporaryFolder folder;
    const std::string path = folder.path() / "a.mp4";
    remux(TEST_MEDIA_DIR "/h264_aac.flv", path, {"mp4", options});
    return test::readFile(path);
}

TEST(Demuxer, AShortFileDoesntTakeGigabytes) {
    const std::string film = remuxedToMp4("movflags=faststart");
    const std::string fragments = remuxedToMp4("movflags=frag_keyframe+empty_moov+default_base_moof");
    constexpr uint32_t kMany = 85'000'000;
    const std::string media = box("mdat", std::string(100'000, '\0'));  // the library would read on over less

    const size_t header = film.find("moov") - 4;
    const std::string manySamples = withField(withField(film, "stsz", 1, 1), "stsz", 2, kMany);

    // The index leads into the second media.
    const size_t first = fragments.find("moof") - 4, second = fragments.find("moof", first + 8) - 4;
    const std::string manyInside = withField(withField(fragments, "trun", 0, 1), "trun", 1, kMany);
    const std::string hidden = manyInside.substr(first, fragments.find("mdat") - 4 - first) + media;
    // Two references of 1000 ms each. The first covers the whole first fragment and as many bytes
    // as media has, which ends exactly where hidden starts below.
    const std::string index =
        box("sidx", bigEndian({0, 1, 1000, 0, 0, 2}) + bigEndian({second - first + media.size(), 1000, 0}) +
                        bigEndian({hidden.size(), 1000, 0}));
    // hidden lies within an mdat whose size spans both, so going from box to box never meets its
    // moof; only the index leads there. media.substr(4) drops the old size, which the larger one
    // replaces.
    const std::string amidMedia = fragments.substr(0, first) + index +
                                  fragments.substr(first, second - first) +
                                  bigEndian(media.size() + hidden.size()) + media.substr(4) + hidden;

    std::string likeWord = manyInside;
    // Read as a number, these letters are a size of 1,818,848,101 bytes, far more than the file
    // has.
    likeWord.replace(likeWord.find("trun") - 4, 4, "like");  // as its size

    // The library takes for sound what its samples' format says, and then goes by the chunks.
    std::string sound = withField(withField(film, "stts", 1, 1), "stts", 3, 1);
    sound = withField(withField(sound, "stsc", 1, 1), "stsc", 3, 1 << 28);
    sound.replace(sound.find("vide"), 4, "data");
    sound.replace(sound.find("avc1", sound.find("stsd")), 4, "sowt");

    std::string edits = film;
    edits.replace(edits.find("edts"), 4, "free");
    // An entry has 12 bytes: length, start and a speed of 1.0 in 16.16 fixed point. The 60'000
    // make 720,000 bytes, while the count in the box says 1.
    const std::string manyEdits = repeat(bigEndian({10'000, 0, 1 << 16}), 60'000);
    edits = withBox(edits, "trak", box("elst", bigEndian({0, 1}) + manyEdits));

    std::string largePictures = fragments;  // 16000x16000
    const std::string parameterSet = "\x67\x64\0\x1E\xAC\xD9\x40\x0F\xA0\x01\xF4\x64"s;
    // Parameter set and zeros make 12 + 14 = 26 bytes, as many as they replace, so all sizes and
    // offsets still hold.
    largePictures.replace(largePictures.find("\x67\x64"), 26, parameterSet + std::string(14, '\0'));

    const struct {
        const char* name;
        // The references may bind to temporaries: initializing an aggregate in braces keeps these
        // alive as long as the array.
        const std::string& file;
    } cases[] = {
        {"behind media and a box that nobody knows",
         film.substr(0, header) + media + box("abcd", "") + manySamples.substr(header)},
        {"amid media", amidMedia},
        {"a table that looks like a word", likeWord},
        {"sound that doesn't say so", sound},
        {"more edits than it tells of", edits},
        {"pictures that no decoder should open", largePictures},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const int64_t beforeMb = peakMemoryMb();
        TestInput input;
        input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
            *out = std::make_unique<MemorySource>(c.file, url);
            return 0;
        };
        if (input.open("http://server/a.mp4") == 0) {
            readAll(*input.demuxer);
            input.demuxer->seek(input.demuxer->durationMs() / 2);
        }
        EXPECT_LE(peakMemoryMb() - beforeMb, kLittleMb);
    }
}

// Probing decodes no pictures, which the library would report each time.
TEST(Demuxer, ReportsNoErrorOfAWholeFile) {
    // Static, so that the callback reaches it without a capture.
    static std::string texts;
    const auto wrapper = plinthkit::makeRef<AVOsWrapper>();
    wrapper->textCallback = [](AVOsWrapper*, int, int, const char* text) -> int64_t {
        texts += text;
        return 0;
    };
    std::thread([&] {
        wrapper->attachThread();
        av_tls_set_log_callback(wrapper);
        for (const char* name : {"hevc_aac.ts", "h264_aac_fragmented.mp4"})
            EXPECT_EQ(TestInput().open(TEST_MEDIA_DIR "/"s + name), 0);
    }).join();
    EXPECT_EQ(texts, "");
}

TEST(Demuxer, PlaysAFilmWhoseIndexIsOutOfDate) {
    std::string film = remuxedToMp4("movflags=dash+global_sidx+frag_keyframe+default_base_moof");
    // The new box has 108 bytes with its header, so the fragments begin 108 bytes later than the
    // index says.
    film.insert(film.find("moof") - 4, box("free", std::string(100, '\0')));
    TestInput input;
    input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
        *out = std::make_unique<MemorySource>(film, url);
        return 0;
    };
    ASSERT_EQ(input.open("http://server/a.mp4"), 0);
    const Content content = readAll(*input.demuxer);
    EXPECT_EQ(content.result, Demuxer::kEnd);
    EXPECT_EQ(content.dts[AVSource::kVideo].size(), 250u);
}

TEST(Demuxer, PlaysAFilmWhoseTitleNamesATable) {
    const std::string film = remuxedToMp4("movflags=faststart");
    // The four bytes before a table's name would be read as its size. For "keys" they are the zero
    // field of the data box, for "88 keys" they make 3,684,384, and " of " before "trun" makes
    // 544,171,552, so a search by name alone would see tables here.
    for (const char* title : {"keys", "The presence of trunks", "88 keys"}) {
        SCOPED_TRACE(title);
        const std::string text = box("\xA9nam", box("data", bigEndian({1, 0}) + title));
        const std::string titled = withBox(film, "moov", box("udta", text + box("\xA9too", "x")));
        TestInput input;
        input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
            *out = std::make_unique<MemorySource>(titled, url);
            return 0;
        };
        EXPECT_EQ(input.open("http://server/a.mp4"), 0);
    }
}

TEST(Demuxer, StopsAmidTablesThatWouldTakeHours) {
    const std::string film = remuxedToMp4("movflags=faststart");
    std::string texts, tables;
    // 31,710 languages with 12 names give 380,520 texts. Each box has 13 bytes: size, name, a
    // length of 1 in the upper half of the next number with the language in the lower, and one
    // letter.
    for (uint32_t language = 0x421; language < 0x7FFF; ++language)
        for (const char* name :
             {"alb", "ART", "cmt", "com", "cpy", "day", "des", "dir", "enc", "gen", "grp", "nam"})
            texts += bigEndian(13) + '\xA9' + name + bigEndian(1 << 16 | language) + 'x';
    // Each count stands right before the next name, where a size would be. So the table that
    // claims 999,999 entries has a size of 1,000,000 and reaches over more than 83,000 of the
    // tables that follow, 12 bytes apart.
    for (uint32_t left = 1'000'000; left > 0; --left) tables += "stsc" + bigEndian({0, left});
    const struct {
        const char* name;
        const std::string file;
    } cases[] = {
        {"texts in many languages", withBox(film, "moov", box("udta", texts))},
        {"tables that lie in each other", withBox(film, "moov", box("free", tables))},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestInput input;
        input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
            *out = std::make_unique<MemorySource>(c.file, url);
            return 0;
        };
        input.interrupter.setAfter(std::chrono::milliseconds(500));
        EXPECT_LT(input.open("http://server/a.mp4"), 0);
    }
}

// The library searches it for packets, to and fro.
TEST(Demuxer, DamageInAFilmDoesNotFloodItsServer) {
    std::string film = test::readFile(TEST_MEDIA_DIR "/hevc_aac.ts");
    // The generator starts from its default seed, so the damage is the same in each run.
    std::minstd_rand random;
    for (size_t left = 34 << 20; left > 0; --left) film += static_cast<char>(random() >> 8);
    LiveOrigin origin;
    origin.addFile("damaged.ts", film);
    TestInput input;
    ASSERT_EQ(input.open(origin.url("/file/damaged.ts")), 0);
    EXPECT_EQ(readAll(*input.demuxer).result, error::kDamagedStream);
    // Going to a far place takes a new request over HTTP, so this bounds how often the library may
    // jump about in 34 MB.
    EXPECT_LE(origin.requests().size(), 150u);
}

// Looking for the end, the library goes from fragment to fragment.
TEST(Demuxer, PlaysAFilmOfManyFragmentsWithoutAnIndex) {
    test::TemporaryFolder folder;
    const std::string path = folder.path() / "a.mp4";
    remux(TEST_MEDIA_DIR "/h264_aac.flv", path,
          {"mp4", "movflags=empty_moov+default_base_moof+skip_trailer:frag_duration=100000"});
    std::string film = test::readFile(path);
    constexpr size_t kFarBytes = 100'000;  // the library would read on over less
    const std::string gap = bigEndian(kFarBytes) + "mdat" + std::string(kFarBytes - 8, '\0');
    // find() stops at the name, and the gap goes in before the size, 4 bytes earlier. The step of
    // gap.size() + 4 lands just behind the moved name, so no moof is found twice.
    for (size_t at = 0; (at = film.find("moof", at)) != film.npos; at += gap.size() + 4)
        film.insert(at - 4, gap);

    class SlowServer final : public MemorySource {
    public:
        using MemorySource::MemorySource;

    private:
        int32_t seekTo(int64_t position) override {
            // exchange() gives the old value and sets the flag, so only the first seek waits.
            if (!std::exchange(mHasPaused, true)) std::this_thread::sleep_for(std::chrono::seconds(4));
            return MemorySource::seekTo(position);
        }
        bool mHasPaused = false;
    };
    const Content expected = readFlv(test::readFile(TEST_MEDIA_DIR "/h264_aac.flv"));
    for (const bool isSlow : {false, true}) {
        SCOPED_TRACE(isSlow);
        TestInput input;
        input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
            if (isSlow)
                *out = std::make_unique<SlowServer>(film, url);
            else
                *out = std::make_unique<MemorySource>(film, url);
            return 0;
        };
        ASSERT_EQ(input.open("http://server/a.mp4"), 0);
        // After the slow seek the search for the end is given up: the length stays unknown, which
        // is 0, but all packets must still come.
        EXPECT_NEAR(input.demuxer->durationMs(), isSlow ? 0 : 10'000, 150);
        const Content content = readAll(*input.demuxer);
        EXPECT_EQ(content.result, Demuxer::kEnd);
        for (const int32_t kind : {AVSource::kVideo, AVSource::kAudio})
            EXPECT_EQ(content.dts[kind].size(), expected.dts[kind].size());
    }
}

TEST(FlvDemuxer, DamageGivesAnErrorOrASkippedPacket) {
    // next is one tag: 11 bytes of header, 12 of body and 4 of back pointer. Cutting it after 5
    // bytes thus hits the header, after 15 the body.
    const std::string start = FlvFile{{kConfiguration, picture(0)}}.bytes(), next = picture(40).bytes();
    std::string useless;
    for (int i = 0; i < 1000; ++i) useless += FlvTag{}.bytes();
    // With a size of 0xFFFFFF the tag at 40 ms is lost and the one at 80 ms must be found, which
    // makes two packets. Garbage of 0x08 is the harder kind, for 8 is the type of a sound tag.
    const struct {
        const char* name;
        std::string bytes;
        size_t packets;
        int32_t result;
    } cases[] = {
        {"whole", start + next, 2, Demuxer::kEnd},
        {"no last back pointer", start + next.substr(0, next.size() - 4), 2, Demuxer::kEnd},
        {"cut in the file's header", start.substr(0, 6), 0, error::kInvalidData},
        {"cut in a tag's header", start + next.substr(0, 5), 1, error::kReceiveFailed},
        {"cut in a body", start + next.substr(0, 15), 1, error::kReceiveFailed},
        {"garbage between tags", start + "garbage" + next, 2, Demuxer::kEnd},
        {"much garbage", start + std::string(200'000, '\x08') + next, 2, Demuxer::kEnd},
        {"a size that leads past the end", start + "\x09\xFF\xFF\xFF"s + next.substr(4) + picture(80).bytes(),
         2, Demuxer::kEnd},
        {"garbage at the end", start + next + std::string(200'000, 'x'), 2, Demuxer::kEnd},
        {"one tag of other sound", start + FlvTag{FlvTag::kAudio, 20, "\0\0\0\0"s}.bytes() + next, 2,
         Demuxer::kEnd},
        {"empty tag", start + FlvTag{FlvTag::kVideo, 20, ""}.bytes() + next, 2, Demuxer::kEnd},
        {"tag of another codec", start + FlvTag{FlvTag::kVideo, 20, "\x24 VP6 data"}.bytes() + next, 2,
         Demuxer::kEnd},
        {"pictures before the configuration", FlvFile{{picture(0), kConfiguration, picture(40)}}.bytes(), 1,
         Demuxer::kEnd},
        {"endless parameter sets",
         FlvFile{{{FlvTag::kVideo, 0,
                   "\x17\1\0\0\0\0\0\0\1\x67"s + std::string(2 << 20, 'x') + "\0\0\1\x65picture"s}}}
             .bytes(),
         0, Demuxer::kEnd},
        {"nothing to play", start + useless + next, 1, error::kDamagedStream},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Content content = readFlv(c.bytes);
        EXPECT_EQ(content.dts[AVSource::kVideo].size(), c.packets);
        EXPECT_EQ(content.result, c.result);
    }
}

TEST(FlvDemuxer, AConfigurationWithoutContentChangesNothing) {
    for (const char* name : {"h264_aac.flv", "hevc_aac_codec_id_12.flv", "hevc_aac_extended_header.flv",
                             "vvc_aac_extended_header.flv"}) {
        const FlvFile original = FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/"s + name));
        const Content expected = readFlv(original.bytes());
        FlvTag repeated = *std::ranges::find_if(original.tags, [](const FlvTag& tag) {
            return tag.type == FlvTag::kVideo && tag.isConfiguration();
        });
        constexpr size_t kHeaderBytes = 5;
        for (const size_t recordBytes : {0, 1, 20}) {
            SCOPED_TRACE(name + std::to_string(recordBytes));
            FlvFile file = original;
            // Cutting to the header first removes the old record; the second call then fills with
            // bytes of 1, while a single one would keep the old bytes.
            repeated.body.resize(kHeaderBytes);
            repeated.body.resize(kHeaderBytes + recordBytes, '\1');
            file.tags.insert(file.tags.begin() + 20, repeated);
            const Content content = readFlv(file.bytes());
            EXPECT_EQ(content.formats, expected.formats);
            EXPECT_EQ(content.dts[AVSource::kVideo], expected.dts[AVSource::kVideo]);
        }
    }
}

// Tags as they are asked for, in a "file" that seems to have no end.
class FileWithoutEnd final : public ByteSource {
public:
    explicit FileWithoutEnd(std::function<std::string()> more) : mMore(std::move(more)) {}

    int64_t size() const override { return INT64_MAX; }
    std::string url() const override { return "memory"; }

private:
    int64_t readSome(std::span<uint8_t> out) override {
        // What mMore() gives must not be empty, or the 0 returned would look like the end. A
        // reader may get fewer bytes than it asked for, because a refill waits until all is used.
        if (mNext == mBytes.size()) {
            mBytes = mMore();
            mNext = 0;
        }
        const size_t count = mBytes.copy(reinterpret_cast<char*>(out.data()), out.size(), mNext);
        mNext += count;
        return static_cast<int64_t>(count);
    }
    int32_t seekTo(int64_t) override { return error::kReceiveFailed; }

    const std::function<std::string()> mMore;
    std::string mBytes = FlvFile{{kConfiguration, kDuration}}.bytes();
    size_t mNext = 0;
};

size_t heapMegabytes() {
    const struct mallinfo2 info = mallinfo2();
    // glibc counts large blocks, which it maps on their own, in hblkhd and not in uordblks, so
    // both are needed.
    return (info.uordblks + info.hblkhd) >> 20;
}

TEST(FlvDemuxer, AFileWithoutAnEndDoesNotFillTheMemory) {
    constexpr size_t kCachedBytes = 32 << 20, kReadBytes = 500 << 20;
    int64_t timeMs = 0;
    uint32_t size = 16;
    const struct {
        const char* name;
        std::function<std::string()> more;
    } cases[] = {
        {"a configuration for each key frame",
         [&] {
             // The time at its front makes each parameter set differ from the last, so each brings
             // a new format with 0xF000 bytes, or 61,440.
             std::string parameterSet = std::to_string(timeMs);
             parameterSet.resize(0xF000);
             const std::string record = "\1\x64\0\x1F\xFF\xE1\xF0\0"s + parameterSet + '\0';
             return FlvTag{FlvTag::kVideo, timeMs, "\x17\0\0\0\0"s + record}.bytes() +
                    picture(timeMs += 1000).bytes();
         }},
        {"packets that grow",
         [&] {
             // Each packet is larger than all before, so no buffer that was freed is large enough
             // for the next: 16 grows to 17, and 10,000 to 10,011.
             size += size / 1000 + 1;
             return FlvTag{FlvTag::kVideo, timeMs += 40, "\x27\1\0\0\0"s + std::string(size, 'x')}.bytes();
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        FlvDemuxer demuxer(std::make_unique<FileWithoutEnd>(c.more));
        ASSERT_EQ(demuxer.open(), 0);
        std::deque<PacketPtr> cache;
        const size_t before = heapMegabytes();
        for (size_t readBytes = 0, cachedBytes = 0; readBytes < kReadBytes;) {
            PacketPtr packet = makePacket();
            ASSERT_GE(demuxer.read(packet.get()), 0);
            // The configurations count as read, because in the first case nearly all the bytes are
            // in them: a picture there has only a few.
            readBytes += packet->size + demuxer.format(AVSource::kVideo)->extradata.size();
            cachedBytes += packet->size;
            cache.push_back(std::move(packet));
            // The size is taken off before pop_front() runs, while the oldest packet still exists.
            for (; cachedBytes > kCachedBytes; cache.pop_front()) cachedBytes -= cache.front()->size;
        }
        cache.clear();
        EXPECT_LT(heapMegabytes(), before + 100);
    }
}

TEST(FlvDemuxer, GivesUpAFileInWhichNothingFollowsTheDamage) {
    // Zeros never make a tag and the source never ends, so the demuxer has to stop by itself.
    FlvDemuxer demuxer(std::make_unique<FileWithoutEnd>([] { return std::string(1 << 20, '\0'); }));
    ASSERT_EQ(demuxer.open(), 0);
    EXPECT_EQ(readAll(demuxer).result, error::kDamagedStream);
}

TEST(FlvDemuxer, TakesTheRateOfMp3FromItsFrames) {
    // The rate is in two bits of the third byte: 01 in 0x94 stands for 48000. The second byte
    // tells the MPEG version, which halves this to 24000 for 0xF3. A last byte of 0xC0 means one
    // channel.
    const struct {
        std::string frame;
        int32_t sampleRate, channels;
    } cases[] = {
        {"\xFF\xFB\x94\0"s, 48000, 2}, {"\xFF\xFB\x98\xC0"s, 32000, 1}, {"\xFF\xFB\x90\0"s, 44100, 2},
        {"\xFF\xF3\x84\0"s, 24000, 2}, {"\xFF\xF2\x88\0"s, 16000, 2},   {"\xFF\xE3\x48\xC0"s, 8000, 1},
    };
    for (const auto& c : cases) {
        // The tag says 44100 Hz and two channels; the second frame is damaged.
        const FlvFile file = {{{FlvTag::kAudio, 0, '\x2F' + c.frame}, {FlvTag::kAudio, 24, "\x2F damaged"}}};
        FlvDemuxer demuxer(std::make_unique<MemorySource>(file.bytes()));
        ASSERT_EQ(demuxer.open(), 0);
        // The damaged frame still comes as a packet, but must not change the format.
        EXPECT_EQ(readAll(demuxer).dts[AVSource::kAudio].size(), 2u);
        EXPECT_EQ(demuxer.format(AVSource::kAudio)->sampleRate, c.sampleRate);
        EXPECT_EQ(demuxer.format(AVSource::kAudio)->channels, c.channels);
    }
}

TEST(FlvDemuxer, TimeGoesOnAcross31And32Bits) {
    for (const int64_t border : {int64_t{1} << 31, int64_t{1} << 32}) {
        // A tag's stamp has 32 bits, so at the second border it starts again from 0. The
        // configuration in the middle carries the stamp 0 and must not disturb the count.
        const FlvFile file = {
            {kConfiguration, picture(border - 40), picture(border), kConfiguration, picture(border + 40)}};
        EXPECT_THAT(readFlv(file.bytes()).dts[AVSource::kVideo],
                    testing::ElementsAre(border - 40, border, border + 40));
    }
}

TEST(FlvDemuxer, OneStampBelow0LeavesTheOthersAlone) {
    // The stamp is 4,294,963,296, which is -4000 in 32 bits with a sign. The next one, 120, shows
    // that no wrap has been added to what follows.
    const FlvFile file = {{kConfiguration, picture(40), picture((int64_t{1} << 32) - 4000), picture(120)}};
    EXPECT_THAT(readFlv(file.bytes()).dts[AVSource::kVideo], testing::ElementsAre(40, -4000, 120));
}

TEST(FlvMetaData, KeepsThePlainMembersAndSurvivesNesting) {
    const std::string start = "\2\0\x0AonMetaData\x08\0\0\0\0"s;
    const std::string members =
        "\0\5width\0\x40\x84\0\0\0\0\0\0"
        "\0\5model\2\0\2x\""
        "\0\4list\x0A\0\0\0\1\5"
        "\0\2on\1\1"s;
    std::string deep;
    for (int i = 0; i < 100'000; ++i) deep += "\0\1a\3"s;
    // A proper end, a name cut after 3 of its 7 letters, and 100,000 objects in one another, which
    // would exhaust the stack of a parser that recursed into each.
    for (const std::string& end : {"\0\0\x09"s, "\0\7cut"s, deep}) {
        const std::optional<FlvMetaData> metaData = FlvMetaData::parse(toBytes(start + members + end));
        ASSERT_TRUE(metaData);
        // The array "list" is left out, the quote in model is escaped, and the names come in
        // alphabetical order.
        EXPECT_EQ(metaData->json, R"({"model":"x\"","on":true,"width":640})");
        EXPECT_EQ(metaData->width, 640);
    }
}

TEST(NalFraming, FindsSeiMessagesAndChecksEveryLength) {
    // The low two bits of 0xFF say that lengths have 3 + 1 = 4 bytes; the record has no parameter
    // sets.
    const std::string record = "\1\x64\0\x1F\xFF\xE0\0"s;
    // A type adds up its 0xFF bytes: 255 + 1 is 256. The 3 that emulation prevention puts behind
    // two zeros is not counted in a message's length. A message that claims 127 bytes with 2 there
    // is dropped while its unit stays whole.
    const struct {
        const char* name;
        int32_t codecId;
        std::string extradata, packet;
        std::vector<std::string> messages;
        bool isWhole;
    } cases[] = {
        {"two in a unit", CodecId::kH264, record, "\0\0\0\x09\6\5\2ab\x64\1c\x80"s, {"5 ab", "100 c"}, true},
        {"emulation prevention", CodecId::kHevc, "", "\0\0\1\x4E\1\5\3\0\0\3\1\x80"s, {"5 \0\0\1"s}, true},
        {"long type", CodecId::kVvc, "", "\0\0\0\1\0\xB9\xFF\1\1a\x80"s, {"256 a"}, true},
        {"message beyond its unit",
         CodecId::kH264,
         record,
         "\0\0\0\5\6\5\x7F"
         "ab"s,
         {},
         true},
        {"unit beyond its packet", CodecId::kH264, record, "\xFF\0\0\5\6\5\1a\x80"s, {}, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::optional<NalFraming> framing = NalFraming::parse(c.codecId, toBytes(c.extradata));
        ASSERT_TRUE(framing);
        std::vector<std::string> messages;
        framing->forEachSeiMessage(toBytes(c.packet), [&](uint32_t type, Bytes payload) {
            messages.push_back(std::to_string(type) + ' ' + std::string(asText(payload)));
        });
        EXPECT_EQ(messages, c.messages);
        std::vector<uint8_t> annexB;
        EXPECT_EQ(framing->appendAnnexB(toBytes(c.packet), &annexB), c.isWhole);
        EXPECT_TRUE(asText(annexB).ends_with(c.packet.substr(c.packet.size() - 4)));  // also of a cut one
    }
    // The record promises a parameter set of 9 bytes and has 5.
    EXPECT_FALSE(NalFraming::parse(CodecId::kH264, toBytes("\1\x64\0\x1F\xFF\xE1\0\x09short"s)));
}

TEST(Timeline, BothTracksTakeTheSameOffset) {
    constexpr int32_t kV = AVSource::kVideo, kA = AVSource::kAudio;
    struct Packet {
        int32_t track;
        int64_t dts, expected;
    };
    // In the first case video falls from 50040 to 80 and is taken as 40 ms later, so its offset is
    // 50000. Sound at 50060 still has the old time and keeps 0; at 90 it has jumped too and takes
    // the same 50000.
    const struct {
        const char* name;
        std::vector<Packet> packets;  // after 50000 and 50040 on both tracks
    } cases[] = {
        {"back, the sound follows late",
         {{kV, 80, 50080}, {kA, 50060, 50060}, {kA, 90, 50090}, {kV, 120, 50120}}},
        {"an hour ahead", {{kA, 3650080, 50080}, {kV, 3650085, 50085}}},
        {"one track only", {{kV, 80, 50080}, {kA, 50080, 50080}, {kV, 120, 50120}}},
        {"one stray time stamp", {{kV, 0, 50080}, {kV, 50120, 50120}, {kA, 50080, 50080}}},
        {"a short way back is no jump", {{kV, 49500, 49500}}},
        {"a still picture while the sound goes on",
         {{kA, 58000, 58000}, {kA, 66000, 66000}, {kV, 66000, 66000}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Timeline timeline(10'000);
        for (const int64_t dts : {50000, 50040})
            for (const int32_t track : {kV, kA}) timeline.offsetFor(track, dts);
        // offsetFor() is called once for each packet and in order, because it remembers what came
        // before. So the still picture may come 15,960 ms after the last one without a jump: the
        // sound has got there already.
        for (const Packet& packet : c.packets)
            EXPECT_EQ(packet.dts + timeline.offsetFor(packet.track, packet.dts), packet.expected);
    }
}

}  // namespace
}  // namespace com::zq::qxm::player
