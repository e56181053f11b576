// The decoded picture buffer: reference picture sets, reference lists and output order. Apart from
// ref_manger_build_lists, everything here runs on the caller's thread, in decoding order.
#pragma once

#include <climits>
#include <vector>

#include "codec/hevc/picture.h"
#include "codec/hevc/slice_header.h"

struct DPB_SLOT {
    PICTURE_REF picture;
    enum MARKING { UNUSED, SHORT_TERM, LONG_TERM } reference;
    bool waits_for_output;
    bool output_decided;  // survives a later no_output_of_prior_pics_flag
};

struct REF_MANAGER {
    std::vector<DPB_SLOT> slots;  // in decoding order
    int output_method = 0;        // 1: also output what directly follows the last output picture
    int output_seq = 0;           // the oldest sequence that may have pictures waiting for output
    int last_output_poc = INT_MIN;
};

// The pictures that a picture may refer to, in the two initial orders of H.265 8.3.4.
struct REF_PIC_SET {
    PICTURE_REF pictures[2][kMaxRefs];
    uint8_t is_lt[2][kMaxRefs];
    int num_pic_total_curr = 0;
};

// Marks the pictures that the header's reference picture set keeps and drops those that nothing needs any
// more. 0, or 1 after logging which picture is missing.
int ref_manger_apply_rps(const HEVRIX_LOG_CONTEXT* log, REF_MANAGER* manager, const SPS& sps,
                         const SLICE_HEADER& header, const PICTURE_GEOMETRY& geometry, int seq_id,
                         REF_PIC_SET* rps);
// Adds the picture that is about to be decoded; it stays the last slot until the next one. False when full.
bool ref_manger_add(REF_MANAGER* manager, const PICTURE_REF& picture, bool output);

// Callers get one picture per access unit, which may lag behind the standard's output. This notes which
// pictures a buffer of the sequence's size would have output by now.
void ref_manger_check_fullness(REF_MANAGER* manager, const SPS& sps);
// At the first picture of a sequence the pictures waiting for output are all output, or discarded. One with
// the new picture's order count stays even then, as in the reference decoder.
void ref_manger_output_all(REF_MANAGER* manager);
void ref_manger_discard_waiting(REF_MANAGER* manager, int poc);
// The next picture in output order, or none while more pictures than the reordering allows are to be awaited.
PICTURE_REF ref_manger_bump(REF_MANAGER* manager, const SPS& sps, int seq_id, bool is_first_picture);
// The next picture in output order whatever the reordering.
PICTURE_REF ref_manger_flush_one(REF_MANAGER* manager, int seq_id);
void ref_manger_release_dpb(REF_MANAGER* manager);

// Builds the reference lists of a slice into the picture being decoded and sets the header's
// NoBackwardPredFlag. 0, or 1 after logging why.
int ref_manger_build_lists(const HEVRIX_LOG_CONTEXT* log, const REF_PIC_SET& rps, SLICE_HEADER* header,
                           DPB_PICTURE* picture);
