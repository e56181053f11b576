// The parameter, packet and frame records and their accessors.
#include <cstring>
#include <new>

#include "codec/hevc/hevrix.h"

// Copies all HEVRIX_VERSION_SIZE bytes, the zeros behind the text included, so the caller's buffer
// must have that size however short the text is.
void Hevrix_dec_get_version(char* text) {
    static constexpr char kVersion[HEVRIX_VERSION_SIZE] = "2.4.0-commit-49e15054";
    if (text) memcpy(text, kVersion, sizeof(kVersion));
}

// The nothrow form reports a shortage of memory as null, so callers have to check the result. The
// same holds for the other alloc functions here.
INTERFACE_HEVRIX_PARAM* Hevrix_dec_alloc_param() { return new (std::nothrow) INTERFACE_HEVRIX_PARAM(); }
void Hevrix_dec_release_param(INTERFACE_HEVRIX_PARAM* param) { delete param; }
// Does the same as Hevrix_dec_release_param; a record must go to one of the two, once. Null is
// allowed in all release functions, as delete ignores it.
void Hevrix_dec_release_wrapper_param(INTERFACE_HEVRIX_PARAM* param) { delete param; }
INTERFACE_HEVRIX_QXPACKET* Hevrix_dec_alloc_packet() {
    return new (std::nothrow) INTERFACE_HEVRIX_QXPACKET();
}
void Hevrix_dec_release_packet(INTERFACE_HEVRIX_QXPACKET* packet) { delete packet; }
WRAPPER_QXPACKET* Hevrix_dec_alloc_wrapper_packet() { return new (std::nothrow) WRAPPER_QXPACKET(); }
void Hevrix_dec_release_wrapper_packet(WRAPPER_QXPACKET* packet) { delete packet; }
INTERFACE_QXFRAME* Hevrix_dec_alloc_frame() { return new (std::nothrow) INTERFACE_QXFRAME(); }
void Hevrix_dec_release_frame(INTERFACE_QXFRAME* frame) { delete frame; }
// Resets the record in place to its initial values, so that one allocation can serve many
// pictures. Plane pointers read from it earlier are no longer found in it afterwards.
void Hevrix_dec_frame_clear(INTERFACE_QXFRAME* frame) {
    if (frame) *frame = {};
}

// The config functions ignore a null record, whereas the param_set and param_get functions below
// dereference it unchecked and need a valid one.
void Hevrix_dec_config_output_method(INTERFACE_HEVRIX_PARAM* param, int value) {
    if (param) param->output_method = value;
}
void Hevrix_dec_config_error_resync(INTERFACE_HEVRIX_PARAM* param, int value) {
    if (param) param->error_resync = value;
}
void Hevrix_dec_config_log_level(INTERFACE_HEVRIX_PARAM* param, int value) {
    if (param) param->log_level = value;
}
// The thread count is stored even when enable is 0; neither value is checked or derived from the
// other.
void Hevrix_dec_config_wpp(INTERFACE_HEVRIX_PARAM* param, int enable, int threads) {
    if (!param) return;
    param->wpp_enable = enable;
    param->wpp_threads = threads;
}
// Takes switch and count separately, unlike Hevrix_dec_param_set_frame_threads, which derives the
// switch from the count.
void Hevrix_dec_config_frame_parallel(INTERFACE_HEVRIX_PARAM* param, int enable, int threads) {
    if (!param) return;
    param->frame_parallel = enable;
    param->frame_threads = threads;
}
void Hevrix_dec_config_target_layer(INTERFACE_HEVRIX_PARAM* param, int layer_id) {
    if (param) param->target_layer_id = layer_id;
}
void Hevrix_dec_config_frame_statistics(INTERFACE_HEVRIX_PARAM* param, int value) {
    if (param) param->frame_statistics = value;
}

// Only a count above 1 turns frame parallelism on and is stored. Setting 4 gives frame_parallel 1
// and frame_threads 4; setting 1 after that clears the switch but leaves frame_threads at 4.
void Hevrix_dec_param_set_frame_threads(INTERFACE_HEVRIX_PARAM* param, int threads) {
    param->frame_parallel = threads > 1;
    if (threads > 1) param->frame_threads = threads;
}
// The stored count, whether or not frame parallelism is on. Look at frame_parallel as well to know
// if it applies.
int Hevrix_dec_param_get_frame_threads(const INTERFACE_HEVRIX_PARAM* param) { return param->frame_threads; }
void Hevrix_dec_param_set_output_method(INTERFACE_HEVRIX_PARAM* param, int value) {
    param->output_method = value;
}
int Hevrix_dec_param_get_output_method(const INTERFACE_HEVRIX_PARAM* param) { return param->output_method; }
void Hevrix_dec_param_set_error_resync(INTERFACE_HEVRIX_PARAM* param, int value) {
    param->error_resync = value;
}
int Hevrix_dec_param_get_error_resync(const INTERFACE_HEVRIX_PARAM* param) { return param->error_resync; }
void Hevrix_dec_param_set_log_level(INTERFACE_HEVRIX_PARAM* param, int value) { param->log_level = value; }
int Hevrix_dec_param_get_log_level(const INTERFACE_HEVRIX_PARAM* param) { return param->log_level; }
void Hevrix_dec_param_set_reserved(INTERFACE_HEVRIX_PARAM* param, int value) { param->reserved = value; }
int Hevrix_dec_param_get_reserved(const INTERFACE_HEVRIX_PARAM* param) { return param->reserved; }

// Stores the data pointer, not a copy of the bytes, so the buffer must stay valid as long as the
// packet's data is read. timestamp3 isn't touched: a reused packet keeps the earlier value until
// Hevrix_dec_packet_set_timestamp3 is called.
void Hevrix_dec_packet_fill(INTERFACE_HEVRIX_QXPACKET* packet, const uint8_t* data, int size, int drop_frame,
                            float drop_rate, int64_t pts, int64_t timestamp2) {
    if (!packet) return;
    packet->data = data;
    packet->size = size;
    packet->drop_frame = drop_frame;
    packet->drop_rate = drop_rate;
    packet->pts = pts;
    packet->timestamp2 = timestamp2;
}
void Hevrix_dec_packet_set_timestamp3(INTERFACE_HEVRIX_QXPACKET* packet, int64_t value) {
    if (packet) packet->timestamp3 = value;
}
// From here on the packet accessors expect a valid record; only the two functions above accept
// null.
void Hevrix_dec_packet_set_size(INTERFACE_HEVRIX_QXPACKET* packet, int size) { packet->size = size; }
int Hevrix_dec_packet_get_size(const INTERFACE_HEVRIX_QXPACKET* packet) { return packet->size; }
// Pointer and size are set independently, so a caller that changes one must bring the other into
// line.
void Hevrix_dec_packet_set_data(INTERFACE_HEVRIX_QXPACKET* packet, const uint8_t* data) {
    packet->data = data;
}
const uint8_t* Hevrix_dec_packet_get_data(const INTERFACE_HEVRIX_QXPACKET* packet) { return packet->data; }
void Hevrix_dec_packet_set_drop_frame(INTERFACE_HEVRIX_QXPACKET* packet, int value) {
    packet->drop_frame = value;
}
int Hevrix_dec_packet_get_drop_frame(const INTERFACE_HEVRIX_QXPACKET* packet) { return packet->drop_frame; }
// The rate is a float in the record, but this pair of accessors deals in whole numbers. Fractions
// can only be set through Hevrix_dec_packet_fill.
void Hevrix_dec_packet_set_drop_rate(INTERFACE_HEVRIX_QXPACKET* packet, int value) {
    packet->drop_rate = static_cast<float>(value);
}
// The cast cuts towards zero: a rate of 0.75 reads as 0, and 2.9 as 2.
int Hevrix_dec_packet_get_drop_rate(const INTERFACE_HEVRIX_QXPACKET* packet) {
    return static_cast<int>(packet->drop_rate);
}
void Hevrix_dec_packet_set_pts(INTERFACE_HEVRIX_QXPACKET* packet, int64_t value) { packet->pts = value; }
int64_t Hevrix_dec_packet_get_pts(const INTERFACE_HEVRIX_QXPACKET* packet) { return packet->pts; }
void Hevrix_dec_packet_set_timestamp2(INTERFACE_HEVRIX_QXPACKET* packet, int64_t value) {
    packet->timestamp2 = value;
}
int64_t Hevrix_dec_packet_get_timestamp2(const INTERFACE_HEVRIX_QXPACKET* packet) {
    return packet->timestamp2;
}

// The frame_get functions that return a value need a valid frame. Those that write through
// pointers, further down, check theirs first.
int Hevrix_dec_frame_get_width(const INTERFACE_QXFRAME* frame) { return frame->width; }
int Hevrix_dec_frame_get_height(const INTERFACE_QXFRAME* frame) { return frame->height; }
int64_t Hevrix_dec_frame_get_pts(const INTERFACE_QXFRAME* frame) { return frame->pts; }
int64_t Hevrix_dec_frame_get_timestamp2(const INTERFACE_QXFRAME* frame) { return frame->timestamp2; }
int Hevrix_dec_frame_get_bit_depth(const INTERFACE_QXFRAME* frame) { return frame->bit_depth; }
int Hevrix_dec_frame_get_got_frame(const INTERFACE_QXFRAME* frame) { return frame->got_frame; }
// Tells whether the stream described its video signal, not what it said; the range flag and the
// colour values have getters of their own.
int Hevrix_dec_frame_get_video_signal_type(const INTERFACE_QXFRAME* frame) {
    return frame->video_signal_type_present_flag;
}
int Hevrix_dec_frame_get_full_range(const INTERFACE_QXFRAME* frame) { return frame->video_full_range_flag; }
int Hevrix_dec_frame_get_colour_primaries(const INTERFACE_QXFRAME* frame) { return frame->colour_primaries; }
int Hevrix_dec_frame_get_transfer(const INTERFACE_QXFRAME* frame) { return frame->transfer_characteristics; }
int Hevrix_dec_frame_get_matrix(const INTERFACE_QXFRAME* frame) { return frame->matrix_coeffs; }
int Hevrix_dec_frame_get_chroma_format(const INTERFACE_QXFRAME* frame) { return frame->chroma_format_idc; }
int Hevrix_dec_frame_get_slice_type(const INTERFACE_QXFRAME* frame) { return frame->slice_type; }
PICTURE_STATISTICS* Hevrix_dec_frame_get_statistics(const INTERFACE_QXFRAME* frame) {
    return frame->statistics;
}
// The plane index isn't checked. Hevrix_dec_frame_get_planes reads the planes 0 to 2.
int Hevrix_dec_frame_get_linesize(const INTERFACE_QXFRAME* frame, int plane) {
    return frame->linesize[plane];
}
uint8_t* Hevrix_dec_frame_get_plane(const INTERFACE_QXFRAME* frame, int plane) { return frame->plane[plane]; }
// Bytes taken by the samples of one row, which is what a copy loop needs; the step to the next row
// is linesize. A depth above 8 takes two bytes per sample, so 1920 samples are 1920 bytes at 8
// bits and 3840 at 10.
int Hevrix_dec_frame_get_row_bytes(const INTERFACE_QXFRAME* frame, int plane) {
    return frame->plane_width[plane] * (frame->bit_depth > 8 ? 2 : 1);
}

// All or nothing: if one pointer is null, none of the outputs is written, and nothing tells the
// caller so.
void Hevrix_dec_frame_get_size_pts(const INTERFACE_QXFRAME* frame, int* width, int* height, int64_t* pts) {
    if (!frame || !width || !height || !pts) return;
    *width = frame->width;
    *height = frame->height;
    *pts = frame->pts;
}
// Fetches the values in one call under the same rule: a single null pointer leaves all outputs as
// they were. Callers that need only some of them still have to pass a variable for each.
void Hevrix_dec_frame_get_info(const INTERFACE_QXFRAME* frame, int* width, int* height, int64_t* pts,
                               int64_t* timestamp2, int* bit_depth, int* colour_primaries, int* transfer,
                               int* matrix, int* chroma_format, int* slice_type) {
    if (!frame || !width || !height || !pts || !timestamp2 || !bit_depth || !colour_primaries || !transfer ||
        !matrix || !chroma_format || !slice_type)
        return;
    *width = frame->width;
    *height = frame->height;
    *pts = frame->pts;
    *timestamp2 = frame->timestamp2;
    *bit_depth = frame->bit_depth;
    *colour_primaries = frame->colour_primaries;
    *transfer = frame->transfer_characteristics;
    *matrix = frame->matrix_coeffs;
    *chroma_format = frame->chroma_format_idc;
    *slice_type = frame->slice_type;
}
// The three arrays need four elements each, since the last one is written too.
void Hevrix_dec_frame_get_planes(const INTERFACE_QXFRAME* frame, int widths[4], int linesizes[4],
                                 uint8_t* planes[4]) {
    if (!frame || !widths || !linesizes || !planes) return;
    for (int i = 0; i < 3; ++i) {
        widths[i] = frame->plane_width[i];
        linesizes[i] = frame->linesize[i];
        planes[i] = frame->plane[i];
    }
    // A frame has three planes; the fourth entry is cleared so that callers working with four find
    // it empty rather than undefined.
    widths[3] = linesizes[3] = 0;
    planes[3] = nullptr;
}
// With a null argument layer_id keeps its old value, so callers should initialise it.
void Hevrix_dec_frame_get_layer_id(const INTERFACE_QXFRAME* frame, int* layer_id) {
    if (frame && layer_id) *layer_id = frame->layer_id;
}
// Unlike the layer id, this reports failure: HEVRIX_FAILED means that poc was not written.
int Hevrix_dec_frame_get_poc(const INTERFACE_QXFRAME* frame, int* poc) {
    if (!frame || !poc) return HEVRIX_FAILED;
    *poc = frame->poc;
    return HEVRIX_OK;
}
// The counterpart of Hevrix_dec_frame_get_video_signal_type that tolerates null. The 0 for a null
// frame can't be told from a cleared flag.
int Hevrix_dec_frame_video_signal_type(const INTERFACE_QXFRAME* frame) {
    return frame ? frame->video_signal_type_present_flag : 0;
}
int Hevrix_dec_frame_full_range(const INTERFACE_QXFRAME* frame) {
    return frame ? frame->video_full_range_flag : 0;
}

// The added 128 equals twice kMarginX, a luma margin on both sides: a width of 1920 gives 2048.
// The bit depth plays no part in it.
int Hevrix_dec_luma_pitch_for(int width) { return width + 128; }
// Half the luma pitch, rounded down: 1920 gives 1024.
int Hevrix_dec_chroma_pitch_for(int width) { return (width + 128) >> 1; }
