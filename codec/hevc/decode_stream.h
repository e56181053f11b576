// Decodes a whole Annex B stream through the decoder's interface: for the command, the tests and the
// benchmarks.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "codec/hevc/hevrix.h"

struct DECODE_OPTIONS {
    int frame_threads = 1;
    int wpp_threads = 0;
    bool async = false;  // through Hevrix_dec_send_packet and Hevrix_dec_receive_frame
    bool simd = true;
    int log_level = HEVRIX_LOG_ERROR;
    HEVRIX_LOG_CALLBACK log_callback = nullptr;
};

// Calls on_frame for every picture in output order. Returns the number of packets and pictures that failed,
// or -1 when there is no decoder.
int decode_stream(std::span<const uint8_t> stream, const DECODE_OPTIONS& options,
                  const std::function<void(const INTERFACE_QXFRAME&)>& on_frame);

// Replaces samples with the picture's visible ones: Y, Cb and Cr row by row, only Y for 4:0:0.
void pack_planes(const INTERFACE_QXFRAME& frame, std::string* samples);
