// Owners of the media library's packets and frames, and what differs between its versions.
#pragma once

#include <memory>

#include "engine/demux/ByteReader.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace com::zq::qxm::player {

// For the library's functions that take the address of the pointer.
template <auto destroy>
struct LibraryDeleter {
    void operator()(auto* object) const { destroy(&object); }
};

using PacketPtr = std::unique_ptr<AVPacket, LibraryDeleter<av_packet_free>>;
using FramePtr = std::unique_ptr<AVFrame, LibraryDeleter<av_frame_free>>;

inline PacketPtr makePacket() { return PacketPtr(av_packet_alloc()); }
inline FramePtr makeFrame() { return FramePtr(av_frame_alloc()); }

// A frame's duration: frame.*kFrameDuration. The member has another name from FFmpeg 6 on.
#if LIBAVUTIL_VERSION_MAJOR >= 58
inline constexpr auto kFrameDuration = &AVFrame::duration;
#else
inline constexpr auto kFrameDuration = &AVFrame::pkt_duration;
#endif

// The matrix by which a player turns the picture; null if the stream has none.
inline const int32_t* displayMatrixOf(const AVStream& stream) {
#if LIBAVFORMAT_VERSION_MAJOR >= 61
    const AVCodecParameters& codec = *stream.codecpar;
    const auto* data =
        av_packet_side_data_get(codec.coded_side_data, codec.nb_coded_side_data, AV_PKT_DATA_DISPLAYMATRIX);
    return data ? reinterpret_cast<const int32_t*>(data->data) : nullptr;
#else
    return reinterpret_cast<const int32_t*>(
        av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, nullptr));
#endif
}

inline Bytes bytesOf(const AVPacket& packet) { return {packet.data, static_cast<size_t>(packet.size)}; }

}  // namespace com::zq::qxm::player
