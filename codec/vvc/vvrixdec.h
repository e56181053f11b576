// The H.266 (VVC) decoder: 8-bit 4:2:0 streams in Annex B form. A plain C interface.
//
//     vvrixdec_param* param = vvrixdec_get_default_param();
//     vvrixdec_set_param_integer_info(param, "threads", 4);
//     vvrixdec_handle* decoder = vvrixdec_create(param);
//     for each access unit (vvrix_get_next_access_unit finds them):
//         vvrixdec_set_packet_pointer_info(packet, "bs", data);
//         vvrixdec_set_packet_integer_info(packet, "bs_len", size);
//         vvrixdec_decode(decoder, packet, frame);
//         if (vvrixdec_get_frame_integer_info(frame, "got_frame", 0)) show(frame);
//     then the same with "bs_len" 0 until a call succeeds without a frame.
//
// The three records belong to the caller and are reached through keys only. Setters return 0, or -1 for a
// null record or an unknown key; getters return 0 or null then. Allocations return null when memory is short.
#pragma once

#include <stdint.h>

#include "platform/export.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct vvrixdec_handle vvrixdec_handle;
typedef struct vvrixdec_param vvrixdec_param;
typedef struct vvrixdec_packet vvrixdec_packet;
typedef struct vvrixdec_frame vvrixdec_frame;

enum { VVRIXDEC_OK = 0, VVRIXDEC_ERROR = 1, VVRIXDEC_TRY_AGAIN = 2, VVRIXDEC_END = 3 };

enum { VVRIXDEC_VERSION_SIZE = 8 };
// Writes VVRIXDEC_VERSION_SIZE bytes, with the terminating zero.
ORVANE_EXPORT void vvrixdec_get_version(char* text);

// --- The log, one for all decoders of the process

enum {
    VVRIX_LOG_NONE = -8,
    VVRIX_LOG_ERROR = 16,
    VVRIX_LOG_WARNING = 24,
    VVRIX_LOG_INFO = 32,
    VVRIX_LOG_DEBUG = 48,
    VVRIX_LOG_FULL = 56,
};

// Called by whichever thread calls a decoder, always with the format "%s" and a line that ends in a newline.
// It may call the decoder itself. The lines of worker threads come with the next call.
typedef void (*vvrix_log_callback)(void* user_data, int level, const char* format, ...);

// Messages above the level are dropped. Without a callback, as at first, they go to standard output.
ORVANE_EXPORT void vvrix_set_log_callback(vvrix_log_callback callback, void* user_data, int level);

// --- Parameters
//
// "threads" (1)              worker threads in use; with "max_threads" 1 the caller's thread decodes
// "max_threads" (-1)         1 to 32, fixed at creation; negative: as "threads"
// "thread_reduce" (0)        1: one worker fewer
// "parallel_frames" (8)      pictures decoded at once, up to "max_parallel_frames" (8, at most 8)
// "wpp_mode" (2)             wavefront rows in parallel: 0 never, 1 in I slices, 2 always, 3 in one I slice
// "output_method" (1)        a picture comes out 0 when the reorder depth is exceeded, 2 also when nothing
//                            can precede it in its sequence, 1 also when its POC follows the last one, 3 at
//                            once; plus 4: as soon as it is decoded, ahead of the packets still in flight
// "only_first_frame" (0)     1: one picture at a time, no reordering, and all but key frames may be dropped
// "md5_check" (0)            1: compare the pictures with the hashes in the stream
// "output_time" (0)          1: measure the frame's "time"
// "thread_attr_create"       a void (*)(void*) that each worker calls with "thread_attr_arg" as it starts
// "thread_attr_destroy"      the same as it ends
//
// Accepted without effect on decoding: "max_pic_width", "max_pic_height", "fpp_less_sync", "advanced_simd",
// "hardware_buffer", "hwb_attach_color_info", "thread_priority", "thread_policy".

ORVANE_EXPORT vvrixdec_param* vvrixdec_get_default_param(void);
ORVANE_EXPORT void vvrixdec_release_param(vvrixdec_param* param);
ORVANE_EXPORT void vvrixdec_print_param(const vvrixdec_param* param);  // to the log
ORVANE_EXPORT int vvrixdec_set_param_integer_info(vvrixdec_param* param, const char* key, int32_t value);
ORVANE_EXPORT int vvrixdec_set_param_float_info(vvrixdec_param* param, const char* key, double value);
ORVANE_EXPORT int vvrixdec_set_param_pointer_info(vvrixdec_param* param, const char* key, void* value);

// --- Packets
//
// "bs", "bs_len"     one access unit, needed during the call only; length 0 drains
// "pts", "opt"       come back with the picture
// "drop_frame"       above 0: skip the picture if no other refers to it
// "drop_rate"        (float) the share of such pictures to skip in the long run
// "wait_frame"       with threads: 1 wait for the oldest picture in flight, 2 for all of them
// "simp"             trades quality for speed, 0 decodes exactly: bits 0-2 level of motion compensation,
//                    3-5 of deblocking; bit 12 no luma ALF, 13 no chroma ALF, 14 no BDOF, 15 no DMVR
// "flag"             without effect

ORVANE_EXPORT vvrixdec_packet* vvrixdec_alloc_packet(void);
ORVANE_EXPORT void vvrixdec_release_packet(vvrixdec_packet* packet);
ORVANE_EXPORT int vvrixdec_set_packet_integer_info(vvrixdec_packet* packet, const char* key, int64_t value);
ORVANE_EXPORT int vvrixdec_set_packet_float_info(vvrixdec_packet* packet, const char* key, double value);
ORVANE_EXPORT int vvrixdec_set_packet_pointer_info(vvrixdec_packet* packet, const char* key,
                                                   const void* value);

// --- Frames. The index is the plane, 0 to 2; keys that concern no plane take any of these.
//
// "got_frame"                 1 when the last call delivered a picture
// "width", "height"           of the luma plane, inside the conformance window, whatever the index
// "sar_width", "sar_height"   of a sample; 0 when the stream doesn't tell
// "data"                      (pointer) the plane's first visible sample
// "stride", "linesize"        the plane's visible width, and the bytes from line to line. Planes 1 and 2 have
//                             "height" / 2 lines
// "pts", "opt", "simp", "poc", "key_frame", "slice_type" (0 B, 1 P, 2 I), "time" (processor time in ms)
// "bit_depth", "pix_fmt" (chroma_format_idc), "color_info_present_flag", "video_full_range_flag",
// "color_primaries", "color_trc", "color_space", "sr_mode" (0)
// "finished_frame_num", "decodable_frame_num"     see vvrixdec_dump_decoding_status

ORVANE_EXPORT vvrixdec_frame* vvrixdec_alloc_frame(void);
ORVANE_EXPORT void vvrixdec_release_frame(vvrixdec_frame* frame);
ORVANE_EXPORT int64_t vvrixdec_get_frame_integer_info(const vvrixdec_frame* frame, const char* key,
                                                      int index);
ORVANE_EXPORT double vvrixdec_get_frame_float_info(const vvrixdec_frame* frame, const char* key, int index);
ORVANE_EXPORT void* vvrixdec_get_frame_pointer_info(const vvrixdec_frame* frame, const char* key, int index);

// --- The decoder. It is fed from one thread at a time.

// Brings the parameters into their ranges, in place. Null when memory or threads are short.
ORVANE_EXPORT vvrixdec_handle* vvrixdec_create(vvrixdec_param* param);
// Takes effect on the creating thread only. Fails when a "max_" parameter changes or "parallel_frames" falls.
ORVANE_EXPORT int vvrixdec_reconfig(vvrixdec_handle* handle, vvrixdec_param* param);
ORVANE_EXPORT void vvrixdec_destroy(vvrixdec_handle* handle);

// Decodes a packet and delivers at most one picture, in output order. Its planes stay valid until the next
// call into the decoder. VVRIXDEC_ERROR: a packet (with threads, an earlier one) was damaged or refused and
// nothing is delivered, or "md5_check" found the delivered picture wrong. Decoding and draining may go on; a
// damaged picture gives way to those that follow.
ORVANE_EXPORT int vvrixdec_decode(vvrixdec_handle* handle, const vvrixdec_packet* packet,
                                  vvrixdec_frame* frame);

// The same in two steps, which two threads may share. Sending gives VVRIXDEC_TRY_AGAIN while five frames
// wait, getting while none does. After vvrixdec_flush(handle, 0), getting drains up to VVRIXDEC_END.
ORVANE_EXPORT int vvrixdec_send_packet(vvrixdec_handle* handle, const vvrixdec_packet* packet);
ORVANE_EXPORT int vvrixdec_get_frame(vvrixdec_handle* handle, vvrixdec_frame* frame);
// A frame from vvrixdec_get_frame stays valid until it is returned (or its record released or filled anew),
// also after a flush and after the decoder is destroyed; the handle may be null.
ORVANE_EXPORT int vvrixdec_return_frame(vvrixdec_handle* handle, vvrixdec_frame* frame);

// With reset, discards all pictures: decoding begins anew at an IRAP or GDR picture. Without, drains.
ORVANE_EXPORT void vvrixdec_flush(vvrixdec_handle* handle, uint8_t reset);
// Resets too, but keeps the pictures' memory for those to come.
ORVANE_EXPORT void vvrixdec_flush_keep_buffer(vvrixdec_handle* handle);

// Writes size, format and colour of the stored parameter sets with the lowest ids; fails without any.
ORVANE_EXPORT int vvrixdec_dump_video_info(vvrixdec_handle* handle, vvrixdec_frame* frame);
// Counts the pictures that follow the last delivered one without a gap: "decodable_frame_num" those that have
// arrived, "finished_frame_num" those that are decoded.
ORVANE_EXPORT int vvrixdec_dump_decoding_status(vvrixdec_handle* handle, vvrixdec_frame* frame);

// Finds the first access unit in an Annex B stream: returns its offset and writes its length, or size and 0
// when there is none. An end of sequence is a unit of its own.
ORVANE_EXPORT int vvrix_get_next_access_unit(const uint8_t* data, int size, int* length);

#ifdef __cplusplus
}
#endif
