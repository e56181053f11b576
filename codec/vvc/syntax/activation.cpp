// What is checked and derived when a picture makes an SPS and a PPS the active ones.
#include <algorithm>

#include "codec/vvc/syntax/parameter_sets.h"
#include "codec/vvc/syntax/reader.h"

// Returns VVRIX_OK or the fault of the first row that applies. If a stream uses several
// unsupported tools, the order of the rows therefore decides which message is given, and the
// stream tests look for such messages in the log. Rows with kSilently return VVRIX_FAULTY without
// a message. Values that a row leaves out are 0 and are passed along unused.
int vvrix_check_supported(const vvrix_sps& sps, const vvrix_pps& pps) {
    constexpr const char* kSilently = nullptr;
    const struct {
        bool is_used;
        const char* message;
        int values[2] = {};
    } refusals[] = {
        {sps.BitDepthY > VVRIX_BIT_DEPTH, "invalid bitdepth %d\n", {sps.BitDepthY}},
        {sps.CtbLog2SizeY == 7 && sps.MaxTbLog2SizeY == 5,
         "invalid log2_max_ctu %d with log2_max_tu %d\n",
         {7, 5}},
        {sps.sps_weighted_pred_flag || sps.sps_weighted_bipred_flag || pps.pps_weighted_pred_flag ||
             pps.pps_weighted_bipred_flag,
         "WP is disabled\n"},
        {sps.sps_ref_wraparound_enabled_flag || pps.pps_ref_wraparound_enabled_flag,
         "Warp-Around is disabled\n"},
        {sps.sps_palette_enabled_flag || sps.sps_act_enabled_flag, "PLT/ACT is disabled\n"},
        {sps.sps_ladf_enabled_flag, "LADF is disabled\n"},
        {sps.sps_explicit_scaling_list_enabled_flag, "Scaling-List is disabled\n"},
        {sps.sps_inter_layer_prediction_enabled_flag,
         "require sps_inter_layer_prediction_enabled_flag = 0\n"},
        {sps.sps_virtual_boundaries_enabled_flag || sps.sps_field_seq_flag, kSilently},
        {pps.pps_num_slices_in_pic > 1, "require pps_single_slice_per_subpic_flag = 1\n"},
        {pps.pps_init_qp_minus26 < -VVRIX_INIT_QP_BASE ||
             pps.pps_init_qp_minus26 > VVRIX_MAX_QP - VVRIX_INIT_QP_BASE,
         "invalid init_qp_minus26 %d\n",
         {pps.pps_init_qp_minus26}},
        {pps.pps_cu_chroma_qp_offset_list_enabled_flag, "require cu_chroma_qp_offset = 0\n"},
        {pps.pps_picture_header_extension_present_flag || pps.pps_slice_header_extension_present_flag ||
             sps.sps_extension_flag || pps.pps_extension_flag,
         kSilently},
        {sps.sps_chroma_format_idc != VVRIX_CHROMA_420,
         "invalid chroma_format_idc %d\n",
         {sps.sps_chroma_format_idc}},
        {sps.sps_num_subpics > 1, "require sps_num_subpics = 1\n"},
    };
    for (const auto& [is_used, message, values] : refusals)
        if (is_used) return message ? vvrix_fault(kSyntaxTag, message, values[0], values[1]) : VVRIX_FAULTY;
    return VVRIX_OK;
}

vvrix_window vvrix_conformance_window(const vvrix_sps& sps, const vvrix_pps& pps) {
    // The PPS window counts only for pictures smaller than the SPS maximum in width or height. At
    // full size the SPS window applies, whatever the PPS holds.
    const bool is_largest = pps.pps_pic_width_in_luma_samples == sps.sps_pic_width_max_in_luma_samples &&
                            pps.pps_pic_height_in_luma_samples == sps.sps_pic_height_max_in_luma_samples;
    return is_largest ? sps.conf_win : pps.conf_win;
}

// Writes the geometry only after all checks have passed; on a fault the caller's record stays as
// it was.
int vvrix_derive_geometry(const vvrix_sps& sps, const vvrix_pps& pps, vvrix_geometry* geometry) {
    const int width = pps.pps_pic_width_in_luma_samples, height = pps.pps_pic_height_in_luma_samples;
    // Sizes must be multiples of the smallest coding block, but of 8 at least: with blocks of 4
    // the unit is still 8.
    const int unit = std::max(8, 1 << sps.MinCbLog2SizeY);
    const vvrix_window window = vvrix_conformance_window(sps, pps);
    // The first check that fails names the element at fault; a picture with too many samples is
    // reported by its height. The CTU size of the PPS is compared only if the picture is
    // partitioned. Window offsets count chroma samples, hence the halves: at a width of 1920, left
    // and right together must stay below 960, so that something remains to be shown.
    const struct {
        bool is_valid;
        const char* name;
        int value;
    } checks[] = {
        {width <= sps.sps_pic_width_max_in_luma_samples && width % unit == 0, "pps_pic_width_in_luma_samples",
         width},
        {height <= sps.sps_pic_height_max_in_luma_samples && height % unit == 0 &&
             width * height <= VVRIX_MAX_LUMA_SAMPLES,
         "pps_pic_height_in_luma_samples", height},
        {pps.pps_no_pic_partition_flag || pps.CtbLog2SizeY == sps.CtbLog2SizeY, "pps_log2_ctu_size",
         pps.CtbLog2SizeY},
        {window.left + window.right < width / 2, "pps_conf_win_right_offset", window.right},
        {window.top + window.bottom < height / 2, "pps_conf_win_bottom_offset", window.bottom},
    };
    for (const auto& [is_valid, name, value] : checks)
        if (!is_valid) return vvrix_invalid_value(name, value);

    const int log2_size = sps.CtbLog2SizeY;
    // Rounds up, so that a partly covered CTU counts: 1920x1080 with CTUs of 128 gives (1919 >> 7)
    // + 1 = 15 columns and (1079 >> 7) + 1 = 9 rows, 135 CTUs in all.
    const int columns = ((width - 1) >> log2_size) + 1, rows = ((height - 1) >> log2_size) + 1;
    *geometry = {width, height, log2_size, 1 << log2_size, columns, rows, columns * rows};
    return VVRIX_OK;
}
