// Decodes an H.265 Annex B file: writes planar samples, prints their MD5 and the decoder's speed.
#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "codec/common/decode_command.h"
#include "codec/hevc/decode_stream.h"

namespace {

// Atomic because frame threads log too. It is never cleared, so one error fails every later
// decode() of the process as well.
std::atomic<bool> error_reported = false;

int print_message(void*, int level, const char* format, ...) {
    if (level == HEVRIX_LOG_ERROR) error_reported = true;
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    va_end(arguments);
    return 0;
}

// Succeeds only if decode_stream counts no failure and no error was logged; a logged error fails
// the run even when the count is 0. The sink gets a function that packs the planes, not the
// samples themselves.
bool decode(std::span<const uint8_t> stream, const DECODE_WAY& way, const PICTURE_SINK& sink) {
    const DECODE_OPTIONS options = {way.frame_threads, way.wpp_threads,  way.async,
                                    way.simd,          HEVRIX_LOG_ERROR, print_message};
    const int failures = decode_stream(stream, options, [&](const INTERFACE_QXFRAME& frame) {
        sink([&](std::string* samples) { pack_planes(frame, samples); });
    });
    return failures == 0 && !error_reported;
}

}  // namespace

int main(int argc, char** argv) {
    return run_decode_command({"hevcdec", "16 bits each above 8 bits; 4:0:0 as luma only", decode}, argc,
                              argv);
}
