// Frames and packets of the media library in the engine's buffers, made by its own codecs.
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "runtime/engine/AVOsWrapper.h"
#include "runtime/engine/FFAVFrameBufferPool.h"
#include "runtime/engine/FFFrameBuffer.h"
#include "runtime/engine/FFPktBuffer.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/imgutils.h>
}

namespace com::zq::qxm::ffmpeg {
namespace {

// The library's free functions take the address of a pointer and null it. Here that is only the
// operator's own copy, which is enough because unique_ptr drops its pointer anyway.
struct Free {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
using Context = std::unique_ptr<AVCodecContext, Free>;
using Frame = std::unique_ptr<AVFrame, Free>;
using Packet = std::unique_ptr<AVPacket, Free>;

// A channel count of 0 makes encode() read format as a pixel format and use the size. Any other
// count makes it a sample format, and width and height stay 0, which is how content() later tells
// sound from pictures.
struct Stream {
    const char* encoder;
    int format;  // AVPixelFormat or AVSampleFormat
    int width, height;
    int channels;  // 0 for video
};

// Some frames of noise that a codec has to work for.
struct Encoded {
    // Stays AV_CODEC_ID_NONE when the encoder isn't there. Callers look at packets instead, which
    // is also empty when the encoder doesn't open.
    AVCodecID codec{};
    std::vector<Packet> packets;
    // Kept after encoding because decode() copies the stream's parameters from it, including the
    // extradata that some decoders can't start without.
    Context context;
};

// Gives the same input on each call, since the noise starts from a fixed seed. A failure returns
// what there is so far, so an empty packet list means that nothing could be encoded.
Encoded encode(const Stream& stream) {
    av_log_set_level(AV_LOG_ERROR);
    Encoded result;
    const AVCodec* encoder = avcodec_find_encoder_by_name(stream.encoder);
    if (!encoder) return result;
    result.codec = encoder->id;
    result.context.reset(avcodec_alloc_context3(encoder));
    AVCodecContext* context = result.context.get();
    // One tick is one picture at 25 per second, so the frame index can serve as pts below.
    context->time_base = {1, 25};
    if (stream.channels == 0) {
        context->width = stream.width;
        context->height = stream.height;
        context->pix_fmt = static_cast<AVPixelFormat>(stream.format);
        context->color_range = AVCOL_RANGE_JPEG;
    } else {
        context->sample_rate = 48000;
        context->sample_fmt = static_cast<AVSampleFormat>(stream.format);
        // Ten channels keep this layout without named speakers. The stereo streams get the
        // library's default layout in the next line.
        context->ch_layout = {AV_CHANNEL_ORDER_UNSPEC, stream.channels, {}, nullptr};
        if (stream.channels <= 2) av_channel_layout_default(&context->ch_layout, stream.channels);
    }
    if (avcodec_open2(context, encoder, nullptr) < 0) return result;
    uint32_t noise = 1;
    for (int i = 0; i <= 5; ++i) {
        Frame frame(i < 5 ? av_frame_alloc() : nullptr);  // the null one drains the encoder
        if (frame) {
            frame->format = stream.format;
            frame->width = stream.width;
            frame->height = stream.height;
            frame->pts = i;
            if (stream.channels > 0) {
                // A frame_size of 0 means that the encoder takes any number of samples, as the PCM
                // ones do, so 1024 is a free choice there.
                frame->nb_samples = context->frame_size ? context->frame_size : 1024;
                frame->sample_rate = context->sample_rate;
                av_channel_layout_copy(&frame->ch_layout, &context->ch_layout);
            }
            // Works out the sizes from the fields set above, so format and dimensions, or sample
            // count and layout, have to be in place before it.
            if (av_frame_get_buffer(frame.get(), 0) < 0) return result;
            // buf has a fixed number of entries and those without a buffer are null, hence the
            // test in the inner loop.
            for (AVBufferRef* buffer : frame->buf) {
                for (size_t b = 0; buffer && b < buffer->size; ++b) {
                    // Unsigned arithmetic wraps, so this is a repeatable generator. It runs on
                    // across planes and frames, which makes the frames differ.
                    noise = noise * 1664525 + 1013904223;
                    // The first step gives 1015568748, whose top byte is 60, and the next byte is
                    // 1. Read as a little-endian 16-bit sample that is 60 + 256 = 316, and no pair
                    // exceeds 255 + 256 = 511, below the 10-bit maximum of 1023. As a float the
                    // leading byte 1 makes a tiny positive number, never NaN or infinity.
                    buffer->data[b] = b % 2 ? 1 : noise >> 24;  // valid as 8 and as 10 bits, and as floats
                }
            }
        }
        avcodec_send_frame(context, frame.get());
        // One frame may yield no packet or several, so this reads until the encoder wants more
        // input or is drained. Each packet is moved into the list, which leaves the pointer null,
        // so every round needs a new one.
        for (Packet packet(av_packet_alloc()); avcodec_receive_packet(context, packet.get()) == 0;
             packet.reset(av_packet_alloc())) {
            result.packets.push_back(std::move(packet));
        }
    }
    return result;
}

// Decodes all packets, into the engine's buffers when a holder is given.
std::vector<Frame> decode(const Encoded& stream, FFGetBufferContext* holder) {
    std::vector<Frame> frames;
    const AVCodec* decoder = avcodec_find_decoder(stream.codec);
    // Freed when the function returns, so the frames handed back have already outlived their
    // decoder, whichever memory they use.
    const Context context(avcodec_alloc_context3(decoder));
    const std::unique_ptr<AVCodecParameters, void (*)(AVCodecParameters*)> parameters(
        avcodec_parameters_alloc(), [](AVCodecParameters* p) { avcodec_parameters_free(&p); });
    // The parameters go through AVCodecParameters because an encoder's context can't serve as a
    // decoder's. This has to happen before the decoder is opened.
    avcodec_parameters_from_context(parameters.get(), stream.context.get());
    avcodec_parameters_to_context(context.get(), parameters.get());
    if (holder) holder->install(context.get(), decoder, true);
    if (avcodec_open2(context.get(), decoder, nullptr) < 0) return frames;
    // Runs once more than there are packets. The last round sends null, which makes the decoder
    // give out the frames it still holds back for reordering or threading.
    for (size_t i = 0; i <= stream.packets.size(); ++i) {
        avcodec_send_packet(context.get(), i < stream.packets.size() ? stream.packets[i].get() : nullptr);
        for (Frame frame(av_frame_alloc()); avcodec_receive_frame(context.get(), frame.get()) == 0;
             frame.reset(av_frame_alloc())) {
            frames.push_back(std::move(frame));
        }
    }
    return frames;
}

// Returns the visible samples without the padding at line ends, so frames with different line
// sizes compare equal. A 322x182 picture in YUV420P gives 322 * 182 + 2 * 161 * 91 = 87906 bytes.
std::string content(const AVFrame& frame) {
    std::string bytes;
    if (frame.width > 0) {
        const auto format = static_cast<AVPixelFormat>(frame.format);
        bytes.resize(av_image_get_buffer_size(format, frame.width, frame.height, 1));
        av_image_copy_to_buffer(reinterpret_cast<uint8_t*>(bytes.data()), bytes.size(), frame.data,
                                frame.linesize, format, frame.width, frame.height, 1);
        return bytes;
    }
    const auto format = static_cast<AVSampleFormat>(frame.format);
    const int channels = frame.ch_layout.nb_channels;
    // Packed sound has all channels in one plane. For 1024 samples of 16 bits, packed stereo
    // appends 1024 * 2 * 2 = 4096 bytes once, and ten planar channels append 2048 bytes ten times.
    const int planes = av_sample_fmt_is_planar(format) ? channels : 1;
    for (int i = 0; i < planes; ++i) {
        // extended_data reaches all planes, whereas data ends after eight and the ten-channel
        // stream has more.
        bytes.append(reinterpret_cast<const char*>(frame.extended_data[i]),
                     frame.nb_samples * av_get_bytes_per_sample(format) * channels / planes);
    }
    return bytes;
}

// Odd sizes such as 161x91 make the chroma planes round up, and ten planar channels exceed the
// frame's eight data pointers. Other tests pick entries 0 and 1 by index, and one expects 322x182
// from entry 1, so new streams belong at the end.
constexpr Stream kStreams[] = {
    {"libx264", AV_PIX_FMT_YUV420P, 322, 182, 0},     {"libx264", AV_PIX_FMT_YUV420P10LE, 322, 182, 0},
    {"libx264", AV_PIX_FMT_YUV422P10LE, 322, 182, 0}, {"libx264", AV_PIX_FMT_YUV444P, 322, 181, 0},
    {"libx264", AV_PIX_FMT_YUV444P10LE, 33, 17, 0},   {"mjpeg", AV_PIX_FMT_YUVJ420P, 161, 91, 0},
    {"mjpeg", AV_PIX_FMT_YUVJ422P, 161, 91, 0},       {"mjpeg", AV_PIX_FMT_YUVJ444P, 161, 91, 0},
    {"ffv1", AV_PIX_FMT_YUV422P, 66, 35, 0},          {"aac", AV_SAMPLE_FMT_FLTP, 0, 0, 2},
    {"pcm_s16le", AV_SAMPLE_FMT_S16, 0, 0, 2},        {"pcm_s16le_planar", AV_SAMPLE_FMT_S16P, 0, 0, 10},
    {"ffv1", AV_PIX_FMT_YUV420P12LE, 66, 36, 0},  // the pool leaves this one to the library
};

// The reference is decoded into the library's own memory, then the same packets are decoded twice
// with one holder. Only the samples are compared, because the line sizes may differ.
TEST(FrameBufferPool, DecodersWriteTheSameFramesIntoIt) {
    for (const Stream& stream : kStreams) {
        SCOPED_TRACE(std::string(stream.encoder) + " " + std::to_string(stream.format));
        const Encoded encoded = encode(stream);
        if (encoded.packets.empty()) {
            ADD_FAILURE() << "the encoder is missing";
            continue;
        }
        auto holder = std::make_unique<FFGetBufferContext>();
        const std::vector<Frame> expected = decode(encoded, nullptr);
        for (int pass = 0; pass < 2; ++pass) {  // the second one in reused buffers
            // Declared inside the loop so that the first pass's frames are gone, and their memory
            // is back in the pool, before the second pass decodes.
            const std::vector<Frame> frames = decode(encoded, holder.get());
            // Fatal, because the loop below indexes both lists with the same number.
            ASSERT_EQ(frames.size(), expected.size());
            // Destroying the holder before the comparison means that content() reads pictures
            // whose pool has lost its owner. The frames themselves have to keep the memory valid.
            if (pass == 1) holder.reset();  // frames outlive their decoder
            for (size_t i = 0; i < frames.size(); ++i) {
                EXPECT_EQ(content(*frames[i]), content(*expected[i])) << "frame " << i;
            }
        }
    }
}

// Provokes one error per case in a decoder with two threads and looks for the message on standard
// output, while standard error has to stay empty.
TEST(CodecLog, ErrorsOnTheLibrarysOwnThreadsStayOffStandardError) {
    const Encoded encoded = encode(kStreams[0]);
    const AVCodec* decoder = avcodec_find_decoder(encoded.codec);
    // Packet 1 sent first refers to a parameter set that the decoder hasn't seen. Packet 0 has the
    // sets, but a limit of one pixel rejects its 322x182 picture.
    const struct {
        size_t packet;  // the parameter sets are in the first
        int64_t maxPixels;
        const char* complaint;
    } cases[] = {{1, INT32_MAX, "non-existing PPS"}, {0, 1, "max pixel count"}};
    for (const auto& c : cases) {
        const Context context(avcodec_alloc_context3(decoder));
        context->thread_count = 2;
        context->max_pixels = c.maxPixels;
        // Comes before avcodec_open2, which sets up the worker threads.
        attachCodecLog(context.get());
        ASSERT_EQ(avcodec_open2(context.get(), decoder, nullptr), 0);

        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        // The result isn't checked, because with threads the call can return before the packet is
        // decoded and the error shows up later.
        avcodec_send_packet(context.get(), encoded.packets[c.packet].get());
        avcodec_flush_buffers(context.get());  // waits for the threads
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
        EXPECT_NE(testing::internal::GetCapturedStdout().find(c.complaint), std::string::npos);
    }
}

// For 16x8 in kYuv420 the luma takes 128 bytes and each chroma plane 8 * 4 = 32, so the planes
// start at 0, 128 and 160 and end at 192. The expected capacity is 200, so it isn't just the sum
// of the planes. With height 1081 the chroma has 541 lines, and 17296 + 2 * 4328 = 25952 is both.
TEST(FrameBufferPool, LaysPlanesOutBackToBack) {
    const struct {
        FFAVFrameBuffer::Type type;
        int width, height;
        size_t capacity, plane1, plane2;
        // Of the luma plane and of a chroma plane, in bytes. The High types have two bytes per
        // sample, so 16 samples make 32.
        int lineSizes[2];
    } cases[] = {
        {FFAVFrameBuffer::kYuv420, 16, 8, 200, 128, 160, {16, 8}},
        {FFAVFrameBuffer::kYuv420High, 16, 8, 400, 256, 320, {32, 16}},
        {FFAVFrameBuffer::kYuv422, 16, 8, 256, 128, 192, {16, 8}},
        {FFAVFrameBuffer::kYuv444High, 16, 8, 768, 256, 512, {32, 32}},
        {FFAVFrameBuffer::kYuv420, 16, 1081, 25952, 17296, 21624, {16, 8}},
    };
    // One object goes through all cases, so offsets and memory have to follow each new layout,
    // whether it is larger or smaller than the last.
    FFVideoFrameBuffer reused(4, 4, FFAVFrameBuffer::kYuv420);
    for (const auto& c : cases) {
        reused.configure(c.width, c.height, c.type);
        EXPECT_EQ(reused.capacity(), c.capacity);
        EXPECT_EQ(reused.plane(1) - reused.plane(0), static_cast<ptrdiff_t>(c.plane1));
        EXPECT_EQ(reused.plane(2) - reused.plane(0), static_cast<ptrdiff_t>(c.plane2));
        EXPECT_EQ(reused.lineSize(0), c.lineSizes[0]);
        EXPECT_EQ(reused.lineSize(2), c.lineSizes[1]);
        // Touches the whole capacity, so a block that didn't grow with the layout would be overrun
        // here.
        memset(reused.plane(0), 1, c.capacity);
    }
}

// The limit is compared with what waits before the return. With limit 1 the first two returns find
// 0 and 1 waiting and succeed, and the third finds 2 and is refused.
TEST(FrameBufferPool, KeepsOneMoreThanItsLimit) {
    FFAVFrameBufferPool pool(false, 1);
    for (const int32_t result : {0, 0, -1}) {
        FFAVFrameBufferPool::Handle buffer = std::make_unique<FFAudioFrameBuffer>(2, 64);
        EXPECT_EQ(pool.returnFrameBuffer(buffer), result);
        // An accepted buffer leaves the handle null. A refused one stays in it and is freed at the
        // end of the round.
        EXPECT_EQ(buffer == nullptr, result == 0);
    }
    // Only sound buffers wait in the pool, so a request for a picture must not end up with one of
    // them.
    EXPECT_NE(pool.createVideoBuffer(16, 16, FFAVFrameBuffer::kYuv420), nullptr);  // of the other kind
}

TEST(FrameBuffer, HandsTheFrameOnWithoutACopy) {
    // Entry 1 of the table, whose size and 10-bit format the values below rely on.
    const std::vector<Frame> frames = decode(encode(kStreams[1]), nullptr);
    ASSERT_FALSE(frames.empty());
    FFVideoBuffer buffer(1);
    auto* shell = static_cast<AVFrame*>(buffer.data());
    av_frame_ref(shell, frames[0].get());
    // Equal addresses show that the buffer refers to the decoder's memory.
    EXPECT_EQ(buffer.getPtrValue(262), frames[0]->data[1]);
    const std::pair<uint32_t, int32_t> values[] = {
        {2, 0}, {14, 322}, {15, 182}, {31, 19}, {67, shell->linesize[0]}, {900, -1}, {300, shell->pict_type}};
    // The default is -7 so that a key without an answer can't pass for one whose expected value is
    // -1.
    for (const auto& [key, value] : values) EXPECT_EQ(buffer.getIntValue(key, -7), value) << key;
    buffer.setInt64Value(64, 40);
    EXPECT_EQ(shell->pts, 40);
    EXPECT_EQ(buffer.getInt64Value(874, 0), -1);
    // Frames change places: the caller gets the old one.
    const Frame taken(static_cast<AVFrame*>(buffer.data()));
    buffer.setData(nullptr, 0);
    EXPECT_EQ(buffer.getIntValue(14, -7), -7);
}

// Two samples of two channels, 1 2 and 3 4, in one plane or two.
TEST(AudioBuffer, ArrangesTheFirstTwoChannels) {
    const struct {
        int32_t operation;
        int16_t expected[4];
        int packedResult;
    } cases[] = {
        {0, {1, 2, 3, 4}, 0}, {1, {1, 0, 3, 0}, 0}, {2, {0, 2, 0, 4}, 0},
        {3, {1, 1, 3, 3}, 0}, {4, {2, 2, 4, 4}, 0}, {5, {1, 2, 3, 4}, -1},
    };
    for (const auto& c : cases) {
        for (const bool planar : {false, true}) {
            for (const bool owned : {false, true}) {
                SCOPED_TRACE(testing::Message() << c.operation << " planar " << planar << " owned " << owned);
                FFAudioBuffer buffer(2);
                auto* frame = static_cast<AVFrame*>(buffer.data());
                // A new frame has no channels, and that is checked before the operation, so even
                // operation 0 fails.
                EXPECT_EQ(buffer.setIntValue(53, c.operation), -1);  // no channels yet
                av_channel_layout_default(&frame->ch_layout, 2);
                frame->format = planar ? AV_SAMPLE_FMT_S16P : AV_SAMPLE_FMT_S16;
                frame->nb_samples = 2;
                // From malloc because an owning buffer gives the block to free(). Four 16-bit
                // samples make 8 bytes.
                auto* samples = static_cast<int16_t*>(malloc(8));
                const int16_t interleaved[] = {1, 2, 3, 4}, planes[] = {1, 3, 2, 4};
                memcpy(samples, planar ? planes : interleaved, 8);
                frame->data[0] = reinterpret_cast<uint8_t*>(samples);
                // The second plane lies in the same block, so there is only one pointer to free,
                // that of the first.
                frame->data[1] = planar ? frame->data[0] + 4 : nullptr;
                // The planar code takes the number of bytes per plane from here: two samples of
                // two bytes.
                frame->linesize[0] = planar ? 4 : 8;
                if (owned) buffer.setIntValue(888, 1);

                EXPECT_EQ(buffer.setIntValue(53, c.operation), planar ? 0 : c.packedResult);
                for (int i = 0; i < 4; ++i) {
                    // Maps the interleaved index to its plane: i = 2 is the second sample of
                    // channel 0, so plane 0, index 1.
                    const uint8_t* plane = frame->data[planar ? i % 2 : 0];
                    const int index = planar ? i / 2 : i;
                    EXPECT_EQ(reinterpret_cast<const int16_t*>(plane)[index], c.expected[i]) << i;
                }
                // Uses the saved pointer, since operation 4 on planar samples may have moved
                // data[0] to the second plane.
                if (!owned) free(samples);
            }
        }
    }
}

// Fills a buffer with a reference to an encoded packet, checks what a clone takes over, and then
// what is left after release().
TEST(PacketBuffer, SharesThePacketAndForgetsItOnRelease) {
    struct Keeper : AVRecycle {
        void recycle(AVBuffer*) override {}
    };
    Encoded encoded = encode(kStreams[0]);
    ASSERT_FALSE(encoded.packets.empty());
    AVPacket* source = encoded.packets[0].get();
    // Attached before av_packet_ref, which copies the side data as it is at that moment. The
    // stream index below is copied then too.
    memcpy(av_packet_new_side_data(source, AV_PKT_DATA_NEW_EXTRADATA, 4), "extr", 4);
    source->stream_index = 1;

    player::FFPktBuffer buffer;
    av_packet_ref(static_cast<AVPacket*>(buffer.getPtrValue(76)), source);
    buffer.setData(buffer.getPtrValue(76), source->size);
    buffer.setIntValue(93, 6);
    buffer.setIntValue(649, 7);
    std::vector<player::FFPktBuffer::Pair> pairs = {{1, 0}};
    buffer.setPtrValue(289, &pairs);

    const std::unique_ptr<AVBuffer> copy(buffer.clone());
    // The same address: the clone shares the payload.
    EXPECT_EQ(copy->data(), source->data);
    EXPECT_EQ(copy->size(), source->size);
    EXPECT_EQ(copy->getInt64Value(64, -1), source->pts);
    EXPECT_EQ(copy->getIntValue(4, -1), 1);
    EXPECT_EQ(copy->getIntValue(30, -1), 2);
    EXPECT_EQ(copy->getIntValue(93, -1), 6);
    EXPECT_EQ(copy->getIntValue(78, -1), 4);
    EXPECT_EQ(memcmp(copy->getPtrValue(77), "extr", 4), 0);
    // The source has one pair, but the clone starts with an empty list.
    EXPECT_TRUE(static_cast<std::vector<player::FFPktBuffer::Pair>*>(copy->getPtrValue(289))->empty());

    const auto keeper = makeStrong<Keeper>();
    buffer.setLink(keeper.get());
    buffer.release();
    EXPECT_EQ(buffer.data(), nullptr);
    EXPECT_EQ(buffer.getPtrValue(77), nullptr);
    // What came from the packet is reset, whereas the value set under 93 survives the release.
    EXPECT_EQ(buffer.getIntValue(30, -1), 0);
    EXPECT_EQ(buffer.getIntValue(93, -1), 6);
}

}  // namespace
}  // namespace com::zq::qxm::ffmpeg
