// What lies behind the interface's keys. vvrixdec.h says what the fields mean.
#pragma once

#include <cstdint>

#include "codec/vvc/decode/picture.h"
#include "codec/vvc/vvrixdec.h"

enum { VVRIX_WPP_OFF, VVRIX_WPP_IN_INTRA_SLICES, VVRIX_WPP_ALWAYS, VVRIX_WPP_IN_FIRST_INTRA_SLICE };
enum { VVRIX_WAIT_FOR_OLDEST = 1, VVRIX_WAIT_FOR_ALL = 2 };

// The bits of output_method.
enum {
    VVRIX_OUTPUT_METHOD_MASK = 3,   // a vvrix_output_method
    VVRIX_OUTPUT_WHEN_DECODED = 4,  // a picture doesn't wait for the packet that made it due
};

struct vvrixdec_param {
    static constexpr int32_t kUnset = -100;

    int32_t max_pic_width = -1, max_pic_height = -1;
    int32_t max_parallel_frames = 8, max_threads = -1, threads = 1;
    int32_t output_time = 0, output_method = 1, md5_check = 0, wpp_mode = VVRIX_WPP_ALWAYS,
            parallel_frames = 8;
    int32_t thread_reduce = 0, fpp_less_sync = 0, advanced_simd = 0;
    int32_t hardware_buffer = 0, hwb_attach_color_info = 1;
    void *thread_attr_arg = nullptr, *thread_attr_create = nullptr, *thread_attr_destroy = nullptr;
    int32_t thread_priority = kUnset, thread_policy = kUnset;
    int32_t only_first_frame = 0;
};

// Brings the parameters into their ranges.
void vvrix_options_update(vvrixdec_param* param);

struct vvrixdec_packet {
    bool is_empty() const { return !bs || bs_len <= 0; }

    int32_t flag = 0, bs_len = 0;
    const uint8_t* bs = nullptr;
    int32_t drop_frame = 0;
    float drop_rate = 0;
    int64_t pts = 0, opt = 0, simp = 0;
    int32_t wait_frame = 0;
};

struct vvrixdec_frame {
    // The size inside the window, and the colours.
    void describe_format(int coded_width, int coded_height, const vvrix_window& window, const vvrix_vui& vui);
    void describe(const vvrix_picture& picture);

    int64_t sar_width = 0, sar_height = 0;
    int64_t width = 0, height = 0, pts = 0, opt = 0, simp = 0, time = 0;
    int64_t stride[3] = {}, linesize[3] = {};
    uint8_t* data[3] = {};
    int64_t bit_depth = VVRIX_BIT_DEPTH, color_info_present_flag = 0, video_full_range_flag = 0;
    int64_t color_primaries = VVRIX_COLOUR_UNSPECIFIED;
    int64_t color_trc = VVRIX_COLOUR_UNSPECIFIED;
    int64_t color_space = VVRIX_COLOUR_UNSPECIFIED;
    int64_t key_frame = 0, slice_type = 0, pix_fmt = 0, got_frame = 0, poc = 0;
    int64_t finished_frame_num = 0, decodable_frame_num = 0, sr_mode = 0;
    vvrix_picture_ref held;  // from vvrixdec_get_frame until the frame is returned
};
