// seq_parameter_set_rbsp() (H.266 7.3.2.4), top down.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>

#include "codec/vvc/syntax/parameter_sets.h"
#include "codec/vvc/syntax/reader.h"

namespace {

// Parses a sequence parameter set into a vvrix_sps. vvrix_decode_sps reads the identifiers and
// basic formats itself and calls one helper for each further group, in bitstream order; helpers
// rely on fields stored before them, such as the CTB size, bit depth and chroma format. Elements
// that aren't kept are still read, because the place of each element follows from those before it.
// Most range errors are only recorded in the reader and come out of finish(), while wrong
// alignment bits, a picture size that doesn't fit the coding blocks and a bad VUI end the parse at
// once.
constexpr int kMostSublayers = 7, kMostSubpictures = 599, kMaxDpbSize = 16;
constexpr int kLargestCodedSize = 1 << 29;  // pictures beyond the levels are refused by their PPS

// general_constraints_info(), of which one flag is checked. False when its alignment bits are wrong.
bool decode_general_constraints(vvrix_syntax_reader* reader, bool* no_gdr) {
    constexpr int kBitsBeforeNoGdr = 16, kBitsAfterNoGdr = 54;
    // Without the flag, no_gdr keeps the caller's value and only the alignment bits follow.
    if (reader->flag()) {  // gci_present_flag
        reader->skip(kBitsBeforeNoGdr);
        *no_gdr = reader->flag();
        reader->skip(kBitsAfterNoGdr);
        reader->skip(reader->u(8));  // flags of later editions
    }
    return reader->alignment_zero_bits();
}

int decode_profile_tier_level(int max_sublayers_minus1, vvrix_syntax_reader* reader, bool* no_gdr) {
    reader->skip(7 + 1 + 8 + 2);  // profile, tier, level and two flags: none is refused
    const bool constraints_aligned = decode_general_constraints(reader, no_gdr);
    // One bit for each lower sublayer tells whether it has a level byte. The bytes themselves come
    // after the alignment, so only their number is kept here: bits 101 mean two bytes to skip.
    const int sublayer_levels = std::popcount(reader->u(max_sublayers_minus1));
    if (!constraints_aligned || !reader->alignment_zero_bits())
        return vvrix_fault(kSyntaxTag, "invalid gci_alignment_zero_bits\n");
    reader->skip(8 * sublayer_levels);
    reader->skip(32 * reader->u(8));  // sub-profiles
    return VVRIX_OK;
}

// A pair of offsets that leaves no samples is dropped.
void decode_window_pair(int size, vvrix_syntax_reader* reader, int* before, int* after) {
    // The declarators are evaluated from left to right, which fixes the order of the two reads. In
    // 64 bits the sum of two large offsets can't wrap and slip past the test.
    const int64_t first = reader->ue(), second = reader->ue();
    // An offset is taken to count pairs of luma samples. For a width of 1920, offsets of 4 and 955
    // are kept, while 4 and 956 reach 960 and leave the window as it was.
    if (first + second >= size / 2) return;
    *before = static_cast<int>(first);
    *after = static_cast<int>(second);
}

void decode_picture_size(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    const int width =
        reader->checked("sps_pic_width_max_in_luma_samples", reader->ue(), 1, kLargestCodedSize);
    const int height =
        reader->checked("sps_pic_height_max_in_luma_samples", reader->ue(), 1, kLargestCodedSize);
    sps->sps_pic_width_max_in_luma_samples = width;
    sps->sps_pic_height_max_in_luma_samples = height;
    if (!reader->flag()) return;  // sps_conformance_window_flag
    decode_window_pair(width, reader, &sps->conf_win.left, &sps->conf_win.right);
    decode_window_pair(height, reader, &sps->conf_win.top, &sps->conf_win.bottom);
}

// Keeps what the slice headers need; more than one subpicture is refused later.
void decode_subpic_info(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    const int count = sps->sps_num_subpics = reader->ue_between("sps_num_subpics", 1, kMostSubpictures);
    if (count > 1) {
        const bool independent = reader->flag(), same_size = reader->flag();
        const auto bits_for = [&](int size) {
            // The bits that hold the index of the last CTB along a side. A width of 1920 with CTBs
            // of 128 gives 1919 >> 7 = 14 and so 4 bits; a side within one CTB takes none.
            return std::bit_width(unsigned(size - 1) >> sps->CtbLog2SizeY);
        };
        const int position_bits = bits_for(sps->sps_pic_width_max_in_luma_samples) +
                                  bits_for(sps->sps_pic_height_max_in_luma_samples);
        for (int i = 0; i < count; ++i) {
            // The first subpicture has no coded corner and the last no coded size, so three
            // subpictures have 1, 2 and 1 pairs of coordinates. With same_size only the first
            // one's size is present.
            const int corner_and_size = (i > 0) + (i < count - 1);
            if (!same_size || i == 0) reader->skip(corner_and_size * position_bits);
            if (!independent) reader->skip(2);
        }
    }
    sps->sps_subpic_id_len = reader->ue_between("sps_subpic_id_len", 1, 16);
    // The second flag exists only if the first is set, and the ids are in the SPS only if both
    // are.
    const bool ids_follow = reader->flag() && reader->flag();
    if (ids_follow) reader->skip(count * sps->sps_subpic_id_len);
}

void decode_order_count_and_extra_bits(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    // Four bits plus 4 reach 19, so 17 to 19 are refused. The limit of 16 also keeps the bound 32
    // - lsb_bits for the MSB cycle at 16 or more.
    const int lsb_bits = reader->checked("sps_log2_max_pic_order_cnt_lsb", reader->u(4) + 4, 4, 16);
    sps->sps_log2_max_pic_order_cnt_lsb = lsb_bits;
    sps->sps_poc_msb_cycle_flag = reader->flag();
    if (sps->sps_poc_msb_cycle_flag)
        sps->sps_poc_msb_cycle_len = reader->ue_between("sps_poc_msb_cycle_len", 1, 32 - lsb_bits);
    // The inner read gives the number of flag bytes, 0 to 3, and the outer one the flags. Each set
    // flag stands for one extra bit in the header, so their count is all that a header parser
    // needs: a byte 10100000 means two bits to skip.
    sps->NumExtraPhBits = std::popcount(reader->u(8 * reader->u(2)));
    sps->NumExtraShBits = std::popcount(reader->u(8 * reader->u(2)));
}

void decode_dpb_parameters(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    const bool for_each_sublayer = sps->sps_max_sublayers_minus1 > 0 && reader->flag();
    // The values of the lower sublayers come first, three for each, and are passed over; those of
    // the highest one are kept. With sps_max_sublayers_minus1 at 2 that skips six elements.
    if (for_each_sublayer) reader->skip_ue(3 * sps->sps_max_sublayers_minus1);
    sps->dpb.max_dec_pic_buffering = reader->ue_between("dpb_max_dec_pic_buffering", 1, kMaxDpbSize);
    sps->dpb.max_num_reorder_pics = reader->ue_up_to("dpb_max_num_reorder_pics", kMaxDpbSize - 1);
    sps->dpb.max_latency_increase_plus1 = reader->ue();
}

int decode_block_sizes(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    sps->MinCbLog2SizeY =
        reader->ue_between("sps_log2_min_luma_coding_block_size", 2, std::min(6, sps->CtbLog2SizeY));
    // Sides must be multiples of the smallest coding block and of 8 at least. A height of 1080
    // passes with blocks of 4 or 8, but with blocks of 16 it leaves a remainder of 8 and fails.
    const int unit = std::max(8, 1 << sps->MinCbLog2SizeY);
    if (sps->sps_pic_width_max_in_luma_samples % unit)
        return vvrix_fault(kSyntaxTag, "sps_pic_width_max_in_luma_samples invalid\n");
    if (sps->sps_pic_height_max_in_luma_samples % unit)
        return vvrix_fault(kSyntaxTag, "sps_pic_height_max_in_luma_samples invalid\n");

    sps->sps_partition_constraints_override_enabled_flag = reader->flag();
    vvrix_partition_constraints& partition = sps->partition;
    partition.intra_luma = vvrix_decode_partition_limits(*sps, "sps", "intra_slice_luma", reader);
    sps->sps_qtbtt_dual_tree_intra_flag = sps->sps_chroma_format_idc != 0 && reader->flag();
    // Without a dual tree, chroma has no limits of its own in the bitstream and takes over luma's.
    partition.intra_chroma = sps->sps_qtbtt_dual_tree_intra_flag
                                 ? vvrix_decode_partition_limits(*sps, "sps", "intra_slice_chroma", reader)
                                 : partition.intra_luma;
    partition.inter = vvrix_decode_partition_limits(*sps, "sps", "inter_slice", reader);
    // The largest transform is 64 only if the CTB is larger than 32 and the flag is set; with CTBs
    // of 32 the flag isn't coded.
    sps->MaxTbLog2SizeY = sps->CtbLog2SizeY > 5 && reader->flag() ? 6 : 5;
    return VVRIX_OK;
}

void decode_transform_tools(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    sps->sps_transform_skip_enabled_flag = reader->flag();
    if (sps->sps_transform_skip_enabled_flag) {
        sps->log2_transform_skip_max_size = reader->ue_between("sps_log2_transform_skip_max_size", 2, 5);
        sps->sps_bdpcm_enabled_flag = reader->flag();
    }
    sps->sps_mts_enabled_flag = reader->flag();
    sps->sps_explicit_mts_intra_enabled_flag = sps->sps_mts_enabled_flag && reader->flag();
    sps->sps_explicit_mts_inter_enabled_flag = sps->sps_mts_enabled_flag && reader->flag();
    sps->sps_lfnst_enabled_flag = reader->flag();
}

// A line through the coded points, with slope 1 before the first and behind the last.
void decode_chroma_qp_table(int bit_depth, vvrix_syntax_reader* reader, uint8_t* table) {
    // The lower bound moves down by 6 for each bit of depth above 8. For 8 bits, start + 26 lies
    // between 0 and 62, so that at least one step is left below the top of the table.
    const int start = reader->se_between("sps_qp_table_starts_minus26[i]", -26 - 6 * (bit_depth - 8), 36);
    const int points = reader->ue_up_to("num_points_in_qp_table_minus1", 36 - start) + 1;
    // Each point is two elements. Above 8 bits they are read only to get past them, and the table
    // stays unwritten.
    if (bit_depth > 8) return reader->skip_ue(2 * points);

    int qp_in = start + 26, qp_out = qp_in;
    for (int qp = 0; qp <= qp_in; ++qp) table[qp] = static_cast<uint8_t>(qp);
    for (int i = 0; i < points; ++i) {
        // The output step is coded as an XOR with the input step less 1. From QP 26, coded values
        // 3 and 1 give a run of 4 and a rise of 3 ^ 1 = 2, and the entries 27 to 30 become 27, 27,
        // 28 and 28.
        const int64_t delta_in_minus1 = reader->ue(), delta_out = delta_in_minus1 ^ reader->ue();
        const int64_t run = delta_in_minus1 + 1, rise = std::min<int64_t>(delta_out, VVRIX_MAX_QP - qp_out);
        // steps ends the writes at the last entry, while the slope still comes from the full run.
        // Both deltas can be huge, hence the 64-bit arithmetic.
        const int steps = static_cast<int>(std::min<int64_t>(run, VVRIX_MAX_QP - qp_in));
        for (int step = 1; step <= steps; ++step)
            table[qp_in + step] = static_cast<uint8_t>(table[qp_in] + (rise * step + run / 2) / run);
        qp_in += steps;
        qp_out += static_cast<int>(rise);
    }
    for (int qp = qp_in + 1; qp <= VVRIX_MAX_QP; ++qp)
        table[qp] = std::min<int>(table[qp - 1] + 1, VVRIX_MAX_QP);
}

void decode_chroma_qp_tables(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    sps->sps_joint_cbcr_enabled_flag = reader->flag();
    const bool same_table = reader->flag();
    // Tables that aren't coded become copies of the first, so all three are filled. With separate
    // tables but no joint coding, two are read and the third equals the first.
    const int coded = same_table ? 1 : sps->sps_joint_cbcr_enabled_flag ? 3 : 2;
    for (int i = 0; i < coded; ++i) decode_chroma_qp_table(sps->BitDepthY, reader, sps->ChromaQpTable[i]);
    for (int i = coded; i < 3; ++i)
        memcpy(sps->ChromaQpTable[i], sps->ChromaQpTable[0], sizeof(sps->ChromaQpTable[0]));
}

void decode_reference_lists(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    sps->sps_weighted_pred_flag = reader->flag();
    sps->sps_weighted_bipred_flag = reader->flag();
    sps->sps_long_term_ref_pics_flag = reader->flag();
    sps->sps_inter_layer_prediction_enabled_flag = sps->sps_video_parameter_set_id > 0 && reader->flag();
    sps->sps_idr_rpl_present_flag = reader->flag();
    const bool rpl1_same_as_rpl0 = reader->flag();
    for (int list = 0; list < (rpl1_same_as_rpl0 ? 1 : 2); ++list) {
        sps->sps_num_ref_pic_lists[list] = reader->ue_up_to("sps_num_ref_pic_lists[i]", VVRIX_MAX_RPLS);
        // The list parser looks at the weighting, long-term and inter-layer flags in *sps, so
        // these must be stored before the first call.
        for (int i = 0; i < sps->sps_num_ref_pic_lists[list]; ++i)
            vvrix_decode_ref_pic_list_struct(&sps->ref_pic_lists[list][i], *sps, true, reader);
    }
    if (!rpl1_same_as_rpl0) return;
    sps->sps_num_ref_pic_lists[1] = sps->sps_num_ref_pic_lists[0];
    std::copy_n(sps->ref_pic_lists[0], sps->sps_num_ref_pic_lists[0], sps->ref_pic_lists[1]);
}

// A count that is coded as its distance from the largest.
int decode_count(const char* name, int min, int max, vvrix_syntax_reader* reader) {
    // The subtraction is done in 64 bits, so an oversized element turns negative and is refused
    // instead of wrapping. With a largest count of 6, a coded 2 means 4, and a coded 7 gives -1
    // and is replaced by min.
    return reader->checked(name, max - int64_t{reader->ue()}, min, max);
}

void decode_inter_tools(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    sps->sps_ref_wraparound_enabled_flag = reader->flag();
    sps->sps_temporal_mvp_enabled_flag = reader->flag();
    sps->sps_sbtmvp_enabled_flag = sps->sps_temporal_mvp_enabled_flag && reader->flag();
    sps->sps_amvr_enabled_flag = reader->flag();
    sps->sps_bdof_enabled_flag = reader->flag();
    sps->sps_bdof_control_present_in_ph_flag = sps->sps_bdof_enabled_flag && reader->flag();
    sps->sps_smvd_enabled_flag = reader->flag();
    sps->sps_dmvr_enabled_flag = reader->flag();
    sps->sps_dmvr_control_present_in_ph_flag = sps->sps_dmvr_enabled_flag && reader->flag();
    sps->sps_mmvd_enabled_flag = reader->flag();
    sps->sps_mmvd_fullpel_only_enabled_flag = sps->sps_mmvd_enabled_flag && reader->flag();
    sps->MaxNumMergeCand = decode_count("sps_max_num_merge_cand", 1, 6, reader);
    sps->sps_sbt_enabled_flag = reader->flag();
    sps->sps_affine_enabled_flag = reader->flag();
    if (sps->sps_affine_enabled_flag) {
        // The flag serves as the lower bound: with sps_sbtmvp_enabled_flag set, at least one
        // subblock candidate is required, else the count may be 0.
        sps->MaxNumSubblockMergeCand =
            decode_count("sps_max_num_subblock_merge_cand", sps->sps_sbtmvp_enabled_flag, 5, reader);
        sps->sps_6param_affine_enabled_flag = reader->flag();
        sps->sps_affine_amvr_enabled_flag = sps->sps_amvr_enabled_flag && reader->flag();
        sps->sps_affine_prof_enabled_flag = reader->flag();
        sps->sps_prof_control_present_in_ph_flag = sps->sps_affine_prof_enabled_flag && reader->flag();
    }
    sps->sps_bcw_enabled_flag = reader->flag();
    sps->sps_ciip_enabled_flag = reader->flag();
    // This mode needs two merge candidates. With exactly two the count can only be 2 and isn't
    // coded; with six, coded values 0 to 4 mean 6 down to 2.
    sps->sps_gpm_enabled_flag = sps->MaxNumMergeCand >= 2 && reader->flag();
    if (sps->sps_gpm_enabled_flag)
        sps->MaxNumGpmMergeCand = sps->MaxNumMergeCand > 2
                                      ? decode_count("sps_max_num_gpm_cand", 2, sps->MaxNumMergeCand, reader)
                                      : 2;
    sps->Log2ParMrgLevel = reader->ue_between("sps_log2_parallel_merge_level", 2, sps->CtbLog2SizeY);
}

void decode_intra_tools(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    const int chroma_format = sps->sps_chroma_format_idc;
    sps->sps_isp_enabled_flag = reader->flag();
    sps->sps_mrl_enabled_flag = reader->flag();
    sps->sps_mip_enabled_flag = reader->flag();
    sps->sps_cclm_enabled_flag = chroma_format != 0 && reader->flag();
    // The two position flags are coded for 4:2:0 only. In other formats the first test is true,
    // which sets the flag without reading a bit.
    sps->sps_chroma_horizontal_collocated_flag = chroma_format != 1 || reader->flag();
    sps->sps_chroma_vertical_collocated_flag = chroma_format != 1 || reader->flag();
    sps->sps_palette_enabled_flag = reader->flag();
    // This depends on MaxTbLog2SizeY, which decode_block_sizes has set; the flag isn't coded with
    // transforms of 64.
    sps->sps_act_enabled_flag = chroma_format == 3 && sps->MaxTbLog2SizeY < 6 && reader->flag();
    if (sps->sps_transform_skip_enabled_flag || sps->sps_palette_enabled_flag)
        sps->sps_min_qp_prime_ts = reader->ue_up_to("sps_min_qp_prime_ts", 8);
    sps->sps_ibc_enabled_flag = reader->flag();
    if (sps->sps_ibc_enabled_flag)
        sps->MaxNumIbcMergeCand = decode_count("sps_max_num_ibc_merge_cand", 1, 6, reader);
}

void decode_quantisation_and_boundaries(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    sps->sps_ladf_enabled_flag = reader->flag();
    if (sps->sps_ladf_enabled_flag) {
        // There are 2 to 5 intervals. The lowest has one element, read next, and each further one
        // has two, so four intervals leave six elements to skip.
        const int intervals = reader->u(2) + 2;
        reader->se_between("sps_ladf_lowest_interval_qp_offset", -63, 63);
        reader->skip_ue(2 * (intervals - 1));
    }
    sps->sps_explicit_scaling_list_enabled_flag = reader->flag();
    if (sps->sps_explicit_scaling_list_enabled_flag) {
        // The flag serves as the number of bits: the element is present only with
        // sps_lfnst_enabled_flag set.
        reader->skip(sps->sps_lfnst_enabled_flag);
        if (sps->sps_act_enabled_flag && reader->flag()) reader->skip(1);
    }
    sps->sps_dep_quant_enabled_flag = reader->flag();
    sps->sps_sign_data_hiding_enabled_flag = reader->flag();
    sps->sps_virtual_boundaries_enabled_flag = reader->flag();
    // The second flag tells whether the positions are in the SPS. Each direction has a count of at
    // most 3 with as many positions behind it.
    if (sps->sps_virtual_boundaries_enabled_flag && reader->flag()) {
        reader->skip_ue(reader->ue_up_to("sps_num_ver_virtual_boundaries", 3));
        reader->skip_ue(reader->ue_up_to("sps_num_hor_virtual_boundaries", 3));
    }
}

// general_timing_hrd_parameters() and ols_timing_hrd_parameters().
void skip_timing_hrd_parameters(int max_sublayers_minus1, vvrix_syntax_reader* reader) {
    reader->skip(32 + 32);                             // num_units_in_tick, time_scale
    const int decoders = std::popcount(reader->u(2));  // NAL and VCL
    bool has_units = false;
    int buffers = 1;
    if (decoders > 0) {
        reader->skip(1);
        has_units = reader->flag();
        reader->skip(has_units ? 8 + 4 + 4 + 4 : 4 + 4);  // tick divisor and scales
        // The buffer count is coded only if there is a decoder model; otherwise it stays 1 and the
        // inner loop below runs zero times.
        buffers = reader->ue_between("hrd_cpb_cnt", 1, 32);
    }
    // Without the flag one set of parameters is coded, whatever the number of sublayers.
    const int sublayers = max_sublayers_minus1 > 0 && reader->flag() ? max_sublayers_minus1 + 1 : 1;
    for (int sublayer = 0; sublayer < sublayers; ++sublayer) {
        // If the first flag is set, the second isn't coded and counts as set. The duration follows
        // if either holds.
        const bool has_fixed_rate = reader->flag() || reader->flag();
        if (has_fixed_rate)
            reader->ue();  // elemental_duration_in_tc_minus1
        else if (decoders > 0 && buffers == 1)
            reader->skip(1);  // low_delay_hrd_flag
        // The NAL and VCL parameters have the same shape and follow each other, so one loop covers
        // both: two decoders with three buffers make six rounds, each of two or four codes and a
        // flag.
        for (int i = 0; i < decoders * buffers; ++i) {
            reader->skip_ue(has_units ? 4 : 2);
            reader->skip(1);  // cbr_flag
        }
    }
}

// vui_payload(). False when its size doesn't fit its contents.
bool decode_vui(vvrix_vui* vui, int64_t payload_size, vvrix_syntax_reader* reader) {
    // The end has to be fixed before the first read, since the size counts from the start of the
    // payload.
    const int64_t end = reader->bits_read() + 8 * payload_size;
    const bool progressive = reader->flag(), interlaced = reader->flag();
    reader->skip(2);
    if (reader->flag()) {
        reader->skip(1);  // vui_aspect_ratio_constant_flag
        vui->vui_sar = read_sample_aspect_ratio(reader);
    }
    if (reader->flag()) reader->skip(1);  // overscan
    vui->vui_colour_description_present_flag = reader->flag();
    if (vui->vui_colour_description_present_flag) {
        vui->vui_colour_primaries = reader->u(8);
        vui->vui_transfer_characteristics = reader->u(8);
        vui->vui_matrix_coeffs = reader->u(8);
        vui->vui_full_range_flag = reader->flag();
    }
    // A progressive sequence has one chroma location, while others have one for each field.
    if (reader->flag()) reader->skip_ue(progressive && !interlaced ? 1 : 2);  // chroma location

    const int64_t remaining = end - reader->bits_read();
    // Contents that fill the payload exactly are accepted, and those that run over its end are
    // not.
    if (remaining <= 0) return remaining == 0;
    // Extension data may fill the rest, so only its last bits, at most 8, are looked at. With 14
    // bits left, 6 are skipped and the other 8 must contain a 1.
    const int last_bits = static_cast<int>(std::min<int64_t>(remaining, 8));
    reader->skip(remaining - last_bits);
    return reader->u(last_bits) != 0;  // they hold vui_payload_bit_equal_to_one
}

}  // namespace

vvrix_partition_limits vvrix_decode_partition_limits(const vvrix_sps& sps, const char* prefix,
                                                     const char* kind, vvrix_syntax_reader* reader) {
    // The full name is built only for a value that will be refused, as checked() uses it just to
    // log. The cast relies on max not being negative, which holds while MinCbLog2SizeY is at most
    // CtbLog2SizeY.
    const auto read = [&](const char* element, int max) {
        const uint32_t value = reader->ue();
        char name[64] = "";
        if (value > static_cast<uint32_t>(max))
            snprintf(name, sizeof(name), "%s_%s_%s", prefix, element, kind);
        return static_cast<uint8_t>(reader->checked(name, value, 0, max));
    };
    const int size_range = sps.CtbLog2SizeY - sps.MinCbLog2SizeY;
    const uint8_t min_qt = sps.MinCbLog2SizeY + read("log2_diff_min_qt_min_cb", size_range);
    // Both maximum sizes start at the smallest quadtree size and grow only if further splits are
    // allowed. With CTBs of 128 and coding blocks of 4, a coded 1 gives min_qt 3 and a depth of up
    // to 10; a binary tree difference of 2 then gives 5, a block of 32.
    vvrix_partition_limits limits = {min_qt, min_qt, min_qt, read("max_mtt_hierarchy_depth", 2 * size_range)};
    if (limits.max_mtt_depth > 0) {
        limits.log2_max_bt_size += read("log2_diff_max_bt_min_qt", sps.CtbLog2SizeY - min_qt);
        limits.log2_max_tt_size += read("log2_diff_max_tt_min_qt", sps.CtbLog2SizeY - min_qt);
    }
    return limits;
}

// The record must come in zeroed, because many fields are assigned only if the flag that governs
// them is set.
int vvrix_decode_sps(vvrix_sps* sps, vvrix_syntax_reader* reader) {
    sps->sps_seq_parameter_set_id = reader->u(4);
    sps->sps_video_parameter_set_id = reader->u(4);
    sps->sps_max_sublayers_minus1 =
        reader->checked("sps_max_sub_layers_minus1", reader->u(3), 0, kMostSublayers - 1);
    sps->sps_chroma_format_idc = reader->u(2);
    // Two bits plus 5 reach 8, which is refused; CTBs are 32, 64 or 128 wide.
    sps->CtbLog2SizeY = reader->checked("sps_log2_ctu_size", reader->u(2) + 5, 5, 7);
    // Without a VPS the parameters must be here, so the lower bound is then 1. A 0 is recorded as
    // an error and the parse goes on as if the flag were set.
    const bool has_ptl_dpb_hrd = reader->checked("sps_ptl_dpb_hrd_params_present_flag", reader->flag(),
                                                 sps->sps_video_parameter_set_id == 0, 1);
    bool no_gdr = false;
    if (has_ptl_dpb_hrd && decode_profile_tier_level(sps->sps_max_sublayers_minus1, reader, &no_gdr))
        return vvrix_fault(kSyntaxTag, "read_profile_tile_level failed\n");
    // The constraint turns the upper bound into 0, so that a set flag contradicts it and is
    // refused.
    reader->checked("sps_gdr_enabled_flag", reader->flag(), 0, !no_gdr);
    if (reader->flag()) reader->skip(1);  // resampling is refused where a stream makes use of it
    decode_picture_size(sps, reader);
    sps->sps_num_subpics = 1;
    sps->sps_subpic_info_present_flag = reader->flag();
    if (sps->sps_subpic_info_present_flag) decode_subpic_info(sps, reader);
    sps->BitDepthY = reader->ue_between("sps_bitdepth", 8, 16);
    sps->sps_entropy_coding_sync_enabled_flag = reader->flag();
    sps->sps_entry_point_offsets_present_flag = reader->flag();
    decode_order_count_and_extra_bits(sps, reader);
    sps->dpb = {kMaxDpbSize, kMaxDpbSize - 1, 0};  // where only the VPS tells, any order may come
    if (has_ptl_dpb_hrd) decode_dpb_parameters(sps, reader);

    if (decode_block_sizes(sps, reader)) return VVRIX_FAULTY;
    decode_transform_tools(sps, reader);
    if (sps->sps_chroma_format_idc != 0) decode_chroma_qp_tables(sps, reader);
    sps->sps_sao_enabled_flag = reader->flag();
    sps->sps_alf_enabled_flag = reader->flag();
    sps->sps_ccalf_enabled_flag =
        sps->sps_alf_enabled_flag && sps->sps_chroma_format_idc != 0 && reader->flag();
    sps->sps_lmcs_enabled_flag = reader->flag();
    decode_reference_lists(sps, reader);
    decode_inter_tools(sps, reader);
    decode_intra_tools(sps, reader);
    decode_quantisation_and_boundaries(sps, reader);

    // The timing flag itself is coded only if the profile and buffer parameters are present, so
    // the order of the tests matters.
    if (has_ptl_dpb_hrd && reader->flag()) skip_timing_hrd_parameters(sps->sps_max_sublayers_minus1, reader);
    sps->sps_field_seq_flag = reader->flag();
    if (reader->flag()) {  // sps_vui_parameters_present_flag
        // The size is coded less 1 and can reach 2^32 bytes, hence 64 bits. The alignment bits
        // that follow aren't part of it, so they are read before decode_vui starts to count.
        const int64_t payload_size = int64_t{reader->ue()} + 1;
        if (!reader->alignment_zero_bits())
            return vvrix_fault(kSyntaxTag, "invalid sps_vui_alignment_zero_bits\n");
        if (!decode_vui(&sps->vui, payload_size, reader)) return vvrix_fault(kSyntaxTag, "read_vui failed\n");
    }
    sps->sps_extension_flag = reader->flag();
    return reader->finish("sps");
}
