// The HEVC decoder as its callers see it: 8 and 10 bit, 4:2:0 and 4:0:0 streams in Annex B form.
//
//     INTERFACE_HEVRIX_PARAM* param = Hevrix_dec_alloc_param();
//     Hevrix_dec_param_set_frame_threads(param, 8);
//     DEC_CONTEXT* decoder = Hevrix_dec_create(param);
//     for each access unit (Hevrix_get_next_access_unit finds them):
//         Hevrix_dec_packet_fill(packet, data, size, 0, 0, pts, 0);
//         if (Hevrix_dec_decode(decoder, packet, frame) == 0 && frame->got_frame) show(frame);
//     then the same with an empty packet until no frame comes any more.
//
// A decoder is fed from one thread at a time. Null arguments make an operation do nothing, or fail where it
// returns a code, unless it says otherwise.
#pragma once

#include <cstdint>

#include "codec/hevc/decode_flags.h"
#include "codec/hevc/log.h"
#include "codec/hevc/statistics.h"

struct DEC_CONTEXT;
struct DPB_PICTURE;

enum {
    HEVRIX_OK = 0,
    HEVRIX_FAILED = 1,
    HEVRIX_TRY_LATER = 2,
    HEVRIX_END_OF_STREAM = 3,
};

struct INTERFACE_HEVRIX_PARAM {
    int32_t reserved = 0;
    int32_t output_method = 0;  // 1: output a picture early where it directly follows the one before
    int32_t error_resync = 0;   // 1: after a failure, drop packets until decoding can begin anew
    int32_t log_level = HEVRIX_LOG_ALL;
    int32_t wpp_enable = 0;  // decode the CTU rows of wavefront pictures in parallel
    int32_t reserved2 = 0;
    int32_t wpp_threads = 4;     // per picture
    int32_t frame_parallel = 1;  // decode several pictures at once
    int32_t frame_threads = 8;
    int32_t target_layer_id = 0;   // nuh_layer_id of the pictures to decode
    int32_t frame_statistics = 0;  // gather statistics in place of reconstructing; without wavefront threads
};

struct INTERFACE_HEVRIX_QXPACKET {
    int32_t size;             // 0 drains: pictures come out without new data
    const uint8_t* data;      // one access unit
    int32_t drop_frame;       // above 0: skip the access unit if no other needs it
    float drop_rate;          // the share of such access units to skip in the long run
    int64_t pts, timestamp2;  // come back with the picture
    int64_t timestamp3;       // HEVRIX_SKIP_... for a picture that no other refers to
};
using WRAPPER_QXPACKET = INTERFACE_HEVRIX_QXPACKET;

// The planes belong to the decoder. They stay valid until the frame is returned (Hevrix_dec_receive_frame) or
// until the next call into the decoder (Hevrix_dec_decode).
struct INTERFACE_QXFRAME {
    int32_t width, height;  // after the conformance window
    int64_t pts, timestamp2;
    int32_t packet_size;
    int32_t plane_width[3];  // samples
    int32_t linesize[3];     // bytes
    uint8_t* plane[3];       // the first visible sample; 16 bits per sample above 8 bits
    uint8_t bit_depth;
    int32_t colour_primaries, transfer_characteristics, matrix_coeffs;  // 0 when the stream doesn't tell
    uint8_t video_signal_type_present_flag, video_full_range_flag;
    int32_t chroma_format_idc;  // 0 (4:0:0, with the neutral chroma planes of 4:2:0) or 1 (4:2:0)
    int32_t layer_id;
    int32_t got_frame;
    DPB_PICTURE* handle;  // identifies the picture when the frame is returned
    uint8_t slice_type;   // of the first slice: 0 B, 1 P, 2 I
    int32_t poc;
    PICTURE_STATISTICS* statistics;  // with frame_statistics, else null
    int32_t sar_width, sar_height;   // of a sample; 0 when the stream doesn't tell
};

constexpr int HEVRIX_VERSION_SIZE = 22;
void Hevrix_dec_get_version(char* text);  // HEVRIX_VERSION_SIZE bytes, with the terminating zero

// --- Records: null when memory is short

INTERFACE_HEVRIX_PARAM* Hevrix_dec_alloc_param();
void Hevrix_dec_release_param(INTERFACE_HEVRIX_PARAM* param);
void Hevrix_dec_release_wrapper_param(INTERFACE_HEVRIX_PARAM* param);
INTERFACE_HEVRIX_QXPACKET* Hevrix_dec_alloc_packet();
void Hevrix_dec_release_packet(INTERFACE_HEVRIX_QXPACKET* packet);
WRAPPER_QXPACKET* Hevrix_dec_alloc_wrapper_packet();
void Hevrix_dec_release_wrapper_packet(WRAPPER_QXPACKET* packet);
INTERFACE_QXFRAME* Hevrix_dec_alloc_frame();
void Hevrix_dec_release_frame(INTERFACE_QXFRAME* frame);
void Hevrix_dec_frame_clear(INTERFACE_QXFRAME* frame);

void Hevrix_dec_config_output_method(INTERFACE_HEVRIX_PARAM* param, int value);
void Hevrix_dec_config_error_resync(INTERFACE_HEVRIX_PARAM* param, int value);
void Hevrix_dec_config_log_level(INTERFACE_HEVRIX_PARAM* param, int value);
void Hevrix_dec_config_wpp(INTERFACE_HEVRIX_PARAM* param, int enable, int threads);
void Hevrix_dec_config_frame_parallel(INTERFACE_HEVRIX_PARAM* param, int enable, int threads);
void Hevrix_dec_config_target_layer(INTERFACE_HEVRIX_PARAM* param, int layer_id);
void Hevrix_dec_config_frame_statistics(INTERFACE_HEVRIX_PARAM* param, int value);

void Hevrix_dec_packet_fill(INTERFACE_HEVRIX_QXPACKET* packet, const uint8_t* data, int size, int drop_frame,
                            float drop_rate, int64_t pts, int64_t timestamp2);
void Hevrix_dec_packet_set_timestamp3(INTERFACE_HEVRIX_QXPACKET* packet, int64_t value);

// The accessors from here on take no null, until it says otherwise.

// 1 and less decodes on the caller's thread.
void Hevrix_dec_param_set_frame_threads(INTERFACE_HEVRIX_PARAM* param, int threads);
int Hevrix_dec_param_get_frame_threads(const INTERFACE_HEVRIX_PARAM* param);
void Hevrix_dec_param_set_output_method(INTERFACE_HEVRIX_PARAM* param, int value);
int Hevrix_dec_param_get_output_method(const INTERFACE_HEVRIX_PARAM* param);
void Hevrix_dec_param_set_error_resync(INTERFACE_HEVRIX_PARAM* param, int value);
int Hevrix_dec_param_get_error_resync(const INTERFACE_HEVRIX_PARAM* param);
void Hevrix_dec_param_set_log_level(INTERFACE_HEVRIX_PARAM* param, int value);
int Hevrix_dec_param_get_log_level(const INTERFACE_HEVRIX_PARAM* param);
void Hevrix_dec_param_set_reserved(INTERFACE_HEVRIX_PARAM* param, int value);
int Hevrix_dec_param_get_reserved(const INTERFACE_HEVRIX_PARAM* param);

void Hevrix_dec_packet_set_size(INTERFACE_HEVRIX_QXPACKET* packet, int size);
int Hevrix_dec_packet_get_size(const INTERFACE_HEVRIX_QXPACKET* packet);
void Hevrix_dec_packet_set_data(INTERFACE_HEVRIX_QXPACKET* packet, const uint8_t* data);
const uint8_t* Hevrix_dec_packet_get_data(const INTERFACE_HEVRIX_QXPACKET* packet);
void Hevrix_dec_packet_set_drop_frame(INTERFACE_HEVRIX_QXPACKET* packet, int value);
int Hevrix_dec_packet_get_drop_frame(const INTERFACE_HEVRIX_QXPACKET* packet);
void Hevrix_dec_packet_set_drop_rate(INTERFACE_HEVRIX_QXPACKET* packet, int value);
int Hevrix_dec_packet_get_drop_rate(const INTERFACE_HEVRIX_QXPACKET* packet);
void Hevrix_dec_packet_set_pts(INTERFACE_HEVRIX_QXPACKET* packet, int64_t value);
int64_t Hevrix_dec_packet_get_pts(const INTERFACE_HEVRIX_QXPACKET* packet);
void Hevrix_dec_packet_set_timestamp2(INTERFACE_HEVRIX_QXPACKET* packet, int64_t value);
int64_t Hevrix_dec_packet_get_timestamp2(const INTERFACE_HEVRIX_QXPACKET* packet);

int Hevrix_dec_frame_get_width(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_height(const INTERFACE_QXFRAME* frame);
int64_t Hevrix_dec_frame_get_pts(const INTERFACE_QXFRAME* frame);
int64_t Hevrix_dec_frame_get_timestamp2(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_bit_depth(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_got_frame(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_video_signal_type(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_full_range(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_colour_primaries(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_transfer(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_matrix(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_chroma_format(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_slice_type(const INTERFACE_QXFRAME* frame);
PICTURE_STATISTICS* Hevrix_dec_frame_get_statistics(const INTERFACE_QXFRAME* frame);
int Hevrix_dec_frame_get_linesize(const INTERFACE_QXFRAME* frame, int plane);
uint8_t* Hevrix_dec_frame_get_plane(const INTERFACE_QXFRAME* frame, int plane);
int Hevrix_dec_frame_get_row_bytes(const INTERFACE_QXFRAME* frame, int plane);  // of visible samples

// These write nothing unless every pointer is given.
void Hevrix_dec_frame_get_size_pts(const INTERFACE_QXFRAME* frame, int* width, int* height, int64_t* pts);
void Hevrix_dec_frame_get_info(const INTERFACE_QXFRAME* frame, int* width, int* height, int64_t* pts,
                               int64_t* timestamp2, int* bit_depth, int* colour_primaries, int* transfer,
                               int* matrix, int* chroma_format, int* slice_type);
void Hevrix_dec_frame_get_planes(const INTERFACE_QXFRAME* frame, int widths[4], int linesizes[4],
                                 uint8_t* planes[4]);  // the fourth entries become 0
void Hevrix_dec_frame_get_layer_id(const INTERFACE_QXFRAME* frame, int* layer_id);
int Hevrix_dec_frame_get_poc(const INTERFACE_QXFRAME* frame, int* poc);
int Hevrix_dec_frame_video_signal_type(const INTERFACE_QXFRAME* frame);  // 0 for a null frame
int Hevrix_dec_frame_full_range(const INTERFACE_QXFRAME* frame);

// --- The decoder

// Null when memory or threads are short. The parameters are copied.
DEC_CONTEXT* Hevrix_dec_create(const INTERFACE_HEVRIX_PARAM* param);
// Frames that were received and not returned stay valid; return them with a null decoder.
void Hevrix_dec_destroy(DEC_CONTEXT* decoder);

// Messages go to standard output until a callback is set. It may be called from any thread of the decoder.
void Hevrix_dec_set_log_callback(DEC_CONTEXT* decoder, HEVRIX_LOG_CALLBACK callback);
void Hevrix_dec_set_log_user_data(DEC_CONTEXT* decoder, void* user_data);
void Hevrix_dec_set_log_level(DEC_CONTEXT* decoder, int level);
int Hevrix_dec_get_log_level(const DEC_CONTEXT* decoder);
int Hevrix_dec_check_handle(const DEC_CONTEXT* decoder);
int Hevrix_dec_set_thread_priority(DEC_CONTEXT* decoder, int priority);  // only recorded
// Of the stream's first sequence parameter set; -1 before there is one.
int Hevrix_dec_get_bit_depth(const DEC_CONTEXT* decoder);
int Hevrix_dec_get_chroma_format(const DEC_CONTEXT* decoder);

// Decodes one packet and delivers at most one picture, in output order: 0, or 1 when the picture due, or
// without one the packet, could not be decoded. Pictures lag behind packets, so drain at the end: there,
// pictures that could not be decoded are passed over, and the first call without a picture is the last.
int Hevrix_dec_decode(DEC_CONTEXT* decoder, const INTERFACE_HEVRIX_QXPACKET* packet,
                      INTERFACE_QXFRAME* frame);

// The same in two steps. Sending fails with HEVRIX_TRY_LATER while 5 frames wait to be received or the caller
// holds 30; receiving does while none waits, and ends with HEVRIX_END_OF_STREAM after
// Hevrix_dec_flush(decoder, 0).
int Hevrix_dec_send_packet(DEC_CONTEXT* decoder, const INTERFACE_HEVRIX_QXPACKET* packet);
int Hevrix_dec_receive_frame(DEC_CONTEXT* decoder, INTERFACE_QXFRAME* frame);
int Hevrix_dec_return_frame(DEC_CONTEXT* decoder, INTERFACE_QXFRAME* frame);  // from any thread

// Discards everything in flight, or with reset 0 starts draining.
void Hevrix_dec_flush(DEC_CONTEXT* decoder, int reset);
void Hevrix_dec_set_eos(DEC_CONTEXT* decoder);  // starts draining

// Finds the first access unit in an Annex B stream: returns its offset and writes its length, or length and 0
// when none begins there. It ends where the next one begins or with the data.
int Hevrix_get_next_access_unit(const uint8_t* data, int length, int* au_length);

int Hevrix_dec_luma_pitch_for(int width);
int Hevrix_dec_chroma_pitch_for(int width);
