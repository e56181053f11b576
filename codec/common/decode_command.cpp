/*
 * Turns the command line into options, reads the whole input into memory and runs the codec's
 * decode callback over it as often as asked. A sink given to the callback counts the pictures, and
 * in the first pass also packs them for the MD5 and the output file. The exit status is 2 for
 * wrong usage, 1 for a failure to read, decode or write, and 0 otherwise.
 */
#include "codec/common/decode_command.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <vector>

#include "runtime/kit/Md5.h"

int run_decode_command(const DECODE_COMMAND& command, int argc, char** argv) {
    const auto usage = [&] {
        fprintf(stderr,
                "usage: %s INPUT [-o OUT.yuv] [--md5] [--threads N] [--wpp N] [--async] [--no-simd] "
                "[--repeat N]\n"
                "Writes the pictures in output order as planar samples, %s.\n",
                command.name, command.format);
        return 2;
    };
    const char *input = nullptr, *output = nullptr;
    bool print_md5 = false;
    int repeat = 1;
    DECODE_WAY options;
    for (int i = 1; i < argc; ++i) {
        const auto is = [&](const char* name) { return strcmp(argv[i], name) == 0; };
        // Checked once here, so that the branches below may take argv[++i] without looking for the
        // end.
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

    std::error_code no_size;  // it is missing, or no regular file
    const uintmax_t size = std::filesystem::file_size(input, no_size);
    // On an error file_size returns the largest value, which must not reach the vector.
    std::vector<uint8_t> stream(no_size ? 0 : size);
    std::ifstream file(input, std::ios::binary);
    // A read that comes up short sets failbit, so the test below catches it.
    file.read(reinterpret_cast<char*>(stream.data()), std::ssize(stream));
    if (no_size || !file) {
        fprintf(stderr, "%s: can't read %s\n", command.name, input);
        return 1;
    }
    std::ofstream out;
    if (output) out.open(output, std::ios::binary);

    com::zq::plinthkit::Md5 md5;
    std::string samples;
    int pictures = 0;
    bool failed = false;
    const auto start = std::chrono::steady_clock::now();
    for (int pass = 0; pass < repeat; ++pass) {
        failed |= !command.decode(stream, options, [&](const auto& pack) {
            ++pictures;
            // Later passes only count, so repeating measures decoding more than packing and
            // writing.
            if (pass > 0 || (!output && !print_md5)) return;
            pack(&samples);
            if (print_md5) md5.update(samples);
            if (output) out.write(samples.data(), std::ssize(samples));
        });
    }
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;

    if (print_md5) printf("%s\n", md5.hexDigest().c_str());
    printf("%d pictures, %.2f pictures per second\n", pictures, pictures / seconds.count());
    // Closing flushes, so a full disk shows up in the state tested next. With no file open, close
    // itself fails, hence the test of output.
    out.close();
    if (output && !out) {
        fprintf(stderr, "%s: can't write %s\n", command.name, output);
        return 1;
    }
    return failed;
}
