// Video, sequence and picture parameter sets. Fields are named after the syntax elements and variables of
// H.265; an element coded with an offset (..._minus1) is stored without it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "codec/common/aspect_ratio.h"
#include "codec/common/bit_reader.h"
#include "codec/hevc/log.h"

// Limits of H.265, and those of its highest level, 6.2 (A.4.1).
constexpr int kMaxSubLayers = 7;
constexpr int kMaxDpbSize = 16;
constexpr int kMaxRefs = 16;  // of a picture, and in a reference list
constexpr int kMaxVpsCount = 16, kMaxSpsCount = 16, kMaxPpsCount = 64;
constexpr int kMaxShortTermSets = 64;
constexpr int kMaxRpsEntries = 32;  // short-term ones, and as many long-term ones
constexpr int kMaxTiles = 32;       // side by side, and one above the other
constexpr int kMaxLumaPs = 35651584;
constexpr int kMaxLumaSide = 16888;  // the square root of 8 * kMaxLumaPs

struct SCALING_LIST {
    uint8_t dc[8][6];         // [log2 of the transform size][matrixId]; rows 4 and 5 are used
    uint8_t lists[4][6][64];  // [sizeId][matrixId], raster order of a 4x4 (sizeId 0) or 8x8 matrix
};

struct SHORT_TERM_RPS {
    int NumNegativePics;
    int NumDeltaPocs;
    int DeltaPoc[kMaxRpsEntries];  // the negative ones first, both kinds nearest first
    uint8_t used_by_curr_pic[kMaxRpsEntries];
};

struct VPS {
    int vps_video_parameter_set_id;  // nothing else of it is used
};

struct VUI_PARAMETERS {
    sample_aspect_ratio sar;
    uint8_t video_signal_type_present_flag;
    uint8_t video_full_range_flag;
    uint8_t colour_primaries, transfer_characteristics, matrix_coeffs;
};

struct SPS {
    int sps_video_parameter_set_id;
    int sps_seq_parameter_set_id;
    int sps_max_sub_layers;
    int chroma_format_idc;  // 0 (4:0:0) or 1 (4:2:0)
    int pic_width_in_luma_samples, pic_height_in_luma_samples;
    int conf_win_left_offset, conf_win_right_offset, conf_win_top_offset, conf_win_bottom_offset;
    int BitDepthY, BitDepthC;  // both 8 or both 10
    int log2_max_pic_order_cnt_lsb;
    int sps_max_dec_pic_buffering[kMaxSubLayers];
    int sps_max_num_reorder_pics[kMaxSubLayers];

    int MinCbLog2SizeY, CtbLog2SizeY;
    int MinTbLog2SizeY, MaxTbLog2SizeY;
    int PicWidthInCtbsY, PicHeightInCtbsY;
    int max_transform_hierarchy_depth_inter, max_transform_hierarchy_depth_intra;

    uint8_t scaling_list_enabled_flag;
    uint8_t amp_enabled_flag;
    uint8_t sample_adaptive_offset_enabled_flag;
    uint8_t pcm_enabled_flag;
    uint8_t PcmBitDepthY, PcmBitDepthC;
    uint8_t Log2MinIpcmCbSizeY, Log2MaxIpcmCbSizeY;
    uint8_t pcm_loop_filter_disabled_flag;
    uint8_t long_term_ref_pics_present_flag;
    uint8_t sps_temporal_mvp_enabled_flag;
    uint8_t strong_intra_smoothing_enabled_flag;

    int num_short_term_ref_pic_sets;
    SHORT_TERM_RPS st_ref_pic_set[kMaxShortTermSets];
    int num_long_term_ref_pics_sps;
    uint16_t lt_ref_pic_poc_lsb_sps[kMaxRpsEntries];
    uint8_t used_by_curr_pic_lt_sps_flag[kMaxRpsEntries];

    SCALING_LIST scaling_list;
    VUI_PARAMETERS vui;
};

struct PPS {
    int pps_pic_parameter_set_id;
    int pps_seq_parameter_set_id;
    uint8_t dependent_slice_segments_enabled_flag;
    uint8_t output_flag_present_flag;
    uint8_t num_extra_slice_header_bits;
    uint8_t sign_data_hiding_enabled_flag;
    uint8_t cabac_init_present_flag;
    uint8_t constrained_intra_pred_flag;
    uint8_t transform_skip_enabled_flag;
    uint8_t cu_qp_delta_enabled_flag;
    int num_ref_idx_l0_default_active, num_ref_idx_l1_default_active;
    int init_qp;
    int diff_cu_qp_delta_depth;
    int pps_cb_qp_offset, pps_cr_qp_offset;
    uint8_t pps_slice_chroma_qp_offsets_present_flag;
    uint8_t weighted_pred_flag, weighted_bipred_flag;
    uint8_t transquant_bypass_enabled_flag;
    uint8_t tiles_enabled_flag;
    uint8_t entropy_coding_sync_enabled_flag;

    int num_tile_columns, num_tile_rows;
    uint8_t uniform_spacing_flag;
    // In CTBs. Complete once a slice header has activated the set: tiles_width and tiles_height then hold the
    // size of the picture, in CTBs, that they were derived for.
    int column_width[kMaxTiles], row_height[kMaxTiles];
    int tiles_width, tiles_height;

    uint8_t loop_filter_across_tiles_enabled_flag;
    uint8_t pps_loop_filter_across_slices_enabled_flag;
    uint8_t deblocking_filter_override_enabled_flag;
    uint8_t pps_deblocking_filter_disabled_flag;
    int pps_beta_offset, pps_tc_offset;  // the coded values times 2
    uint8_t pps_scaling_list_data_present_flag;
    uint8_t lists_modification_present_flag;
    uint8_t slice_segment_header_extension_present_flag;
    int Log2ParMrgLevel;
    SCALING_LIST scaling_list;
};

// The sets of a stream by their ids. Stored sets never change, so contexts that decode in parallel share
// them.
struct PARAMETER_SETS {
    std::array<std::shared_ptr<const VPS>, kMaxVpsCount> vps_list;
    std::array<std::shared_ptr<const SPS>, kMaxSpsCount> sps_list;
    std::array<std::shared_ptr<const PPS>, kMaxPpsCount> pps_list;
};

// The parsers return 0, or 1 after logging why the set is refused. The record comes in zeroed.
int decode_vps(const HEVRIX_LOG_CONTEXT* log, VPS* vps, RBSP_READER* reader);
int decode_sps(const HEVRIX_LOG_CONTEXT* log, SPS* sps, RBSP_READER* reader);
int decode_pps(const HEVRIX_LOG_CONTEXT* log, PPS* pps, RBSP_READER* reader);

// Finds the PPS and the SPS and VPS behind it, and completes the PPS's tile sizes for that SPS: it stores a
// new PPS record for that, since pictures in flight may use the old one. 0, or 1 after logging what is
// missing.
int activate_parameter_sets(const HEVRIX_LOG_CONTEXT* log, PARAMETER_SETS* sets, int pps_id);

// index is the set's place in the SPS's table, or num_short_term_ref_pic_sets for one coded in a slice
// header.
int decode_short_term_rps(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, SHORT_TERM_RPS* target,
                          const SPS* sps, int index);
