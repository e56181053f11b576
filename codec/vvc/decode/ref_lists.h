// Reference picture lists and marking (H.266 8.3.2 to 8.3.5). Poc is that of the current picture, which is
// not in the buffer yet at its first slice.
#pragma once

#include "codec/vvc/decode/dpb.h"
#include "codec/vvc/syntax/slice_header.h"

// Fills the slice's ref_list and what follows from it. A missing picture is replaced by another of the lists
// (VVRIX_CORRECTED); without any the slice is faulty.
int vvrix_build_ref_lists(vvrix_slice* slice, int poc, const vvrix_dpb& dpb);

// Keeps as references only the pictures that the slice names, in active entries or not.
void vvrix_mark_references(const vvrix_slice& slice, int poc, vvrix_dpb* dpb);

// Lets one grey picture stand in for all that the slice names and the buffer lacks. False when memory or
// slots are short.
bool vvrix_generate_references(const vvrix_slice& slice, int poc, const vvrix_geometry& geometry,
                               vvrix_frame_pool* pool, vvrix_dpb* dpb);

// What remains of a packet's shortcuts in a reference picture, from which errors spread to others.
vvrix_simp vvrix_simp_for_reference(vvrix_simp asked, const vvrix_slice& slice, int poc);
