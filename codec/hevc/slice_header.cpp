/*
 * Reads a slice segment header field by field from the bit reader into a SLICE_HEADER that
 * outlives the call. The order of reads is the syntax itself: one skipped or doubled bit shifts
 * all later fields. decode_slice_header picks the parameter sets first, since they decide which
 * fields exist, and hands an independent segment to decode_independent_part, which resets
 * conditional fields before reading them. A dependent segment bypasses that step and so keeps the
 * previous values. Failures are logged and passed up as 1, and may leave the record partly
 * overwritten.
 */
#include "codec/hevc/slice_header.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "codec/hevc/nal.h"

namespace {

// Ceil(Log2(count)), the length of an index below count.
int index_bits(int count) { return std::bit_width(static_cast<unsigned>(count - 1)); }

// H.265 8.3.1.
int derive_poc(const SPS& sps, int lsb, int prev_tid0_poc, bool starts_sequence) {
    // With no earlier picture to count from, the high part is zero and the low bits are the whole
    // count.
    if (starts_sequence) return lsb;
    const int max_lsb = 1 << sps.log2_max_pic_order_cnt_lsb;
    const int prev_lsb = prev_tid0_poc & (max_lsb - 1);
    int64_t msb = int64_t{prev_tid0_poc} - prev_lsb;
    // The low bits wrap, so a jump of half the range or more is taken as a wrap. With max_lsb 256
    // and a previous count of 250, lsb 4 is 246 below, so msb rises from 0 to 256 and the result
    // is 260. In the other direction, a previous count of 260 (lsb 4) and lsb 250 lower msb from
    // 256 to 0, giving 250.
    if (lsb < prev_lsb && prev_lsb - lsb >= max_lsb / 2)
        msb += max_lsb;
    else if (lsb > prev_lsb && lsb - prev_lsb > max_lsb / 2)
        msb -= max_lsb;
    return static_cast<int>(msb + lsb);
}

// The long-term part of the slice header (H.265 7.3.6.1, 7.4.7.1).
int decode_long_term_rps(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, const SPS& sps,
                         SLICE_HEADER* header) {
    LONG_TERM_RPS* rps = &header->long_term_rps;
    const uint32_t num_sps = sps.num_long_term_ref_pics_sps > 0 ? reader->ue() : 0;
    const uint32_t num_pics = reader->ue();
    // The sum is taken in 64 bits, so two huge counts can't wrap to a small one and pass. This
    // check bounds the writes to the rps arrays in the loop below.
    if (uint64_t{num_sps} + num_pics > kMaxRpsEntries)
        return hevrix_fail(log, "too many long term ref pics\n");
    rps->count = num_sps + num_pics;

    uint32_t msb_cycle = 0;
    for (uint32_t i = 0; i < num_sps + num_pics; ++i) {
        if (i < num_sps) {
            // Entries listed in the SPS are coded first, as an index into its table. Those spelled
            // out in the slice follow, so i alone tells the two kinds apart.
            const uint32_t index = reader->u(index_bits(sps.num_long_term_ref_pics_sps));
            rps->PocLt[i] = sps.lt_ref_pic_poc_lsb_sps[index];
            rps->UsedByCurrPicLt[i] = sps.used_by_curr_pic_lt_sps_flag[index];
        } else {
            rps->PocLt[i] = reader->u(sps.log2_max_pic_order_cnt_lsb);
            rps->UsedByCurrPicLt[i] = reader->flag();
        }
        // The cycles of both kinds add up separately (equation 7-52).
        if (i == 0 || i == num_sps) msb_cycle = 0;
        rps->delta_poc_msb_present_flag[i] = reader->flag();
        if (rps->delta_poc_msb_present_flag[i]) {
            // The cycle counts steps back in the high part of the order count and carries over
            // from entry to entry, also across entries without one. With 8 low bits, a current
            // count of 300 has lsb 44 and high part 256. An entry with low bits 10 and cycle 1
            // becomes 10 + 256 - 256 = 10.
            msb_cycle += reader->ue();
            // Unsigned arithmetic: a hostile cycle wraps and finds no picture.
            rps->PocLt[i] += static_cast<uint32_t>(header->PicOrderCntVal - header->slice_pic_order_cnt_lsb) -
                             (msb_cycle << sps.log2_max_pic_order_cnt_lsb);
        }
    }
    return 0;
}

// H.265 7.3.6.3, 7.4.7.3.
int decode_pred_weight_table(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, const SPS& sps,
                             SLICE_HEADER* header) {
    PRED_WEIGHT_TABLE* table = &header->pred_weight_table;
    const uint32_t luma_denom = reader->ue();
    if (luma_denom > 7) return hevrix_fail(log, "luma_log2_weight_denom decode failed!\n");
    table->luma_log2_weight_denom = luma_denom;
    const bool has_chroma = sps.chroma_format_idc != 0;
    if (has_chroma) {
        // The chroma denominator is coded as a difference from the luma one, so it can be negative
        // before the check. Both are held to 0..7 because they serve as shift counts here.
        const int chroma_denom = int(luma_denom) + reader->se();
        if (chroma_denom < 0 || chroma_denom > 7)
            return hevrix_fail(log, "chroma_log2_weight_denom decode failed!\n");
        table->chroma_log2_weight_denom = chroma_denom;
    }
    const int luma_one = 1 << table->luma_log2_weight_denom;
    const int chroma_one = 1 << table->chroma_log2_weight_denom;

    // Values beyond the standard's range are cut: the prediction kernels' arithmetic relies on it.
    const auto read_weight = [reader] { return std::clamp(reader->se(), -128, 127); };
    // Adds up the flags of both lists: 1 for a luma flag and 2 for a chroma flag, which covers two
    // components. The total is tested against the limit of 24 after the table is read. Eight
    // references with both flags give 24 and pass, nine give 27 and are refused.
    int signalled = 0;
    const int active[2] = {header->num_ref_idx_l0_active, header->num_ref_idx_l1_active};
    for (int list = 0; list < 2; ++list) {
        bool luma_flag[kMaxRefs], chroma_flag[kMaxRefs] = {};
        // All luma flags of a list are coded ahead of all its chroma flags, and both ahead of the
        // first weight. These loops can't be merged with each other or with the one that reads the
        // weights.
        for (int i = 0; i < active[list]; ++i) signalled += luma_flag[i] = reader->flag();
        if (has_chroma)
            for (int i = 0; i < active[list]; ++i) signalled += 2 * (chroma_flag[i] = reader->flag());
        for (int i = 0; i < active[list]; ++i) {
            // Without a flag the weight stands for 1.0, which is 1 << denominator, and the offset
            // is 0. Coded weights are differences from that: with denominator 6, a value of -4
            // gives 64 - 4 = 60.
            table->LumaWeight[list][i] = luma_one;
            table->luma_offset[list][i] = 0;
            if (luma_flag[i]) {
                table->LumaWeight[list][i] += read_weight();
                table->luma_offset[list][i] = read_weight();
            }
            for (int c = 0; c < 2; ++c) {
                table->ChromaWeight[list][i][c] = chroma_one;
                table->ChromaOffset[list][i][c] = 0;
                if (!chroma_flag[i]) continue;
                // The offset is coded relative to a prediction that keeps mid-grey 128 in place
                // under the weight, so the weight has to be final first. With denominator 6,
                // weight 60 and delta 5, the offset is 128 + 5 - (128 * 60 >> 6) = 133 - 120 = 13.
                // With the default weight the prediction cancels out and the offset equals delta.
                const int weight = table->ChromaWeight[list][i][c] += read_weight();
                const int delta = std::clamp(reader->se(), -512, 511);
                table->ChromaOffset[list][i][c] =
                    std::clamp(128 + delta - ((128 * weight) >> table->chroma_log2_weight_denom), -128, 127);
            }
        }
    }
    if (signalled > 24) return hevrix_fail(log, "total_signal_weighted_flags value invalid !\n");
    return 0;
}

// Reads where the further substreams of the segment begin, as lengths minus 1. A count of zero is
// normal and ends the syntax here: the length field is then absent, and entry_points stays as the
// caller cleared it.
int decode_entry_points(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, const SPS& sps, const PPS& pps,
                        std::vector<uint32_t>* entry_points) {
    const uint32_t count = reader->ue();
    const int limit =
        pps.tiles_enabled_flag ? sps.PicWidthInCtbsY * sps.PicHeightInCtbsY : sps.PicHeightInCtbsY;
    // A wavefront has one substream per CTB row and a tile holds at least one CTB. The first
    // substream has no entry, hence a count equal to the limit is already too large.
    if (count >= uint32_t(limit)) return hevrix_fail(log, "num_entry_point_offset out of range\n");
    if (count == 0) return 0;
    const uint32_t length_minus1 = reader->ue();
    if (length_minus1 > 31) return hevrix_fail(log, "offset_len out of range\n");
    // Checked before the resize, so that the memory taken stays in proportion to the data at hand.
    // Three offsets of 10 bits need 30 bits left.
    if (reader->bits_left() < int64_t{count} * (length_minus1 + 1))
        return hevrix_fail(log, "num_entry_point_offset out of range\n");
    entry_points->resize(count);
    for (uint32_t& offset : *entry_points) offset = reader->u(length_minus1 + 1);
    return 0;
}

// The pictures that stay for reference.
int decode_reference_sets(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, const SPS& sps,
                          SLICE_HEADER* header) {
    const int num_sets = sps.num_short_term_ref_pic_sets;
    // The slice either points at a set of the SPS or carries its own. Its own gets the index
    // num_sets, one past the last set of the SPS.
    if (reader->flag()) {  // short_term_ref_pic_set_sps_flag
        if (num_sets == 0) return hevrix_fail(log, "No ref pic set list in sps\n");
        header->short_term_rps = sps.st_ref_pic_set[reader->u(index_bits(num_sets))];
    } else if (decode_short_term_rps(log, reader, &header->short_term_rps, &sps, num_sets))
        return hevrix_fail(log, "decode_short_term_rps failed!");
    if (sps.long_term_ref_pics_present_flag && decode_long_term_rps(log, reader, sps, header))
        return hevrix_fail(log, "invalid long term rps\n");
    return 0;
}

// What only P and B slices have.
int decode_inter_part(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, const SPS& sps, const PPS& pps,
                      SLICE_HEADER* header) {
    const bool is_b = header->slice_type == SLICE_B;
    // A P slice keeps l1 at 0, so the loops over list 1, here and in decode_pred_weight_table, do
    // nothing for it.
    uint32_t l0 = pps.num_ref_idx_l0_default_active, l1 = is_b ? pps.num_ref_idx_l1_default_active : 0;
    if (reader->flag()) {  // num_ref_idx_active_override_flag
        // Declarators are evaluated from left to right, which puts the list 0 count first as in
        // the bitstream. Both values are checked before 1 is added, so the largest code can't wrap
        // to an empty list.
        const uint32_t l0_minus1 = reader->ue(), l1_minus1 = is_b ? reader->ue() : 0;
        if (l0_minus1 >= kMaxRefs || l1_minus1 >= kMaxRefs) return hevrix_fail(log, "too many ref pics\n");
        l0 = l0_minus1 + 1;
        l1 = is_b ? l1_minus1 + 1 : 0;
    }
    header->num_ref_idx_l0_active = l0;
    header->num_ref_idx_l1_active = l1;

    const SHORT_TERM_RPS& short_term = header->short_term_rps;
    const LONG_TERM_RPS& long_term = header->long_term_rps;
    // Counts the pictures this slice may really use, leaving out those only kept for later ones.
    // Both sets must be complete by now. An IDR picture has them empty, so a P or B slice in it is
    // refused below.
    const int num_pic_total_curr =
        std::count(short_term.used_by_curr_pic, short_term.used_by_curr_pic + short_term.NumDeltaPocs, 1) +
        std::count(long_term.UsedByCurrPicLt, long_term.UsedByCurrPicLt + long_term.count, 1);
    if (num_pic_total_curr == 0) return hevrix_fail(log, "no ref frames\n");
    // With a single candidate there is nothing to reorder and the syntax has no flags. Otherwise
    // each entry is an index among the candidates: five of them take index_bits(5) = 3 bits.
    if (pps.lists_modification_present_flag && num_pic_total_curr > 1) {
        const int bits = index_bits(num_pic_total_curr);
        header->ref_pic_list_modification_flag_l0 = reader->flag();
        if (header->ref_pic_list_modification_flag_l0)
            for (uint32_t i = 0; i < l0; ++i) header->list_entry_l0[i] = reader->u(bits);
        if (is_b) header->ref_pic_list_modification_flag_l1 = reader->flag();
        if (header->ref_pic_list_modification_flag_l1)
            for (uint32_t i = 0; i < l1; ++i) header->list_entry_l1[i] = reader->u(bits);
    }
    if (is_b) header->mvd_l1_zero_flag = reader->flag();
    if (pps.cabac_init_present_flag) header->cabac_init_flag = reader->flag();
    if (header->slice_temporal_mvp_enabled_flag) {
        // A P slice has no such flag and relies on the default of 1 set by the caller, which
        // selects list 0. The index is coded just when the chosen list has more than one entry,
        // else it is 0.
        if (is_b) header->collocated_from_l0_flag = reader->flag();
        const uint32_t count = header->collocated_from_l0_flag ? l0 : l1;
        const uint32_t index = count > 1 ? reader->ue() : 0;
        if (index >= count) return hevrix_fail(log, "invalid collocated_ref_idx\n");
        header->collocated_ref_idx = index;
    }
    if ((is_b ? pps.weighted_bipred_flag : pps.weighted_pred_flag) &&
        decode_pred_weight_table(log, reader, sps, header))
        return hevrix_fail(log, "decode pred weight table failed\n");
    // Coded as the distance from 5, so that 0..4 give 5 down to 1 candidates.
    const uint32_t five_minus_max_num_merge_cand = reader->ue();
    if (five_minus_max_num_merge_cand > 4)
        return hevrix_fail(log, "invalid number of merging MVP candidates\n");
    header->MaxNumMergeCand = 5 - five_minus_max_num_merge_cand;
    return 0;
}

// The PPS's settings, unless the slice overrides them.
int decode_deblocking(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, const PPS& pps,
                      SLICE_HEADER* header) {
    header->slice_deblocking_filter_disabled_flag = pps.pps_deblocking_filter_disabled_flag;
    header->slice_beta_offset = pps.pps_beta_offset;
    header->slice_tc_offset = pps.pps_tc_offset;
    // The second operand is the slice's own override flag, read only if the PPS permits it. When
    // the slice turns the filter off, no offsets follow and those of the PPS stay in the record.
    if (pps.deblocking_filter_override_enabled_flag && reader->flag()) {
        header->slice_deblocking_filter_disabled_flag = reader->flag();
        if (!header->slice_deblocking_filter_disabled_flag) {
            const int beta_offset_div2 = reader->se(), tc_offset_div2 = reader->se();
            if (std::abs(beta_offset_div2) > 6 || std::abs(tc_offset_div2) > 6)
                return hevrix_fail(log, "slice deblocking offset out of range\n");
            header->slice_beta_offset = beta_offset_div2 * 2;
            header->slice_tc_offset = tc_offset_div2 * 2;
        }
    }
    // The flag is coded only if the PPS permits filtering across slices and at least one in-loop
    // filter runs in this slice. It therefore has to come after the SAO flags and the final
    // deblocking decision; otherwise the PPS value holds.
    header->slice_loop_filter_across_slices_enabled_flag = pps.pps_loop_filter_across_slices_enabled_flag;
    if (pps.pps_loop_filter_across_slices_enabled_flag &&
        (header->slice_sao_luma_flag || header->slice_sao_chroma_flag ||
         !header->slice_deblocking_filter_disabled_flag))
        header->slice_loop_filter_across_slices_enabled_flag = reader->flag();
    return 0;
}

// What follows slice_segment_address in an independent slice segment, up to the entry points.
int decode_independent_part(const HEVRIX_LOG_CONTEXT* log, const SPS& sps, const PPS& pps,
                            RBSP_READER* reader, SLICE_HEADER* header, int nal_unit_type,
                            bool starts_sequence, int prev_tid0_poc) {
    reader->skip(pps.num_extra_slice_header_bits);
    const uint32_t slice_type = reader->ue();
    if (slice_type > 2) return hevrix_fail(log, "slice type unrecognizable\n");
    header->slice_type = slice_type;
    header->pic_output_flag = pps.output_flag_present_flag ? reader->flag() : 1;

    // The record still holds the previous slice's sets. Clearing them leaves an IDR picture, which
    // codes none, without references, and gives count 0 if no long-term part is present.
    header->short_term_rps = {};
    header->long_term_rps = {};
    header->slice_temporal_mvp_enabled_flag = 0;
    if (nal_unit_type == NAL_IDR_W_RADL || nal_unit_type == NAL_IDR_N_LP) {
        header->PicOrderCntVal = 0;
    } else {
        header->slice_pic_order_cnt_lsb = reader->u(sps.log2_max_pic_order_cnt_lsb);
        header->PicOrderCntVal =
            derive_poc(sps, header->slice_pic_order_cnt_lsb, prev_tid0_poc, starts_sequence);
        if (decode_reference_sets(log, reader, sps, header)) return 1;
        if (sps.sps_temporal_mvp_enabled_flag) header->slice_temporal_mvp_enabled_flag = reader->flag();
    }

    header->slice_sao_luma_flag = header->slice_sao_chroma_flag = 0;
    if (sps.sample_adaptive_offset_enabled_flag) {
        header->slice_sao_luma_flag = reader->flag();
        if (sps.chroma_format_idc != 0) header->slice_sao_chroma_flag = reader->flag();
    }

    header->num_ref_idx_l0_active = header->num_ref_idx_l1_active = 0;
    header->ref_pic_list_modification_flag_l0 = header->ref_pic_list_modification_flag_l1 = 0;
    header->mvd_l1_zero_flag = header->cabac_init_flag = 0;
    header->collocated_from_l0_flag = 1;
    header->collocated_ref_idx = 0;
    if (slice_type != SLICE_I && decode_inter_part(log, reader, sps, pps, header)) return 1;

    header->slice_qp_delta = reader->se();
    header->slice_cb_qp_offset = header->slice_cr_qp_offset = 0;
    if (pps.pps_slice_chroma_qp_offsets_present_flag) {
        header->slice_cb_qp_offset = reader->se();
        header->slice_cr_qp_offset = reader->se();
        // The limit applies to the sum of the PPS and slice offsets, not to each alone: 8 in the
        // PPS and 5 here make 13 and are refused.
        if (std::abs(pps.pps_cb_qp_offset + header->slice_cb_qp_offset) > 12 ||
            std::abs(pps.pps_cr_qp_offset + header->slice_cr_qp_offset) > 12)
            return hevrix_fail(log, "slice chroma qp offset out of range\n");
    }
    return decode_deblocking(log, reader, pps, header);
}

}  // namespace

int decode_slice_header(const HEVRIX_LOG_CONTEXT* log, PARAMETER_SETS* sets, RBSP_READER* reader,
                        SLICE_HEADER* header, std::vector<uint32_t>* entry_points, int nal_unit_type,
                        bool starts_sequence, int prev_tid0_poc) {
    // Cleared ahead of all early returns, so no offsets of an earlier segment survive, even when
    // this one has none.
    entry_points->clear();
    header->first_slice_seg_in_pic_flag = reader->flag();
    // The bit exists only in random access pictures. The short circuit keeps the reader in place
    // for other types and stores 0.
    header->no_output_of_prior_pics_flag = nal_is_irap(nal_unit_type) && reader->flag();
    const uint32_t pps_id = reader->ue();
    if (pps_id >= kMaxPpsCount) return hevrix_fail(log, "pps_id in slice header out of range\n");
    header->slice_pic_parameter_set_id = pps_id;
    // Has to succeed before the two lists are dereferenced below. The SPS is reached through the
    // PPS, as the slice names only the latter.
    if (activate_parameter_sets(log, sets, pps_id)) return hevrix_fail(log, "parameter set error\n");
    const PPS& pps = *sets->pps_list[pps_id];
    const SPS& sps = *sets->sps_list[pps.pps_seq_parameter_set_id];

    header->dependent_slice_segment_flag = 0;
    header->slice_seg_addr = 0;
    if (!header->first_slice_seg_in_pic_flag) {
        if (pps.dependent_slice_segments_enabled_flag) header->dependent_slice_segment_flag = reader->flag();
        const int pic_size = sps.PicWidthInCtbsY * sps.PicHeightInCtbsY;
        // The address takes just the bits that the picture size needs: 30 x 17 CTBs make 510
        // addresses and index_bits(510) = 9 bits. Zero belongs to the first segment, so it is
        // refused here along with values past the end.
        header->slice_seg_addr = reader->u(index_bits(pic_size));
        if (header->slice_seg_addr == 0 || header->slice_seg_addr >= pic_size)
            return hevrix_fail(log, "slice_segment_address out of range\n");
    }
    // SliceAddrRs is the address at which the slice began. A dependent segment has its own
    // slice_seg_addr but leaves SliceAddrRs and everything from decode_independent_part as it
    // found them.
    if (!header->dependent_slice_segment_flag) {
        header->SliceAddrRs = header->slice_seg_addr;
        if (decode_independent_part(log, sps, pps, reader, header, nal_unit_type, starts_sequence,
                                    prev_tid0_poc))
            return 1;
    }

    if ((pps.tiles_enabled_flag || pps.entropy_coding_sync_enabled_flag) &&
        decode_entry_points(log, reader, sps, pps, entry_points))
        return 1;
    if (pps.slice_segment_header_extension_present_flag) {
        const uint32_t length = reader->ue();
        if (length > 256)
            return hevrix_fail(log, "slice_segment_header_extension_present_flag out of range\n");
        reader->skip(int64_t{length} * 8);
    }
    // The one place where reading past the end is noticed, covering all reads above. After it the
    // reader stands at the first byte of the slice data, on which the entry point arithmetic of
    // the caller depends.
    if (!reader->trailing_bits() || reader->over_read())  // byte_alignment( )
        return hevrix_fail(log, "bits left less to zero or byte align failed\n");

    // Computed for dependent segments too, from the slice_qp_delta they keep. The lower bound
    // falls by 6 for each bit of depth above 8: 10-bit video allows -12..51.
    header->SliceQpY = pps.init_qp + header->slice_qp_delta;
    if (header->SliceQpY < -6 * (sps.BitDepthY - 8) || header->SliceQpY > 51)
        return hevrix_fail(log, "slice_qp out of range\n");
    return 0;
}

bool updates_prev_tid0_poc(int nal_unit_type, int temporal_id) {
    // The leading types, RADL and RASL, are numbered directly after NAL_STSA_R and end with
    // NAL_RASL_R, so a range test finds them.
    const bool is_leading = nal_unit_type > NAL_STSA_R && nal_unit_type <= NAL_RASL_R;
    return temporal_id == 0 && !is_leading && !nal_is_sublayer_non_reference(nal_unit_type);
}
