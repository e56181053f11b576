/*
 * Parses the SAO and ALF parameters of one CTU from the CABAC stream. The entry point switches
 * both filters off, then lets decode_sao and decode_alf set what is signalled. The left and above
 * CTUs must have been parsed before, since SAO can be merged from them and their ALF choices
 * select contexts.
 */
#include "codec/vvc/syntax/ctu_filters.h"

#include <algorithm>

namespace {

// All four magnitudes come first. Band offsets then have a sign for each that isn't 0; edge
// offsets have fixed signs, so 3, 1, 2, 4 becomes 3, 1, -2, -4.
void decode_sao_offsets(vvrix_sao_params* sao, bool has_own_class, vvrix_cabac_decoder* cabac) {
    constexpr int kLargestOffset = 7;
    for (int8_t& offset : sao->sao_offset_val) offset = cabac->decode_unary_bypass(kLargestOffset);
    if (sao->sao_type_idx == VVRIX_SAO_BAND) {
        for (int8_t& offset : sao->sao_offset_val)
            if (offset != 0 && cabac->decode_bypass()) offset = -offset;
        sao->sao_band_position = cabac->decode_bypass_bits(5);
    } else {
        if (has_own_class) sao->sao_eo_class = cabac->decode_bypass_bits(2);
        for (int peak = 2; peak < 4; ++peak) sao->sao_offset_val[peak] = -sao->sao_offset_val[peak];
    }
}

void decode_sao(vvrix_ctu* ctu, const vvrix_ctu* left, const vvrix_ctu* above, vvrix_cabac_decoder* cabac) {
    for (const vvrix_ctu* neighbour : {left, above}) {
        // A missing neighbour has no merge flag in the stream. The first flag that is set, left
        // before above, takes over all three planes and ends the SAO syntax.
        if (!neighbour || !cabac->decode_decision(kCtxSaoMerge)) continue;
        std::copy_n(neighbour->sao, 3, ctu->sao);
        return;
    }
    for (int c = 0; c < 3; ++c) {
        if (!(c == 0 ? ctu->slice->sh_sao_luma_used_flag : ctu->slice->sh_sao_chroma_used_flag)) continue;
        vvrix_sao_params& sao = ctu->sao[c];
        // Cr copies Cb for its type and edge class, which aren't coded again. Its offsets and band
        // position are then read anew.
        const bool follows_cb = c == 2;
        if (follows_cb)
            sao = ctu->sao[1];
        else if (cabac->decode_decision(kCtxSaoType))
            sao.sao_type_idx = cabac->decode_bypass() ? VVRIX_SAO_EDGE : VVRIX_SAO_BAND;
        if (sao.sao_type_idx != VVRIX_SAO_OFF) decode_sao_offsets(&sao, !follows_cb, cabac);
    }
}

// Results below VVRIX_ALF_FIXED_SETS are fixed sets, those from there on the slice's APSs in
// order. With a single APS no index is read.
int decode_luma_filter_set(int aps_count, vvrix_cabac_decoder* cabac) {
    if (aps_count == 0 || !cabac->decode_decision(kCtxAlfUseAps))
        return cabac->decode_truncated_binary(VVRIX_ALF_FIXED_SETS);
    return VVRIX_ALF_FIXED_SETS + (aps_count > 1 ? cabac->decode_truncated_binary(aps_count) : 0);
}

void decode_alf(vvrix_alf_ctb_params* alf, const vvrix_slice& slice, const vvrix_alf_ctb_params& left,
                const vvrix_alf_ctb_params& above, vvrix_cabac_decoder* cabac) {
    // Each component has three contexts, chosen by how many of the two neighbours filter it: for
    // Cr with both on, the offset is 6 + 1 + 1 = 8.
    const auto decode_flag = [&](int c) {
        const int context = kCtxAlfCtbFlag + 3 * c + left.alf_ctb_flag[c] + above.alf_ctb_flag[c];
        return alf->alf_ctb_flag[c] = cabac->decode_decision(context);
    };
    if (decode_flag(0))
        alf->alf_ctb_filt_set_idx_y = decode_luma_filter_set(slice.sh_num_alf_aps_ids_luma, cabac);
    for (int c = 0; c < 2; ++c) {
        if (!slice.alf_chroma[c] || !decode_flag(1 + c)) continue;
        uint8_t& index = alf->alf_ctb_filter_alt_idx[c];
        // Counts ones up to the last filter, which needs no closing zero: with 3 filters, 0 is 0,
        // 10 is 1 and 11 is 2.
        while (index + 1 < slice.alf_chroma[c]->alf_chroma_num_alt_filters &&
               cabac->decode_decision(kCtxAlfAltIdx + c))
            ++index;
    }
    // 0 means off, so filter i is stored as i + 1. This is read whether or not the CTU's luma and
    // chroma flags are set.
    for (int c = 0; c < 2; ++c) {
        const int context = (c == 0 ? kCtxAlfCcCb : kCtxAlfCcCr) + (left.alf_ctb_cc_idc[c] != 0) +
                            (above.alf_ctb_cc_idc[c] != 0);
        if (slice.alf_cc[c] && cabac->decode_decision(context))
            alf->alf_ctb_cc_idc[c] =
                1 + cabac->decode_unary_bypass(slice.alf_cc[c]->alf_cc_filters_signalled[c] - 1);
    }
}

}  // namespace

void vvrix_decode_ctu_filters(vvrix_ctu* ctu, const vvrix_ctu* left, const vvrix_ctu* above,
                              vvrix_cabac_decoder* cabac) {
    constexpr vvrix_alf_ctb_params kAlfOff = {};
    const vvrix_slice& slice = *ctu->slice;
    // The reset has to come first: syntax that is absent leaves these fields alone, and the chroma
    // filter index is counted up from 0.
    std::fill_n(ctu->sao, 3, vvrix_sao_params{});
    ctu->alf = kAlfOff;
    if (slice.sh_sao_luma_used_flag || slice.sh_sao_chroma_used_flag) decode_sao(ctu, left, above, cabac);
    if (slice.sh_alf_enabled_flag)
        decode_alf(&ctu->alf, slice, left ? left->alf : kAlfOff, above ? above->alf : kAlfOff, cabac);
}
