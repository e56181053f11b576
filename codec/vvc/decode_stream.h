// Decodes Annex B streams through the decoder's interface: for the command, the tests and the fuzz target.
#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "codec/common/decode_command.h"
#include "codec/vvc/vvrixdec.h"

template <auto kRelease>
struct vvrix_releaser {
    void operator()(auto* record) const { kRelease(record); }
};
using vvrix_handle_ptr = std::unique_ptr<vvrixdec_handle, vvrix_releaser<vvrixdec_destroy>>;
using vvrix_param_ptr = std::unique_ptr<vvrixdec_param, vvrix_releaser<vvrixdec_release_param>>;
using vvrix_packet_ptr = std::unique_ptr<vvrixdec_packet, vvrix_releaser<vvrixdec_release_packet>>;
using vvrix_frame_ptr = std::unique_ptr<vvrixdec_frame, vvrix_releaser<vvrixdec_release_frame>>;

using vvrix_settings = std::initializer_list<std::pair<const char*, int>>;

vvrix_param_ptr vvrix_make_param(vvrix_settings settings);
vvrix_handle_ptr vvrix_make_decoder(vvrix_settings settings, bool simd = true);

std::vector<std::span<const uint8_t>> vvrix_access_units(std::span<const uint8_t> stream);
void vvrix_fill_packet(vvrixdec_packet* packet, std::span<const uint8_t> data, int64_t pts);

// Calls on_frame for every picture in output order. The threads of both kinds add up: one pool does all the
// work, and with one frame thread it has one picture at a time. Returns the number of calls that failed, or
// -1 when there is no decoder.
int vvrix_decode_stream(std::span<const uint8_t> stream, const DECODE_WAY& way,
                        const std::function<void(const vvrixdec_frame*)>& on_frame);

// Replaces samples with the picture's visible ones: Y, Cb and Cr row by row.
void vvrix_pack_planes(const vvrixdec_frame* frame, std::string* samples);
