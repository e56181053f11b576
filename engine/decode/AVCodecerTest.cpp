/*
 * Decodes whole inputs as a player would and compares the picture times, an MD5 of the pictures
 * and the decoder chosen with what is expected. Decoding does the common work: it demuxes, makes a
 * codecer for each format, and collects the frames as their output. The tests differ in what they
 * feed it: samples as they are, FLV tags rewritten in memory and served by a local origin, or a
 * file cut by remuxing. Some pass packets to a Decoding or a codecer themselves, where the order
 * of the calls or the format told is what matters.
 */
#include "engine/decode/AVCodecer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "engine/decode/PictureTimes.h"
#include "engine/demux/FormaterTrack.h"
#include "engine/demux/TestInput.h"
#include "engine/demux/TestRemux.h"
#include "runtime/engine/AVConfig.h"
#include "runtime/engine/QxGlobalConfig.h"
#include "runtime/engine/StreamParameter.h"
#include "runtime/kit/Md5.h"
#include "tests/support/LiveOrigin.h"
#include "tests/support/TemporaryFolder.h"

extern "C" {
#include <libavutil/imgutils.h>
}

namespace com::zq::qxm::player {
namespace {

using namespace std::string_literals;

// Decodes a whole input as the two decoder nodes would.
struct Decoding final : AVCodecer::Output {
    // Does all the work at once. Afterwards result is kEnd if the input was read to its end, and
    // the codecers stay for a look at their kind.
    explicit Decoding(const std::string& url) {
        TestInput input;
        if (result = input.open(url); result != 0) return;
        const PacketPtr packet = makePacket();
        FormaterTrack tracks[] = {FormaterTrack(AVSource::kVideo), FormaterTrack(AVSource::kAudio)};
        // The last part of the loop also runs after the continue, so the packet is released
        // whatever read() has returned.
        for (; result >= 0 && result != Demuxer::kEnd; av_packet_unref(packet.get())) {
            result = input.demuxer->read(packet.get());
            if (result != Demuxer::kPacket) continue;
            tracks[packet->stream_index].measure(packet.get());
            decode(*packet, *input.demuxer->format(packet->stream_index));
        }
        // Decoders hold pictures back to put them in order. Without this the last ones would be
        // missing from the counts and the MD5.
        for (const auto& codecer : codecers)
            if (codecer) codecer->drain(*this);
    }

    void decode(const AVPacket& packet, const TrackFormat& format) {
        const int32_t kind = packet.stream_index;
        std::unique_ptr<AVCodecer>& codecer = codecers[kind];
        // The first packet of a track comes in here too, since its format differs from an empty
        // one. On a later change the old codecer hands out what it holds before it goes, so its
        // pictures stay ahead of the new ones.
        if (std::exchange(formats[kind], format) != format) {
            if (codecer) codecer->drain(*this);
            codecer.reset(kind == AVSource::kVideo ? static_cast<AVCodecer*>(new FFVCodecer(0))
                                                   : new FFACodecer(0));
            // The parameter is gone after this line; FFVCodecer keeps a clone for when it opens
            // another back end.
            ASSERT_TRUE(codecer->openCodec(*std::unique_ptr<AVBuffer>(format.toParameter(kind))));
        }
        videoPackets += kind == AVSource::kVideo;
        EXPECT_TRUE(codecer->decode(packet, *this));
    }

    void onFrame(AVFrame* frame) override {
        // Pictures have no nb_samples. Of the sound just the times are kept, so the MD5 speaks for
        // the pictures alone.
        if (frame->nb_samples > 0) return audioTimes.push_back(frame->pts);
        // The current packet is counted already, so 1 means that the first packet brought its
        // picture at once.
        if (videoTimes.empty()) packetsForFirstPicture = videoPackets;
        videoTimes.push_back(frame->pts);
        const AVRational sample = frame->sample_aspect_ratio;
        const std::string shape = std::to_string(sample.num) + ":" + std::to_string(sample.den);
        if (sampleShapes.empty() || sampleShapes.back() != shape) sampleShapes.push_back(shape);
        const auto format = static_cast<AVPixelFormat>(frame->format);
        // Rows are packed with an alignment of 1. The padding behind them depends on who allocated
        // the buffer and would change the MD5 of equal pictures.
        std::vector<uint8_t> samples(av_image_get_buffer_size(format, frame->width, frame->height, 1));
        av_image_copy_to_buffer(samples.data(), static_cast<int>(samples.size()), frame->data,
                                frame->linesize, format, frame->width, frame->height, 1);
        md5.update(asText(samples));
    }

    int32_t result = 0;
    std::unique_ptr<AVCodecer> codecers[2];
    TrackFormat formats[2];
    int videoPackets = 0, packetsForFirstPicture = 0;
    std::vector<int64_t> videoTimes, audioTimes;
    std::vector<std::string> sampleShapes;  // each change
    plinthkit::Md5 md5;
};

struct Sample {
    std::string name;
    DecoderKind kind;
    // The pictures must match exactly, the sounds to within 2. No sounds also means that the file
    // lies in the folder of test data.
    size_t pictures, sounds;
    const char* md5;
};

// Shared by several containers: the wrapping must not change a single sample of the pictures.
constexpr char kHevcMd5[] = "fbd01ff81d0aa99f5929a824540f40da";
constexpr char kVvcMd5[] = "22aa95b049be65cd89dadfed4389f54d";
// The kind is that of the decoder in use at the end. hevc_444.ts expects the library, although
// H.265 is tried with our own decoder first.
const Sample kSamples[] = {
    {"h264_aac.flv", DecoderKind::kLibraryH264, 250, 432, "6ffd03162f94bbacf06fc498d494b95d"},
    {"h264_aac_fragmented.mp4", DecoderKind::kLibraryH264, 250, 432, "d96edeeb62e4776c3f2bf26a005b2448"},
    {"resolution_change.flv", DecoderKind::kLibraryH264, 275, 477, "b34551f6a347dd708631fac627a72734"},
    {"hls_ts/index.m3u8", DecoderKind::kLibraryH264, 250, 432, "654d8b8d9e61c18a27a25c93c8398007"},
    {"h264_1080p.flv", DecoderKind::kLibraryH264, 10, 0, "bac4f934f4ea48bebbaee8a979a3a9dc"},
    {"hevc_aac_codec_id_12.flv", DecoderKind::kOwnHevc, 250, 432, kHevcMd5},
    {"hevc_aac_extended_header.flv", DecoderKind::kOwnHevc, 250, 432, kHevcMd5},
    {"hevc_aac.ts", DecoderKind::kOwnHevc, 250, 432, kHevcMd5},
    {"hevc_aac_fragmented.mp4", DecoderKind::kOwnHevc, 250, 432, kHevcMd5},
    {"hls_fmp4/index.m3u8", DecoderKind::kOwnHevc, 250, 432, kHevcMd5},
    {"hevc_10_bit.ts", DecoderKind::kOwnHevc, 10, 0, "ff2e15b369ff36a99de6bca3cb140cab"},
    {"hevc_sets_between_slices.flv", DecoderKind::kOwnHevc, 25, 0, "96b804018891fef9958d74bec8768185"},
    {"hevc_444.ts", DecoderKind::kLibraryHevc, 10, 0, "cd165c37e3718014ef30a2eb5409cf16"},
    {"vvc_aac_extended_header.flv", DecoderKind::kOwnVvc, 250, 432, kVvcMd5},
    {"vvc_aac.mp4", DecoderKind::kOwnVvc, 250, 432, kVvcMd5},
    {"vvc_aac.ts", DecoderKind::kOwnVvc, 250, 432, kVvcMd5},
    {"vvc_ts.m3u8", DecoderKind::kOwnVvc, 250, 432, kVvcMd5},
    {"vvc_starts_at_cra.flv", DecoderKind::kOwnVvc, 17, 0, "dacf329e8582604cade08969d7c3d432"},
};

// The parameter is an index into kSamples, from which the name of each test is made as well.
class Samples : public testing::TestWithParam<size_t> {};

TEST_P(Samples, AreDecodedExactlyAndInOrder) {
    const Sample& sample = kSamples[GetParam()];
    test::LiveOrigin origin;
    // A playlist whose single segment is the whole of another sample.
    origin.addFile("vvc_ts.m3u8",
                   "#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:10,\nvvc_aac.ts\n#EXT-X-ENDLIST\n");
    const bool isLocal = sample.sounds == 0;
    const Decoding decoding(isLocal ? TEST_DATA_DIR "/" + sample.name : origin.url("/file/" + sample.name));

    ASSERT_EQ(decoding.result, Demuxer::kEnd);
    EXPECT_EQ(decoding.codecers[AVSource::kVideo]->kind(), sample.kind);
    EXPECT_EQ(decoding.videoTimes.size(), sample.pictures);
    EXPECT_EQ(decoding.md5.hexDigest(), sample.md5);
    EXPECT_NEAR(decoding.audioTimes.size(), sample.sounds,
                2);  // MP4 may ask to skip the encoder's first frames
    // Looks for a time that isn't below the next one, so 40, 40 fails as well as 80, 40.
    for (const auto& times : {decoding.videoTimes, decoding.audioTimes})
        EXPECT_EQ(std::ranges::adjacent_find(times, std::greater_equal()), times.end())
            << testing::PrintToString(times);
    // A decoder that waited to learn the order of the pictures would need more packets, and a
    // viewer would wait with it.
    EXPECT_EQ(decoding.packetsForFirstPicture, 1);
}

INSTANTIATE_TEST_SUITE_P(AVCodecer, Samples, testing::Range<size_t>(0, std::size(kSamples)),
                         [](const auto& info) {
                             std::string name = kSamples[info.param].name;
                             // GoogleTest takes letters, digits and underscores in a name:
                             // hls_ts/index.m3u8 becomes hls_ts_index_m3u8.
                             std::ranges::replace_if(
                                 name, [](char c) { return !isalnum(c); }, '_');
                             return name;
                         });

// What a sender makes of a sample that has no configuration tags.
struct Unconfigured {
    const char* sample;
    int32_t codecId;
    // 5 in the old form of the tags, 8 where the extended header is followed by a composition
    // time.
    size_t headerBytes;    // before a picture in its tag
    size_t prefixBytes;    // 3 or 4: a start code; 0: the length
    bool hasSoundHeaders;  // of ADTS
    const char* md5;
    bool hasOwnTags = false;  // the parameter sets

    // Each key frame brings the parameter sets.
    std::string picture(const test::FlvTag& tag, const NalFraming& record) const {
        // All units are gathered with start codes first, the parameter sets ahead of the key frame
        // that needs them. Then they are split again, and each is written with the prefix that the
        // case asks for.
        std::vector<uint8_t> units;
        if (tag.isKeyFrame() && !hasOwnTags) units = record.parameterSets();
        EXPECT_TRUE(record.appendAnnexB(toBytes(tag.body).subspan(headerBytes), &units));
        std::string body = tag.body.substr(0, headerBytes);
        NalFraming::parse(codecId, {})->forEachUnit(units, [&](Bytes unit) {
            const auto size = static_cast<uint32_t>(unit.size());
            // Four bytes, the highest first: a unit of 300 bytes gets 00 00 01 2C.
            for (const int shift : {24, 16, 8, 0}) body += static_cast<char>(size >> shift);
            // The start code takes the place of the length just written. For a prefix of 3 the
            // first zero is cut off, which leaves 00 00 01.
            if (prefixBytes > 0) body.replace(body.size() - 4, 4, "\0\0\0\1"s.substr(4 - prefixBytes));
            body += asText(unit);
        });
        return body;
    }
    std::string sound(const test::FlvTag& tag) const {
        std::string header = "\xFF\xF1\x50\x80\0\x1F\xFC"s;  // 44.1 kHz, two channels
        // The length counts the header itself, but not the two bytes that FLV puts before the
        // sound: a body of 372 bytes gives 7 + 372 - 2 = 377.
        const size_t size = header.size() + tag.body.size() - 2;
        // The 13 bits of the length are spread over three bytes: the upper 2 here, then 8, then
        // the lowest 3 at the top of the third. 377 gives 0x80, 0x2F and 0x3F.
        header[3] = static_cast<char>(0x80 | size >> 11);
        header[4] = static_cast<char>(size >> 3);
        header[5] = static_cast<char>(size << 5 | 0x1F);
        return tag.body.substr(0, 2) + (hasSoundHeaders ? header : "") + tag.body.substr(2);
    }
    std::string file() const {
        test::FlvFile file = test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/"s + sample)), changed;
        // Read from the configuration tag, which is then left out. It has to come before the first
        // picture, since picture() splits the sample's units by it.
        std::optional<NalFraming> record;
        for (const test::FlvTag& tag : file.tags) {
            if (tag.type == test::FlvTag::kScript || tag.isEndOfSequence()) continue;
            const bool isPicture = tag.type == test::FlvTag::kVideo;
            // Here 5 bytes hold for both forms of the header: the extended one has a composition
            // time before pictures, but none before a configuration.
            if (isPicture && tag.isConfiguration())
                record = NalFraming::parse(codecId, toBytes(tag.body).subspan(5));
            if (tag.isConfiguration()) continue;
            // The sets go ahead in a tag of their own, with the header and the time of the key
            // frame. picture() then leaves them out, so they come once.
            if (tag.isKeyFrame() && hasOwnTags) {
                const std::string head = tag.body.substr(0, headerBytes);
                changed.tags.push_back(
                    {tag.type, tag.timeMs, head + std::string(asText(record->parameterSets()))});
            }
            changed.tags.push_back({tag.type, tag.timeMs, isPicture ? picture(tag, *record) : sound(tag)});
        }
        return changed.bytes();
    }
};

// The pictures must come out as from the untouched samples, so the sums are the same as in
// kSamples. The cases vary how units are separated, whether the sound has headers, and where the
// parameter sets stand.
TEST(AVCodecer, DecodesTracksWithoutAConfiguration) {
    constexpr char kAvcMd5[] = "6ffd03162f94bbacf06fc498d494b95d";
    const Unconfigured cases[] = {
        {"h264_aac.flv", CodecId::kH264, 5, 4, true, kAvcMd5},
        {"h264_aac.flv", CodecId::kH264, 5, 3, false, kAvcMd5},
        {"h264_aac.flv", CodecId::kH264, 5, 0, false, kAvcMd5},
        {"h264_aac.flv", CodecId::kH264, 5, 4, false, kAvcMd5, true},
        {"hevc_aac_codec_id_12.flv", CodecId::kHevc, 5, 0, true, kHevcMd5},
        {"hevc_aac_codec_id_12.flv", CodecId::kHevc, 5, 4, true, kHevcMd5},
        {"vvc_aac_extended_header.flv", CodecId::kVvc, 8, 4, true, kVvcMd5},
    };
    test::LiveOrigin origin;
    for (const Unconfigured& c : cases) {
        SCOPED_TRACE(c.sample + std::to_string(c.prefixBytes) + (c.hasSoundHeaders ? " ADTS" : ""));
        origin.addFile("a.flv", c.file());
        const Decoding decoding(origin.url("/file/a.flv"));
        EXPECT_EQ(decoding.result, Demuxer::kEnd);
        EXPECT_EQ(decoding.md5.hexDigest(), c.md5);
        EXPECT_NEAR(decoding.audioTimes.size(), 432, 2);  // those before the first key frame are left out
    }
}

// A picture of 4:3 samples would otherwise be drawn too narrow. The second ratio is none of the listed ones.
TEST(AVCodecer, TellsTheShapeOfSamplesAlsoWhenItChanges) {
    // onFrame() notes a shape where it differs from the last one, so two entries mean a single
    // change, with no picture in between that falls back.
    for (const char* name : {"hevc_anamorphic.ts", "vvc_anamorphic.flv"}) {
        const Decoding decoding(TEST_DATA_DIR "/"s + name);
        EXPECT_THAT(decoding.sampleShapes, testing::ElementsAre("4:3", "7:5")) << name;
    }
}

TEST(FFVCodecer, ShowsNoPictureFromBeforeTheCutOfAFile) {
    test::TemporaryFolder folder;
    const std::string path = folder.path() / "cut.mp4";
    for (const char* sample : {"h264_aac.flv", "hevc_aac.ts"}) {
        SCOPED_TRACE(sample);
        // Cut in the middle of a group of pictures, without encoding it anew.
        remux(TEST_MEDIA_DIR "/"s + sample, path, {"mp4", "", -5000, {3800}, {5000}});
        const Decoding decoding(path);
        ASSERT_FALSE(decoding.videoTimes.empty());
        // What the file holds from before the cut is there for later pictures to refer to. If it
        // were shown, the times would begin well before 0.
        EXPECT_NEAR(decoding.videoTimes.front(), 0, 200);
    }
}

TEST(AVCodecer, DecodesWithAsManyThreadsAsTheHostWants) {
    // Plays the decoder node, whom a codecer asks for its options: it hands out the configuration,
    // and -1 for any other key.
    struct Owner final : AVValue {
        int getRefValue(uint32_t key, RefDyn* out) override {
            if (keyId(key) != key::kConfig) return -1;
            out->assign(config.get());
            return 0;
        }
        plinthkit::RefPtr<AVConfig> config = plinthkit::makeRef<AVConfig>();
    };
    std::thread([] {}).join();  // with the first, the thread sanitizer starts one of its own
    // Those that an earlier test has joined may still be listed, so the new ones inherit a name.
    const auto countThreads = [](const std::string& name) {
        int count = 0;
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            std::ifstream file(thread.path() / "comm");
            std::string line;
            count += std::getline(file, line) && line == name;
        }
        return count;
    };
    TestInput input;
    ASSERT_EQ(input.open(TEST_DATA_DIR "/vvc_anamorphic.flv"), 0);
    // Reads on until the demuxer knows the format. None of these packets is decoded, since opening
    // the codec is enough to start the threads.
    const PacketPtr packet = makePacket();
    while (!input.demuxer->format(AVSource::kVideo)) ASSERT_GE(input.demuxer->read(packet.get()), 0);
    const std::unique_ptr<AVBuffer> parameter(
        input.demuxer->format(AVSource::kVideo)->toParameter(AVSource::kVideo));

    for (const int threads : {2, 5}) {
        Owner owner;
        owner.config->setIntValue(option::kVvcThreadNum, threads);
        FFVCodecer codecer(0);
        codecer.setNotifyer(&owner);
        // Another name in each round, so that threads left from the round before aren't counted
        // again.
        const std::string name = "opens " + std::to_string(threads);
        // Must come before the codec is opened: on Linux a thread takes the name of the one that
        // starts it.
        pthread_setname_np(pthread_self(), name.c_str());
        ASSERT_TRUE(codecer.openCodec(*parameter));
        // The test's own thread bears the name too: with 5 threads to decode, 6 are found.
        EXPECT_EQ(countThreads(name), 1 + threads);
    }
}

// Bits as they stand in the standard's tables, with a stop bit.
std::string bytesOf(std::string bits) {
    std::erase(bits, ' ');
    // The stop bit, then zeros up to a full byte: "1 1 011" becomes 11011100, or 0xDC. Bits that
    // fill their last byte together with the stop bit get no further one.
    bits += '1';
    bits.resize((bits.size() + 7) / 8 * 8, '0');
    std::string bytes;
    for (size_t i = 0; i < bits.size(); i += 8)
        bytes += static_cast<char>(std::stoi(bits.substr(i, 8), nullptr, 2));
    return bytes;
}

// The headers are well formed and announce a huge picture, but its data is filler. A decoder that
// allocated generously on the word of the headers would go over the limit.
TEST(FFVCodecer, APictureThatIsTooLargeTakesLittleMemory) {
    // Nine zeros announce the ten bits 1111101000, which are 1000, and the code stands for one
    // less. The size is told less one as well, so this means 1000 blocks of 16 samples, 16000 in
    // each direction. A 4:2:0 picture of that size takes 384 million bytes, and three would exceed
    // the limit below.
    const std::string startCode = "\0\0\0\1"s, thousandBlocks = " 0000000001111101000";
    const std::string picture = startCode + "\x67\x42\xC0\x3E" +
                                bytesOf("1 1 011 010 0" + thousandBlocks + thousandBlocks + " 1 1 0 0") +
                                startCode + "\x68" + bytesOf("1 1 0 0 1 1 1 0 00 1 1 1 0 0 0") + startCode +
                                "\x65" + bytesOf("1 0001000 1 0000 1 0 0 1") + std::string(100, 'x');
    const PacketPtr packet = makePacket();
    ASSERT_EQ(av_new_packet(packet.get(), static_cast<int>(picture.size())), 0);
    std::ranges::copy(picture, packet->data);
    // Without the flag the codecer might pass the packet over while it waits for a place to begin,
    // and the decoder wouldn't see it.
    packet->flags = AV_PKT_FLAG_KEY;

    TrackFormat format;
    format.codecId = CodecId::kH264;
    FFVCodecer codecer(0);
    ASSERT_TRUE(codecer.openCodec(*std::unique_ptr<AVBuffer>(format.toParameter(AVSource::kVideo))));
    // Collects the pictures that the codecer above hands out; its own codecers aren't used.
    Decoding output("");
    // The results are ignored, since a damaged packet may well be refused. Repeating it shows
    // whether the memory grows with each try.
    for (int i = 0; i < 20; ++i) codecer.decode(*packet, output);
    EXPECT_THAT(output.videoTimes, testing::IsEmpty());
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    // This is the peak of the whole process, so what earlier tests in the same run have used
    // counts too.
    EXPECT_LT(usage.ru_maxrss, 800'000) << "kilobytes";
}

// Order counts wrap, so the pictures from before would mix with those after it.
TEST(FFVCodecer, KeepsTheOrderWhenPicturesHavePaused) {
    for (const char* name : {"h264_aac.flv", "hevc_aac_extended_header.flv", "vvc_aac_extended_header.flv"}) {
        SCOPED_TRACE(name);
        test::FlvFile file = test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/"s + name));
        // Drops the pictures after the first second up to the first key frame beyond 7 s; the
        // sound stays. The gap is over 6 s, well above the one second at which the codecer notes a
        // pause. From that key frame on isOver stays true and nothing more is dropped.
        std::erase_if(file.tags, [isOver = false](const test::FlvTag& tag) mutable {
            isOver |= tag.timeMs > 7000 && tag.isKeyFrame();
            return tag.type == test::FlvTag::kVideo && tag.timeMs > 1000 && !isOver;
        });
        test::LiveOrigin origin;
        origin.addFile(name, file.bytes());
        const Decoding decoding(origin.url("/file/"s + name));
        // The first second holds about 25 pictures, so this proves that decoding went on after the
        // gap.
        EXPECT_GT(decoding.videoTimes.size(), 60u);
        EXPECT_TRUE(std::ranges::is_sorted(decoding.videoTimes))
            << testing::PrintToString(decoding.videoTimes);
    }
}

// Two of the decoders take turns, although nothing but the key frames tells that they should.
TEST(FFVCodecer, FollowsAChangeOfTheFormatWithinTheStream) {
    // The first is told the format of each file and gets a new codecer for it. The second hears of
    // the first format alone and has to notice the changes in the key frames. Both must give the
    // same pictures.
    Decoding announced(""), unannounced("");
    TrackFormat firstFormat;
    int64_t laterMs = 0;
    for (const char* name : {"hevc_10_bit.ts", "hevc_444.ts", "hevc_anamorphic.ts"}) {
        TestInput input;
        ASSERT_EQ(input.open(TEST_DATA_DIR "/"s + name), 0);
        // Forgets the format, so that the next file gets a new codecer even if its format should
        // be equal.
        announced.formats[AVSource::kVideo] = {};
        const PacketPtr packet = makePacket();
        while (input.demuxer->read(packet.get()) == Demuxer::kPacket) {
            const TrackFormat& format = *input.demuxer->format(AVSource::kVideo);
            // True for the first packet, when the format is still empty. The later files are H.265
            // as well, so their formats don't replace it.
            if (firstFormat.codecId != format.codecId) firstFormat = format;
            // The files begin at 0, 1000 and 2000 ms, one after the other as in a single stream.
            // Otherwise the times would fall back with each file.
            packet->pts += laterMs;
            packet->dts += laterMs;
            announced.decode(*packet, format);
            unannounced.decode(*packet, firstFormat);
            av_packet_unref(packet.get());
        }
        laterMs += 1000;
    }
    // The packets were passed in by hand, so nobody else drains the decoders.
    for (Decoding* decoding : {&announced, &unannounced})
        decoding->codecers[AVSource::kVideo]->drain(*decoding);
    // The first two files have 10 pictures each, so some of the third must be among them.
    EXPECT_GT(announced.videoTimes.size(), 20u);
    EXPECT_EQ(unannounced.videoTimes, announced.videoTimes);
    EXPECT_EQ(unannounced.md5.hexDigest(), announced.md5.hexDigest());
    // The second file needs the library. Our own decoder at the end shows that the choice was made
    // anew and the library not kept for good.
    EXPECT_EQ(unannounced.codecers[AVSource::kVideo]->kind(), DecoderKind::kOwnHevc);
}

TEST(AVCodecer, DecodesTheSameIntoTheEnginesOwnBuffers) {
    test::LiveOrigin origin;
    for (const std::string& url : {origin.url("/file/resolution_change.flv"),
                                   TEST_DATA_DIR "/h264_1080p.flv"s, TEST_DATA_DIR "/hevc_444.ts"s}) {
        SCOPED_TRACE(url);
        const Decoding expected(url);
        // The setting belongs to the whole process, so it is on for just one decoding and off
        // again before the comparison, whose outcome then can't leave it on for other tests.
        QxGlobalConfig::instance().setIntValue(QxGlobalConfig::kEnableMemoryPool, 1);
        const Decoding pooled(url);
        QxGlobalConfig::instance().setIntValue(QxGlobalConfig::kEnableMemoryPool, 0);

        EXPECT_EQ(pooled.md5.hexDigest(), expected.md5.hexDigest());
        EXPECT_EQ(pooled.audioTimes, expected.audioTimes);
    }
}

TEST(AVCodecer, FindsKeyFramesThatTheMuxerHasNotMarked) {
    test::LiveOrigin origin;
    for (const char* name : {"h264_aac.flv", "hevc_aac_codec_id_12.flv", "vvc_aac_extended_header.flv",
                             "hevc_aac_fragmented.mp4"}) {
        SCOPED_TRACE(name);
        std::string bytes = test::readFile(TEST_MEDIA_DIR "/"s + name);
        if (name == "hevc_aac_fragmented.mp4"s) {
            // Starts at the type of the box, behind its size. The flags 0x0A05 say that a data
            // offset and flags for the first sample follow.
            const std::string run = "trun\0\0\x0A\5"s;  // with flags for its first sample
            // Four fields of 4 bytes come first: the type, version and flags, the sample count and
            // the data offset. At 16 stand the flags of the first sample, which now say that it is
            // no sync sample and depends on others.
            for (size_t at = bytes.find(run); at != std::string::npos; at = bytes.find(run, at + 1))
                bytes.replace(at + 16, 4, "\1\1\0\0"s);
        } else {
            test::FlvFile file = test::FlvFile::parse(bytes);
            // The kind of frame stands in the upper half of the first byte: 0x17, a key frame,
            // becomes 0x27, an ordinary one. The bit of the extended header isn't touched, so 0x90
            // becomes 0xA0.
            for (test::FlvTag& tag : file.tags)
                if (tag.isKeyFrame()) tag.body[0] ^= 0x30;
            bytes = file.bytes();
        }
        origin.addFile("unmarked", bytes);
        const Decoding decoding(origin.url("/file/unmarked"));
        EXPECT_EQ(decoding.videoTimes.size(), 250u);
        // The mark is gone but the key frame isn't, so decoding must begin there and not after the
        // long wait for a stream without any.
        EXPECT_EQ(decoding.packetsForFirstPicture, 1);
    }
}

// Its encoder refreshes the picture piece by piece, and may mark where it begins to.
TEST(FFVCodecer, BeginsAlsoWhereNoKeyFrameComes) {
    test::LiveOrigin origin;
    // Outlives the loop on purpose: the part with the mark goes on with the H.265 sample as the
    // last round has left it, without key frames and slowed down.
    test::FlvFile file;
    for (const char* name : {"/h264_aac.flv", "/hevc_aac_codec_id_12.flv"}) {
        SCOPED_TRACE(name);
        file = test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR + std::string(name)));
        std::erase_if(file.tags, [](const test::FlvTag& tag) { return tag.isKeyFrame(); });
        // Pictures are 160 ms apart now instead of 40. The sample thus lasts long enough for the
        // codecer to give up waiting for a key frame.
        for (test::FlvTag& tag : file.tags) tag.timeMs *= 4;
        origin.addFile("unmarked.flv", file.bytes());
        const Decoding unmarked(origin.url("/file/unmarked.flv"));
        ASSERT_FALSE(unmarked.videoTimes.empty());
        // Not before the wait is over, but soon after it.
        EXPECT_GT(unmarked.videoTimes.front(), 11'000);
        EXPECT_LT(unmarked.videoTimes.front(), 15'000);
    }

    // A message of 7 bytes behind its length. The code 0000 10100 in it means 20 - 1 = 19, which
    // as a signed code is +10: the picture is whole after ten more.
    const std::string refreshOf10 = "\0\0\0\7\x4E\1\6\2\x0A\x50\x80"s;  // in H.265
    // The mark goes behind the 5 bytes of the tag's header, ahead of the first unit, to the
    // picture that was at 800 ms before the times were stretched.
    for (test::FlvTag& tag : file.tags)
        if (tag.type == test::FlvTag::kVideo && tag.timeMs == 3200) tag.body.insert(5, refreshOf10);
    origin.addFile("marked.flv", file.bytes());
    const Decoding marked(origin.url("/file/marked.flv"));
    ASSERT_FALSE(marked.videoTimes.empty());
    // The ten pictures of the refresh are hidden, 160 ms each, so the first one shown is due at
    // about 4800 ms. The order of decoding may shift that a little.
    EXPECT_NEAR(marked.videoTimes.front(), 3200 + 10 * 160, 1000) << marked.packetsForFirstPicture;
}

TEST(AVCodecer, FindsTheTimesOfPicturesWhoseMuxerTellsThoseOfDecoding) {
    test::LiveOrigin origin;
    for (const char* path :
         {TEST_MEDIA_DIR "/h264_aac.flv", TEST_MEDIA_DIR "/hevc_aac_codec_id_12.flv",
          TEST_DATA_DIR "/hevc_sets_between_slices.flv", TEST_DATA_DIR "/vvc_starts_at_cra.flv"}) {
        SCOPED_TRACE(path);
        test::FlvFile file = test::FlvFile::parse(test::readFile(path));
        // Served before the tags are changed, for the times as the muxer tells them.
        origin.addFile("told.flv", file.bytes());
        for (test::FlvTag& tag : file.tags) {
            // A configuration has no composition time; in the extended form its own bytes would be
            // overwritten.
            if (tag.type != test::FlvTag::kVideo || tag.isConfiguration()) continue;
            // Three bytes tell how much later than its decoding a picture is shown. They follow
            // the first two bytes, or the first five with an extended header. At zero both times
            // are equal, and the codecer has to find the order itself.
            tag.body.replace(tag.body[0] & 0x80 ? 5 : 2, 3, "\0\0\0"s);
        }
        origin.addFile("untold.flv", file.bytes());
        const std::vector<int64_t> told = Decoding(origin.url("/file/told.flv")).videoTimes,
                                   untold = Decoding(origin.url("/file/untold.flv")).videoTimes;
        // The loop below uses one index for both lists.
        ASSERT_EQ(untold.size(), told.size());
        // Only what follows the first picture shows how long they wait.
        for (size_t i = 1; i < told.size(); ++i) ASSERT_NEAR(untold[i], told[i], 40) << i;
    }
}

TEST(PictureTimes, LostPicturesShiftTheTimesOnlyUpToTheNextKeyFrame) {
    PictureTimes times;
    // Packets 40 ms apart with equal times for decoding and showing; those at 0 and 160 are key
    // frames.
    for (const int64_t ms : {0, 40, 80, 120, 160, 200}) times.addPacket(ms, ms, ms % 160 == 0);
    std::vector<int64_t> given;
    // The pictures come in the order of showing, and that of packet 120 is lost. After the first,
    // each gets the time of its place plus 40 ms: 40 + 40, then 80 + 40. The lost one would have
    // had 160. The key frame still gets 160 + 40 = 200 and not the time left over, so the loss
    // doesn't make the later pictures early.
    for (const int64_t packetMs : {0, 80, 40, 160, 200}) given.push_back(times.take(packetMs));
    EXPECT_THAT(given, testing::ElementsAre(0, 80, 120, 200, 240));
}

}  // namespace
}  // namespace com::zq::qxm::player
