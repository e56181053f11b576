// Picture and slice headers (H.266 7.3.2.8 and 7.3.7) with all that follows from them for a slice's CTUs.
#pragma once

#include <cstdint>
#include <vector>

#include "codec/vvc/decode/picture.h"
#include "codec/vvc/dsp/deblock.h"
#include "codec/vvc/syntax/aps.h"
#include "codec/vvc/syntax/parameter_sets.h"

enum { VVRIX_SLICE_B = 0, VVRIX_SLICE_P = 1, VVRIX_SLICE_I = 2 };

// The ALF elements, which either header may carry.
struct vvrix_alf_selection {
    bool enabled;
    int num_aps_ids_luma;
    uint8_t aps_id_luma[7], aps_id_chroma, cc_aps_id[2];
    bool chroma_enabled[2], cc_enabled[2];  // Cb, Cr
};

struct vvrix_picture_header {
    bool ph_gdr_or_irap_pic_flag, ph_non_ref_pic_flag, ph_gdr_pic_flag, ph_pic_output_flag;
    bool ph_inter_slice_allowed_flag, ph_intra_slice_allowed_flag;
    int ph_pic_parameter_set_id, ph_pic_order_cnt_lsb, ph_recovery_poc_cnt;
    bool ph_poc_msb_cycle_present_flag;
    uint32_t ph_poc_msb_cycle_val;

    bool ph_lmcs_enabled_flag, ph_chroma_residual_scale_flag;
    int ph_lmcs_aps_id;
    vvrix_partition_constraints partition;
    int ph_cu_qp_delta_subdiv_intra_slice, ph_cu_qp_delta_subdiv_inter_slice;
    bool ph_joint_cbcr_sign_flag;

    // Each of the disabled flags is also set where the SPS has the tool off.
    bool ph_temporal_mvp_enabled_flag, ph_mmvd_fullpel_only_flag, ph_mvd_l1_zero_flag;
    bool ph_bdof_disabled_flag, ph_dmvr_disabled_flag, ph_prof_disabled_flag;
    int MaxNumSubblockMergeCand;

    // What the PPS may move here from the slice headers.
    vvrix_alf_selection alf;
    vvrix_ref_pic_list_syntax rpl[2];
    bool ph_collocated_from_l0_flag;
    int ph_collocated_ref_idx, ph_qp_delta;
    bool ph_sao_luma_enabled_flag, ph_sao_chroma_enabled_flag;
    vvrix_deblock_params deblock;
};

// An active entry of a reference picture list. Its picture is never null and has the current one's geometry.
struct vvrix_reference {
    vvrix_picture_ref picture;
    int poc;  // differs from the current picture's: by less than 2^15, a long-term one by less than 2^30
    bool is_long_term;
};

// A slice header with all that it refers to. A slice is a run of whole tiles in tile order, and the slices of
// a picture follow each other without a gap.
struct vvrix_slice {
    const vvrix_sps* sps;
    const vvrix_pps* pps;
    const vvrix_picture_header* ph;
    vvrix_picture* picture;  // the current one

    int first_tile, num_tiles;
    int sh_slice_type;
    bool sh_no_output_of_prior_pics_flag, sh_cabac_init_flag;

    // Of the slice's type. Index 1 is the chroma tree of a dual-tree I slice.
    vvrix_partition_limits partition[2];
    int CuQpDeltaSubdiv;

    int SliceQpY;  // 0 to 63
    // Qp'Cb, Qp'Cr and Qp'CbCr by QpY, with the offsets of PPS and slice (H.266 8.7.1).
    uint8_t chroma_qp[3][VVRIX_MAX_QP + 1];
    bool sh_dep_quant_used_flag, sh_sign_data_hiding_used_flag, sh_ts_residual_coding_disabled_flag;

    vvrix_ref_pic_list_syntax rpl[2];
    int NumRefIdxActive[2];  // at least 1 for each list that the slice type uses, else 0
    vvrix_reference ref_list[2][VVRIX_MAX_ACTIVE_REFS];
    bool no_backward_pred_flag;
    bool smvd_allowed;  // all the conditions of sym_mvd_flag that don't depend on the CU
    uint8_t ref_idx_sym[2];
    bool sh_collocated_from_l0_flag;
    int sh_collocated_ref_idx;
    const vvrix_picture* col_pic;  // null without temporal motion vector prediction

    POOL_REF<vvrix_lmcs_model> lmcs;  // null unless sh_lmcs_used_flag
    bool sh_sao_luma_used_flag, sh_sao_chroma_used_flag;
    bool sh_alf_enabled_flag;
    int sh_num_alf_aps_ids_luma;
    // Each holds the filters that it is named for; null where the slice has the filter off.
    POOL_REF<vvrix_alf_aps> alf_luma[7], alf_chroma[2], alf_cc[2];
    bool sh_deblocking_filter_disabled_flag;
    vvrix_deblock_thresholds deblock_beta_tc_table[3];  // Y, Cb, Cr

    // The slice data, without emulation prevention bytes.
    const uint8_t* data;
    int data_size;
};

class vvrix_parameter_store;

// The parsers fill zeroed records and return result bits. A picture header is read in two steps, between
// which the caller activates the parameter sets that it names; only sets that vvrix_check_supported admits
// will do.
int vvrix_begin_picture_header(vvrix_picture_header* ph, vvrix_syntax_reader* reader);
int vvrix_decode_picture_header(vvrix_picture_header* ph, const vvrix_sps& sps, const vvrix_pps& pps,
                                vvrix_syntax_reader* reader);

struct vvrix_slice_source {
    int nal_unit_type;
    bool has_picture_header;  // sh_picture_header_in_slice_header_flag
    const vvrix_geometry& geometry;
    const vvrix_parameter_store& sets;
};

// Reads what follows the picture header, for a slice whose sps, pps and ph are set. Leaves the reference
// pictures to vvrix_build_ref_lists. The entry points are the sizes of all substreams but the last, with
// their emulation prevention bytes.
int vvrix_decode_slice_header(vvrix_slice* slice, const vvrix_slice_source& source,
                              vvrix_syntax_reader* reader, std::vector<int64_t>* entry_points);

// Parts of the syntax that either header may carry.
void vvrix_decode_ref_pic_lists(vvrix_ref_pic_list_syntax lists[2], const vvrix_sps& sps,
                                const vvrix_pps& pps, vvrix_syntax_reader* reader);
vvrix_alf_selection vvrix_decode_alf_selection(const vvrix_sps& sps, vvrix_syntax_reader* reader);
void vvrix_decode_deblock_override(vvrix_deblock_params* params, const vvrix_pps& pps,
                                   vvrix_syntax_reader* reader);
