// pic_parameter_set_rbsp() (H.266 7.3.2.5), top down. It is compared with its SPS on activation.
#include <algorithm>

#include "codec/vvc/syntax/parameter_sets.h"
#include "codec/vvc/syntax/reader.h"

namespace {

// The offset limit is in the halved units of the _div2 elements.
constexpr int kMostSlices = 599, kMaxDeblockOffset = 12;

void decode_picture_size(vvrix_pps* pps, vvrix_syntax_reader* reader) {
    pps->pps_pic_width_in_luma_samples =
        reader->checked("pps_pic_width_in_luma_samples", reader->ue(), 1, VVRIX_MAX_PIC_SIDE);
    pps->pps_pic_height_in_luma_samples =
        reader->checked("pps_pic_height_in_luma_samples", reader->ue(), 1, VVRIX_MAX_PIC_SIDE);
    const auto offset = [&] { return reader->ue_up_to("pps_conf_win_offset", VVRIX_MAX_PIC_SIDE); };
    // Braces guarantee evaluation from left to right, so the four reads match the order left,
    // right, top, bottom.
    if (reader->flag()) pps->conf_win = {offset(), offset(), offset(), offset()};
    // Unlike the conformance offsets, these are signed: the scaling window may reach beyond the
    // picture.
    if (reader->flag())
        pps->scaling_win = vvrix_window{reader->se(), reader->se(), reader->se(), reader->se()};
}

// H.266 6.5.1: the last size that is coded repeats up to the picture's end.
void decode_tile_bounds(vvrix_tile_bounds* bounds, int coded_sizes, int picture_ctbs,
                        vvrix_syntax_reader* reader) {
    // With 10 CTUs and one coded size of 4, the tiles start at 0, 4 and 8, and the last is 2 wide.
    // There must be at least one coded size, or the loop wouldn't advance. As a size is at least
    // 1, there are no more tiles than CTUs, at most 792 a side, which the array holds.
    int size = 0;
    for (int ctb = 0; ctb < picture_ctbs; ctb += size) {
        if (bounds->count < coded_sizes)
            size = static_cast<int>(std::min<uint32_t>(reader->ue(), picture_ctbs)) + 1;
        bounds->first_ctb[bounds->count++] = static_cast<uint16_t>(ctb);
    }
    // Sizes left over once the picture is covered are still in the stream.
    reader->skip_ue(coded_sizes - bounds->count);
}

// Reads how one tile is cut into slices and returns their number.
int count_slices_in_tile(int tile_height, vvrix_syntax_reader* reader) {
    int slices = reader->ue_up_to("pps_num_exp_slices_in_tile", tile_height - 1);
    // No listed heights means that the tile is one slice.
    if (slices == 0) return 1;
    int remaining = tile_height, height = 1;
    for (int i = 0; i < slices; ++i) {
        height = reader->ue_between("pps_exp_slice_height_in_ctus", 1, tile_height);
        remaining -= height;
    }
    // Slices of the last listed height fill the rest, the final one perhaps lower: a tile of 10
    // with heights 3 and 2 leaves 5, which takes 3 more, so 5 in all. Heights that add up to more
    // than the tile leave nothing to fill.
    return slices + (std::max(remaining, 0) + height - 1) / height;
}

// Keeps only the number of slices: more than one is refused later.
void decode_rect_slices(vvrix_pps* pps, int height_in_ctbs, vvrix_syntax_reader* reader) {
    const int columns = pps->tile_columns.count, rows = pps->tile_rows.count;
    // The last slice gets what remains and isn't described, so the loop covers one fewer than the
    // count.
    const int last = (pps->pps_num_slices_in_pic = reader->ue_between("pps_num_slices", 1, kMostSlices)) - 1;
    const bool has_tile_deltas = last > 1 && reader->flag();
    int tile = 0, height_minus1 = 0;
    for (int i = 0; i < last && reader->result() == VVRIX_OK; ++i) {
        const int x = tile % columns, y = tile / columns;
        const int width = x < columns - 1 ? reader->ue_between("pps_slice_width_in_tiles", 1, columns) : 1;
        // In the bottom tile row the height can only be one tile. Elsewhere, without deltas, only
        // the slice in the first column has it coded, and the others in that row reuse it; hence
        // the variable outlives the pass.
        if (y == rows - 1)
            height_minus1 = 0;
        else if (has_tile_deltas || x == 0)
            height_minus1 = reader->ue_up_to("pps_slice_height_in_tiles_minus1", rows - 1);
        const int tile_height = pps->tile_rows.end_ctb(y, height_in_ctbs) - pps->tile_rows.first_ctb[y];
        // Only a slice of exactly one tile can be cut further. Its slices all count towards the
        // total, and the loop's own increment accounts for one of them.
        if (width == 1 && height_minus1 == 0 && tile_height > 1)
            i += count_slices_in_tile(tile_height, reader) - 1;
        if (i >= last) break;
        tile += has_tile_deltas ? reader->se() : width;
        // On reaching the right edge, tile is already at the start of the next row; taller slices
        // skip further rows. With 3 columns, a slice at tile 1 that is 2 wide and 2 high gives 1 +
        // 2 = 3, then 3 + 3 = 6, the start of the third row.
        if (!has_tile_deltas && tile % columns == 0) tile += height_minus1 * columns;
        // A coded delta may be negative or too large, and the next pass looks up tile bounds with
        // the result.
        tile = reader->checked("tile_idx", tile, 0, columns * rows - 1);
    }
}

void decode_partitioning(vvrix_pps* pps, vvrix_syntax_reader* reader) {
    // Two bits could give 8, a CTU of 256 samples, which the range excludes.
    const int log2_size = pps->CtbLog2SizeY = reader->checked("pps_log2_ctu_size", reader->u(2) + 5, 5, 7);
    // Rounds up, so a partly filled CTU counts: a width of 1920 with CTUs of 128 gives (1919 >> 7)
    // + 1 = 15.
    const int width = ((pps->pps_pic_width_in_luma_samples - 1) >> log2_size) + 1;
    const int height = ((pps->pps_pic_height_in_luma_samples - 1) >> log2_size) + 1;
    const int coded_columns = reader->ue_up_to("pps_num_exp_tile_columns_minus1", width - 1) + 1;
    const int coded_rows = reader->ue_up_to("pps_num_exp_tile_rows_minus1", height - 1) + 1;
    decode_tile_bounds(&pps->tile_columns, coded_columns, width, reader);
    decode_tile_bounds(&pps->tile_rows, coded_rows, height, reader);
    // With one tile neither flag is coded, and pps_rect_slice_flag keeps the true that the caller
    // has set.
    if (pps->tile_columns.count * pps->tile_rows.count > 1) {
        pps->pps_loop_filter_across_tiles_enabled_flag = reader->flag();
        pps->pps_rect_slice_flag = reader->flag();
    }
    const bool single_slice_per_subpic = pps->pps_rect_slice_flag && reader->flag();
    const bool lists_slices = pps->pps_rect_slice_flag && !single_slice_per_subpic;
    if (lists_slices) decode_rect_slices(pps, height, reader);
    // Left out only where the listing has shown that the picture is a single slice.
    if (!lists_slices || pps->pps_num_slices_in_pic > 1)
        pps->pps_loop_filter_across_slices_enabled_flag = reader->flag();
}

void decode_chroma_qp_offsets(vvrix_pps* pps, vvrix_syntax_reader* reader) {
    const auto offset = [&](const char* name) {
        return reader->se_between(name, -VVRIX_MAX_CHROMA_QP_OFFSET, VVRIX_MAX_CHROMA_QP_OFFSET);
    };
    pps->chroma_qp_offset[VVRIX_QP_CB] = offset("pps_cb_qp_offset");
    pps->chroma_qp_offset[VVRIX_QP_CR] = offset("pps_cr_qp_offset");
    const bool has_joint_offset = reader->flag();
    if (has_joint_offset) pps->chroma_qp_offset[VVRIX_QP_JOINT] = offset("pps_joint_cbcr_qp_offset");
    pps->pps_slice_chroma_qp_offsets_present_flag = reader->flag();
    pps->pps_cu_chroma_qp_offset_list_enabled_flag = reader->flag();
    if (!pps->pps_cu_chroma_qp_offset_list_enabled_flag) return;
    // The list's values are dropped; they are read to reach the elements behind them.
    for (int i = reader->ue_up_to("pps_chroma_qp_offset_list_len_minus1", 5); i >= 0; --i) {
        offset("pps_cb_qp_offset_list");
        offset("pps_cr_qp_offset_list");
        if (has_joint_offset) offset("pps_joint_cbcr_qp_offset_list");
    }
}

void decode_deblocking_control(vvrix_pps* pps, vvrix_syntax_reader* reader) {
    pps->pps_deblocking_filter_override_enabled_flag = reader->flag();
    pps->deblock.disabled = reader->flag();
    pps->pps_dbf_info_in_ph_flag =
        !pps->pps_no_pic_partition_flag && pps->pps_deblocking_filter_override_enabled_flag && reader->flag();
    // Needs pps_chroma_tool_offsets_present_flag to be parsed by now, as it decides whether chroma
    // offsets are coded.
    if (!pps->deblock.disabled) vvrix_decode_deblock_offsets(&pps->deblock, *pps, reader);
}

}  // namespace

void vvrix_decode_deblock_offsets(vvrix_deblock_params* params, const vvrix_pps& pps,
                                  vvrix_syntax_reader* reader) {
    // Wherever they are coded, they end up as a slice's.
    static constexpr const char* kNames[3][2] = {{"sh_luma_beta_offset_div2", "sh_luma_tc_offset_div2"},
                                                 {"sh_cb_beta_offset_div2", "sh_cb_tc_offset_div2"},
                                                 {"sh_cr_beta_offset_div2", "sh_cr_tc_offset_div2"}};
    const auto offset = [&](const char* name) {
        return static_cast<int8_t>(
            reader->checked(name, 2 * reader->se(), -2 * kMaxDeblockOffset, 2 * kMaxDeblockOffset) / 2);
    };
    // Luma has to come first, because Cb and Cr copy its offsets when they have none of their own.
    for (int c = 0; c < 3; ++c) {
        const bool is_coded = c == 0 || pps.pps_chroma_tool_offsets_present_flag;
        params->beta_offset_div2[c] = is_coded ? offset(kNames[c][0]) : params->beta_offset_div2[0];
        params->tc_offset_div2[c] = is_coded ? offset(kNames[c][1]) : params->tc_offset_div2[0];
    }
}

int vvrix_decode_pps(vvrix_pps* pps, vvrix_syntax_reader* reader) {
    pps->pps_pic_parameter_set_id = reader->u(6);
    pps->pps_seq_parameter_set_id = reader->u(4);
    reader->skip(1);  // pps_mixed_nalu_types_in_pic_flag needs subpictures
    decode_picture_size(pps, reader);
    pps->pps_output_flag_present_flag = reader->flag();
    pps->pps_no_pic_partition_flag = reader->flag();
    if (reader->flag()) {  // pps_subpic_id_mapping_present_flag
        const int count =
            pps->pps_no_pic_partition_flag ? 1 : reader->ue_between("pps_num_subpics", 1, kMostSlices);
        // Passes over all the ids at once: 4 subpictures with ids of 8 bits make 32 bits.
        reader->skip(count * (reader->ue_up_to("pps_subpic_id_len_minus1", 15) + 1));
    }
    // These defaults must stand before the partitioning is parsed, which replaces them only where
    // the stream has the elements.
    pps->pps_rect_slice_flag = true;
    pps->pps_num_slices_in_pic = 1;
    if (pps->pps_no_pic_partition_flag)
        pps->tile_columns.count = pps->tile_rows.count = 1;
    else
        decode_partitioning(pps, reader);

    pps->pps_cabac_init_present_flag = reader->flag();
    pps->num_ref_idx_default_active[0] =
        reader->ue_between("pps_num_ref_idx_l0_default_active", 1, VVRIX_MAX_ACTIVE_REFS);
    pps->num_ref_idx_default_active[1] =
        reader->ue_between("pps_num_ref_idx_l1_default_active", 1, VVRIX_MAX_ACTIVE_REFS);
    pps->pps_rpl1_idx_present_flag = reader->flag();
    pps->pps_weighted_pred_flag = reader->flag();
    pps->pps_weighted_bipred_flag = reader->flag();
    pps->pps_ref_wraparound_enabled_flag = reader->flag();
    // The flag serves as the count: one number to skip if set, else none.
    reader->skip_ue(pps->pps_ref_wraparound_enabled_flag);
    pps->pps_init_qp_minus26 = reader->se();
    pps->pps_cu_qp_delta_enabled_flag = reader->flag();
    pps->pps_chroma_tool_offsets_present_flag = reader->flag();
    if (pps->pps_chroma_tool_offsets_present_flag) decode_chroma_qp_offsets(pps, reader);
    if (reader->flag()) decode_deblocking_control(pps, reader);

    // Without partitioning these flags aren't coded and stay false, so the picture header doesn't
    // carry the elements.
    if (!pps->pps_no_pic_partition_flag) {
        pps->pps_rpl_info_in_ph_flag = reader->flag();
        pps->pps_sao_info_in_ph_flag = reader->flag();
        pps->pps_alf_info_in_ph_flag = reader->flag();
        const bool is_weighted = pps->pps_weighted_pred_flag || pps->pps_weighted_bipred_flag;
        reader->skip(is_weighted && pps->pps_rpl_info_in_ph_flag);  // pps_wp_info_in_ph_flag
        pps->pps_qp_delta_info_in_ph_flag = reader->flag();
    }
    // Extensions are only noted here, for vvrix_check_supported; their data isn't parsed.
    pps->pps_picture_header_extension_present_flag = reader->flag();
    pps->pps_slice_header_extension_present_flag = reader->flag();
    pps->pps_extension_flag = reader->flag();
    return reader->finish("pps");
}
