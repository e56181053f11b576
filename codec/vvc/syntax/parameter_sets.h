// Sequence and picture parameter sets (H.266 7.3.2.4 and 7.3.2.5), as far as decoding needs them. A set is
// installed only when it is whole and within the standard's ranges, and never changes afterwards: pictures in
// flight keep theirs while a new one takes its id.
//
// Fields have the standard's names; a name without the element's _minusN holds the value with N added.
#pragma once

#include <cstdint>
#include <optional>

#include "codec/common/aspect_ratio.h"
#include "codec/common/pool.h"

class vvrix_syntax_reader;

enum {
    VVRIX_MAX_SPS = 16,
    VVRIX_MAX_PPS = 64,
    VVRIX_BIT_DEPTH = 8,  // the only one that is supported
    VVRIX_MID_GREY = 1 << (VVRIX_BIT_DEPTH - 1),
    VVRIX_MAX_QP = 63,
    VVRIX_INIT_QP_BASE = 26,  // what pps_init_qp_minus26 counts from
    VVRIX_MAX_CHROMA_QP_OFFSET = 12,
    VVRIX_MAX_CTB_SIZE = 128,
    VVRIX_MAX_RPL_ENTRIES = 29,  // MaxDpbSize + 13
    VVRIX_MAX_RPLS = 64,
    VVRIX_MAX_ACTIVE_REFS = 15,
    // Level 6.3.
    VVRIX_MAX_LUMA_SAMPLES = 80216064,
    VVRIX_MAX_PIC_SIDE = 25332,
    VVRIX_MAX_CTBS_PER_SIDE = (VVRIX_MAX_PIC_SIDE + 31) / 32,
};

// ref_pic_list_struct(), completed by a header's ref_pic_lists() where it is selected.
struct vvrix_ref_pic_list_syntax {
    struct entry {
        int32_t poc;  // short-term: its POC minus that of the current picture; long-term: its POC's low bits
        uint32_t DeltaPocMsbCycleLt;
        bool is_long_term, delta_poc_msb_cycle_present_flag;
    };

    int num_ref_entries;
    bool ltrp_in_header_flag;
    entry entries[VVRIX_MAX_RPL_ENTRIES];
};

// How one kind of coding tree may be split. Sizes are base-2 logarithms of luma samples, also for chroma.
struct vvrix_partition_limits {
    uint8_t log2_min_qt_size, log2_max_bt_size, log2_max_tt_size, max_mtt_depth;
};

struct vvrix_partition_constraints {
    vvrix_partition_limits intra_luma, intra_chroma, inter;
};

struct vvrix_window {
    int left, right, top, bottom;  // in chroma samples

    bool operator==(const vvrix_window&) const = default;
};

enum { VVRIX_COLOUR_UNSPECIFIED = 2 };

struct vvrix_vui {
    sample_aspect_ratio vui_sar;
    bool vui_colour_description_present_flag = false, vui_full_range_flag = false;
    uint8_t vui_colour_primaries = VVRIX_COLOUR_UNSPECIFIED;
    uint8_t vui_transfer_characteristics = VVRIX_COLOUR_UNSPECIFIED;
    uint8_t vui_matrix_coeffs = VVRIX_COLOUR_UNSPECIFIED;
};

// Of the highest sublayer.
struct vvrix_dpb_parameters {
    int max_dec_pic_buffering, max_num_reorder_pics;
    uint32_t max_latency_increase_plus1;
};

enum { VVRIX_CHROMA_420 = 1 };                      // sps_chroma_format_idc
enum { VVRIX_QP_CB, VVRIX_QP_CR, VVRIX_QP_JOINT };  // the chroma QP tables and offsets

struct vvrix_sps : POOLED<vvrix_sps> {
    int sps_seq_parameter_set_id, sps_video_parameter_set_id, sps_max_sublayers_minus1;
    int sps_chroma_format_idc, BitDepthY;
    int CtbLog2SizeY, MinCbLog2SizeY, MaxTbLog2SizeY;
    int sps_pic_width_max_in_luma_samples, sps_pic_height_max_in_luma_samples;
    vvrix_window conf_win;
    bool sps_subpic_info_present_flag;
    int sps_num_subpics, sps_subpic_id_len;

    bool sps_entropy_coding_sync_enabled_flag, sps_entry_point_offsets_present_flag;
    int sps_log2_max_pic_order_cnt_lsb;
    bool sps_poc_msb_cycle_flag;
    int sps_poc_msb_cycle_len, NumExtraPhBits, NumExtraShBits;
    vvrix_dpb_parameters dpb;

    bool sps_partition_constraints_override_enabled_flag, sps_qtbtt_dual_tree_intra_flag;
    vvrix_partition_constraints partition;

    bool sps_transform_skip_enabled_flag, sps_bdpcm_enabled_flag;
    int log2_transform_skip_max_size, sps_min_qp_prime_ts;  // QpPrimeTsMin = 4 + 6 * sps_min_qp_prime_ts
    bool sps_mts_enabled_flag, sps_explicit_mts_intra_enabled_flag, sps_explicit_mts_inter_enabled_flag;
    bool sps_lfnst_enabled_flag, sps_joint_cbcr_enabled_flag;
    bool sps_dep_quant_enabled_flag, sps_sign_data_hiding_enabled_flag;
    uint8_t ChromaQpTable[3][VVRIX_MAX_QP + 1];  // all three are filled, also where the stream codes one

    bool sps_sao_enabled_flag, sps_alf_enabled_flag, sps_ccalf_enabled_flag, sps_lmcs_enabled_flag;

    bool sps_long_term_ref_pics_flag, sps_idr_rpl_present_flag;
    bool sps_temporal_mvp_enabled_flag, sps_sbtmvp_enabled_flag, sps_amvr_enabled_flag;
    bool sps_bdof_enabled_flag, sps_bdof_control_present_in_ph_flag, sps_smvd_enabled_flag;
    bool sps_dmvr_enabled_flag, sps_dmvr_control_present_in_ph_flag;
    bool sps_mmvd_enabled_flag, sps_mmvd_fullpel_only_enabled_flag, sps_sbt_enabled_flag;
    bool sps_affine_enabled_flag, sps_6param_affine_enabled_flag, sps_affine_amvr_enabled_flag;
    bool sps_affine_prof_enabled_flag, sps_prof_control_present_in_ph_flag;
    bool sps_bcw_enabled_flag, sps_ciip_enabled_flag, sps_gpm_enabled_flag;
    int MaxNumMergeCand, MaxNumGpmMergeCand, MaxNumIbcMergeCand, Log2ParMrgLevel;
    int MaxNumSubblockMergeCand;  // with affine motion; the picture header has the value in force

    bool sps_isp_enabled_flag, sps_mrl_enabled_flag, sps_mip_enabled_flag, sps_cclm_enabled_flag;
    bool sps_chroma_horizontal_collocated_flag, sps_chroma_vertical_collocated_flag, sps_ibc_enabled_flag;

    // What vvrix_check_supported refuses.
    bool sps_weighted_pred_flag, sps_weighted_bipred_flag, sps_inter_layer_prediction_enabled_flag;
    bool sps_ref_wraparound_enabled_flag, sps_palette_enabled_flag, sps_act_enabled_flag,
        sps_ladf_enabled_flag;
    bool sps_explicit_scaling_list_enabled_flag, sps_virtual_boundaries_enabled_flag, sps_field_seq_flag;
    bool sps_extension_flag;

    vvrix_vui vui;
    int sps_num_ref_pic_lists[2];
    vvrix_ref_pic_list_syntax ref_pic_lists[2][VVRIX_MAX_RPLS];
};

// The tile columns, or the tile rows, of a picture.
struct vvrix_tile_bounds {
    // The CTU column or row behind a tile, in a picture that measures so many CTUs.
    int end_ctb(int tile, int picture_ctbs) const {
        return tile + 1 < count ? first_ctb[tile + 1] : picture_ctbs;
    }

    int count;
    uint16_t first_ctb[VVRIX_MAX_CTBS_PER_SIDE];
};

struct vvrix_deblock_params {
    bool disabled;
    int8_t beta_offset_div2[3], tc_offset_div2[3];  // Y, Cb, Cr
};

struct vvrix_pps : POOLED<vvrix_pps> {
    int pps_pic_parameter_set_id, pps_seq_parameter_set_id;
    int pps_pic_width_in_luma_samples, pps_pic_height_in_luma_samples;
    vvrix_window conf_win;                    // holds unless the picture has the SPS's largest size
    std::optional<vvrix_window> scaling_win;  // without one, the conformance window
    bool pps_output_flag_present_flag, pps_no_pic_partition_flag;

    int CtbLog2SizeY;  // 0 with pps_no_pic_partition_flag
    vvrix_tile_bounds tile_columns, tile_rows;
    bool pps_loop_filter_across_tiles_enabled_flag, pps_loop_filter_across_slices_enabled_flag;
    bool pps_rect_slice_flag;
    int pps_num_slices_in_pic;  // rectangular slices that the PPS lists itself, else 1

    bool pps_cabac_init_present_flag, pps_rpl1_idx_present_flag;
    int num_ref_idx_default_active[2];
    int pps_init_qp_minus26;
    bool pps_cu_qp_delta_enabled_flag, pps_chroma_tool_offsets_present_flag;
    bool pps_slice_chroma_qp_offsets_present_flag;
    int chroma_qp_offset[3];  // pps_cb_qp_offset, pps_cr_qp_offset, pps_joint_cbcr_qp_offset_value
    bool pps_deblocking_filter_override_enabled_flag;
    vvrix_deblock_params deblock;
    bool pps_dbf_info_in_ph_flag, pps_rpl_info_in_ph_flag, pps_sao_info_in_ph_flag, pps_alf_info_in_ph_flag;
    bool pps_qp_delta_info_in_ph_flag;

    // What vvrix_check_supported refuses.
    bool pps_weighted_pred_flag, pps_weighted_bipred_flag, pps_ref_wraparound_enabled_flag;
    bool pps_cu_chroma_qp_offset_list_enabled_flag;
    bool pps_picture_header_extension_present_flag, pps_slice_header_extension_present_flag,
        pps_extension_flag;
};

// The sizes that follow from an SPS and a PPS together. Width and height are multiples of 8.
struct vvrix_geometry {
    int pic_width, pic_height;  // in luma samples
    int ctb_log2_size, ctb_size;
    int pic_width_in_ctbs, pic_height_in_ctbs, pic_size_in_ctbs;

    bool operator==(const vvrix_geometry&) const = default;
};

// These fill a zeroed record and return result bits.
int vvrix_decode_sps(vvrix_sps* sps, vvrix_syntax_reader* reader);
int vvrix_decode_pps(vvrix_pps* pps, vvrix_syntax_reader* reader);

// Parts of their syntax that the headers have too. The prefix and the kind make up the elements' names.
void vvrix_decode_ref_pic_list_struct(vvrix_ref_pic_list_syntax* list, const vvrix_sps& sps, bool in_sps,
                                      vvrix_syntax_reader* reader);
vvrix_partition_limits vvrix_decode_partition_limits(const vvrix_sps& sps, const char* prefix,
                                                     const char* kind, vvrix_syntax_reader* reader);
void vvrix_decode_deblock_offsets(vvrix_deblock_params* params, const vvrix_pps& pps,
                                  vvrix_syntax_reader* reader);

// Refuses, with a message, sets that use what this decoder lacks.
int vvrix_check_supported(const vvrix_sps& sps, const vvrix_pps& pps);
// Refuses sets that don't fit each other.
int vvrix_derive_geometry(const vvrix_sps& sps, const vvrix_pps& pps, vvrix_geometry* geometry);
vvrix_window vvrix_conformance_window(const vvrix_sps& sps, const vvrix_pps& pps);
