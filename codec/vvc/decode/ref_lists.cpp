/*
 * Connects the reference picture lists of a slice with the pictures in the DPB. All lookups go
 * through wanted_picture, so marking, generating and list building agree on which POC an entry
 * means. Building fills the active entries, replaces those without a usable picture, and only then
 * derives what depends on their POCs. Marking and generating cover the inactive entries as well.
 */
#include "codec/vvc/decode/ref_lists.h"

#include <algorithm>
#include <cstdlib>

#include "codec/vvc/api/log.h"

namespace {

using list_entry = vvrix_ref_pic_list_syntax::entry;

// The picture that an entry names.
struct wanted_picture {
    // A short-term entry holds a difference: -4 at POC 16 means 12. A long-term entry holds low
    // bits, here 10 with max_lsb 256. With an MSB cycle of 1 at POC 600, that gives 512 - 256 + 10
    // = 266; without a cycle, the mask 255 leaves only the low bits to compare.
    wanted_picture(const list_entry& entry, const vvrix_sps& sps, int current_poc) {
        const int64_t max_lsb = 1 << sps.sps_log2_max_pic_order_cnt_lsb;
        if (!entry.is_long_term) {
            poc = int64_t{current_poc} + entry.poc;
        } else if (entry.delta_poc_msb_cycle_present_flag) {
            poc = (current_poc & -max_lsb) - entry.DeltaPocMsbCycleLt * max_lsb + entry.poc;
        } else {
            poc = entry.poc;
            mask = max_lsb - 1;
        }
    }

    const vvrix_dpb::entry* find(const vvrix_dpb& dpb) const { return dpb.find_reference(poc, mask); }

    int64_t poc, mask = -1;
};

// Its picture is null when there is none within the distances that motion vector scaling is made for.
vvrix_reference find_reference(const list_entry& entry, const vvrix_sps& sps, int poc, const vvrix_dpb& dpb) {
    const vvrix_dpb::entry* found = wanted_picture(entry, sps, poc).find(dpb);
    // Zero stands both for a picture that wasn't found and for one with the current POC; neither
    // can be used. Short-term distances must stay below 32768, long-term ones below 2^30.
    const int64_t distance = found ? std::abs(int64_t{found->poc} - poc) : 0;
    if (distance == 0 || distance >= 1 << (entry.is_long_term ? 30 : 15)) return {};
    return {found->picture, found->poc, entry.is_long_term};
}

const vvrix_reference* first_found(const vvrix_slice& slice, int list) {
    for (int i = 0; i < slice.NumRefIdxActive[list]; ++i)
        if (slice.ref_list[list][i].picture) return &slice.ref_list[list][i];
    return nullptr;
}

int replace_missing(vvrix_slice* slice, int poc) {
    // Chosen before anything is replaced, so a substitute is always a picture that an entry of the
    // slice really named.
    const vvrix_reference* const alter[2] = {first_found(*slice, 0), first_found(*slice, 1)};
    int result = VVRIX_OK;
    for (int list = 0; list < 2; ++list)
        for (int i = 0; i < slice->NumRefIdxActive[list]; ++i) {
            if (slice->ref_list[list][i].picture) continue;
            if (alter[list])
                vvrix_log("ref", VVRIX_LOG_WARNING,
                          "reference picture (poc = %d) in list %d not found, use alter picture instead\n",
                          static_cast<int>(wanted_picture(slice->rpl[list].entries[i], *slice->sps, poc).poc),
                          list);
            else if (alter[1 - list])
                vvrix_log("ref", VVRIX_LOG_WARNING,
                          "reference picture list %d is empty, use alter picture from list %d\n", list,
                          1 - list);
            else
                return vvrix_fault("ref", "no reference picture found\n");
            // The copy takes over the substitute's POC and long-term mark too, so later steps work
            // with the picture that is really used. If list 1 found nothing, each of its active
            // entries becomes the first one found in list 0.
            slice->ref_list[list][i] = *alter[alter[list] ? list : 1 - list];
            result = VVRIX_CORRECTED;
        }
    return result;
}

// The index of the nearest short-term picture before (direction -1) or after (1) the current one, or -1.
int nearest_reference(const vvrix_slice& slice, int list, int poc, int direction) {
    int nearest = -1, least = INT32_MAX;
    for (int i = 0; i < slice.NumRefIdxActive[list]; ++i) {
        // Positive on the wanted side: at POC 16, a reference at 12 gives 4 for direction -1 and
        // is skipped for direction 1. Among equal distances the lowest index stays.
        const int distance = (slice.ref_list[list][i].poc - poc) * direction;
        if (slice.ref_list[list][i].is_long_term || distance < 0 || distance >= least) continue;
        nearest = i;
        least = distance;
    }
    return nearest;
}

void derive_symmetric_indices(vvrix_slice* slice, int poc) {
    if (!slice->sps->sps_smvd_enabled_flag || slice->ph->ph_mvd_l1_zero_flag) return;
    // Tries a past picture in list 0 with a future one in list 1 first, then the reverse. Both
    // must exist, and the first complete pair ends the search.
    for (const int direction : {-1, 1}) {
        const int index0 = nearest_reference(*slice, 0, poc, direction);
        const int index1 = nearest_reference(*slice, 1, poc, -direction);
        if (index0 < 0 || index1 < 0) continue;
        slice->smvd_allowed = true;
        slice->ref_idx_sym[0] = static_cast<uint8_t>(index0);
        slice->ref_idx_sym[1] = static_cast<uint8_t>(index1);
        return;
    }
}

}  // namespace

int vvrix_build_ref_lists(vvrix_slice* slice, int poc, const vvrix_dpb& dpb) {
    for (int list = 0; list < 2; ++list)
        for (int i = 0; i < slice->NumRefIdxActive[list]; ++i)
            slice->ref_list[list][i] = find_reference(slice->rpl[list].entries[i], *slice->sps, poc, dpb);
    // Must come before the steps below, which read the POC of every active entry and need a
    // picture in each.
    const int result = replace_missing(slice, poc);
    if (vvrix_failed(result)) return result;

    // Stays true if every active reference precedes the current picture, and also if there are
    // none. At POC 16, references 8 and 12 keep it; one at 24 clears it.
    slice->no_backward_pred_flag = true;
    for (int list = 0; list < 2; ++list)
        for (int i = 0; i < slice->NumRefIdxActive[list]; ++i)
            slice->no_backward_pred_flag &= slice->ref_list[list][i].poc < poc;
    derive_symmetric_indices(slice, poc);
    // A set sh_collocated_from_l0_flag selects list 0. The pointer doesn't own the picture; the
    // entry in ref_list keeps it alive.
    if (slice->sh_slice_type != VVRIX_SLICE_I && slice->ph->ph_temporal_mvp_enabled_flag)
        slice->col_pic =
            slice->ref_list[!slice->sh_collocated_from_l0_flag][slice->sh_collocated_ref_idx].picture.get();
    return result;
}

void vvrix_mark_references(const vvrix_slice& slice, int poc, vvrix_dpb* dpb) {
    // Has room for both lists as long as neither exceeds VVRIX_MAX_RPL_ENTRIES. Pictures that
    // weren't found go in as null pointers.
    const vvrix_dpb::entry* named[2 * VVRIX_MAX_RPL_ENTRIES];
    size_t count = 0;
    for (const vvrix_ref_pic_list_syntax& list : slice.rpl)
        for (int i = 0; i < list.num_ref_entries; ++i)
            named[count++] = wanted_picture(list.entries[i], *slice.sps, poc).find(*dpb);
    dpb->keep_references({named, count});
}

bool vvrix_generate_references(const vvrix_slice& slice, int poc, const vvrix_geometry& geometry,
                               vvrix_frame_pool* pool, vvrix_dpb* dpb) {
    // One grey picture stands in for all missing POCs, even across calls, as long as the geometry
    // stays the same.
    vvrix_picture_ref grey = dpb->find_stand_in();
    if (grey && grey->geometry != geometry) grey.reset();
    for (const vvrix_ref_pic_list_syntax& list : slice.rpl)
        for (int i = 0; i < list.num_ref_entries; ++i) {
            const wanted_picture wanted(list.entries[i], *slice.sps, poc);
            if (wanted.find(*dpb)) continue;
            if (!grey) grey = vvrix_new_grey_picture(pool, geometry);
            if (!grey || !dpb->add_stand_in(grey, static_cast<int>(wanted.poc))) return false;
        }
    return true;
}

// Needs the slice after vvrix_build_ref_lists, as it reads the flag and POCs set there.
vvrix_simp vvrix_simp_for_reference(vvrix_simp asked, const vvrix_slice& slice, int poc) {
    // Only the last levels stay, and only near the top of a hierarchy, where few pictures depend on this one.
    constexpr int kLastLevel = vvrix_simp::kLastLevel, kNear = 4;
    if (slice.no_backward_pred_flag || slice.NumRefIdxActive[1] == 0) return {};
    // At POC 10 with first references 8 and 16, the nearer is 2 away and shortcuts may stay; at
    // POC 16 with 0 and 32, none do.
    if (std::min(std::abs(slice.ref_list[0][0].poc - poc), std::abs(slice.ref_list[1][0].poc - poc)) >= kNear)
        return {};
    // Each level is kept whole or dropped: motion 7 with deblocking 5 gives 7, and 7 with 7 gives
    // 63. The bits for single tools are always dropped.
    return {(asked.motion_level() == kLastLevel ? kLastLevel : 0) |
            (asked.deblock_level() == kLastLevel ? kLastLevel << vvrix_simp::kDeblockShift : 0)};
}
