// The slice segment header (H.265 7.3.6.1), fields named after its syntax elements and variables.
#pragma once

#include <vector>

#include "codec/hevc/parameter_sets.h"

enum { SLICE_B = 0, SLICE_P = 1, SLICE_I = 2 };

struct LONG_TERM_RPS {
    int count;
    int PocLt[kMaxRpsEntries];  // the whole POC where delta_poc_msb_present_flag is set, else its low bits
    uint8_t UsedByCurrPicLt[kMaxRpsEntries];
    uint8_t delta_poc_msb_present_flag[kMaxRpsEntries];
};

struct PRED_WEIGHT_TABLE {
    uint8_t luma_log2_weight_denom;
    int16_t chroma_log2_weight_denom;
    int16_t LumaWeight[2][kMaxRefs];  // [list][reference index]
    int16_t ChromaWeight[2][kMaxRefs][2];
    int16_t luma_offset[2][kMaxRefs];  // offsets in 8-bit sample units
    int16_t ChromaOffset[2][kMaxRefs][2];
};

struct SLICE_HEADER {
    int slice_pic_parameter_set_id;
    int slice_seg_addr;
    int SliceAddrRs;
    int PicOrderCntVal;
    uint8_t first_slice_seg_in_pic_flag;
    uint8_t no_output_of_prior_pics_flag;
    uint8_t dependent_slice_segment_flag;
    uint8_t pic_output_flag;
    int slice_type;
    int slice_pic_order_cnt_lsb;
    SHORT_TERM_RPS short_term_rps;
    LONG_TERM_RPS long_term_rps;
    uint8_t slice_temporal_mvp_enabled_flag;
    uint8_t slice_sao_luma_flag, slice_sao_chroma_flag;
    int num_ref_idx_l0_active, num_ref_idx_l1_active;
    uint8_t ref_pic_list_modification_flag_l0, ref_pic_list_modification_flag_l1;
    uint8_t list_entry_l0[kMaxRefs], list_entry_l1[kMaxRefs];
    uint8_t mvd_l1_zero_flag;
    uint8_t cabac_init_flag;
    uint8_t collocated_from_l0_flag;
    int collocated_ref_idx;
    PRED_WEIGHT_TABLE pred_weight_table;
    int MaxNumMergeCand;
    int slice_qp_delta;
    int SliceQpY;
    int slice_cb_qp_offset, slice_cr_qp_offset;
    uint8_t slice_deblocking_filter_disabled_flag;
    uint8_t slice_loop_filter_across_slices_enabled_flag;
    int slice_beta_offset, slice_tc_offset;  // the coded values times 2
    uint8_t NoBackwardPredFlag;  // set with the reference lists: no reference follows in output order
};

// Parses the header into the record that the segment before it left, whose fields a dependent segment keeps.
// entry_points gets entry_point_offset_minus1 of each further substream. starts_sequence tells whether the
// picture order count begins anew. 0, or 1 after logging why the header is refused.
int decode_slice_header(const HEVRIX_LOG_CONTEXT* log, PARAMETER_SETS* sets, RBSP_READER* reader,
                        SLICE_HEADER* header, std::vector<uint32_t>* entry_points, int nal_unit_type,
                        bool starts_sequence, int prev_tid0_poc);

// Whether the next picture's order count is derived from a picture of this type (H.265 8.3.1).
bool updates_prev_tid0_poc(int nal_unit_type, int temporal_id);
