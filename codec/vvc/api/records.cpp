/*
 * Gives access to parameters, packets and frames by the names of their fields, so that callers
 * need not know the layout of the records. Tables pair the names with member pointers, one table
 * for each record and value type; find_field searches a table, and the setters and getters go
 * through the pointer it returns. vvrix_options_update forces the parameters into ranges that fit
 * together, and describe fills a frame from a decoded picture without copying samples.
 */
#include "codec/vvc/api/records.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string_view>

#include "codec/vvc/api/log.h"

namespace {

constexpr int kNoSuchKey = -1;
constexpr int kMicrosecondsPerMillisecond = 1000;

// Value has to be the field's own type, as a pointer to an int32_t member doesn't convert to one
// to an int64_t member. A record with fields of several types therefore needs several tables.
template <typename Record, typename Value>
struct keyed_field {
    std::string_view key;
    Value Record::*field;
};

// clang-format off
#define KEY(record, name) {#name, &vvrixdec_##record::name}
// clang-format on

constexpr keyed_field<vvrixdec_param, int32_t> kParamIntegers[] = {
    KEY(param, max_pic_width),
    KEY(param, max_pic_height),
    KEY(param, max_threads),
    KEY(param, max_parallel_frames),
    KEY(param, threads),
    KEY(param, parallel_frames),
    KEY(param, wpp_mode),
    KEY(param, output_method),
    KEY(param, output_time),
    KEY(param, md5_check),
    KEY(param, thread_reduce),
    KEY(param, fpp_less_sync),
    KEY(param, advanced_simd),
    KEY(param, hardware_buffer),
    KEY(param, hwb_attach_color_info),
    KEY(param, thread_priority),
    KEY(param, thread_policy),
    KEY(param, only_first_frame),
};
constexpr keyed_field<vvrixdec_param, void*> kParamPointers[] = {
    KEY(param, thread_attr_arg), KEY(param, thread_attr_create), KEY(param, thread_attr_destroy)};

constexpr keyed_field<vvrixdec_packet, int32_t> kPacketIntegers[] = {
    KEY(packet, bs_len), KEY(packet, flag), KEY(packet, drop_frame), KEY(packet, wait_frame)};
constexpr keyed_field<vvrixdec_packet, int64_t> kPacketWideIntegers[] = {KEY(packet, pts), KEY(packet, opt),
                                                                         KEY(packet, simp)};
constexpr keyed_field<vvrixdec_packet, float> kPacketFloats[] = {KEY(packet, drop_rate)};
constexpr keyed_field<vvrixdec_packet, const uint8_t*> kPacketPointers[] = {KEY(packet, bs)};

// Value is a whole array here, so find_field returns a pointer to the array, and the getter picks
// the plane.
constexpr keyed_field<vvrixdec_frame, int64_t[3]> kPlaneIntegers[] = {KEY(frame, stride),
                                                                      KEY(frame, linesize)};
constexpr keyed_field<vvrixdec_frame, uint8_t* [3]> kPlanePointers[] = {KEY(frame, data)};
constexpr keyed_field<vvrixdec_frame, int64_t> kFrameIntegers[] = {
    KEY(frame, width),
    KEY(frame, height),
    KEY(frame, sar_width),
    KEY(frame, sar_height),
    KEY(frame, pts),
    KEY(frame, opt),
    KEY(frame, simp),
    KEY(frame, time),
    KEY(frame, bit_depth),
    KEY(frame, color_info_present_flag),
    KEY(frame, video_full_range_flag),
    KEY(frame, color_primaries),
    KEY(frame, color_trc),
    KEY(frame, color_space),
    KEY(frame, key_frame),
    KEY(frame, slice_type),
    KEY(frame, pix_fmt),
    KEY(frame, got_frame),
    KEY(frame, poc),
    KEY(frame, finished_frame_num),
    KEY(frame, decodable_frame_num),
    KEY(frame, sr_mode),
};

#undef KEY

// The record's field with that key, or null.
template <typename Record, typename Table>
auto find_field(Record* record, const Table& table, const char* key) -> decltype(&(record->*table[0].field)) {
    // A null record or key is treated like an unknown key: the setters return kNoSuchKey for it
    // and the getters 0 or null.
    if (!record || !key) return nullptr;
    for (const auto& row : table)
        if (row.key == key) return &(record->*row.field);
    return nullptr;
}

// Converts to the field's type, so a 64-bit value for an int32_t field such as bs_len loses its
// upper half.
template <typename Field, typename Value>
int set_field(Field* field, Value value) {
    if (!field) return kNoSuchKey;
    *field = static_cast<Field>(value);
    return 0;
}

bool is_plane(int index) { return index >= 0 && index < 3; }

}  // namespace

void vvrixdec_get_version(char* text) {
    // Copies VVRIXDEC_VERSION_SIZE bytes whatever the string's length, so the caller's buffer must
    // have room for that many.
    if (text) memcpy(text, "0.9.1.0", VVRIXDEC_VERSION_SIZE);
}

// --- Parameters

vvrixdec_param* vvrixdec_get_default_param() { return new (std::nothrow) vvrixdec_param; }
void vvrixdec_release_param(vvrixdec_param* param) { delete param; }

void vvrixdec_print_param(const vvrixdec_param* param) {
    if (!param) return;
    vvrix_log(
        "decoder", VVRIX_LOG_INFO,
        "VVRIX decoder param: max_pic_width %d, max_pic_height %d, max_parallel_frames %d, max_threads %d, "
        "threads %d, parallel_frames %d, wpp_mode %d, output_method %d, md5_check %d, thread_reduce %d, "
        "fpp_less_sync %d, advanced_simd %d, hardware_buffer %d\n",
        param->max_pic_width, param->max_pic_height, param->max_parallel_frames, param->max_threads,
        param->threads, param->parallel_frames, param->wpp_mode, param->output_method, param->md5_check,
        param->thread_reduce, param->fpp_less_sync, param->advanced_simd, param->hardware_buffer);
}

int vvrixdec_set_param_integer_info(vvrixdec_param* param, const char* key, int32_t value) {
    return set_field(find_field(param, kParamIntegers, key), value);
}

// No parameter is a float.
int vvrixdec_set_param_float_info(vvrixdec_param*, const char*, double) { return kNoSuchKey; }

int vvrixdec_set_param_pointer_info(vvrixdec_param* param, const char* key, void* value) {
    return set_field(find_field(param, kParamPointers, key), value);
}

// The order matters, since later limits use values that are already clamped. With the defaults,
// max_threads is -1 and takes the value of threads, 1; that makes decoding serial, so both frame
// counts drop from 8 to 1.
void vvrix_options_update(vvrixdec_param* param) {
    constexpr int kMostThreads = 32, kMostFrames = 8;
    param->max_threads =
        std::clamp(param->max_threads < 0 ? param->threads : param->max_threads, 1, kMostThreads);
    param->threads = std::clamp(param->threads, 1, param->max_threads);
    // Tested after the clamping: with max_threads 1, a request for 4 threads has become 1 by now,
    // and thread_reduce is cleared.
    param->thread_reduce = param->threads > 1 && param->thread_reduce;
    if (param->wpp_mode < VVRIX_WPP_OFF || param->wpp_mode > VVRIX_WPP_IN_FIRST_INTRA_SLICE)
        param->wpp_mode = VVRIX_WPP_OFF;
    param->hardware_buffer = 0;
    param->advanced_simd = param->advanced_simd != 0;
    if (param->only_first_frame) param->fpp_less_sync = 1;
    const bool is_serial = param->only_first_frame || param->max_threads == 1;
    param->max_parallel_frames = std::clamp(param->max_parallel_frames, 1, is_serial ? 1 : kMostFrames);
    param->parallel_frames = std::clamp(param->parallel_frames, 1, param->max_parallel_frames);
}

// --- Packets

vvrixdec_packet* vvrixdec_alloc_packet() { return new (std::nothrow) vvrixdec_packet; }
void vvrixdec_release_packet(vvrixdec_packet* packet) { delete packet; }

int vvrixdec_set_packet_integer_info(vvrixdec_packet* packet, const char* key, int64_t value) {
    // The 32-bit fields come first. A key that isn't among them falls through to the 64-bit table,
    // where a miss gives kNoSuchKey.
    if (int32_t* field = find_field(packet, kPacketIntegers, key)) return set_field(field, value);
    return set_field(find_field(packet, kPacketWideIntegers, key), value);
}

int vvrixdec_set_packet_float_info(vvrixdec_packet* packet, const char* key, double value) {
    return set_field(find_field(packet, kPacketFloats, key), value);
}

int vvrixdec_set_packet_pointer_info(vvrixdec_packet* packet, const char* key, const void* value) {
    return set_field(find_field(packet, kPacketPointers, key), value);
}

// --- Frames

vvrixdec_frame* vvrixdec_alloc_frame() { return new (std::nothrow) vvrixdec_frame; }
void vvrixdec_release_frame(vvrixdec_frame* frame) { delete frame; }

int64_t vvrixdec_get_frame_integer_info(const vvrixdec_frame* frame, const char* key, int index) {
    // The index is checked before the key is looked up, so even for width or pts an index outside
    // 0 to 2 yields 0, the same as an unknown key.
    if (!is_plane(index)) return 0;
    if (const auto* values = find_field(frame, kPlaneIntegers, key)) return (*values)[index];
    const int64_t* value = find_field(frame, kFrameIntegers, key);
    return value ? *value : 0;
}

// No value of a frame is a float.
double vvrixdec_get_frame_float_info(const vvrixdec_frame*, const char*, int) { return 0; }

void* vvrixdec_get_frame_pointer_info(const vvrixdec_frame* frame, const char* key, int index) {
    const auto* pointers = find_field(frame, kPlanePointers, key);
    return pointers && is_plane(index) ? (*pointers)[index] : nullptr;
}

void vvrixdec_frame::describe_format(int coded_width, int coded_height, const vvrix_window& window,
                                     const vvrix_vui& vui) {
    // The window counts in units of two luma samples: a coded height of 1088 with top 0 and bottom
    // 4 gives 1088 - 2 * 4 = 1080. A window larger than the picture gives 0 instead of a negative
    // size.
    width = std::max(coded_width - 2 * (window.left + window.right), 0);
    height = std::max(coded_height - 2 * (window.top + window.bottom), 0);
    sar_width = vui.vui_sar.width;
    sar_height = vui.vui_sar.height;
    color_info_present_flag = vui.vui_colour_description_present_flag;
    video_full_range_flag = vui.vui_full_range_flag;
    color_primaries = vui.vui_colour_primaries;
    color_trc = vui.vui_transfer_characteristics;
    color_space = vui.vui_matrix_coeffs;
}

// Leaves held, finished_frame_num, decodable_frame_num and sr_mode as they are. The data pointers
// lead into the picture's own planes, so the picture must outlive their use.
void vvrixdec_frame::describe(const vvrix_picture& picture) {
    const vvrix_frame_desc& desc = picture.desc;
    describe_format(picture.geometry.pic_width, picture.geometry.pic_height, desc.conf_win, desc.vui);
    bit_depth = VVRIX_BIT_DEPTH;
    pix_fmt = VVRIX_CHROMA_420;
    for (int c = 0; c < 3; ++c) {
        const int unit = c == 0 ? 2 : 1;  // samples for each of the window's
        // stride is the visible width of a plane, linesize the distance between its rows. For a
        // width of 1920, stride is 1920 for luma and 960 for chroma.
        stride[c] = width / 2 * unit;
        linesize[c] = picture.stride[c];
        // Skips the cropped rows and columns. With top 1, left 2 and a luma linesize of 2048, this
        // is 2 * (1 * 2048 + 2) = 4100, two rows and four samples; chroma moves by one row and two
        // samples.
        data[c] = picture.plane[c] + unit * (desc.conf_win.top * linesize[c] + desc.conf_win.left);
    }
    pts = desc.pts;
    opt = desc.opt;
    simp = picture.simp.bits;
    // Whole milliseconds, rounded down, so a picture decoded in 999 microseconds reports 0.
    time = picture.decode_time_us / kMicrosecondsPerMillisecond;
    key_frame = desc.key_frame;
    slice_type = desc.slice_type;
    poc = picture.poc;
    got_frame = 1;
}
