// The body of hevcdec and vvcdec: decodes an Annex B file, writes planar samples, prints their MD5 and the
// decoder's speed.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

struct DECODE_WAY {
    int frame_threads = 1;
    int wpp_threads = 0;
    bool async = false;  // through the calls that send packets and receive frames
    bool simd = true;
};

// Counts a picture. Where its samples are wanted, it has them packed into a string: Y, Cb and Cr row by row.
using PICTURE_SINK = std::function<void(const std::function<void(std::string* samples)>& pack)>;

struct DECODE_COMMAND {
    const char* name;
    const char* format;  // of the samples, for the usage text
    // Gives the sink every picture in output order. False when something failed.
    bool (*decode)(std::span<const uint8_t> stream, const DECODE_WAY& way, const PICTURE_SINK& sink);
};

int run_decode_command(const DECODE_COMMAND& command, int argc, char** argv);
