/*
 * Puts playlists and segments into a local origin or reads them from the media folder, opens the
 * list through TestInput, reads packets to the end and compares their number, times and codecs
 * with what the list should yield. The context is filled in before open(), since the place to
 * start from is settled there. Answers set for one address are given in turn, and the last one
 * stays, which is how a live list grows, shrinks or fails between two requests. The segments of
 * hls_ts hold 50 pictures each, so a count of pictures tells how many of them were played.
 */
#include <gtest/gtest.h>

#include "engine/demux/LibraryDemuxer.h"
#include "engine/demux/LibraryObjects.h"
#include "engine/demux/TestContent.h"
#include "engine/demux/TestInput.h"
#include "engine/demux/TestRemux.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TemporaryFolder.h"

extern "C" {
#include <libavutil/aes.h>
}

namespace com::zq::qxm::player {
namespace {

using namespace std::string_literals;
using test::LiveOrigin;

// As a packager does it for the segment with that number.
std::string encrypted(std::string plain, const std::string& key, uint8_t sequenceNumber) {
    // At least one byte is added, and each added byte holds their number: 40 bytes get eight of
    // value 8 and become 48. A length that 16 divides gets a whole block more, so that the last
    // byte can be read as the padding's length in either case.
    const size_t padding = 16 - plain.size() % 16;
    plain.append(padding, static_cast<char>(padding));
    // Where the key's tag names no vector, HLS takes the segment's number, as 16 bytes with the
    // highest first. The last byte is enough here because the numbers go from 0 to 4.
    uint8_t iv[16] = {};
    iv[15] = sequenceNumber;
    const std::unique_ptr<AVAES, LibraryDeleter<av_freep>> cipher(av_aes_alloc());
    // 128 bits are read from the key, so it has to be 16 bytes long, as both keys of the test
    // below are.
    av_aes_init(cipher.get(), toBytes(key).data(), 128, 0);
    auto* bytes = reinterpret_cast<uint8_t*>(plain.data());
    // The length is counted in blocks of 16 bytes, which the padding has made whole. Passing a
    // vector chains the blocks, and the call changes iv as it goes, so each segment needs one that
    // is built anew.
    av_aes_crypt(cipher.get(), bytes, bytes, static_cast<int>(plain.size() / 16), iv, 0);
    return plain;
}

// The same five encrypted segments are listed twice, as files and as ranges of one joined file.
// Both lists must give the times that the plain segments give.
TEST(HlsDemuxer, FetchesEncryptedSegmentsWithTheHostsHeaders) {
    const std::string key = "sixteen letters.";
    const std::string head = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-KEY:METHOD=AES-128,URI=\"key\"\n";
    LiveOrigin origin;
    std::string files = head, ranges = head, joined;
    for (uint8_t i = 0; i < 5; ++i) {
        const std::string name = "seg0" + std::to_string(i) + ".ts";
        // The loop's index can serve as the segment's number because the lists have no
        // EXT-X-MEDIA-SEQUENCE and so count from 0.
        const std::string segment = encrypted(test::readFile(TEST_MEDIA_DIR "/hls_ts/" + name), key, i);
        origin.addFile(name, segment);
        joined += segment;
        files += "#EXTINF:2,\n" + name + '\n';
        // A range without an offset begins where the range before it ended in the same file. The
        // segments therefore have to be joined in the list's order, and the lengths have to be
        // those after encryption, padding included.
        ranges += "#EXTINF:2,\n#EXT-X-BYTERANGE:" + std::to_string(segment.size()) + "\njoined.ts\n";
    }
    origin.addFile("joined.ts", joined);
    origin.addFile("key", key);
    TestInput plain;
    ASSERT_EQ(plain.open(TEST_MEDIA_DIR "/hls_ts/index.m3u8"), 0);
    const Content expected = readAll(*plain.demuxer);

    for (const std::string& playlist : {files, ranges}) {
        SCOPED_TRACE(playlist);
        origin.addFile("a.m3u8", playlist + "#EXT-X-ENDLIST\n");
        TestInput input;
        input.context.http.headers = {"Cookie: ticket"};
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
        const Content content = readAll(*input.demuxer);
        EXPECT_EQ(content.result, Demuxer::kEnd);
        EXPECT_EQ(content.dts[AVSource::kVideo], expected.dts[AVSource::kVideo]);
        EXPECT_EQ(content.dts[AVSource::kAudio], expected.dts[AVSource::kAudio]);

        // A segment's number and the place of its range depend on those before it.
        ASSERT_EQ(input.demuxer->seek(6500), 0);
        // At 2 s a segment, 6.5 s lies in the one with number 3, which begins at 6 s. That one and
        // number 4 are left, so twice 50 pictures come. A wrong number would spoil the first
        // block's decryption, and a wrong offset would lead to the bytes of another segment.
        const Content rest = readAll(*input.demuxer);
        EXPECT_EQ(rest.result, Demuxer::kEnd);
        EXPECT_EQ(rest.dts[AVSource::kVideo].size(), 100u);
    }
    // The lists, the key and the segments alike must have been asked for with the host's header.
    // Its name is looked up in small letters, although it was given as "Cookie".
    for (LiveOrigin::Request& request : origin.requests())
        EXPECT_EQ(request.headers["cookie"], "ticket") << request.target;

    // This key is 16 bytes long too, but the segments weren't encrypted with it. They decrypt to
    // noise, and that has to show in open() already, not in the first read.
    origin.addFile("key", "another key here");
    EXPECT_LT(TestInput().open(origin.url("/file/a.m3u8")), 0);
}

// Each case would cost memory, time or requests without end if the list were followed blindly. All
// have to fail with the same error and after few requests; HlsDemuxer keeps count in mListsLeft,
// which begins at 64.
TEST(HlsDemuxer, GivesUpOnAPlaylistThatAsksForTooMuch) {
    const std::string master = "#EXTM3U\n", variant = "#EXT-X-STREAM-INF:BANDWIDTH=1\n";
    const std::string list = master + "#EXT-X-TARGETDURATION:0\n";
    // The address of 3000 letters applies to the segments that follow it. A copy of it in each of
    // 200,000 segments would take 600 MB.
    const std::string key = "#EXT-X-KEY:METHOD=AES-128,URI=\"" + std::string(3000, 'k') + "\"\n";
    std::string variants = master, renditions = master, segments = list + key, headers = list + key;
    for (int i = 0; i < 30'000; ++i) variants += variant + "/file/hls_ts/index.m3u8\n";
    for (int i = 0; i < 30'000; ++i) renditions += "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=\"a\"\n";
    for (int i = 0; i < 200'000; ++i) segments += "#EXTINF:1,\na.ts\n";
    for (int i = 0; i < 200'000; ++i) headers += "#EXT-X-MAP:URI=\"a\"\n";
    const struct {
        const char* name;
        std::string playlist;
    } cases[] = {
        {"variants", variants},
        {"renditions", renditions + variant + "/file/hls_ts/index.m3u8\n"},
        {"itself", master + variant + "a.m3u8\n"},
        {"itself twice, and a good one",
         master + variant + "/file/hls_ts/index.m3u8\n" + variant + "a.m3u8\n" + variant + "a.m3u8\n"},
        {"itself through a redirect", master + variant + "/moved\n"},
        {"segments with a long key address", segments},
        {"headers", headers + "#EXTINF:1,\n/file/hls_ts/seg00.ts\n#EXT-X-ENDLIST\n"},
    };
    // A new origin for each case makes the count of requests begin at zero.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        LiveOrigin origin;
        origin.addFile("a.m3u8", c.playlist);
        // The redirect ends at the list that named it. The address in the list differs from the
        // list's own, so comparing the two wouldn't reveal the circle.
        origin.setAnswer("/moved", {.status = 302, .location = origin.url("/file/a.m3u8")});
        EXPECT_EQ(TestInput().open(origin.url("/file/a.m3u8")), error::kInvalidData);
        // A list that names itself twice could double the requests at each level: ten levels would
        // make 1024 on the last one alone. A limit on the depth isn't enough for that.
        EXPECT_LT(origin.requests().size(), 1000u);
    }
}

// A list without segments is no reason to fail as long as something else can be played: empty
// sound is left out, an empty variant gives way to the next one, and a variant may lead to another
// master playlist.
TEST(HlsDemuxer, PassesOverPlaylistsThatListNothing) {
    const std::string rendition = "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",NAME=\"a\",URI=\"empty.m3u8\"\n";
    // The group "a" is named even in the two cases that declare no sound for it, so a group that
    // doesn't exist must not keep the pictures from playing.
    const std::string variant = "#EXT-X-STREAM-INF:BANDWIDTH=1,AUDIO=\"a\"\n";
    LiveOrigin origin;
    origin.addFile("empty.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-ENDLIST\n");
    origin.addFile("master.m3u8", "#EXTM3U\n" + variant + "hls_ts/index.m3u8\n");
    for (const std::string& playlist :
         {rendition + variant + "hls_ts/index.m3u8\n",
          variant + "empty.m3u8\n" + variant + "hls_ts/index.m3u8\n", variant + "master.m3u8\n"}) {
        SCOPED_TRACE(playlist);
        origin.addFile("a.m3u8", "#EXTM3U\n" + playlist);
        TestInput input;
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
        const Content content = readAll(*input.demuxer);
        EXPECT_EQ(content.result, Demuxer::kEnd);
        // Five segments of 50 pictures.
        EXPECT_EQ(content.dts[AVSource::kVideo].size(), 250u);
    }
}

// Pictures and sound come from one film but through two lists, and must fit together as they do in
// the film. The sound is tried in a transport stream and as bare AAC, whose only time stands in a
// tag before the frames.
TEST(HlsDemuxer, PlaysSoundThatHasAPlaylistOfItsOwn) {
    test::TemporaryFolder folder;
    // A part that begins at the largest time has no packets in it, so this leaves out a whole
    // kind, while {} keeps all of one.
    constexpr Remux::Part kNothing = {INT64_MAX};
    remux(TEST_MEDIA_DIR "/h264_aac.flv", folder.path() / "pictures.ts", {"mpegts", "", 0, {}, kNothing});
    remux(TEST_MEDIA_DIR "/h264_aac.flv", folder.path() / "sound.ts", {"mpegts", "", 0, kNothing, {}});
    const std::string pictures = test::readFile(folder.path() / "pictures.ts");
    const std::string sound = test::readFile(folder.path() / "sound.ts");
    const auto listOf = [](const std::string& name) {
        return "#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:10,\n" + name + "\n#EXT-X-ENDLIST\n";
    };

    // The frames of AAC without a container, after a tag with the time of the first.
    const TestInput unused;
    LibraryDemuxer plain(std::make_unique<MemorySource>(sound, "", false), unused.context);
    ASSERT_EQ(plain.open(), 0);
    std::string frames;
    int64_t firstMs = -1;
    for (PacketPtr packet = makePacket(); plain.read(packet.get()) == Demuxer::kPacket;
         av_packet_unref(packet.get())) {
        // Only the first packet sets the time, which the tag must give in the clock of sound.ts.
        // That way the same pictures fit either form of the sound.
        if (firstMs < 0) firstMs = packet->pts;
        frames += asText(bytesOf(*packet));
    }
    // The suffix s keeps the null bytes, at the first of which a plain literal would be cut. The
    // sizes count the time added below: the owner's 44 letters, a null and eight bytes make 53,
    // and with the frame's header of ten bytes the tag has 63.
    std::string tag = "ID3\4\0\0\0\0\0\x3FPRIV\0\0\0\x35\0\0com.apple.streaming.transportStreamTimestamp\0"s;
    // Milliseconds become ticks of 90 kHz, written as eight bytes with the highest first. For
    // example, 1400 ms are 126,000 ticks, or 0x1EC30, which gives five null bytes and then 01, EC
    // and 30.
    for (int shift = 56; shift >= 0; shift -= 8) tag += static_cast<char>(firstMs * 90 >> shift);

    LiveOrigin origin;
    origin.addFile("pictures.ts", pictures);
    origin.addFile("pictures.m3u8", listOf("pictures.ts"));
    // The comma in NAME is inside quotes and belongs to the value. Splitting the attributes there
    // would tear the line apart before its URI.
    origin.addFile("a.m3u8",
                   "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",NAME=\"a, b\",URI=\"sound.m3u8\"\n"
                   "#EXT-X-STREAM-INF:AUDIO=\"a\",BANDWIDTH=1\npictures.m3u8\n");
    const Content expected = readFlv(test::readFile(TEST_MEDIA_DIR "/h264_aac.flv"));
    for (const auto& [name, bytes] : {std::pair("sound.ts", sound), {"sound.aac", tag + frames}}) {
        SCOPED_TRACE(name);
        origin.addFile(name, bytes);
        origin.addFile("sound.m3u8", listOf(name));
        TestInput input;
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
        // -1 stands for no seek and reads from where open() left off. The second round seeks back
        // after the end was reached, so the end must not stick and both lists have to begin again.
        for (const int64_t seekMs : {-1, 0}) {
            if (seekMs >= 0) {
                ASSERT_EQ(input.demuxer->seek(seekMs), 0);
            }
            const Content content = readAll(*input.demuxer);
            EXPECT_EQ(content.result, Demuxer::kEnd);
            for (const int32_t kind : {AVSource::kVideo, AVSource::kAudio}) {
                // Muxing and cutting may shift a few packets at the edges, so the number may
                // differ by 5 and the last time by 150 ms.
                EXPECT_NEAR(content.dts[kind].size(), expected.dts[kind].size(), 5);
                EXPECT_NEAR(content.dts[kind].back(), expected.dts[kind].back(), 150);
            }
        }
    }
}

// Pictures and sound in lists of their own, which "a.m3u8" leads to.
void addLists(LiveOrigin& origin, const std::vector<std::string>& pictures,
              const std::vector<std::string>& sound) {
    for (const auto& [name, segments] : {std::pair("pictures.m3u8", pictures), {"sound.m3u8", sound}}) {
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:10\n";
        // A discontinuity stands before each segment, the first one included. The times of a
        // segment may therefore begin anywhere, whatever the one before it ended with.
        for (const std::string& segment : segments)
            list += "#EXT-X-DISCONTINUITY\n#EXTINF:10,\n" + segment + '\n';
        origin.addFile(name, list + "#EXT-X-ENDLIST\n");
    }
    origin.addFile("a.m3u8",
                   "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=\"sound.m3u8\"\n"
                   "#EXT-X-STREAM-INF:AUDIO=\"a\",BANDWIDTH=1\npictures.m3u8\n");
}

// Its pictures or its sound, in a segment whose times begin there.
void addSegment(LiveOrigin& origin, const std::string& name, bool hasPictures, int64_t fromMs) {
    // The folder goes away with its files when the function returns, so the origin gets the bytes
    // and not the path.
    const test::TemporaryFolder folder;
    constexpr Remux::Part kNothing = {INT64_MAX};
    const std::string path = folder.path() / name;
    remux(TEST_MEDIA_DIR "/h264_aac.flv", path,
          {"mpegts", "", fromMs, hasPictures ? Remux::Part() : kNothing,
           hasPictures ? kNothing : Remux::Part()});
    origin.addFile(name, test::readFile(path));
}

// A request may fail once, at the start or when a live list is asked for again, without losing a
// track. If the sound's list stays missing, open() has to fail and must not quietly play pictures
// alone.
TEST(HlsDemuxer, AFailedRequestForAListCostsNeitherPicturesNorSound) {
    const struct {
        const char* list;
        std::vector<std::string> answers;
        bool isPlayed;
    } cases[] = {
        {"sound.m3u8", {"missing", "sound.m3u8"}, true},
        {"pictures.m3u8", {"missing", "pictures.m3u8"}, true},
        {"pictures.m3u8", {"live.m3u8", "missing", "pictures.m3u8"}, true},
        {"sound.m3u8", {"missing"}, false},  // for good: the host has to know
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.list) + ' ' + c.answers.front());
        LiveOrigin origin;
        // Each segment holds the whole film, 250 pictures, and is listed twice, hence the 500
        // below.
        addSegment(origin, "pictures.ts", true, 0);
        addSegment(origin, "sound.ts", false, 0);
        addLists(origin, {"pictures.ts", "pictures.ts"}, {"sound.ts", "sound.ts"});
        // Without EXT-X-ENDLIST this list has to be asked for again, and that request is the one
        // that fails. Its one segment has number 0 and is also the first in pictures.m3u8, so just
        // the second one is still to come.
        origin.addFile("live.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\npictures.ts\n");
        origin.setAnswer("/file/"s + c.list, {.files = c.answers});
        TestInput input;
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")) == 0, c.isPlayed);
        if (!c.isPlayed) continue;
        const Content content = readAll(*input.demuxer);
        EXPECT_EQ(content.result, Demuxer::kEnd);
        EXPECT_EQ(content.dts[AVSource::kVideo].size(), 500u);
        EXPECT_GT(content.dts[AVSource::kAudio].size(), 850u);
    }
}

// Of segments with 50 pictures.
std::string listOf(int firstNumber, int count, bool isFinished) {
    std::string text =
        "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:" + std::to_string(firstNumber) + '\n';
    for (int i = 0; i < count; ++i)
        text += "#EXTINF:0.5,\nhls_ts/seg0" + std::to_string((firstNumber + i) % 5) + ".ts\n";
    return text + (isFinished ? "#EXT-X-ENDLIST\n" : "");
}

// A live list that suddenly has lower numbers may have begun anew, or come from a server that lags
// behind, or have been cut short for once. In the first case its segments have to be played, and
// in the others none may be repeated.
TEST(HlsDemuxer, GoesOnInALivePlaylistThatCountsAnew) {
    const struct {
        const char* name;
        std::vector<std::string> lists;  // each is asked for in turn, then the last
        int next;
        // A live list is begun at its third segment from the end. In "soon" these are 3, 4 and 5,
        // then 0 and 1 of the new count: 250. In "no, it was cut" the short list is seen once and
        // the next one has seven, so 3 to 6 are played: 200. In "no, a server is behind" it is 6
        // to 9, again 200.
        size_t pictures;
        int end = 0;  // of another playlist, which was played
    } cases[] = {
        {"after long", {listOf(100, 1, false), listOf(100, 1, false), listOf(0, 1, true)}, 0, 100},
        {"soon", {listOf(0, 6, false), listOf(0, 1, false), listOf(0, 1, false), listOf(0, 2, true)}, 0, 250},
        {"before a retry", {listOf(0, 1, false), listOf(0, 1, false), listOf(0, 2, true)}, 6, 100},
        {"very soon",
         {listOf(0, 2, false), listOf(0, 1, false), listOf(0, 1, false), listOf(0, 2, true)},
         0,
         200},
        {"no, it was cut", {listOf(0, 6, false), listOf(0, 1, false), listOf(0, 7, true)}, 0, 200},
        {"cut after a retry", {listOf(0, 1, false), listOf(0, 7, true)}, 6, 50},
        {"after another", {listOf(0, 3, false), listOf(0, 4, false), listOf(0, 5, true)}, 104, 200, 104},
        {"no, a server is behind",
         {listOf(3, 6, false), listOf(0, 6, false), listOf(0, 6, false), listOf(4, 6, true)},
         0,
         200},
        {"no, it is behind with all of a show",
         {listOf(0, 9, false), listOf(0, 6, false), listOf(0, 6, false), listOf(0, 10, true)},
         0,
         200},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        LiveOrigin origin;
        std::vector<std::string> names;
        for (const std::string& list : c.lists) {
            // The name is made from the size before the push, so the files are "0", "1" and so on
            // in the order of the answers.
            names.push_back(std::to_string(names.size()));
            origin.addFile(names.back(), list);
        }
        origin.setAnswer("/file/a.m3u8", {.files = names});
        TestInput input;
        input.context.nextSegment = c.next;
        input.context.playlistEnd = c.end;
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
        const Content content = readAll(*input.demuxer);
        EXPECT_EQ(content.result, Demuxer::kEnd);
        EXPECT_EQ(content.dts[AVSource::kVideo].size(), c.pictures);
    }
}

// Playback that is opened again, perhaps with another playlist, is told which number comes next
// and, if another playlist has counted, where that one ended. Neither may make it repeat segments
// or skip ones that are still due.
TEST(HlsDemuxer, PlaysNoSegmentOfAPlaylistTwice) {
    LiveOrigin origin;
    origin.addFile("ended.m3u8", listOf(100, 4, true));
    origin.addFile("live", listOf(100, 4, false));
    origin.addFile("later", listOf(100, 5, true));
    // The live list ends at 103 at first and then grows by 104 and is finished, so a live case can
    // play one segment more than the ended list has.
    origin.setAnswer("/file/live.m3u8", {.files = {"live", "later"}});
    const struct {
        int next, end;       // the end where another playlist has counted
        size_t ended, live;  // pictures
    } cases[] =
        {
            {0, 0, 200, 200},     {100, 0, 200, 200}, {103, 0, 50, 100},
            {104, 0, 0, 50},      {50, 0, 200, 200},  {5000, 0, 200, 200},  // the publisher has started anew
            {104, 104, 0, 0},     {7, 7, 0, 0},       {7, 9, 100, 200},
            {104, 107, 150, 200},  // it was still growing
            {102, 102, 0, 150}     // it has stood still, and this one has gone on
        };
    // With {103, 0} the ended list has one segment left, 50 pictures, and the live one has 103 and
    // 104. With {0, 0} the live one begins at 101, the third from the end, and reaches 104: 200.
    // With {7, 9} the other playlist had two segments left, so the ended one plays its last two,
    // 102 and 103: 100.
    for (const auto& c : cases) {
        for (const bool isLive : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.next << ' ' << c.end << (isLive ? " live" : ""));
            TestInput input;
            input.context.nextSegment = c.next;
            input.context.playlistEnd = c.end;
            // The query gives each case an address of its own. A live case needs the list of four
            // segments as its first answer and the list of five after that, whatever the cases
            // before it have asked for.
            ASSERT_EQ(input.open(origin.url((isLive ? "/file/live.m3u8?" : "/file/ended.m3u8?") +
                                            std::to_string(c.next) + '-' + std::to_string(c.end))),
                      0);
            const Content content = readAll(*input.demuxer);
            EXPECT_EQ(content.result, Demuxer::kEnd);
            EXPECT_EQ(content.dts[AVSource::kVideo].size(), isLive ? c.live : c.ended);
            // This holds even where no picture was left to play: the host can still ask for the
            // format after an immediate end.
            EXPECT_TRUE(input.demuxer->format(AVSource::kVideo));
        }
    }
}

// Pictures come in segments of 2 s and sound in segments of 1 s, and both lists count from 100.
// The same number thus means different times: 104 begins at 8 s in the pictures but at 4 s in the
// sound, which has to begin with 108 instead.
TEST(HlsDemuxer, BeginsLiveSoundOfItsOwnWhereThePicturesBegin) {
    constexpr Remux::Part kNothing = {INT64_MAX};
    const test::TemporaryFolder folder;
    LiveOrigin origin;
    const auto addList = [&](const std::string& name, int64_t lengthMs, int64_t endMs, int64_t restartMs) {
        const bool isSound = name == "sound";
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-MEDIA-SEQUENCE:100\n";
        // The list gets no end tag and stays live. If each list were begun at its own third
        // segment from the end, ten seconds of both would start the pictures at 4 s and the sound
        // at 7 s.
        for (int64_t fromMs = 0; fromMs < endMs; fromMs += lengthMs) {
            const std::string segment = name + std::to_string(fromMs) + ".ts";
            const Remux::Part part = {fromMs, fromMs + lengthMs};
            // Segments before the restart have their times shifted by 30 s and those after it by
            // nothing, so the times jump back there. Without a restart the limit is the largest
            // number, and all segments get the 30 s.
            remux(TEST_MEDIA_DIR "/h264_aac.flv", folder.path() / segment,
                  {"mpegts", "max_delay=300000", fromMs < restartMs ? 30'000 : 0, isSound ? kNothing : part,
                   isSound ? part : kNothing});
            origin.addFile(segment, test::readFile(folder.path() / segment));
            // The comparison finds the restart only where a segment begins, so restartMs has to be
            // a multiple of both lengths, 2000 and 1000.
            if (fromMs == restartMs) list += "#EXT-X-DISCONTINUITY\n";
            list += "#EXTINF:" + std::to_string(lengthMs / 1000) + ",\n" + segment + '\n';
        }
        origin.addFile(name + ".m3u8", list);
    };
    origin.addFile("a.m3u8",
                   "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=\"sound.m3u8\"\n"
                   "#EXT-X-STREAM-INF:AUDIO=\"a\",BANDWIDTH=1\npictures.m3u8\n");
    const struct {
        int next;
        int64_t picturesEndMs, soundEndMs;  // a server's lists may be of different ages
        int64_t restartMs = INT64_MAX;      // another encoder has taken over, whose times are others
    } cases[] = {
        {0, 10'000, 10'000}, {104, 10'000, 10'000},     {0, 8000, 10'000},
        {0, 10'000, 8000},   {0, 10'000, 10'000, 4000}, {0, 8000, 10'000, 2000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << c.next << ' ' << c.picturesEndMs << ' ' << c.soundEndMs << ' ' << c.restartMs);
        addList("pictures", 2000, c.picturesEndMs, c.restartMs);
        addList("sound", 1000, c.soundEndMs, c.restartMs);
        TestInput input;
        input.context.nextSegment = c.next;
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
        std::vector<int64_t> dts[2];
        // The lists never finish, so the loop stops by count. 40 pictures are fewer than the 50 of
        // a segment of 2 s, so they suffice even when the pictures begin with their last segment,
        // as with 104.
        for (PacketPtr packet = makePacket(); dts[AVSource::kVideo].size() < 40;
             av_packet_unref(packet.get())) {
            ASSERT_EQ(input.demuxer->read(packet.get()), Demuxer::kPacket);
            dts[packet->stream_index].push_back(packet->dts);
        }
        ASSERT_FALSE(dts[AVSource::kAudio].empty());
        // Both tracks have to begin together and, after 40 pictures, still be at the same place:
        // sound that began right but ran ahead or fell behind would fail the second check.
        EXPECT_NEAR(dts[0].front(), dts[1].front(), 200);
        EXPECT_NEAR(dts[0].back(), dts[1].back(), 200);
    }
}

// The times may jump in one list, in both, or by different amounts at the same discontinuity. The
// demuxer has to go on handing out both kinds side by side; ordering packets by their bare times
// would hold one kind back for a whole segment or longer.
TEST(HlsDemuxer, ADiscontinuityHoldsUpNeitherPicturesNorSound) {
    const struct {
        const char* name;
        std::vector<std::string> pictures, sound;
    } cases[] = {
        {"both begin anew", {"pictures.ts", "pictures.ts"}, {"sound.ts", "sound.ts"}},
        {"the sound begins anew", {"pictures.ts", "later_pictures.ts"}, {"sound.ts", "sound.ts"}},
        {"the pictures leap", {"pictures.ts", "late_pictures.ts"}, {"sound.ts", "later_sound.ts"}},
        {"only the sound begins before it",
         {"pictures.ts", "later_pictures.ts"},
         {"late_sound.ts", "later_sound.ts"}},
        {"only the pictures begin before it",
         {"late_pictures.ts", "later_pictures.ts"},
         {"sound.ts", "later_sound.ts"}},
    };
    LiveOrigin origin;
    addSegment(origin, "pictures.ts", true, 0);
    addSegment(origin, "later_pictures.ts", true, 10'000);
    addSegment(origin, "late_pictures.ts", true, 3'600'000);
    addSegment(origin, "sound.ts", false, 0);
    addSegment(origin, "later_sound.ts", false, 10'000);
    addSegment(origin, "late_sound.ts", false, 3'600'000);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        addLists(origin, c.pictures, c.sound);
        TestInput input;
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
        int64_t lastedMs[] = {0, 0}, apartMs = 0;
        int32_t result = 0;
        for (PacketPtr packet = makePacket();
             (result = input.demuxer->read(packet.get())) == Demuxer::kPacket;
             av_packet_unref(packet.get())) {
            // What has been played is measured by packets, 40 ms for a picture and 23 ms for a
            // frame of sound, because the packets' own times are what jumps in these cases.
            lastedMs[packet->stream_index] += packet->stream_index == AVSource::kVideo ? 40 : 23;
            apartMs = std::max(apartMs, std::abs(lastedMs[0] - lastedMs[1]));
        }
        EXPECT_EQ(result, Demuxer::kEnd);
        EXPECT_LT(apartMs, 1000);
        // Two segments of 250 pictures last 20 s, so up to 24 pictures may be missing. This
        // catches a demuxer that stays in step by dropping a segment.
        EXPECT_GT(lastedMs[0], 19'000);
    }
}

// The list of the pictures grows by a segment with each request while that of the sound stands
// still. The pictures must all come without waiting for it, and sound that comes back later has to
// be taken up again.
TEST(HlsDemuxer, PicturesGoOnWhereTheirSoundPauses) {
    constexpr size_t kFramesOfTwoSegments = 165;
    const struct {
        const char* name;
        std::vector<int> soundSegments;  // each time that its list is asked for
        bool comesBack;
    } cases[] = {
        {"for good", {1}, false},
        {"and comes back", {1, 1, 1, 1, 3}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        LiveOrigin origin;
        // This is called for a.m3u8; the two empty lists it also adds give way to the answers set
        // below.
        addLists(origin, {}, {});
        const auto answer = [&](const std::string& list, const std::string& header, const std::string& begin,
                                const std::string& end, const std::vector<int>& segments) {
            std::vector<std::string> files;
            for (const int count : segments) {
                std::string text = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n" + header;
                for (int i = 0; i < count; ++i)
                    text += "#EXTINF:1,\n" + begin + std::to_string(i) + end + '\n';
                files.push_back(std::to_string(files.size()) + list);
                // Only the longest list is marked as finished, and never one with a single
                // segment. Otherwise the sound in "for good" would simply have ended, which is not
                // the pause that is tested.
                if (count > 1 && count == segments.back()) text += "#EXT-X-ENDLIST\n";
                origin.addFile(files.back(), text);
            }
            origin.setAnswer("/file/" + list, {.files = files});
        };
        answer("pictures.m3u8", "", "hls_ts/seg0", ".ts", {1, 2, 3, 4});
        answer("sound.m3u8", "#EXT-X-MAP:URI=\"hls_fmp4/init.mp4\"\n", "hls_fmp4/seg0", ".m4s",
               c.soundSegments);
        TestInput input;
        // A demuxer that waits for the sound for good is stopped after 20 s, so the test fails on
        // its counts and doesn't hang.
        input.interrupter.setAfter(std::chrono::seconds(20));
        ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
        const Content content = readAll(*input.demuxer);
        EXPECT_EQ(content.result, Demuxer::kEnd);
        EXPECT_EQ(content.dts[AVSource::kVideo].size(), 200u);
        // The sound's first segment alone stays below the limit of two segments; all three exceed
        // it.
        EXPECT_EQ(content.dts[AVSource::kAudio].size() > kFramesOfTwoSegments, c.comesBack);
    }
}

// Another encoder has taken over, or the publisher has come back with other pictures.
TEST(HlsDemuxer, GoesOnWhereTheFormatChanges) {
    LiveOrigin origin;
    std::string headers;
    std::vector<std::string> ranges;
    for (const std::string name : {"h264", "hevc"}) {
        const std::string film = test::readFile(TEST_MEDIA_DIR "/" + name + "_aac_fragmented.mp4");
        // A box begins with its size in four bytes, followed by its name. If "moof" is found at
        // 1204, the fragments begin at 1200, and what lies before is the header that a segment
        // can't be read without.
        const size_t fragments = film.find("moof") - 4;
        origin.addFile(name + ".mp4", film.substr(0, fragments));
        origin.addFile(name + ".m4s", film.substr(fragments));
        // The offset is the length of the headers joined so far, so this has to come before the
        // header itself is added. It is 0 for h264 and the length of the h264 header for hevc.
        ranges.push_back("#EXT-X-MAP:URI=\"headers.mp4\",BYTERANGE=\"" + std::to_string(fragments) + '@' +
                         std::to_string(headers.size()) + "\"\n");
        headers += film.substr(0, fragments);
    }
    origin.addFile("headers.mp4", headers);
    // The same address yields one header first and another one the next time, so equal addresses
    // don't prove equal headers.
    origin.setAnswer("/file/header.mp4", {.files = {"h264.mp4", "hevc.mp4"}});
    const std::string again = "#EXT-X-DISCONTINUITY\n", ts = "#EXTINF:2,\nhls_ts/seg00.ts\n";
    const std::string h264 = "#EXTINF:10,\nh264.m4s\n", hevc = "#EXTINF:10,\nhevc.m4s\n";
    const auto header = [](const std::string& name) { return "#EXT-X-MAP:URI=\"" + name + ".mp4\"\n"; };
    using Pictures = std::vector<std::pair<int32_t, int>>;  // of each codec in turn
    // Runs of one codec are counted together, so two segments of h264 in a row give a single
    // entry: "the same from elsewhere" expects 500 and not twice 250. A whole film has 250
    // pictures and seg00.ts has 50. Segments that are missing or damaged add nothing and must not
    // end playback.
    const struct {
        const char* name;
        std::string list;
        Pictures pictures;
        std::string listBefore = {};
    } cases[] = {
        {"another header, and back",
         header("h264") + h264 + header("hevc") + hevc + header("h264") + h264,
         {{CodecId::kH264, 250}, {CodecId::kHevc, 250}, {CodecId::kH264, 250}}},
        {"the same from elsewhere", header("h264") + h264 + ranges[0] + h264, {{CodecId::kH264, 500}}},
        {"a segment that can't be had",
         header("hevc") + "#EXTINF:1,\nmissing\n" + header("h264") + h264,
         {{CodecId::kH264, 250}}},
        {"and without a header",
         "#EXTINF:1,\nmissing\n" + again + ts + again + "#EXTINF:1,\nmissing\n" + again + ts,
         {{CodecId::kH264, 100}}},
        {"a damaged segment", ts + again + "#EXTINF:1,\na.m3u8\n" + again + ts, {{CodecId::kH264, 100}}},
        {"another one of the same name",
         header("header") + h264 + again + hevc,
         {{CodecId::kH264, 250}, {CodecId::kHevc, 250}}},
        {"another part of a file",
         ranges[0] + h264 + ranges[1] + hevc,
         {{CodecId::kH264, 250}, {CodecId::kHevc, 250}}},
        {"without a header",
         ts + again + "#EXTINF:10,\nhevc_aac.ts\n",
         {{CodecId::kH264, 50}, {CodecId::kHevc, 250}}},
        {"with a header from now on",
         ts + again + header("hevc") + hevc,
         {{CodecId::kH264, 50}, {CodecId::kHevc, 250}}},
        {"in a segment that has left the list",
         "#EXT-X-MEDIA-SEQUENCE:2\n#EXTINF:10,\nhevc_aac.ts\n",
         {{CodecId::kH264, 50}, {CodecId::kHevc, 250}},
         ts},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string head = "#EXTM3U\n#EXT-X-TARGETDURATION:10\n";
        origin.addFile("a.m3u8", head + c.list + "#EXT-X-ENDLIST\n");
        origin.addFile("before.m3u8", head + c.listBefore);
        // The first answer has just one segment, number 0, and isn't finished. The next one begins
        // at number 2, so number 1 is never seen and playback has to go on with the oldest one
        // there is.
        origin.setAnswer("/file/live.m3u8", {.files = {"before.m3u8", "a.m3u8"}});
        TestInput input;
        ASSERT_EQ(input.open(origin.url(c.listBefore.empty() ? "/file/a.m3u8" : "/file/live.m3u8")), 0);
        Pictures pictures;
        int32_t result = 0;
        for (PacketPtr packet = makePacket();
             (result = input.demuxer->read(packet.get())) == Demuxer::kPacket;
             av_packet_unref(packet.get())) {
            if (packet->stream_index != AVSource::kVideo) continue;
            // The format is asked for after each packet, because it has to be the one of the
            // packet just read. If it changed too early or too late, pictures would be counted for
            // the wrong codec.
            const int32_t codec = input.demuxer->format(AVSource::kVideo)->codecId;
            if (pictures.empty() || pictures.back().first != codec) pictures.push_back({codec, 0});
            ++pictures.back().second;
        }
        EXPECT_EQ(result, Demuxer::kEnd);
        EXPECT_EQ(pictures, c.pictures);
    }
}

// Four segments in a row are missing between two good ones. The first try plays number 0 and then
// fails; the second, begun where the first left off, has to pass over the gap and reach the end.
TEST(HlsDemuxer, AGapCostsARetryAndNoMore) {
    const std::string missing = "#EXTINF:2,\nmissing\n", again = "#EXT-X-DISCONTINUITY\n";
    const std::string ts = "#EXTINF:2,\nhls_ts/seg00.ts\n", mp4 = "#EXTINF:2,\nhls_fmp4/seg00.m4s\n";
    const std::string header = "#EXT-X-MAP:URI=\"hls_fmp4/init.mp4\"\n";
    const struct {
        const char* name;
        std::string list;
    } cases[] = {
        {"without headers", ts + missing + missing + missing + missing + ts},
        {"behind a header", header + mp4 + again + missing + missing + missing + missing + mp4},
        {"with a header each",
         header + mp4 + again + missing + again + missing + again + missing + again + missing + again + mp4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        LiveOrigin origin;
        origin.addFile("a.m3u8", "#EXTM3U\n" + c.list + "#EXT-X-ENDLIST\n");
        // This outlives both inputs and carries the place from one try to the next, as a host
        // would that opens the list again.
        int32_t next = 0;
        for (const int32_t result : {+error::kHttpNotFound, +Demuxer::kEnd}) {
            TestInput input;
            input.context.nextSegment = next;
            input.context.onSegment = [&](int32_t nextSegment) { next = nextSegment; };
            ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
            const Content content = readAll(*input.demuxer);
            EXPECT_EQ(content.result, result);
            EXPECT_GE(content.dts[AVSource::kVideo].size(), 49u);
            // After the failure it is 1, the first missing segment, so the gap is tried again and
            // number 0 isn't repeated. After the end it is 6, one beyond the last of the six
            // segments.
            EXPECT_EQ(next, result == Demuxer::kEnd ? 6 : 1);
        }
    }
}

// A segment that breaks off may cost its own pictures but none of those that follow it.
TEST(HlsDemuxer, ACutSegmentCostsOnlyItsRest) {
    TestInput whole;
    ASSERT_EQ(whole.open(TEST_MEDIA_DIR "/hls_fmp4/index.m3u8"), 0);
    const size_t pictures = readAll(*whole.demuxer).dts[AVSource::kVideo].size();
    for (const std::string name : {"hls_fmp4/seg02.m4s", "hls_ts/seg02.ts"}) {
        const std::string segment = test::readFile(TEST_MEDIA_DIR "/" + name);
        // 100 bytes are less than one packet of a transport stream, which has 188; half a segment
        // breaks off among the pictures; and one byte less damages nothing but the very end.
        for (const size_t size : {size_t{100}, segment.size() / 2, segment.size() - 1}) {
            SCOPED_TRACE(name + ' ' + std::to_string(size));
            LiveOrigin origin;
            // The cut segment takes the place of the whole one under the same name, while the list
            // and the other segments stay as they are.
            origin.addFile(name, segment.substr(0, size));
            TestInput input;
            ASSERT_EQ(input.open(origin.url("/file/" + name.substr(0, name.find('/')) + "/index.m3u8")), 0);
            const Content content = readAll(*input.demuxer);
            EXPECT_EQ(content.result, Demuxer::kEnd);
            // At most the 50 pictures of one segment may be missing. The last time, beyond 9.8 s,
            // shows that the segments after the cut one were played too.
            EXPECT_GE(content.dts[AVSource::kVideo].size(), pictures - 50);
            EXPECT_GT(content.dts[AVSource::kVideo].back(), 9800);
        }
    }
}

// The cue in the second segment already counts from the beginning of the show. Adding the 10 s at
// which that segment begins would move it from 13 s to 23 s.
TEST(HlsDemuxer, SubtitlesOfAPlaylistKeepTheirTimes) {
    LiveOrigin origin;
    origin.addFile("0.vtt", "WEBVTT\n\n00:03.000 --> 00:04.000\nOne\n\n");
    origin.addFile("1.vtt", "WEBVTT\n\n00:13.000 --> 00:14.000\nTwo\n\n");
    origin.addFile("a.m3u8", "#EXTM3U\n#EXTINF:10,\n0.vtt\n#EXTINF:10,\n1.vtt\n#EXT-X-ENDLIST\n");
    TestInput input;
    input.context.wantsSubtitles = true;
    ASSERT_EQ(input.open(origin.url("/file/a.m3u8")), 0);
    const PacketPtr packet = makePacket();
    for (const int64_t ptsMs : {3000, 13000}) {
        ASSERT_EQ(input.demuxer->read(packet.get()), Demuxer::kPacket);
        EXPECT_EQ(packet->pts, ptsMs);
        av_packet_unref(packet.get());
    }
    EXPECT_EQ(input.demuxer->read(packet.get()), Demuxer::kEnd);
}

// Lists that contradict themselves or change their nature between requests may be refused or
// played, but must neither crash nor ask the server again and again without a pause.
TEST(HlsDemuxer, APlaylistThatMakesNoSenseNeitherCrashesNorFloods) {
    const std::string head = "#EXTM3U\n", segment = "#EXTINF:0,\nhls_ts/seg00.ts\n", end = "#EXT-X-ENDLIST\n";
    const std::string variant = "#EXT-X-STREAM-INF:BANDWIDTH=1\n", loop = variant + "b.m3u8\n";
    // The largest 64-bit number leaves no room for a next segment's number, and 1e999 is more than
    // a double can hold, yet the one segment has to play. The list that is named as a segment must
    // not be followed as if it were a variant.
    const struct {
        const char* name;
        std::vector<std::string> answers;  // to one request after the other
        bool isPlayed;
    } cases[] = {
        {"encrypted in samples, from the second segment on",
         {head + segment + "#EXT-X-KEY:METHOD=SAMPLE-AES,URI=\"key\"\n" + segment + end},
         false},
        {"segments and variants", {head + segment + loop}, false},
        {"a variant without an address", {head + segment + variant}, true},
        {"segments that turn into variants", {head + segment, head + loop}, true},
        {"segments that turn into nothing", {head + segment, head + "#EXTINF:,\n"}, true},
        {"a segment that is a playlist", {head + "#EXTINF:,\nb.m3u8\n", head + "#EXTINF:,\n"}, false},
        {"numbers that go back", {head + "#EXT-X-MEDIA-SEQUENCE:9\n" + segment, head + segment}, true},
        {"numbers beyond reason",
         {head + "#EXT-X-MEDIA-SEQUENCE:9223372036854775807\n#EXTINF:1e999,\nhls_ts/seg00.ts\n"},
         true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        LiveOrigin origin;
        std::vector<std::string> names;
        for (const std::string& answer : c.answers) {
            names.push_back("answer" + std::to_string(names.size()));
            origin.addFile(names.back(), answer);
        }
        origin.setAnswer("/file/a.m3u8", {.files = names});
        origin.addFile("b.m3u8", head + "#EXTINF:\n");
        TestInput input;
        // Several of these lists have no end tag and would be asked for again without end, so
        // reading is broken off after 1.2 s. That is why the result of readAll isn't checked, only
        // that nearly all of one segment's 50 pictures came.
        input.interrupter.setAfter(std::chrono::milliseconds(1200));
        const int32_t result = input.open(origin.url("/file/a.m3u8"));
        EXPECT_EQ(result == 0, c.isPlayed) << result;
        if (result == 0) {
            EXPECT_GE(readAll(*input.demuxer).dts[AVSource::kVideo].size(), 40u);
        }
        // This counts lists, segments and keys together. Within the 1.2 s, a demuxer that asked
        // again at once after each useless answer would soon exceed it.
        EXPECT_LE(origin.requests().size(), 12u);
    }
}

}  // namespace
}  // namespace com::zq::qxm::player
