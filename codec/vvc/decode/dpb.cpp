/*
 * Keeps each picture in a slot for as long as it is a reference or waits for output.
 * start_sequence and keep_references end references, add enters a picture and marks those that the
 * standard's buffer would have output by then, and bump picks the one that really leaves. The
 * marks don't trigger output; they protect pictures from discard_prior.
 */
#include "codec/vvc/decode/dpb.h"

#include <algorithm>
#include <climits>

#include "codec/vvc/api/log.h"

void vvrix_dpb::start_sequence() {
    ++mSequence;
    keep_references({});
}

void vvrix_dpb::discard_prior() {
    for (entry& e : mEntries)
        if (e.is_waiting && !e.is_due && e.picture->desc.sequence_index == mSequence - 1) e = {};
}

// The caller passes poc already reduced by the mask: with a mask of 15, a poc of 3 finds the
// picture with POC 19.
const vvrix_dpb::entry* vvrix_dpb::find_reference(int64_t poc, int64_t mask) const {
    for (const entry& e : mEntries)
        if (e.is_reference && (e.poc & mask) == poc) return &e;
    return nullptr;
}

vvrix_picture_ref vvrix_dpb::find_stand_in() const {
    const auto found = std::ranges::find_if(mEntries, &entry::is_stand_in);
    return found != mEntries.end() ? found->picture : vvrix_picture_ref();
}

void vvrix_dpb::keep_references(std::span<const entry* const> kept) {
    // Entries are compared by address, so kept has to point into this buffer. An empty list ends
    // all references.
    for (entry& e : mEntries) e.is_reference = std::ranges::count(kept, &e) > 0;
    release_unused();
}

bool vvrix_dpb::add(const vvrix_picture_ref& picture, bool for_output, const vvrix_dpb_parameters& limits) {
    // Run twice: first to leave room for the new picture, then with it counted in, where INT_MAX
    // switches the fullness test off.
    mark_due(limits, limits.max_dec_pic_buffering - 1);
    for (entry& e : mEntries) e.latency += for_output && e.poc > picture->poc;
    if (!insert({picture, picture->poc, picture->is_reference, for_output, false, 0})) return false;
    mark_due(limits, INT_MAX);
    release_unused();
    return true;
}

bool vvrix_dpb::add_stand_in(const vvrix_picture_ref& picture, int poc) {
    return insert({picture, poc, true, false, false, 0, true});
}

bool vvrix_dpb::insert(const entry& added) {
    const auto slot = std::ranges::find_if(mEntries, [](const entry& e) { return !e.picture; });
    if (slot == mEntries.end()) {
        vvrix_log("vvrix_frame", VVRIX_LOG_ERROR, "no place in DPB\n");
        return false;
    }
    *slot = added;
    return true;
}

// The "bumping" of H.266 C.5.2.
void vvrix_dpb::mark_due(const vvrix_dpb_parameters& limits, int most_held) {
    // In 64 bits, as the sum could overflow an int. A reorder depth of 2 and a plus1 value of 3
    // give 4.
    const int64_t most_latency = int64_t{limits.max_num_reorder_pics} + limits.max_latency_increase_plus1 - 1;
    // Each pass marks the waiting picture with the lowest POC and counts again, until the limits
    // hold or none is left.
    for (;;) {
        entry* first = nullptr;
        int waiting = 0, held = 0;
        bool is_late = false;
        for (entry& e : mEntries) {
            const bool waits = e.is_waiting && !e.is_due && e.picture->desc.sequence_index == mSequence;
            held += waits || e.is_reference;
            if (!waits) continue;
            ++waiting;
            is_late |= limits.max_latency_increase_plus1 != 0 && e.latency >= most_latency;
            if (!first || e.poc < first->poc) first = &e;
        }
        if (!first || (waiting <= limits.max_num_reorder_pics && held <= most_held && !is_late)) return;
        first->is_due = true;
    }
}

vvrix_picture_ref vvrix_dpb::bump(vvrix_output_method method, int max_num_reorder_pics, bool is_first) {
    entry* next = nullptr;
    int waiting = 0;
    for (entry& e : mEntries) {
        if (!e.is_waiting) continue;
        ++waiting;
        if (!next || e.picture->output_position() < next->picture->output_position()) next = &e;
    }
    if (!next) return {};

    const vvrix_output_position position = next->picture->output_position();
    const bool is_successor = mLastOutput == vvrix_output_position{position.sequence, position.poc - 1};
    const bool is_early = method == VVRIX_OUTPUT_AT_ONCE || (is_first && method != VVRIX_OUTPUT_LATE) ||
                          (is_successor && method == VVRIX_OUTPUT_IN_SUCCESSION);
    // Pictures of an earlier sequence leave whatever the method or reorder depth.
    if (!is_early && position.sequence == mSequence && waiting <= max_num_reorder_pics) return {};

    mLastOutput = position;
    next->is_waiting = false;
    // Taken before release_unused, which may clear the slot.
    vvrix_picture_ref picture = next->picture;
    release_unused();
    return picture;
}

void vvrix_dpb::release_unused() {
    for (entry& e : mEntries)
        if (!e.is_reference && !e.is_waiting) e = {};
}
