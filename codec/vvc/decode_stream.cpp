/*
 * Drives the decoder from a whole stream in memory to a callback for each picture.
 * vvrix_decode_stream cuts the stream into access units, sends each as a packet, asks for one
 * picture after each and at the end flushes and drains the rest. The synchronous and the
 * asynchronous interface share the one loop and differ only in how a packet goes in and a picture
 * comes out. The helpers that make decoders, fill packets and pack samples can also be used alone.
 */
#include "codec/vvc/decode_stream.h"

#include "codec/vvc/api/handle.h"

vvrix_param_ptr vvrix_make_param(vvrix_settings settings) {
    vvrix_param_ptr param(vvrixdec_get_default_param());
    for (const auto& [key, value] : settings) vvrixdec_set_param_integer_info(param.get(), key, value);
    return param;
}

vvrix_handle_ptr vvrix_make_decoder(vvrix_settings settings, bool simd) {
    return vvrix_handle_ptr(vvrix_create_for_cpu(vvrix_make_param(settings).get(),
                                                 simd ? detect_cpu_features() : vvrix_cpu_info{}));
}

std::vector<std::span<const uint8_t>> vvrix_access_units(std::span<const uint8_t> stream) {
    std::vector<std::span<const uint8_t>> units;
    for (;;) {
        int length = 0;
        const int offset =
            vvrix_get_next_access_unit(stream.data(), static_cast<int>(stream.size()), &length);
        if (length == 0) return units;
        units.push_back(stream.subspan(offset, length));
        // Offsets count from the start of what remains, so the unit and all before it are cut off
        // before the next search.
        stream = stream.subspan(offset + length);
    }
}

void vvrix_fill_packet(vvrixdec_packet* packet, std::span<const uint8_t> data, int64_t pts) {
    vvrixdec_set_packet_pointer_info(packet, "bs", data.data());
    vvrixdec_set_packet_integer_info(packet, "bs_len", std::ssize(data));
    vvrixdec_set_packet_integer_info(packet, "pts", pts);
}

int vvrix_decode_stream(std::span<const uint8_t> stream, const DECODE_WAY& way,
                        const std::function<void(const vvrixdec_frame*)>& on_frame) {
    const bool has_frame_threads = way.frame_threads > 1;
    const vvrix_handle_ptr decoder =
        vvrix_make_decoder({{"threads", (has_frame_threads ? way.frame_threads : 0) + way.wpp_threads},
                            {"parallel_frames", has_frame_threads ? 8 : 1}},
                           way.simd);
    const vvrix_packet_ptr packet(vvrixdec_alloc_packet());
    const vvrix_frame_ptr frame(vvrixdec_alloc_frame());
    if (!decoder || !packet || !frame) return -1;

    int failures = 0;
    // One call that may deliver a picture. False when another would bring nothing.
    const auto receive = [&] {
        const int result = way.async ? vvrixdec_get_frame(decoder.get(), frame.get())
                                     : vvrixdec_decode(decoder.get(), packet.get(), frame.get());
        failures += result == VVRIXDEC_ERROR;
        // An error without a picture still returns true, so that one failure does not end the
        // draining while others wait.
        if (!vvrixdec_get_frame_integer_info(frame.get(), "got_frame", 0)) return result == VVRIXDEC_ERROR;
        on_frame(frame.get());
        // The callback has to be done with the samples when it returns, as the frame is given back
        // here.
        vvrixdec_return_frame(decoder.get(), frame.get());
        return true;
    };

    int64_t pts = 0;
    for (const std::span<const uint8_t> unit : vvrix_access_units(stream)) {
        vvrix_fill_packet(packet.get(), unit, pts++);
        if (way.async) failures += vvrixdec_send_packet(decoder.get(), packet.get()) != VVRIXDEC_OK;
        receive();
    }
    vvrixdec_flush(decoder.get(), 0);
    // An empty packet makes the synchronous call deliver what still waits.
    vvrix_fill_packet(packet.get(), {}, 0);
    while (receive()) {
    }
    return failures;
}

void vvrix_pack_planes(const vvrixdec_frame* frame, std::string* samples) {
    samples->clear();
    for (int plane = 0; plane < 3; ++plane) {
        const auto value = [&](const char* key) {
            return vvrixdec_get_frame_integer_info(frame, key, plane);
        };
        const auto* data = static_cast<const char*>(vvrixdec_get_frame_pointer_info(frame, "data", plane));
        // Chroma has half the rows: a height of 118 gives 59. The value called stride is the row's
        // visible width, while linesize is the distance between rows.
        const int64_t rows = value("height") >> (plane > 0), width = value("stride");
        const int64_t linesize = value("linesize");
        for (int64_t y = 0; y < rows; ++y) samples->append(data + y * linesize, width);
    }
}
