// ref_pic_lists() and ref_pic_list_struct() (H.266 7.3.9 and 7.3.10).
#include "codec/vvc/syntax/reader.h"
#include "codec/vvc/syntax/slice_header.h"

namespace {

// Parses the reference picture lists of picture and slice headers, and the candidate lists that an
// SPS stores. vvrix_decode_ref_pic_lists takes each list either from the SPS candidates or from
// the bits at hand, through vvrix_decode_ref_pic_list_struct. Only then does
// decode_long_term_entries add what a long-term entry has in the header alone, so it works on the
// header's own list and leaves the SPS untouched.
void decode_long_term_entries(vvrix_ref_pic_list_syntax* list, const vvrix_sps& sps,
                              vvrix_syntax_reader* reader) {
    const int lsb_bits = sps.sps_log2_max_pic_order_cnt_lsb;
    uint32_t cycles = 0;
    for (int i = 0; i < list->num_ref_entries; ++i) {
        vvrix_ref_pic_list_syntax::entry& entry = list->entries[i];
        if (!entry.is_long_term) continue;
        if (list->ltrp_in_header_flag) entry.poc = reader->u(lsb_bits);
        entry.delta_poc_msb_cycle_present_flag = reader->flag();
        // The coded values are differences along the list, so the sum carries on over entries
        // without the flag: values 2, none and 3 give 2, 2 and 5.
        if (entry.delta_poc_msb_cycle_present_flag)
            cycles += reader->ue_up_to("delta_poc_msb_cycle_lt", 1 << (32 - lsb_bits));
        entry.DeltaPocMsbCycleLt = cycles;
    }
}

}  // namespace

void vvrix_decode_ref_pic_list_struct(vvrix_ref_pic_list_syntax* list, const vvrix_sps& sps, bool in_sps,
                                      vvrix_syntax_reader* reader) {
    const bool has_long_term = sps.sps_long_term_ref_pics_flag;
    const bool may_repeat = sps.sps_weighted_pred_flag || sps.sps_weighted_bipred_flag;
    list->num_ref_entries = reader->ue_up_to("num_ref_entries", VVRIX_MAX_RPL_ENTRIES);
    list->ltrp_in_header_flag = !in_sps || (has_long_term && list->num_ref_entries > 0 && reader->flag());
    int distance = 0;
    for (int i = 0; i < list->num_ref_entries; ++i) {
        vvrix_ref_pic_list_syntax::entry& entry = list->entries[i] = {};
        if (sps.sps_inter_layer_prediction_enabled_flag && reader->flag()) {
            reader->ue();  // ilrp_idx; such sequences are refused
        } else if (has_long_term && !reader->flag()) {
            entry.is_long_term = true;
            if (!list->ltrp_in_header_flag) entry.poc = reader->u(sps.sps_log2_max_pic_order_cnt_lsb);
        } else {
            // Steps are coded less 1, except that weighted prediction lets later entries repeat a
            // distance; a step of 0 has no sign bit. Without weighting, 0 with sign 0 and then 1
            // with sign 1 give the distances 1 and -1.
            const int step = reader->ue_up_to("abs_delta_poc_st", INT16_MAX) + (may_repeat && i > 0 ? 0 : 1);
            distance += step > 0 && reader->flag() ? -step : step;
            entry.poc = distance;
        }
    }
}

void vvrix_decode_ref_pic_lists(vvrix_ref_pic_list_syntax lists[2], const vvrix_sps& sps,
                                const vvrix_pps& pps, vvrix_syntax_reader* reader) {
    // List 1 inherits both unless it codes them.
    bool from_sps = false;
    uint32_t index = 0;
    for (int i = 0; i < 2; ++i) {
        const int candidates = sps.sps_num_ref_pic_lists[i];
        const bool is_coded = i == 0 || pps.pps_rpl1_idx_present_flag;
        from_sps = candidates > 0 && (is_coded ? reader->flag() : from_sps);
        if (from_sps) {
            // An uncoded list 1 keeps list 0's index, which checked() refuses if list 1 has too
            // few candidates. A single candidate takes no index bits.
            if (is_coded || candidates == 1) index = reader->index_among(candidates);
            lists[i] = sps.ref_pic_lists[i][reader->checked("rpl_idx", index, 0, candidates - 1)];
        } else {
            vvrix_decode_ref_pic_list_struct(&lists[i], sps, false, reader);
        }
        decode_long_term_entries(&lists[i], sps, reader);
    }
}
