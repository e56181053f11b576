// The decoded picture buffer: reference picture sets, reference lists and output order.
#pragma once

#include <array>

#include "codec/hevc/picture.h"
#include "codec/hevc/slice_header.h"

// The pictures that a picture may refer to, in the two initial orders of H.265 8.3.4.
struct REF_PIC_SET {
    PICTURE_REF pictures[2][16];
    uint8_t is_lt[2][16];
    int num_pic_total_curr = 0;
};

// Builds the reference lists of a slice into the picture being decoded and sets the header's
// NoBackwardPredFlag. 0, or 1 after logging why.
int ref_manger_build_lists(const HEVRIX_LOG_CONTEXT* log, const REF_PIC_SET& rps, SLICE_HEADER* header,
                           DPB_PICTURE* picture);
