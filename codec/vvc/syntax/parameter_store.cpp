/*
 * Parses each parameter set into a blank record and, as the last step, lets the slot of its id
 * share that record. Whoever reads a slot therefore finds the earlier set or the complete new one,
 * not a half-parsed mixture. The two APS kinds go through one template, which reads the header
 * fields they have in common.
 */
#include "codec/vvc/syntax/parameter_store.h"

#include "codec/vvc/syntax/reader.h"

namespace {

int out_of_memory(const char* kind) {
    vvrix_log(kSyntaxTag, VVRIX_LOG_ERROR, "%s buffer malloc failed\n", kind);
    return VVRIX_NO_MEMORY;
}

template <typename Set, size_t kCount>
int add_to(vvrix_set_slots<Set, kCount>* slots, int (*decode)(Set*, bool, vvrix_syntax_reader*),
           vvrix_syntax_reader* reader) {
    // Five bits reach 31, so the id is checked against the number of slots.
    const int id = reader->checked("aps_adaptation_parameter_set_id", reader->u(5), 0, kCount - 1);
    const bool chroma_present = reader->flag();
    const POOL_REF<Set> aps = slots->blank();
    if (!aps) return out_of_memory("APS");
    const int result = decode(aps.get(), chroma_present, reader);
    if (result == VVRIX_OK) (*slots)[id] = aps;
    return result;
}

}  // namespace

int vvrix_parameter_store::add_sps(vvrix_syntax_reader* reader) {
    const POOL_REF<vvrix_sps> sps = sps_list.blank();
    if (!sps) return out_of_memory("SPS");
    const int result = vvrix_decode_sps(sps.get(), reader);
    if (result == VVRIX_OK) sps_list[sps->sps_seq_parameter_set_id] = sps;
    return result;
}

int vvrix_parameter_store::add_pps(vvrix_syntax_reader* reader) {
    const POOL_REF<vvrix_pps> pps = pps_list.blank();
    if (!pps) return out_of_memory("PPS");
    if (const int result = vvrix_decode_pps(pps.get(), reader)) return result;
    // Order matters: an SPS that comes later doesn't bring back a PPS dropped here. Both ids can
    // index directly, since their 4 and 6 bits match the 16 and 64 slots.
    if (!sps_list[pps->pps_seq_parameter_set_id]) return vvrix_fault(kSyntaxTag, "no correct SPS\n");
    pps_list[pps->pps_pic_parameter_set_id] = pps;
    return VVRIX_OK;
}

int vvrix_parameter_store::add_aps(vvrix_syntax_reader* reader) {
    switch (reader->u(3)) {
        case VVRIX_APS_ALF:
            return add_to(&alf_list, vvrix_decode_alf_aps, reader);
        case VVRIX_APS_LMCS:
            return add_to(&lmcs_list, vvrix_decode_lmcs_aps, reader);
        default:  // scaling lists, which no supported sequence uses, and reserved types
            return VVRIX_OK;
    }
}
