/*
 * Copies the compressed packets of a sample into a new container without decoding them. The output
 * gets one stream for each input stream, in the same order, so a packet's stream index serves both
 * files. Each packet is cut by its decoding time, then shifted, then rescaled and written.
 */
#include "engine/demux/TestRemux.h"

#include <gtest/gtest.h>

#include "engine/demux/LibraryObjects.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace com::zq::qxm::player {

// Returns void because the ASSERT macros need it; a failed one ends just this call, not the test
// that made it.
void remux(const std::string& sample, const std::string& path, const Remux& remux) {
    constexpr AVRational kMilliseconds = {1, 1000};
    AVFormatContext *in = nullptr, *out = nullptr;
    ASSERT_EQ(avformat_open_input(&in, sample.c_str(), nullptr, nullptr), 0);
    ASSERT_GE(avformat_find_stream_info(in, nullptr), 0);
    ASSERT_GE(avformat_alloc_output_context2(&out, nullptr, remux.format.c_str(), path.c_str()), 0);
    for (unsigned i = 0; i < in->nb_streams; ++i) {
        AVStream* stream = avformat_new_stream(out, nullptr);
        avcodec_parameters_copy(stream->codecpar, in->streams[i]->codecpar);
        // A tag from the sample's container may not suit the new one; with 0 the muxer picks its
        // own.
        stream->codecpar->codec_tag = 0;
    }
    AVDictionary* options = nullptr;
    av_dict_parse_string(&options, remux.options.c_str(), "=", ":", 0);
    if (!(out->oformat->flags & AVFMT_NOFILE)) {
        ASSERT_GE(avio_open(&out->pb, path.c_str(), AVIO_FLAG_WRITE), 0);
    }
    ASSERT_GE(avformat_write_header(out, &options), 0);
    av_dict_free(&options);

    for (const PacketPtr packet = makePacket(); av_read_frame(in, packet.get()) == 0;
         av_packet_unref(packet.get())) {
        const AVStream& stream = *in->streams[packet->stream_index];
        const bool isPicture = stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
        const Remux::Part& part = isPicture ? remux.pictures : remux.sound;
        const int64_t start = av_rescale_q(in->start_time, AV_TIME_BASE_Q, stream.time_base);
        const int64_t timeMs = av_rescale_q(packet->dts - start, stream.time_base, kMilliseconds);
        if (timeMs < part.fromMs || timeMs >= part.toMs) continue;
        // Times count from the sample's start: with a start of 1400 ms and an offset of 5000, a
        // packet at 1440 is cut as 40 and written at 5040.
        const int64_t offset = av_rescale_q(remux.offsetMs, kMilliseconds, stream.time_base) - start;
        packet->pts += offset;
        packet->dts += offset;
        packet->pos = -1;
        // Writing the header may have changed the output's time base, so it is read only here.
        av_packet_rescale_ts(packet.get(), stream.time_base, out->streams[packet->stream_index]->time_base);
        ASSERT_EQ(av_interleaved_write_frame(out, packet.get()), 0);
    }
    EXPECT_GE(av_write_trailer(out), 0);
    if (!(out->oformat->flags & AVFMT_NOFILE)) avio_closep(&out->pb);
    avformat_free_context(out);
    avformat_close_input(&in);
}

}  // namespace com::zq::qxm::player
