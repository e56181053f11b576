// Decodes an H.266 Annex B file: writes planar samples, prints their MD5 and the decoder's speed.
#include <cstdarg>
#include <cstdio>

#include "codec/vvc/decode_stream.h"

namespace {

void print_message(void*, int, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    va_end(arguments);
}

bool decode(std::span<const uint8_t> stream, const DECODE_WAY& way, const PICTURE_SINK& sink) {
    const auto on_frame = [&](const vvrixdec_frame* frame) {
        sink([&](std::string* samples) { vvrix_pack_planes(frame, samples); });
    };
    return vvrix_decode_stream(stream, way, on_frame) == 0;
}

}  // namespace

int main(int argc, char** argv) {
    vvrix_set_log_callback(print_message, nullptr, VVRIX_LOG_ERROR);
    return run_decode_command({"vvcdec", "4:2:0 with 8 bits each", decode}, argc, argv);
}
