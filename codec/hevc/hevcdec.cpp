// Decodes an H.265 Annex B file: writes planar samples, prints their MD5 and the decoder's speed.
#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "codec/hevc/decode_stream.h"
#include "runtime/kit/Md5.h"

namespace {

std::atomic<bool> error_reported = false;

int print_message(void*, int level, const char* format, ...) {
    if (level == HEVRIX_LOG_ERROR) error_reported = true;
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    va_end(arguments);
    return 0;
}

int usage() {
    fputs(
        "usage: hevcdec INPUT [-o OUT.yuv] [--md5] [--threads N] [--wpp N] [--async] [--no-simd] [--repeat "
        "N]\n"
        "Writes the pictures in output order as planar samples, 16 bits each above 8 bits; 4:0:0 as luma "
        "only.\n",
        stderr);
    return 2;
}

}  // namespace

int main(int argc, char** argv) {
    const char *input = nullptr, *output = nullptr;
    bool print_md5 = false;
    int repeat = 1;
    DECODE_OPTIONS options;
    options.log_callback = print_message;
    for (int i = 1; i < argc; ++i) {
        const auto is = [&](const char* name) { return strcmp(argv[i], name) == 0; };
        const bool has_value = is("-o") || is("--threads") || is("--wpp") || is("--repeat");
        if (has_value && i + 1 == argc) return usage();
        if (is("-o"))
            output = argv[++i];
        else if (is("--threads"))
            options.frame_threads = atoi(argv[++i]);
        else if (is("--wpp"))
            options.wpp_threads = atoi(argv[++i]);
        else if (is("--repeat"))
            repeat = atoi(argv[++i]);
        else if (is("--md5"))
            print_md5 = true;
        else if (is("--async"))
            options.async = true;
        else if (is("--no-simd"))
            options.simd = false;
        else if (argv[i][0] == '-' || input)
            return usage();
        else
            input = argv[i];
    }
    if (!input) return usage();

    std::ifstream file(input, std::ios::binary | std::ios::ate);
    std::vector<uint8_t> stream(file ? static_cast<size_t>(file.tellg()) : 0);
    file.seekg(0).read(reinterpret_cast<char*>(stream.data()), std::ssize(stream));
    if (!file) {
        fprintf(stderr, "hevcdec: can't read %s\n", input);
        return 1;
    }
    std::ofstream out;
    if (output) out.open(output, std::ios::binary);

    com::zq::plinthkit::Md5 md5;
    std::string samples;
    int pictures = 0, failures = 0;
    const auto start = std::chrono::steady_clock::now();
    for (int pass = 0; pass < repeat; ++pass) {
        failures |= decode_stream(stream, options, [&](const INTERFACE_QXFRAME& frame) {
            ++pictures;
            if (pass > 0 || (!output && !print_md5)) return;
            pack_planes(frame, &samples);
            if (print_md5) md5.update(samples);
            if (output) out.write(samples.data(), std::ssize(samples));
        });
    }
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;

    if (print_md5) printf("%s\n", md5.hexDigest().c_str());
    printf("%d pictures, %.2f pictures per second\n", pictures, pictures / seconds.count());
    out.close();
    if (output && !out) {
        fprintf(stderr, "hevcdec: can't write %s\n", output);
        return 1;
    }
    return failures || error_reported;
}
