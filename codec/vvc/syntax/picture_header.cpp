// picture_header_structure() (H.266 7.3.2.8), without the elements of tools that are refused.
#include <iterator>

#include "codec/vvc/syntax/reader.h"
#include "codec/vvc/syntax/slice_header.h"

namespace {

// Here and below, a flag stands behind && so that its bit is read only where the stream has it.
// Swapping the operands would shift everything that follows.
void decode_order_count(vvrix_picture_header* ph, const vvrix_sps& sps, vvrix_syntax_reader* reader) {
    const int lsb_bits = sps.sps_log2_max_pic_order_cnt_lsb;
    ph->ph_pic_order_cnt_lsb = reader->u(lsb_bits);
    if (ph->ph_gdr_pic_flag) ph->ph_recovery_poc_cnt = reader->ue_up_to("ph_recovery_poc_cnt", 1 << lsb_bits);
    // These bits have no use here, but the reader must get past them.
    reader->skip(sps.NumExtraPhBits);
    ph->ph_poc_msb_cycle_present_flag = sps.sps_poc_msb_cycle_flag && reader->flag();
    if (ph->ph_poc_msb_cycle_present_flag) ph->ph_poc_msb_cycle_val = reader->u(sps.sps_poc_msb_cycle_len);
}

// The limits must be those in force for the picture, since they set the range: with a CTB size of
// 7, a smallest quadtree size of 3 and a depth of 3, the value may reach 2 * (7 - 3 + 3) = 14.
// Without QP deltas nothing is read.
int decode_qp_delta_subdiv(const char* name, const vvrix_sps& sps, const vvrix_pps& pps,
                           const vvrix_partition_limits& limits, vvrix_syntax_reader* reader) {
    if (!pps.pps_cu_qp_delta_enabled_flag) return 0;
    return reader->ue_up_to(name, 2 * (sps.CtbLog2SizeY - limits.log2_min_qt_size + limits.max_mtt_depth));
}

void decode_partitioning(vvrix_picture_header* ph, const vvrix_sps& sps, const vvrix_pps& pps,
                         vvrix_syntax_reader* reader) {
    // The reference is to the header's own copy, so overrides don't touch the shared SPS.
    vvrix_partition_constraints& partition = ph->partition = sps.partition;
    const bool overrides = sps.sps_partition_constraints_override_enabled_flag && reader->flag();
    if (ph->ph_intra_slice_allowed_flag) {
        if (overrides) {
            partition.intra_luma = vvrix_decode_partition_limits(sps, "ph", "intra_slice_luma", reader);
            // With a single tree, chroma has no limits of its own in the stream and follows luma.
            partition.intra_chroma =
                sps.sps_qtbtt_dual_tree_intra_flag
                    ? vvrix_decode_partition_limits(sps, "ph", "intra_slice_chroma", reader)
                    : partition.intra_luma;
        }
        ph->ph_cu_qp_delta_subdiv_intra_slice = decode_qp_delta_subdiv(
            "ph_cu_qp_delta_subdiv_intra_slice", sps, pps, partition.intra_luma, reader);
    }
    if (ph->ph_inter_slice_allowed_flag) {
        if (overrides) partition.inter = vvrix_decode_partition_limits(sps, "ph", "inter_slice", reader);
        ph->ph_cu_qp_delta_subdiv_inter_slice =
            decode_qp_delta_subdiv("ph_cu_qp_delta_subdiv_inter_slice", sps, pps, partition.inter, reader);
    }
}

// Relies on the reference lists being parsed already if the picture header carries them.
void decode_inter_tools(vvrix_picture_header* ph, const vvrix_sps& sps, const vvrix_pps& pps,
                        vvrix_syntax_reader* reader) {
    const bool has_lists = pps.pps_rpl_info_in_ph_flag;
    // When the slice headers carry the lists, their lengths aren't known yet; the flags are then
    // coded as if list 1 had entries.
    const bool may_have_list1 = !has_lists || ph->rpl[1].num_ref_entries > 0;
    ph->ph_temporal_mvp_enabled_flag = sps.sps_temporal_mvp_enabled_flag && reader->flag();
    if (ph->ph_temporal_mvp_enabled_flag && has_lists) {
        ph->ph_collocated_from_l0_flag = !may_have_list1 || reader->flag();
        // The index counts within the list just chosen, and is coded only if there is a choice.
        const int entries = ph->rpl[ph->ph_collocated_from_l0_flag ? 0 : 1].num_ref_entries;
        if (entries > 1) ph->ph_collocated_ref_idx = reader->ue_up_to("ph_collocated_ref_idx", entries - 1);
    }
    // Without affine motion, the one possible candidate is the subblock temporal one, so the
    // condition itself gives 1 or 0.
    ph->MaxNumSubblockMergeCand = sps.sps_affine_enabled_flag
                                      ? sps.MaxNumSubblockMergeCand
                                      : sps.sps_sbtmvp_enabled_flag && ph->ph_temporal_mvp_enabled_flag;
    ph->ph_mmvd_fullpel_only_flag = sps.sps_mmvd_fullpel_only_enabled_flag && reader->flag();

    // An empty list 1 rules out bi-prediction; the flag is then not coded and counts as set, which
    // for BDOF and DMVR means disabled.
    const auto flag_or_set = [&] { return !may_have_list1 || reader->flag(); };
    ph->ph_mvd_l1_zero_flag = flag_or_set();
    ph->ph_bdof_disabled_flag =
        sps.sps_bdof_control_present_in_ph_flag ? flag_or_set() : !sps.sps_bdof_enabled_flag;
    ph->ph_dmvr_disabled_flag =
        sps.sps_dmvr_control_present_in_ph_flag ? flag_or_set() : !sps.sps_dmvr_enabled_flag;
    ph->ph_prof_disabled_flag =
        sps.sps_prof_control_present_in_ph_flag ? reader->flag() : !sps.sps_affine_prof_enabled_flag;
}

}  // namespace

// Returns a zeroed selection, with no further bits read, when the filter is off.
vvrix_alf_selection vvrix_decode_alf_selection(const vvrix_sps& sps, vvrix_syntax_reader* reader) {
    constexpr int kIdBits = 3;
    vvrix_alf_selection alf = {};
    alf.enabled = reader->flag();
    if (!alf.enabled) return alf;
    alf.num_aps_ids_luma = reader->u(3);
    for (int i = 0; i < std::ssize(alf.aps_id_luma) && i < alf.num_aps_ids_luma; ++i)
        alf.aps_id_luma[i] = reader->u(kIdBits);
    for (bool& enabled : alf.chroma_enabled) enabled = reader->flag();
    // Cb and Cr share one APS for this filter, so both flags are read before the id. The
    // cross-component filter below has an id for each.
    if (alf.chroma_enabled[0] || alf.chroma_enabled[1]) alf.aps_id_chroma = reader->u(kIdBits);
    for (int c = 0; c < 2 && sps.sps_ccalf_enabled_flag; ++c) {
        alf.cc_enabled[c] = reader->flag();
        if (alf.cc_enabled[c]) alf.cc_aps_id[c] = reader->u(kIdBits);
    }
    return alf;
}

// The caller passes the inherited parameters in; they stay as they are if the stream has no
// override.
void vvrix_decode_deblock_override(vvrix_deblock_params* params, const vvrix_pps& pps,
                                   vvrix_syntax_reader* reader) {
    if (!reader->flag()) return;  // deblocking_params_present_flag
    // Where the PPS disables deblocking, an override can only turn it on, so no flag is coded and
    // the offsets follow.
    params->disabled = !pps.deblock.disabled && reader->flag();
    if (!params->disabled) vvrix_decode_deblock_offsets(params, pps, reader);
}

// Stops after the PPS id, because the rest can't be parsed without that PPS and its SPS. The
// caller looks them up and continues with vvrix_decode_picture_header on the same reader.
int vvrix_begin_picture_header(vvrix_picture_header* ph, vvrix_syntax_reader* reader) {
    ph->ph_gdr_or_irap_pic_flag = reader->flag();
    ph->ph_non_ref_pic_flag = reader->flag();
    ph->ph_gdr_pic_flag = ph->ph_gdr_or_irap_pic_flag && reader->flag();
    ph->ph_inter_slice_allowed_flag = reader->flag();
    // A picture without inter slices must allow intra ones, so the flag is coded only if inter
    // slices are allowed.
    ph->ph_intra_slice_allowed_flag = !ph->ph_inter_slice_allowed_flag || reader->flag();
    const uint32_t pps_id = reader->ue();
    if (pps_id >= VVRIX_MAX_PPS) return vvrix_fault(kSyntaxTag, "pps_id in picture header out of range\n");
    ph->ph_pic_parameter_set_id = static_cast<int>(pps_id);
    return VVRIX_OK;
}

int vvrix_decode_picture_header(vvrix_picture_header* ph, const vvrix_sps& sps, const vvrix_pps& pps,
                                vvrix_syntax_reader* reader) {
    decode_order_count(ph, sps, reader);
    if (sps.sps_alf_enabled_flag && pps.pps_alf_info_in_ph_flag)
        ph->alf = vvrix_decode_alf_selection(sps, reader);
    ph->ph_lmcs_enabled_flag = sps.sps_lmcs_enabled_flag && reader->flag();
    if (ph->ph_lmcs_enabled_flag) {
        ph->ph_lmcs_aps_id = reader->u(2);
        ph->ph_chroma_residual_scale_flag = reader->flag();
    }
    // Coded only for reference pictures, and only if the PPS announces it; otherwise the picture
    // is for output.
    ph->ph_pic_output_flag = !pps.pps_output_flag_present_flag || ph->ph_non_ref_pic_flag || reader->flag();
    if (pps.pps_rpl_info_in_ph_flag) vvrix_decode_ref_pic_lists(ph->rpl, sps, pps, reader);
    decode_partitioning(ph, sps, pps, reader);
    if (ph->ph_inter_slice_allowed_flag) decode_inter_tools(ph, sps, pps, reader);

    // Keeps the resulting QP within 0 to 63: with pps_init_qp_minus26 = 6 the start is 32, and the
    // delta may run from -32 to 31.
    const int init_qp = VVRIX_INIT_QP_BASE + pps.pps_init_qp_minus26;
    if (pps.pps_qp_delta_info_in_ph_flag)
        ph->ph_qp_delta = reader->se_between("ph_qp_delta", -init_qp, VVRIX_MAX_QP - init_qp);
    ph->ph_joint_cbcr_sign_flag = sps.sps_joint_cbcr_enabled_flag && reader->flag();
    if (sps.sps_sao_enabled_flag && pps.pps_sao_info_in_ph_flag) {
        ph->ph_sao_luma_enabled_flag = reader->flag();
        ph->ph_sao_chroma_enabled_flag = reader->flag();
    }
    // The PPS values come first, as the override may leave them or replace only some.
    ph->deblock = pps.deblock;
    if (pps.pps_dbf_info_in_ph_flag) vvrix_decode_deblock_override(&ph->deblock, pps, reader);
    return reader->result();
}
