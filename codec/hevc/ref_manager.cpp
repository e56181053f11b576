/*
 * Keeps the decoded pictures that are still needed, either as references or because they wait for
 * output, and settles the order in which they leave. For a new picture, ref_manger_apply_rps
 * renews the marks and collects the references, ref_manger_add then appends the picture, and
 * ref_manger_check_fullness decides which pictures are due, counting on the newest being the last
 * slot. ref_manger_bump and ref_manger_flush_one hand out one picture per call, and
 * ref_manger_build_lists turns the collected set into a slice's lists. All state is in REF_MANAGER
 * and no lock is taken here, so calls for one manager must not overlap.
 */
#include "codec/hevc/ref_manager.h"

#include <algorithm>

namespace {

// The largest result of most_pictures, which limits the slots; it sizes the array of marks in
// ref_manger_apply_rps.
constexpr size_t kMostPictures = 2 * kMaxDpbSize + 1;

// As many as a conforming stream needs: what H.265 A.4.2 allows at level 6.2, for reference and again for
// output, and the new one. Large pictures would take gigabytes otherwise.
size_t most_pictures(const PICTURE_GEOMETRY& geometry) {
    constexpr int kDpbSizeByQuarter[4] = {kMaxDpbSize, 12, 8, 6};  // of the largest picture
    const int64_t samples = int64_t{geometry.pic_width} * geometry.pic_height;
    // The - 1 puts a picture of exactly a quarter of kMaxLumaPs into the first class. One of the
    // full size gets index 3 and so 2 * 6 + 1 = 13 slots. More than kMaxLumaPs samples would index
    // past the table.
    return 2 * kDpbSizeByQuarter[(4 * samples - 1) / kMaxLumaPs] + 1;
}

// Erasing moves the slots behind, so pointers to slots are invalid after this call.
void drop_unneeded(REF_MANAGER* manager) {
    std::erase_if(manager->slots, [](const DPB_SLOT& slot) {
        return slot.reference == DPB_SLOT::UNUSED && !slot.waits_for_output;
    });
}

// hold_back(number of waiting pictures, smallest order count) decides about the newest sequence only: older
// ones are complete.
template <typename HOLD_BACK>
PICTURE_REF next_output(REF_MANAGER* manager, int seq_id, HOLD_BACK hold_back) {
    // Empties the sequences in order, each by rising order count, and moves on once nothing of an
    // older one waits. An empty result means that nothing is due yet.
    for (; manager->output_seq <= seq_id; ++manager->output_seq) {
        DPB_SLOT* next = nullptr;
        int waiting = 0;
        for (DPB_SLOT& slot : manager->slots) {
            if (!slot.waits_for_output || slot.picture->seq_id != manager->output_seq) continue;
            ++waiting;
            if (!next || slot.picture->poc < next->picture->poc) next = &slot;
        }
        if (next && (manager->output_seq < seq_id || !hold_back(waiting, next->picture->poc))) {
            next->waits_for_output = false;
            manager->last_output_poc = next->picture->poc;
            // Takes its own reference first: drop_unneeded may erase the slot next points to.
            PICTURE_REF picture = next->picture;
            drop_unneeded(manager);
            return picture;
        }
        // Leaves before the increment, so that output_seq stays at the newest sequence, which may
        // still get pictures.
        if (manager->output_seq == seq_id) break;
    }
    return {};
}

}  // namespace

// Clears all marks and gives them back only to pictures the slice header lists; the others are
// lost as references for good. Returns 1 if a picture needed now is missing or there are too many,
// and rps is then left unwritten.
int ref_manger_apply_rps(const HEVRIX_LOG_CONTEXT* log, REF_MANAGER* manager, const SPS& sps,
                         const SLICE_HEADER& header, const PICTURE_GEOMETRY& geometry, int seq_id,
                         REF_PIC_SET* rps) {
    DPB_PICTURE *before[kMaxRefs], *after[kMaxRefs], *long_term[kMaxRefs];
    int num_before = 0, num_after = 0, num_long_term = 0;
    bool failed = false;
    // Counts the entry in, unless its picture is missing or the lists are full.
    const auto use = [&](DPB_SLOT* slot, DPB_PICTURE** list, int* count, int poc) {
        if (!slot && list == long_term) {
            hevrix_log("ref", HEVRIX_LOG_ERROR, log, "%s():%d, long term reference picture not found\n",
                       "qx_hevrix_make_ref_pic_lists_t", 1);
        } else if (!slot) {
            hevrix_log("ref", HEVRIX_LOG_ERROR, log,
                       "%s():%d, Current poc:%d, reference picture (poc = %d) not found\n",
                       "qx_hevrix_make_ref_pic_lists_t", 2, header.PicOrderCntVal, poc);
        } else if (num_before + num_after + num_long_term == kMaxRefs) {
            hevrix_log("ref", HEVRIX_LOG_ERROR, log, "%s():%d, more than 16 reference pictures\n",
                       "qx_hevrix_make_ref_pic_lists_t", 3);
        } else {
            list[(*count)++] = slot->picture.get();
            return;
        }
        failed = true;
    };

    DPB_SLOT::MARKING marked[kMostPictures];  // as the pictures before this one left it
    for (size_t i = 0; i < manager->slots.size(); ++i) {
        DPB_SLOT& slot = manager->slots[i];
        // Pictures of another sequence or size can't be referenced; they stay only while they wait
        // for output.
        marked[i] = slot.picture->seq_id == seq_id && slot.picture->geometry == geometry ? slot.reference
                                                                                         : DPB_SLOT::UNUSED;
        slot.reference = DPB_SLOT::UNUSED;
    }
    const auto find = [&](auto matches) -> DPB_SLOT* {
        for (size_t i = 0; i < manager->slots.size(); ++i)
            if (marked[i] != DPB_SLOT::UNUSED && matches(i)) return &manager->slots[i];
        return nullptr;
    };

    // Long-term pictures first: a picture once long-term can't be short-term again (H.265 8.3.2).
    const LONG_TERM_RPS& lt = header.long_term_rps;
    const int lsb_mask = (1 << sps.log2_max_pic_order_cnt_lsb) - 1;
    for (int i = 0; i < lt.count; ++i) {
        // Without the MSB part only the low bits are compared: with 8 LSB bits the mask is 255,
        // and a picture with order count 260 matches PocLt 4.
        const int mask = lt.delta_poc_msb_present_flag[i] ? -1 : lsb_mask;
        DPB_SLOT* slot =
            find([&](size_t s) { return (manager->slots[s].picture->poc & mask) == lt.PocLt[i]; });
        // Marked even if the current picture doesn't use it, as later ones may. For the same
        // reason a missing picture is an error only when it is used now.
        if (slot) slot->reference = DPB_SLOT::LONG_TERM;
        if (lt.UsedByCurrPicLt[i]) use(slot, long_term, &num_long_term, lt.PocLt[i]);
    }
    const SHORT_TERM_RPS& st = header.short_term_rps;
    for (int i = 0; i < st.NumDeltaPocs; ++i) {
        // Added in 64 bits, since the sum of two values from the stream could overflow an int.
        const int poc = static_cast<int>(int64_t{header.PicOrderCntVal} + st.DeltaPoc[i]);
        DPB_SLOT* slot = find([&](size_t s) {
            return marked[s] == DPB_SLOT::SHORT_TERM && manager->slots[s].reference != DPB_SLOT::LONG_TERM &&
                   manager->slots[s].picture->poc == poc;
        });
        if (slot) slot->reference = DPB_SLOT::SHORT_TERM;
        if (!st.used_by_curr_pic[i]) continue;
        const bool is_before = i < st.NumNegativePics;
        use(slot, is_before ? before : after, is_before ? &num_before : &num_after, poc);
    }
    // Checked only after all entries, so that each missing picture is logged and those found keep
    // their marks.
    if (failed) {
        drop_unneeded(manager);
        return 1;
    }

    for (int list = 0; list < 2; ++list) {
        int count = 0;
        const auto append = [&](DPB_PICTURE* const* pictures, int number, bool is_lt) {
            for (int i = 0; i < number; ++i, ++count) {
                rps->pictures[list][count] = PICTURE_REF(pictures[i]);
                rps->is_lt[list][count] = is_lt;
            }
        };
        // List 0 starts with the earlier pictures, list 1 with the later ones. With 8 and 4 before
        // and 16 after, they become 8, 4, 16 and 16, 8, 4.
        append(list == 0 ? before : after, list == 0 ? num_before : num_after, false);
        append(list == 0 ? after : before, list == 0 ? num_after : num_before, false);
        append(long_term, num_long_term, true);
        rps->num_pic_total_curr = count;
    }
    drop_unneeded(manager);
    return 0;
}

// Must follow ref_manger_apply_rps, which would take the mark from the new picture again. False
// means the slots are full, and nothing has changed.
bool ref_manger_add(REF_MANAGER* manager, const PICTURE_REF& picture, bool output) {
    if (manager->slots.size() >= most_pictures(picture->geometry)) return false;
    manager->slots.push_back({picture, DPB_SLOT::SHORT_TERM, output, false});
    return true;
}

// Needs at least one slot, the newest picture's.
void ref_manger_check_fullness(REF_MANAGER* manager, const SPS& sps) {
    std::vector<DPB_SLOT>& slots = manager->slots;
    const int highest = sps.sps_max_sub_layers - 1;
    // Decides for the next picture in output order among all slots before end.
    const auto decide = [&](auto end, auto is_due) {
        // Each round decides one picture, the one with the smallest order count, so the loop ends
        // at the latest when none is undecided.
        for (;;) {
            DPB_SLOT* next = nullptr;
            int waiting = 0, held = 0;
            for (auto slot = slots.begin(); slot != end; ++slot) {
                if (slot->picture->seq_id != slots.back().picture->seq_id) continue;
                const bool undecided = slot->waits_for_output && !slot->output_decided;
                // A decided picture counts as already output and takes up room only while it is a
                // reference.
                held += undecided || slot->reference != DPB_SLOT::UNUSED;
                waiting += undecided;
                if (undecided && (!next || slot->picture->poc < next->picture->poc)) next = &*slot;
            }
            if (!next || !is_due(waiting, held)) return;
            next->output_decided = true;
        }
    };
    // Once to make room for the newest picture, once after it has come in (H.265 C.5.2.2 and C.5.2.3).
    decide(slots.end() - 1, [&](int, int held) { return held >= sps.sps_max_dec_pic_buffering[highest]; });
    // With a reorder limit of 2 and 0, 8 and 4 undecided, 3 > 2 makes 0 due; the two left may
    // wait.
    decide(slots.end(), [&](int waiting, int) { return waiting > sps.sps_max_num_reorder_pics[highest]; });
}

// Hands nothing out; it only protects the waiting pictures from a later
// ref_manger_discard_waiting.
void ref_manger_output_all(REF_MANAGER* manager) {
    for (DPB_SLOT& slot : manager->slots) slot.output_decided = true;
}

// Gives up the output of undecided pictures except the one with the given order count. References
// keep their slots.
void ref_manger_discard_waiting(REF_MANAGER* manager, int poc) {
    for (DPB_SLOT& slot : manager->slots)
        if (!slot.output_decided && slot.picture->poc != poc) slot.waits_for_output = false;
    ref_manger_output_all(manager);
    drop_unneeded(manager);
}

PICTURE_REF ref_manger_bump(REF_MANAGER* manager, const SPS& sps, int seq_id, bool is_first_picture) {
    // True means wait. Method 0 waits until the reorder limit is exceeded. Method 1 also lets the
    // first picture and the direct successor go: after 4, 5 leaves at once but 6 waits. Other
    // methods never wait.
    return next_output(manager, seq_id, [&](int waiting, int poc) {
        if (waiting > sps.sps_max_num_reorder_pics[sps.sps_max_sub_layers - 1]) return false;
        if (manager->output_method == 0) return true;
        return manager->output_method == 1 && !is_first_picture &&
               poc != int64_t{manager->last_output_poc} + 1;
    });
}

// To be called until the result is empty.
PICTURE_REF ref_manger_flush_one(REF_MANAGER* manager, int seq_id) {
    return next_output(manager, seq_id, [](int, int) { return false; });
}

// Waiting pictures are dropped without output. output_seq is kept.
void ref_manger_release_dpb(REF_MANAGER* manager) {
    manager->slots.clear();
    manager->last_output_poc = INT_MIN;
}

// H.265 8.3.4.
int ref_manger_build_lists(const HEVRIX_LOG_CONTEXT* log, const REF_PIC_SET& rps, SLICE_HEADER* header,
                           DPB_PICTURE* picture) {
    const int active[2] = {header->num_ref_idx_l0_active, header->num_ref_idx_l1_active};
    const bool modified[2] = {header->ref_pic_list_modification_flag_l0 != 0,
                              header->ref_pic_list_modification_flag_l1 != 0};
    const uint8_t* const entries[2] = {header->list_entry_l0, header->list_entry_l1};
    // Stays 1 unless an active reference follows the picture in output order, so also without any
    // references.
    header->NoBackwardPredFlag = 1;
    for (int list = 0; list < 2; ++list) {
        // Also guards the modulo below against a zero divisor.
        if (active[list] > 0 && rps.num_pic_total_curr == 0) {
            hevrix_log("ref", HEVRIX_LOG_ERROR, log, "%s():%d, no reference pictures\n",
                       "qx_hevrix_ref_pic_lists_modification_t", 4);
            return 1;
        }
        // Writes all kMaxRefs entries, so nothing of the previous slice's lists remains.
        for (int i = 0; i < kMaxRefs; ++i) {
            if (i >= active[list]) {
                picture->ref_list[list][i] = nullptr;
                picture->ref_poc[list][i] = 0;
                picture->ref_is_lt[list][i] = 0;
                continue;
            }
            // Repeats the set when more entries are active than it has pictures: 2 pictures and 4
            // entries give 0, 1, 0, 1.
            const int entry = (modified[list] ? entries[list][i] : i) % rps.num_pic_total_curr;
            DPB_PICTURE* reference = rps.pictures[list][entry].get();
            // A bare pointer: rps or another PICTURE_REF must hold the reference for as long as
            // the list is read.
            picture->ref_list[list][i] = reference;
            picture->ref_poc[list][i] = reference->poc;
            picture->ref_is_lt[list][i] = rps.is_lt[list][entry];
            if (reference->poc > picture->poc) header->NoBackwardPredFlag = 0;
        }
    }
    return 0;
}
