/*
 * Splits a byte stream into access units, feeds them in order to a decoder created for the call,
 * and passes the pictures that come out to a callback. One lambda covers both interfaces: a
 * synchronous call takes a packet and may give a picture, while the asynchronous side sends first
 * and then receives until nothing is ready. Once the input is used up, a flush and empty packets
 * bring out the pictures that still wait. Packing copies visible rows only, leaving out the bytes
 * between them.
 */
#include "codec/hevc/decode_stream.h"

#include <memory>

#include "codec/hevc/dsp/dsp.h"

int decode_stream(std::span<const uint8_t> stream, const DECODE_OPTIONS& options,
                  const std::function<void(const INTERFACE_QXFRAME&)>& on_frame) {
    INTERFACE_HEVRIX_PARAM param;
    Hevrix_dec_param_set_frame_threads(&param, options.frame_threads);
    Hevrix_dec_config_wpp(&param, options.wpp_threads > 0, options.wpp_threads);
    param.log_level = options.log_level;
    const std::unique_ptr<DEC_CONTEXT, void (*)(DEC_CONTEXT*)> owner(Hevrix_dec_create(&param),
                                                                     Hevrix_dec_destroy);
    DEC_CONTEXT* const decoder = owner.get();
    if (!decoder) return -1;
    Hevrix_dec_set_log_callback(decoder, options.log_callback);
    // Must follow Hevrix_dec_create, which runs the CPU detection. The switches are global, so
    // other decoders in the process see them too.
    if (!options.simd) hevrix_cpu_sse42 = hevrix_cpu_avx2 = 0;

    int failures = 0;
    INTERFACE_QXFRAME frame = {};
    // One step of the synchronous interface, or all that the asynchronous one has ready. False at the end.
    const auto receive = [&](const INTERFACE_HEVRIX_QXPACKET& packet) {
        if (!options.async) {
            failures += Hevrix_dec_decode(decoder, &packet, &frame) != HEVRIX_OK;
            if (frame.got_frame) on_frame(frame);
            return frame.got_frame != 0;
        }
        for (;;) {
            const int result = Hevrix_dec_receive_frame(decoder, &frame);
            failures += result == HEVRIX_FAILED;
            if (result != HEVRIX_OK) return false;
            on_frame(frame);
            Hevrix_dec_return_frame(decoder, &frame);
        }
    };

    const uint8_t* data = stream.data();
    int left = static_cast<int>(stream.size());
    INTERFACE_HEVRIX_QXPACKET packet = {};
    for (int64_t pts = 0; left > 0; ++pts) {
        int length = 0;
        const int offset = Hevrix_get_next_access_unit(data, left, &length);
        if (length == 0) break;
        Hevrix_dec_packet_fill(&packet, data + offset, length, 0, 0, pts, 0);
        if (options.async) failures += Hevrix_dec_send_packet(decoder, &packet) != HEVRIX_OK;
        receive(packet);
        // The offset counts the bytes in front of the unit: 21 bytes with offset 1 and length 20
        // leave 0.
        data += offset + length;
        left -= offset + length;
    }
    Hevrix_dec_flush(decoder, 0);
    packet = {};
    while (receive(packet)) {
    }
    return failures;
}

void pack_planes(const INTERFACE_QXFRAME& frame, std::string* samples) {
    samples->clear();
    for (int plane = 0; plane < (frame.chroma_format_idc ? 3 : 1); ++plane) {
        // Rounded up for 4:2:0: 105 rows of luma go with 53 of chroma.
        const int rows = plane ? (frame.height + 1) / 2 : frame.height;
        const int bytes = Hevrix_dec_frame_get_row_bytes(&frame, plane);
        for (int y = 0; y < rows; ++y) {
            const uint8_t* row = frame.plane[plane] + int64_t{y} * frame.linesize[plane];
            samples->append(reinterpret_cast<const char*>(row), bytes);
        }
    }
}
